// The one symbol that the bundle exports.
#include "bundle/zqva_device.h"
#include "platform/nyxel/bundle.h"
#include "support/zqvs_diagnostics.h"

// Creates a device when the class name is exactly "ZQVQ7TDevice". Any other name leaves *device
// untouched, so callers should clear it first; className must not be null, because a string_view
// is built from it.
extern "C" [[gnu::visibility("default")]] nyxel::NYQBundleEntryPoint NYQBundleCreateDevice;

void NYQBundleCreateDevice(const char* className, uint32_t acceleratorPort, nyxel::Ref<nyxel::NYQDevice>* device) {
    if (const std::string_view name = className; name == "ZQVQ7TDevice") {
        *device = ZQV::ZQVQ7TDevice::create(acceleratorPort);
    } else if (name == "ZQVPrincipalDevice") {
        ZQV::logMessage("Attempting to load Nyxel bundle via ZQVPrincipalDevice is not supported!\n");
    }
}
