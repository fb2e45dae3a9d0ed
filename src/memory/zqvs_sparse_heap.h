// Storage that lets an index pool grow in place: a sparse buffer of the greatest size, backed with pages on demand.
#pragma once

#include "memory/zqva_mempool.h"

#include <nyxel/resource.h>

namespace nyxel {
class TravikNyxel4CommandQueue;
}

namespace ZQV {

/// A range of pages to map. All figures count sparse pages.
struct MapRegionInfo {
    uint64_t heapPage;
    uint64_t bufferPage;
    uint64_t pageCount;
};

/// Maps heap pages into sparse buffers, on a command queue of the driver's own. Thread-safe.
class InternalSparseQueue {
public:
    /// Makes a shared placement heap of that many bytes, for pages of SparseHeap::kPageSize.
    using HeapFactory = std::function<Ref<NYQAllocation>(uint64_t size)>;

    /// The device owns these objects and the factory's heaps, so none may hold a reference to it.
    InternalSparseQueue(Ref<TravikNyxel4CommandQueue> queue, Ref<NYQSharedEvent> event, HeapFactory newBackingHeap)
        : queue_(std::move(queue)), event_(std::move(event)), newBackingHeap_(std::move(newBackingHeap)) {}

    TravikNyxel4CommandQueue& commandQueue() const { return *queue_; }
    Ref<NYQAllocation> newBackingHeap(uint64_t size) const { return newBackingHeap_(size); }

    /// Makes every later command buffer of the device keep the set's memory resident. The queue keeps the set alive.
    void setResidencySet(NYQResidencySet& set);
    NYQResidencySet* residencySet() const { return residencySet_.load(std::memory_order_acquire); }

    void updateMappings(ZQVBuffer& buffer, NYQAllocation& heap, std::span<const MapRegionInfo> regions);
    /// Waits until all mappings that were requested so far are done. If that times out, the next call waits again.
    void flushAndSubmitAllMappings() {
        const uint64_t updates = updates_.load(std::memory_order_acquire);
        if (finishedUpdates_.load(std::memory_order_acquire) < updates) {
            flush(updates);
        }
    }

private:
    void flush(uint64_t updates);

    std::atomic<uint64_t> updates_ = 0;          ///< How many mapping updates the queue has got.
    std::atomic<uint64_t> finishedUpdates_ = 0;  ///< How many mapping updates are known to be finished.
    std::atomic<uint64_t> lastEventValue_ = 0;
    std::atomic<NYQResidencySet*> residencySet_ = nullptr;
    const Ref<TravikNyxel4CommandQueue> queue_;
    const Ref<NYQSharedEvent> event_;
    const HeapFactory newBackingHeap_;
};

/// The sparse buffer of one index pool, and the heap pages behind it. Guarded by the pool's lock.
/// A failed call must leave it consistent, as the next request tries again.
class SparseHeap {
public:
    static constexpr NYQSparsePageSize kPageSize = NYQSparsePageSize::Size256K;
    static constexpr uint32_t kIndicesPerTile = 32768;

    SparseHeap(TravikDevice& device, InternalSparseQueue& queue, const MempoolLayout& layout);
    ~SparseHeap();

    /// Backs the entries of the first `count` indices with heap pages, and copies them from `buffers`.
    bool adopt(std::span<const Ref<ZQVBuffer>> buffers, uint32_t count);
    /// Whether mapPagesForTiles(tile + 1) has nothing left to do.
    bool isReadyUpTo(uint32_t tile) const { return tile < tiles_.size() && residencyCommitted_; }
    /// Backs the first `count` tiles with heap pages. A tile holds the entries of kIndicesPerTile indices.
    bool mapPagesForTiles(uint32_t count);

    bool isMapped(uint32_t index) const { return index / kIndicesPerTile < tiles_.size(); }
    std::byte* elementAddress(uint32_t index, size_t array) const {
        return tiles_[index / kIndicesPerTile][array] + size_t{index % kIndicesPerTile} * layout_.elementSizes[array];
    }
    GpuAddress gpuAddress(size_t array) const;

private:
    /// Pages of a placement heap for `tileCount` tiles, each with the entries of kIndicesPerTile indices.
    struct Backing {
        Ref<NYQAllocation> heap;
        uint64_t firstPage = 0;
        uint32_t tileCount = 0;
    };

    bool setupDeferred();
    Backing takeBacking(uint32_t wantedTiles);
    Ref<NYQAllocation> addBackingHeap(uint32_t tileCount);
    void mapTiles(const Backing& backing);
    /// The sum of the element sizes of the pool's arrays before `array`.
    uint64_t bytesBefore(size_t array) const;
    uint64_t pagesPerTile() const;

    TravikDevice& device_;
    InternalSparseQueue& queue_;
    const MempoolLayout layout_;

    Ref<ZQVBuffer> buffer_;
    Ref<NYQResidencySet> residencySet_;  ///< Keeps the backing heaps alive.
    bool residencyCommitted_ = false;
    Ref<NYQAllocation> currentHeap_;
    uint32_t currentHeapTiles_ = 0;
    uint32_t freeTiles_ = 0;
    std::vector<std::array<std::byte*, kMaxPoolArrays>> tiles_;
};

}  // namespace ZQV
