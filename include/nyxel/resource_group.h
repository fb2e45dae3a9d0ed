// Resource groups: fixed sets of resources. A command buffer can declare that it uses a group, and give cache hints for
// the whole group.
#pragma once

#include <nyxel/device_object.h>

namespace nyxel {

class NYQResourceGroup : public NYQDeviceObject {
public:
    virtual bool containsResource(const NYQResource* resource) const = 0;

    // Not for applications, but for the Nyxel framework and the driver.

    /// Below 256, and unique among the device's live groups.
    virtual uint16_t groupIndex() const = 0;
};

}  // namespace nyxel
