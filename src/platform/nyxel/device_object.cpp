#include <nyxel/device.h>
#include <nyxel/device_object.h>

namespace nyxel {

void NYQDeviceObject::holdDevice() {
    heldDevice_ = device_;
}

}  // namespace nyxel
