// What quarters hold before their slots: mode codes, sub-codes, bases and anchors.
#pragma once

#include "codec/wide/zqvs_wide_quantiser.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {

/// A number of the family that serves each component.
template <CodecClass kClass, class Value>
constexpr auto makePerFamily(Value valueOf) {
    return makePerComponent<LaneOf<kClass>>([=](unsigned c) {
        const unsigned bits = kInfoOf<kClass>.compBits[c];
        return bits == 0 ? 0 : valueOf(*std::ranges::find(kDQuadFamilies, bits, &DQuadFamily::componentBits));
    });
}

template <CodecClass kClass>
inline constexpr auto kModeCodeBits =
    makePerFamily<kClass>([](const DQuadFamily& family) { return family.modeCodeBits; });
template <CodecClass kClass>
inline constexpr auto kModeCodeBias =
    makePerFamily<kClass>([](const DQuadFamily& family) { return family.modeCodeBias; });
template <CodecClass kClass>
inline constexpr auto kSubCodeBits =
    makePerFamily<kClass>([](const DQuadFamily& family) { return family.hasSubCode() ? kModeSubCodeBits : 0; });

/// Whether a head can be longer than a word.
template <CodecClass kClass>
inline constexpr bool kHasLongHead = sizeof(LaneOf<kClass>) == 2 && kInfoOf<kClass>.compBits[3] == 16;

/// The fields in each word, with nothing between them, and where they end.
template <class T>
struct JoinedFields {
    HWY_INLINE JoinedFields(Wide<T> fields, Wide<T> widths) {
        const auto lowerHalf = splat<uint64_t>(UINT32_MAX);
        if constexpr (sizeof(T) == 1) {
            bits = as<uint64_t>(joinComponents(fields, widths)) & lowerHalf;
            bitCount = as<uint64_t>(sumOfPairs(sumOfPairs(widths))) & lowerHalf;
        } else {
            const auto pairs = as<uint64_t>(sumOfPairs(widths));
            bits = joinComponents(fields, widths);
            bitCount = (pairs & lowerHalf) + hn::ShiftRight<32>(pairs);
        }
    }

    Wide<uint64_t> bits;
    Wide<uint64_t> bitCount;
};

/// The first word of each quarter, in both words of its vector, and the second one.
template <CodecClass kClass, class T = LaneOf<kClass>>
HWY_INLINE WideArray<uint64_t, 2> headsOf(const QuarterFields<T>& quarters) {
    const JoinedFields modeCodes(hn::SaturatedSub(quarters.mode, load(kModeCodeBias<kClass>)),
                                 load(kModeCodeBits<kClass>));
    Wide<uint64_t> bits = modeCodes.bits, basesAt = modeCodes.bitCount;
    if constexpr (kFamilyOf<kClass>.hasSubCode()) {
        // The modes up to the bias share code 0, and the all-ones constant takes sub-code 1.
        const Wide<T> subCodeBits =
            hn::IfThenZeroElse(quarters.mode > load(kModeCodeBias<kClass>), load(kSubCodeBits<kClass>));
        const Wide<T> skipped = hn::IfThenElseZero(isNotZero(quarters.mode | quarters.minimum), splat<T>(1));
        const JoinedFields subCodes(hn::IfThenElseZero(isNotZero(subCodeBits), quarters.mode + skipped), subCodeBits);
        bits |= subCodes.bits << basesAt;
        basesAt += subCodes.bitCount;
    }
    const JoinedFields bases(shiftDown(quarters.minimum, quarters.layout.baseShift),
                             load(kCompBits<kClass>) - quarters.layout.baseShift);
    const auto hasAnchor = isNotZero(quarters.layout.codeBits);
    const JoinedFields anchors(hn::IfThenElseZero(hasAnchor, quarters.anchor),
                               hn::IfThenElseZero(hasAnchor, splat<T>(kAnchorIndexBits)));
    const auto anchorsAt = basesAt + bases.bitCount, word = splat<uint64_t>(64);
    bits |= bases.bits << basesAt | anchors.bits << anchorsAt;
    if constexpr (kHasLongHead<kClass>) {  // a shift by more than a word leaves nothing
        return {bits, bases.bits >> (word - basesAt) | anchors.bits >> (word - anchorsAt) |
                          anchors.bits << (anchorsAt - word)};
    } else {
        return {bits, hn::Zero(kWide<uint64_t>)};
    }
}

}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
