// Binds the device's pools: tables that programs index. A pool moves when it grows, so each draw or dispatch checks
// whether a pool has moved.
#pragma once

#include "device/zqvs_device.h"
#include "hardware/shader/zqvs_buffer_slots.h"

namespace nyxel {
class TravikNyxelCommandBufferStorage;
}

namespace ZQV {

/// The contents of a buffer that the driver binds for all stages of a pass.
struct PassDeviceTables {
    GpuAddress pipelines = 0;
    GpuAddress indirectCommandBuffers = 0;
    std::array<float, 16> samplePositions{};  ///< In a render pass: x and y of each sample.
    GpuAddress privateData = 0;
};
static_assert(sizeof(PassDeviceTables) == 88);

/// The buffer slots where programs find the address of a device pool. 0 if the address is in PassDeviceTables instead.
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
    {},  // DevicePool::Pipelines: see PassDeviceTables
    {},  // DevicePool::IndirectCommandBuffers: see PassDeviceTables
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
    /// Looks for pools that have moved since the last update(). If such a pool has a buffer slot, calls `bind` for it.
    /// If not, stores the pool's address in `tables`. Makes all moved pools resident if `listsAll` is set, and
    /// otherwise only the sampler heap and the pools without a slot.
    void update(TravikNyxelCommandBufferStorage& storage, PassDeviceTables& tables, bool listsAll, Bind bind);
    /// Makes resident the code and data of all pipelines that indirect command buffers can use.
    void listIndirectHeaps(TravikNyxelCommandBufferStorage& storage);

    /// Makes the next update() treat every pool as moved.
    void forgetPools();
    /// Makes update() and listIndirectHeaps() start afresh, as a new command has no resident resources yet.
    void forget();

    /// Makes programs use the intersection function tables in `pool`. For a profiler, each draw or dispatch gets tables
    /// with functions at addresses of its own, so that a sampled program counter identifies the draw or dispatch.
    void substituteIntersectionTables(Mempool& pool);
    void restoreIntersectionTables() {
        if (intersectionTables_ != &device_.intersectionFunctionTables) {
            substituteIntersectionTables(device_.intersectionFunctionTables);
        }
    }

    uint32_t samplerCount() const { return highestSampler_ != 0 ? highestSampler_ + 1 : 0; }
    GpuAddress addressOf(DevicePool pool) const { return chunks_[toUnderlying(pool)].gpuAddress; }

private:
    static constexpr uint64_t kNoVersion = UINT64_MAX;

    const PoolSnapshot& currentSnapshot(NYQResourceList& objects);

    Device& device_;
    const PoolSnapshot* snapshot_ = nullptr;  ///< The pools that the command being encoded uses and keeps alive.
    Mempool* intersectionTables_;
    uint64_t version_ = kNoVersion;
    uint64_t heapsVersion_ = kNoVersion;
    uint32_t highestSampler_ = 0;
    std::array<Mempool::ChunkInfo, toUnderlying(DevicePool::Count)> chunks_{};
};

}  // namespace ZQV
