// The tables of a rasterization-rate map: the hardware's, and the parameter block with which shaders and the CPU
// convert coordinates. An axis is divided into physical tiles of 32 pixels, each with its own linear map.
#pragma once

#include "support/zqvs_bits.h"

#include <array>

namespace ZQV {

inline constexpr uint32_t kWarpTileSize = 32;
inline constexpr uint32_t kMaxWarpTiles = 512;
inline constexpr uint32_t kMaxWarpLayers = 2;

/// The map of one physical tile: physical = screen * scale + offset.
struct GpuFunctionLutEntry {
    static constexpr double kScaleUnit = 1 << 24;
    static constexpr float kOffsetUnit = 256;
    static constexpr BitField<0, 24> kOffset{};

    uint32_t scaleCode;  ///< The scale in units of 1 / kScaleUnit, minus one.
    uint32_t offset;     ///< Signed, in units of 1 / kOffsetUnit.
};

/// Where physical tiles begin in one screen tile: the index of the last boundary at or before the screen tile's start,
/// and the distances from that start to the next two, in half pixels. 0 means that there is none in the screen tile.
struct GpuTileLutEntry {
    static constexpr BitField<0, 10> kIndex{};
    static constexpr BitField<16, 6> kNextDistance{};
    static constexpr BitField<24, 6> kSecondDistance{};

    uint32_t word;
};

/// The hardware's tables. Each member has a table for the horizontal axis of each layer, and one for the vertical axis,
/// which all layers share.
struct WarpGpuTables {
    static constexpr uint32_t kAlignment = 256;
    static constexpr uint32_t kVerticalAxis = kMaxWarpLayers;
    template <class Entry>
    using PerAxis = std::array<std::array<Entry, kMaxWarpTiles>, kMaxWarpLayers + 1>;

    PerAxis<GpuFunctionLutEntry> functions;
    PerAxis<GpuTileLutEntry> positions;  ///< Midpoints of physical tiles count as boundaries, too.
    PerAxis<GpuTileLutEntry> tiles;      ///< Only the starts of physical tiles count as boundaries.
};
static_assert(sizeof(WarpGpuTables) == 24576);
static_assert(offsetof(WarpGpuTables, positions) == 12288 && offsetof(WarpGpuTables, tiles) == 18432);

/// The map of one physical tile: screen = scale * (physical - offset).
struct WarpInverseEntry {
    float scale;
    float offset;
};

/// The map of one screen tile. From `kSplit` half pixels into the tile on, the next entry applies.
struct WarpForwardEntry {
    static constexpr BitField<0, 8> kSplit{};
    static constexpr BitField<8, 24> kOffset{};
    static constexpr uint32_t kNoSplit = 255;

    float scale;
    uint32_t word;
};

using WarpInverseTable = std::array<WarpInverseEntry, kMaxWarpTiles + 1>;
using WarpForwardTable = std::array<WarpForwardEntry, kMaxWarpTiles + 1>;

struct WarpParameterBlock {
    std::array<WarpInverseTable, kMaxWarpLayers> inverseHorizontal;
    std::array<WarpForwardTable, kMaxWarpLayers> forwardHorizontal;
    WarpInverseTable inverseVertical;
    WarpForwardTable forwardVertical;
};
static_assert(sizeof(WarpParameterBlock) == 24624 && alignof(WarpParameterBlock) == 4);
static_assert(offsetof(WarpParameterBlock, forwardHorizontal) == 8208);
static_assert(offsetof(WarpParameterBlock, inverseVertical) == 16416);

}  // namespace ZQV
