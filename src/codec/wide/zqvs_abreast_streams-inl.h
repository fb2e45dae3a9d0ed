// Lossless streams of the subblocks of an RGBA8 macroblock, as many side by side as a vector has samples: it has one
// sample of each, so that hardly a step moves anything within a vector. Compiled once for each target.
#if defined(ZQVS_ABREAST_STREAMS_INL_H) == defined(HWY_TARGET_TOGGLE)
#ifdef ZQVS_ABREAST_STREAMS_INL_H
#undef ZQVS_ABREAST_STREAMS_INL_H
#else
#define ZQVS_ABREAST_STREAMS_INL_H
#endif

#include "codec/wide/zqvs_abreast_vectors-inl.h"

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
    V widths[kRegions], isReduced[kRegions];

    alignas(32) uint8_t fronts[kAbreast][16];  ///< What comes before the residuals
    Numbers bytes;
    Numbers startBytes, startBits, restBits;  ///< Where the residuals start, and what is left of that byte
    Numbers endOf[kRegions];                  ///< Of its residuals, in bytes from their start
    Numbers moves[kRegions];                  ///< For `kMoves`: how far the second half of its residuals goes up

    // A bit for each subblock.
    unsigned isConstant, isTooLong;
    unsigned hasLongSamples;  ///< Too long for `pack<false>`
};

/// As many samples as a row has, or half a row with four samples a pixel.
inline constexpr unsigned kRun = 8;

/// Stored order takes turns between two rows after two pixels.
constexpr unsigned storedIndexOf(unsigned run, unsigned x, unsigned samplesPerPixel) {
    const unsigned column = samplesPerPixel == 4 ? run % 2 : x / (2 * samplesPerPixel);
    const unsigned row = samplesPerPixel == 4 ? run / 2 : run;
    const Position first{static_cast<uint8_t>(2 * column), static_cast<uint8_t>(row)};
    return first.storedIndex() * samplesPerPixel + x % (2 * samplesPerPixel);
}

/// `rows` are those of each subblock. `samples` get the stored order.
HWY_INLINE void readSamples(const uint8_t* const* rows, size_t stride, unsigned samplesPerPixel, V* samples) {
    static constexpr auto kPairs = [] {
        std::array<std::array<std::array<uint8_t, kRun / 2>, kSubblockSamples / kRun>, 3> pairs{};
        for (unsigned i = 0; i < kSubblockSamples; i += 2) {
            for (const unsigned count : {1, 2, 4}) {
                pairs[count / 2][i / kRun][i % kRun / 2] = storedIndexOf(i / kRun, i % kRun, count);
            }
        }
        return pairs;
    }();
    for (unsigned run = 0; run < kSubblockSamples / kRun; ++run) {
        const size_t start = samplesPerPixel == 4 ? run / 2 * stride + run % 2 * 4 * kRun : run * stride;
        const auto& pairs = kPairs[samplesPerPixel / 2][run];
        ZQV_UNROLL
        for (unsigned x = 0; x < kRun; x += 4) {
            V a[4];
            ZQV_UNROLL
            for (unsigned i = 0; i < 4; ++i) {
                a[i] = loadBlocks([&](unsigned k) { return rows[i + 4 * k] + start + x * 4; });
            }
            const V b = interleaveLower<uint32_t>(a[0], a[1]), c = interleaveUpper<uint32_t>(a[0], a[1]);
            const V d = interleaveLower<uint32_t>(a[2], a[3]), e = interleaveUpper<uint32_t>(a[2], a[3]);
            V* const low = samples + pairs[x / 2];
            V* const high = samples + pairs[x / 2 + 1];
            low[0] = interleaveLower<uint64_t>(b, d);
            low[1] = interleaveUpper<uint64_t>(b, d);
            high[0] = interleaveLower<uint64_t>(c, e);
            high[1] = interleaveUpper<uint64_t>(c, e);
        }
    }
}

/// One way to predict, for every component.
struct Trial {
    HWY_INLINE Trial() {}  // NOLINT

    HWY_INLINE void fold(unsigned region, bool isFirst, V residual) {
        highest[region] = isFirst ? residual : max(highest[region], residual);
        lowest[region] = isFirst ? residual : min(lowest[region], residual);
    }

    /// As the wide coder's `compareTrials` does it.
    HWY_INLINE void measure() {
        const V top = max(max(highest[0], highest[1]), max(highest[2], highest[3]));
        const V bottom = min(min(lowest[0], lowest[1]), min(lowest[2], lowest[3]));
        width = bitLength(sub(top, bottom));
        V widest = zeros(), saved = widest;
        ZQV_UNROLL
        for (unsigned r = 0; r < kRegions; ++r) {
            const V changes =
                bitOr(bitXor(highest[r], add(highest[r], highest[r])), bitXor(lowest[r], add(lowest[r], lowest[r])));
            const V needed = bitLength(changes);
            widest = max(widest, needed);
            reduction[r] = min(subtractSaturated(width, needed), set<int8_t>(3));
            saved = add(saved, reduction[r]);
        }
        const V hasOffset = greater<int8_t>(widest, width);
        static constexpr auto kCentre = make<uint8_t>([](unsigned i) { return ~(((1u << i % 16) - 1) >> 1 & 0xFF); });
        offset = bitAnd(hasOffset, sub(lookUp(kCentre, width), bottom));
        static constexpr auto kFull = make<uint8_t>([](unsigned i) { return 31 * (i % 16); });
        static constexpr auto kSaved = make<uint8_t>([](unsigned i) { return i % 16 ? 8 * (i % 16) - 8 : 0; });
        cost = add(sub(lookUp(kFull, width), lookUp(kSaved, saved)), add(reduction[0], bitAnd(hasOffset, width)));
    }

    V highest[kRegions], lowest[kRegions];
    V cost, width, offset, reduction[kRegions];
};

/// Takes the first of the cheapest trials for each component. A stream of more than `mostBits` is too long.
template <CodecClass kClass>
HWY_NOINLINE void choose(const V* samples, unsigned mostBits, Streams& streams) {
    const V first = samples[0], root = samples[kRoot];
    Trial a, b, c;
    ZQV_UNROLL
    for (unsigned r = 0; r < kRegions; ++r) {
        ZQV_UNROLL
        for (unsigned k = 0; k < kRegionSamples; ++k) {
            const V sample = samples[r * kRegionSamples + k], fromFirst = sub(sample, first);
            a.fold(r, k == 0, fromFirst);
            b.fold(r, k == 0, sub(sample, samples[parentOf(r * kRegionSamples + k)]));
            c.fold(r, k == 0, sub(fromFirst, lookUp(fromFirst, kReferences)));
        }
    }
    a.measure();
    b.measure();
    c.measure();

    const V lower = min<uint8_t>(a.cost, b.cost), cost = min<uint8_t>(lower, c.cost);
    const V keepsFirst = equal<int8_t>(lower, a.cost), notThird = equal<int8_t>(cost, lower);
    const auto pick = [&](V x, V y, V z) HWY_ATTR { return select(notThird, select(keepsFirst, x, y), z); };
    const V width = pick(a.width, b.width, c.width), offset = pick(a.offset, b.offset, c.offset);
    V reduction[kRegions];
    ZQV_UNROLL
    for (unsigned r = 0; r < kRegions; ++r) {
        reduction[r] = pick(a.reduction[r], b.reduction[r], c.reduction[r]);
    }
    const V isNeighbor = bitAndNot(keepsFirst, notThird);
    const V zero = zeros(), ones = equal<int8_t>(zero, zero);

    const V allReductions = bitOr(bitOr(reduction[0], shiftLeft<uint16_t, 2>(reduction[1])),
                                  bitOr(shiftLeft<uint16_t, 4>(reduction[2]), shiftLeft<uint16_t, 6>(reduction[3])));
    const V unreduced = isZero(allReductions), centred = isZero(offset);
    V mode = bitAnd(isNeighbor, set<int8_t>(Mode::Neighbor));
    mode = bitOr(mode, bitAndNot(notThird, set<int8_t>(Mode::kDecorrelated)));
    mode = bitOr(mode, bitAnd(isZero(width), set<int8_t>(Mode::Flat)));
    mode = bitOr(mode, bitAndNot(unreduced, set<int8_t>(Mode::kHasReductions)));
    mode = bitOr(mode, bitAndNot(centred, set<int8_t>(Mode::kHasOffset)));

    const V references = bitOr(kReferences, bitAnd(notThird, set<int8_t>(-128)));
    const V base = sub(first, lookUp(first, references));
    streams.isNeighbor = isNeighbor;
    streams.references = references;
    streams.base = bitAndNot(isNeighbor, base);
    streams.offset = offset;
    V end = zero, hasLong = zero, firstBits = zero;
    ZQV_UNROLL
    for (unsigned r = 0; r < kRegions; ++r) {
        const V w = sub(width, reduction[r]), samplesBits = sumWords(sumPairs(w));
        streams.widths[r] = w;
        streams.isReduced[r] = bitXor(isZero(reduction[r]), ones);
        firstBits = r == 0 ? samplesBits : firstBits;
        end = add<uint32_t>(end, samplesBits);
        streams.endOf[r] = end;
        if constexpr (!kShiftsLanes) {
            streams.moves[r] = subtractSaturated(set<uint32_t>(8), shiftRight<uint32_t, 1>(samplesBits));
        }
        hasLong = bitOr(hasLong, bitOr(greater<int32_t>(samplesBits, set<int32_t>(16)),
                                       greater<int8_t>(w, set<int16_t>(8 << 8 | 6))));
    }
    streams.hasLongSamples = ~bitsOf(equal<int32_t>(hasLong, zero)) & lowOnes(kAbreast);

    // Fields of fixed widths: 5 bits for a mode, 3 for a width code.
    const V widthCode = subtractSaturated(width, set<int8_t>(1));
    const V modes = joinWords(joinBytes(mode, set<int16_t>(32 << 8 | 1)), set<int32_t>(1024 << 16 | 1));
    const V codes = joinWords(joinBytes(widthCode, set<int16_t>(8 << 8 | 1)), set<int32_t>(64 << 16 | 1));
    const V modesAndWidths = bitOr(modes, shiftLeft<uint32_t, 20>(codes));
    const V bases = select(isNeighbor, root, base);
    const V reductionWidths = bitAndNot(unreduced, set<int8_t>(8));
    const V offsetWidths = bitAndNot(centred, width);
    const V reductions = joinComponents(allReductions, reductionWidths);
    const V offsets = joinComponents(bitAnd(offset, lowLaneBits(width)), offsetWidths);
    const V reductionBits = sumWords(sumPairs(reductionWidths));
    const auto putFronts = [&](unsigned i, V head, V low, V high, V lowBits) HWY_ATTR {
        const V side = bitOr(low, shiftLeftBy<uint64_t>(high, lowBits));
        const V pairs[] = {interleaveLower<uint64_t>(head, side), interleaveUpper<uint64_t>(head, side)};
        for (unsigned k = 0; k < 2; ++k) {
            ZQV_UNROLL
            for (unsigned block = 0; block < kBlocks; ++block) {
                uint8_t* const front = streams.fronts[i + k + 4 * block];
                storeHalf(front, blockOf(pairs[k], block));
            }
        }
    };
    putFronts(0, interleaveLower<uint32_t>(modesAndWidths, bases), interleaveLower<uint32_t>(reductions, zero),
              interleaveLower<uint32_t>(offsets, zero), interleaveLower<uint32_t>(reductionBits, zero));
    putFronts(2, interleaveUpper<uint32_t>(modesAndWidths, bases), interleaveUpper<uint32_t>(reductions, zero),
              interleaveUpper<uint32_t>(offsets, zero), interleaveUpper<uint32_t>(reductionBits, zero));

    const V sideBits = add<uint32_t>(reductionBits, sumWords(sumPairs(offsetWidths)));
    const V bits = add<uint32_t>(sumWords(sumPairs(cost)), set<int32_t>(64));
    // The anchor's residual would come first.
    const V start = sub<uint32_t>(add<uint32_t>(sideBits, set<int32_t>(64)), firstBits);
    const V startBits = bitAnd(start, set<int32_t>(7));
    streams.bytes = shiftRight<uint32_t, 3>(add<uint32_t>(bits, set<int32_t>(7)));
    streams.startBytes = shiftRight<uint32_t, 3>(start);
    streams.startBits = startBits;
    streams.restBits = sub<uint32_t>(set<int32_t>(8), startBits);
    streams.isConstant = bitsOf(equal<int32_t>(mode, set<int8_t>(Mode::Flat)));
    streams.isTooLong = bitsOf(greater<int32_t>(bits, set<int32_t>(static_cast<int>(mostBits))));
}

/// The residuals of each subblock, region by region, from a whole byte on.
struct Packed {
    static constexpr unsigned kStart = 32;

    alignas(32) uint8_t bytes[kAbreast][192];
};

/// 128 bits of a region for half of the subblocks: for each, a word of either vector.
struct Pieces {
    V low, high;
};

/// Numbers of `bits` in words of 64, each two behind each other. `bits` may be anything up to 64.
HWY_INLINE Pieces appendWords(V first, V second, V bits) {
    return {bitOr(first, shiftLeftBy<uint64_t>(second, bits)),
            shiftRightBy<uint64_t>(second, sub<uint64_t>(set<int64_t>(64), bits))};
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
template <bool kIsAny>
HWY_NOINLINE void pack(const V* samples, const Streams& streams, Packed& packed) {
    const V zero = zeros();
    const V rootParent = sub(samples[kRoot], sub(samples[0], samples[parentOf(0)]));
    const V isNeighbor = streams.isNeighbor, references = streams.references;
    ZQV_UNROLL
    for (unsigned r = 0; r < kRegions; ++r) {
        const V widths = streams.widths[r], mask = lowLaneBits(widths);
        const V subtracted = sub(streams.base, bitAndNot(streams.isReduced[r], streams.offset));
        const V pairs = sumPairs(widths), bits = sumWords(pairs);
        // To move a field, or a pair of them, behind the one before it is to multiply it.
        const V byteWeights = add(shiftLeft<uint16_t, 8>(mask), set<int8_t>(1));
        const V pairWeights =
            bitOr(shiftLeftBy<uint32_t>(set<int32_t>(1 << 16), bitAnd(pairs, set<int32_t>(0xFFFF))), set<int32_t>(1));
        V joined[kRegionSamples];
        ZQV_UNROLL
        for (unsigned k = 0; k < kRegionSamples; ++k) {
            const unsigned n = r * kRegionSamples + k;
            // In the stream the first sample takes the slot of the root.
            const V parent = n == kRoot ? rootParent : samples[parentOf(n)];
            const V predicted = add(bitAnd(parent, isNeighbor), subtracted);
            const V field = bitAnd(sub(sub(samples[n], lookUp(samples[n], references)), predicted), mask);
            joined[k] = n == 0   ? zero
                        : kIsAny ? joinComponents(field, widths)
                                 : joinWords(joinBytes(field, byteWeights), pairWeights);
        }

        const auto put = [&](unsigned i, unsigned offset, V regions) HWY_ATTR {
            const auto startOf = [&](unsigned subblock) {
                return packed.bytes[subblock] + Packed::kStart + (r == 0 ? 0 : streams.endOf[r - 1].of[subblock]);
            };
            ZQV_UNROLL
            for (unsigned block = 0; block < kBlocks; ++block) {
                storeHalf(startOf(i + 4 * block) + offset, blockOf(regions, block));
            }
        };
        const auto putPieces = [&](unsigned i, unsigned offset, Pieces pieces) HWY_ATTR {
            put(i, offset, interleaveLower<uint64_t>(pieces.low, pieces.high));
            put(i + 1, offset, interleaveUpper<uint64_t>(pieces.low, pieces.high));
        };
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
                    put(i + 2 * k, 0,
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
                putPieces(
                    i, 0,
                    appendWords(joinPair(twos[0], twos[1], twoBits), joinPair(twos[2], twos[3], twoBits), fourBits));
            } else {
                const auto joinFour = [&](const V* four) HWY_ATTR {
                    return appendWords(joinPair(four[0], four[1], bits), joinPair(four[2], four[3], bits),
                                       unpack(twoBits, zero));
                };
                const Pieces a = joinFour(joined), b = joinFour(joined + 4);
                // A shift by more than a word, or by less than nothing, leaves nothing.
                const V word = set<int64_t>(64), beyond = sub<uint64_t>(fourBits, word);
                const V below = sub<uint64_t>(word, fourBits), rest = add<uint64_t>(below, word);
                putPieces(
                    i, 0,
                    {bitOr(a.low, shiftLeftBy<uint64_t>(b.low, fourBits)),
                     bitOr(a.high, bitOr(shiftLeftBy<uint64_t>(b.low, beyond), shiftRightBy<uint64_t>(b.low, below)))});
                putPieces(i, 16,
                          {bitOr(shiftRightBy<uint64_t>(b.low, rest), shiftLeftBy<uint64_t>(b.high, beyond)),
                           shiftRightBy<uint64_t>(b.high, rest)});
            }
        };
        finish(0, [](V a, V b) HWY_ATTR { return interleaveLower<uint32_t>(a, b); });
        finish(2, [](V a, V b) HWY_ATTR { return interleaveUpper<uint32_t>(a, b); });
    }
    for (unsigned i = 0; i < kAbreast; ++i) {
        for (unsigned k = 0; k < Packed::kStart; k += kVectorBytes) {
            storeu(packed.bytes[i] + k, zero);
        }
        packed.bytes[i][Packed::kStart + streams.endOf[kRegions - 1].of[i]] = 0;  // the last byte may have bits left
    }
}

}  // namespace abreast
}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#endif
