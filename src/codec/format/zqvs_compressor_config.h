// What the texture codec is chosen by.
#pragma once

#include "hardware/texture/zqvs_hardware_texture_layout.h"
#include "hardware/texture/zqvs_texture_format.h"

namespace ZQV::VantorCompressionGen2 {

inline constexpr size_t kPixelClassCount = toUnderlying(CodecClass::None);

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

}  // namespace ZQV::VantorCompressionGen2
