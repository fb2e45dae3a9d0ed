// The application's sparse heap: a pool of pages, and a queue of the free ones from which the GPU itself takes the
// pages of sparse textures.
#pragma once

#include "memory/zqva_buffer.h"
#include "memory/zqvs_sparse_heap_link.h"
#include "platform/nyxel/heap.h"
#include "platform/system/lock.h"

#include <nyxel/acceleration_structure.h>
#include <nyxel/texture.h>

namespace ZQV {

/// The start of the queue buffer. A ring of `capacity` words follows, each a page's GPU address in units of 16 KiB.
struct SparsePageQueue {
    static constexpr unsigned kEntryShift = 14;

    uint32_t head;
    uint32_t tail;
    uint32_t capacity;  ///< A power of two above the number of pages.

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

    // Only sparse textures can be made here. The GPU gives them their pages, so none has an offset.

    Ref<NYQTexture> newTextureWithDescriptor(const NYQTextureDescriptor& descriptor) override;
    Ref<NYQTexture> newTextureWithDescriptor(const NYQTextureDescriptor&, uint64_t) override { return nullptr; }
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

    /// Visits the heap's two buffers, then its live textures.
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

    /// The extra bytes with which the first page can be aligned to its size.
    uint64_t alignmentPadding() const;
    void fillPageQueue(uint32_t pages, uint32_t capacity);

    uint64_t _size = 0;
    uint32_t sparse_page_size = 0;
    Ref<ZQVBuffer> _sparse_pages_buffer;
    Ref<ZQVBuffer> _sparse_queue_buffer;
    const std::shared_ptr<SparseHeapLink> link_ = std::make_shared<SparseHeapLink>();

    mutable sys::UnfairLock resourcesLock_;
    std::vector<WeakRef<NYQResource>> _resources;
    size_t goneCount_ = 0;  ///< Destroyed textures in `_resources`, which are removed once they fill half of it.
};

}  // namespace ZQV
