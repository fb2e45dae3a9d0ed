// Divides an axis of a rasterization-rate map into tiles, and writes the tables by which coordinates are converted.
#pragma once

#include "hardware/raster/zqvs_warp_tables.h"

#include <optional>
#include <span>
#include <vector>

namespace ZQV {

enum class WarpSampleMode {
    Interpolated,  ///< The rasterization rates are spread evenly over the axis, and interpolated.
    PerPixel,      ///< One rasterization rate for each screen pixel.
    PerTile,       ///< One rasterization rate for each tile of 32 physical pixels.
};

/// Lower rates are raised to this.
inline constexpr float kMinimumWarpRate = 0.01f;

class WarpAxis {
public:
    /// If several layers share the axis, the highest of their rates applies. Returns nothing if the axis needs more
    /// than kMaxWarpTiles tiles, or if a tile covers fewer screen pixels than the hardware's tables can describe.
    static std::optional<WarpAxis> make(std::span<const std::span<const float>> layers, uint32_t screenSize,
                                        WarpSampleMode mode);

    uint32_t tileCount() const { return narrow<uint32_t>(factors_.size()); }
    uint32_t physicalSize() const { return physicalSize_; }
    /// The lowest ratio of physical to screen pixels on the axis, but never more than 1.
    double smallestScale() const;

    void buildGPULUTs(WarpGpuTables& tables, uint32_t axis) const;
    void buildParameterTables(WarpInverseTable& inverse, WarpForwardTable& forward) const;

private:
    void cutAtSamples(std::span<const std::span<const float>> layers, uint32_t screenSize);
    void groupPixels(std::span<const float> rates, WarpSampleMode mode);
    void locateTiles();
    int64_t offsetCode(uint32_t tile) const;
    bool hasRoomForOffset(uint32_t tile) const;
    GpuFunctionLutEntry function(uint32_t tile) const;

    std::vector<double> factors_;  ///< Screen pixels per physical pixel, by physical tile.
    std::vector<double> starts_;   ///< Where each physical tile begins on the screen, in pixels.
    uint32_t physicalSize_ = 0;
    uint32_t screenTiles_ = 0;
};

float warpToPhysical(const WarpForwardTable& table, uint32_t screenTiles, float screen);
float warpToScreen(const WarpInverseTable& table, uint32_t physicalTiles, float physical);

}  // namespace ZQV
