// Rasterization-rate maps. Each has a horizontal axis for each layer, and a vertical one that the layers share.
#pragma once

#include "hardware/raster/zqvs_warp_tables.h"
#include "memory/zqvs_heap.h"

#include <nyxel/rasterization_rate_map.h>

namespace ZQV {

class Device;

class WarpFunction {
public:
    struct Axis {
        uint32_t screenSize = 0;
        uint32_t screenTiles = 0;
        uint32_t physicalSize = 0;
        uint32_t physicalTiles = 0;
    };

    /// The descriptor must be valid, and its screen at most kMaxWarpTiles tiles wide and high. Call initFactors() next.
    WarpFunction(Heap& apertureHeap, const NYQRasterizationRateMapDescriptor& descriptor);

    /// Computes the map's tables. If WarpAxis::make() fails for an axis, changes nothing and returns false.
    bool initFactors(const NYQRasterizationRateMapDescriptor& descriptor);

    bool isMutable() const { return isMutable_; }
    uint32_t layerCount() const { return layerCount_; }
    const Axis& horizontal(uint64_t layer) const { return horizontal_[clampLayer(layer)]; }
    const Axis& vertical() const { return vertical_; }
    /// The most screen pixels that one physical pixel covers along an axis, in units of half a pixel.
    uint8_t minificationLimit() const { return minificationLimit_; }
    const WarpParameterBlock& parameters() const { return parameters_; }

    NYQCoordinate2D toPhysical(NYQCoordinate2D screen, uint64_t layer) const;
    NYQCoordinate2D toScreen(NYQCoordinate2D physical, uint64_t layer) const;

    /// The memory of the GPU's tables. A render pass that uses the map must make it resident.
    TravikNyxelResource* resource() const { return allocation_.resource(); }
    const WarpGpuTables& gpuTables() const { return *gpuTables_; }
    GpuAddress gpuTablesAddress() const;
    /// The address of the GPU's copy of parameters(), which only a mutable map has.
    GpuAddress gpuParametersAddress() const;

private:
    uint32_t clampLayer(uint64_t layer) const { return narrow<uint32_t>(std::min<uint64_t>(layer, layerCount_ - 1)); }
    void recordScreen(const NYQRasterizationRateMapDescriptor& descriptor);

    const bool isMutable_;
    uint32_t layerCount_ = 0;
    std::array<Axis, kMaxWarpLayers> horizontal_{};
    Axis vertical_;
    uint8_t minificationLimit_ = 0;
    WarpParameterBlock parameters_{};
    HeapAllocation allocation_;
    WarpGpuTables* gpuTables_;
};

class ZQVQ7TFamilyRasterizationRateMap final : public NYQRasterizationRateMap {
public:
    /// Null if the descriptor is invalid, or if an immutable map's rates cannot be expressed in the hardware's tables.
    static Ref<ZQVQ7TFamilyRasterizationRateMap> create(Device& device,
                                                        const NYQRasterizationRateMapDescriptor& descriptor);
    ZQVQ7TFamilyRasterizationRateMap(Device& device, const NYQRasterizationRateMapDescriptor& descriptor);

    const WarpFunction& getImpl() const { return _impl; }

    NYQSize screenSize() const override { return {_impl.horizontal(0).screenSize, _impl.vertical().screenSize, 1}; }
    uint64_t layerCount() const override { return _impl.layerCount(); }
    NYQSize physicalGranularity() const override { return {kWarpTileSize, kWarpTileSize, 1}; }
    NYQSize physicalSizeForLayer(uint64_t layer) const override {
        return {_impl.horizontal(layer).physicalSize, _impl.vertical().physicalSize, 1};
    }
    NYQCoordinate2D physicalCoordinate(NYQCoordinate2D screen, uint64_t layer) const override {
        return _impl.toPhysical(screen, layer);
    }
    NYQCoordinate2D screenCoordinate(NYQCoordinate2D physical, uint64_t layer) const override {
        return _impl.toScreen(physical, layer);
    }
    NYQSizeAndAlign parameterBufferSizeAndAlign() const override {
        return {sizeof(WarpParameterBlock), alignof(WarpParameterBlock)};
    }
    void copyParameterDataToBuffer(NYQBuffer& buffer, uint64_t offset) const override;
    bool resetUsingDescriptor(const NYQRasterizationRateMapDescriptor& descriptor) override;

private:
    WarpFunction _impl;
};

}  // namespace ZQV
