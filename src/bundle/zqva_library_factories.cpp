// Libraries are the platform's; the device only notes how they were made.
#include "bundle/zqva_device.h"

namespace ZQV {

Ref<NYQLibrary> ZQVQ7TFamilyDevice::newLibraryWithSource(const std::string& source, Ref<NYQError>* error) {
    _telemetry.mark(Usage::SourceCompile);
    return TravikNyxelDevice::newLibraryWithSource(source, error);
}

Ref<NYQLibrary> ZQVQ7TFamilyDevice::newLibraryWithData(NYQData data, Ref<NYQError>* error) {
    _telemetry.mark(Usage::OfflineCompile);
    return TravikNyxelDevice::newLibraryWithData(std::move(data), error);
}

}  // namespace ZQV
