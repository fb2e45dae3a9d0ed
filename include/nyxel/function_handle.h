// A handle to a function that was linked into a pipeline. Put the handle into a function table to let shaders call the
// function.
#pragma once

#include <nyxel/device_object.h>
#include <nyxel/library.h>

namespace nyxel {

class NYQFunctionHandle : public NYQDeviceObject {
public:
    virtual const std::string& name() const = 0;
    virtual NYQFunctionType functionType() const = 0;
    /// Identifies the function in an intersection function buffer; 0 if it cannot be called through one.
    virtual uint64_t gpuResourceID() const = 0;
    virtual uint64_t resourceIndex() const = 0;
};

}  // namespace nyxel
