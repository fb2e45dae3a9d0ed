// The memory that a device keeps for all of its objects: heaps, index pools, recycled state blocks and internal
// buffers. It is the base of the device core.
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

/// The arrays of the texture-descriptor heap.
enum TextureHeapArray : size_t { kTextureReadDescriptors, kTextureWriteDescriptors, kTextureExtraWords };

/// The caches of state blocks, each named for its first user.
struct StateBlocks {
    /// Frees the given fraction of the cached blocks, except those of `sparseBlits`.
    void shrink(float fraction);

    PooledAllocator commandBuffers;
    PooledAllocator contexts;                                ///< Render contexts and classic compute contexts.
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
    /// Does the rest of the device's creation. The factories call it first; after the first call it does nothing.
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

    /// Where the index pools and indirect heaps lie. `holder` keeps the result and their buffers alive.
    const PoolSnapshot& poolSnapshot(NYQResourceList& holder) {
        return version.snapshot(holder, [this] { return makeRef<PoolSnapshot>(*this); });
    }

    /// Grows the index pools to their first capacities and fills in the null entries of the identifier tables.
    void setupIndexPools();
    /// Frees the given fraction of the cached state blocks. From 0.99 on, also frees unused heap chunks and the
    /// internal buffers.
    void purgeDevice(float fraction);

    /// Moves the texture heap to sparse pages, for good. `makeQueue` is called if there is no mapping queue yet.
    bool useSparseTextureHeap(sys::FunctionRef<std::unique_ptr<InternalSparseQueue>()> makeQueue);
    /// Waits until the pages that the texture heap has got are mapped. Every commit begins with this.
    void flushSparseMappings() {
        if (InternalSparseQueue* queue = mappingQueue_.load(std::memory_order_acquire)) {
            queue->flushAndSubmitAllMappings();
        }
    }

    /// What every command buffer must keep resident. Null while the texture heap is not sparse.
    NYQResidencySet* internalResidencySet() const {
        const InternalSparseQueue* queue = mappingQueue_.load(std::memory_order_acquire);
        return queue ? queue->residencySet() : nullptr;
    }

    TravikDevice& deviceRef;
    /// Changes whenever an index pool or an indirect heap gets a new buffer.
    AtomicVersion version;
    HeapSet heaps;

private:
    sys::UnfairLock sparseQueueLock_;
    std::unique_ptr<InternalSparseQueue> sparseQueue_;          ///< Must outlive the texture heap.
    std::atomic<InternalSparseQueue*> mappingQueue_ = nullptr;  ///< `sparseQueue_`, for readers without the lock.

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
