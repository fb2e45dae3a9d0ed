// The depth and stencil tests of a draw.
#pragma once

#include <nyxel/compare_function.h>
#include <nyxel/device_object.h>

#include <nyxel/macros_aside.inc>

namespace nyxel {

// Plain descriptors hold the settings, and NYQDevice::newDepthStencilStateWithDescriptor() turns
// them into a state object that offers only queries. Left at its defaults, a descriptor passes
// every fragment and changes neither depth nor stencil.
enum class NYQStencilOperation : uint32_t {
    Keep,
    Zero,
    Replace,
    // An 8-bit value of 255 stays 255 here but becomes 0 with IncrementWrap; likewise 0 stays 0
    // with DecrementClamp but becomes 255 with DecrementWrap.
    IncrementClamp,
    DecrementClamp,
    Invert,
    IncrementWrap,
    DecrementWrap,
};

struct NYQStencilDescriptor {
    NYQCompareFunction stencilCompareFunction = NYQCompareFunction::Always;
    NYQStencilOperation stencilFailureOperation = NYQStencilOperation::Keep;
    // Applies when the stencil test passes and the depth test then fails.
    NYQStencilOperation depthFailureOperation = NYQStencilOperation::Keep;
    NYQStencilOperation depthStencilPassOperation = NYQStencilOperation::Keep;
    uint8_t readMask = 0xFF;
    uint8_t writeMask = 0xFF;
};

struct NYQDepthStencilDescriptor {
    NYQCompareFunction depthCompareFunction = NYQCompareFunction::Always;
    bool depthWriteEnabled = false;
    NYQStencilDescriptor frontFaceStencil{};
    NYQStencilDescriptor backFaceStencil{};
    std::string label{};
};

class NYQDepthStencilState : public NYQDeviceObject {
public:
    virtual bool readsDepth() const = 0;
    virtual bool writesDepth() const = 0;
    virtual bool readsStencil() const = 0;
    virtual bool writesStencil() const = 0;
};

}  // namespace nyxel

#include <nyxel/macros_back.inc>
