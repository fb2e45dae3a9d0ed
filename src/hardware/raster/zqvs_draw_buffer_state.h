// Where render targets lie in tile memory. The shader compiler and program cache keys rely on these bit fields.
#pragma once

#include "hardware/texture/zqvs_texture_format.h"
#include "support/zqvs_bits.h"

#include <array>
#include <bit>
#include <cstdint>
#include <functional>

namespace ZQV {

inline constexpr unsigned kMaxDrawBuffers = 8;

struct ZQKDrawBuffer {
    static constexpr uint32_t kUnknownOffset = 0xFF;

    uint32_t pbeSourceFormat : 5 = 0;  ///< A DrawBufferFormat.
    uint32_t numWrittenComponents : 3 = 0;
    uint32_t gammaCorrection : 1 = 0;
    uint32_t preEmitSwizzle : 3 = 0;         ///< The order in which the channels are stored.
    uint32_t outputPartitionOffset : 8 = 0;  ///< The target's byte offset in a pixel's tile memory.
    uint32_t knownOnLIB : 1 = 0;             ///< Set if the target is never spilled from tile memory.
    uint32_t slabIndex : 4 = 0;
    uint32_t packed : 1 = 0;
    uint32_t unused : 6 = 0;

    DrawBufferFormat format() const { return DrawBufferFormat{pbeSourceFormat}; }
    void setFormat(DrawBufferFormat format) { pbeSourceFormat = toUnderlying(format); }

    uint32_t word() const { return std::bit_cast<uint32_t>(*this); }
    bool operator==(const ZQKDrawBuffer& other) const { return word() == other.word(); }
};

/// Properties that all render targets share.
struct _ZQKDrawBufferStateInternal {
    static constexpr uint32_t kUnknownPartitionSize = 0x1FF;

    uint32_t enabledBits : 8 = 0;
    uint32_t sampleCountPOT : 2 = 0;       ///< log2 of the raster sample count.
    uint32_t colorSampleCountPOT : 2 = 0;  ///< log2 of the stored sample count.
    uint32_t outputPartitionSize : 9 = 0;  ///< The bytes of tile memory that a pixel takes.
    uint32_t LIBSpilling : 1 = 0;
    uint32_t LIBSpillingKnown : 1 = 0;
    uint32_t forceSoftwareEmulatedRaytracing : 1 = 0;
    uint32_t maxSlabIndex : 4 = 0;
    uint32_t useSlabs : 1 = 0;
    uint32_t unused : 3 = 0;

    static _ZQKDrawBufferStateInternal fromWord(uint32_t word) {
        return std::bit_cast<_ZQKDrawBufferStateInternal>(word);
    }
    uint32_t word() const { return std::bit_cast<uint32_t>(*this); }
    bool operator==(const _ZQKDrawBufferStateInternal& other) const { return word() == other.word(); }

    bool isMultisampled() const { return sampleCountPOT != 0 || colorSampleCountPOT != 0; }
};

struct _ZQKDrawBufferState {
    std::array<ZQKDrawBuffer, kMaxDrawBuffers> encoded{};
    _ZQKDrawBufferStateInternal state;
    uint32_t _unused = 0;

    bool isRtEnabled(uint8_t rt) const { return (state.enabledBits >> rt & 1) != 0; }
    bool isRtFormatUnknown(uint8_t rt) const { return encoded[rt].format() == DrawBufferFormat::Unknown; }
    bool isRtPartitionOffsetUnknown(uint8_t rt) const {
        return encoded[rt].outputPartitionOffset == ZQKDrawBuffer::kUnknownOffset;
    }

    /// Whether a query such as &isRtFormatUnknown holds for any of the eight targets, enabled or not.
    template <typename Query>
    bool anyFunction(Query query) const {
        for (uint8_t rt = 0; rt < kMaxDrawBuffers; ++rt) {
            if (std::invoke(query, *this, rt)) {
                return true;
            }
        }
        return false;
    }

    bool operator==(const _ZQKDrawBufferState& other) const { return encoded == other.encoded && state == other.state; }

    /// A copy in which disabled render targets have default values, as they do not affect a program.
    _ZQKDrawBufferState enabledTargetsOnly() const {
        _ZQKDrawBufferState copy{.state = state};
        for (uint8_t rt = 0; rt < kMaxDrawBuffers; ++rt) {
            if (isRtEnabled(rt)) {
                copy.encoded[rt] = encoded[rt];
            }
        }
        return copy;
    }
};

static_assert(sizeof(ZQKDrawBuffer) == 4 && sizeof(_ZQKDrawBufferStateInternal) == 4);
static_assert(sizeof(_ZQKDrawBufferState) == 40);

}  // namespace ZQV
