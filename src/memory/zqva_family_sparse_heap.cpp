/*
 * Runs a sparse heap from two buffers: one holds the pages, the other a ring of free page
 * addresses. initWithDevice() lists every page as free, and usedSize() later derives usage from
 * the ring's head and tail. Textures are tracked by weak references under resourcesLock_, so the
 * heap doesn't keep them alive.
 */
#include "memory/zqva_family_sparse_heap.h"

#include "memory/zqva_family_heap.h"
#include "memory/zqvs_device_memory.h"
#include "platform/system/host.h"
#include "platform/system/log.h"
#include "support/zqvs_math.h"

namespace ZQV {
namespace {

// Keeps the ring's capacity within 32 bits: 2^31 - 1 pages need 2^31 entries, but one page more
// would need 2^32.
constexpr uint64_t kPageCountLimit = bit(31);

Ref<ZQVBuffer> newBuffer(TravikDevice& device, uint64_t length, NYQResourceOptions options) {
    auto buffer = makeRef<ZQVBuffer>();
    return buffer->initWithDevice(device, {.length = length, .options = options}) ? buffer : nullptr;
}

}  // namespace

bool ZQVQ7TFamilySparseHeap::initWithDevice(TravikDevice& device, const NYQHeapDescriptor& descriptor) {
    sparse_page_size = sparsePageBytes(descriptor.sparsePageSize);
    const uint64_t pages = divideRoundingUp(descriptor.size, sparse_page_size);
    if (!descriptor.validateWithDevice(*device.object()) || pages >= kPageCountLimit) {
        return false;
    }
    initWithType(device.object(), descriptor.type, heapOptions(descriptor.resourceOptions, /*isPrivate=*/true));
    _size = pages * sparse_page_size;

    // The extra entry keeps a full ring distinct from an empty one, where head equals tail. Three
    // pages give capacity 4, and four give 8.
    const uint64_t capacity = std::bit_ceil(pages + 1);
    // Rounding to a full page also means that initWithDevice() doesn't place the queue in a shared
    // allocation.
    const uint64_t queueBytes = alignUp(sizeof(SparsePageQueue) + capacity * sizeof(uint32_t), sys::kPageSize);
    _sparse_pages_buffer = newBuffer(device, alignmentPadding() + _size, resourceOptions());
    // CPU-mapped because fillPageQueue() and usedSize() access the queue through contents().
    _sparse_queue_buffer = newBuffer(device, queueBytes, resourceOptions() | NYQResourceCPUMapped);
    if (!_sparse_pages_buffer || !_sparse_queue_buffer) {
        return false;
    }
    fillPageQueue(narrow<uint32_t>(pages), narrow<uint32_t>(capacity));
    *link_ = {this, {_sparse_pages_buffer.get(), _sparse_queue_buffer.get()}, sparsePageQueueAddress()};
    _resources.assign(link_->resources.begin(), link_->resources.end());
    return true;
}

ZQVQ7TFamilySparseHeap::~ZQVQ7TFamilySparseHeap() {
    // Others may still hold the link after the heap is gone, so they must not find its buffers
    // there.
    link_->resources = {};
    link_->pageQueueAddress = 0;
}

uint64_t ZQVQ7TFamilySparseHeap::alignmentPadding() const {
    return sparse_page_size > sys::kPageSize ? sparse_page_size : 0;
}

void ZQVQ7TFamilySparseHeap::fillPageQueue(uint32_t pages, uint32_t capacity) {
    auto* queue =
        new (_sparse_queue_buffer->contents()) SparsePageQueue{.head = 0, .tail = pages, .capacity = capacity};
    auto* ring = reinterpret_cast<uint32_t*>(queue + 1);
    // With 64 KiB pages, a buffer at 0x14000 has its first page at 0x20000, stored as 8, and the
    // next is stored as 12. The padding covers the skipped bytes.
    const GpuAddress first = alignUp(_sparse_pages_buffer->gpuAddress(), sparse_page_size);
    for (uint64_t page = 0; page < pages; ++page) {
        ring[page] = narrow<uint32_t>((first + page * sparse_page_size) >> SparsePageQueue::kEntryShift);
    }
}

uint64_t ZQVQ7TFamilySparseHeap::usedSize() const {
    // The ring may have wrapped: head 6 and tail 2 with capacity 8 mean 4 free pages.
    return _size -
           uint64_t{sparse_page_size} * loadUnaligned<SparsePageQueue>(_sparse_queue_buffer->contents()).freePages();
}

Ref<NYQTexture> ZQVQ7TFamilySparseHeap::newTextureWithDescriptor(const NYQTextureDescriptor& descriptor) {
    Ref<NYQTexture> texture = ZQVDeviceBase::of(*device()).newTextureInSparseHeap(*this, descriptor);
    if (texture) {
        const std::lock_guard guard(resourcesLock_);
        _resources.emplace_back(texture.get());
    }
    return texture;
}

Ref<NYQTexture> ZQVQ7TFamilySparseHeap::newTextureWithDescriptor(const NYQTextureDescriptor&, uint64_t) {
    sys::printSparingly("ZQV: No texture is made, as only a Placement heap takes an offset\n");
    return nullptr;
}

void ZQVQ7TFamilySparseHeap::removeTexture() {
    const std::lock_guard guard(resourcesLock_);
    // Sweeping only once the count exceeds half the list keeps removal cheap on average: with 10
    // entries, the sixth call sweeps.
    if (++goneCount_ > _resources.size() / 2) {
        std::erase_if(_resources, std::mem_fn(&WeakRef<NYQResource>::expired));
        goneCount_ = 0;
    }
}

void ZQVQ7TFamilySparseHeap::forEachResource(const std::function<void(NYQResource&)>& visit) const {
    // Destroyed after the lock is released: it may hold a texture's last reference, and removeTexture() takes the lock.
    std::vector<Ref<NYQResource>> alive;
    {
        const std::lock_guard guard(resourcesLock_);
        alive.reserve(_resources.size());
        std::ranges::transform(_resources, std::back_inserter(alive), &WeakRef<NYQResource>::lock);
    }
    // Entries whose texture has died are null here. The visitor runs without the lock, so it may
    // itself create or release textures.
    for (const Ref<NYQResource>& resource : alive) {
        if (resource) {
            visit(*resource);
        }
    }
}

}  // namespace ZQV
