// The device for benchmarks that go through the interface, as an application does.
#pragma once

#include "platform/system/log.h"
#include "platform/travik/control.h"

#include <nyxel/device.h>

namespace bench {

/// Also switches off the platform's checks, so that the driver is what is measured.
inline nyxel::Ref<nyxel::NYQDevice> loadDevice() {
    nyxel::travikControl().checkSubmissions = false;

    nyxel::Ref<nyxel::NYQError> error;
    auto device = nyxel::NYQCreateSystemDefaultDevice(&error);
    if (!device) {
        nyxel::sys::crash("%s", error->localizedDescription().c_str());
    }
    return device;
}

}  // namespace bench
