// The framework's base class for the driver's texture view pools.
#pragma once

#include <nyxel/texture_view_pool.h>

namespace nyxel {

class _NYQTextureViewPool : public NYQTextureViewPool {
protected:
    _NYQTextureViewPool(NYQDevice& device, const NYQResourceViewPoolDescriptor& descriptor) {
        setDevice(&device);
        NYQDeviceObject::setLabel(descriptor.label);
    }
};

}  // namespace nyxel
