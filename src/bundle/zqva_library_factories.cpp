// Creates shader libraries, through the device's base class, and dynamic libraries.
#include "bundle/zqva_device.h"
#include "compiler/linker/zqva_dynamic_library.h"
#include "programs/factory/zqva_common_shader_factory.h"

namespace ZQV {
namespace {

Ref<NYQDynamicLibrary> compileLibraryNow(const ZQVQ7TFamilyDevice& device, NYQLibrary& library,
                                         const NYQCompilerOptions& driverCompilerOptions, NYQPipelineOptions options,
                                         Ref<NYQError>* error) {
    Ref<NYQDynamicLibrary> result;
    if (validateDynamicLibrary(library, error)) {
        device.core().slots.get<UserCommonShaderFactory>().createDynamicLibrary(
            &library, driverCompilerOptions, {.options = options},
            [&](Ref<NYQDynamicLibrary> compiled, Ref<NYQError> failure) {
                result = std::move(compiled);
                storeError(error, std::move(failure));
            });
    }
    return result;
}

}  // namespace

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

Ref<NYQDynamicLibrary> ZQVQ7TFamilyDevice::newDynamicLibrary(NYQLibrary& library, Ref<NYQError>* error) {
    return compileLibraryNow(*this, library, {}, 0, error);
}

Ref<NYQDynamicLibrary> ZQVQ7TFamilyDevice::newDynamicLibrary(NYQLibrary& library,
                                                             const NYQComputePipelineDescriptor& computeDescriptor,
                                                             Ref<NYQError>* error) {
    return compileLibraryNow(*this, library, computeDescriptor.driverCompilerOptions, 0, error);
}

Ref<NYQDynamicLibrary> ZQVQ7TFamilyDevice::newDynamicLibraryWithURL(const std::string& path, Ref<NYQError>* error) {
    return holdingDevice(ZQVQ7TFamilyDynamicLibrary::initWithURL(path, *this, error));
}

Ref<NYQDynamicLibrary> ZQVQ7TFamilyDevice::newDynamicLibraryWithURL(const std::string& path, NYQPipelineOptions options,
                                                                    Ref<NYQError>* error) {
    return newDynamicLibraryWithDescriptor({.library = nullptr, .url = path, .options = options}, error);
}

Ref<NYQDynamicLibrary> ZQVQ7TFamilyDevice::newDynamicLibraryWithDescriptor(
    const NYQDynamicLibraryDescriptor& descriptor, Ref<NYQError>* error) {
    return descriptor.library ? compileLibraryNow(*this, *descriptor.library, {}, descriptor.options, error)
                              : newDynamicLibraryWithURL(descriptor.url, error);
}

}  // namespace ZQV
