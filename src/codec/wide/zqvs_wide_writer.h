// Writes the lossless streams of classes with eight-bit lanes.
#pragma once

#include "codec/wide/zqvs_wide_search.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {

/// Fields whose widths never change, as one number for each sample. One without a width may have any value.
template <class Widths>
HWY_INLINE Wide<uint32_t> joinFields(Wide<uint8_t> fields, Widths) {
    static constexpr PerComponent<uint8_t> kWidths = Widths()();
    static constexpr auto kByteWeights = makePerComponent<uint8_t>([](unsigned c) {
        return kWidths[c] == 0 ? 0 : c % 2 == 0 ? 1 : 1u << kWidths[c - 1];
    });
    static constexpr auto kPairWeights =
        makeTable<uint16_t>([](unsigned i) { return i % 2 == 0 ? 1 : 1u << (kWidths[0] + kWidths[1]); });
    return weigh(weigh(fields, load(kByteWeights)), load(kPairWeights));
}

/// The two words of each quarter as one of 128 bits. `bits` are those of a word.
HWY_INLINE Wide<uint64_t> joinQuarters(Wide<uint64_t> words, Wide<uint64_t> bits) {
    const Wide<uint64_t> second = hn::InterleaveUpper(kWide<uint64_t>, words, words);
    return hn::IfThenElse(lanes<uint64_t>(0x55), words | second << bits, second >> (splat<uint64_t>(64) - bits));
}

inline constexpr auto kByteOfQuarter = makeTable<uint8_t>([](unsigned i) { return i % kWideQuarterBytes; });

/// Clears the anchor's slot in the first vector of a subblock.
template <class T>
HWY_INLINE Wide<T> withoutFirst(Wide<T> samples) {
    static constexpr auto kAllButFirst = makeTable<T>([](unsigned i) { return i < kMaxComponents ? 0 : ~0u; });
    return samples & load(kAllButFirst);
}

/// The bytes of all regions behind each other.
using PackedResiduals = WideArray<uint8_t, 2>;

/// The eight samples of each region, joined for any width. The halves are whole bytes of one quarter each.
struct JoinedRegions {
    /// `sampleBits` may exceed the sum of a sample's `widths`.
    HWY_INLINE JoinedRegions(const WideSubblock<uint8_t>& fields, Wide<uint8_t> widths, Wide<uint32_t> sampleBits) {
        const auto bits = as<uint64_t>(sampleBits) & splat<uint64_t>(UINT32_MAX);
        ZQV_UNROLL
        for (unsigned i = 0; i < 2; ++i) {
            halves[i] = joinQuarters(joinPairs(joinComponents(fields[i], widths), bits), bits + bits);
        }

        // Four samples may leave half a byte over. The second half then starts with that, and takes the whole byte.
        const auto isOdd = hn::TestBit(sampleBits, splat<uint32_t>(1));
        const auto firstBytes = lookUp(as<uint8_t>(hn::ShiftRight<1>(sampleBits)), hn::Zero(kWide<uint8_t>));
        byteCounts[0] = as<uint64_t>(firstBytes);
        byteCounts[1] = as<uint64_t>(firstBytes + as<uint8_t>(hn::IfThenElseZero(isOdd, splat<uint32_t>(0x01010101))));
        const auto leftOver =
            hn::IfThenElseZero(lanes<uint8_t>(0x0001000100010001), lookUp(as<uint8_t>(halves[0]), firstBytes));
        const auto lowWords = as<uint64_t>(hn::ShiftLeftBytes<8>(as<uint8_t>(halves[1])));
        const auto moved = shiftIn(halves[1], lowWords, as<uint64_t>(hn::IfThenElseZero(isOdd, splat<uint32_t>(4))));
        halves[1] = moved | as<uint64_t>(hn::IfThenElseZero(isOdd, as<uint32_t>(leftOver)));
    }

    WideArray<uint64_t, 2> halves;
    WideArray<uint64_t, 2> byteCounts;  ///< In use, in every byte of the quarter
};

HWY_INLINE PackedResiduals packAny(const WideSubblock<uint8_t>& fields, Wide<uint8_t> widths,
                                   Wide<uint32_t> sampleBits) {
    static constexpr auto kRegionByRegion =
        makeTable<uint64_t, 16>([](unsigned i) { return i / 4 * 2 + i % 2 + i % 4 / 2 * kWideLanes<uint64_t>; });
    const JoinedRegions joined(fields, widths, sampleBits);
    const auto regions = take(joined.halves, kRegionByRegion), counts = take(joined.byteCounts, kRegionByRegion);
    const auto isUsed = [&](unsigned i) HWY_ATTR { return as<uint8_t>(counts[i]) > load(kByteOfQuarter); };
    return append(closeGaps(as<uint8_t>(regions[0]), isUsed(0)), hn::CountTrue(kWide<uint8_t>, isUsed(0)),
                  closeGaps(as<uint8_t>(regions[1]), isUsed(1)));
}

/// Of a sample in a region that fits its quarter.
inline constexpr unsigned kMostShortBits = 16;

/// Regions that fit their quarters. Two neighbours are joined at a time: the first moves to the top of its place and
/// the second to the bottom.
class ShortRegions {
public:
    /// Takes the components joined by twos, and factors that move one pair behind the other. `gap` is what a sample
    /// lacks of `kMostShortBits`.
    HWY_INLINE ShortRegions(const WideArray<uint16_t, 2>& pairs, Wide<uint16_t> weights, Wide<uint32_t> gap)
        : gap_(gap + gap) {
        const Wide<uint16_t> samples = joinLowHalves(weigh(pairs[0], weights), weigh(pairs[1], weights));
        words_ =
            rotateApart(as<uint64_t>(rotateApart(as<uint32_t>(samples << as<uint16_t>(gap)), gap)), as<uint64_t>(gap_));
        gap_ += gap_;
    }

    /// From the start of each quarter on.
    HWY_INLINE Wide<uint8_t> atStart() const {
        const auto upperWords = hn::InterleaveUpper(kWide<uint64_t>, words_, hn::Zero(kWide<uint64_t>));
        return as<uint8_t>(shiftOut(words_, upperWords, as<uint64_t>(gap_)));
    }
    /// Up to the end of each quarter.
    HWY_INLINE Wide<uint8_t> atEnd() const {
        const auto lowerWords = hn::InterleaveLower(hn::Zero(kWide<uint64_t>), words_);
        return as<uint8_t>(shiftIn(words_, lowerWords, as<uint64_t>(gap_)));
    }

private:
    Wide<uint64_t> words_;
    Wide<uint32_t> gap_;  ///< Of four samples
};

/// Writes the streams of a group. What they hold is found for `kSharingSubblocks` at once, as far as that goes.
template <CodecClass kClass>
class StreamWriter {
public:
    /// From subblock `first` on.
    HWY_INLINE void plan(unsigned first, const WideChoice<uint8_t>& choice) {
        planResiduals(first, choice);
        planFronts(first, choice);
    }

    /// Writes `budget` bytes: the stream, which has `size`, and zeros behind it. Returns the mode bits that travel in
    /// the header.
    HWY_INLINE uint8_t write(const WideSearch<kClass>& search, unsigned subblock, unsigned size, unsigned budget,
                             uint8_t* data) const {
        constexpr unsigned kHeadBits = kInfo.headBits;
        const uint64_t head = heads_.firstTwo(subblock), sideMask = sideMasks_.firstTwo(subblock);
        uint64_t side = _pext_u64(sideFields_.firstTwo(subblock), sideMask);
        unsigned frontBits = kHeadBits + std::popcount(sideMask);
        if constexpr (kInfo.triesPlane) {
            const bool isPlane = (search.modes[subblock] & Mode::kTypeMask) == Mode::Plane;
            side |= uint64_t{isPlane ? search.slopes[subblock] : 0u} << (frontBits - kHeadBits);
            frontBits += isPlane ? kInfo.compBits[0] : 0;
        }
        const uint64_t low = head >> kInfo.headerModeBits | (kHeadBits < 64 ? side << kHeadBits % 64 : 0);
        const __m128i front = _mm_set_epi64x(static_cast<int64_t>(side >> (64 - kHeadBits)), static_cast<int64_t>(low));
        if (budget > kWideBytes) {
            hn::StoreU(hn::Zero(kWide<uint8_t>), kWide<uint8_t>, data + budget - kWideBytes);
        }
        _mm_storeu_si128(reinterpret_cast<__m128i*>(data), front);

        // Eight samples are whole bytes, so every region starts at the same bit. The anchor's residual would come
        // first.
        const unsigned start = frontBits - (kMostShortBits - gaps_[subblock]);
        const PackedResiduals packed = packResiduals(search, subblock);
        const auto first = as<uint64_t>(packed[0]), second = as<uint64_t>(packed[1]);
        // Loaded, because a number comes late from an ordinary register into a vector.
        static constexpr auto kShifts = makeTable<uint64_t, 8 * kWideLanes<uint64_t>>([](unsigned i) { return i / 8; });
        const auto shift = load(kShifts, start % 8);
        const auto shared = as<uint64_t>(bytesFrom(front, start / 8));
        const auto bytes = as<uint8_t>(shared | shiftIn(first, wordsBefore(first, hn::Zero(kWide<uint64_t>)), shift));
        data += start / 8;
        const unsigned left = budget - start / 8;
        if (left < kWideBytes) {
            storeFirst(bytes, left, data);
        } else {
            hn::StoreU(bytes, kWide<uint8_t>, data);
            if (size - start / 8 > kWideBytes) [[unlikely]] {
                storeFirst(as<uint8_t>(shiftIn(second, wordsBefore(second, first), shift)), left - kWideBytes,
                           data + kWideBytes);
            }
        }
        return static_cast<uint8_t>(head << (8 - kInfo.headerModeBits));
    }

private:
    static constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;

    static HWY_INLINE Wide<uint8_t> interleave(Wide<uint8_t> first, Wide<uint8_t> second) {
        return as<uint8_t>(hn::InterleaveLower(as<uint32_t>(first), as<uint32_t>(second)));
    }

    HWY_INLINE void planFronts(unsigned first, const WideChoice<uint8_t>& choice) {
        constexpr auto kModeBits = [] { return kInfo.modeBits; };
        constexpr auto kWidthCodeBits = [] { return kInfo.widthCodeBits; };
        const Wide<uint8_t> widthCode = hn::SaturatedSub(choice.width, splat<uint8_t>(1));
        constexpr unsigned kBasesAt = sumOf(kInfo.modeBits) + sumOf(kInfo.widthCodeBits) + kInfo.paddingBits;
        const auto modesAndWidths = joinFields(choice.mode, kModeBits) |
                                    hn::ShiftLeft<sumOf(kInfo.modeBits)>(joinFields(widthCode, kWidthCodeBits));
        const Wide<uint8_t> zero = hn::Zero(kWide<uint8_t>);
        heads_.storeFrom(first, interleave(as<uint8_t>(modesAndWidths), zero) |
                                    as<uint8_t>(hn::ShiftLeft<kBasesAt>(as<uint64_t>(interleave(choice.base, zero)))));
        const Wide<uint8_t> offsetMask = lookUp(load(kHasOffset), choice.mode) & lowLaneBits(choice.width);
        sideFields_.storeFrom(first, interleave(choice.reductions, choice.offset));
        sideMasks_.storeFrom(first, interleave(lookUp(load(kHasReductions), choice.mode), offsetMask));
    }

    HWY_INLINE void planResiduals(unsigned first, const WideChoice<uint8_t>& choice) {
        static constexpr auto kReductionAt = makeTable<uint32_t>([](unsigned i) { return i % kRegions * 2; });
        const auto reduction =
            as<uint8_t>(as<uint32_t>(choice.reductions) >> load(kReductionAt)) & splat<uint8_t>(kMaxReduction);
        const Wide<uint8_t> widths = choice.width - reduction, masks = lowLaneBits(widths);
        takesSecond_.storeFrom(first, choice.takesSecond);
        takesThird_.storeFrom(first, choice.takesThird);
        widths_.storeFrom(first, widths);
        masks_.storeFrom(first, masks);
        // A reduced region fits without the offset, and is stored without it.
        offsets_.storeFrom(first, hn::IfThenElseZero(isZero(reduction), choice.offset));

        // To move each field, or pair of them, behind the one before it is to multiply it.
        const Wide<uint16_t> pairBits = sumOfPairs(widths);
        const Wide<uint32_t> sampleBits = sumOfPairs(pairBits);
        byteWeights_.storeFrom(first, as<uint8_t>(hn::ShiftLeft<8>(as<uint16_t>(masks))) + splat<uint8_t>(1));
        pairWeights_.storeFrom(
            first, as<uint8_t>(splat<uint16_t>(1) << as<uint16_t>(hn::ShiftLeft<16>(as<uint32_t>(pairBits)))));
        gaps_.storeFrom(first, as<uint8_t>(splat<uint32_t>(kMostShortBits) - sampleBits));
        const Wide<uint32_t> usedBytes = (splat<uint32_t>(1) << sampleBits) - splat<uint32_t>(1);
        hn::Store(hn::TruncateTo(hn::Full256<uint16_t>(), usedBytes), hn::Full256<uint16_t>(), usedBytes_[first]);

        static constexpr auto kMostWeighedBits =
            makePerComponent<uint8_t>([](unsigned c) { return c % 2 == 0 ? 6 : 8; });
        const Wide<uint8_t> excess = hn::SaturatedSub(widths, load(kMostWeighedBits)) |
                                     hn::SaturatedSub(as<uint8_t>(sampleBits), splat<uint8_t>(kMostShortBits));
        longRegions_ |= uint32_t{isNotZero(as<uint32_t>(excess)).raw} << first * kRegions;
    }

    /// At the start of a vector, with zeros behind them.
    static HWY_INLINE Wide<uint8_t> bytesFrom(__m128i front, unsigned index) {
        constexpr uint8_t kZeroByte = 0x80;
        static constexpr auto kBytes =
            makeTable<uint8_t>([](unsigned i) { return i < kWideQuarterBytes ? i : kZeroByte; });
        const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(kBytes.data() + index));
        return {_mm512_zextsi128_si512(_mm_shuffle_epi8(front, bytes))};
    }

    HWY_INLINE PackedResiduals packResiduals(const WideSearch<kClass>& search, unsigned subblock) const {
        WideSubblock<uint8_t> fields =
            chosenResiduals(search.residuals[subblock], takesSecond_.repeat(subblock), takesThird_.repeat(subblock));
        const Wide<uint8_t> offset = offsets_.spread(subblock), mask = masks_.spread(subblock);
        fields = {(fields[0] + offset) & mask, (fields[1] + offset) & mask};
        fields[0] = withoutFirst(fields[0]);
        const auto gap = as<uint32_t>(gaps_.spread(subblock));
        if (longRegions_ >> subblock * kRegions & lowOnes(kRegions)) {
            return packAny(fields, widths_.spread(subblock), splat<uint32_t>(kMostShortBits) - gap);
        }
        const Wide<uint8_t> byteWeights = byteWeights_.spread(subblock);
        const ShortRegions regions({weigh(fields[0], byteWeights), weigh(fields[1], byteWeights)},
                                   as<uint16_t>(pairWeights_.spread(subblock)), gap);
        return {
            closeGaps(regions.atStart(),
                      lanes<uint8_t>(loadUnaligned<uint64_t>(reinterpret_cast<const uint8_t*>(usedBytes_[subblock])))),
            hn::Zero(kWide<uint8_t>)};
    }

    // By component.
    GroupValues<uint8_t> takesSecond_, takesThird_;
    // By region and component.
    GroupValues<uint8_t> widths_, masks_, offsets_;
    GroupValues<uint8_t> byteWeights_, pairWeights_;
    GroupValues<uint8_t> gaps_;                                          ///< By region
    alignas(kWideBytes) uint16_t usedBytes_[kGroupSubblocks][kRegions];  ///< A bit for each of a region's
    uint32_t longRegions_ = 0;

    GroupValues<uint8_t> heads_;
    GroupValues<uint8_t> sideFields_;  ///< Reductions, and behind them offsets
    GroupValues<uint8_t> sideMasks_;   ///< The bits of them that the stream holds
};

}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
