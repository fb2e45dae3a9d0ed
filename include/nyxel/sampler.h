// Samplers: how a shader filters and addresses a texture.
#pragma once

#include <nyxel/compare_function.h>
#include <nyxel/device_object.h>
#include <nyxel/pixel_format.h>

#include <array>
#include <limits>
#include <string>

namespace nyxel {

enum class NYQSamplerMinMagFilter : uint32_t { Nearest, Linear, Bicubic };
enum class NYQSamplerMipFilter : uint32_t { NotMipmapped, Nearest, Linear };
enum class NYQSamplerBorderColor : uint32_t { TransparentBlack, OpaqueBlack, OpaqueWhite, Custom };
enum class NYQSamplerReductionMode : uint32_t { WeightedAverage, Minimum, Maximum };

enum class NYQSamplerAddressMode : uint32_t {
    ClampToEdge,
    MirrorClampToEdge,
    Repeat,
    MirrorRepeat,
    ClampToZero,
    ClampToBorderColor,
    ClampToHalfBorder,
};

struct NYQSamplerDescriptor {
    NYQSamplerMinMagFilter minFilter = NYQSamplerMinMagFilter::Nearest;
    NYQSamplerMinMagFilter magFilter = NYQSamplerMinMagFilter::Nearest;
    NYQSamplerMipFilter mipFilter = NYQSamplerMipFilter::NotMipmapped;
    uint32_t maxAnisotropy = 1;
    NYQSamplerAddressMode sAddressMode = NYQSamplerAddressMode::ClampToEdge;
    NYQSamplerAddressMode tAddressMode = NYQSamplerAddressMode::ClampToEdge;
    NYQSamplerAddressMode rAddressMode = NYQSamplerAddressMode::ClampToEdge;
    NYQSamplerBorderColor borderColor = NYQSamplerBorderColor::TransparentBlack;
    NYQSamplerReductionMode reductionMode = NYQSamplerReductionMode::WeightedAverage;
    bool normalizedCoordinates = true;
    float lodMinClamp = 0;
    float lodMaxClamp = std::numeric_limits<float>::max();
    float lodBias = 0;
    bool lodAverage = false;
    NYQCompareFunction compareFunction = NYQCompareFunction::Never;
    bool supportArgumentBuffers = false;
    bool forceSeamsOnCubemapFiltering = false;
    /// With a custom border colour: the bits of four floats, or four integers for an integer `pixelFormat`.
    std::array<uint32_t, 4> customBorderColorValue{};
    NYQPixelFormat pixelFormat = NYQPixelFormat::Invalid;
    /// The sampler's gpuResourceID(), if the caller has reserved one on the device. 0 lets the device choose.
    uint32_t resourceIndex = 0;
    std::string label{};
};

class NYQSamplerState : public NYQDeviceObject {
public:
    /// Identifies the sampler in shaders and argument tables.
    virtual uint64_t gpuResourceID() const = 0;

    // Not for applications, but for tools and the Nyxel framework.
    virtual uint64_t uniqueIdentifier() const = 0;
    virtual uint64_t resourceIndex() const = 0;
};

}  // namespace nyxel
