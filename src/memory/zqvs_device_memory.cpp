/*
 * Sets up the device's index pools, gives memory back on request and moves the texture pool to
 * sparse storage. The pools share one version counter, so new buffers in one of them make encoders
 * fetch the snapshot of all again. Construction leaves the pools without storage;
 * setupIndexPools() gives them their first buffers and null entries.
 */
#include "memory/zqvs_device_memory.h"

namespace ZQV {
namespace {

// Three parallel arrays take 32 + 32 + 8 = 72 bytes for each index. This is the only layout here
// with a sparse limit, 2^28 elements.
constexpr MempoolLayout kTextureDescriptors{
    .initialCapacity = 16, .elementSizes = {32, 32, 8}, .maxSparseElementCount = 1 << 28};
constexpr MempoolLayout kSamplerDescriptors{.initialCapacity = 16, .elementSizes = {32}};
constexpr MempoolLayout kAccelerationStructureStates{.initialCapacity = 16, .elementSizes = {16}};
constexpr MempoolLayout kAccelerationStructureAddresses{.initialCapacity = 16, .elementSizes = {8}};
// With `hasShadow`, even a read locks the pool exclusively.
constexpr MempoolLayout kTensorStates{.initialCapacity = 16, .elementSizes = {256}, .hasShadow = true};
constexpr MempoolLayout kIntersectionPipelineSets{.initialCapacity = 32, .elementSizes = {64}};

// The table entries that GPU code reads for a null pipeline or a null indirect command buffer.
constexpr uint64_t kNullPipelineEntry = 0x1AB0300;
constexpr uint64_t kNullIndirectCommandBufferEntry = 0x1AB0400;

// Lies just below 1, so 0.995 counts as a full purge, while 0.5 only shrinks the state blocks.
constexpr float kFullPurgeFraction = 0.99f;

}  // namespace

void StateBlocks::shrink(float fraction) {
    for (PooledAllocator* allocator : {&commandBuffers, &contexts, &builders, &framebuffers, &resourceGroupBindings,
                                       &geometryContexts, &tessellationContexts}) {
        allocator->shrink(fraction);
    }
}

DeviceMemory::DeviceMemory(TravikDevice& device)
    : deviceRef(device),
      heaps(device, version),
      textureHeap(device, version, kTextureDescriptors),
      samplerHeap(device, version, kSamplerDescriptors),
      accelerationStructureStateHeap(device, version, kAccelerationStructureStates),
      accelerationStructureAddressTable(device, version, kAccelerationStructureAddresses),
      tensorHeap(device, version, kTensorStates),
      pipelineTable(device, version, kResourceIdentifierLayout),
      indirectCommandBufferTable(device, version, kResourceIdentifierLayout),
      visibleFunctionTables(device, version, kResourceIdentifierLayout),
      intersectionPipelineSetTable(device, version, kIntersectionPipelineSets),
      intersectionFunctionTables(device, version, kResourceIdentifierLayout) {}

Mempool* DeviceMemory::poolFor(NYQResourceType type) {
    switch (type) {
        case NYQResourceType::Texture: return &textureHeap;
        case NYQResourceType::Sampler: return &samplerHeap;
        case NYQResourceType::Pipeline: return &pipelineTable;
        case NYQResourceType::IndirectCommandBuffer: return &indirectCommandBufferTable;
        case NYQResourceType::VisibleFunctionTable: return &visibleFunctionTables;
        case NYQResourceType::IntersectionFunctionTable: return &intersectionFunctionTables;
        // Acceleration structures have two pools, and this returns the one for states. The address
        // table has to be used directly.
        case NYQResourceType::AccelerationStructure: return &accelerationStructureStateHeap;
        case NYQResourceType::Tensor: return &tensorHeap;
        case NYQResourceType::IntersectionPipelineSet: return &intersectionPipelineSetTable;
        default: return nullptr;
    }
}

// Only two pools need a null entry to be set: new pool buffers read as zero, which is right for the others.
void DeviceMemory::setupIndexPools() {
    for (Mempool* pool : {&textureHeap, &samplerHeap, &accelerationStructureStateHeap,
                          &accelerationStructureAddressTable, &tensorHeap, &pipelineTable, &indirectCommandBufferTable,
                          &visibleFunctionTables, &intersectionPipelineSetTable, &intersectionFunctionTables}) {
        // The result can be ignored: a pool that gets no memory now tries again at the next
        // allocation, and the null entries set below wait until it has some.
        pool->growToInitialCapacity();
    }
    pipelineTable.setNullEntry(kNullPipelineEntry);
    indirectCommandBufferTable.setNullEntry(kNullIndirectCommandBufferEntry);
}

void DeviceMemory::purgeDevice(float fraction) {
    blocks.shrink(fraction);
    if (fraction < kFullPurgeFraction) {
        return;
    }
    // These are given up only in a full purge; the spill and bounce buffers are made anew when
    // next needed.
    heaps.shrink();
    renderTargetSpillBuffer.purge();
    depthBounceBuffer.purge();
}

bool DeviceMemory::useSparseTextureHeap(sys::FunctionRef<std::unique_ptr<InternalSparseQueue>()> makeQueue) {
    if (textureHeap.isSparse()) {
        return true;
    }
    const std::lock_guard guard(sparseQueueLock_);
    // Creates the queue once and keeps it even if the switch fails, so a later call tries again
    // with the same queue. If two threads get here, the second finds the queue, and
    // switchToSparse() returns true for a pool that is sparse already.
    if (!sparseQueue_ && !(sparseQueue_ = makeQueue())) {
        return false;
    }
    // Stored before the switch, so that a thread that sees a sparse pool can already find the
    // queue. Release order makes its contents visible to a thread that loads the pointer with
    // acquire.
    mappingQueue_.store(sparseQueue_.get(), std::memory_order_release);
    return textureHeap.switchToSparse(*sparseQueue_);
}

}  // namespace ZQV
