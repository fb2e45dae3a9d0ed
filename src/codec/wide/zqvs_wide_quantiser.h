// What the lossy form does to the values of a subblock, before they are packed and after they are read. Its quarters
// are coded together: each has the same quarter of a vector as its region. A value lies at the bottom of its lane.
#pragma once

#include "codec/wide/zqvs_wide_samples.h"
#include "codec/zqvs_dquad_layout.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {

/// The family of DQuad modes that serves the class, but for a component of 2 bits.
template <CodecClass kClass>
inline constexpr const DQuadFamily& kFamilyOf =
    *std::ranges::find(kDQuadFamilies, kInfoOf<kClass>.compBits[0], &DQuadFamily::componentBits);

/// The highest value of each component.
template <CodecClass kClass, class T = LaneOf<kClass>>
HWY_INLINE Wide<T> highestValue() {
    static constexpr auto kHighest =
        makePerComponent<T>([](unsigned c) { return lowOnes(kInfoOf<kClass>.compBits[c]); });
    return kFillsLanes<kClass> ? splat<T>(~0u) : load(kHighest);
}

/// Shifts each lane down by a count of its own.
HWY_INLINE Wide<uint8_t> shiftDown(Wide<uint8_t> values, Wide<uint8_t> counts) {
    static constexpr auto kStarts = makeTable<uint8_t>([](unsigned i) { return i % 8 * 8; });
    return bitsAt(load(kStarts) + counts, as<uint64_t>(values)) & lowLaneBits(splat<uint8_t>(8) - counts);
}

/// A mask that holds for whole quarters, for narrower lanes.
template <class T>
HWY_INLINE WideMask<T> forLanes(WideMask<uint32_t> quarters) {
    return hn::MaskFromVec(as<T>(hn::VecFromMask(kWide<uint32_t>, quarters)));
}
/// `bits` has one for each quarter.
HWY_INLINE WideMask<uint32_t> quartersIn(unsigned bits) {
    return lanes<uint32_t>(_pdep_u32(bits, 0x1111) * 0xF);
}

/// The quarters' layouts by component, throughout each quarter.
template <class T>
struct WideLayouts {
    WideLayouts() = default;
    HWY_INLINE explicit WideLayouts(const DQuadLayout* const (&layouts)[kRegions]) {
        const auto loadPart = [&](size_t offset) HWY_ATTR {
            return as<uint32_t>(
                loadQuarters([&](unsigned i) { return reinterpret_cast<const uint8_t*>(layouts[i]) + offset; }));
        };
        const auto first = loadPart(0), second = loadPart(kWideQuarterBytes);
        baseShift = as<T>(hn::Broadcast<offsetof(DQuadLayout, baseShift) / 4>(first));
        codeBits = as<T>(hn::Broadcast<offsetof(DQuadLayout, codeBits) / 4>(first));
        stepShift = as<T>(hn::Broadcast<offsetof(DQuadLayout, stepShift) / 4>(first));
        rangeBits = as<T>(hn::Broadcast<offsetof(DQuadLayout, rangeBits) / 4>(first));
        static_assert(offsetof(DQuadLayout, slotBits) == 24 && offsetof(DQuadLayout, isCoarserThanFallback) == 27);
        const auto rest = hn::Broadcast<2>(second);
        slotBits = rest & splat<uint32_t>(0xFF);
        isCoarserThanFallback = hn::TestBit(rest, splat<uint32_t>(1 << 24));
    }

    Wide<T> baseShift, codeBits, stepShift, rangeBits;
    Wide<uint32_t> slotBits;
    WideMask<uint32_t> isCoarserThanFallback;
};

/// What is known of a subblock's quarters before their layouts arrive from memory. By component, throughout each
/// quarter.
template <class T>
struct QuarterRanges {
    Wide<T> minimum;
    Wide<T> anchor;
    Wide<T> mode;
    alignas(kWideBytes) uint32_t layouts[kRegions][kRegions];  ///< The number of each, four times
};

/// What an encoded quarter stores. By component, throughout each quarter.
template <class T>
struct QuarterFields {
    Wide<T> mode;
    Wide<T> minimum;
    Wide<T> anchor;
    WideLayouts<T> layout;
    WideMask<uint32_t> isFallback;
    WideSubblock<T> samples;  ///< The codes behind an empty slot, or what the fallback keeps
    Wide<T> sampleWidths;
};

/// What the codes of a quarter stand for. By component, like its layout.
template <class T>
struct CodeValues {
    Wide<T> base;
    Wide<T> hasBase;      ///< All ones, or zero
    Wide<T> firstMiddle;  ///< The value of code 0, unless that is exactly 0
    Wide<T> topCode;      ///< The one that stands for the highest value, as a field. All ones if there is none
    Wide<T> codeOfZero;   ///< The one that stands for signed zero, if the base does not exceed that
    Wide<T> anchor;       ///< Beyond the quarter for a component without codes
    Wide<T> atAnchor;
};

template <CodecClass kClass>
class WideQuantiser {
public:
    using T = LaneOf<kClass>;

    WideQuantiser(const LossyFormat& format, eZQVTextureFormatComponentType type)
        : firstLayout_(DQuadLayouts(format).at(0)),
          isSnorm_(type == eZQVTextureFormatComponentType::Snorm),
          isSigned_(isSnorm_ || type == eZQVTextureFormatComponentType::Sint) {
        // Where there is bit sharing, it may yet take a bit from the base.
        const auto unstoredBits = [&](unsigned mode, bool isAroundZero) {
            const int baseBits = dquadParams(format.family[0], mode).baseBits + format.extraBits[0];
            const int least = baseBits - (isAroundZero && format.componentCount > 1);
            return static_cast<T>(lowOnes(std::max(kFamily.componentBits - least, 0)));
        };
        unstoredIfShort_ = unstoredBits(kFamily.firstShortBaseMode, false);
        if (isSigned_) {
            unstoredAroundZeroIfShort_ = unstoredBits(kFamily.firstShortBaseMode, true);
            unstoredAroundZero_ = unstoredBits(kFamily.firstShortBaseMode - 1, true);
        }
        droppedBits_ = loadUnaligned<uint32_t>(reinterpret_cast<const uint8_t*>(&format.lossyFallBackInfo));
    }

    HWY_INLINE Wide<T> droppedBits() const { return as<T>(splat<SampleWord<T>>(droppedBits_)); }
    HWY_INLINE Wide<T> keptBits() const { return load(kCompBits<kClass>) - droppedBits(); }

    /// The layout's number for each sample.
    static HWY_INLINE Wide<uint32_t> layoutIndicesOf(Wide<T> modes) {
        const auto pairs = weigh(modes, as<uint8_t>(splat<uint16_t>(1 | kModes << 8)));
        return weigh(pairs, as<uint16_t>(splat<uint32_t>(1 | kModes * kModes << 16)));
    }
    const DQuadLayout* layoutAt(uint32_t index) const { return firstLayout_ + index; }

    HWY_INLINE WideLayouts<T> layoutsAt(const uint32_t (&indices)[kRegions][kRegions]) const {
        return WideLayouts<T>(
            {layoutAt(indices[0][0]), layoutAt(indices[1][0]), layoutAt(indices[2][0]), layoutAt(indices[3][0])});
    }

    HWY_INLINE QuarterRanges<T> measure(const WideSubblock<T>& samples) const {
        return isSigned_ ? measureSigned(samples) : measureValues<false>(samples);
    }
    HWY_INLINE QuarterFields<T> encode(const WideSubblock<T>& samples, const QuarterRanges<T>& ranges) const {
        return isSigned_ ? encodeSigned(samples, ranges) : encodeValues<false>(samples, ranges);
    }

    /// A code stands for the middle of its step, but 0, the maximum and signed zero come back exactly.
    HWY_INLINE CodeValues<T> valuesOf(const WideLayouts<T>& layout, Wide<T> base, Wide<T> anchor) const {
        const Wide<T> belowStep = lowLaneBits(layout.stepShift), none = splat<T>(~0u);
        const Wide<T> topCode = hn::AndNot(belowStep, lowLaneBits(layout.codeBits + layout.stepShift));
        const auto hasCodes = isNotZero(layout.codeBits), hasBase = isNotZero(base);
        const Wide<T> halfStep = hn::IfThenElseZero(hasCodes, topBitOf(belowStep));
        const Wide<T> halfBaseStep = topBitOf(lowLaneBits(layout.baseShift));
        const auto staysBelowMaximum = (base ^ highestValue<kClass>()) > lowLaneBits(layout.rangeBits);
        const auto isZero = hn::Not(hasBase), isExact = isSigned_ ? hn::Or(isZero, base == signedZero()) : isZero;
        return {.base = base,
                .hasBase = hn::IfThenElseZero(hasBase, none),
                .firstMiddle = hn::SaturatedAdd(base, halfStep),
                .topCode = hn::IfThenElse(hn::AndNot(staysBelowMaximum, hasCodes), topCode, none),
                .codeOfZero = hn::AndNot(belowStep, signedZero() - base),
                .anchor = anchor,
                .atAnchor = base + hn::IfThenZeroElse(isExact, hn::Min(halfStep, halfBaseStep))};
    }

    /// `fields` are the codes times their steps, or what a fallback kept in its place.
    template <bool kIsSigned>
    HWY_INLINE WideSubblock<T> decode(const CodeValues<T>& values, WideMask<uint32_t> isFallback,
                                      const WideSubblock<T>& fields) const {
        WideSubblock<T> samples = rebuild<kIsSigned>(values, withAnchors(fields, values.anchor));
        if (isFallback.raw != 0) {
            ZQV_UNROLL
            for (unsigned i = 0; i < kSubblockVectors<T>; ++i) {
                samples[i] = hn::IfThenElse(forLanes<T>(isFallback), middleOf<kIsSigned>(fields[i]), samples[i]);
            }
        }
        if constexpr (kIsSigned) {
            ZQV_UNROLL
            for (Wide<T>& vector : samples.vectors) {
                vector ^= signedZero();
            }
        }
        return samples;
    }

    bool isSigned() const { return isSigned_; }

private:
    static constexpr const DQuadFamily& kFamily = kFamilyOf<kClass>;
    static constexpr uint64_t kModes = 10;  ///< As the layouts are counted
    static constexpr size_t kSampleBytes = sizeof(SampleWord<T>);

    /// The number in its region of each lane's sample.
    static constexpr auto kSampleIndex = makeTable<T, kSubblockSamples * kMaxComponents>(
        [](unsigned i) { return sampleAt<T>(i / kMaxComponents) % kRegionSamples; });

    /// A signed number has its sign bit flipped, so that the order is that of the numbers. This stands for 0 then.
    static HWY_INLINE Wide<T> signedZero() {
        static constexpr auto kTopBits =
            makePerComponent<T>([](unsigned c) { return 1u << kInfoOf<kClass>.compBits[c] >> 1; });
        return load(kTopBits);
    }

    /// Signed samples with that done to them.
    HWY_INLINE WideSubblock<T> inOrder(const WideSubblock<T>& samples) const {
        WideSubblock<T> values;
        ZQV_UNROLL
        for (unsigned i = 0; i < kSubblockVectors<T>; ++i) {
            values[i] = samples[i] ^ signedZero();
            // The two lowest values both mean -1.
            const auto isSecondLowest = values[i] == splat<T>(1);
            values[i] = isSnorm_ ? hn::IfThenZeroElse(isSecondLowest, values[i]) : values[i];
        }
        return values;
    }
    HWY_NOINLINE QuarterRanges<T> measureSigned(const WideSubblock<T>& samples) const {
        return measureValues<true>(inOrder(samples));
    }
    HWY_NOINLINE QuarterFields<T> encodeSigned(const WideSubblock<T>& samples, const QuarterRanges<T>& ranges) const {
        return encodeValues<true>(inOrder(samples), ranges);
    }

    template <bool kIsSigned>
    HWY_INLINE QuarterRanges<T> measureValues(const WideSubblock<T>& samples) const {
        QuarterRanges<T> ranges;
        ranges.minimum = foldRegions(samples, [](auto a, auto b) HWY_ATTR { return hn::Min(a, b); });
        const auto maximum = foldRegions(samples, [](auto a, auto b) HWY_ATTR { return hn::Max(a, b); });
        ranges.anchor = firstIndexOf(ranges.minimum, samples);
        ranges.mode = chooseModes<kIsSigned>(ranges.minimum, maximum);
        hn::Store(layoutIndicesOf(ranges.mode), kWide<uint32_t>, ranges.layouts[0]);
        return ranges;
    }

    template <bool kIsSigned>
    HWY_INLINE QuarterFields<T> encodeValues(const WideSubblock<T>& samples, const QuarterRanges<T>& ranges) const {
        QuarterFields<T> quarters;
        quarters.minimum = ranges.minimum;
        quarters.anchor = ranges.anchor;
        quarters.mode = ranges.mode;
        quarters.layout = layoutsAt(ranges.layouts);
        const auto codes =
            withoutAnchors(quantise<kIsSigned>(samples, quarters.minimum, quarters.layout), quarters.anchor);

        quarters.isFallback = quarters.layout.isCoarserThanFallback;
        quarters.samples = codes;
        quarters.sampleWidths = quarters.layout.codeBits;
        if (quarters.isFallback.raw != 0) {
            const auto isFallback = forLanes<T>(quarters.isFallback);
            ZQV_UNROLL
            for (unsigned i = 0; i < kSubblockVectors<T>; ++i) {
                quarters.samples[i] = hn::IfThenElse(isFallback, shiftDown(samples[i], droppedBits()), codes[i]);
            }
            quarters.sampleWidths = hn::IfThenElse(isFallback, keptBits(), quarters.sampleWidths);
        }
        return quarters;
    }

    template <class Fold>
    static HWY_INLINE Wide<T> foldRegions(const WideSubblock<T>& samples, Fold fold) {
        Wide<T> all = fold(samples[0], samples[1]);
        all = fold(all, as<T>(hn::Shuffle1032(as<uint32_t>(all))));
        return fold(all, as<T>(hn::Shuffle2301(as<uint32_t>(all))));
    }

    /// The first sample that has the value.
    static HWY_INLINE Wide<T> firstIndexOf(Wide<T> value, const WideSubblock<T>& samples) {
        WideSubblock<T> found;
        ZQV_UNROLL
        for (unsigned i = 0; i < kSubblockVectors<T>; ++i) {
            found[i] = hn::IfThenElse(samples[i] == value, load(kSampleIndex, i), splat<T>(kRegionSamples));
        }
        return foldRegions(found, [](auto a, auto b) HWY_ATTR { return hn::Min(a, b); });
    }

    /// As `chooseDquadMode` does it.
    template <bool kIsSigned>
    HWY_INLINE Wide<T> chooseModes(Wide<T> minimum, Wide<T> maximum) const {
        const Wide<T> range = maximum - minimum;
        const Wide<T> mode = findModes(minimum, maximum, range);
        const auto isShort = mode > splat<T>(kFamily.firstShortBaseMode - 1);
        auto isTested = isShort;
        Wide<T> unstored = splat<T>(unstoredIfShort_), tolerance = splat<T>(2);
        if constexpr (kIsSigned) {
            constexpr unsigned kLastFixedBaseMode = 4;
            const auto isAroundZero = hn::And(hn::And(signedZero() > minimum, maximum > signedZero() - splat<T>(1)),
                                              mode > splat<T>(kLastFixedBaseMode));
            const auto aroundZero =
                hn::IfThenElse(isShort, splat<T>(unstoredAroundZeroIfShort_), splat<T>(unstoredAroundZero_));
            unstored = hn::IfThenElse(isAroundZero, aroundZero, unstored);
            tolerance = hn::IfThenZeroElse(isAroundZero, tolerance);
            isTested = hn::Or(isShort, isAroundZero);
        }
        const Wide<T> lost = hn::SaturatedSub(minimum & unstored, tolerance);
        const auto isWider = (hn::SaturatedAdd(range, lost) ^ range) > range;  // it has a bit above those of the range
        return mode + hn::IfThenElseZero(hn::And(isWider, isTested), splat<T>(1));
    }

    /// The lowest mode whose range holds the values.
    static HWY_INLINE Wide<T> findModes(Wide<T> minimum, Wide<T> maximum, Wide<T> range) {
        const auto isConstant = hn::And(isZero(range), hn::Or(isZero(minimum), minimum == highestValue<kClass>()));
        return hn::IfThenZeroElse(isConstant, bitLength(range) + splat<T>(1));
    }

    /// A value on the edge between two codes takes the even one, unless the lower of the two would decode to exactly 0,
    /// or the value is signed zero itself.
    template <bool kIsSigned>
    static HWY_INLINE WideSubblock<T> quantise(const WideSubblock<T>& samples, Wide<T> minimum,
                                               const WideLayouts<T>& layout) {
        const auto one = splat<T>(1), highest = highestValue<kClass>();
        const Wide<T> base = hn::AndNot(lowLaneBits(layout.baseShift), minimum);
        const Wide<T> belowStep = lowLaneBits(layout.stepShift), step = belowStep + one;
        const Wide<T> tieMask = hn::IfThenZeroElse(isZero(belowStep), belowStep + step);
        const Wide<T> topCode = lowLaneBits(layout.codeBits);
        const Wide<T> aboveLowest = hn::IfThenElse(isZero(base), step, base);
        WideSubblock<T> codes;
        ZQV_UNROLL
        for (unsigned i = 0; i < kSubblockVectors<T>; ++i) {
            const Wide<T> above = samples[i] - base;
            auto keepsOdd = samples[i] == aboveLowest;
            if constexpr (kIsSigned) {
                const auto isNextToZero = samples[i] == signedZero() + step;
                keepsOdd = hn::Or(keepsOdd, hn::Or(samples[i] == signedZero(), isNextToZero));
            }
            const auto roundsDown = hn::AndNot(keepsOdd, (above & tieMask) == step);
            const Wide<T> code = shiftDown(above, layout.stepShift) - hn::IfThenElseZero(roundsDown, one);
            codes[i] = hn::IfThenElse(samples[i] == highest, topCode, hn::Min(code, topCode));
        }
        return codes;
    }

    /// Each component leaves out its own anchor: the codes before it move up by one.
    static HWY_INLINE WideSubblock<T> withoutAnchors(const WideSubblock<T>& codes, Wide<T> anchor) {
        WideSubblock<T> moved;
        ZQV_UNROLL
        for (unsigned i = 0; i < kSubblockVectors<T>; ++i) {
            const Wide<T> previous =
                i == 0 ? hn::ShiftLeftBytes<kSampleBytes>(codes[0])
                       : hn::CombineShiftRightBytes<kWideQuarterBytes - kSampleBytes>(kWide<T>, codes[i], codes[i - 1]);
            moved[i] = hn::IfThenElse(load(kSampleIndex, i) > anchor, codes[i], previous);
        }
        return moved;
    }

    /// Opens the anchors' places again.
    static HWY_INLINE WideSubblock<T> withAnchors(const WideSubblock<T>& codes, Wide<T> anchor) {
        constexpr unsigned kLast = kSubblockVectors<T> - 1;
        WideSubblock<T> moved;
        ZQV_UNROLL
        for (unsigned i = 0; i < kSubblockVectors<T>; ++i) {
            const Wide<T> next = i == kLast
                                     ? hn::ShiftRightBytes<kSampleBytes>(kWide<T>, codes[i])
                                     : hn::CombineShiftRightBytes<kSampleBytes>(kWide<T>, codes[i + 1], codes[i]);
            moved[i] = hn::IfThenElse(anchor > load(kSampleIndex, i), next, codes[i]);
        }
        return moved;
    }

    template <bool kIsSigned>
    static HWY_INLINE WideSubblock<T> rebuild(const CodeValues<T>& values, const WideSubblock<T>& codes) {
        const Wide<T> highest = highestValue<kClass>();
        WideSubblock<T> samples;
        ZQV_UNROLL
        for (unsigned i = 0; i < kSubblockVectors<T>; ++i) {
            // Without a base, code 0 is exactly 0. Any other exceeds half a step.
            samples[i] = hn::SaturatedAdd(codes[i], hn::Min(codes[i] | values.hasBase, values.firstMiddle));
            samples[i] = hn::IfThenElse(codes[i] == values.topCode, highest, samples[i]);
            if constexpr (kIsSigned) {
                const auto isSignedZero = hn::AndNot(values.base > signedZero(), codes[i] == values.codeOfZero);
                samples[i] = hn::IfThenElse(isSignedZero, signedZero(), samples[i]);
            }
            samples[i] = hn::IfThenElse(values.anchor == load(kSampleIndex, i), values.atAnchor, samples[i]);
        }
        return samples;
    }

    /// A fallback's field stands for the middle of the dropped range, one less if it is odd. 0, the maximum and signed
    /// zero come back exactly.
    template <bool kIsSigned>
    HWY_INLINE Wide<T> middleOf(Wide<T> kept) const {
        const Wide<T> dropped = lowLaneBits(droppedBits()), half = topBitOf(dropped), one = splat<T>(1);
        const auto isOdd = hn::TestBit(kept, dropped + one);
        const Wide<T> middle = kept + half - hn::IfThenElseZero(isOdd, hn::Min(half, one));
        const auto isHighest = kept == hn::AndNot(dropped, highestValue<kClass>());
        const auto value = hn::IfThenElse(isHighest, highestValue<kClass>(), middle);
        const auto isExact = kIsSigned ? hn::Or(isZero(kept), kept == signedZero()) : isZero(kept);
        return hn::IfThenElse(isExact, kept, value);
    }

    const DQuadLayout* firstLayout_;
    bool isSnorm_, isSigned_;
    T unstoredIfShort_, unstoredAroundZeroIfShort_ = 0, unstoredAroundZero_ = 0;  ///< The low bits of a minimum
    SampleWord<T> droppedBits_;
};

}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
