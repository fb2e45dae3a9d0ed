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

void ZQVQ7TFamilyDevice::newLibraryWithSource(std::string source, NewLibraryHandler completionHandler) {
    _telemetry.mark(Usage::SourceCompile);
    TravikNyxelDevice::newLibraryWithSource(std::move(source), std::move(completionHandler));
}

Ref<NYQLibrary> ZQVQ7TFamilyDevice::newLibraryWithFile(const std::string& path, Ref<NYQError>* error) {
    _telemetry.mark(Usage::SourceCompile);
    return TravikNyxelDevice::newLibraryWithFile(path, error);
}

Ref<NYQLibrary> ZQVQ7TFamilyDevice::newDefaultLibrary() {
    _telemetry.mark(Usage::OfflineCompile);
    return TravikNyxelDevice::newDefaultLibrary();
}

}  // namespace ZQV
