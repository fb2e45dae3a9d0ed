// The lossy form of classes with eight-bit lanes.
#pragma once

#include "codec/wide/zqvs_wide_quarter_heads.h"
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
    WideQuarters(const LossyFormat& format, eZQVTextureFormatComponentType type)
        : size_(format.quarterBytes),
          fallbackBits_(kInfo.componentCount * (8 - format.lossyFallBackInfo[0])),
          quantiser_(format, type),
          bytes_(QuarterBytes::ofSize(size_)) {}

    /// Writes the whole footprint. Returns a bit for each quarter that took the fallback.
    HWY_INLINE uint8_t compress(const WideSubblock<uint8_t>& samples, uint8_t* data) const {
        // The fallback is eight fields from the quarter's start on. The seven slots end where the quarter ends, as if
        // an empty one came first.
        const QuarterFields<uint8_t> quarters = quantiser_.encode(samples);
        const auto sampleBits = sampleBitsOf(quarters.layout, quarters.isFallback);
        const JoinedRegions regions(quarters.samples, quarters.sampleWidths, sampleBits);
        const auto heads = hn::IfThenZeroElse(quarters.isFallback, as<uint32_t>(headsOf<kClass>(quarters)[0]));
        writeQuarters(regions, sampleBits, gapsOf(sampleBits, quarters.isFallback), as<uint8_t>(heads), data);
        return static_cast<uint8_t>(_pext_u32(quarters.isFallback.raw, 0x1111));
    }

    /// False if the quarters are left to the other coder.
    HWY_INLINE bool decompress(uint8_t header, const uint8_t* data, WideSubblock<uint8_t>& samples) const {
        const StoredBytes<kInfo.rawBytes> bytes(data, kRegions * size_);
        const auto firstWords = as<uint64_t>(bytes.at(load(bytes_.firstWords)));
        const QuarterHeads<kClass> heads(quantiser_, [&](unsigned) { return firstWords; });
        const auto isFallback = quartersIn(header & ~kLossyHeader);

        // Taken from so much further down, a field is already in its place.
        const auto forFallback = forLanes<uint8_t>(isFallback);
        const Wide<uint8_t> widths = hn::IfThenElse(forFallback, quantiser_.keptBits(), heads.layout.codeBits);
        const Wide<uint8_t> shift = hn::IfThenElse(forFallback, quantiser_.droppedBits(), heads.layout.stepShift);
        const Wide<uint8_t> mask = hn::AndNot(lowLaneBits(shift), lowLaneBits(widths + shift));
        const Wide<uint8_t> fieldsAt = FieldPositions(widths).starts() - shift;
        const auto sampleBits = sampleBitsOf(heads.layout, isFallback);
        const auto start = load(kRegionOfWord) * splat<uint32_t>(size_) + gapsOf(sampleBits, isFallback);
        const auto regions = sampleBits | hn::ShiftLeft<16 + 3>(start);
        const auto fields = bytes.template takeFields<true>(regions, fieldsAt);
        samples =
            quantiser_.decode(heads.layout, heads.base, heads.anchor, isFallback, {fields[0] & mask, fields[1] & mask});
        return true;
    }

private:
    static constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;
    static constexpr auto kRegionOfWord = makeTable<uint32_t>([](unsigned i) { return i / kRegions; });

    HWY_INLINE Wide<uint32_t> sampleBitsOf(const WideLayouts<uint8_t>& layout, WideMask<uint32_t> isFallback) const {
        return hn::IfThenElse(isFallback, splat<uint32_t>(fallbackBits_), layout.slotBits);
    }
    /// How far into their quarters the regions start, which are as many bytes long as a sample has bits.
    HWY_INLINE Wide<uint32_t> gapsOf(Wide<uint32_t> sampleBits, WideMask<uint32_t> isFallback) const {
        return hn::IfThenZeroElse(isFallback, splat<uint32_t>(size_) - sampleBits);
    }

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
    unsigned fallbackBits_;
    WideQuantiser<kClass> quantiser_;
    const QuarterBytes& bytes_;
};

}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
