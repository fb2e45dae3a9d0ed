// The libraries with the framebuffer functions that a pipeline links once its colour attachments are known.
#pragma once

#include "compiler/keys/zqvs_driver_keys.h"
#include "compiler/linker/zqva_dynamic_library.h"

namespace ZQV {

struct StatelessPSODynamicLibrary {
    Ref<ZQVQ7TFamilyDynamicLibrary> library;
    // Masks of the colour components that the library reads from the render target, and writes to it.
    uint32_t inputComponents;
    uint32_t outputComponents;
};

/// Compiled on first use and kept for the life of the device. A failed compile ends the process.
StatelessPSODynamicLibrary getStatelessPSODynamicLibrary(Device& device, const StatelessPSODynamicLibraryKey& key);

}  // namespace ZQV
