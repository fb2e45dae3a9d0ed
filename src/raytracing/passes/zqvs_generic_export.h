// Exports an acceleration structure as a generic BVH, a format for tools.
#pragma once

#include "raytracing/dispatch/zqvs_builder_dispatcher.h"

#include <nyxel/acceleration_structure_encoder.h>

namespace ZQV {

constexpr bool isGenericBVHVersion(uint64_t version) {
    return version >= NYQGenericBVHFirstVersion && version <= NYQGenericBVHLatestVersion;
}

/// The kernel that exports this version of the generic BVH format. `first` is the one for the first version.
constexpr BuilderKernel kernelForVersion(BuilderKernel first, uint64_t version) {
    return kernelForm(first, narrow<uint32_t>(version - NYQGenericBVHFirstVersion));
}

/// `descriptor.version` must pass isGenericBVHVersion().
void encodeWriteGenericBVHStructures(BuilderDispatcher& gpu, const NYQAccelerationStructure& structure,
                                     const NYQGenericBVHDescriptor& descriptor);

}  // namespace ZQV
