// Creates a device of the driver that is linked into the test, so that its core can be examined.
#pragma once

#include "device/zqvs_device.h"

#include <gtest/gtest.h>

namespace ZQV {

/// Returns an empty Ref if the creation fails. Set up the host and the kernel's replies before.
Ref<ZQVDeviceBase> newTestDevice();

/// Provides a device after its deferred setup. The test fails if any resource outlives the device.
class DeviceTest : public testing::Test {
protected:
    DeviceTest() { device->setupDeferred(); }

    Ref<ZQVDeviceBase> device = newTestDevice();
    Device& core = Device::of(*device);
};

}  // namespace ZQV
