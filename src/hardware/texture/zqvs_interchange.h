// The interchange order: a plane consists of rows of square tiles, a tile of rows of 8 x 4 subblocks, and a subblock of
// 32 elements in Morton order.
#pragma once

#include "hardware/texture/zqvs_hardware_texture_layout.h"
#include "hardware/texture/zqvs_morton.h"

#include <array>

namespace ZQV::InterchangeTiledMemory {

constexpr TileShape kSubblock{3, 2};

/// The tile size of most one-channel planes. All other tiles are 16 x 16.
constexpr uint32_t kLargeTileExtent = 32;
constexpr uint32_t kSmallTileExtent = 16;

struct MacroblockInfo {
    uint8_t width = 0;
    uint8_t height = 0;
    uint8_t bitsPerElement = 0;
};

struct PlaneInfo {
    MacroblockInfo macroblock;
    /// The sizes of a subblock and of a macroblock, by ZQVTextureFootprint. 0 if the format lacks the footprint.
    std::array<uint64_t, 4> subblockBytes{};
    std::array<uint64_t, 4> macroblockBytes{};
};

/// `bytesPerElement` is only used for formats without a special layout.
PlaneInfo getPlaneInfo(uint32_t plane, NYQPixelFormat format, uint64_t bytesPerElement);

}  // namespace ZQV::InterchangeTiledMemory
