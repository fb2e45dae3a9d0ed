// The interchange order. A plane consists of rows of square tiles. A tile consists of rows of subblocks. Each subblock
// has 8 x 4 elements in Morton order.
#pragma once

#include "hardware/texture/zqvs_hardware_texture_layout.h"
#include "hardware/texture/zqvs_morton.h"

#include <array>

namespace ZQV::InterchangeTiledMemory {

constexpr TileShape kSubblock{3, 2};

/// Most planes with one channel have tiles of 32 x 32 elements, and all others have tiles of 16 x 16.
constexpr uint32_t kLargeTileExtent = 32;
constexpr uint32_t kSmallTileExtent = 16;

struct MacroblockInfo {
    uint8_t width = 0;
    uint8_t height = 0;
    uint8_t bitsPerElement = 0;
};

struct PlaneInfo {
    MacroblockInfo macroblock;
    /// Indexed by ZQVTextureFootprint. 0 if the format cannot be compressed to that footprint.
    std::array<uint64_t, 4> subblockBytes{};
    std::array<uint64_t, 4> macroblockBytes{};
};

/// `bytesPerElement` is only used for formats of InterchangeFamily::BySize.
PlaneInfo getPlaneInfo(uint32_t plane, NYQPixelFormat format, uint64_t bytesPerElement);

}  // namespace ZQV::InterchangeTiledMemory
