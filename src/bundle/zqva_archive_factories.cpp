// Creates NYQBinaryArchive, NYQ4Archive and NYQ4Compiler objects.
#include "bundle/zqva_device.h"
#include "programs/factory/newer/zqva_archive.h"
#include "programs/factory/newer/zqva_family_compiler.h"
#include "programs/factory/zqva_binary_archive.h"

namespace ZQV {

// Binary archives and compilers come straight from their classes' init calls, whereas an archive
// at a path is created empty, then loaded, and returned only if loading succeeds.
Ref<NYQBinaryArchive> ZQVQ7TFamilyDevice::newBinaryArchiveWithDescriptor(const NYQBinaryArchiveDescriptor& descriptor,
                                                                         Ref<NYQError>* error) {
    return ZQVQ7TFamilyBinaryArchive::initWithDevice(*this, descriptor, error);
}

Ref<NYQ4Compiler> ZQVQ7TFamilyDevice::newCompilerWithDescriptor(const NYQ4CompilerDescriptor& descriptor,
                                                                Ref<NYQError>*) {
    return ZQVQ7TFamilyCompiler::initWithDevice(core(), descriptor);
}

Ref<NYQ4Archive> ZQVQ7TFamilyDevice::newArchiveWithURL(const std::string& path, Ref<NYQError>* error) {
    // Resets the caller's error first, so that a success does not leave an earlier call's error
    // behind.
    storeError(error, nullptr);
    auto archive = makeRef<ZQVQ7TFamilyArchive_nyqnext>(core());
    // If loading fails, the archive is dropped and never made to hold the device.
    return archive->loadFromURL(path, error) ? holdingDevice(std::move(archive)) : nullptr;
}

}  // namespace ZQV
