// The device for benchmarks that go through the interface, as an application does.
#pragma once

#include "platform/system/log.h"
#include "platform/travik/control.h"

#include <nyxel/device.h>

namespace bench {

/// Also switches off the platform's checks, so that the driver is what is measured. The device stays until the end, as
/// an application's does: a new one would take all memory from the host again.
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
