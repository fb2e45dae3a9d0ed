// The lossy form of classes with sixteen-bit lanes. A quarter is long enough for a vector of its own there, in which
// each slot has a word.
#pragma once

#include "codec/wide/zqvs_wide_long_samples.h"
#include "codec/wide/zqvs_wide_quarters.h"

HWY_BEFORE_NAMESPACE();
namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE {

/// How eight slots of some bits each, a word for each, become as many bytes as a slot has bits.
struct SlotJoin {
    static constexpr unsigned kMostBits = 48;
    /// The slots that can share a byte.
    static constexpr unsigned kOverlaps = 3;

    constexpr SlotJoin() = default;
    constexpr explicit SlotJoin(unsigned bits) {
        constexpr uint8_t kZeroByte = kWideBytes - 1;  // no slot is so long, wherever it starts
        for (unsigned slot = 0; slot < kRegionSamples; ++slot) {
            shifts[slot] = slot * bits % 8;
        }
        for (unsigned i = 0; i < kOverlaps; ++i) {
            for (uint8_t& source : sources[i]) {
                source = kZeroByte;
            }
            for (unsigned byte = 0; byte < bits; ++byte) {
                const unsigned slot = 8 * byte / bits + i;
                if (slot * bits < 8 * (byte + 1) && slot < kRegionSamples) {
                    sources[i][kWideBytes + byte] = slot * sizeof(uint64_t) + byte - slot * bits / 8;
                }
            }
        }
    }

    static const SlotJoin& ofBits(unsigned bits) {
        static constexpr auto kByBits = []<size_t... kBits>(std::index_sequence<kBits...>) {
            return std::array{SlotJoin(kBits + 1)...};
        }(std::make_index_sequence<kMostBits>());
        return kByBits[bits - 1];
    }

    /// The bytes, `gap` of them zeros.
    template <unsigned kUsedOverlaps>
    HWY_INLINE Wide<uint8_t> join(Wide<uint64_t> slots, int gap) const {
        const auto shifted = as<uint8_t>(slots << load(shifts));
        Wide<uint8_t> joined = hn::Zero(kWide<uint8_t>);
        ZQV_UNROLL
        for (unsigned i = 0; i < kUsedOverlaps; ++i) {
            joined |= permute(shifted, hn::LoadU(kWide<uint8_t>, &sources[i][kWideBytes - gap]));
        }
        return joined;
    }

    Table<uint64_t> shifts{};
    /// By byte, behind as many as the gap may have and before those that it may lack.
    std::array<uint8_t, 2 * kWideBytes + sizeof(uint64_t)> sources[kOverlaps]{};
};

template <CodecClass kClass>
    requires(sizeof(LaneOf<kClass>) == 2)
class WideQuarters<kClass> {
public:
    WideQuarters(const LossyFormat& format, eZQVTextureFormatComponentType type)
        : size_(format.quarterBytes), quantiser_(format, type) {
        fallbackBits_ = 0;
        for (unsigned c = 0; c < kInfo.componentCount; ++c) {
            fallbackBits_ += kInfo.compBits[c] - format.lossyFallBackInfo[c];
        }
    }

    HWY_INLINE QuarterRanges<uint16_t> measure(const WideSubblock<uint16_t>& samples) const {
        return quantiser_.measure(moveDown(samples));
    }
    /// Writes the whole footprint. Returns a bit for each quarter that took the fallback.
    HWY_INLINE uint8_t compress(const WideSubblock<uint16_t>& samples, const QuarterRanges<uint16_t>& ranges,
                                uint8_t* data) const {
        const QuarterFields<uint16_t> quarters = quantiser_.encode(moveDown(samples), ranges);
        WideArray<uint64_t, kRegions> slots;
        ZQV_UNROLL
        for (unsigned i = 0; i < kRegions; ++i) {
            slots[i] = joinComponents(quarters.samples[i], quarters.sampleWidths);
        }
        const auto slotsOf = transposeQuarters(slots.vectors);
        const auto words = headsOf<kClass>(quarters);
        const auto heads = hn::IfThenElse(lanes<uint64_t>(0x55), words[0], words[1]);
        alignas(kWideBytes) uint8_t headOf[kRegions][kWideQuarterBytes];
        hn::Store(hn::IfThenZeroElse(forLanes<uint8_t>(quarters.isFallback), as<uint8_t>(heads)), kWide<uint8_t>,
                  headOf[0]);
        const uint8_t fallbacks = _pext_u32(quarters.isFallback.raw, 0x1111);
        const Places places(*this, quarters.layout, fallbacks);
        ZQV_UNROLL
        for (unsigned i = 0; i < kRegions; ++i) {
            const Wide<uint8_t> head{
                _mm512_zextsi128_si512(_mm_load_si128(reinterpret_cast<const __m128i*>(headOf[i])))};
            constexpr unsigned kOverlaps = kInfo.componentCount == 1 ? 3 : 2;  // others have slots of a byte or more
            const Wide<uint8_t> joined =
                SlotJoin::ofBits(places.bits[i]).template join<kOverlaps>(slotsOf[i], places.gaps[i]);
            storeFirst(head | joined, size_, data + i * size_);
        }
        return fallbacks;
    }

private:
    static constexpr const PixelFormatInfo& kInfo = kInfoOf<kClass>;

    /// The slots of each quarter: how many bits one has, which also is the bytes of all, and how far into the quarter
    /// they start.
    struct Places {
        HWY_INLINE Places(const WideQuarters& quarters, const WideLayouts<uint16_t>& layout, unsigned fallbacks) {
            alignas(kWideBytes) uint32_t slotBits[kRegions][kRegions];
            hn::Store(layout.slotBits, kWide<uint32_t>, slotBits[0]);
            for (unsigned i = 0; i < kRegions; ++i) {
                const bool isFallback = fallbacks >> i & 1;
                bits[i] = isFallback ? quarters.fallbackBits_ : slotBits[i][0];
                gaps[i] = isFallback ? 0 : static_cast<int>(quarters.size_ - bits[i]);
            }
        }

        unsigned bits[kRegions];
        int gaps[kRegions];  ///< An empty slot may start before the quarter
    };

    static HWY_INLINE WideSubblock<uint16_t> moveDown(WideSubblock<uint16_t> samples) {
        if constexpr (!kFillsLanes<kClass>) {
            ZQV_UNROLL
            for (Wide<uint16_t>& vector : samples.vectors) {
                vector = vector >> load(kUnusedBits<kClass>);
            }
        }
        return samples;
    }

    unsigned size_;  ///< Of a quarter, in bytes
    unsigned fallbackBits_;
    WideQuantiser<kClass> quantiser_;
};

}  // namespace ZQV::VantorCompressionGen2::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();
