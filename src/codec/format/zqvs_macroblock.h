// One macroblock of a configuration: its subblocks and their order.
#pragma once

#include "codec/format/zqvs_subblock_header.h"

namespace ZQV::VantorCompressionGen2 {

enum class SubblockOrder : uint8_t {
    ZOrder,  ///< 8 subblocks in two groups of 2 by 2
    Raster,  ///< 8 subblocks, row by row
    Tile,    ///< 32 subblocks of a macroblock of 32 by 32 pixels, row by row
};

struct CompressorConfig {
    CodecClass pixelClass = CodecClass::RGBA8;
    unsigned samples = 1;
    bool storeUncompressed = false;  ///< Write every subblock raw; decoding is the same either way
    SubblockOrder order = SubblockOrder::ZOrder;
    ZQVTextureFootprint footprint = ZQVTextureFootprint::Lossless;
    eZQVTextureFormatComponentType componentType = eZQVTextureFormatComponentType::Unorm;  ///< For lossy footprints

    bool operator==(const CompressorConfig&) const = default;
};

/// Bounds both the slot and the pixels of any macroblock.
inline constexpr size_t kMaxMacroblockBytes = 4096;

struct Macroblock {
    explicit Macroblock(const CompressorConfig& config);

    /// Where the subblocks' pixels start in the caller's rows.
    struct Grid {
        size_t offsetOf(Position position) const { return position.y * rowBytes + position.x * columnBytes; }

        size_t rowBytes;
        size_t columnBytes;
    };
    Grid grid(size_t stride) const { return {subblock.height * stride, subblock.width * pixelBytes}; }

    /// How much of a subblock lies in the valid part of the macroblock: nothing at all if it starts outside.
    [[gnu::always_inline]] Extent validPartOf(Position position, Extent valid) const {
        const unsigned x = position.x * subblock.width, y = position.y * subblock.height;
        if (x >= valid.width || y >= valid.height) {
            return {};
        }
        return {std::min(valid.width - x, subblock.width), std::min(valid.height - y, subblock.height)};
    }

    SubblockFormat format;
    unsigned samples;
    std::span<const Position> positions;  ///< Of each subblock, counted in subblocks, in the order of the headers
    Extent subblock;                      ///< In pixels
    Extent extent;                        ///< Of the whole macroblock
    size_t pixelBytes;
    SubblockShape shape;
};

}  // namespace ZQV::VantorCompressionGen2
