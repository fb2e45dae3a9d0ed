// Writes a structure out in the generic form, which tools read.
#pragma once

#include "raytracing/dispatch/zqvs_builder_dispatcher.h"

#include <nyxel/acceleration_structure_encoder.h>

namespace ZQV {

constexpr bool isGenericBVHVersion(uint64_t version) {
    return version >= NYQGenericBVHFirstVersion && version <= NYQGenericBVHLatestVersion;
}

/// Some kernels have a form for each version.
constexpr BuilderKernel kernelForVersion(BuilderKernel first, uint64_t version) {
    return kernelForm(first, narrow<uint32_t>(version - NYQGenericBVHFirstVersion));
}

/// The descriptor's version is a known one.
void encodeWriteGenericBVHStructures(BuilderDispatcher& gpu, const NYQAccelerationStructure& structure,
                                     const NYQGenericBVHDescriptor& descriptor);

}  // namespace ZQV
