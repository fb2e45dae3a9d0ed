// The framework's part of a texture view pool.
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
