// One macroblock of a configuration: where its subblocks lie, and how the general coder takes each of them.
#pragma once

#include "codec/zqvs_subblock_coder.h"

namespace ZQV::VantorCompressionGen2 {

/// Looked up once for a walk over a macroblock's subblocks.
class Macroblock {
public:
    Macroblock(const CompressorConfig& config, eZQVTextureFormatComponentType componentType);

    const CompressorConfig& config;
    const PixelFormatInfo& info;
    SubblockFormat format;
    std::span<const Position> positions;  ///< Of each subblock, counted in subblocks, in the order of the headers
    Extent subblock;                      ///< In pixels

    size_t pixelBytes;

    /// Where the subblocks' pixels start in the caller's rows.
    struct Grid {
        size_t offsetOf(Position position) const { return position.y * rowBytes + position.x * columnBytes; }

        size_t rowBytes;
        size_t columnBytes;
    };
    Grid grid(size_t stride) const { return {subblock.height * stride, subblock.width * pixelBytes}; }

    /// `rows` and `valid` are those of the macroblock.
    StoredSubblock compressSubblock(size_t index, const uint8_t* rows, size_t stride, Extent valid,
                                    uint8_t* data) const;
    size_t decompressSubblock(size_t index, uint8_t header, std::span<const uint8_t> data, uint8_t* rows,
                              size_t stride) const;
    /// All subblocks from `index` on, whose first byte is that at `used`. Returns the bytes of the slot in use.
    size_t decompressFrom(size_t index, size_t used, std::span<const uint8_t> headers, std::span<const uint8_t> slot,
                          uint8_t* rows, size_t stride) const;

private:
    SubblockShape shape_;
    const SubblockCoder& coder_;
};

}  // namespace ZQV::VantorCompressionGen2
