// Rasterization-rate maps: a render pass draws into a smaller physical target, and the map says how densely each part
// of the screen is shaded there. Viewports and scissors stay in screen pixels. Attachments must be at least as large as
// physicalSizeForLayer() says.
#pragma once

#include <nyxel/device_object.h>
#include <nyxel/types.h>

#include <vector>

namespace nyxel {

struct NYQCoordinate2D {
    float x = 0;
    float y = 0;
    bool operator==(const NYQCoordinate2D&) const = default;
};

/// Shading rates from 0 to 1, spread evenly along each axis of the screen.
struct NYQRasterizationRateLayerDescriptor {
    std::vector<float> horizontalSamples{};
    std::vector<float> verticalSamples{};
};

/// A mutable map has no rates until resetUsingDescriptor(). New rates also affect passes that are already encoded.
enum class NYQRasterizationRateMapMutability : uint32_t { Immutable, Mutable };

struct NYQRasterizationRateMapDescriptor {
    NYQSize screenSize{};
    std::vector<NYQRasterizationRateLayerDescriptor> layers{};
    /// Each rate in `layers` applies to one column or row of the physical target's tiles.
    bool skipSampleValidationAndApplySampleAtTileGranularity = false;
    /// Each rate in `layers` applies to one column or row of screen pixels.
    bool skipSampleValidationAndInterpolation = false;
    NYQRasterizationRateMapMutability mutability = NYQRasterizationRateMapMutability::Immutable;
    /// The lowest rate that a mutable map will be given. 0: the lowest rate that the driver supports.
    float minFactor = 0;
    std::string label{};

    bool validateWithDevice(const NYQDevice& device) const;
};

/// If a method's `layer` is too large, the map's last layer is used.
class NYQRasterizationRateMap : public NYQDeviceObject {
public:
    virtual NYQSize screenSize() const = 0;
    virtual uint64_t layerCount() const = 0;
    virtual NYQSize physicalGranularity() const = 0;
    virtual NYQSize physicalSizeForLayer(uint64_t layer) const = 0;

    virtual NYQCoordinate2D physicalCoordinate(NYQCoordinate2D screen, uint64_t layer) const = 0;
    virtual NYQCoordinate2D screenCoordinate(NYQCoordinate2D physical, uint64_t layer) const = 0;

    /// The size of the parameter data, with which shaders convert between screen and physical coordinates.
    virtual NYQSizeAndAlign parameterBufferSizeAndAlign() const = 0;
    virtual void copyParameterDataToBuffer(NYQBuffer& buffer, uint64_t offset) const = 0;

    /// Don't call this while the GPU uses the map. Returns false and changes nothing for an invalid descriptor.
    virtual bool resetUsingDescriptor(const NYQRasterizationRateMapDescriptor& descriptor) = 0;
};

}  // namespace nyxel
