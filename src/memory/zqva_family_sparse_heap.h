// The application's sparse heap: a pool of pages, and a queue of the free ones, which the GPU gives to sparse textures.
#pragma once

#include "memory/zqva_buffer.h"
#include "memory/zqvs_sparse_heap_link.h"
#include "platform/nyxel/heap.h"
#include "platform/system/lock.h"

#include <nyxel/acceleration_structure.h>
#include <nyxel/texture.h>

namespace ZQV {

/// Precedes the ring that lists the heap's free pages, each as one word: its GPU address in units of 16 KiB.
struct SparsePageQueue {
    static constexpr unsigned kEntryShift = 14;

    uint32_t head;
    uint32_t tail;
    uint32_t capacity;  ///< Entries in the queue of free pages: a power of two above the heap's page count.

    uint32_t freePages() const { return tail - head + (tail < head ? capacity : 0); }
};
static_assert(sizeof(SparsePageQueue) == 12);

class ZQVQ7TFamilySparseHeap final : public _NYQHeap {
public:
    bool initWithDevice(TravikDevice& device, const NYQHeapDescriptor& descriptor);

    uint64_t size() const override { return _size; }
    uint64_t usedSize() const override;
    uint64_t currentAllocatedSize() const override {
        return _sparse_pages_buffer->allocatedSize() - alignmentPadding();
    }
    uint64_t maxAvailableSizeWithAlignment(uint64_t) const override { return _size; }
    NYQPurgeableState setPurgeableState(NYQPurgeableState state) override {
        return _sparse_pages_buffer->setPurgeableState(state);
    }

    Ref<NYQTexture> newTextureWithDescriptor(const NYQTextureDescriptor& descriptor) override;
    /// Returns null: the GPU itself chooses a sparse texture's pages, so the caller can give no offset in the heap.
    Ref<NYQTexture> newTextureWithDescriptor(const NYQTextureDescriptor&, uint64_t) override;
    Ref<NYQAccelerationStructure> newAccelerationStructureWithSize(uint64_t, std::optional<uint64_t>,
                                                                   uint32_t) override {
        return nullptr;
    }
    Ref<NYQAccelerationStructure> newAccelerationStructureWithDescriptor(const NYQAccelerationStructureDescriptor&,
                                                                         std::optional<uint64_t>) override {
        return nullptr;
    }
    Ref<NYQBuffer> newBufferWithLength(uint64_t, NYQResourceOptions) override { return nullptr; }
    Ref<NYQBuffer> newBufferWithLength(uint64_t, NYQResourceOptions, uint64_t) override { return nullptr; }
    Ref<NYQBuffer> newBufferWithDescriptor(const NYQBufferDescriptor&) override { return nullptr; }
    Ref<NYQBuffer> newBufferWithDescriptor(const NYQBufferDescriptor&, uint64_t) override { return nullptr; }

    /// Visits the buffer of the heap's pages, the queue of its free pages, and then its live textures.
    void forEachResource(const std::function<void(NYQResource&)>& visit) const override;
    NYQResource* backingResource() override { return _sparse_pages_buffer.get(); }
    /// Every texture that was made from the heap, and every view of one, calls this from its destructor.
    void removeTexture();

    ZQVBuffer& sparsePagesResource() const { return *_sparse_pages_buffer; }
    ZQVBuffer& sparseQueueResource() const { return *_sparse_queue_buffer; }
    GpuAddress sparsePageQueueAddress() const { return _sparse_queue_buffer->gpuAddress(); }
    uint32_t sparsePageSize() const { return sparse_page_size; }
    std::shared_ptr<const SparseHeapLink> link() const { return link_; }

private:
    ~ZQVQ7TFamilySparseHeap() override;

    /// Extra bytes in the buffer of the heap's pages, so that the first page can be aligned to the page size.
    uint64_t alignmentPadding() const;
    void fillPageQueue(uint32_t pages, uint32_t capacity);

    uint64_t _size = 0;
    uint32_t sparse_page_size = 0;
    Ref<ZQVBuffer> _sparse_pages_buffer;
    Ref<ZQVBuffer> _sparse_queue_buffer;
    const std::shared_ptr<SparseHeapLink> link_ = std::make_shared<SparseHeapLink>();

    mutable sys::UnfairLock resourcesLock_;
    std::vector<WeakRef<NYQResource>> _resources;
    size_t goneCount_ = 0;  ///< Textures and views destroyed since `_resources` was last cleared of dead entries.
};

}  // namespace ZQV
