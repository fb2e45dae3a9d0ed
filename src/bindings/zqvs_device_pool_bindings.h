// What one command has been told of the device's index pools and indirect heaps. They move when they grow, so an
// encoder asks before every draw or dispatch; while nothing has changed, that costs two loads.
#pragma once

#include "device/zqvs_device.h"
#include "hardware/shader/zqvs_buffer_slots.h"

namespace nyxel {
class TravikNyxelCommandBufferStorage;
}

namespace ZQV {

/// What every stage of a pass finds behind one of the driver's buffers.
struct PassDeviceTables {
    GpuAddress pipelines = 0;
    GpuAddress indirectCommandBuffers = 0;
    std::array<float, 16> samplePositions{};  ///< Of a render pass: x and y of each sample.
    GpuAddress privateData = 0;
};
static_assert(sizeof(PassDeviceTables) == 88);

/// The slots at which programs find the pools, by DevicePool. Both are 0 for those that PassDeviceTables names instead.
struct DevicePoolSlots {
    ComputeSlot compute{};
    RenderSlot render{};
};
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
    /// Has each pool that has moved bound to its slot, or names it in `tables` if it has none. The command lists those
    /// that programs read without saying so. With `listsAll`, these are all.
    void update(TravikNyxelCommandBufferStorage& storage, PassDeviceTables& tables, bool listsAll, Bind bind);
    /// Lists the heaps that the commands of indirect command buffers may need, unless they are listed already.
    void listIndirectHeaps(TravikNyxelCommandBufferStorage& storage);

    /// The next update reports every pool.
    void forgetPools();
    /// For a new command, which lists nothing yet.
    void forget();

    /// Programs find their intersection function tables in `pool` from now on.
    void substituteIntersectionTables(Mempool& pool);
    /// Or in the device's own again, which hold those of every pipeline.
    void restoreIntersectionTables() {
        if (intersectionTables_ != &device_.intersectionFunctionTables) {
            substituteIntersectionTables(device_.intersectionFunctionTables);
        }
    }

    /// For the command's record: one more than the highest index, or 0 for an empty heap.
    uint32_t samplerCount() const { return highestSampler_ != 0 ? highestSampler_ + 1 : 0; }
    GpuAddress addressOf(DevicePool pool) const { return chunks_[toUnderlying(pool)].gpuAddress; }

private:
    static constexpr uint64_t kNoVersion = UINT64_MAX;

    const PoolSnapshot& currentSnapshot(NYQResourceList& objects);

    Device& device_;
    const PoolSnapshot* snapshot_ = nullptr;  ///< The last that this command has been given, which holds it.
    Mempool* intersectionTables_;
    uint64_t version_ = kNoVersion;
    uint64_t heapsVersion_ = kNoVersion;
    uint32_t highestSampler_ = 0;
    std::array<Mempool::ChunkInfo, toUnderlying(DevicePool::Count)> chunks_{};
};

}  // namespace ZQV
