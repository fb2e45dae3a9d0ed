// Acceleration-structure objects. Each owns an entry of a device-wide table, where shaders find it by its resource
// index. create() takes this index, or 0 for any free one, and returns null on failure.
#pragma once

#include "memory/zqva_mempool.h"
#include "platform/travik/resources/acceleration_structure.h"

namespace ZQV {

/// An entry of the table in which the ray-intersection hardware finds acceleration structures.
struct BVHStateHeapElem {
    static constexpr uint64_t kAddressMask = 0xFFFF'FFFF'C000;

    GpuAddress address;
    uint64_t reserved = 0;
};
static_assert(sizeof(BVHStateHeapElem) == 16);

struct RayTracingAccelerationStructure {
    static constexpr uint64_t kAlignment = 16384;

    GpuAddress gpuAddress = 0;
    std::span<std::byte> contents;  ///< The structure's bytes; empty if the CPU cannot access them.
    uint64_t length = 0;
    Mempool::RangeAllocation entry;
};

/// An acceleration structure that the GPU's ray-intersection hardware traverses.
class ZQVQ7TFamilyRayTracingAccelerationStructure final : public TravikNyxelAccelerationStructure {
public:
    static Ref<NYQAccelerationStructure> create(NYQDevice& device, uint64_t length, uint32_t resourceIndex = 0,
                                                NYQStorageMode storageMode = NYQStorageMode::Private);
    static Ref<NYQAccelerationStructure> create(NYQBuffer& buffer, uint64_t length, uint32_t resourceIndex);

    static const RayTracingAccelerationStructure& implOf(const NYQAccelerationStructure& structure) {
        return static_cast<const ZQVQ7TFamilyRayTracingAccelerationStructure&>(structure)._impl;
    }

    uint64_t size() const override { return _impl.length; }
    uint64_t accelerationStructureUniqueIdentifier() const override { return _impl.gpuAddress; }

private:
    RayTracingAccelerationStructure _impl;
};

struct ZQVARayTracingAccelerationStructureSW {
    Mempool::RangeAllocation entry;
    uint64_t length = 0;
};

/// An acceleration structure that shader code traverses. Shaders look up the address of its buffer in a table, so they
/// must know by themselves at which offset in the buffer it begins.
class ZQVQ7TFamilyRayTracingAccelerationStructureSW final : public TravikNyxelAccelerationStructure {
public:
    static Ref<NYQAccelerationStructure> create(NYQDevice& device, uint64_t length, uint32_t resourceIndex,
                                                NYQStorageMode storageMode);
    static Ref<NYQAccelerationStructure> create(NYQBuffer& buffer, uint64_t offset, uint32_t resourceIndex = 0);
    /// Creates another acceleration-structure object for the memory of `source`.
    static Ref<NYQAccelerationStructure> create(const NYQAccelerationStructure& source);

    uint64_t size() const override { return _impl.length; }
    uint64_t accelerationStructureUniqueIdentifier() const override;

private:
    static Ref<NYQAccelerationStructure> createOverRange(NYQBuffer& buffer, uint64_t offset, uint64_t length,
                                                         uint32_t resourceIndex);

    ZQVARayTracingAccelerationStructureSW _impl;
};

}  // namespace ZQV
