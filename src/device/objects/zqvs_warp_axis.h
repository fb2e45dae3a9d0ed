// One axis of a rasterization-rate map: from the application's rate samples to physical tiles, from those to the
// tables, and the conversions that read the tables.
#pragma once

#include "hardware/raster/zqvs_warp_tables.h"

#include <optional>
#include <span>
#include <vector>

namespace ZQV {

enum class WarpSampleMode {
    Interpolated,  ///< The samples are spread evenly over the axis.
    PerPixel,      ///< One sample for each screen pixel.
    PerTile,       ///< One sample for each physical tile.
};

/// Lower rates are raised to this.
inline constexpr float kMinimumWarpRate = 0.01f;

class WarpAxis {
public:
    /// If several layers share the axis, the highest of their rates applies. Returns nothing if the axis needs more
    /// tiles than the tables hold, or if the samples leave a tile no pixels, or too few for the tables to describe.
    static std::optional<WarpAxis> make(std::span<const std::span<const float>> layers, uint32_t screenSize,
                                        WarpSampleMode mode);

    uint32_t tileCount() const { return narrow<uint32_t>(factors_.size()); }
    uint32_t physicalSize() const { return physicalSize_; }
    /// The least number of physical pixels for a screen pixel, and at most 1.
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
