// The lossy form of classes with eight-bit lanes and unsigned numbers.
#pragma once

#include "codec/wide/zqvs_wide_quantiser.h"
#include "codec/wide/zqvs_wide_reader.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {

/// Where the bytes of a stored subblock belong if its quarters have a given size.
struct QuarterBytes {
    constexpr explicit QuarterBytes(unsigned size)
        : quarter(makeTable<uint8_t, 2 * kWideBytes>([=](unsigned i) { return i / size % 4 * kWideQuarterBytes; })),
          index(makeTable<uint8_t, 2 * kWideBytes>([=](unsigned i) { return i % size; })),
          firstWords(makeTable<uint8_t>([=](unsigned i) { return i / kWideQuarterBytes * size + i % 8; })) {}

    static const QuarterBytes& ofSize(size_t size) {
        static constexpr auto kBySize = []<size_t... kSize>(std::index_sequence<kSize...>) {
            return std::array{QuarterBytes(kSize + 1)...};
        }(std::make_index_sequence<24>());
        return kBySize[size - 1];
    }

    Table<uint8_t, 2 * kWideBytes> quarter;  ///< Its first byte in a vector
    Table<uint8_t, 2 * kWideBytes> index;    ///< In the quarter
    Table<uint8_t> firstWords;               ///< The other way, for the first eight bytes of each quarter, twice
};

template <CodecClass kClass>
class WideQuarters {
public:
    explicit WideQuarters(const LossyFormat& format)
        : size_(format.quarterBytes),
          quantiser_(format),
          droppedBits_(format.lossyFallBackInfo[0]),
          bytes_(QuarterBytes::ofSize(size_)),
          layouts_(DQuadLayouts(format).at(0)) {}

    /// Writes the whole footprint. Returns a bit for each quarter that took the fallback.
    HWY_INLINE uint8_t compress(const WideSubblock<uint8_t>& samples, uint8_t* data) const {
        const Wide<uint8_t> minimum = Quantiser::minimumOf(samples);
        const Wide<uint8_t> mode = quantiser_.chooseModes(minimum, Quantiser::maximumOf(samples));
        const Layouts layout(layouts_, mode);
        const Wide<uint8_t> anchor = Quantiser::firstIndexOf(minimum, samples);
        const auto codes = Quantiser::withoutAnchors(Quantiser::quantise(samples, minimum, layout), anchor);

        // The fallback is eight fields from the quarter's start on. The seven slots end where the quarter ends, as if
        // an empty one came first.
        const auto isFallback = asBytes(layout.isCoarserThanFallback);
        const Wide<uint8_t> keptBits = hn::IfThenElseZero(isPresent<kClass>(), splat<uint8_t>(8 - droppedBits_));
        WideSubblock<uint8_t> fields;
        ZQV_UNROLL
        for (unsigned i = 0; i < kSubblockVectors<uint8_t>; ++i) {
            fields[i] = hn::IfThenElse(isFallback, shiftDown(samples[i], splat<uint8_t>(droppedBits_)), codes[i]);
        }
        const auto sampleBits = hn::IfThenElse(layout.isCoarserThanFallback, fallbackBits(), layout.slotBits);
        const auto gap = hn::IfThenZeroElse(layout.isCoarserThanFallback, splat<uint32_t>(size_) - sampleBits);
        const JoinedRegions regions(fields, hn::IfThenElse(isFallback, keptBits, layout.codeBits), sampleBits);
        const Wide<uint8_t> head = hn::IfThenZeroElse(isFallback, as<uint8_t>(headOf(mode, minimum, anchor, layout)));
        writeQuarters(regions, sampleBits, gap, head, data);
        return static_cast<uint8_t>(_pext_u32(layout.isCoarserThanFallback.raw, 0x1111));
    }

    HWY_INLINE WideSubblock<uint8_t> decompress(uint8_t header, const uint8_t* data) const {
        const StoredBytes<kInfo.rawBytes> bytes(data, kRegions * size_);
        const Heads heads(as<uint64_t>(bytes.at(load(bytes_.firstWords))), layouts_);
        const Layouts& layout = heads.layout;
        const auto fallbackWords = lanes<uint32_t>(_pdep_u32(header & ~kLossyHeader, 0x1111) * 0xF);
        const auto isFallback = asBytes(fallbackWords);

        // Taken from so much further down, a field is already in its place.
        const Wide<uint8_t> keptBits = splat<uint8_t>(8 - droppedBits_), dropped = splat<uint8_t>(droppedBits_);
        const Wide<uint8_t> widths = hn::IfThenElse(isFallback, keptBits, layout.codeBits);
        const Wide<uint8_t> shift = hn::IfThenElse(isFallback, dropped, layout.stepShift);
        const Wide<uint8_t> mask = hn::AndNot(lowLaneBits(shift), lowLaneBits(widths + shift));
        const Wide<uint8_t> fieldsAt = Widths(widths).starts() - shift;
        const auto sampleBits = hn::IfThenElse(fallbackWords, fallbackBits(), layout.slotBits);
        const auto gap = hn::IfThenZeroElse(fallbackWords, splat<uint32_t>(size_) - sampleBits);
        const auto start = hn::ShiftLeft<3>(load(kRegionOfWord) * splat<uint32_t>(size_) + gap);
        const auto regions = sampleBits | hn::ShiftLeft<16>(start);
        const WideSubblock<uint8_t> fields{bytes.takeFields(regions, fieldsAt, 0) & mask,
                                           bytes.takeFields(regions, fieldsAt, 1) & mask};

        const auto samples =
            Quantiser::rebuild(layout, heads.base, heads.anchor, Quantiser::withAnchors(fields, heads.anchor));
        if (fallbackWords.raw == 0) {
            return samples;
        }
        return {hn::IfThenElse(isFallback, quantiser_.middleOf(fields[0]), samples[0]),
                hn::IfThenElse(isFallback, quantiser_.middleOf(fields[1]), samples[1])};
    }

private:
    static constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;
    using Quantiser = WideQuantiser<kClass>;
    using Layouts = WideLayouts<kClass>;
    static constexpr const DQuadFamily& kFamily = kFamilyOf<kClass>;

    static constexpr auto kRegionOfWord = makeTable<uint32_t>([](unsigned i) { return i / kRegions; });

    static HWY_INLINE WideMask<uint8_t> asBytes(WideMask<uint32_t> mask) {
        return hn::MaskFromVec(as<uint8_t>(hn::VecFromMask(kWide<uint32_t>, mask)));
    }

    /// What quarters hold before their slots. `words` has the first word of each, twice.
    struct Heads {
        HWY_INLINE Heads(Wide<uint64_t> words, const DQuadLayout* layouts) {
            constexpr unsigned kSubCodesAt = kInfo.componentCount * kFamily.modeCodeBits;
            static constexpr auto kModeCodesAt =
                makePerComponent<uint8_t>([](unsigned c) { return c * kFamily.modeCodeBits; });
            static constexpr auto kModesOfSubCodes =
                makeTable<uint8_t>([](unsigned i) { return getDquadModeData(kFamily, {0, i % 4}).mode; });
            const Wide<uint8_t> modeCode =
                bitsAt(load(kModeCodesAt), words) & splat<uint8_t>(lowOnes(kFamily.modeCodeBits));
            const auto hasSubCode = hn::And(isPresent<kClass>(), isZero(modeCode));
            const Widths subCodeBits(hn::IfThenElseZero(hasSubCode, splat<uint8_t>(kModeSubCodeBits)));
            const Wide<uint8_t> subCode =
                hn::IfThenElseZero(hasSubCode, bitsAt(subCodeBits.starts() + splat<uint8_t>(kSubCodesAt), words) &
                                                   splat<uint8_t>(lowOnes(kModeSubCodeBits)));
            const Wide<uint8_t> higherMode =
                hn::IfThenElseZero(isPresent<kClass>(), modeCode + splat<uint8_t>(kFamily.modeCodeBias));
            layout = Layouts(layouts, hn::IfThenElse(hasSubCode, lookUp(load(kModesOfSubCodes), subCode), higherMode));

            const Widths baseBits(hn::IfThenElseZero(isPresent<kClass>(), splat<uint8_t>(8) - layout.baseShift));
            const Wide<uint8_t> basesAt = repeatLowBytes(subCodeBits.total()) + splat<uint8_t>(kSubCodesAt);
            const Wide<uint8_t> stored = bitsAt(basesAt + baseBits.starts() - layout.baseShift, words);
            const auto isAllOnes = subCode == splat<uint8_t>(1);
            base = hn::IfThenElse(isAllOnes, splat<uint8_t>(0xFF), hn::AndNot(lowLaneBits(layout.baseShift), stored));

            const auto hasCodes = isNotZero(layout.codeBits);
            const Widths anchorBits(hn::IfThenElseZero(hasCodes, splat<uint8_t>(kAnchorIndexBits)));
            const Wide<uint8_t> anchorsAt = basesAt + repeatLowBytes(baseBits.total()) + anchorBits.starts();
            anchor = hn::IfThenElse(hasCodes, bitsAt(anchorsAt, words) & splat<uint8_t>(lowOnes(kAnchorIndexBits)),
                                    splat<uint8_t>(kRegionSamples));
        }

        Wide<uint8_t> base;
        Wide<uint8_t> anchor;  ///< Beyond the quarter for a component without codes
        Layouts layout;
    };

    HWY_INLINE Wide<uint32_t> fallbackBits() const {
        return splat<uint32_t>(kInfo.componentCount * (8 - droppedBits_));
    }

    /// The fields in each word, with nothing between them, and where they end.
    struct JoinedFields {
        HWY_INLINE JoinedFields(Wide<uint8_t> fields, Wide<uint8_t> widths) {
            const auto firstWidths = as<uint16_t>(widths) & splat<uint16_t>(0xFF);
            const auto pairWidths = as<uint32_t>(sumOfPairs(widths)) & splat<uint32_t>(0xFFFF);
            const auto inWord = splat<uint64_t>(UINT32_MAX);
            bits = as<uint64_t>(joinPairs(joinPairs(fields, firstWidths), pairWidths)) & inWord;
            bitCount = as<uint64_t>(sumOfPairs(sumOfPairs(widths))) & inWord;
        }

        Wide<uint64_t> bits;
        Wide<uint64_t> bitCount;
    };

    /// Mode codes, sub-codes, bases and anchors of each quarter, in both words of its vector.
    static HWY_INLINE Wide<uint64_t> headOf(Wide<uint8_t> mode, Wide<uint8_t> minimum, Wide<uint8_t> anchor,
                                            const Layouts& layout) {
        const auto ofPresent = [](uint8_t bits)
                                   HWY_ATTR { return hn::IfThenElseZero(isPresent<kClass>(), splat<uint8_t>(bits)); };
        const JoinedFields modeCodes(hn::SaturatedSub(mode, splat<uint8_t>(kFamily.modeCodeBias)),
                                     ofPresent(kFamily.modeCodeBits));
        // The modes up to the bias share code 0, and the all-ones constant takes sub-code 1.
        const auto hasSubCode = hn::And(isPresent<kClass>(), splat<uint8_t>(kFamily.modeCodeBias + 1) > mode);
        const Wide<uint8_t> skipped = hn::IfThenElseZero(isNotZero(mode | minimum), splat<uint8_t>(1));
        const JoinedFields subCodes(hn::IfThenElseZero(hasSubCode, mode + skipped),
                                    hn::IfThenElseZero(hasSubCode, splat<uint8_t>(kModeSubCodeBits)));
        const Wide<uint8_t> baseBits = hn::IfThenElseZero(isPresent<kClass>(), splat<uint8_t>(8) - layout.baseShift);
        const JoinedFields bases(shiftDown(minimum, layout.baseShift), baseBits);
        const auto hasAnchor = isNotZero(layout.codeBits);
        const JoinedFields anchors(hn::IfThenElseZero(hasAnchor, anchor),
                                   hn::IfThenElseZero(hasAnchor, splat<uint8_t>(kAnchorIndexBits)));
        const auto subCodesAt = modeCodes.bitCount, basesAt = subCodesAt + subCodes.bitCount;
        return modeCodes.bits | subCodes.bits << subCodesAt | bases.bits << basesAt |
               anchors.bits << (basesAt + bases.bitCount);
    }

    /// Regions start `gap` bytes into their quarters, and as many bytes long as a sample has bits.
    HWY_INLINE void writeQuarters(const JoinedRegions& regions, Wide<uint32_t> sampleBits, Wide<uint32_t> gap,
                                  Wide<uint8_t> head, uint8_t* data) const {
        const auto first = as<uint8_t>(regions.halves[0]), second = as<uint8_t>(regions.halves[1]);
        const Wide<uint8_t> counts = as<uint8_t>(sampleBits), gaps = as<uint8_t>(gap);
        const Wide<uint8_t> firstCounts = as<uint8_t>(regions.byteCounts[0]);
        for (size_t done = 0; done < kRegions * size_; done += kWideBytes) {
            const unsigned vector = done / kWideBytes;
            const Wide<uint8_t> quarter = load(bytes_.quarter, vector), index = load(bytes_.index, vector);
            const Wide<uint8_t> inRegion = index - permute(gaps, quarter);
            const Wide<uint8_t> firstCount = permute(firstCounts, quarter);
            const Wide<uint8_t> inSecond = inRegion - firstCount + splat<uint8_t>(kWideBytes);
            const Wide<uint8_t> source = hn::IfThenElse(firstCount > inRegion, inRegion, inSecond) + quarter;
            const Wide<uint8_t> region =
                hn::IfThenElseZero(permute(counts, quarter) > inRegion, permute(first, second, source));
            const Wide<uint8_t> front =
                hn::IfThenElseZero(splat<uint8_t>(sizeof(uint64_t)) > index, permute(head, quarter + index));
            storeFirst(region | front, kRegions * size_ - done, data + done);
        }
    }

    size_t size_;  ///< Of a quarter, in bytes
    Quantiser quantiser_;
    unsigned droppedBits_;
    const QuarterBytes& bytes_;
    const DQuadLayout* layouts_;
};

}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
