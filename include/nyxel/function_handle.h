// What a function table stores to call a function that was linked into a pipeline.
#pragma once

#include <nyxel/device_object.h>
#include <nyxel/library.h>

namespace nyxel {

class NYQFunctionHandle : public NYQDeviceObject {
public:
    virtual const std::string& name() const = 0;
    virtual NYQFunctionType functionType() const = 0;
    /// How an intersection function buffer names the function; 0 when it cannot.
    virtual uint64_t gpuResourceID() const = 0;
    virtual uint64_t resourceIndex() const = 0;
};

}  // namespace nyxel
