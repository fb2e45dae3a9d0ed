// The memory that a device keeps for all of its objects: heaps, descriptor tables, scratch buffers and recycled blocks.
#pragma once

#include "memory/zqva_mempool.h"
#include "memory/zqvs_device_internal_buffer.h"
#include "memory/zqvs_fence_list.h"
#include "memory/zqvs_heap.h"
#include "memory/zqvs_pool_snapshot.h"
#include "memory/zqvs_pooled_allocator.h"
#include "memory/zqvs_sparse_heap.h"
#include "platform/travik/device.h"

namespace ZQV {

class ZQVQ7TFamilyHeap;
class ZQVQ7TFamilySparseHeap;

/// The parallel arrays of the device's heap of texture descriptors.
enum TextureHeapArray : size_t { kTextureReadDescriptors, kTextureWriteDescriptors, kTextureExtraWords };

/// Caches of memory blocks for encoders and other large objects.
struct StateBlocks {
    /// Frees the given fraction of the blocks in each cache but `sparseBlits`.
    void shrink(float fraction);

    PooledAllocator commandBuffers;
    PooledAllocator contexts;                                ///< The state of render, compute and blit encoders.
    PooledAllocator builders{PooledAllocator::kLargeDepth};  ///< Acceleration-structure builders.
    PooledAllocator framebuffers;
    PooledAllocator resourceGroupBindings;
    PooledAllocator geometryContexts;
    PooledAllocator tessellationContexts;
    PooledAllocator sparseBlits;
};

class DeviceMemory;

/// The part of the driver's device object that lower layers may use.
class ZQVDeviceBase : public TravikNyxelDevice {
public:
    static ZQVDeviceBase& of(NYQDevice& device) { return static_cast<ZQVDeviceBase&>(device); }

    DeviceMemory& memory() const { return *memory_; }
    /// Finishes the device's creation. Its factory methods call this first, but only the first call has an effect.
    virtual void setupDeferred() = 0;

    // How buffers and heaps make textures, whose class belongs to a higher layer.
    virtual Ref<NYQTexture> newTextureOverBuffer(NYQBuffer& buffer, const NYQTextureDescriptor& descriptor,
                                                 uint64_t offset, uint64_t bytesPerRow) = 0;
    virtual Ref<NYQTexture> newTextureInHeap(ZQVQ7TFamilyHeap& heap, const NYQTextureDescriptor& descriptor,
                                             std::optional<uint64_t> offset) = 0;
    virtual Ref<NYQTexture> newTextureInSparseHeap(ZQVQ7TFamilySparseHeap& heap,
                                                   const NYQTextureDescriptor& descriptor) = 0;

protected:
    DeviceMemory* memory_ = nullptr;
};

class DeviceMemory {
public:
    static DeviceMemory& of(NYQDevice& device) { return ZQVDeviceBase::of(device).memory(); }

    explicit DeviceMemory(TravikDevice& device);

    /// The pool that gives objects of this type their index. Null if such objects have no index.
    Mempool* poolFor(NYQResourceType type);

    /// Where the index pools and heaps for indirect commands lie. `holder` keeps the result and their buffers alive.
    const PoolSnapshot& poolSnapshot(NYQResourceList& holder) {
        return version.snapshot(holder, [this] { return makeRef<PoolSnapshot>(*this); });
    }

    /// Gives each Mempool of the device its first buffers, and the entry that GPU programs read for a null object.
    void setupIndexPools();
    /// Frees the given fraction of the memory cached for encoders. If `fraction` is at least 0.99, also frees unused
    /// heap chunks and scratch buffers.
    void purgeDevice(float fraction);

    /// Moves the heap of texture descriptors to sparse pages, for good. `makeQueue` makes the queue that maps them.
    bool useSparseTextureHeap(sys::FunctionRef<std::unique_ptr<InternalSparseQueue>()> makeQueue);
    /// Waits until all sparse pages of texture descriptors are mapped. Call this before command buffers are committed.
    void flushSparseMappings() {
        if (InternalSparseQueue* queue = mappingQueue_.load(std::memory_order_acquire)) {
            queue->flushAndSubmitAllMappings();
        }
    }

    /// The sparse pages of texture descriptors, which every command buffer must keep resident. Null if there are none.
    NYQResidencySet* internalResidencySet() const {
        const InternalSparseQueue* queue = mappingQueue_.load(std::memory_order_acquire);
        return queue ? queue->residencySet() : nullptr;
    }

    TravikDevice& deviceRef;
    /// Changes whenever a Mempool of the device or a heap for indirect commands gets a new buffer.
    AtomicVersion version;
    HeapSet heaps;

private:
    sys::UnfairLock sparseQueueLock_;
    std::unique_ptr<InternalSparseQueue> sparseQueue_;          ///< Must outlive `textureHeap`.
    std::atomic<InternalSparseQueue*> mappingQueue_ = nullptr;  ///< `sparseQueue_`, to be read without a lock.

public:
    Mempool textureHeap;
    Mempool samplerHeap;
    Mempool accelerationStructureStateHeap;
    Mempool accelerationStructureAddressTable;
    Mempool tensorHeap;
    Mempool pipelineTable;
    Mempool indirectCommandBufferTable;
    Mempool visibleFunctionTables;
    Mempool intersectionPipelineSetTable;
    Mempool intersectionFunctionTables;

    StateBlocks blocks;
    FenceGroupPool fenceGroups;

    DeviceInternalBuffer renderTargetSpillBuffer{deviceRef};
    DeviceInternalBuffer depthBounceBuffer{deviceRef};
};

}  // namespace ZQV
