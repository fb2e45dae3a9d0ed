// The platform's base of the driver's texture layouts, which checks the descriptor.
#pragma once

#include "platform/travik/control.h"

#include <nyxel/texture.h>
#include <nyxel/texture_layout.h>

namespace nyxel {

class TravikNyxelTextureLayout : public NYQTextureLayout {
protected:
    bool initWithDevice(NYQDevice& device, const NYQTextureDescriptor& descriptor) {
        setDevice(&device);
        return descriptor.validateWithDevice(device) && !travikControl().shouldFail(TravikFailure::BaseInit);
    }
};

}  // namespace nyxel
