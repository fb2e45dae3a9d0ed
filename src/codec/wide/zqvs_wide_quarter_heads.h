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

/// The fields in each word, with nothing between them, and where they end.
struct JoinedFields {
    HWY_INLINE JoinedFields(Wide<uint8_t> fields, Wide<uint8_t> widths) {
        const auto lowerHalf = splat<uint64_t>(UINT32_MAX);
        bits = as<uint64_t>(joinComponents(fields, widths)) & lowerHalf;
        bitCount = as<uint64_t>(sumOfPairs(sumOfPairs(widths))) & lowerHalf;
    }

    Wide<uint64_t> bits;
    Wide<uint64_t> bitCount;
};

/// The first word of each quarter, in both words of its vector.
template <CodecClass kClass>
HWY_INLINE Wide<uint64_t> headsOf(const QuarterFields<uint8_t>& quarters) {
    const JoinedFields modeCodes(hn::SaturatedSub(quarters.mode, load(kModeCodeBias<kClass>)),
                                 load(kModeCodeBits<kClass>));
    // The modes up to the bias share code 0, and the all-ones constant takes sub-code 1.
    const auto subCodeBits =
        hn::IfThenZeroElse(quarters.mode > load(kModeCodeBias<kClass>), load(kSubCodeBits<kClass>));
    const auto skipped = hn::IfThenElseZero(isNotZero(quarters.mode | quarters.minimum), splat<uint8_t>(1));
    const JoinedFields subCodes(hn::IfThenElseZero(isNotZero(subCodeBits), quarters.mode + skipped), subCodeBits);
    const JoinedFields bases(shiftDown(quarters.minimum, quarters.layout.baseShift),
                             load(kCompBits<kClass>) - quarters.layout.baseShift);
    const auto hasAnchor = isNotZero(quarters.layout.codeBits);
    const JoinedFields anchors(hn::IfThenElseZero(hasAnchor, quarters.anchor),
                               hn::IfThenElseZero(hasAnchor, splat<uint8_t>(kAnchorIndexBits)));
    const auto basesAt = modeCodes.bitCount + subCodes.bitCount;
    return modeCodes.bits | subCodes.bits << modeCodes.bitCount | bases.bits << basesAt |
           anchors.bits << (basesAt + bases.bitCount);
}

}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
