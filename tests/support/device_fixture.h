// A device of the driver that the test is linked with, so that the test can look at its core.
#pragma once

#include "device/zqvs_device.h"

#include <gtest/gtest.h>

namespace ZQV {

/// Empty when creation fails. Set up the host and the kernel's replies first.
Ref<ZQVDeviceBase> newTestDevice();

/// A device on which the deferred setup has run. The platform fails the test if any resource outlives it.
class DeviceTest : public testing::Test {
protected:
    DeviceTest() { device->setupDeferred(); }

    Ref<ZQVDeviceBase> device = newTestDevice();
    Device& core = Device::of(*device);
};

}  // namespace ZQV
