// What quarters hold before their slots: mode codes, sub-codes, bases and anchors.
#pragma once

#include <numeric>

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

/// Where fields start that follow each other in a word, and where the last one ends.
struct FieldPositions {
    HWY_INLINE explicit FieldPositions(Wide<uint16_t> widths) {
        const auto pairs = as<uint64_t>(widths) + hn::ShiftLeft<16>(as<uint64_t>(widths));
        ends = as<uint16_t>(pairs + hn::ShiftLeft<32>(pairs));
    }

    HWY_INLINE Wide<uint16_t> starts() const { return as<uint16_t>(hn::ShiftLeft<16>(as<uint64_t>(ends))); }
    HWY_INLINE Wide<uint16_t> total() const {
        static constexpr auto kLast =
            makeTable<uint8_t>([](unsigned i) { return i % kWideQuarterBytes / 8 * 8 + 6 + i % 2; });
        return as<uint16_t>(lookUp(as<uint8_t>(ends), load(kLast)));
    }

    Wide<uint16_t> ends;
};

/// 16 bits from a position on. Positions wrap.
HWY_INLINE Wide<uint16_t> fieldsFrom(Wide<uint16_t> positions, Wide<uint64_t> words) {
    static constexpr auto kLowBytes = makeTable<uint8_t>([](unsigned i) { return i % kWideQuarterBytes & ~1u; });
    const auto upperBytes = as<uint8_t>(splat<uint16_t>(8 << 8));
    return as<uint16_t>(bitsAt(lookUp(as<uint8_t>(positions), load(kLowBytes)) + upperBytes, words));
}

/// Those of one subblock of a class with sixteen-bit lanes.
template <CodecClass kClass>
struct QuarterHeads {
    using T = uint16_t;

    /// `wordsFrom` yields the eight bytes of each quarter from one on, twice.
    template <class Words>
    HWY_INLINE QuarterHeads(const WideQuantiser<kClass>& quantiser, Words wordsFrom) {
        static constexpr auto kModeCodesAt = makePerComponent<T>([](unsigned c) {
            return std::accumulate(kModeCodeBits<kClass>.begin(), kModeCodeBits<kClass>.begin() + c, 0u);
        });
        static constexpr auto kModeCodeMask =
            makePerComponent<T>([](unsigned c) { return lowOnes(kModeCodeBits<kClass>[c]); });
        constexpr unsigned kModeCodesEnd = kModeCodesAt[3] + kModeCodeBits<kClass>[3];
        const Wide<uint64_t> words = wordsFrom(0);
        Wide<T> mode = fieldsFrom(load(kModeCodesAt), words) & load(kModeCodeMask), subCode = hn::Zero(kWide<T>);
        Wide<T> basesAt = splat<T>(kModeCodesEnd);
        if constexpr (kFamilyOf<kClass>.hasSubCode()) {
            static constexpr auto kModesOfSubCodes =
                makeTable<uint8_t>([](unsigned i) { return getDquadModeData(kFamilyOf<kClass>, {0, i % 4}).mode; });
            const Wide<T> widths = hn::IfThenElseZero(isZero(mode), load(kSubCodeBits<kClass>));
            const FieldPositions positions(widths);
            const auto hasSubCode = isNotZero(widths);
            subCode = hn::IfThenElseZero(
                hasSubCode, fieldsFrom(positions.starts() + basesAt, words) & splat<T>(lowOnes(kModeSubCodeBits)));
            mode = hn::IfThenElse(hasSubCode, as<T>(lookUp(load(kModesOfSubCodes), as<uint8_t>(subCode))),
                                  mode + load(kModeCodeBias<kClass>));
            basesAt += positions.total();
        }
        layout = quantiser.layoutsOf(mode);

        // Bases and anchors take a word at most, but need not lie in the first one.
        constexpr unsigned kBasesFrom = kHasLongHead<kClass> ? 2 : 0, kAnchorsFrom = kHasLongHead<kClass> ? 4 : 0;
        const FieldPositions basePositions(load(kCompBits<kClass>) - layout.baseShift);
        const Wide<T> stored = fieldsFrom(
            basesAt + basePositions.starts() - splat<T>(8 * kBasesFrom) - layout.baseShift, wordsFrom(kBasesFrom));
        base = hn::AndNot(lowLaneBits(layout.baseShift), stored);
        if constexpr (!kFillsLanes<kClass>) {
            base &= highestValue<kClass>();
        }
        if constexpr (kFamilyOf<kClass>.hasAllOnesConstant) {
            base = hn::IfThenElse(subCode == splat<T>(1), highestValue<kClass>(), base);
        }

        const auto hasCodes = isNotZero(layout.codeBits);
        const FieldPositions anchorPositions(hn::IfThenElseZero(hasCodes, splat<T>(kAnchorIndexBits)));
        const Wide<T> anchorsAt = basesAt + basePositions.total() + anchorPositions.starts();
        anchor = hn::IfThenElse(hasCodes,
                                fieldsFrom(anchorsAt - splat<T>(8 * kAnchorsFrom), wordsFrom(kAnchorsFrom)) &
                                    splat<T>(lowOnes(kAnchorIndexBits)),
                                splat<T>(kRegionSamples));
    }

    Wide<T> base;
    Wide<T> anchor;  ///< Beyond the quarter for a component without codes
    WideLayouts<T> layout;
};

}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
