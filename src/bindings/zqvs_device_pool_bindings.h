// Binds the device's index pools and indirect heaps for one command. Pools move when they grow, so an encoder checks
// them before every draw or dispatch. While nothing has moved, the check costs two loads.
#pragma once

#include "device/zqvs_device.h"
#include "hardware/shader/zqvs_buffer_slots.h"

namespace nyxel {
class TravikNyxelCommandBufferStorage;
}

namespace ZQV {

/// The contents of a driver's buffer that all stages of a pass share.
struct PassDeviceTables {
    GpuAddress pipelines = 0;
    GpuAddress indirectCommandBuffers = 0;
    std::array<float, 16> samplePositions{};  ///< In a render pass: x and y of each sample.
    GpuAddress privateData = 0;
};
static_assert(sizeof(PassDeviceTables) == 88);

/// The buffer slots at which programs find a pool. They are 0 if PassDeviceTables has the pool's address instead.
struct DevicePoolSlots {
    ComputeSlot compute{};
    RenderSlot render{};
};
/// Indexed by DevicePool.
inline constexpr DevicePoolSlots kDevicePoolSlots[] = {
    {kComputeSlotTextureReadDescriptors, kRenderSlotTextureReadDescriptors},
    {kComputeSlotTextureWriteDescriptors, kRenderSlotTextureWriteDescriptors},
    {kComputeSlotTextureExtraWords, kRenderSlotTextureExtraWords},
    {kComputeSlotAccelerationStructures, kRenderSlotAccelerationStructures},
    {kComputeSlotIntersectionPipelineSets, kRenderSlotIntersectionPipelineSets},
    {kComputeSlotTensors, kRenderSlotTensors},
    {kComputeSlotIntersectionFunctionTables, kRenderSlotIntersectionFunctionTables},
    {kComputeSlotVisibleFunctionTables, kRenderSlotVisibleFunctionTables},
    {},  // Pipelines
    {},  // Indirect command buffers
    {kComputeSlotSamplerHeap, kRenderSlotSamplerHeap},
};
static_assert(std::size(kDevicePoolSlots) == toUnderlying(DevicePool::Count));

class DevicePoolBindings {
public:
    using Bind = sys::FunctionRef<void(const DevicePoolSlots&, const Mempool::ChunkInfo&)>;

    explicit DevicePoolBindings(Device& device)
        : device_(device), intersectionTables_(&device.intersectionFunctionTables) {}

    bool isCurrent() const {
        return version_ == device_.version.load() && highestSampler_ == device_.samplerHeap.highestIndex();
    }
    /// Calls `bind` for each pool that has moved, or names it in `tables` if it has no slot. Lists the pools that
    /// programs may read without using their slot; with `listsAll`, every pool.
    void update(TravikNyxelCommandBufferStorage& storage, PassDeviceTables& tables, bool listsAll, Bind bind);
    /// Lists the heaps that the commands of indirect command buffers may need, unless they are listed already.
    void listIndirectHeaps(TravikNyxelCommandBufferStorage& storage);

    /// Makes the next update() treat every pool as moved.
    void forgetPools();
    /// Makes later calls bind and list all pools and heaps again, as a new command needs.
    void forget();

    /// Makes programs look for intersection function tables in `pool`.
    void substituteIntersectionTables(Mempool& pool);
    /// Returns to the device's own pool of intersection function tables, which has those of every pipeline.
    void restoreIntersectionTables() {
        if (intersectionTables_ != &device_.intersectionFunctionTables) {
            substituteIntersectionTables(device_.intersectionFunctionTables);
        }
    }

    /// The highest index of a sampler plus one, or 0 if there is none.
    uint32_t samplerCount() const { return highestSampler_ != 0 ? highestSampler_ + 1 : 0; }
    GpuAddress addressOf(DevicePool pool) const { return chunks_[toUnderlying(pool)].gpuAddress; }

private:
    static constexpr uint64_t kNoVersion = UINT64_MAX;

    const PoolSnapshot& currentSnapshot(NYQResourceList& objects);

    Device& device_;
    const PoolSnapshot* snapshot_ = nullptr;  ///< The state of the pools that the open command uses, and keeps alive.
    Mempool* intersectionTables_;
    uint64_t version_ = kNoVersion;
    uint64_t heapsVersion_ = kNoVersion;
    uint32_t highestSampler_ = 0;
    std::array<Mempool::ChunkInfo, toUnderlying(DevicePool::Count)> chunks_{};
};

}  // namespace ZQV
