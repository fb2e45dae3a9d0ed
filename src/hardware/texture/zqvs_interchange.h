// The geometry of the interchange order: a plane is rows of square tiles, a tile is rows of 8 x 4 subblocks, and a
// subblock is 32 elements in Morton order.
#pragma once

#include "hardware/texture/zqvs_hardware_texture_layout.h"
#include "hardware/texture/zqvs_morton.h"

#include <array>

namespace ZQV::InterchangeTiledMemory {

constexpr TileShape kSubblock{3, 2};

/// The tile of most one-channel planes; every other tile is 16 x 16.
constexpr uint32_t kLargeTileExtent = 32;
constexpr uint32_t kSmallTileExtent = 16;

struct MacroblockInfo {
    uint8_t width = 0;
    uint8_t height = 0;
    uint8_t bitsPerElement = 0;
};

struct PlaneInfo {
    MacroblockInfo macroblock;
    /// Both by footprint; 0 where the format has no such footprint.
    std::array<uint64_t, 4> subblockBytes{};
    std::array<uint64_t, 4> macroblockBytes{};
};

/// `bytesPerElement` is used only for the formats that have no geometry of their own.
PlaneInfo getPlaneInfo(uint32_t plane, NYQPixelFormat format, uint64_t bytesPerElement);

}  // namespace ZQV::InterchangeTiledMemory
