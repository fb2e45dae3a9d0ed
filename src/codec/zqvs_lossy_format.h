// The lossy form of each pixel class at each footprint. A lossy subblock is its four regions, called quarters, each in
// a fixed number of bytes and in one of two modes: DQuad, or the fallback that only drops low bits.
#pragma once

#include "codec/zqvs_pixel_format_info.h"

namespace ZQV::VantorCompressionGen2 {

inline constexpr size_t kMaxQuarterBytes = 64;

/// Sharing bits is slow enough to look its result up, which needs few enough modes: this many a component.
inline constexpr size_t kMaxTabledModes = 10;
inline constexpr size_t kLayoutTableCount = 21;
inline constexpr size_t kTabledLayouts = 3 * (2 * 10 + 2 * 100 + 3 * 10'000);

struct LayoutTable {
    uint8_t index;
    uint32_t firstLayout;
};

/// The family of DQuad modes that serves a component, by its width.
enum class DQuadFmtId : uint8_t { Bits8, Bits10, Bits12, Bits16, Bits32, Bits2 };

struct LossyFormat {
    /// Null where the class has no such form, and so at the lossless footprint.
    static const LossyFormat* find(CodecClass pixelClass, ZQVTextureFootprint footprint);

    size_t subblockBytes() const { return kRegions * quarterBytes; }

    size_t quarterBytes = 0;
    std::optional<LayoutTable> layoutTable;
    uint8_t componentCount = 0;
    PerComponent<uint8_t> compBits{};
    PerComponent<DQuadFmtId> family{};
    PerComponent<uint8_t> extraBits{};  ///< What the footprint adds to the base and the codes of every DQuad mode

    /// Zero for a component that the class lacks.
    PerComponent<uint8_t> lossyFallBackInfo{};  ///< The low bits that the fallback drops
    PerComponent<uint8_t> modeCodeBias{};
    PerComponent<uint32_t> maximum{};
    PerComponent<uint32_t> modeCodeMask{};
};

}  // namespace ZQV::VantorCompressionGen2
