// Reads the lossy form of classes with eight-bit lanes. What comes before the codes is read for four subblocks at once,
// a quarter of a vector each; the codes for one.
#pragma once

#include "codec/wide/zqvs_wide_quarter_heads.h"
#include "codec/wide/zqvs_wide_reader.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {

/// Lossy subblocks whose heads are read together.
inline constexpr unsigned kReadTogether = 4;

/// Eight bytes for each quarter of `kReadTogether` subblocks. In both vectors each subblock has a quarter.
struct QuarterWords {
    /// `dataOf` gives where they lie.
    template <class Data>
    HWY_INLINE explicit QuarterWords(Data dataOf) : first(loadPairs<0>(dataOf)), second(loadPairs<2>(dataOf)) {}
    HWY_INLINE QuarterWords(Wide<uint32_t> first, Wide<uint32_t> second) : first(first), second(second) {}

    HWY_INLINE Wide<uint32_t> lowerHalves() const { return evenWords(first, second); }
    HWY_INLINE Wide<uint32_t> upperHalves() const { return oddWords(first, second); }

    /// For both halves of each word, a byte for each component, from positions of their own.
    HWY_INLINE QuarterWords bitsAt(Wide<uint8_t> forLower, Wide<uint8_t> forUpper) const {
        const auto lower = as<uint32_t>(forLower), upper = as<uint32_t>(forUpper);
        const auto take = [](Wide<uint32_t> positions, Wide<uint32_t> words) HWY_ATTR {
            return as<uint32_t>(HWY_NAMESPACE::bitsAt(as<uint8_t>(positions), as<uint64_t>(words)));
        };
        return {take(hn::InterleaveLower(lower, upper), first),
                take(hn::InterleaveUpper(kWide<uint32_t>, lower, upper), second)};
    }

    Wide<uint32_t> first, second;

private:
    /// Those of a quarter and the next one.
    template <unsigned kQuarter, class Data>
    static HWY_INLINE Wide<uint32_t> loadPairs(Data dataOf) {
        return as<uint32_t>(joinQuarters(loadPair<kQuarter>(dataOf, 0), loadPair<kQuarter>(dataOf, 1),
                                         loadPair<kQuarter>(dataOf, 2), loadPair<kQuarter>(dataOf, 3)));
    }
    template <unsigned kQuarter, class Data>
    static HWY_INLINE __m128i loadPair(Data dataOf, unsigned subblock) {
        return _mm_set_epi64x(loadUnaligned<int64_t>(dataOf(subblock, kQuarter + 1)),
                              loadUnaligned<int64_t>(dataOf(subblock, kQuarter)));
    }
};

/// Where the codes of lossy subblocks lie, and what they stand for. Each subblock has a quarter of every vector, in
/// which there is a sample for each of its own quarters.
template <CodecClass kClass>
class QuarterCodes {
public:
    /// Reads the heads of `kReadTogether` subblocks from `first` on. `dataOf` gives where they lie.
    template <class Data>
    HWY_INLINE void read(unsigned first, const WideQuantiser<kClass>& quantiser, size_t quarterBytes,
                         unsigned fallbackBits, WideMask<uint32_t> isFallback, Data dataOf) {
        const std::array data{dataOf(0), dataOf(1), dataOf(2), dataOf(3)};
        static_assert(data.size() == kReadTogether);
        const QuarterWords heads([&](unsigned i, unsigned quarter) { return data[i] + quarter * quarterBytes; });
        const Wide<uint32_t> front = heads.lowerHalves();
        const Wide<uint8_t> modeCode = bitsAt(load(kModeCodesAt), front) & load(kModeCodeMask);
        const Wide<uint8_t> hasSubCode = lookUp(load(kHasSubCode), modeCode);
        const Widths subCodes(hasSubCode & load(kSubCodeBits<kClass>));
        const Wide<uint8_t> subCode =
            bitsAt(subCodes.starts() + splat<uint8_t>(kModeCodesEnd), front) & hasSubCode & load(kSubCodeMask);
        const Wide<uint8_t> mode = lookUp(load(kModesOfCodes), modeCode) + lookUp(load(kModesOfSubCodes), subCode);

        alignas(kWideBytes) uint32_t layoutIndices[kReadTogether][kRegions];
        hn::Store(quantiser.layoutIndicesOf(mode), kWide<uint32_t>, layoutIndices[0]);
        static_assert(offsetof(DQuadLayout, baseShift) == 0 && offsetof(DQuadLayout, codeBits) == 4);
        const QuarterWords layouts([&](unsigned i, unsigned quarter) {
            return reinterpret_cast<const uint8_t*>(quantiser.layoutAt(layoutIndices[i][quarter]));
        });
        WideLayouts<uint8_t> layout;
        layout.baseShift = as<uint8_t>(layouts.lowerHalves());
        layout.codeBits = as<uint8_t>(layouts.upperHalves());
        // Quicker than to load the rest of the layout.
        layout.rangeBits = lookUp(load(kRangeBits), mode);
        layout.stepShift = hn::SaturatedSub(layout.rangeBits, layout.codeBits);

        const Widths baseWidths(load(kCompBits<kClass>) - layout.baseShift);
        const Widths anchorWidths(lookUp(load(kAnchorBits), layout.codeBits));
        const Wide<uint32_t> basesAt = subCodes.total() + splat<uint32_t>(kModeCodesEnd);
        const Wide<uint32_t> anchorsAt = basesAt + baseWidths.total();
        const QuarterWords fields = heads.bitsAt(repeatLowBytes(basesAt) + baseWidths.starts() - layout.baseShift,
                                                 repeatLowBytes(anchorsAt) + anchorWidths.starts());
        const Wide<uint8_t> base = hn::AndNot(lowLaneBits(layout.baseShift), as<uint8_t>(fields.lowerHalves())) |
                                   lookUp(load(kBasesOfSubCodes), subCode);
        const Wide<uint8_t> anchor = hn::IfThenElse(
            isNotZero(layout.codeBits), as<uint8_t>(fields.upperHalves()) & splat<uint8_t>(lowOnes(kAnchorIndexBits)),
            splat<uint8_t>(kRegionSamples));
        const auto values = quantiser.valuesOf(layout, base, anchor);

        // The slots take what is left. They end where the quarter ends, as if an empty one came first, and eight slots
        // have as many bytes as one has bits. A fallback's eight start where the quarter starts.
        const Wide<uint32_t> left = splat<uint32_t>(8 * quarterBytes) - anchorsAt - anchorWidths.total();
        constexpr unsigned kPerSlot = (1u << 16) / kDQuadSlots + 1;
        const auto slotBits = as<uint32_t>(hn::MulHigh(as<uint16_t>(left), splat<uint16_t>(kPerSlot)));
        static constexpr auto kQuarter = makeTable<uint32_t>([](unsigned i) { return i % kRegions; });
        const auto quarterAt = load(kQuarter) * splat<uint32_t>(quarterBytes);
        const auto sampleBits = hn::IfThenElse(isFallback, splat<uint32_t>(fallbackBits), slotBits);
        const auto start = hn::IfThenElse(isFallback, quarterAt, quarterAt + splat<uint32_t>(quarterBytes) - slotBits);

        // Taken from so much further down, a field is already in its place.
        const auto forFallback = forLanes<uint8_t>(isFallback);
        const Wide<uint8_t> widths = hn::IfThenElse(forFallback, quantiser.keptBits(), layout.codeBits);
        const Wide<uint8_t> shift = hn::IfThenElse(forFallback, quantiser.droppedBits(), layout.stepShift);
        regions_.storeFrom(first, as<uint8_t>(sampleBits | hn::ShiftLeft<16 + 3>(start)));
        fieldsAt_.storeFrom(first, Widths(widths).starts() - shift);
        masks_.storeFrom(first, hn::AndNot(lowLaneBits(shift), lowLaneBits(widths + shift)));
        hasBase_.storeFrom(first, values.hasBase);
        firstMiddle_.storeFrom(first, values.firstMiddle);
        topCode_.storeFrom(first, values.topCode);
        anchor_.storeFrom(first, values.anchor);
        atAnchor_.storeFrom(first, values.atAnchor);
        base_.storeFrom(first, values.base);
        codeOfZero_.storeFrom(first, values.codeOfZero);
    }

    /// The samples of one of them, whose bytes are `stream`.
    template <bool kIsSigned>
    HWY_INLINE WideSubblock<uint8_t> decompress(unsigned i, const WideQuantiser<kClass>& quantiser,
                                                WideMask<uint32_t> isFallback,
                                                const StoredBytes<kInfoOf<kClass>.rawBytes>& stream) const {
        const Wide<uint8_t> mask = masks_.spread(i), none = hn::Zero(kWide<uint8_t>);
        const auto fields = stream.template takeFields<true>(as<uint32_t>(regions_.spread(i)), fieldsAt_.spread(i));
        const CodeValues<uint8_t> values{.base = kIsSigned ? base_.spread(i) : none,
                                         .hasBase = hasBase_.spread(i),
                                         .firstMiddle = firstMiddle_.spread(i),
                                         .topCode = topCode_.spread(i),
                                         .codeOfZero = kIsSigned ? codeOfZero_.spread(i) : none,
                                         .anchor = anchor_.spread(i),
                                         .atAnchor = atAnchor_.spread(i)};
        return quantiser.template decode<kIsSigned>(values, isFallback, {fields[0] & mask, fields[1] & mask});
    }

private:
    static constexpr const DQuadFamily& kFamily = kFamilyOf<kClass>;
    static_assert(kFamily.hasSubCode() && kFamily.hasAllOnesConstant);

    static constexpr auto kModeCodesAt = makePerComponent<uint8_t>(
        [](unsigned c) { return std::min<unsigned>(c, kInfoOf<kClass>.componentCount) * kFamily.modeCodeBits; });
    static constexpr unsigned kModeCodesEnd = kInfoOf<kClass>.componentCount * kFamily.modeCodeBits;
    static constexpr auto kModeCodeMask =
        makePerComponent<uint8_t>([](unsigned c) { return lowOnes(kModeCodeBits<kClass>[c]); });
    static constexpr auto kSubCodeMask =
        makePerComponent<uint8_t>([](unsigned c) { return lowOnes(kSubCodeBits<kClass>[c]); });

    // By mode code. Code 0 has a sub-code.
    static constexpr auto kHasSubCode = makeTable<uint8_t>([](unsigned i) { return i % 16 == 0 ? 0xFF : 0; });
    static constexpr auto kModesOfCodes =
        makeTable<uint8_t>([](unsigned i) { return i % 16 == 0 ? 0 : i % 16 + kFamily.modeCodeBias; });
    // By sub-code.
    static constexpr auto kModesOfSubCodes =
        makeTable<uint8_t>([](unsigned i) { return getDquadModeData(kFamily, {0, i % 4}).mode; });
    static constexpr auto kBasesOfSubCodes =
        makeTable<uint8_t>([](unsigned i) { return getDquadModeData(kFamily, {0, i % 4}).isAllOnes ? 0xFF : 0; });

    static constexpr auto kRangeBits = makeTable<uint8_t>(
        [](unsigned i) { return floorLog2(dquadParams(DQuadFmtId::Bits8, i % kMaxModes).rangeBound); });
    static constexpr auto kAnchorBits =
        makeTable<uint8_t>([](unsigned i) { return i % 16 == 0 ? 0 : kAnchorIndexBits; });

    GroupValues<uint8_t> regions_;   ///< For `StoredBytes`
    GroupValues<uint8_t> fieldsAt_;  ///< In the slot
    GroupValues<uint8_t> masks_;
    GroupValues<uint8_t> base_, hasBase_, firstMiddle_, topCode_, codeOfZero_, anchor_, atAnchor_;  ///< `CodeValues`
};

}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
