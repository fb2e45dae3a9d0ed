// The tables with which the hardware, shaders and the CPU apply a rasterization-rate map. Each axis is divided into
// tiles of 32 physical pixels. Within a tile, physical coordinates are a linear function of screen coordinates.
#pragma once

#include "support/zqvs_bits.h"

#include <array>

namespace ZQV {

inline constexpr uint32_t kWarpTileSize = 32;
inline constexpr uint32_t kMaxWarpTiles = 512;
inline constexpr uint32_t kMaxWarpLayers = 2;

/// Converts screen coordinates within one physical tile: physical = screen * scale + offset.
struct GpuFunctionLutEntry {
    static constexpr double kScaleUnit = 1 << 24;
    static constexpr float kOffsetUnit = 256;
    static constexpr BitField<0, 24> kOffset{};

    uint32_t scaleCode;  ///< The scale in units of 1 / kScaleUnit, minus one.
    uint32_t offset;     ///< Signed, in units of 1 / kOffsetUnit.
};

/// Where physical tiles begin in one screen tile (32 screen pixels). In WarpGpuTables::positions, each physical tile
/// counts as two tiles of half its size.
struct GpuTileLutEntry {
    static constexpr BitField<0, 10> kIndex{};  ///< The physical tile at the screen tile's start.
    /// Where the next two physical tiles begin, in half pixels from the screen tile's start. 0 for a physical tile that
    /// begins beyond the screen tile's end.
    static constexpr BitField<16, 6> kNextDistance{};
    static constexpr BitField<24, 6> kSecondDistance{};

    uint32_t word;
};

/// A rasterization-rate map for the hardware. Layers have horizontal tables of their own, but share the vertical ones.
struct WarpGpuTables {
    static constexpr uint32_t kAlignment = 256;
    static constexpr uint32_t kVerticalAxis = kMaxWarpLayers;
    template <class Entry>
    using PerAxis = std::array<std::array<Entry, kMaxWarpTiles>, kMaxWarpLayers + 1>;

    PerAxis<GpuFunctionLutEntry> functions;
    PerAxis<GpuTileLutEntry> positions;  ///< Locates the starts and the midpoints of physical tiles.
    PerAxis<GpuTileLutEntry> tiles;      ///< Locates the starts of physical tiles.
};
static_assert(sizeof(WarpGpuTables) == 24576);
static_assert(offsetof(WarpGpuTables, positions) == 12288 && offsetof(WarpGpuTables, tiles) == 18432);

/// Converts physical coordinates within one physical tile: screen = scale * (physical - offset).
struct WarpInverseEntry {
    float scale;
    float offset;
};

/// Converts screen to physical coordinates in one screen tile (32 pixels). The scale can change within the tile: from
/// half pixel `kSplit` on, the next screen tile's entry applies.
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
