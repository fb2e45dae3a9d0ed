// The lossy form of classes with eight-bit lanes.
#pragma once

#include "codec/wide/zqvs_wide_quarter_codes.h"
#include "codec/wide/zqvs_wide_writer.h"

// Packs the four quarters of a subblock into `size_` bytes each, and unpacks chosen subblocks of a
// group. On the way in, `measure` supplies ranges, `compress` encodes the same samples with them,
// and one of two writers merges each quarter's head with its region of sample bits. On the way
// out, `decompress` reads heads in batches through `QuarterCodes` before it rebuilds samples one
// subblock at a time. The fallback bits that `compress` returns have to reach `decompress` in the
// low half of the subblock's header byte, from which it tells the two forms apart.
HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {

/// Where the bytes of a stored subblock belong if its quarters have a given size.
struct QuarterBytes {
    // With a size of 20, byte 45 belongs to quarter 2, which starts at byte 32 of a vector, and
    // has index 5 in it.
    constexpr explicit QuarterBytes(unsigned size)
        : quarter(makeTable<uint8_t, 2 * kWideBytes>([=](unsigned i) { return i / size % 4 * kWideQuarterBytes; })),
          index(makeTable<uint8_t, 2 * kWideBytes>([=](unsigned i) { return i % size; })) {}

    static const QuarterBytes& ofSize(size_t size) {
        // Has entries for the sizes 1 to 24 only. It is static because `WideQuarters` keeps a
        // reference to an entry.
        static constexpr auto kBySize = []<size_t... kSize>(std::index_sequence<kSize...>) {
            return std::array{QuarterBytes(kSize + 1)...};
        }(std::make_index_sequence<24>());
        return kBySize[size - 1];
    }

    Table<uint8_t, 2 * kWideBytes> quarter;  ///< Its first byte in a vector
    Table<uint8_t, 2 * kWideBytes> index;    ///< In the quarter
};

template <CodecClass kClass>
class WideQuarters {
public:
    WideQuarters(const LossyFormat& format, eZQVTextureFormatComponentType type)
        : size_(format.quarterBytes),
          fallbackBits_(kInfo.componentCount * (8 - format.lossyFallBackInfo[0])),
          quantiser_(format, type),
          bytes_(QuarterBytes::ofSize(size_)) {}

    HWY_INLINE QuarterRanges<uint8_t> measure(const WideSubblock<uint8_t>& samples) const {
        return quantiser_.measure(samples);
    }
    /// Writes the whole footprint. Returns a bit for each quarter that took the fallback.
    HWY_INLINE uint8_t compress(const WideSubblock<uint8_t>& samples, const QuarterRanges<uint8_t>& ranges,
                                uint8_t* data) const {
        // The fallback is eight fields from the quarter's start on. The seven slots end where the quarter ends, as if
        // an empty one came first.
        const QuarterFields<uint8_t> quarters = quantiser_.encode(samples, ranges);
        const auto sampleBits = sampleBitsOf(quarters.layout, quarters.isFallback);
        // A fallback's samples start at the quarter's first byte, where a head that isn't zero
        // would be merged into them.
        const auto heads =
            as<uint8_t>(hn::IfThenZeroElse(quarters.isFallback, as<uint32_t>(headsOf<kClass>(quarters))));
        if (size_ == kWideQuarterBytes) {
            writeShortQuarters(quarters, sampleBits, heads, data);
        } else {
            const JoinedRegions regions(quarters.samples, quarters.sampleWidths, sampleBits);
            writeQuarters(regions, sampleBits, gapsOf(sampleBits, quarters.isFallback), heads, data);
        }
        // Takes the bit of each quarter's first word, so 0x0F00 becomes 0b0100.
        return static_cast<uint8_t>(_pext_u32(quarters.isFallback.raw, 0x1111));
    }

    /// Those subblocks of a group that `which` has.
    template <class Group, class Write>
    HWY_INLINE void decompress(uint32_t which, const Group& group, const uint8_t* headers, Write write) const {
        // `which` must have no bits above the lowest eight: they would be lost here but still
        // counted below. Each set bit becomes a byte of ones, so 0b00100110 gives
        // 0x0000FF0000FFFF00.
        const uint64_t mask = _pdep_u64(which, 0x0101010101010101) * 0xFF;
        // Packs the chosen numbers in rising order, 0x050201 in that example.
        const uint64_t numbers = _pext_u64(0x0706050403020100, mask);
        // The inner step packs the chosen headers, the outer one keeps four bits of each. So the
        // fallbacks of the i-th chosen subblock start at bit 4 * i.
        const uint64_t fallbacks = _pext_u64(_pext_u64(loadUnaligned<uint64_t>(headers), mask), 0x0F0F0F0F0F0F0F0F);
        const auto numberOf = [=](unsigned i) { return numbers >> 8 * i & 0xFF; };
        const unsigned count = std::popcount(which);
        QuarterCodes<kClass> codes;
        for (unsigned first = 0; first < count; first += kReadTogether) {
            // If `count` is no multiple of four, the last round fills its spare places with
            // subblock 0, as `numbers` is zero there. Its heads are then read even if `which`
            // lacks it, and the results stay unused.
            codes.read(first, quantiser_, size_, fallbackBits_, lanes<uint32_t>(fallbacks >> kRegions * first),
                       [&](unsigned i) { return group.dataOf(numberOf(first + i)); });
        }
        for (unsigned i = 0; i < count; ++i) {
            const StoredBytes<kInfo.rawBytes> stream(group.dataOf(numberOf(i)), kRegions * size_);
            const auto isFallback = quartersIn(fallbacks >> kRegions * i & 0xF);
            write(numberOf(i), quantiser_.isSigned()
                                   ? codes.template decompress<true>(i, quantiser_, isFallback, stream)
                                   : codes.template decompress<false>(i, quantiser_, isFallback, stream));
        }
    }

private:
    static constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;

    HWY_INLINE Wide<uint32_t> sampleBitsOf(const WideLayouts<uint8_t>& layout, WideMask<uint32_t> isFallback) const {
        return hn::IfThenElse(isFallback, splat<uint32_t>(fallbackBits_), layout.slotBits);
    }
    /// How far into their quarters the regions start, which are as many bytes long as a sample has bits.
    HWY_INLINE Wide<uint32_t> gapsOf(Wide<uint32_t> sampleBits, WideMask<uint32_t> isFallback) const {
        // In quarters of 20 bytes, slots of 18 bits leave a gap of 2 bytes.
        return hn::IfThenZeroElse(isFallback, splat<uint32_t>(size_) - sampleBits);
    }

    /// Those that are as long as the quarter of a vector. Their samples are short enough for `ShortRegions`.
    static HWY_INLINE void writeShortQuarters(const QuarterFields<uint8_t>& quarters, Wide<uint32_t> sampleBits,
                                              Wide<uint8_t> heads, uint8_t* data) {
        const Wide<uint8_t> widths = quarters.sampleWidths;
        const auto firstWidths = as<uint16_t>(widths) & splat<uint16_t>(0xFF);
        const auto pairBits = as<uint32_t>(sumOfPairs(widths));
        // The factors are 1 for the first pair of components and a power of two for the second,
        // which moves it past the first: widths of 5 and 6 give 1 << 11.
        const ShortRegions regions(
            {joinPairs(quarters.samples[0], firstWidths), joinPairs(quarters.samples[1], firstWidths)},
            splat<uint16_t>(1) << as<uint16_t>(hn::ShiftLeft<16>(pairBits)),
            splat<uint32_t>(kMostShortBits) - sampleBits);
        // `headsOf` repeats the head in both words of a quarter, and the upper copy would land on
        // samples.
        const auto firstWords = hn::IfThenElseZero(lanes<uint64_t>(0x55), as<uint64_t>(heads));
        hn::StoreU(regions.atEnd() | as<uint8_t>(firstWords), kWide<uint8_t>, data);
    }

    HWY_INLINE void writeQuarters(const JoinedRegions& regions, Wide<uint32_t> sampleBits, Wide<uint32_t> gap,
                                  Wide<uint8_t> head, uint8_t* data) const {
        const auto first = as<uint8_t>(regions.halves[0]), second = as<uint8_t>(regions.halves[1]);
        const Wide<uint8_t> counts = as<uint8_t>(sampleBits), gaps = as<uint8_t>(gap);
        const Wide<uint8_t> firstCounts = as<uint8_t>(regions.byteCounts[0]);
        for (size_t done = 0; done < kRegions * size_; done += kWideBytes) {
            const unsigned vector = done / kWideBytes;
            const Wide<uint8_t> quarter = load(bytes_.quarter, vector), index = load(bytes_.index, vector);
            // Wraps around for bytes in the gap: index 0 with a gap of 2 gives 254. So the one
            // comparison with `counts` below clears bytes on either side of the region.
            const Wide<uint8_t> inRegion = index - permute(gaps, quarter);
            const Wide<uint8_t> firstCount = permute(firstCounts, quarter);
            // Adding a vector's length selects the second source of `permute`. If the first half
            // holds 10 bytes of quarter 2, byte 12 of the region comes from 2 + 64 + 32 = 98,
            // which is byte 34 of `second`.
            const Wide<uint8_t> inSecond = inRegion - firstCount + splat<uint8_t>(kWideBytes);
            const Wide<uint8_t> source = hn::IfThenElse(firstCount > inRegion, inRegion, inSecond) + quarter;
            const Wide<uint8_t> region =
                hn::IfThenElseZero(permute(counts, quarter) > inRegion, permute(first, second, source));
            const Wide<uint8_t> front =
                hn::IfThenElseZero(splat<uint8_t>(sizeof(uint64_t)) > index, permute(head, quarter + index));
            // Head and samples may meet within a byte, hence the OR. For quarters of 20 bytes the
            // second round has 16 bytes left to store.
            storeFirst(region | front, kRegions * size_ - done, data + done);
        }
    }

    // Has to stay declared before `bytes_`, whose initialiser reads it.
    size_t size_;  ///< Of a quarter, in bytes
    unsigned fallbackBits_;
    WideQuantiser<kClass> quantiser_;
    const QuarterBytes& bytes_;
};

}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
