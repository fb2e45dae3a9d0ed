// Creates a device of the driver that is linked into the test, so that tests can use its internal objects.
#pragma once

#include "device/zqvs_device.h"

#include <gtest/gtest.h>

namespace ZQV {

/// Returns an empty Ref if the creation fails. The simulated operating system must be set up before.
Ref<ZQVDeviceBase> newTestDevice();

/// Provides a device on which setupDeferred() has run. The test fails if any resource outlives the device.
class DeviceTest : public testing::Test {
protected:
    DeviceTest() { device->setupDeferred(); }

    Ref<ZQVDeviceBase> device = newTestDevice();
    Device& core = Device::of(*device);
};

}  // namespace ZQV
