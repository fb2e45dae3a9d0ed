// Creates depth-stencil states and rasterization-rate maps.
#include "bundle/zqva_device.h"
#include "device/objects/zqva_depth_stencil_state.h"
#include "device/objects/zqva_rasterization_rate_map.h"

namespace ZQV {

Ref<NYQDepthStencilState> ZQVQ7TFamilyDevice::newDepthStencilStateWithDescriptor(
    const NYQDepthStencilDescriptor& descriptor) {
    return core().slots.getOrCreate<DepthStencilStateCache>().findOrCreate(*this, descriptor);
}

Ref<NYQRasterizationRateMap> ZQVQ7TFamilyDevice::newRasterizationRateMapWithDescriptor(
    const NYQRasterizationRateMapDescriptor& descriptor) {
    return holdingDevice(ZQVQ7TFamilyRasterizationRateMap::create(core(), descriptor));
}

}  // namespace ZQV
