/*
 * Checks a rasterization rate map descriptor: the screen and the list of layers must not be empty,
 * the device limits the number of layers, and each layer needs samples in both directions.
 */
#include <nyxel/device.h>
#include <nyxel/rasterization_rate_map.h>

#include <algorithm>

namespace nyxel {

bool NYQRasterizationRateMapDescriptor::validateWithDevice(const NYQDevice& device) const {
    const auto isUsable = [&](const NYQRasterizationRateLayerDescriptor& layer) {
        const size_t across = layer.horizontalSamples.size();
        const size_t down = layer.verticalSamples.size();
        if (across == 0 || down == 0) {
            return false;
        }
        // Takes precedence over the interpolation flag. All layers must then have as many vertical
        // samples as the first.
        if (skipSampleValidationAndApplySampleAtTileGranularity) {
            return down == layers.front().verticalSamples.size();
        }
        // Without interpolation, a 1920 x 1080 screen needs at least 1920 samples across and 1080
        // down.
        return !skipSampleValidationAndInterpolation || (across >= screenSize.width && down >= screenSize.height);
    };
    return screenSize.width != 0 && screenSize.height != 0 && !layers.empty() &&
           layers.size() <= device.maxRasterizationRateLayerCount() && std::ranges::all_of(layers, isUsable);
}

}  // namespace nyxel
