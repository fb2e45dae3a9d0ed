// The device for benchmarks that use the interface like an application.
#pragma once

#include "platform/system/log.h"
#include "platform/travik/control.h"

#include <nyxel/device.h>

namespace bench {

/// Returns the device, and disables the simulated kernel-mode driver's checks, so that only the driver is measured. The
/// device is never released, because a new one would have to get all its memory from the operating system again.
inline nyxel::Ref<nyxel::NYQDevice> loadDevice() {
    static const nyxel::Ref<nyxel::NYQDevice> device = [] {
        nyxel::travikControl().checkSubmissions = false;
        nyxel::Ref<nyxel::NYQError> error;
        auto created = nyxel::NYQCreateSystemDefaultDevice(&error);
        if (!created) {
            nyxel::sys::crash("%s", error->localizedDescription().c_str());
        }
        return created;
    }();
    return device;
}

}  // namespace bench
