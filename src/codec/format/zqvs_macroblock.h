// The subblocks of a macroblock, and their order.
#pragma once

#include "codec/format/zqvs_subblock_header.h"

namespace ZQV::VantorCompressionGen2 {

enum class SubblockOrder : uint8_t {
    ZOrder,  ///< 8 subblocks in two groups of 2 by 2.
    Raster,  ///< 8 subblocks, row by row.
    Tile,    ///< 32 subblocks of a 32 x 32 macroblock, row by row.
};

struct CompressorConfig {
    CodecClass pixelClass = CodecClass::RGBA8;
    unsigned samples = 1;
    bool storeUncompressed = false;  ///< Stores every subblock raw. Does not affect decoding.
    SubblockOrder order = SubblockOrder::ZOrder;
    ZQVTextureFootprint footprint = ZQVTextureFootprint::Lossless;
    eZQVTextureFormatComponentType componentType = eZQVTextureFormatComponentType::Unorm;  ///< Only used if lossy.

    bool operator==(const CompressorConfig&) const = default;
};

/// The maximum size of a macroblock, both compressed and uncompressed.
inline constexpr size_t kMaxMacroblockBytes = 4096;

struct Macroblock {
    explicit Macroblock(const CompressorConfig& config);

    /// The distances between a macroblock's subblocks in the uncompressed picture.
    struct Grid {
        size_t offsetOf(Position position) const { return position.y * rowBytes + position.x * columnBytes; }

        size_t rowBytes;
        size_t columnBytes;
    };
    Grid grid(size_t stride) const { return {subblock.height * stride, subblock.width * pixelBytes}; }

    /// How much of a subblock is in the picture, if the picture has only the macroblock's top left `valid` pixels.
    [[gnu::always_inline]] Extent validPartOf(Position position, Extent valid) const {
        const unsigned x = position.x * subblock.width, y = position.y * subblock.height;
        if (x >= valid.width || y >= valid.height) {
            return {};
        }
        return {std::min(valid.width - x, subblock.width), std::min(valid.height - y, subblock.height)};
    }

    SubblockFormat format;
    unsigned samples;
    std::span<const Position> positions;  ///< Of the subblocks, in units of subblocks, in the order of their headers.
    Extent subblock;                      ///< The size of a subblock in pixels.
    Extent extent;                        ///< The size of the macroblock in pixels.
    size_t pixelBytes;
    SubblockShape shape;
};

}  // namespace ZQV::VantorCompressionGen2
