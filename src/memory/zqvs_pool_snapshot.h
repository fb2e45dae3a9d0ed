// Where a device's index pools and indirect heaps lie. Encoders need all of them again and again, so they get them in
// one object, which never changes and is replaced when a pool or heap gets new buffers.
#pragma once

#include "memory/zqva_mempool.h"
#include "platform/nyxel/resource_list.h"
#include "platform/travik/resources/resource.h"

namespace ZQV {

class DeviceMemory;

/// The GPU tables that programs reach by index.
enum class DevicePool : uint32_t {
    TextureReadDescriptors,
    TextureWriteDescriptors,
    TextureExtraWords,
    AccelerationStructures,
    IntersectionPipelineSets,
    Tensors,
    IntersectionFunctionTables,
    VisibleFunctionTables,
    Pipelines,
    IndirectCommandBuffers,
    Samplers,
    Count,
};

class PoolSnapshot final : public NYQObject {
public:
    explicit PoolSnapshot(DeviceMemory& memory);

    /// The version of the pools and heaps. It is read before their buffers, so that a pool which grows meanwhile counts
    /// as changed the next time.
    const uint32_t version;
    std::array<Mempool::ChunkInfo, toUnderlying(DevicePool::Count)> pools;
    std::vector<TravikResourceInfo> indirectChunks;

private:
    NYQResourceList buffers_;
};

}  // namespace ZQV
