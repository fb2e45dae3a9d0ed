// Reads the lossless streams of classes with eight-bit lanes. What comes before the residuals is read for all subblocks
// of a group at once; the residuals for one. The plain coder in tests/support/yardstick/plain_lossless.cpp reads the
// same streams one number after the other, and shows their format best.
#pragma once

#include "codec/wide/zqvs_wide_prediction.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {

/// By component, where its field starts if the first one's starts at `first`.
constexpr Table<uint8_t> startsOf(const PerComponent<uint8_t>& widths, unsigned first) {
    return makePerComponent<uint8_t>([=](unsigned c) {
        unsigned start = first;
        for (unsigned i = 0; i < c; ++i) {
            start += widths[i];
        }
        return start;
    });
}

/// Field widths, and where the fields start that have them. No sum may exceed a byte.
struct Widths {
    HWY_INLINE explicit Widths(Wide<uint8_t> widths)
        : sums(multiply(as<uint32_t>(widths), splat<uint32_t>(0x01010101))) {}

    HWY_INLINE Wide<uint8_t> starts() const { return as<uint8_t>(hn::ShiftLeft<8>(sums)); }
    HWY_INLINE Wide<uint32_t> total() const { return hn::ShiftRight<24>(sums); }

    Wide<uint32_t> sums;  ///< Up to each component
};

/// The lowest byte of each word, in all of it.
HWY_INLINE Wide<uint8_t> repeatLowBytes(Wide<uint32_t> words) {
    static constexpr auto kLowBytes = makeTable<uint8_t>([](unsigned i) { return i % kWideQuarterBytes & ~3u; });
    return lookUp(as<uint8_t>(words), load(kLowBytes));
}

/// The way back from a predictor's residuals, which lie by slot.
template <CodecClass kClass, class T = LaneOf<kClass>>
HWY_INLINE WideSubblock<T> rebuildSamples(const WideSubblock<T>& residuals, Wide<T> mode, Wide<T> base,
                                          unsigned slopes) {
    // The root and the first sample trade slots. So the root finds the first slot's zero, and adds nothing to a sum.
    // Two rounds, with parents and with grandparents, sum the four levels of the tree.
    using Word = SampleWord<T>;
    static constexpr auto slotOf = [](unsigned sample) {
        const unsigned root = kNeighborRoot.storedIndex();
        return sample == 0 ? root : sample == root ? 0 : sample;
    };
    static constexpr auto kSlots = makePlaces<T>(slotOf);
    static constexpr auto kParentSlots = makePlaces<T>([](unsigned sample) { return slotOf(parentOf(sample)); });
    const auto slots = as<Word>(residuals);
    WideSubblock<T> sums = as<T>(take(slots, kSlots)) + as<T>(take(slots, kParentSlots));
    sums = sums + as<T>(take(as<Word>(sums), kGrandparentPlaces<T>));

    const auto isSum = hn::TestBit(mode, splat<T>(Mode::Neighbor));  // or `Flat`, with nothing to sum
    const auto isDecorrelated = hn::TestBit(mode, splat<T>(Mode::kDecorrelated));
    WideSubblock<T> samples;
    ZQV_UNROLL
    for (unsigned i = 0; i < kSubblockVectors<T>; ++i) {
        samples[i] = hn::IfThenElse(isSum, sums[i], residuals[i]) + base;
        samples[i] += hn::IfThenElseZero(isDecorrelated, referenceOf<kClass>(samples[i]));
    }
    if constexpr (kInfoOf<kClass>.triesPlane) {
        samples = samples + planeOf<kClass>(slopes);
    }
    return samples;
}

/// Any 64 bits from a whole byte on hold two samples of so many bits.
inline constexpr unsigned kMostShortSampleBits = (64 - 7) / 2;

/// The bytes of a stored subblock, to take fields from. It takes `budget` bytes at most, but whole vectors are read.
template <size_t kCapacity>
class StoredBytes {
public:
    HWY_INLINE StoredBytes(const uint8_t* data, size_t budget) {
        vectors_[0] = hn::LoadU(kWide<uint8_t>, data);
        if constexpr (kVectors == 2) {
            vectors_[1] = hn::LoadU(kWide<uint8_t>, data + (budget > kWideBytes ? kWideBytes : 0));
        }
    }

    HWY_INLINE Wide<uint8_t> at(Wide<uint8_t> indices) const {
        if constexpr (kVectors == 2) {
            return permute(vectors_[0], vectors_[1], indices);
        } else {
            return permute(vectors_[0], indices);
        }
    }

    /// Eight bits for each component of each sample of a subblock. A region's samples lie behind each other: `regions`
    /// has the bits of one, and in the upper half of the word where the first one starts.
    template <bool kShortSamples>
    HWY_INLINE WideSubblock<uint8_t> takeFields(Wide<uint32_t> regions, Wide<uint8_t> component) const {
        // In both halves of a word: the sample's number in its region, and a factor of one. Short samples share a word
        // by twos.
        static constexpr auto kFactors = makeTable<uint32_t, kSubblockSamples>([](unsigned i) {
            const unsigned sample = sampleAt<uint8_t>(i) % kRegionSamples;
            return (kShortSamples ? sample & ~1u : sample) | 1u << 16;
        });
        if constexpr (kShortSamples) {
            static constexpr auto kWidthBeforeOdd = makeTable<uint8_t>([](unsigned i) {
                constexpr unsigned kZeroByte = 0x80;
                return i / 4 % 2 == 0 ? kZeroByte : i % kWideQuarterBytes & ~3u;
            });
            component += lookUp(as<uint8_t>(regions), load(kWidthBeforeOdd));
        }
        WideSubblock<uint8_t> fields;
        ZQV_UNROLL
        for (unsigned i = 0; i < kSubblockVectors<uint8_t>; ++i) {
            const Wide<uint32_t> positions = weigh(as<uint16_t>(regions), as<uint16_t>(load(kFactors, i)));
            const Wide<uint8_t> lowBytes = bitsAt(hn::Zero(kWide<uint8_t>), positions);
            const Wide<uint8_t> bits = (lowBytes & splat<uint8_t>(7)) + component;
            fields[i] = bitsAt(bits, wordsFrom<0>(positions));
            if constexpr (!kShortSamples) {
                fields[i] = hn::IfThenElse(lanes<uint8_t>(0xF0F0F0F0F0F0F0F0), bitsAt(bits, wordsFrom<32>(positions)),
                                           fields[i]);
            }
        }
        return fields;
    }

private:
    static constexpr size_t kVectors = std::max(kCapacity / kWideBytes, size_t{1});

    /// For each word, the eight bytes from that one on in which the position at bit `kAt` of the word lies.
    template <unsigned kAt>
    HWY_INLINE Wide<uint64_t> wordsFrom(Wide<uint32_t> positions) const {
        static constexpr auto kByteOfWord = makeTable<uint8_t>([](unsigned i) { return i % 8; });
        return as<uint64_t>(at(bitsAt(splat<uint8_t>(kAt + 3), as<uint64_t>(positions)) + load(kByteOfWord)));
    }

    WideArray<uint8_t, kVectors> vectors_;
};

/// What streams hold before their residuals, for the subblocks of a group.
template <CodecClass kClass>
class StreamFields {
public:
    /// Returns a bit for each stream that has the length it should, and in which everything is as an encoder here would
    /// have it.
    template <class Layout>
    HWY_INLINE unsigned read(const Layout& group, const uint8_t* headers) {
        const auto loadFronts = [&](unsigned first) HWY_ATTR {
            return as<uint64_t>(loadQuarters([&](unsigned i) { return group.dataOf(first + i); }));
        };
        const Wide<uint64_t> fronts = loadFronts(0), lastFronts = loadFronts(kGroupSubblocks / 2);
        Wide<uint64_t> head = hn::InterleaveLower(fronts, lastFronts);
        Wide<uint64_t> side = hn::InterleaveUpper(kWide<uint64_t>, fronts, lastFronts);
        if constexpr (kInfo.headBits < 64) {
            side = hn::ShiftRight<kInfo.headBits>(head) | hn::ShiftLeft<64 - kInfo.headBits>(side);
            head = hn::ShiftLeft<kInfo.headerModeBits>(head) | modeBitsOf(headers);
        }
        const Wide<uint8_t> mode = (bitsAt(load(kModesAt), head) & load(kModeMask)) | load(kAbsentModes);
        const Wide<uint8_t> widthCode = bitsAt(load(kWidthCodesAt), head) & load(kWidthCodeMask);
        const Wide<uint8_t> width = (widthCode + splat<uint8_t>(1)) & lookUp(load(kHasResiduals), mode);

        const Wide<uint8_t> reductionMask = lookUp(load(kHasReductions), mode);
        const Widths reductionBits(reductionMask & splat<uint8_t>(8));
        const Wide<uint8_t> offsetWidth = width & lookUp(load(kHasOffset), mode);
        const Widths offsetBits(offsetWidth);
        const Wide<uint8_t> offsetsAt = offsetBits.starts() + repeatLowBytes(reductionBits.total());
        const Wide<uint8_t> offsetMask = lowLaneBits(offsetWidth), offsetSign = topBitOf(offsetMask);
        Wide<uint32_t> frontBits = reductionBits.total() + offsetBits.total() + splat<uint32_t>(kInfo.headBits);
        if constexpr (kInfo.triesPlane) {
            const auto isPlane = (mode & splat<uint8_t>(Mode::kTypeMask)) == splat<uint8_t>(Mode::Plane);
            slopes_.store(hn::IfThenElseZero(isPlane, bitsAt(offsetsAt + offsetWidth, side)));
            frontBits += as<uint32_t>(hn::IfThenElseZero(isPlane, splat<uint8_t>(kInfo.compBits[0])));
        }
        modes_.store(mode);
        bases_.store(bitsAt(load(kBasesAt), head) & load(kValueMask<kClass>));

        const SharedFields shared{.width = width,
                                  .reductions = bitsAt(reductionBits.starts(), side) & reductionMask,
                                  .offset = ((bitsAt(offsetsAt, side) & offsetMask) ^ offsetSign) - offsetSign,
                                  .rare = rareBits(mode),
                                  .frontBits = frontBits};
        return findRegions<0>(shared, group.losslessBytes) | findRegions<1>(shared, group.losslessBytes);
    }

    /// Reads the residuals, and rebuilds the samples.
    template <class Layout>
    HWY_INLINE WideSubblock<uint8_t> decompress(unsigned subblock, const Layout& group) const {
        constexpr bool kAlwaysShort = sumOf(kInfo.compBits) <= kMostShortSampleBits;
        const StoredBytes<kInfo.rawBytes> stream(group.dataOf(subblock), group.budget);
        const WideSubblock<uint8_t> residuals = kAlwaysShort || !hasLongSamples_
                                                    ? readResiduals<true>(subblock, stream)
                                                    : readResiduals<false>(subblock, stream);
        return rebuildSamples<kClass>(residuals, as<uint8_t>(splat<uint32_t>(modes_[subblock])),
                                      as<uint8_t>(splat<uint32_t>(bases_[subblock])),
                                      kInfo.triesPlane ? slopes_[subblock] & 0xFF : 0);
    }

private:
    static constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;

    /// What all regions of a subblock share. Subblocks 0 and 4 have a word each in the first quarter of a vector, 1 and
    /// 5 in the second, and so on. Both halves of a word are the same.
    struct SharedFields {
        Wide<uint8_t> width;
        Wide<uint8_t> reductions;
        Wide<uint8_t> offset;
        Wide<uint8_t> rare;
        Wide<uint32_t> frontBits;
    };

    /// Such fields in memory.
    class SharedValues {
    public:
        HWY_INLINE void store(Wide<uint8_t> values) { hn::Store(as<uint32_t>(values), kWide<uint32_t>, words_); }
        uint32_t operator[](unsigned subblock) const { return words_[subblock % 4 * 4 + subblock / 4 * 2]; }

    private:
        alignas(kWideBytes) uint32_t words_[kWideLanes<uint32_t>];
    };

    /// For the first or the last four subblocks, which have a quarter of a vector each, and in it a sample for every
    /// region. Returns the bits of `read`.
    template <unsigned kHalf>
    HWY_INLINE unsigned findRegions(const SharedFields& shared, const uint32_t* sizes) {
        constexpr unsigned kFirst = kHalf * kGroupSubblocks / 2;
        const auto repeat = [](auto fields) HWY_ATTR { return hn::Broadcast<2 * kHalf>(as<uint32_t>(fields)); };
        static constexpr auto kReductionsAt = makeTable<uint32_t>([](unsigned i) { return i % kRegions * 2; });
        const auto reduction = as<uint8_t>(repeat(shared.reductions) >> load(kReductionsAt)) & splat<uint8_t>(3);
        const auto width = as<uint8_t>(repeat(shared.width));
        const Wide<uint8_t> regionWidth = width - reduction;
        const Widths widths(regionWidth);
        const Wide<uint32_t> sampleBits = widths.total();
        Wide<uint32_t> upToRegion = sampleBits + hn::ShiftLeftLanes<1>(sampleBits);
        upToRegion += hn::ShiftLeftLanes<2>(upToRegion);

        // The anchor has no residual, but would come first.
        const Wide<uint32_t> frontBits = repeat(shared.frontBits) - hn::Broadcast<0>(sampleBits);
        const Wide<uint32_t> upToRegionBits = hn::ShiftLeft<3>(upToRegion);
        const Wide<uint32_t> end = frontBits + upToRegionBits;
        const Wide<uint32_t> start = frontBits - hn::ShiftLeft<3>(sampleBits);
        const Wide<uint32_t> regions = hn::ShiftLeft<16>(upToRegionBits) + (sampleBits + hn::ShiftLeft<16>(start));

        const Wide<uint8_t> mask = lowLaneBits(regionWidth), sign = topBitOf(mask);
        const auto offset = as<uint8_t>(repeat(shared.offset));
        regions_.storeFrom(kFirst, as<uint8_t>(regions));
        fieldsAt_.storeFrom(kFirst, widths.starts());
        masks_.storeFrom(kFirst, mask);
        excess_.storeFrom(kFirst, sign + hn::IfThenElseZero(isZero(reduction), offset));

        // A subblock's length is in the last word of its quarter. No stream has the size 0.
        static constexpr auto kQuarterOfWord = makeTable<uint32_t>([](unsigned i) { return i / 4; });
        static constexpr auto kLastWord = makeTable<uint32_t>([](unsigned i) { return i % 4 == 3 ? ~0u : 0; });
        const __m128i expected = _mm_load_si128(reinterpret_cast<const __m128i*>(sizes + kFirst));
        const Wide<uint32_t> sizeError =
            permute(Wide<uint32_t>{_mm512_castsi128_si512(expected)}, load(kQuarterOfWord)) ^
            hn::ShiftRight<3>(end + splat<uint32_t>(7));
        const Wide<uint8_t> wrong =
            as<uint8_t>((sizeError & load(kLastWord)) | repeat(shared.rare)) | hn::SaturatedSub(reduction, width);
        const unsigned wrongHalves = isNotZero(as<uint64_t>(wrong)).raw;
        hasLongSamples_ |= !hn::AllFalse(kWide<uint32_t>, sampleBits > splat<uint32_t>(kMostShortSampleBits));
        return _pext_u32(~(wrongHalves | wrongHalves >> 1), 0x55) << kFirst;
    }

    /// The mode bits that travel in headers, each at the bottom of its subblock's word.
    static HWY_INLINE Wide<uint64_t> modeBitsOf(const uint8_t* headers) {
        static constexpr auto kHeaderOfWord = makeTable<uint8_t>([](unsigned i) {
            constexpr unsigned kZeroByte = 0x80;
            return i % 8 == 0 ? i / kWideQuarterBytes + i / 8 % 2 * kGroupSubblocks / 2 : kZeroByte;
        });
        const auto all = as<uint8_t>(splat<uint64_t>(loadUnaligned<uint64_t>(headers)));
        return hn::ShiftRight<8 - kInfo.headerModeBits>(as<uint64_t>(lookUp(all, load(kHeaderOfWord))));
    }

    /// Not zero where a mode is one of the rare ones, which the decoder takes in every class, but elsewhere.
    static HWY_INLINE Wide<uint8_t> rareBits(Wide<uint8_t> mode) {
        constexpr unsigned kAlways = 0x80;
        static constexpr auto kNeverTried =
            makePerComponent<uint8_t>([](unsigned c) { return kInfo.triesDecorrelated[c] ? 0 : Mode::kDecorrelated; });
        static constexpr auto kRareTypes = makeTable<uint8_t>([](unsigned i) {
            const unsigned type = i & Mode::kTypeMask;
            return type == Mode::Neighbor                     ? Mode::kDecorrelated
                   : type == Mode::Plane && !kInfo.triesPlane ? kAlways
                                                              : 0;
        });
        return (mode & load(kNeverTried)) | (lookUp(load(kRareTypes), mode) & (mode | splat<uint8_t>(kAlways)));
    }

    /// The residuals by slot.
    template <bool kShortSamples>
    HWY_INLINE WideSubblock<uint8_t> readResiduals(unsigned subblock, const StoredBytes<kInfo.rawBytes>& stream) const {
        const Wide<uint8_t> mask = masks_.spread(subblock), excess = excess_.spread(subblock), sign = topBitOf(mask);
        WideSubblock<uint8_t> residuals = stream.template takeFields<kShortSamples>(
            as<uint32_t>(regions_.spread(subblock)), fieldsAt_.spread(subblock));
        ZQV_UNROLL
        for (Wide<uint8_t>& vector : residuals.vectors) {
            vector = ((vector & mask) ^ sign) - excess;
        }
        residuals[0] = hn::IfThenElseZero(lanes<uint8_t>(~uint64_t{0xF}), residuals[0]);
        return residuals;
    }

    static constexpr auto kHasResiduals =
        makeModeMasks([](unsigned mode) { return (mode & Mode::kTypeMask) != Mode::Flat; });

    static constexpr auto kModesAt = startsOf(kInfo.modeBits, 0);
    static constexpr auto kWidthCodesAt = startsOf(kInfo.widthCodeBits, sumOf(kInfo.modeBits));
    static constexpr auto kBasesAt =
        startsOf(kInfo.compBits, sumOf(kInfo.modeBits) + sumOf(kInfo.widthCodeBits) + kInfo.paddingBits);
    static constexpr auto kModeMask = makePerComponent<uint8_t>([](unsigned c) { return lowOnes(kInfo.modeBits[c]); });
    static constexpr auto kWidthCodeMask =
        makePerComponent<uint8_t>([](unsigned c) { return lowOnes(kInfo.widthCodeBits[c]); });
    static constexpr auto kAbsentModes =
        makePerComponent<uint8_t>([](unsigned c) { return kInfo.compBits[c] == 0 ? Mode::Flat : 0; });

    GroupValues<uint8_t> regions_;   ///< For `StoredBytes`
    GroupValues<uint8_t> fieldsAt_;  ///< In the sample
    GroupValues<uint8_t> masks_;
    GroupValues<uint8_t> excess_;  ///< Of a field over its residual, once its sign bit is flipped
    SharedValues modes_, bases_, slopes_;
    bool hasLongSamples_ = false;
};

}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
