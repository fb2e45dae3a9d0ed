/*
 * Opens the system's driver bundle, then creates a ZQVQ7TDevice on the accelerator's port.
 */
#include "tests/support/device_fixture.h"

#include "bundle/zqva_device.h"
#include "platform/nyxel/bundle.h"

namespace ZQV {

Ref<ZQVDeviceBase> newTestDevice() {
    NYQBundle::open(NYQBundle::systemDriverPath());
    return ZQVQ7TDevice::create(kKernexAcceleratorPort);
}

}  // namespace ZQV
