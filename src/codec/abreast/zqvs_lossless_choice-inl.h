// Chooses the predictors of lossless subblocks, and computes the fields that precede the residuals in their streams.

#include "codec/format/zqvs_field_writer.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast {
namespace {

/// The result of `choose`. Vectors have a value for each subblock and component.
struct Streams {
    HWY_INLINE Streams() {}  // NOLINT: a defaulted constructor is not compiled for this target

    V references;  ///< Indices for `lookUp` that select what to subtract from each component: another one, or 0.
    V base;        ///< The value from which all samples are predicted. 0 for components that use `Neighbor`.
    V offset;
    V widths[kSideRegions];
    LaneSelection isNeighbor;
    LaneSelection notPlane;  ///< Components without the `Plane` predictor. Only valid if the `CodecClass` has it.
    LaneSelection isUnreduced[kSideRegions];

    alignas(kVectorBytes) uint8_t fronts[kAbreast][kFrontBytes];  ///< What streams have before their residuals.
    PerSubblock headers, bytes;
    /// The byte and bit where residuals start, and the bits left in that byte.
    PerSubblock startBytes, startBits, restBits;
    PerWord ends[kSideRegions];  ///< Where each region of a subblock ends, in bytes from the first residual.

    // A bit for each subblock.
    unsigned isConstant, isTooLong;
    /// A bit for each subblock that needs the slower form of `pack`, since a sample's residuals take more than 16 bits,
    /// or more than 6 in component 0 or 2. Always 0 if components have more than 8 bits.
    unsigned hasLongSamples;
};

template <class Fold>
HWY_INLINE V foldRegions(const V* regions, Fold fold) {
    const V first = fold(regions[0], regions[1]);
    return kSides == 1 ? fold(first, fold(regions[2 % kSideRegions], regions[3 % kSideRegions]))
                       : foldSides(first, fold);
}

/// The total size of each component's residuals, if every residual has the width in `widths`.
HWY_INLINE V timesResiduals(V widths) {
    if constexpr (sizeof(Lane) == 1) {
        static constexpr auto kProducts = make<uint8_t>([](unsigned i) { return (kSubblockSamples - 1) * (i % 16); });
        return lookUp(kProducts, widths);
    } else {
        return sub(shiftLeft<uint16_t, 5>(widths), widths);
    }
}

/// How many bits each component takes with one predictor, and the fields that this predictor needs.
template <CodecClass kClass>
struct Trial {
    HWY_INLINE Trial() {}  // NOLINT

    HWY_INLINE void fold(unsigned region, bool isFirst, V residual) {
        highest[region] = isFirst ? residual : max(highest[region], residual);
        lowest[region] = isFirst ? residual : min(lowest[region], residual);
    }

    /// Finds how many bits the residuals of a subblock need, and how many fewer are enough in each region of it.
    HWY_INLINE void measure(bool isPlane = false) {
        const V top = foldRegions(highest, [](V a, V b) HWY_ATTR { return max(a, b); });
        const V bottom = foldRegions(lowest, [](V a, V b) HWY_ATTR { return min(a, b); });
        const V length = bitLength(sub(top, bottom));
        width = fieldWidth<kClass>(length);
        if (isPlane) {  // A width of 0 would change the mode to `Flat`, which stores no slopes.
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
        const LaneSelection hasOffset = whereGreater(widest, width);
        // The offset moves the lowest residual to the lowest value that fits the width.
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
};

/// Chooses each component's cheapest predictor, on a tie the first. Marks streams over `mostBits` as too long.
template <CodecClass kClass>
ZQV_STAGE void choose(const V* samples, unsigned mostBits, Streams& streams) {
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
    const LaneSelection keepsFirst = whereEqual(lower, a.cost), notThird = whereEqual(cost, lower);
    const auto pick = [&](V x, V y, V z) HWY_ATTR { return selectWhere(notThird, selectWhere(keepsFirst, x, y), z); };
    const V width = pick(a.width, b.width, c.width), offset = pick(a.offset, b.offset, c.offset);
    V reduction[kSideRegions];
    ZQV_UNROLL
    for (unsigned r = 0; r < kSideRegions; ++r) {
        reduction[r] = pick(a.reduction[r], b.reduction[r], c.reduction[r]);
    }
    const LaneSelection isNeighbor = hn::AndNot(keepsFirst, notThird);
    const V zero = zeros();

    // Joins the width reductions of regions `r` and `r + 1`. Each has 2 bits, and tells how many bits fewer the
    // region's residuals have than the subblock's widest.
    const auto twoReductions = [&](unsigned r) HWY_ATTR {
        return bitOr(reduction[r % kSideRegions], shiftLeft<uint16_t, 2>(reduction[(r + 1) % kSideRegions]));
    };
    const V allReductions = bitOr(leftSide(twoReductions(0)), shiftLeft<uint16_t, 4>(rightSide(twoReductions(2))));
    const LaneSelection unreduced = whereEqual(allReductions, zero), centred = whereEqual(offset, zero);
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
    V hasLong = zero, end = zero, sampleBits[kSideRegions];
    ZQV_UNROLL
    for (unsigned r = 0; r < kSideRegions; ++r) {
        const V w = sub(width, reduction[r]);
        sampleBits[r] = sumComponents(w);
        end = add<Word>(end, sampleBits[r]);  // In bytes, as eight samples of n bits take n bytes.
        streams.ends[r] = end;
        streams.widths[r] = w;
        streams.isUnreduced[r] = whereEqual(reduction[r], zero);
        if constexpr (sizeof(Lane) == 1) {
            hasLong = bitOr(hasLong, bitOr(greater<int32_t>(sampleBits[r], set<int32_t>(16)),
                                           greater<int8_t>(w, set<int16_t>(8 << 8 | 6))));
        }
    }
    hasLong = foldSides(hasLong, [](V a, V b) HWY_ATTR { return bitOr(a, b); });
    streams.hasLongSamples = ~bitsBySubblock(equal<Word>(hasLong, zero)) & lowOnes(kAbreast);

    // A stream's head has a fixed size. Behind it are the width reductions, offsets and slopes, if any.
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
    V optionalBits = add<Word>(reductionBits, sumComponents(offsetWidths));
    V slopes = zero, slopesAt = optionalBits;
    if constexpr (kHasPlane) {
        slopes = dropWhere(notThird, plane.fields);
        optionalBits = add<Word>(optionalBits, dropWhere(notThird, kSlopeBits<kClass>));
    }
    if constexpr (sizeof(Lane) == 1) {
        storeFronts(streams.fronts, [&](auto take) HWY_ATTR {
            const auto widen = [&](V numbers) HWY_ATTR { return take(numbers, zero); };
            V optional = bitOr(widen(reductions), shiftLeftBy<uint64_t>(widen(offsets), widen(reductionBits)));
            if constexpr (kHasPlane) {
                optional = bitOr(optional, shiftLeftBy<uint64_t>(widen(slopes), widen(slopesAt)));
            }
            V head;
            if constexpr (kBasesAt == 32) {
                head = take(modesAndWidths, bases);
            } else {
                head = bitOr(widen(modesAndWidths), shiftLeft<uint64_t, kBasesAt>(widen(bases)));
            }
            if constexpr (kInfo.headBits < 64) {  // The head and the optional fields fit 64 bits.
                head = bitOr(head, shiftLeft<uint64_t, kInfo.headBits>(optional));
                optional = zero;
            }
            return Bits128{head, optional};
        });
    } else {
        const V parts[][2] = {{modesAndWidths, set<Word>(kBasesAt)},
                              {bases, set<Word>(sumOf(kInfo.compBits))},
                              {reductions, reductionBits},
                              {offsets, sub<Word>(slopesAt, reductionBits)},
                              {slopes, sub<Word>(optionalBits, slopesAt)}};
        for (unsigned i = 0; i < kAbreast; ++i) {
            std::memset(streams.fronts[i], 0, sizeof streams.fronts[i]);
            FieldWriter writer(streams.fronts[i]);
            for (const auto& [fields, bits] : parts) {
                writer.put(wordOf(fields, i), static_cast<unsigned>(wordOf(bits, i)));
            }
            writer.finish();
        }
    }

    const V front = add<Word>(optionalBits, set<Word>(kInfo.headBits));
    const V bits = add<Word>(sumComponents(cost), set<Word>(kInfo.headBits));
    const V bytes = shiftRight<Word, 3>(add<Word>(bits, set<Word>(7)));
    streams.bytes = bytes;
    streams.headers =
        bitOr(sub<Word>(bytes, set<Word>(1)),
              shiftLeft<Word, 8 - kInfo.headerModeBits>(bitAnd(modes, set<Word>(lowOnes(kInfo.headerModeBits)))));
    // The packed residuals begin with an extra 0, which the stream doesn't contain. So they start earlier by the size
    // of this 0, which overlaps the end of the preceding fields.
    const V start = sub<Word>(front, leftSide(sampleBits[0]));
    const V startBits = bitAnd(start, set<Word>(7));
    streams.startBytes = shiftRight<Word, 3>(start);
    streams.startBits = startBits;
    streams.restBits = sub<Word>(set<Word>(8), startBits);
    streams.isConstant = bitsBySubblock(equal<Word>(mode, set<Lane>(Mode::Flat)));
    streams.isTooLong = bitsBySubblock(greater<std::make_signed_t<Word>>(bits, set<Word>(mostBits)));
}

}  // namespace
}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE::abreast
HWY_AFTER_NAMESPACE();
