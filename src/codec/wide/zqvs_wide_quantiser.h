// What the lossy form does to the values of a subblock, before they are packed and after they are read. Its quarters
// are coded together: each has the same quarter of a vector as its region. A value lies at the bottom of its lane.
#pragma once

#include "codec/wide/zqvs_wide_samples.h"
#include "codec/zqvs_dquad_layout.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {

/// The family of DQuad modes that serves the class.
template <CodecClass kClass>
inline constexpr const DQuadFamily& kFamilyOf =
    *std::ranges::find(kDQuadFamilies, kInfoOf<kClass>.compBits[0], &DQuadFamily::componentBits);

template <CodecClass kClass>
HWY_INLINE WideMask<LaneOf<kClass>> isPresent() {
    return lanes<LaneOf<kClass>>(lowOnes(kInfoOf<kClass>.componentCount) * uint64_t{0x1111111111111111});
}

/// Shifts each lane down by a count of its own.
template <class T>
HWY_INLINE Wide<T> shiftDown(Wide<T> values, Wide<T> counts) {
    if constexpr (sizeof(T) == 1) {
        static constexpr auto kStarts = makeTable<uint8_t>([](unsigned i) { return i % 8 * 8; });
        return bitsAt(load(kStarts) + counts, as<uint64_t>(values)) & lowLaneBits(splat<uint8_t>(8) - counts);
    } else {
        return values >> counts;
    }
}

/// Layouts by component, throughout each quarter.
template <CodecClass kClass>
struct WideLayouts {
    using T = LaneOf<kClass>;

    WideLayouts() = default;
    HWY_INLINE WideLayouts(const DQuadLayout* table, Wide<T> modes) {
        const auto pairs = weigh(modes, as<uint8_t>(splat<uint16_t>(1 | 10 << 8)));
        alignas(kWideBytes) uint32_t indices[kRegions][kRegions];
        hn::Store(weigh(pairs, as<uint16_t>(splat<uint32_t>(1 | 100 << 16))), kWide<uint32_t>, indices[0]);
        const auto loadPart = [&](size_t offset) HWY_ATTR {
            return as<uint32_t>(loadQuarters(
                [&](unsigned i) { return reinterpret_cast<const uint8_t*>(table + indices[i][0]) + offset; }));
        };
        const auto first = loadPart(0), second = loadPart(kWideQuarterBytes);
        baseShift = spread<offsetof(DQuadLayout, baseShift)>(first);
        codeBits = spread<offsetof(DQuadLayout, codeBits)>(first);
        stepShift = spread<offsetof(DQuadLayout, stepShift)>(first);
        rangeBits = spread<offsetof(DQuadLayout, rangeBits)>(first);
        static_assert(offsetof(DQuadLayout, slotBits) == 24 && offsetof(DQuadLayout, isCoarserThanFallback) == 27);
        const auto rest = hn::Broadcast<2>(second);
        slotBits = rest & splat<uint32_t>(0xFF);
        isCoarserThanFallback = hn::TestBit(rest, splat<uint32_t>(1 << 24));
    }

    Wide<T> baseShift, codeBits, stepShift, rangeBits;
    Wide<uint32_t> slotBits;
    WideMask<uint32_t> isCoarserThanFallback;

private:
    template <size_t kOffset>
    static HWY_INLINE Wide<T> spread(Wide<uint32_t> part) {
        return as<T>(hn::Broadcast<kOffset / 4>(part));
    }
};

template <CodecClass kClass>
class WideQuantiser {
public:
    using T = LaneOf<kClass>;

    explicit WideQuantiser(const LossyFormat& format)
        : droppedBits_(format.lossyFallBackInfo[0]),
          shortBaseBits_(dquadParams(format.family[0], kFamilyOf<kClass>.firstShortBaseMode).baseBits +
                         format.extraBits[0]) {}

    static HWY_INLINE Wide<T> minimumOf(const WideSubblock<T>& samples) {
        return foldRegions(samples, [](auto a, auto b) HWY_ATTR { return hn::Min(a, b); });
    }
    static HWY_INLINE Wide<T> maximumOf(const WideSubblock<T>& samples) {
        return foldRegions(samples, [](auto a, auto b) HWY_ATTR { return hn::Max(a, b); });
    }

    /// The first sample that has the value.
    static HWY_INLINE Wide<T> firstIndexOf(Wide<T> value, const WideSubblock<T>& samples) {
        WideSubblock<T> found;
        ZQV_UNROLL
        for (unsigned i = 0; i < kSubblockVectors<T>; ++i) {
            found[i] = hn::IfThenElse(samples[i] == value, load(kSampleIndex, i), splat<T>(kRegionSamples));
        }
        return minimumOf(found);
    }

    /// As `chooseDquadMode` does it for numbers without a sign.
    HWY_INLINE Wide<T> chooseModes(Wide<T> minimum, Wide<T> maximum) const {
        constexpr unsigned kTolerance = 2;
        const auto one = splat<T>(1), highest = splat<T>(0xFF);
        const Wide<T> range = maximum - minimum;
        const auto isConstant = hn::And(isZero(range), hn::Or(isZero(minimum), minimum == highest));
        const Wide<T> mode = hn::IfThenZeroElse(isConstant, bitLength(range) + one);
        const Wide<T> lost = hn::SaturatedSub(minimum & splat<T>(lowOnes(8 - shortBaseBits_)), splat<T>(kTolerance));
        const auto isWider = (hn::SaturatedAdd(range, lost) ^ range) > range;  // it has a bit above those of the range
        const auto isShort = mode > splat<T>(kFamilyOf<kClass>.firstShortBaseMode - 1);
        return mode + hn::IfThenElseZero(hn::And(isWider, isShort), one);
    }

    /// A value on the edge between two codes takes the even one, unless the lower of the two would decode to exactly 0.
    static HWY_INLINE WideSubblock<T> quantise(const WideSubblock<T>& samples, Wide<T> minimum,
                                               const WideLayouts<kClass>& layout) {
        const auto one = splat<T>(1), maximum = splat<T>(0xFF);
        const Wide<T> base = hn::AndNot(lowLaneBits(layout.baseShift), minimum);
        const Wide<T> belowStep = lowLaneBits(layout.stepShift), step = belowStep + one;
        const Wide<T> tieMask = hn::IfThenZeroElse(isZero(belowStep), belowStep + step);
        const Wide<T> topCode = lowLaneBits(layout.codeBits);
        const Wide<T> aboveLowest = hn::IfThenElse(isZero(base), step, base);
        WideSubblock<T> codes;
        ZQV_UNROLL
        for (unsigned i = 0; i < kSubblockVectors<T>; ++i) {
            const Wide<T> above = samples[i] - base;
            const auto roundsDown = hn::AndNot(samples[i] == aboveLowest, (above & tieMask) == step);
            const Wide<T> code = shiftDown(above, layout.stepShift) - hn::IfThenElseZero(roundsDown, one);
            codes[i] = hn::IfThenElse(samples[i] == maximum, topCode, hn::Min(code, topCode));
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

    /// A code, here times its step, stands for the middle of that step, but 0 and the maximum come back exactly.
    static HWY_INLINE WideSubblock<T> rebuild(const WideLayouts<kClass>& layout, Wide<T> base, Wide<T> anchor,
                                              const WideSubblock<T>& codes) {
        const Wide<T> headroom = hn::Not(base), belowStep = lowLaneBits(layout.stepShift);
        const Wide<T> topCode = hn::AndNot(belowStep, lowLaneBits(layout.codeBits + layout.stepShift));
        const auto hasCodes = isNotZero(layout.codeBits);
        const Wide<T> halfStep = hn::IfThenElseZero(hasCodes, topBitOf(belowStep));
        const Wide<T> halfBaseStep = topBitOf(lowLaneBits(layout.baseShift));
        const Wide<T> aboveBaseAtAnchor = hn::IfThenElseZero(isNotZero(base), hn::Min(halfStep, halfBaseStep));
        const auto reachesMaximum = hn::AndNot(headroom > lowLaneBits(layout.rangeBits), hasCodes);
        WideSubblock<T> samples;
        ZQV_UNROLL
        for (unsigned i = 0; i < kSubblockVectors<T>; ++i) {
            Wide<T> aboveBase = hn::IfThenElseZero(isNotZero(codes[i] | base), hn::Min(codes[i] + halfStep, headroom));
            aboveBase = hn::IfThenElse(hn::And(reachesMaximum, codes[i] == topCode), headroom, aboveBase);
            samples[i] = base + hn::IfThenElse(anchor == load(kSampleIndex, i), aboveBaseAtAnchor, aboveBase);
        }
        return samples;
    }

    /// A fallback's field stands for the middle of the dropped range, one less if it is odd. 0 and the maximum come
    /// back exactly.
    HWY_INLINE Wide<T> middleOf(Wide<T> kept) const {
        const Wide<T> half = splat<T>(1u << droppedBits_ >> 1);
        const auto isOdd = hn::TestBit(kept, splat<T>(1u << droppedBits_));
        const Wide<T> middle = kept + half - hn::IfThenElseZero(isOdd, splat<T>(1));
        const auto isHighest = kept == hn::Not(splat<T>(lowOnes(droppedBits_)));
        return hn::IfThenElseZero(isNotZero(kept), hn::IfThenElse(isHighest, splat<T>(0xFF), middle));
    }

private:
    static constexpr size_t kSampleBytes = sizeof(SampleWord<T>);

    /// The number in its region of each lane's sample.
    static constexpr auto kSampleIndex = makeTable<T, kSubblockSamples * kMaxComponents>(
        [](unsigned i) { return sampleAt<T>(i / kMaxComponents) % kRegionSamples; });

    template <class Fold>
    static HWY_INLINE Wide<T> foldRegions(const WideSubblock<T>& samples, Fold fold) {
        const Wide<T> all = fold(samples[0], samples[1]);
        const Wide<T> halves = fold(all, as<T>(hn::Shuffle1032(as<uint32_t>(all))));
        return fold(halves, as<T>(hn::Shuffle2301(as<uint32_t>(halves))));
    }

    unsigned droppedBits_;
    unsigned shortBaseBits_;
};

}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
