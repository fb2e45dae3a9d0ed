// Writes a structure in the generic form, which tools can read.
#pragma once

#include "raytracing/dispatch/zqvs_builder_dispatcher.h"

#include <nyxel/acceleration_structure_encoder.h>

namespace ZQV {

constexpr bool isGenericBVHVersion(uint64_t version) {
    return version >= NYQGenericBVHFirstVersion && version <= NYQGenericBVHLatestVersion;
}

/// Selects the kernel for a version of the generic form.
constexpr BuilderKernel kernelForVersion(BuilderKernel first, uint64_t version) {
    return kernelForm(first, narrow<uint32_t>(version - NYQGenericBVHFirstVersion));
}

/// `descriptor.version` must be valid.
void encodeWriteGenericBVHStructures(BuilderDispatcher& gpu, const NYQAccelerationStructure& structure,
                                     const NYQGenericBVHDescriptor& descriptor);

}  // namespace ZQV
