// The lossy form of each pixel class at each footprint. A lossy subblock is its four regions, called quarters, each in
// a fixed number of bytes and in one of two modes: DQuad, or the fallback that only drops low bits.
#pragma once

#include "codec/format/zqvs_pixel_format_info.h"

namespace ZQV::VantorCompressionGen2 {

inline constexpr size_t kMaxQuarterBytes = 64;

/// Sharing bits is slow enough to look its result up, except for components of 32 bits. Long components have so many
/// layouts that only those of a row are found at a time. The others' are a single row.
struct LayoutTable {
    constexpr uint32_t layouts(unsigned components) const {
        uint32_t count = 1;
        for (unsigned c = 0; c < components; ++c) {
            count *= modes;
        }
        return count;
    }

    uint8_t modes = 0;    ///< At least as many as a component has
    uint8_t rowBits = 0;  ///< The bits of a layout's number that count within its row
    uint16_t firstRow = 0;
    uint32_t firstLayout = 0;
};
inline constexpr size_t kLayoutRows = 3 * 11 + 3 * 256;
inline constexpr size_t kTabledLayouts =
    3 * (2 * 10 + 2 * 10 * 10 + 3 * 10 * 10 * 10 * 10) + 3 * (2 * 16 + 2 * 16 * 16 + 16 * 16 * 16 * 16);

/// The family of DQuad modes that serves a component, by its width.
enum class DQuadFmtId : uint8_t { Bits8, Bits10, Bits12, Bits16, Bits32, Bits2 };

struct LossyFormat {
    /// Null where the class has no such form, and so at the lossless footprint.
    static const LossyFormat* find(CodecClass pixelClass, ZQVTextureFootprint footprint);

    size_t subblockBytes() const { return kRegions * quarterBytes; }

    size_t quarterBytes = 0;
    std::optional<LayoutTable> layoutTable{};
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
