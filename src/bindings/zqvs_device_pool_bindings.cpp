/*
 * Passes on what has changed since the last call, at the cost of one version comparison when
 * nothing has. If the device's version differs, update() compares the chunk it remembers for each
 * pool with the one in the snapshot, then lists and binds those that differ. Both public entry
 * points get their snapshot from currentSnapshot(), but each remembers its own version, so that
 * neither hides a change from the other.
 */
#include "bindings/zqvs_device_pool_bindings.h"

#include "platform/travik/memory/storage.h"
#include "submission/zqvs_resource_usage.h"

namespace ZQV {

void DevicePoolBindings::update(TravikNyxelCommandBufferStorage& storage, PassDeviceTables& tables, bool listsAll,
                                Bind bind) {
    // Read the highest index before taking the snapshot of the device's pools: the snapshot's sampler heap is then
    // large enough for this index.
    highestSampler_ = device_.samplerHeap.highestIndex();
    const PoolSnapshot& snapshot = currentSnapshot(storage.driverObjects);
    if (std::exchange(version_, snapshot.version) == snapshot.version) {
        return;
    }
    const bool hasSubstitute = intersectionTables_ != &device_.intersectionFunctionTables;
    for (uint32_t index = 0; index < chunks_.size(); ++index) {
        const DevicePool pool{index};
        Mempool::ChunkInfo& chunk = chunks_[index];
        // Either branch leaves the pool's current chunk in chunk. In the second, the exchange
        // returns the old chunk for the comparison.
        const bool hasMoved = hasSubstitute && pool == DevicePool::IntersectionFunctionTables
                                  ? intersectionTables_->addToResourceList(chunk, storage.driverObjects)
                                  : std::exchange(chunk, snapshot.pools[index]) != snapshot.pools[index];
        if (!hasMoved) {
            continue;
        }
        const DevicePoolSlots& slots = kDevicePoolSlots[index];
        const bool hasSlot = slots.compute != 0;
        // The sampler heap is always made resident, since every command passes the heap's address to the GPU.
        if (chunk.resource && (listsAll || !hasSlot || pool == DevicePool::Samplers)) {
            TravikResourceListAddResource(&storage.resourceList, chunk.resource->res().info, kUsageDriver);
        }
        if (hasSlot) {
            bind(slots, chunk);
        }
    }
    tables.pipelines = addressOf(DevicePool::Pipelines);
    tables.indirectCommandBuffers = addressOf(DevicePool::IndirectCommandBuffers);
}

// Lists every chunk of the snapshot again after any version change, without comparing single
// chunks.
void DevicePoolBindings::listIndirectHeaps(TravikNyxelCommandBufferStorage& storage) {
    const PoolSnapshot& snapshot = currentSnapshot(storage.driverObjects);
    if (std::exchange(heapsVersion_, snapshot.version) == snapshot.version) {
        return;
    }
    for (const TravikResourceInfo& chunk : snapshot.indirectChunks) {
        TravikResourceListAddResource(&storage.resourceList, chunk, kUsageDriver);
    }
}

const PoolSnapshot& DevicePoolBindings::currentSnapshot(NYQResourceList& objects) {
    if (!snapshot_ || snapshot_->version != device_.version.load()) {
        snapshot_ = &device_.poolSnapshot(objects);
    }
    return *snapshot_;
}

void DevicePoolBindings::forgetPools() {
    // Both resets are needed: without the first, update() returns early, and without the second,
    // it finds the chunks unchanged.
    version_ = kNoVersion;
    chunks_ = {};
}

void DevicePoolBindings::forget() {
    forgetPools();
    snapshot_ = nullptr;
    heapsVersion_ = kNoVersion;
}

void DevicePoolBindings::substituteIntersectionTables(Mempool& pool) {
    intersectionTables_ = &pool;
    // The remembered chunks stay, so the next update() rebinds only pools whose chunk differs.
    version_ = kNoVersion;
}

}  // namespace ZQV
