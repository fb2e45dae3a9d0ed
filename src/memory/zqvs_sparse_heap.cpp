/*
 * Grows a pool's storage in tiles: takes pages from placement heaps, maps them into one large
 * sparse buffer and records where the CPU can reach them. mapPagesForTiles() drives this:
 * setupDeferred() on first use, then takeBacking() and mapTiles() until there are enough tiles,
 * then a commit of the residency set. The queue counts its mapping updates, so that a flush can
 * tell whether there is anything to wait for.
 */
#include "memory/zqvs_sparse_heap.h"

#include "memory/zqva_buffer.h"
#include "memory/zqva_residency_set.h"
#include "platform/travik/commands/command_queue4.h"
#include "support/zqvs_math.h"
#include "support/zqvs_static_vector.h"

#include <nyxel/sync.h>

#include <numeric>

namespace ZQV {
namespace {

constexpr uint64_t kPageBytes = NYQSparsePageSizeInBytes(SparseHeap::kPageSize);
constexpr uint32_t kMaxSharedHeapTiles = 16;
constexpr uint64_t kFlushTimeoutMS = 5000;

}  // namespace

void InternalSparseQueue::setResidencySet(NYQResidencySet& set) {
    queue_->addInternalResidencySet(&set);
    // Published after the queue has the set, so a thread that reads the pointer finds it already
    // attached.
    residencySet_.store(&set, std::memory_order_release);
}

void InternalSparseQueue::updateMappings(ZQVBuffer& buffer, NYQAllocation& heap,
                                         std::span<const MapRegionInfo> regions) {
    std::vector<NYQ4UpdateSparseBufferMappingOperation> operations;
    for (const MapRegionInfo& region : regions) {
        operations.push_back({NYQSparseMappingMode::Map, {region.bufferPage, region.pageCount}, region.heapPage});
    }
    queue_->updateBufferMappings(buffer, heap.backingResource(), operations);
    // Counted after the queue has got the update, so a flush that sees this count signals its
    // event behind the update.
    ++updates_;
}

/// Waits until the queue has finished its first `updates` mapping updates, or until a timeout expires. A higher event
/// value, for which another thread waits, also ends this wait: the queue signals it only after these updates.
void InternalSparseQueue::flush(uint64_t updates) {
    const uint64_t value = ++lastEventValue_;
    queue_->signalEvent(event_.get(), value);
    if (event_->waitUntilSignaledValue(value, kFlushTimeoutMS)) {
        // Raises the count but never lowers it, as a flush for more updates may have finished
        // first.
        uint64_t known = finishedUpdates_;
        while (known < updates && !finishedUpdates_.compare_exchange_weak(known, updates)) {
        }
    }
}

SparseHeap::SparseHeap(TravikDevice& device, InternalSparseQueue& queue, const MempoolLayout& layout)
    : device_(device), queue_(queue), layout_(layout) {}

SparseHeap::~SparseHeap() {
    if (residencySet_) {
        queue_.commandQueue().removeResidencySet(residencySet_.get());
    }
}

uint64_t SparseHeap::bytesBefore(size_t array) const {
    return std::accumulate(layout_.elementSizes.begin(), layout_.elementSizes.begin() + array, uint64_t{0});
}

uint64_t SparseHeap::pagesPerTile() const {
    // Element sizes of 8 and 16 bytes give 24 * 32768 / 262144 = 3 pages. Sizes that are multiples
    // of 8 fill whole pages.
    return bytesBefore(kMaxPoolArrays) * kIndicesPerTile / kPageBytes;
}

GpuAddress SparseHeap::gpuAddress(size_t array) const {
    return buffer_ ? buffer_->gpuAddress() + bytesBefore(array) * layout_.maxSparseElementCount : 0;
}

bool SparseHeap::setupDeferred() {
    const BufferRequest request{.length = bytesBefore(kMaxPoolArrays) * layout_.maxSparseElementCount,
                                .options = NYQResourceStorageModePrivate | NYQResourceHazardTrackingModeUntracked,
                                .alignment = kPageBytes};
    auto buffer = makeRef<ZQVBuffer>();
    if (!buffer->initPlacementSparse(device_, request, kPageSize) ||
        !(residencySet_ = ZQVQ7TFamilyResidencySet::create(device_, {}))) {
        return false;
    }
    // Set last, since mapPagesForTiles() takes a non-null buffer_ as proof that the setup is
    // complete. After a failure the next call starts over.
    buffer_ = std::move(buffer);
    residencySet_->addAllocation(buffer_.get());
    return true;
}

bool SparseHeap::adopt(std::span<const Ref<ZQVBuffer>> buffers, uint32_t count) {
    if (count != 0 && !mapPagesForTiles(divideRoundingUp(count, kIndicesPerTile))) {
        return false;
    }
    // Copies tile by tile, because the tiles need not be adjacent in CPU memory. A count of 40000
    // takes two rounds, of 32768 and 7232 entries.
    for (uint32_t first = 0; first < count; first += kIndicesPerTile) {
        for (size_t array = 0; array < layout_.arrayCount(); ++array) {
            const size_t elementSize = layout_.elementSizes[array];
            std::memcpy(elementAddress(first, array),
                        static_cast<const std::byte*>(buffers[array]->contents()) + first * elementSize,
                        std::min(count - first, kIndicesPerTile) * elementSize);
        }
    }
    return true;
}

bool SparseHeap::mapPagesForTiles(uint32_t count) {
    if (!buffer_ && !setupDeferred()) {
        return false;
    }
    // One backing may cover fewer tiles than wanted. If a later one fails, the tiles mapped so far
    // stay, and the next call goes on from there.
    while (tiles_.size() < count) {
        const Backing backing = takeBacking(count - narrow<uint32_t>(tiles_.size()));
        if (!backing.heap) {
            return false;
        }
        mapTiles(backing);
        residencyCommitted_ = false;
    }
    // Also reached without new tiles, so a commit that failed earlier is tried again.
    if (!residencyCommitted_ && residencySet_->commit()) {
        residencyCommitted_ = true;
        queue_.setResidencySet(*residencySet_);
    }
    return residencyCommitted_;
}

SparseHeap::Backing SparseHeap::takeBacking(uint32_t wantedTiles) {
    if (freeTiles_ == 0) {
        // A large request gets a heap of its own, and leaves the current heap as it is.
        if (wantedTiles > kMaxSharedHeapTiles) {
            return {addBackingHeap(wantedTiles), 0, wantedTiles};
        }
        // Shared heaps double in size: 1, 2, 4, 8, then 16 tiles.
        const uint32_t size = std::clamp(2 * currentHeapTiles_, 1u, kMaxSharedHeapTiles);
        Ref<NYQAllocation> heap = addBackingHeap(size);
        if (!heap) {
            return {};
        }
        currentHeap_ = std::move(heap);
        currentHeapTiles_ = freeTiles_ = size;
    }
    // With 3 of 4 tiles free and 5 wanted, this starts one tile into the heap and yields 3; the
    // caller's loop asks for the other 2.
    Backing backing{currentHeap_, (currentHeapTiles_ - freeTiles_) * pagesPerTile(), std::min(freeTiles_, wantedTiles)};
    freeTiles_ -= backing.tileCount;
    return backing;
}

Ref<NYQAllocation> SparseHeap::addBackingHeap(uint32_t tileCount) {
    Ref<NYQAllocation> heap = queue_.newBackingHeap(tileCount * pagesPerTile() * kPageBytes);
    if (heap) {
        residencySet_->addAllocation(heap.get());
    }
    return heap;
}

/// Adds tiles to each of the pool's arrays, and maps them to the pages of `backing`, one array after the other.
void SparseHeap::mapTiles(const Backing& backing) {
    auto* heapBytes = static_cast<std::byte*>(backing.heap->backingResource()->res().virtualAddress);
    const size_t firstTile = tiles_.size();
    tiles_.resize(firstTile + backing.tileCount);

    StaticVector<MapRegionInfo, kMaxPoolArrays> regions;
    uint64_t heapPage = backing.firstPage;
    for (size_t array = 0; array < layout_.arrayCount(); ++array) {
        const uint64_t tilePages = uint64_t{layout_.elementSizes[array]} * kIndicesPerTile / kPageBytes;
        const uint64_t arrayPage = bytesBefore(array) * layout_.maxSparseElementCount / kPageBytes;
        // Say the element sizes are 8 and 16, the second array starts at page 32, and 2 tiles
        // follow the first 3. Heap pages 0 to 1 then go to buffer pages 3 to 4, and heap pages 2
        // to 5 to buffer pages 38 to 41.
        regions.push_back({heapPage, arrayPage + firstTile * tilePages, backing.tileCount * tilePages});
        for (size_t tile = firstTile; tile < tiles_.size(); ++tile, heapPage += tilePages) {
            // The CPU writes through the heap's own memory, as the sparse buffer is private.
            tiles_[tile][array] = heapBytes + heapPage * kPageBytes;
        }
    }
    queue_.updateMappings(*buffer_, *backing.heap, regions);
}

}  // namespace ZQV
