// What all builds of acceleration structures have in common: inputs, some kernel parameters, and triangle pairing.
#pragma once

#include "raytracing/dispatch/zqvs_geometry_records.h"
#include "raytracing/layout/zqvs_bvh_scratch.h"

namespace ZQV {

/// Converts each ScratchEntry of a build to its GPU address, or to 0 if it was not allocated.
class ScratchAddresses {
public:
    ScratchAddresses(const ScratchAllocator& allocator, GpuAddress structure, GpuAddress scratchBuffer,
                     uint64_t scratchOffset);

    /// The start of what the build uses in the scratch buffer.
    GpuAddress start() const { return temporaries_; }
    GpuAddress address(const ScratchEntry& entry) const;
    GpuArray64 array(const ScratchEntry& entry) const { return {address(entry), entry.count()}; }
    GpuArray64 bytes(const ScratchEntry& entry) const { return {address(entry), entry.size}; }
    /// The array at `entry`, for kernels that expect another element count than the entry's own.
    GpuArray64 counted(const ScratchEntry& entry, uint64_t count) const {
        return {address(entry), entry.allocated ? count : 0};
    }

private:
    GpuAddress structure_;
    GpuAddress temporaries_;
    GpuAddress persistent_;
};

struct BuildInputs {
    /// The memory from the start of the structure to the end of its buffer. Kernels expect this size, but only write in
    /// the structure.
    GpuArray64 structureWithRoom() const {
        return {structure.gpuAddress(), structure.buffer().length() - structure.bufferOffset()};
    }

    const BVHDescriptor& bvh;
    const NYQAccelerationStructureDescriptor& source;
    NYQAccelerationStructure& structure;
    ScratchAddresses scratch;
    InstanceTables instances;
    GpuAddress pairingCounters;  ///< The geometries' primitive counts after triangle pairing, or 0 without pairing.
};

struct InstanceInputsRecord {
    static InstanceInputsRecord of(const BuildInputs& inputs);
    /// The kernels' number for the layout of an instance descriptor without motion.
    static uint32_t descriptorLayoutOf(const BVHDescriptor& bvh);

    GpuAddress descriptors;
    GpuAddress resourceIndices;
    GpuAddress addresses;
    uint32_t descriptorStride;
    uint32_t extendedLimitsMask;
    GpuAddress count;  ///< The address of the number of instances, or 0 if the CPU knows it.
};
static_assert(sizeof(InstanceInputsRecord) == 40);

/// Leaves the choice of a leaf block's encoding to the kernel.
inline constexpr uint8_t kNoQtbEncodingOverride = 0xFF;

/// The version word of a structure's header, without the motion flag.
uint32_t versionWordOf(const BVHDescriptor& bvh);
/// The bytes of threadgroup memory for writing leaves. Not for top-down builds with motion or curves.
uint16_t leafThreadgroupMemoryLength(const BVHDescriptor& bvh);

struct TrianglePairingAddresses {
    /// All addresses are 0 unless the build pairs triangles.
    TrianglePairingAddresses(const BuildInputs& inputs, const TrianglePairingScratch& entries);

    GpuAddress counters, area1, area2, area3, area4, pairedIndices, area6;
};

/// If the build pairs triangles, encodes the pairing and a barrier, and makes the geometry records refer to the paired
/// indices.
void encodeTrianglePairingForBvh(BuilderDispatcher& gpu, const BVHDescriptor& bvh, GeometryRecords geometries,
                                 const TrianglePairingAddresses& addresses);

}  // namespace ZQV
