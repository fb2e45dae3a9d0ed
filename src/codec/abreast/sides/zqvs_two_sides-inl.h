// Loads and stores vectors with two samples of each subblock: one of its left half on the vector's left side, and one
// of its right half on the right side. Values for whole subblocks are on both sides. `zqvs_one_side-inl.h` explains
// functions without a comment.

#include "codec/format/zqvs_macroblock.h"
#include "codec/format/zqvs_quarter_bounds.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
namespace {

inline constexpr unsigned kSides = 2;
inline constexpr unsigned kAbreast = 8;
/// The index in a vector of the word for a subblock's left half or, if `side` is 1, for its right half. Words 0 to 3
/// are for the left halves of subblocks 0 to 3, and words 4 to 7 for their right halves.
constexpr unsigned placeOf(unsigned subblock, unsigned side = 0) {
    return subblock / 4 * 8 + side * 4 + subblock % 4;
}

/// Returns `v`, but replaces the word for each subblock's right half by the word for its left half.
HWY_INLINE V leftSide(V v) {
    return V{_mm512_shuffle_i64x2(v.raw, v.raw, 0xA0)};
}
HWY_INLINE V rightSide(V v) {
    return V{_mm512_shuffle_i64x2(v.raw, v.raw, 0xF5)};
}
HWY_INLINE V joinSides(V left, V right) {
    return V{_mm512_mask_mov_epi64(left.raw, 0xCC, right.raw)};
}
template <class Fold>
HWY_INLINE V foldSides(V v, Fold fold) {
    return fold(v, V{_mm512_shuffle_i64x2(v.raw, v.raw, 0xB1)});
}

HWY_INLINE unsigned bitsBySubblock(V mask) {
    const unsigned bits = bitsByWord(mask);
    return (bits & 0xF) | (bits >> 4 & 0xF0);
}
struct alignas(32) PerSubblock {
    HWY_INLINE void operator=(V v) { hn::Store(hn::LowerHalf(as<Word>(evenBlocks(v, v))), hn::Half<Tag<Word>>(), of); }

    Word of[kAbreast];
};
HWY_INLINE V loadNumbers(const int16_t* numbers) {
    static constexpr auto kBytes =
        make<uint8_t>([](unsigned i) { return i % 4 < 2 ? i / 32 * 8 + i % 16 / 4 * 2 + i % 2 : 0x80; });
    return lookUp(hn::LoadDup128(Tag<uint8_t>(), reinterpret_cast<const uint8_t*>(numbers)), kBytes);
}
/// Loads 16 bytes from `at(0)` for subblocks 0 to 3, and 16 bytes from `at(1)` for subblocks 4 to 7. Puts all of them
/// on both sides of the vector.
template <class At>
HWY_INLINE V loadForSides(At at) {
    const auto load = [&](unsigned i) HWY_ATTR { return hn::LoadDup128(Tag<uint8_t>(), at(i)).raw; };
    return V{_mm512_mask_mov_epi64(load(0), 0xF0, load(1))};
}
/// Loads a vector from two places. `at` returns the address of each half.
template <class At>
HWY_INLINE V loadHalves(At at) {
    const hn::FixedTag<uint8_t, kVectorBytes / 2> half;
    return hn::Combine(Tag<uint8_t>(), hn::LoadU(half, at(1)), hn::LoadU(half, at(0)));
}
template <class At>
HWY_INLINE void storeHalves(V v, At at) {
    const hn::FixedTag<uint8_t, kVectorBytes / 2> half;
    hn::StoreU(hn::LowerHalf(v), half, at(0));
    hn::StoreU(hn::UpperHalf(half, v), half, at(1));
}
/// Joins four 128-bit blocks: `a[first]`, `b[first]`, `a[first + kStep]` and `b[first + kStep]`, counted in blocks.
template <unsigned kStep>
HWY_INLINE V zipBlocks(V a, V b, unsigned first) {
    static constexpr auto kIndices =
        make<uint32_t>([](unsigned i) { return i % 4 + i / 4 % 2 * 16 + i / 8 * kStep * 4; });
    return takeFromBoth(a, b, add<uint32_t>(kIndices, set<uint32_t>(first * 4)));
}

/// The order of a macroblock's subblocks in vectors: the left one of each adjacent pair, then the right ones.
class SubblockNumbering {
public:
    HWY_INLINE explicit SubblockNumbering(const Macroblock& macroblock)
        : subblocks_(kSubblocks[macroblock.positions[1].x == 0].data()) {}

    /// The index in the compressed macroblock of the subblock with index `number` in the vectors.
    HWY_INLINE unsigned operator[](unsigned number) const { return subblocks_[2 * number] / 2; }
    /// Changes the order of the subblocks' values from that of the compressed macroblock to that of the vectors.
    template <class Values>
    HWY_INLINE Values arrange(Values values) const {
        const hn::FixedTag<int16_t, kAbreast> lanes;
        const auto indices = hn::BitCast(lanes, hn::Load(hn::FixedTag<uint8_t, 16>(), subblocks_));
        return hn::TableLookupBytes(values, indices);
    }

    /// Each stored subblock's index in the vectors. The first row is for macroblocks with subblock 1 to the right of
    /// subblock 0, and the second row for those with subblock 1 below subblock 0.
    static constexpr uint8_t kNumbers[][kAbreast] = {{0, 4, 1, 5, 2, 6, 3, 7}, {0, 1, 4, 5, 2, 3, 6, 7}};

private:
    alignas(16) static constexpr auto kSubblocks = [] {
        std::array<std::array<uint8_t, 2 * kAbreast>, 2> bytes{};
        for (unsigned i = 0; i < 4 * kAbreast; ++i) {
            const unsigned order = i / 2 / kAbreast, subblock = i / 2 % kAbreast;
            bytes[order][2 * kNumbers[order][subblock] + i % 2] = 2 * subblock + i % 2;
        }
        return bytes;
    }();

    const uint8_t* subblocks_;  ///< The byte indices with which `arrange` shuffles 16-bit values.
};

/// Reads a macroblock's pixels for the encoder in whole rows, from a copy if an edge of the picture cuts it.
class SourceRows {
public:
    HWY_INLINE SourceRows(const Macroblock& macroblock, unsigned first, const uint8_t* pixels, size_t stride,
                          Extent valid)
        : stride_(stride) {
        positions_ = &macroblock.positions[first];
        const bool isColumnFirst = positions_[1].x == 0;
        numbers_ = SubblockNumbering::kNumbers[isColumnFirst];
        if (valid != macroblock.extent) [[unlikely]] {
            for (unsigned i = 0; i < kAbreast; ++i) {
                isCut |= (macroblock.validPartOf(positions_[i], valid) != macroblock.subblock) << numbers_[i];
            }
            stride_ = macroblock.extent.width * macroblock.pixelBytes;
            for (unsigned y = 0; y < valid.height; ++y) {
                std::memcpy(copy_ + y * stride_, pixels + y * stride, valid.width * macroblock.pixelBytes);
            }
            pixels = copy_;
        }
        const Macroblock::Grid grid = macroblock.grid(stride_);
        const size_t start = grid.offsetOf(positions_[0]);
        rows_ = pixels + start;
        toSecond_ = grid.offsetOf(positions_[isColumnFirst ? 1 : 2]) - start;
        toThird_ = grid.offsetOf(positions_[4]) - start;
    }

    /// Sets `samples[i]` to samples i and i + 16 of each subblock, counted in the order of the compressed format.
    template <CodecClass kClass>
    HWY_INLINE void read(unsigned samplesPerPixel, V* samples) const {
        constexpr size_t kBytes = kInfoOf<kClass>.sampleBytes;
        const auto load = [&](unsigned pair, unsigned y, size_t x = 0) ZQV_STEP {
            return loadLanes<kBytes>(rows_ + (pair & 1 ? toSecond_ : 0) + (pair & 2 ? toThird_ : 0) + y * stride_ +
                                     x * kBytes);
        };
        const auto put = [&](unsigned first, unsigned next, auto samplesOf) ZQV_STEP {
            V a = samplesOf(0), b = samplesOf(1), c = samplesOf(2), d = samplesOf(3);
            transposeBlocks(a, b, c, d);
            samples[first] = a;
            samples[first + 1] = b;
            samples[next] = c;
            samples[next + 1] = d;
        };
        if (samplesPerPixel == 1) {
            ZQV_UNROLL
            for (unsigned y = 0; y < 4; ++y) {
                const unsigned first = y / 2 * 8 + y % 2 * 2;
                put(first, first + 4, [&](unsigned i) ZQV_STEP { return load(i, y); });
            }
        } else if (samplesPerPixel == 2) {
            for (unsigned y = 0; y < 2; ++y) {
                put(4 * y, 4 * y + 2,
                    [&](unsigned i) ZQV_STEP { return joinSides(load(i, y), leftSide(load(i, y + 2))); });
                put(4 * y + 8, 4 * y + 10,
                    [&](unsigned i) ZQV_STEP { return joinSides(rightSide(load(i, y)), load(i, y + 2)); });
            }
        } else {
            for (unsigned y = 0; y < 2; ++y) {
                put(8 * y, 8 * y + 2, [&](unsigned i) ZQV_STEP { return evenBlocks(load(i, y), load(i, y, 16)); });
                put(8 * y + 4, 8 * y + 6, [&](unsigned i) ZQV_STEP { return oddBlocks(load(i, y), load(i, y, 16)); });
            }
        }
    }

    /// The index in the vectors of the subblock with index `i` in the compressed macroblock.
    HWY_INLINE unsigned numberOf(unsigned i) const { return numbers_[i]; }
    HWY_INLINE const uint8_t* rowsOf(unsigned i, const uint8_t* pixels, const Macroblock::Grid& grid) const {
        return pixels + grid.offsetOf(positions_[i]);
    }

    unsigned isCut = 0;

private:
    const Position* positions_;
    const uint8_t* numbers_;
    const uint8_t* rows_;
    /// Distances in bytes: to the next row, and from the first pair of adjacent subblocks to the second and the third.
    size_t stride_, toSecond_, toThird_;
    uint8_t copy_[kMaxMacroblockBytes / 4];  // Components have up to 8 bits here, not 32.
};

template <class FrontOf>
HWY_INLINE void storeFronts(uint8_t (*fronts)[kFrontBytes], FrontOf frontOf) {
    static constexpr auto kBySubblock =
        make<uint32_t>([](unsigned i) { return placeOf(i / 4 + i / 2 % 2 * 4) + i % 2 * 16; });
    const Bits128 front = frontOf([](V a, V b) HWY_ATTR { return takeFromBoth(a, b, kBySubblock); });
    storeu(fronts[0], interleaveLower<uint64_t>(front.low, front.high));
    storeu(fronts[4], interleaveUpper<uint64_t>(front.low, front.high));
}

/// The packed residuals of several subblocks. Those of subblock i are at the start of `bytes[i]`, with zeros behind.
struct PackedResiduals {
    /// Joins each subblock's residuals without gaps. `regions[0]` has those of the first eight samples in each half of
    /// the subblock, and `regions[1]` those of the last eight. `bits` has the size of one residual.
    template <bool kIsAny>
    HWY_INLINE void finish(const V (*regions)[kAbreast], const V* bits, const PerWord& /*ends*/) {
        // Eight residuals of n bits take n bytes, so `(1 << n) - 1` is a mask of these bytes. Unless `kIsAny`, n is at
        // most 16. Then one 32-bit number has two masks: that for `bits[0]` in its lower half, and that for `bits[1]`
        // in its upper half.
        const V one = set<uint32_t>(1), next = set<uint32_t>(kIsAny ? 1 : 1 << 16);
        const V used = sub<uint32_t>(shiftLeftBy<uint32_t>(one, bits[0]), one);
        const V usedNext = sub<uint32_t>(shiftLeftBy<uint32_t>(next, bits[1]), next);
        alignas(kVectorBytes) uint64_t masks[2][8];
        const auto setMasks = [&](unsigned i, V words)
                                  ZQV_STEP { storeu(reinterpret_cast<uint8_t*>(masks[i]), words); };
        if constexpr (kIsAny) {
            static constexpr auto kLeft = make<uint32_t>([](unsigned i) { return placeOf(i / 2) + i % 2 * 16; });
            static constexpr auto kRight = make<uint32_t>([](unsigned i) { return placeOf(i / 2, 1) + i % 2 * 16; });
            setMasks(0, takeFromBoth(used, usedNext, kLeft));
            setMasks(1, takeFromBoth(used, usedNext, kRight));
        } else {
            static constexpr auto kBySubblock = make<uint32_t>([](unsigned i) { return placeOf(i / 2, i % 2); });
            setMasks(0, take32(bitOr(used, usedNext), kBySubblock));
        }
        ZQV_UNROLL
        for (unsigned i = 0; i < kAbreast; ++i) {
            const V *const first = &regions[0][i % 4 * 2], *const second = &regions[1][i % 4 * 2];
            if constexpr (kIsAny) {
                const auto join = [&](unsigned side) ZQV_STEP {
                    const V blocks = loadBlocks([&](unsigned block) {
                        return reinterpret_cast<const uint8_t*>(&(block < 2 ? first : second)[block % 2]) +
                               16 * (i / 4 * 2 + side);
                    });
                    return closeGaps(blocks, masks[side][i]);
                };
                const V left = join(0), right = join(1);
                const unsigned count = std::popcount(masks[0][i]);
                storeu(bytes[i], fillGaps(left, count < 64 ? ~uint64_t{0} << count : 0, right));
                storeu(bytes[i] + kVectorBytes, closeGaps(right, ~(count < 64 ? ~uint64_t{0} >> count : 0)));
            } else {
                storeu(bytes[i], closeGaps(zipBlocks<1>(*first, *second, i / 4 * 2), masks[0][i]));
            }
        }
    }

    template <CodecClass kClass, class Streams>
    HWY_INLINE void writeStream(const Streams& streams, unsigned i, bool isAny, size_t room, uint8_t* data) const {
        constexpr size_t kMostFront = 16, kSure = kMostFront + kVectorBytes;
        static constexpr auto kRests = [] {
            std::array<uint8_t, 2 * kMostFront> rests{};
            for (unsigned i = 0; i < rests.size(); ++i) {
                rests[i] = i < kMostFront ? i : 0x80;
            }
            return rests;
        }();
        const size_t start = streams.startBytes.of[i], size = streams.bytes.of[i];
        const V first = loadu(bytes[i]), up = set<int32_t>(streams.startBits.of[i]);
        const hn::FixedTag<uint8_t, kMostFront> block;
        const Block whole = hn::Load(block, streams.fronts[i]);
        const Block restOfFront = hn::TableLookupBytesOr0(whole, hn::LoadU(block, &kRests[start]));
        uint8_t copy[kSure + kVectorBytes];
        const bool isLong = size > start + kVectorBytes;
        uint8_t* const stream = room < (isLong ? sizeof copy : kSure) ? copy : data;
        storeBlock(stream, whole);
        storeu(stream + start, bitOr(shiftUp(first, zeros(), up), zeroExtend(restOfFront)));
        if (isLong || stream == copy) [[unlikely]] {
            const V second = isAny ? loadu(bytes[i] + kVectorBytes) : zeros();
            storeu(stream + start + kVectorBytes, shiftUp(second, first, up));
            if (stream == copy) {
                std::memcpy(data, copy, std::clamp<size_t>(room, size, 2 * kVectorBytes));
            }
        }
    }
    static constexpr size_t kClearBytes = kVectorBytes;

    alignas(kVectorBytes) uint8_t bytes[kAbreast][kSubblockSamples * sizeof(Word)];
};

/// Keeps eight residuals of each subblock's left and right half, until `PackedResiduals::finish` packs them.
class RegionPlaces {
public:
    HWY_INLINE RegionPlaces(PackedResiduals& /*packed*/, const PerWord& /*start*/, V* blocks) : blocks_(blocks) {}

    HWY_INLINE void put(unsigned subblock, unsigned offset, V blocks) const {
        blocks_[2 * subblock + offset / 16] = blocks;
    }

private:
    V* const blocks_;
};

/// Reads eight samples of each subblock's left half, and eight of its right half, from the compressed streams.
class PackedSamples {
public:
    /// The size of the largest samples of which two fit 64 bits if the first starts at any bit of a byte.
    static constexpr unsigned kMostBits = 28;

    HWY_INLINE PackedSamples() {}  // NOLINT: a defaulted constructor is not compiled for this target
    HWY_INLINE PackedSamples(V position, V sampleBits) {
        const V start = shiftRight<uint32_t, 3>(position), row = bitAnd(position, set<uint32_t>(7));
        first_ = start;
        extraction_ = add<uint32_t>(shiftLeft<uint32_t, 11>(row), shiftLeft<uint32_t, 6>(sampleBits));
    }

    HWY_INLINE void take(const uint8_t* slot, V* samples) const {
        const auto* const extractions = reinterpret_cast<const uint8_t*>(kExtractions.data());
        ZQV_UNROLL
        for (unsigned i = 0; i < kAbreast; ++i) {
            const auto how = [&](unsigned side) { return extractions + extraction_.of[placeOf(i, side)]; };
            const V stream = loadHalves([&](unsigned side) { return slot + first_.of[placeOf(i, side)]; });
            static constexpr auto kSideAt = make<uint8_t>([](unsigned i) { return i & 32; });
            const V bytes = bitOr(loadHalves(how), kSideAt);
            const V shifts = loadHalves([&](unsigned side) { return how(side) + offsetof(Extraction, shifts); });
            samples[i] = takePacked(stream, bytes, shifts);
        }
        transpose(samples);
    }

private:
    /// How to extract eight samples of a certain width, if the first starts at a certain bit of its byte.
    struct Extraction {
        uint8_t bytes[4 * kRegionSamples];   ///< For every two samples, the indices of the 8 bytes with them.
        uint8_t shifts[4 * kRegionSamples];  ///< At which of the 64 bits loaded for a sample each of its bytes starts.
    };
    alignas(64) static constexpr auto kExtractions = [] {
        std::array<Extraction, 8 * 32 + 1> result{};
        for (unsigned start = 0; start < 8; ++start) {
            for (unsigned width = 0; width <= kMostBits; ++width) {
                Extraction& to = result[start * 32 + width];
                for (unsigned i = 0; i < 4 * kRegionSamples; ++i) {
                    const unsigned sample = i / 4, bit = start + sample / 2 * 2 * width;
                    to.bytes[i] = bit / 8 + i % 8;
                    to.shifts[i] = (bit % 8 + sample % 2 * width + i % 4 * 8) % 64;
                }
            }
        }
        return result;
    }();

    PerWord first_;       ///< The byte offset of the samples in the macroblock's compressed data.
    PerWord extraction_;  ///< The byte offset of the `Extraction` to use in `kExtractions`.
};

/// Extracts the truncated or quantised samples of lossy subblocks from the first and last 64 bytes of each.
struct QuarterSlots {
    HWY_INLINE QuarterSlots() {}  // NOLINT
    HWY_INLINE QuarterSlots(V bits, V ends, size_t pitch) : toBack(kRegions * pitch - kVectorBytes) {
        // A subblock's last two quarters have negative byte indices, which count back from its end.
        static constexpr auto kPitches = make<uint32_t>([](unsigned i) {
            const unsigned quarter = quarterOf(0, i / 4);
            return quarter < kRegions / 2 ? quarter : quarter - kRegions;
        });
        const V starts = add<uint32_t>(multiply<uint32_t>(kPitches, set<uint32_t>(pitch)), sub<uint32_t>(ends, bits));
        static constexpr auto kLowest = make<uint8_t>([](unsigned i) { return i % 16 / 4 * 4; });
        static_assert(mostSlotBits(kLaneBits) * 6 < 256);
        const V pairBits = multiply<uint32_t>(bits, set<uint32_t>(0x06040200));
        const V pairBytes = bitAnd(shiftRight<uint16_t, 3>(pairBits), set<uint8_t>(31));
        pairsAt = add<uint8_t>(lookUp(starts, kLowest), pairBytes);
        const V restBits = bitAnd(pairBits, set<uint8_t>(7));
        const V toSecond = bitAnd(lookUp(bits, kLowest), set<uint16_t>(0xFF00));
        ZQV_UNROLL
        for (unsigned i = 0; i < kRegionVectors; ++i) {
            static constexpr auto kPairs = make<uint8_t>([](unsigned k) { return k % 16 / 4 * 4 + k % 4 / 2; });
            startsAt[i] = add<uint8_t>(lookUp(restBits, add<uint8_t>(kPairs, set<uint8_t>(2 * i))), toSecond);
        }
    }

    template <bool /*kIsShort*/, unsigned kWord, class At>
    HWY_INLINE void take(At at, const FieldSplit& split, V* fields) const {
        const V front = loadu(at(0)), back = loadu(at(0) + toBack);
        ZQV_UNROLL
        for (unsigned i = 0; i < kRegionVectors; ++i) {
            static constexpr auto kByte = make<uint8_t>([](unsigned k) { return k % 8; });
            static constexpr auto kPair = make<uint8_t>([](unsigned k) { return 4 * kWord + k % 16 / 8; });
            static constexpr auto kSlot = make<uint8_t>([](unsigned k) { return 4 * kWord + k % 16 / 4; });
            const V firstByte = lookUp(pairsAt, add<uint8_t>(kPair, set<uint8_t>(2 * i)));
            fields[i] =
                split(takeFromBoth<uint8_t>(front, back, add<uint8_t>(firstByte, kByte)), lookUp(startsAt[i], kSlot));
        }
    }

    V pairsAt;                   ///< For every two samples, the index of their first byte.
    V startsAt[kRegionVectors];  ///< The first bit of each sample, counted from the byte in `pairsAt`.
    size_t toBack;               ///< The offset of a subblock's last 64 bytes.
};

HWY_INLINE V takeQuarters(const V* samples, V indices) {
    return takeFromBoth(samples[0], samples[kRegionSamples], indices);
}
constexpr unsigned startOfQuarter(unsigned quarter) {
    return placeOf(0, quarter / 2) + quarter % 2 * kVectorBytes / sizeof(Word);
}

/// Writes two rows of four samples of each subblock's left and right half. `words` has `kSampleBytes` vectors per row.
template <size_t kSampleBytes, class Rows>
HWY_INLINE void writeRows(const Rows& rows, unsigned region, const V* words) {
    // A row of four samples has `kWords` words, and each vector is written to `kPlaces` addresses.
    constexpr unsigned kWords = kSampleBytes, kPlaces = 4 / kWords;
    ZQV_UNROLL
    for (unsigned i = 0; i < 2 * kWords; ++i) {
        static constexpr auto kIndices = make<uint32_t>(
            [](unsigned i) { return i % kWords * 16 + i / kWords / 2 % 2 * 8 + i / kWords % 2 * 4 + i / kWords / 4; });
        const V* const row = words + i / kWords * kWords;
        const V places =
            takeFromBoth(row[0], row[kWords - 1], add<uint32_t>(kIndices, set<uint32_t>(i % kWords * kPlaces)));
        const auto to = [&](unsigned place) {
            return rows.at(i % kWords * kPlaces + place, region) + i / kWords * rows.toLower;
        };
        if constexpr (kPlaces == 2) {
            storeHalves(places, to);
        } else {
            ZQV_UNROLL
            for (unsigned place = 0; place < kPlaces; ++place) {
                storeBlock(to(place), blockOf(places, place));
            }
        }
    }
}

/// Writes two rows of four 32-bit samples of each subblock's left and right half. The first half of `pieces` has the
/// upper rows, and the second half the lower rows. If rows continue in the next region, `before` keeps them until that
/// region is written.
template <class Rows>
HWY_INLINE void writeWide(const Rows& rows, unsigned region, const V* pieces, V* before) {
    const size_t toLower = rows.toLower, toRight = rows.toRight();
    ZQV_UNROLL
    for (unsigned i = 0; i < kWordsOfBlock; ++i) {
        const V upper = pieces[i], lower = pieces[i + kWordsOfBlock];
        uint8_t* const to = rows.at(i, region);
        if (rows.samplesPerPixel == 1) {  // A vector has a whole row of two adjacent subblocks.
            storeu(to, upper);
            storeu(to + toLower, lower);
        } else if (rows.samplesPerPixel == 4) {  // The upper and the lower row are adjacent in memory.
            storeu(to, zipBlocks<1>(upper, lower, 0));
            storeu(to + kVectorBytes, zipBlocks<1>(upper, lower, 2));
        } else if (region == 0) {  // These rows continue in region 1, whose call writes both parts.
            before[i] = upper;
            before[i + kWordsOfBlock] = lower;
        } else {
            const auto write = [&](V left, V right, uint8_t* to) HWY_ATTR {
                storeu(to - 16, zipBlocks<2>(left, right, 0));
                storeu(to - 16 + toRight, zipBlocks<2>(left, right, 1));
            };
            write(before[i], upper, to);
            write(before[i + kWordsOfBlock], lower, to + toLower);
        }
    }
}

template <size_t kSampleBytes, class Rows>
HWY_INLINE bool writeJoined(const Rows& rows, unsigned region, V* words, V* before) {
    if constexpr (kSampleBytes == 4) {
        transposeWords(words);
        transposeWords(words + kWordsOfBlock);
        writeWide(rows, region, words, before);
        return true;
    } else if (!rows.hasRuns()) {
        writeRows<kSampleBytes>(rows, region, words);
        return true;
    }
    return false;
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast
HWY_AFTER_NAMESPACE();
