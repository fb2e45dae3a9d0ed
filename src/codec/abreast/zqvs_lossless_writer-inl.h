// Lossless streams of the subblocks of a macroblock, as many side by side as a vector has samples: it has one
// sample of each, so that hardly a step moves anything within a vector. Compiled once for each target.
#if defined(ZQVS_LOSSLESS_WRITER_INL_H) == defined(HWY_TARGET_TOGGLE)
#ifdef ZQVS_LOSSLESS_WRITER_INL_H
#undef ZQVS_LOSSLESS_WRITER_INL_H
#else
#define ZQVS_LOSSLESS_WRITER_INL_H
#endif

#include "codec/abreast/zqvs_samples-inl.h"
#include "codec/format/zqvs_word_writer.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {
namespace {
namespace abreast {

/// What the choice finds. Vectors are by subblock and component.
struct Streams {
    HWY_INLINE Streams() {}  // NOLINT: a compiler forgets the processor for one of its own

    V references;  ///< For `lookUp`: where the reference is subtracted, its lane, and else zero
    V base;        ///< Zero where the neighbour is subtracted
    V offset;
    V widths[kSideRegions];
    Which isNeighbor;
    Which notPlane;  ///< For classes that have it
    Which isUnreduced[kSideRegions];

    static constexpr size_t kFrontBytes = 16 * sizeof(Lane);
    alignas(kVectorBytes) uint8_t fronts[kAbreast][kFrontBytes];  ///< What comes before the residuals
    SubblockNumbers headers, bytes;
    SubblockNumbers startBytes, startBits, restBits;  ///< Where the residuals start, and what is left of that byte
    Numbers endOf[kRegions];                          ///< Of its residuals, in bytes from their start
    Numbers moves[kRegions];  ///< For `kMoves`: how far the second half of its residuals goes up

    // A bit for each subblock.
    unsigned isConstant, isTooLong;
    unsigned hasLongSamples;  ///< Too long for `pack<kClass, false>`
};

/// One way to predict, for every component.
template <CodecClass kClass>
struct Trial {
    HWY_INLINE Trial() {}  // NOLINT

    HWY_INLINE void fold(unsigned region, bool isFirst, V residual) {
        highest[region] = isFirst ? residual : max(highest[region], residual);
        lowest[region] = isFirst ? residual : min(lowest[region], residual);
    }

    /// Finds the cheapest width for all regions, and what each saves of it.
    HWY_INLINE void measure(bool isPlane = false) {
        const V top = foldRegions(highest, [](V a, V b) HWY_ATTR { return max(a, b); });
        const V bottom = foldRegions(lowest, [](V a, V b) HWY_ATTR { return min(a, b); });
        const V length = bitLength(sub(top, bottom));
        width = fieldWidth<kClass>(length);
        if (isPlane) {  // `Flat` would lose the slopes
            static constexpr auto kLeastWidth = makePerComponent([](unsigned c) { return c == 0; });
            width = max(width, kLeastWidth);
        }
        V widest = zeros(), saved = widest;
        ZQV_UNROLL
        for (unsigned r = 0; r < kSideRegions; ++r) {
            const V changes =
                bitOr(bitXor(highest[r], add(highest[r], highest[r])), bitXor(lowest[r], add(lowest[r], lowest[r])));
            const V needed = fieldWidth<kClass>(bitLength(changes));
            widest = max(widest, needed);
            reduction[r] = min(subtractSaturated(width, needed), set<Lane>(3));
            saved = add(saved, reduction[r]);
        }
        widest = foldSides(widest, [](V a, V b) HWY_ATTR { return max(a, b); });
        saved = foldSides(saved, [](V a, V b) HWY_ATTR { return add(a, b); });
        const Which hasOffset = whereGreater(widest, width);
        // Centres the range: less its bottom, and less half of what the width holds.
        if constexpr (sizeof(Lane) == 1) {
            static constexpr auto kCentres = make<uint8_t>([](unsigned i) { return ~(lowOnes(i % 16) >> 1); });
            offset = sub(lookUp(kCentres, length), bottom);
        } else {
            offset = bitXor(add(shiftRight<Lane, 1>(lowLaneBits(length)), bottom), set<Lane>(-1));
        }
        offset = keepWhere(hasOffset, offset);
        static constexpr auto kSaved = make<uint8_t>([](unsigned i) { return i % 16 ? 8 * (i % 16) - 8 : 0; });
        cost = add(sub(timesResiduals(width), lookUp(kSaved, saved)),
                   add(leftSide(reduction[0]), keepWhere(hasOffset, width)));
        if (isPlane) {
            cost = addSaturated<Lane>(cost, kSlopeBits<kClass>);
        }
    }

    V highest[kSideRegions], lowest[kSideRegions];
    V cost, width, offset, reduction[kSideRegions];

private:
    template <class Fold>
    static HWY_INLINE V foldRegions(const V* regions, Fold fold) {
        const V first = fold(regions[0], regions[1]);
        return kSides == 1 ? fold(first, fold(regions[2 % kSideRegions], regions[3 % kSideRegions]))
                           : foldSides(first, fold);
    }
};

/// Takes the first of the cheapest trials for each component. A stream of more than `mostBits` is too long.
template <CodecClass kClass>
HWY_NOINLINE void choose(const V* samples, unsigned mostBits, Streams& streams) {
    constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;
    constexpr bool kHasPlane = kInfo.triesPlane;
    constexpr uint8_t kThirdMode = kHasPlane ? uint8_t{Mode::Plane} : Mode::kDecorrelated;
    const V first = leftSide(samples[0]), root = leftSide(samples[kRoot]);
    const Plane<kClass> plane(samples);
    Trial<kClass> a, b, c;
    ZQV_UNROLL
    for (unsigned r = 0; r < kSideRegions; ++r) {
        ZQV_UNROLL
        for (unsigned k = 0; k < kRegionSamples; ++k) {
            const V sample = samples[r * kRegionSamples + k], fromFirst = sub(sample, first);
            a.fold(r, k == 0, fromFirst);
            b.fold(r, k == 0, sub(sample, parentsOf(samples, r * kRegionSamples + k)));
            c.fold(
                r, k == 0,
                sub(fromFirst, kHasPlane ? plane.at(r * kRegionSamples + k) : lookUp(fromFirst, kReferences<kClass>)));
        }
    }
    a.measure();
    b.measure();
    c.measure(kHasPlane);

    const V lower = min<Lane>(a.cost, b.cost), cost = min<Lane>(lower, c.cost);
    const Which keepsFirst = whereEqual(lower, a.cost), notThird = whereEqual(cost, lower);
    const auto pick = [&](V x, V y, V z) HWY_ATTR { return selectWhere(notThird, selectWhere(keepsFirst, x, y), z); };
    const V width = pick(a.width, b.width, c.width), offset = pick(a.offset, b.offset, c.offset);
    V reduction[kSideRegions];
    ZQV_UNROLL
    for (unsigned r = 0; r < kSideRegions; ++r) {
        reduction[r] = pick(a.reduction[r], b.reduction[r], c.reduction[r]);
    }
    const Which isNeighbor = hn::AndNot(keepsFirst, notThird);
    const V zero = zeros();

    const auto twoReductions = [&](unsigned r)
                                   HWY_ATTR { return bitOr(reduction[r], shiftLeft<uint16_t, 2>(reduction[r + 1])); };
    const V someReductions = twoReductions(0);
    const V allReductions =
        bitOr(leftSide(someReductions),
              shiftLeft<uint16_t, 4>(kSides == 1 ? twoReductions(2 % kSideRegions) : rightSide(someReductions)));
    const Which unreduced = whereEqual(allReductions, zero), centred = whereEqual(offset, zero);
    V mode = keepWhere(isNeighbor, set<Lane>(Mode::Neighbor));
    mode = bitOr(mode, dropWhere(notThird, set<Lane>(kThirdMode)));
    mode = bitOr(mode, keepWhere(whereEqual(width, zero), set<Lane>(Mode::Flat)));
    mode = bitOr(mode, dropWhere(unreduced, set<Lane>(Mode::kHasReductions)));
    mode = bitOr(mode, dropWhere(centred, set<Lane>(Mode::kHasOffset)));

    const V references = bitOr(kReferences<kClass>, keepWhere(notThird, set<int8_t>(-128)));
    const V base = sub(first, lookUp(first, references));
    streams.isNeighbor = isNeighbor;
    streams.references = references;
    streams.base = dropWhere(isNeighbor, base);
    streams.offset = offset;
    streams.notPlane = notThird;
    V end = zero, hasLong = zero, firstBits = zero;
    ZQV_UNROLL
    for (unsigned r = 0; r < kSideRegions; ++r) {
        const V w = sub(width, reduction[r]), sampleBits = sumComponents(w);
        streams.widths[r] = w;
        streams.isUnreduced[r] = whereEqual(reduction[r], zero);
        firstBits = r == 0 ? sampleBits : firstBits;
        if constexpr (kSides == 1) {
            end = add<Word>(end, sampleBits);
            streams.endOf[r] = end;
        }
        if constexpr (sizeof(Lane) == 1) {
            if constexpr (!kShiftsLanes) {
                streams.moves[r] = subtractSaturated(set<uint32_t>(8), shiftRight<uint32_t, 1>(sampleBits));
            }
            hasLong = bitOr(hasLong, bitOr(greater<int32_t>(sampleBits, set<int32_t>(16)),
                                           greater<int8_t>(w, set<int16_t>(8 << 8 | 6))));
        }
    }
    hasLong = foldSides(hasLong, [](V a, V b) HWY_ATTR { return bitOr(a, b); });
    streams.hasLongSamples = ~bitsOf(equal<Word>(hasLong, zero)) & lowOnes(kAbreast);
    firstBits = leftSide(firstBits);

    // Behind the head, which has a fixed size, come what reductions, offsets and slopes there are.
    constexpr unsigned kModeBits = sumOf(kInfo.modeBits) - kInfo.headerModeBits;
    constexpr unsigned kBasesAt = kModeBits + sumOf(kInfo.widthCodeBits) + kInfo.paddingBits;
    const V modes = joinFields<kInfo.modeBits>(mode);
    const V widthCodes = joinFields<kInfo.widthCodeBits>(subtractSaturated(width, set<Lane>(1)));
    const V modesAndWidths =
        bitOr(shiftRight<Word, kInfo.headerModeBits>(modes), shiftLeft<Word, kModeBits>(widthCodes));
    V bases = selectWhere(isNeighbor, root, base);
    if constexpr (!kFillsLanes<kClass>) {
        bases = joinFields<kInfo.compBits>(atBottom<kClass>(bases));
    }
    const V reductionWidths = dropWhere(unreduced, set<Lane>(8)), offsetWidths = dropWhere(centred, width);
    const V reductions = joinComponents(allReductions, reductionWidths);
    const V offsets = joinComponents(bitAnd(atBottom<kClass>(offset), lowLaneBits(width)), offsetWidths);
    const V reductionBits = sumComponents(reductionWidths);
    V sideBits = add<Word>(reductionBits, sumComponents(offsetWidths));
    V slopes = zero, slopesAt = sideBits;
    if constexpr (kHasPlane) {
        slopes = dropWhere(notThird, plane.fields);
        sideBits = add<Word>(sideBits, dropWhere(notThird, kSlopeBits<kClass>));
    }
    if constexpr (sizeof(Lane) == 1) {
        // Half of the subblocks at a time.
        const auto putFronts = [&](unsigned i, auto unpack) HWY_ATTR {
            const auto widen = [&](V numbers) HWY_ATTR { return unpack(numbers, zero); };
            V side = bitOr(widen(reductions), shiftLeftBy<uint64_t>(widen(offsets), widen(reductionBits)));
            if constexpr (kHasPlane) {
                side = bitOr(side, shiftLeftBy<uint64_t>(widen(slopes), widen(slopesAt)));
            }
            V head;
            if constexpr (kBasesAt == 32) {
                head = unpack(modesAndWidths, bases);
            } else {
                head = bitOr(widen(modesAndWidths), shiftLeft<uint64_t, kBasesAt>(widen(bases)));
            }
            if constexpr (kInfo.headBits < 64) {  // then all of it fits 64
                head = bitOr(head, shiftLeft<uint64_t, kInfo.headBits>(side));
                side = zero;
            }
            const V pairs[] = {interleaveLower<uint64_t>(head, side), interleaveUpper<uint64_t>(head, side)};
            for (unsigned k = 0; k < 2; ++k) {
                if constexpr (kSides == 2) {
                    storeu(streams.fronts[4 * k], pairs[k]);
                    continue;
                }
                ZQV_UNROLL
                for (unsigned block = 0; block < kBlocks; ++block) {
                    storeHalf(streams.fronts[i + k + 4 * block], blockOf(pairs[k], block));
                }
            }
        };
        if constexpr (kSides == 2) {
            static constexpr auto kWords =
                make<uint32_t>([](unsigned i) { return placeOf(i / 4 + i / 2 % 2 * 4) + i % 2 * 16; });
            putFronts(0, [](V a, V b) HWY_ATTR { return takeFromBoth(a, b, kWords); });
        } else {
            putFronts(0, [](V a, V b) HWY_ATTR { return interleaveLower<uint32_t>(a, b); });
            putFronts(2, [](V a, V b) HWY_ATTR { return interleaveUpper<uint32_t>(a, b); });
        }
    } else {
        const V parts[][2] = {{modesAndWidths, set<Word>(kBasesAt)},
                              {bases, set<Word>(sumOf(kInfo.compBits))},
                              {reductions, reductionBits},
                              {offsets, sub<Word>(slopesAt, reductionBits)},
                              {slopes, sub<Word>(sideBits, slopesAt)}};
        for (unsigned i = 0; i < kAbreast; ++i) {
            std::memset(streams.fronts[i], 0, sizeof streams.fronts[i]);
            WordWriter writer(streams.fronts[i]);
            for (const auto& [fields, bits] : parts) {
                writer.put(wordOf(fields, i), static_cast<unsigned>(wordOf(bits, i)));
            }
            writer.finish();
        }
    }

    const V front = add<Word>(sideBits, set<Word>(kInfo.headBits));
    const V bits = add<Word>(sumComponents(cost), set<Word>(kInfo.headBits));
    const V bytes = shiftRight<Word, 3>(add<Word>(bits, set<Word>(7)));
    // The anchor's residual would come first.
    const V start = sub<Word>(front, firstBits), startBits = bitAnd(start, set<Word>(7));
    streams.bytes = bytes;
    streams.headers =
        bitOr(sub<Word>(bytes, set<Word>(1)),
              shiftLeft<Word, 8 - kInfo.headerModeBits>(bitAnd(modes, set<Word>(lowOnes(kInfo.headerModeBits)))));
    streams.startBytes = shiftRight<Word, 3>(start);
    streams.startBits = startBits;
    if constexpr (kSides == 1) {
        streams.restBits = sub<Word>(set<Word>(8), startBits);
    }
    streams.isConstant = bitsOf(equal<Word>(mode, set<Lane>(Mode::Flat)));
    streams.isTooLong = bitsOf(greater<std::make_signed_t<Word>>(bits, set<Word>(mostBits)));
}

/// The residuals of each subblock, region by region, from a whole byte on.
struct Packed {
    static constexpr unsigned kStart = kSides == 2 ? 0 : std::max<unsigned>(kVectorBytes, 32);

    HWY_INLINE void clearStart(unsigned subblock) {
        for (unsigned i = 0; i < kStart; i += kVectorBytes) {
            storeu(bytes[subblock] + i, zeros());
        }
    }

    alignas(std::max<size_t>(kVectorBytes, 32)) uint8_t bytes[kAbreast][2 * kStart + kSubblockSamples * sizeof(Word)];
};

/// The same with two sides: puts the used bytes of all regions of a subblock behind each other. `regions` are the first
/// and the second of each side, with two vectors for each two subblocks. `bits` are those of a sample.
template <bool kIsAny>
HWY_INLINE void joinRegions(const V (*regions)[kAbreast], const V* bits, Packed& packed) {
    // Eight samples of n bits are n bytes.
    const V one = set<uint32_t>(1), next = set<uint32_t>(kIsAny ? 1 : 1 << 16);
    const V used = sub<uint32_t>(shiftLeftBy<uint32_t>(one, bits[0]), one);
    const V usedNext = sub<uint32_t>(shiftLeftBy<uint32_t>(next, bits[1]), next);
    alignas(kVectorBytes) uint64_t masks[2][8];
    const auto setMasks = [&](unsigned i, V words) ZQV_STEP { storeu(reinterpret_cast<uint8_t*>(masks[i]), words); };
    if constexpr (kIsAny) {
        static constexpr auto kLeft = make<uint32_t>([](unsigned i) { return placeOf(i / 2) + i % 2 * 16; });
        static constexpr auto kRight = make<uint32_t>([](unsigned i) { return placeOf(i / 2, 1) + i % 2 * 16; });
        setMasks(0, takeFromBoth(used, usedNext, kLeft));
        setMasks(1, takeFromBoth(used, usedNext, kRight));
    } else {
        static constexpr auto kBySubblock = make<uint32_t>([](unsigned i) { return placeOf(i / 2, i % 2); });
        setMasks(0, takeWords(bitOr(used, usedNext), kBySubblock));
    }
    ZQV_UNROLL
    for (unsigned i = 0; i < kAbreast; ++i) {
        const V *const first = &regions[0][i % 4 * 2], *const second = &regions[1][i % 4 * 2];
        uint8_t* const bytes = packed.bytes[i] + Packed::kStart;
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
            storeu(bytes, fillGaps(left, count < 64 ? ~uint64_t{0} << count : 0, right));
            storeu(bytes + kVectorBytes, closeGaps(right, ~(count < 64 ? ~uint64_t{0} >> count : 0)));
        } else {
            storeu(bytes, closeGaps(zipBlocks(*first, *second, i / 4 != 0), masks[0][i]));
        }
    }
}

/// The residuals of a region, as far as the stream holds them.
template <CodecClass kClass>
class RegionFields {
public:
    HWY_INLINE RegionFields(const V* samples, const Streams& streams, unsigned region)
        : widths(streams.widths[region]),
          mask(lowLaneBits(widths)),
          samples_(samples),
          isNeighbor_(streams.isNeighbor),
          notPlane_(streams.notPlane),
          references_(streams.references),
          // A reduced region fits without the offset, and is stored without it.
          subtracted_(sub(streams.base, keepWhere(streams.isUnreduced[region], streams.offset))),
          plane_(samples) {}

    HWY_INLINE V operator[](unsigned n) const {
        // In the stream the first sample takes the slot of the root.
        V parent = parentsOf(samples_, n);
        if (n == kRoot) {
            parent = joinSides(sub(samples_[n], sub(samples_[0], samples_[parentOf(0)])), parent);
        }
        const V predicted = addWhere(isNeighbor_, subtracted_, parent);
        V difference;
        if constexpr (kInfoOf<kClass>.triesPlane) {
            difference = sub(samples_[n], dropWhere(notPlane_, plane_.at(n)));
        } else {
            difference = sub(samples_[n], lookUp(samples_[n], references_));
        }
        return bitAnd(atBottom<kClass>(sub(difference, predicted)), mask);
    }

    const V widths, mask;

private:
    const V* samples_;
    const Which isNeighbor_, notPlane_;
    const V references_, subtracted_;
    const Plane<kClass> plane_;
};

/// 128 bits of a region for half of the subblocks: for each, a word of either vector.
struct Pieces {
    V low, high;
};

/// Where a region's residuals go, or the second half of them.
class RegionPlaces {
public:
    HWY_INLINE RegionPlaces(Packed& packed, const Streams& streams, unsigned region, V* blocks,
                            bool isSecondHalf = false)
        : packed_(packed),
          start_(region == 0 ? kNone : streams.endOf[region - 1]),
          end_(streams.endOf[region]),
          blocks_(blocks),
          isSecondHalf_(isSecondHalf) {}

    /// The blocks are those of a subblock, and of every one that is a multiple of `kWordsOfBlock` further.
    HWY_INLINE void put(unsigned subblock, unsigned offset, V blocks) const {
        if constexpr (kSides == 2) {
            blocks_[2 * subblock + offset / 16] = blocks;
            return;
        }
        ZQV_UNROLL
        for (unsigned block = 0; block < kBlocks; ++block, subblock += kWordsOfBlock) {
            const size_t start = start_.of[subblock], half = isSecondHalf_ ? (end_.of[subblock] - start) / 2 : 0;
            storeHalf(packed_.bytes[subblock] + Packed::kStart + start + half + offset, blockOf(blocks, block));
        }
    }
    HWY_INLINE void putTwo(unsigned subblock, unsigned offset, Pieces pieces) const {
        put(subblock, offset, interleaveLower<uint64_t>(pieces.low, pieces.high));
        put(subblock + 1, offset, interleaveUpper<uint64_t>(pieces.low, pieces.high));
    }
    HWY_INLINE void putFour(unsigned subblock, const V* words) const {
        putTwo(subblock, 0, {words[0], words[1]});
        putTwo(subblock, 16, {words[2], words[3]});
    }

private:
    static constexpr Numbers kNone{};

    Packed& packed_;
    const Numbers &start_, &end_;
    V* const blocks_;  ///< With two sides, they wait here
    const bool isSecondHalf_;
};

/// Numbers of `bits` in words of 64, each two behind each other. `bits` may be anything up to 64.
HWY_INLINE Pieces appendWords(V first, V second, V bits) {
    return {bitOr(first, shiftLeftBy<uint64_t>(second, bits)),
            shiftRightBy<uint64_t>(second, sub<uint64_t>(set<int64_t>(64), bits))};
}

/// Four such numbers, as one of four words.
HWY_INLINE void joinFour(V* words, V bits) {
    const Pieces a = appendWords(words[0], words[1], bits), b = appendWords(words[2], words[3], bits);
    // A shift by more than a word, or by less than nothing, leaves nothing.
    const V word = set<int64_t>(64), twice = add<uint64_t>(bits, bits), beyond = sub<uint64_t>(twice, word);
    const V below = sub<uint64_t>(word, twice), rest = add<uint64_t>(below, word);
    words[0] = bitOr(a.low, shiftLeftBy<uint64_t>(b.low, twice));
    words[1] = bitOr(a.high, bitOr(shiftLeftBy<uint64_t>(b.low, beyond), shiftRightBy<uint64_t>(b.low, below)));
    words[2] = bitOr(shiftRightBy<uint64_t>(b.low, rest), shiftLeftBy<uint64_t>(b.high, beyond));
    words[3] = shiftRightBy<uint64_t>(b.high, rest);
}

/// Moves the second half of a region up by half a byte, if the first one ends there, and puts that end below it. Both
/// are four numbers of `bits`, joined.
HWY_INLINE void alignSecondHalf(const V* first, V* second, V bits) {
    const V isOdd = bitAnd(bits, set<uint64_t>(1)), up = shiftLeft<uint64_t, 2>(isOdd);
    const V down = sub<uint64_t>(set<uint64_t>(64), up);
    // ARM shifts the other way by more than 128.
    V last = subtractSaturated<uint8_t>(shiftLeft<uint64_t, 2>(bits), set<uint64_t>(4)), end = zeros();
    for (unsigned i = 0; i < 4; ++i) {
        end = bitOr(end, shiftRightBy<uint64_t>(first[i], min<uint8_t>(last, set<uint64_t>(127))));
        last = subtractSaturated<uint8_t>(last, set<uint64_t>(64));
    }
    for (unsigned i = 4; --i > 0;) {
        second[i] = bitOr(shiftLeftBy<uint64_t>(second[i], up), shiftRightBy<uint64_t>(second[i - 1], down));
    }
    second[0] = bitOr(shiftLeftBy<uint64_t>(second[0], up), bitAnd(end, sub<uint64_t>(zeros(), isOdd)));
}

/// From the n-th on: a look-up that moves the upper half of 16 bytes to byte 8 - n, and has zeros elsewhere.
inline constexpr auto kMoves = [] {
    std::array<uint8_t, 8 + 16> indices{};
    for (unsigned i = 0; i < indices.size(); ++i) {
        indices[i] = i >= 8 && i < 16 ? i : 0x80;
    }
    return indices;
}();

/// Samples of up to 16 bits, if no first or third component has more than 6, or else any. Longer ones come out wrong.
template <CodecClass kClass, bool kIsAny>
HWY_NOINLINE void pack(const V* samples, const Streams& streams, Packed& packed) {
    const V zero = zeros();
    V blocks[kSideRegions][kAbreast], sampleBits[kSideRegions];
    ZQV_UNROLL
    for (unsigned r = 0; r < kSideRegions; ++r) {
        const RegionFields<kClass> fields(samples, streams, r);
        const V pairs = sumHalves(fields.widths), bits = sumComponents(fields.widths);
        sampleBits[r] = bits;
        // To move a field, or a pair of them, behind the one before it is to multiply it.
        const V byteWeights = add(shiftLeft<uint16_t, 8>(fields.mask), set<int8_t>(1));
        const V pairWeights =
            bitOr(shiftLeftBy<uint32_t>(set<int32_t>(1 << 16), bitAnd(pairs, set<int32_t>(0xFFFF))), set<int32_t>(1));
        V joined[kRegionSamples];
        ZQV_UNROLL
        for (unsigned k = 0; k < kRegionSamples; ++k) {
            const unsigned n = r * kRegionSamples + k;
            joined[k] = n == 0 && kSides == 1 ? zero
                        : kIsAny              ? joinComponents(fields[n], fields.widths)
                                              : joinWords(joinBytes(fields[n], byteWeights), pairWeights);
            joined[k] = n == 0 ? joinSides(zero, joined[k]) : joined[k];
        }

        const RegionPlaces places(packed, streams, r, blocks[r]);
        if constexpr (sumOf(kInfoOf<kClass>.compBits) > 32) {
            joinFour(joined, bits);
            joinFour(joined + 4, bits);
            alignSecondHalf(joined, joined + 4, bits);
            places.putFour(0, joined);
            RegionPlaces(packed, streams, r, blocks[r], true).putFour(0, joined + 4);
            continue;
        } else if constexpr (sizeof(Lane) == 2) {
            V words[4];
            for (unsigned i = 0; i < 4; ++i) {
                words[i] = bitOr(joined[2 * i], shiftLeftBy<uint64_t>(joined[2 * i + 1], bits));
            }
            joinFour(words, add<uint64_t>(bits, bits));
            places.putFour(0, words);
            continue;
        }
        if constexpr (!kIsAny && !kShiftsLanes) {
            // Multiplies instead of shifting, and moves whole bytes. A factor of a whole lane is halved.
            const V factors = shiftLeftBy<uint32_t>(set<uint32_t>(1), bits);
            const V halfSquares = multiply<uint32_t>(factors, shiftRight<uint32_t, 1>(factors));
            V twos[kRegionSamples / 2];
            ZQV_UNROLL
            for (unsigned k = 0; k < kRegionSamples / 2; ++k) {
                twos[k] = add<uint32_t>(joined[2 * k], multiply<uint32_t>(joined[2 * k + 1], factors));
            }
            const V isOdd = equal<int32_t>(bitAnd(bits, set<uint32_t>(1)), set<uint32_t>(1));
            const auto odd = [](V v) HWY_ATTR { return shiftRight<uint64_t, 32>(v); };
            const auto even = [](V v) HWY_ATTR { return bitAnd(v, set<uint64_t>(0xFFFFFFFF)); };
            const auto joinPair = [](V first, V second, V factor) HWY_ATTR {
                const V half = multiplyEven(second, factor);
                return add<uint64_t>(add<uint64_t>(half, half), first);
            };
            const auto putTwo = [&](unsigned i, V low, V high, V movesFour) HWY_ATTR {
                high = select(movesFour, shiftLeft<uint64_t, 4>(high), high);
                const V pairs[] = {interleaveLower<uint64_t>(low, high), interleaveUpper<uint64_t>(low, high)};
                ZQV_UNROLL
                for (unsigned k = 0; k < 2; ++k) {
                    const V moved = lookUp(pairs[k], loadu(&kMoves[streams.moves[r].of[i + 2 * k]]));
                    places.put(i + 2 * k, 0,
                               bitOr(bytesOf(hn::ZeroExtendVector(Tag<uint8_t>(), hn::LowerHalf(pairs[k]))), moved));
                }
            };
            putTwo(0, joinPair(even(twos[0]), twos[1], halfSquares), joinPair(even(twos[2]), twos[3], halfSquares),
                   bytesOf(hn::DupEven(as<uint32_t>(isOdd))));
            const V oddSquares = odd(halfSquares);
            putTwo(1, joinPair(odd(twos[0]), odd(twos[1]), oddSquares),
                   joinPair(odd(twos[2]), odd(twos[3]), oddSquares), bytesOf(hn::DupOdd(as<uint32_t>(isOdd))));
            continue;
        }
        // The first, second, fifth and sixth subblock, or the others.
        const auto finish = [&](unsigned i, auto unpack) HWY_ATTR {
            const auto joinPair = [&](V a, V b, V bits) HWY_ATTR {
                const V gap = unpack(sub<uint32_t>(set<int32_t>(32), bits), zero);
                return shiftRightBy<uint64_t>(shiftLeftBy<uint32_t>(unpack(a, b), gap), gap);
            };
            const V twoBits = add<uint32_t>(bits, bits), fourBits = unpack(add<uint32_t>(twoBits, twoBits), zero);
            if constexpr (!kIsAny) {
                const auto joinTwo = [&](unsigned k) HWY_ATTR {
                    return bitOr(joined[k], shiftLeftBy<uint32_t>(joined[k + 1], bits));
                };
                const V twos[] = {joinTwo(0), joinTwo(2), joinTwo(4), joinTwo(6)};
                places.putTwo(
                    i, 0,
                    appendWords(joinPair(twos[0], twos[1], twoBits), joinPair(twos[2], twos[3], twoBits), fourBits));
            } else {
                V words[] = {joinPair(joined[0], joined[1], bits), joinPair(joined[2], joined[3], bits),
                             joinPair(joined[4], joined[5], bits), joinPair(joined[6], joined[7], bits)};
                joinFour(words, unpack(twoBits, zero));
                places.putFour(i, words);
            }
        };
        finish(0, [](V a, V b) HWY_ATTR { return interleaveLower<uint32_t>(a, b); });
        finish(2, [](V a, V b) HWY_ATTR { return interleaveUpper<uint32_t>(a, b); });
    }
    if constexpr (kSides == 2) {
        joinRegions<kIsAny>(blocks, sampleBits, packed);
    } else {
        for (unsigned i = 0; i < kAbreast; ++i) {
            packed.clearStart(i);
            packed.bytes[i][Packed::kStart + streams.endOf[kRegions - 1].of[i]] =
                0;  // the last byte may have bits left
        }
    }
}

}  // namespace abreast
}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#endif
