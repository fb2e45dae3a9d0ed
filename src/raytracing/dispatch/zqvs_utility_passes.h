// Passes that builds, refits and exports share. They rebind the buffer indices 0 to 3, 5, 9 to 12 and 16.
#pragma once

#include "raytracing/dispatch/zqvs_geometry_records.h"

#include <variant>

namespace ZQV {

/// Computes a prefix sum in place. `count` is the address of the number of words, or 0 if there are `maxCount`.
void encodePrefixSum(BuilderDispatcher& gpu, GpuAddress data, GpuAddress scratch, GpuAddress count, uint32_t maxCount);

/// The source or the destination of a strided copy. It begins at `base` plus the 64-bit word at `offsetWord`.
struct StridedRange {
    GpuAddress base;
    GpuAddress offsetWord;
    uint32_t stride;
};

struct KnownCount {
    uint64_t value;
};
/// A 64-bit count that only the GPU knows.
struct CountInMemory {
    BuilderView word;
};
using BuilderBufferOrValue = std::variant<KnownCount, CountInMemory>;

void encodeStridedCopy(BuilderDispatcher& gpu, StridedRange source, StridedRange destination,
                       BuilderBufferOrValue count, uint32_t elementSize);
/// Returns the address of a zero, for use as StridedRange::offsetWord.
inline GpuAddress newZeroOffset(BuilderDispatcher& gpu) {
    return gpu.newRecord<uint64_t>().address;
}

// Copies per-primitive data, control points or motion transforms, if there are any, into the structure.
void encodeCopyPPD(BuilderDispatcher& gpu, const BVHDescriptor& bvh, GeometryRecords geometries, GpuAddress structure);
void encodeCopyControlPoints(BuilderDispatcher& gpu, const BVHDescriptor& bvh, GeometryRecords geometries,
                             GpuAddress structure);
void encodeCopyMotionTransforms(BuilderDispatcher& gpu, const BVHDescriptor& bvh, GpuAddress structure);

}  // namespace ZQV
