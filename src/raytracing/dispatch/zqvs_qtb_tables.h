// The tables that tell the builder's kernels how triangles are packed into compressed (QTB) leaf blocks.
#pragma once

#include "device/zqvs_device_slots.h"
#include "support/zqvs_base.h"

#include <nyxel/buffer.h>

namespace ZQV {

class Device;

class QtbTables {
public:
    static constexpr auto kSlot = DeviceSlot::QtbTables;

    /// The buffer that holds a device's QTB tables. The first call creates the buffer, or ends the process if it can't.
    static NYQBuffer& of(Device& device);

    explicit QtbTables(Device& device);

private:
    Ref<NYQBuffer> buffer_;
};

}  // namespace ZQV
