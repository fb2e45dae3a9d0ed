// Lossless streams of the subblocks of a macroblock, as many side by side as a vector has samples: it has one
// sample of each, so that hardly a step moves anything within a vector. Compiled once for each target.
#if defined(ZQVS_ABREAST_STREAMS_INL_H) == defined(HWY_TARGET_TOGGLE)
#ifdef ZQVS_ABREAST_STREAMS_INL_H
#undef ZQVS_ABREAST_STREAMS_INL_H
#else
#define ZQVS_ABREAST_STREAMS_INL_H
#endif

#include "codec/wide/zqvs_abreast_samples-inl.h"
#include "codec/zqvs_word_writer.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {
namespace {
namespace abreast {

/// What the choice finds. Vectors are by subblock and component.
struct Streams {
    HWY_INLINE Streams() {}  // NOLINT: a compiler forgets the processor for one of its own

    V isNeighbor;
    V references;  ///< For `lookUp`: where the reference is subtracted, its lane, and else zero
    V base;        ///< Zero where the neighbour is subtracted
    V offset;
    V isPlane;  ///< For classes that have it
    V widths[kSideRegions], isReduced[kSideRegions];

    static constexpr size_t kFrontBytes = 16 * sizeof(Lane);
    alignas(32) uint8_t fronts[kAbreast][kFrontBytes];  ///< What comes before the residuals
    Numbers headers, bytes;
    Numbers startBits, restBits;        ///< Where in a byte the residuals start, and what is left of it
    Numbers startOf[kSideRegions + 1];  ///< The byte where a region's residuals start, and where all end
    Numbers moves[kSideRegions];        ///< For `kMoves`: how far the second half of its residuals goes up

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

    /// As the wide coder's `compareTrials` does it.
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
        const V hasOffset = greater<SignedLane>(widest, width);
        // Centres the range: less its bottom, and less half of what the width holds.
        offset = bitAndNot(add(shiftRight<Lane, 1>(lowLaneBits(length)), bottom), hasOffset);
        static constexpr auto kSaved = make<uint8_t>([](unsigned i) { return i % 16 ? 8 * (i % 16) - 8 : 0; });
        cost = add(sub(timesResiduals(width), lookUp(kSaved, saved)),
                   add(leftSide(reduction[0]), bitAnd(hasOffset, width)));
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
    const V keepsFirst = equal<Lane>(lower, a.cost), notThird = equal<Lane>(cost, lower);
    const auto pick = [&](V x, V y, V z) HWY_ATTR { return select(notThird, select(keepsFirst, x, y), z); };
    const V width = pick(a.width, b.width, c.width), offset = pick(a.offset, b.offset, c.offset);
    V reduction[kSideRegions];
    ZQV_UNROLL
    for (unsigned r = 0; r < kSideRegions; ++r) {
        reduction[r] = pick(a.reduction[r], b.reduction[r], c.reduction[r]);
    }
    const V isNeighbor = bitAndNot(keepsFirst, notThird);
    const V zero = zeros(), ones = isZero(zero);

    const auto twoReductions = [&](unsigned r)
                                   HWY_ATTR { return bitOr(reduction[r], shiftLeft<uint16_t, 2>(reduction[r + 1])); };
    const V someReductions = twoReductions(0);
    const V allReductions =
        bitOr(leftSide(someReductions),
              shiftLeft<uint16_t, 4>(kSides == 1 ? twoReductions(2 % kSideRegions) : rightSide(someReductions)));
    const V unreduced = isZero(allReductions), centred = isZero(offset);
    V mode = bitAnd(isNeighbor, set<Lane>(Mode::Neighbor));
    mode = bitOr(mode, bitAndNot(notThird, set<Lane>(kThirdMode)));
    mode = bitOr(mode, bitAnd(isZero(width), set<Lane>(Mode::Flat)));
    mode = bitOr(mode, bitAndNot(unreduced, set<Lane>(Mode::kHasReductions)));
    mode = bitOr(mode, bitAndNot(centred, set<Lane>(Mode::kHasOffset)));

    const V references = bitOr(kReferences<kClass>, bitAnd(notThird, set<int8_t>(-128)));
    const V base = sub(first, lookUp(first, references));
    streams.isNeighbor = isNeighbor;
    streams.references = references;
    streams.base = bitAndNot(isNeighbor, base);
    streams.offset = offset;
    streams.isPlane = bitXor(notThird, ones);
    V sampleBits[kSideRegions], hasLong = zero;
    ZQV_UNROLL
    for (unsigned r = 0; r < kSideRegions; ++r) {
        const V w = sub(width, reduction[r]);
        sampleBits[r] = sumComponents(w);
        streams.widths[r] = w;
        streams.isReduced[r] = bitXor(isZero(reduction[r]), ones);
        if constexpr (sizeof(Lane) == 1) {
            if constexpr (!kShiftsLanes) {
                streams.moves[r] = subtractSaturated(set<uint32_t>(8), shiftRight<uint32_t, 1>(sampleBits[r]));
            }
            hasLong = bitOr(hasLong, bitOr(greater<int32_t>(sampleBits[r], set<int32_t>(16)),
                                           greater<int8_t>(w, set<int16_t>(8 << 8 | 6))));
        }
    }
    hasLong = foldSides(hasLong, [](V a, V b) HWY_ATTR { return bitOr(a, b); });
    streams.hasLongSamples = ~bitsOf(equal<Word>(hasLong, zero)) & lowOnes(kAbreast);
    const V firstBits = leftSide(sampleBits[0]);

    // Behind the head, which has a fixed size, come what reductions, offsets and slopes there are.
    constexpr unsigned kModeBits = sumOf(kInfo.modeBits) - kInfo.headerModeBits;
    constexpr unsigned kBasesAt = kModeBits + sumOf(kInfo.widthCodeBits) + kInfo.paddingBits;
    const V modes = joinFields<kInfo.modeBits>(mode);
    const V widthCodes = joinFields<kInfo.widthCodeBits>(subtractSaturated(width, set<Lane>(1)));
    const V modesAndWidths =
        bitOr(shiftRight<Word, kInfo.headerModeBits>(modes), shiftLeft<Word, kModeBits>(widthCodes));
    V bases = select(isNeighbor, root, base);
    if constexpr (!kFillsLanes<kClass>) {
        bases = joinFields<kInfo.compBits>(atBottom<kClass>(bases));
    }
    const V reductionWidths = bitAndNot(unreduced, set<Lane>(8)), offsetWidths = bitAndNot(centred, width);
    const V reductions = joinComponents(allReductions, reductionWidths);
    const V offsets = joinComponents(bitAnd(atBottom<kClass>(offset), lowLaneBits(width)), offsetWidths);
    const V reductionBits = sumComponents(reductionWidths);
    V sideBits = add<Word>(reductionBits, sumComponents(offsetWidths));
    V slopes = zero, slopesAt = sideBits;
    if constexpr (kHasPlane) {
        slopes = bitAndNot(notThird, plane.fields);
        sideBits = add<Word>(sideBits, bitAndNot(notThird, kSlopeBits<kClass>));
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
                ZQV_UNROLL
                for (unsigned block = 0; block < kBlocks; block += kSides) {
                    storeHalf(streams.fronts[i + k + 4 * (block / kSides)], blockOf(pairs[k], block));
                }
            }
        };
        putFronts(0, [](V a, V b) HWY_ATTR { return interleaveLower<uint32_t>(a, b); });
        putFronts(2, [](V a, V b) HWY_ATTR { return interleaveUpper<uint32_t>(a, b); });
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
    V at = add<Word>(shiftRight<Word, 3>(start), joinSides(zero, leftSide(add<Word>(sampleBits[0], sampleBits[1]))));
    for (unsigned r = 0; r < kSideRegions; ++r) {
        streams.startOf[r] = at;
        at = add<Word>(at, sampleBits[r]);
    }
    streams.startOf[kSideRegions] = at;
    streams.startBits = startBits;
    streams.restBits = sub<Word>(set<Word>(8), startBits);
    streams.isConstant = bitsOf(equal<Word>(mode, set<Lane>(Mode::Flat)));
    streams.isTooLong = bitsOf(greater<std::make_signed_t<Word>>(bits, set<Word>(mostBits)));
}

/// The residuals of each subblock, region by region, from a whole byte on.
struct Packed {
    static constexpr unsigned kStart = std::max<unsigned>(kVectorBytes, 32);

    /// Up to where the residuals start.
    HWY_INLINE void clearFront(unsigned subblock) {
        constexpr unsigned kStep = std::min<unsigned>(kVectorBytes, 32);
        const hn::FixedTag<uint8_t, kStep> step;
        for (unsigned i = 0; i < 32; i += kStep) {
            hn::StoreU(hn::Zero(step), step, bytes[subblock] + kStart - 8 + i);
        }
    }

    alignas(kStart) uint8_t bytes[kAbreast][2 * kStart + kSubblockSamples * sizeof(Word)];
};

/// The residuals of a region, as far as the stream holds them.
template <CodecClass kClass>
class RegionFields {
public:
    HWY_INLINE RegionFields(const V* samples, const Streams& streams, unsigned region)
        : widths(streams.widths[region]),
          mask(lowLaneBits(widths)),
          samples_(samples),
          isNeighbor_(streams.isNeighbor),
          isPlane_(streams.isPlane),
          references_(streams.references),
          // A reduced region fits without the offset, and is stored without it.
          subtracted_(sub(streams.base, bitAndNot(streams.isReduced[region], streams.offset))),
          plane_(samples) {}

    HWY_INLINE V operator[](unsigned n) const {
        // In the stream the first sample takes the slot of the root.
        V parent = parentsOf(samples_, n);
        if (n == kRoot) {
            parent = joinSides(sub(samples_[n], sub(samples_[0], samples_[parentOf(0)])), parent);
        }
        const V predicted = add(bitAnd(parent, isNeighbor_), subtracted_);
        V difference;
        if constexpr (kInfoOf<kClass>.triesPlane) {
            difference = sub(samples_[n], bitAnd(plane_.at(n), isPlane_));
        } else {
            difference = sub(samples_[n], lookUp(samples_[n], references_));
        }
        return bitAnd(atBottom<kClass>(sub(difference, predicted)), mask);
    }

    const V widths, mask;

private:
    const V* samples_;
    const V isNeighbor_, isPlane_, references_, subtracted_;
    const Plane<kClass> plane_;
};

/// 128 bits of a region for half of the subblocks: for each, a word of either vector.
struct Pieces {
    V low, high;
};

/// Where a region's residuals go, or the second half of them. Each one overwrites the empty end of the one before, so
/// those on the right wait until all on the left are there.
class RegionPlaces {
public:
    HWY_INLINE RegionPlaces(Packed& packed, const Streams& streams, unsigned region, V* rightSides,
                            bool isSecondHalf = false)
        : packed_(packed),
          start_(streams.startOf[region]),
          end_(streams.startOf[region + 1]),
          rightSides_(rightSides),
          isSecondHalf_(isSecondHalf) {}

    /// The blocks are those of a subblock, and of every one that is a multiple of `kWordsOfBlock` further.
    HWY_INLINE void put(unsigned subblock, unsigned offset, V blocks) const {
        putSide(0, subblock, offset, blocks);
        if (kSides == 2) {
            rightSides_[2 * subblock + offset / 16] = blocks;
        }
    }
    HWY_INLINE void putSide(unsigned side, unsigned subblock, unsigned offset, V blocks) const {
        ZQV_UNROLL
        for (unsigned block = side; block < kBlocks; block += kSides, subblock += kWordsOfBlock) {
            const size_t start = start_.of[placeOf(subblock, side)];
            const size_t half = isSecondHalf_ ? (end_.of[placeOf(subblock, side)] - start) / 2 : 0;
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
    Packed& packed_;
    const Numbers &start_, &end_;
    V* const rightSides_;  ///< By subblock, two for each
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
    V rightSides[kSideRegions][kSides == 1 ? 1 : kAbreast];
    for (unsigned i = 0; i < kAbreast; ++i) {
        packed.clearFront(i);
    }
    ZQV_UNROLL
    for (unsigned r = 0; r < kSideRegions; ++r) {
        const RegionFields<kClass> fields(samples, streams, r);
        const V pairs = sumHalves(fields.widths), bits = sumComponents(fields.widths);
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

        const RegionPlaces places(packed, streams, r, rightSides[r]);
        if constexpr (sumOf(kInfoOf<kClass>.compBits) > 32) {
            joinFour(joined, bits);
            joinFour(joined + 4, bits);
            alignSecondHalf(joined, joined + 4, bits);
            places.putFour(0, joined);
            RegionPlaces(packed, streams, r, rightSides[r], true).putFour(0, joined + 4);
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
        ZQV_UNROLL
        for (unsigned i = 0; i < kSideRegions * kAbreast; i += kIsAny ? 1 : 2) {
            RegionPlaces(packed, streams, i / kAbreast, nullptr)
                .putSide(1, i % kAbreast / 2, i % 2 * 16, rightSides[i / kAbreast][i % kAbreast]);
        }
    }
    for (unsigned i = 0; i < kAbreast; ++i) {
        // The last byte may have bits left.
        packed.bytes[i][Packed::kStart + streams.startOf[kSideRegions].of[placeOf(i, kSides - 1)]] = 0;
    }
}

}  // namespace abreast
}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#endif
