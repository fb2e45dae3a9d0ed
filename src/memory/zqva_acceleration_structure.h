// Acceleration-structure objects. Each owns an entry of a device-wide table, where shaders find it by its resource
// index. create() lets the table choose the index if it is given 0, and returns null on failure.
#pragma once

#include "memory/zqva_mempool.h"
#include "platform/travik/resources/acceleration_structure.h"

namespace ZQV {

/// The table entry of a structure in the hardware's layout.
struct BVHStateHeapElem {
    static constexpr uint64_t kAddressMask = 0xFFFF'FFFF'C000;

    GpuAddress address;
    uint64_t reserved = 0;
};
static_assert(sizeof(BVHStateHeapElem) == 16);

struct RayTracingAccelerationStructure {
    static constexpr uint64_t kAlignment = 16384;

    GpuAddress gpuAddress = 0;
    std::span<std::byte> contents;  ///< Empty if the memory has no CPU mapping.
    uint64_t length = 0;
    Mempool::RangeAllocation entry;
};

/// A structure in the layout that the intersection hardware reads.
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

/// A structure that shader code traverses. Its entry in the device's address table holds the start of the buffer,
/// whatever the structure's offset.
class ZQVQ7TFamilyRayTracingAccelerationStructureSW final : public TravikNyxelAccelerationStructure {
public:
    static Ref<NYQAccelerationStructure> create(NYQDevice& device, uint64_t length, uint32_t resourceIndex,
                                                NYQStorageMode storageMode);
    static Ref<NYQAccelerationStructure> create(NYQBuffer& buffer, uint64_t offset, uint32_t resourceIndex = 0);
    /// A second object over the memory of `source`.
    static Ref<NYQAccelerationStructure> create(const NYQAccelerationStructure& source);

    uint64_t size() const override { return _impl.length; }
    uint64_t accelerationStructureUniqueIdentifier() const override;

private:
    static Ref<NYQAccelerationStructure> createOverRange(NYQBuffer& buffer, uint64_t offset, uint64_t length,
                                                         uint32_t resourceIndex);

    ZQVARayTracingAccelerationStructureSW _impl;
};

}  // namespace ZQV
