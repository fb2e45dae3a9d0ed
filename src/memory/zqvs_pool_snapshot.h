// Where a device's index pools and heaps for indirect commands lie. Replaced when one of them gets a new buffer.
#pragma once

#include "memory/zqva_mempool.h"
#include "platform/nyxel/resource_list.h"
#include "platform/travik/resources/resource.h"

namespace ZQV {

class DeviceMemory;

/// The device's tables whose entries GPU programs read by index.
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

    /// The device's AtomicVersion from before the pools were read. If a pool has grown in the meantime, the version no
    /// longer matches, and the snapshot counts as outdated.
    const uint32_t version;
    std::array<Mempool::ChunkInfo, toUnderlying(DevicePool::Count)> pools;
    std::vector<TravikResourceInfo> indirectChunks;

private:
    NYQResourceList buffers_;
};

}  // namespace ZQV
