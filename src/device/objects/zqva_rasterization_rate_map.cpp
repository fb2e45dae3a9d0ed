/*
 * Turns the rate samples of a descriptor into tables that convert between screen and physical
 * coordinates, one set for the GPU and one for the CPU. create() checks the descriptor, and the
 * WarpFunction constructor allocates the memory and records the screen's size. initFactors() then
 * makes all axes and fills both sets, from which toPhysical() and toScreen() read. A mutable map
 * may skip that step at creation and get its rates later through resetUsingDescriptor().
 */
#include "device/objects/zqva_rasterization_rate_map.h"

#include "device/objects/zqvs_warp_axis.h"
#include "device/zqvs_device.h"
#include "platform/system/log.h"
#include "support/zqvs_math.h"

#include <cinttypes>
#include <cmath>

namespace ZQV {
namespace {

using Descriptor = NYQRasterizationRateMapDescriptor;

/// The size of the hardware's tables, with room to align them.
constexpr uint64_t kTableBytes = sizeof(WarpGpuTables) + WarpGpuTables::kAlignment;

bool isUsable(const Descriptor& descriptor, const NYQDevice& device) {
    return descriptor.validateWithDevice(device) &&
           std::max(descriptor.screenSize.width, descriptor.screenSize.height) <= kMaxWarpTiles * kWarpTileSize;
}

// If both flags are set, sampling per tile wins.
WarpSampleMode sampleModeOf(const Descriptor& descriptor) {
    if (descriptor.skipSampleValidationAndApplySampleAtTileGranularity) {
        return WarpSampleMode::PerTile;
    }
    return descriptor.skipSampleValidationAndInterpolation ? WarpSampleMode::PerPixel : WarpSampleMode::Interpolated;
}

/// The horizontal axis of each layer, then the vertical axis that all layers share. Empty if WarpAxis::make() fails.
std::vector<WarpAxis> makeAxes(const Descriptor& descriptor) {
    std::vector<WarpAxis> axes;
    const auto add = [&](std::span<const std::span<const float>> layers, uint64_t screenSize) {
        // A failed axis is simply left out. The count at the end then falls short, and the caller
        // gets an empty list: two layers, for example, must give three axes.
        if (auto axis = WarpAxis::make(layers, narrow<uint32_t>(screenSize), sampleModeOf(descriptor))) {
            axes.push_back(std::move(*axis));
        }
    };
    std::vector<std::span<const float>> verticalSamples;
    for (const NYQRasterizationRateLayerDescriptor& layer : descriptor.layers) {
        add(std::array{std::span(layer.horizontalSamples)}, descriptor.screenSize.width);
        // These spans point into the descriptor's own samples, so the descriptor must stay
        // unchanged until the vertical axis is made.
        verticalSamples.emplace_back(layer.verticalSamples);
    }
    add(verticalSamples, descriptor.screenSize.height);
    return axes.size() == descriptor.layers.size() + 1 ? axes : std::vector<WarpAxis>();
}

uint8_t minificationLimitFor(double smallestScale) {
    return static_cast<uint8_t>(std::fmin(std::ceil(2 / smallestScale), UINT8_MAX));
}

}  // namespace

// The minification limit is provisional until initFactors() knows the real scales. isMutable_ must
// stay declared before allocation_, as members are initialized in order of declaration and the
// allocation's size depends on it.
WarpFunction::WarpFunction(Heap& apertureHeap, const Descriptor& descriptor)
    : isMutable_(descriptor.mutability == NYQRasterizationRateMapMutability::Mutable),
      minificationLimit_(minificationLimitFor(descriptor.minFactor > 0 ? descriptor.minFactor : kMinimumWarpRate)),
      allocation_(apertureHeap.allocateImpl(kTableBytes + (isMutable_ ? sizeof(WarpParameterBlock) : 0))) {
    // The GPU's copy of the parameters, if there is one, thus reads as zero until initFactors()
    // first succeeds.
    std::ranges::fill(allocation_.bytes(), std::byte{0});
    // Finds how far the aligned tables lie from the allocation's start, so that the CPU's pointer
    // moves by the same distance. With an alignment of 64, an aperture address of 0x1010 is
    // rounded up to 0x1040, and the padding is 0x30. It stays below the alignment, for which
    // kTableBytes has room.
    const uint64_t padding = gpuTablesAddress() - HeapSet::kApertureOffset - allocation_.gpuAddress();
    gpuTables_ = new (allocation_.cpuAddress() + padding) WarpGpuTables;
    recordScreen(descriptor);
}

GpuAddress WarpFunction::gpuTablesAddress() const {
    return alignUp(allocation_.gpuAddress() + HeapSet::kApertureOffset, WarpGpuTables::kAlignment);
}

// Counts from the start of the allocation and not from the aligned tables, as does the copy in
// initFactors(). The two must agree.
GpuAddress WarpFunction::gpuParametersAddress() const {
    return allocation_.gpuAddress() + HeapSet::kApertureOffset + kTableBytes;
}

void WarpFunction::recordScreen(const Descriptor& descriptor) {
    // The physical sizes are left at 0 here. Partial tiles count as whole ones: with tiles of 32
    // pixels, 100 pixels take 4 tiles.
    const auto axisOver = [](uint64_t pixels) {
        return Axis{narrow<uint32_t>(pixels), divideRoundingUp(narrow<uint32_t>(pixels), kWarpTileSize)};
    };
    layerCount_ = narrow<uint32_t>(descriptor.layers.size());
    horizontal_.fill(axisOver(descriptor.screenSize.width));
    vertical_ = axisOver(descriptor.screenSize.height);
}

bool WarpFunction::initFactors(const Descriptor& descriptor) {
    // All axes are made before anything is changed, so a failure leaves the earlier tables in
    // force.
    const std::vector<WarpAxis> axes = makeAxes(descriptor);
    if (axes.empty()) {
        return false;
    }
    // Must come before the tables are built, as it resets the physical sizes that build() fills in
    // and sets the layer count that bounds the loop.
    recordScreen(descriptor);
    // Starting from 1 keeps the minification limit at 2 or more, which is one whole pixel.
    double smallestScale = 1;
    const auto build = [&](const WarpAxis& source, uint32_t table, Axis& axis, WarpInverseTable& inverse,
                           WarpForwardTable& forward) {
        source.buildGPULUTs(*gpuTables_, table);
        source.buildParameterTables(inverse, forward);
        axis.physicalSize = source.physicalSize();
        axis.physicalTiles = source.tileCount();
        smallestScale = std::min(smallestScale, source.smallestScale());
    };
    for (uint32_t layer = 0; layer < layerCount_; ++layer) {
        build(axes[layer], layer, horizontal_[layer], parameters_.inverseHorizontal[layer],
              parameters_.forwardHorizontal[layer]);
    }
    // makeAxes() puts the shared vertical axis last.
    build(axes.back(), WarpGpuTables::kVerticalAxis, vertical_, parameters_.inverseVertical,
          parameters_.forwardVertical);
    minificationLimit_ = minificationLimitFor(smallestScale);
    if (isMutable_) {
        storeUnaligned(allocation_.cpuAddress() + kTableBytes, parameters_);
    }
    return true;
}

// A layer past the last one is treated as the last: with two layers, layer 5 uses the tables of
// layer 1. Both axes are looked up separately, x in the layer's table and y in the shared one.
NYQCoordinate2D WarpFunction::toPhysical(NYQCoordinate2D screen, uint64_t layer) const {
    return {warpToPhysical(parameters_.forwardHorizontal[clampLayer(layer)], horizontal(layer).screenTiles, screen.x),
            warpToPhysical(parameters_.forwardVertical, vertical_.screenTiles, screen.y)};
}

NYQCoordinate2D WarpFunction::toScreen(NYQCoordinate2D physical, uint64_t layer) const {
    return {warpToScreen(parameters_.inverseHorizontal[clampLayer(layer)], horizontal(layer).physicalTiles, physical.x),
            warpToScreen(parameters_.inverseVertical, vertical_.physicalTiles, physical.y)};
}

Ref<ZQVQ7TFamilyRasterizationRateMap> ZQVQ7TFamilyRasterizationRateMap::create(Device& device,
                                                                               const Descriptor& descriptor) {
    if (!isUsable(descriptor, device.object)) {
        return nullptr;
    }
    auto map = makeRef<ZQVQ7TFamilyRasterizationRateMap>(device, descriptor);
    // A mutable map is returned without its rates computed, so its physical sizes are 0 until a
    // reset succeeds.
    return map->_impl.isMutable() || map->_impl.initFactors(descriptor) ? map : nullptr;
}

ZQVQ7TFamilyRasterizationRateMap::ZQVQ7TFamilyRasterizationRateMap(Device& device, const Descriptor& descriptor)
    : _impl(device.heaps.indirectCode, descriptor) {
    setDevice(&device.object);
    setLabel(descriptor.label);
}

bool ZQVQ7TFamilyRasterizationRateMap::resetUsingDescriptor(const Descriptor& descriptor) {
    return isUsable(descriptor, *device()) && _impl.initFactors(descriptor);
}

// Writes nothing if the buffer has no CPU contents or the block would pass its end. The unaligned
// store accepts any offset that fits.
void ZQVQ7TFamilyRasterizationRateMap::copyParameterDataToBuffer(NYQBuffer& buffer, uint64_t offset) const {
    if (!buffer.contents() || !rangeFits(offset, sizeof(WarpParameterBlock), buffer.length())) {
        return sys::reportFailure("The rate map's parameter data at offset %" PRIu64
                                  " would lie outside the buffer, or out of the CPU's reach",
                                  offset);
    }
    storeUnaligned(static_cast<std::byte*>(buffer.contents()) + offset, _impl.parameters());
}

}  // namespace ZQV
