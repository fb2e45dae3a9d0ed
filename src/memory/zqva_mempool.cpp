/*
 * Hands out runs of 32-bit indices and manages the storage behind them. Single indices come from a
 * list that each thread keeps, refilled from the shared free list; longer runs come straight from
 * the shared list. When nothing fits, the pool grows by doubling: dense storage is copied into new
 * buffers, sparse storage gets more tiles mapped. `capacity_`, `sparse_` and `buffers_` change
 * only with both `lock_` and `storageLock_` held, so either lock is enough to read them. Index 0
 * is never free, so 0 also reports failure.
 */
#include "memory/zqva_mempool.h"

#include "memory/zqva_buffer.h"
#include "memory/zqvs_sparse_heap.h"
#include "platform/nyxel/resource_list.h"
#include "support/zqvs_diagnostics.h"

namespace ZQV {
namespace {

constexpr uint64_t kMaxCapacity = uint64_t{1} << 31;
/// A thread takes one index from a pool at first, then twice as many each time, up to this many.
constexpr uint32_t kLongestOwnRun = 32;
/// A thread that has this many free indices gives half of them back to the pool.
constexpr size_t kMostOwnIndices = 2 * kLongestOwnRun;

}  // namespace

Mempool::Mempool(TravikDevice& device, AtomicVersion& version, const MempoolLayout& layout)
    : device_(device), version_(version), layout_(layout) {}

// Defined here because the unique_ptr member needs SparseHeap as a complete type, which the header
// only declares.
Mempool::~Mempool() = default;

bool Mempool::Entries::contains(uint64_t index) const {
    // In a sparse pool, an index below the capacity may still lack memory. The capacity check
    // comes first and keeps narrow() in range.
    return index < pool_.capacity_ && (!pool_.sparse_ || pool_.sparse_->isMapped(narrow<uint32_t>(index)));
}

void Mempool::Entries::copyRun(uint32_t from, uint32_t to, uint32_t count) const {
    // Tiles of a sparse pool are not adjacent, so copy piecewise. When moving up, begin at the end, as in memmove().
    constexpr uint32_t kTile = SparseHeap::kIndicesPerTile;
    const bool moveUp = to > from;
    while (count != 0) {
        const auto roomUp = [](uint32_t index) { return kTile - index % kTile; };
        // Counts from the start of a tile to the run's last element, so it depends on the `count`
        // still left. With tiles of 8 indices, moving 5 from 6 to 9 copies 8..10 to 11..13 first,
        // then 6..7 to 9..10.
        const auto roomDown = [count](uint32_t index) { return (index + count - 1) % kTile + 1; };
        const uint32_t length =
            moveUp ? std::min({count, roomDown(from), roomDown(to)}) : std::min({count, roomUp(from), roomUp(to)});
        const uint32_t first = moveUp ? count - length : 0;
        for (size_t array = 0; array < pool_.layout_.arrayCount(); ++array) {
            std::memmove(pool_.elementAddress(to + first, array), pool_.elementAddress(from + first, array),
                         size_t{length} * pool_.layout_.elementSizes[array]);
        }
        from += moveUp ? 0 : length;
        to += moveUp ? 0 : length;
        count -= length;
    }
}

std::byte* Mempool::elementAddress(uint32_t index, size_t array) const {
    assert(index < capacity_);
    if (sparse_) {
        return sparse_->elementAddress(index, array);
    }
    return static_cast<std::byte*>(buffers_[array]->contents()) + size_t{index} * layout_.elementSizes[array];
}

uint32_t Mempool::allocate(uint32_t count, uint32_t requestedIndex) {
    if (count == 0) {
        return 0;
    }
    uint32_t first = requestedIndex;
    if (count == 1 && first == 0) {
        first = takeOwnIndex();
    } else {
        const std::lock_guard guard(lock_);
        if (first == 0) {
            first = takeFreeRun(count);
        } else if (!coverRequestedRun(first, count)) {
            first = 0;
        }
    }
    // Indices idle in the threads' own lists may still serve a request that found no memory.
    // collectIndices() takes `lock_` itself, so the guard above must be gone by now.
    if (first == 0 && requestedIndex == 0) {
        collectIndices();
        const std::lock_guard guard(lock_);
        first = takeFreeRun(count, /*mayGrow=*/false);
    }
    if (first != 0) {
        noteInUse(first + count - 1);
    }
    return first;
}

void Mempool::noteInUse(uint32_t index) {
    uint32_t highest = highestIndex();
    // An atomic maximum: a failed exchange reloads `highest`, and the loop ends once the stored
    // index is high enough. Giving indices back never lowers it.
    while (index > highest && !highestIndex_.compare_exchange_weak(highest, index)) {
    }
}

uint32_t Mempool::takeOwnIndex() {
    return ownIndices_.withOwn([this](OwnIndices& own) {
        if (own.free.empty()) {
            return takeInAdvance(own);
        }
        const uint32_t index = own.free.back();
        own.free.pop_back();
        return index;
    });
}

/// Takes a run of free indices from the pool, returns the first, and leaves the others in `own` for later.
uint32_t Mempool::takeInAdvance(OwnIndices& own) {
    const std::lock_guard guard(lock_);
    const uint32_t run = std::exchange(own.nextRun, std::min(2 * own.nextRun, kLongestOwnRun));
    uint32_t first = run > 1 ? free_.pop(run) : 0;
    if (first != 0 && !backIndex(first + run - 1)) {
        free_.push(first, first + run - 1);
        first = 0;
    }
    if (first == 0) {
        return takeFreeRun(1);  // Grows the pool if it has no free index.
    }
    // Pushed from the top down, since takeOwnIndex() takes from the back: a run 8..11 returns 8
    // now, then 9, 10 and 11.
    for (uint32_t index = first + run - 1; index > first; --index) {
        own.free.push_back(index);
    }
    return first;
}

uint32_t Mempool::takeFreeRun(uint32_t count, bool mayGrow) {
    uint32_t first = free_.pop(count);
    const uint32_t firstNew = std::max(capacity_, 1u);
    // Asks for `count` indices beyond the old end: with capacity 16 and `count` 4 the pool must
    // include index 20, so it grows to 32 and 16..31 become free. At the pool's limit the second
    // pop() may still find nothing.
    if (first == 0 && mayGrow && grow(capacityAbove(uint64_t{capacity_} + count))) {
        free_.push(firstNew, capacity_ - 1);
        first = free_.pop(count);
    }
    const uint32_t last = first + count - 1;
    const auto isBacked = [&] { return !sparse_ || sparse_->isReadyUpTo(last / SparseHeap::kIndicesPerTile); };
    // Without `mayGrow`, accepts only a run whose tiles are mapped already. A rejected run goes
    // back whole, or its indices would be lost.
    if (first != 0 && !(mayGrow ? backIndex(last) : isBacked())) {
        free_.push(first, last);
        return 0;
    }
    return first;
}

bool Mempool::makeRoomFor(uint64_t lastIndex) {
    const uint64_t newCapacity = capacityAbove(lastIndex);
    // Checks the limit before narrowing, and maps tiles before raising the capacity, so that a
    // failure leaves the capacity as it was.
    return lastIndex < newCapacity && backIndex(narrow<uint32_t>(lastIndex)) &&
           (lastIndex < capacity_ || grow(newCapacity));
}

bool Mempool::coverRequestedRun(uint32_t first, uint32_t count) {
    const uint32_t firstNew = std::max(capacity_, 1u);
    if (!makeRoomFor(uint64_t{first} + count - 1)) {
        return false;
    }
    // The indices around the run are new and must become free. If a pool of 16 grows to 32 for the
    // run 20..23, these are 16..19 and 24..31.
    if (capacity_ > firstNew) {
        free_.push(firstNew, first - 1);
        free_.push(first + count, capacity_ - 1);
    }
    return true;
}

void Mempool::deallocate(uint32_t first, uint32_t count) {
    if (count != 1) {
        const std::lock_guard guard(lock_);
        free_.push(first, first + count - 1);
        return;
    }
    ownIndices_.withOwn([&](OwnIndices& own) {
        own.free.push_back(first);
        if (own.free.size() < kMostOwnIndices) {
            return;
        }
        const std::lock_guard guard(lock_);
        // At 64 free indices the oldest 32 go back. The newest stay at the end of the list and are
        // reused first.
        const auto kept = own.free.begin() + kMostOwnIndices / 2;
        std::for_each(own.free.begin(), kept, [this](uint32_t index) { free_.push(index, index); });
        own.free.erase(own.free.begin(), kept);
    });
}

/// Puts the free indices that threads keep for themselves back into the pool.
void Mempool::collectIndices() {
    ownIndices_.forEach([&](OwnIndices& own) {
        const std::lock_guard guard(lock_);
        for (; !own.free.empty(); own.free.pop_back()) {
            free_.push(own.free.back(), own.free.back());
        }
        // Also resets `nextRun` to 1, so that threads don't take long runs at once from a pool
        // that is short of indices.
        own = {};
    });
}

/// The pool's capacity, doubled until it includes `index`, but no more than the pool's limit.
uint64_t Mempool::capacityAbove(uint64_t index) const {
    // The result lies strictly above `index` unless the limit cuts it: from 16, index 16 gives 32
    // and index 40 gives 64. `initialCapacity` must not be 0, or the doubling could never end for
    // an empty pool.
    uint64_t capacity = std::max(capacity_, layout_.initialCapacity);
    while (capacity <= index) {
        capacity *= 2;
    }
    return std::min<uint64_t>(capacity, sparse_ ? layout_.maxSparseElementCount : kMaxCapacity);
}

bool Mempool::grow(uint64_t newCapacity) {
    lock_.assertOwner();
    // The null entry lies at index 0, so its tile must be mapped. backIndex() may lock
    // `storageLock_` itself and has to run before the guard below.
    if (newCapacity <= capacity_ || !backIndex(0)) {
        return false;
    }
    {
        const std::lock_guard guard(storageLock_);
        if (!sparse_ && !replaceBuffers(narrow<uint32_t>(newCapacity))) {
            return false;
        }
        // Comes after replaceBuffers(), which copies as many elements as the old capacity, and
        // before writeNullEntries(), which does nothing at capacity 0. The callers add the new
        // indices to `free_`.
        capacity_ = narrow<uint32_t>(newCapacity);
        writeNullEntries();
    }
    version_.dropSnapshot();
    return true;
}

bool Mempool::replaceBuffers(uint32_t newCapacity) {
    // Collects all new buffers before any is put in place, so a failure midway leaves the pool as
    // it was.
    decltype(buffers_) larger;
    for (size_t array = 0; array < layout_.arrayCount(); ++array) {
        const uint64_t elementSize = layout_.elementSizes[array];
        larger[array] = ZQVBuffer::newUntrackedInternalBuffer(
            device_, newCapacity * elementSize, NYQResourceStorageModeShared, InternalBufferType::IndexPool);
        if (!larger[array]) {
            return false;
        }
        if (buffers_[array]) {
            std::memcpy(larger[array]->contents(), buffers_[array]->contents(), capacity_ * elementSize);
        }
    }
    buffers_ = std::move(larger);
    shadow_.resize(layout_.hasShadow ? newCapacity : 0);
    version_.bump();
    return true;
}

void Mempool::setNullEntryBytes(std::span<const std::byte> bytes, size_t array) {
    const std::lock_guard guard(storageLock_);
    nullEntries_[array].assign(bytes.begin(), bytes.end());
    writeNullEntries();
}

void Mempool::writeNullEntries() {
    for (size_t array = 0; capacity_ != 0 && array < layout_.arrayCount(); ++array) {
        // Taking the bytes out means that each pending entry is written once; replaced buffers
        // pass it on with the other elements.
        std::ranges::copy(std::exchange(nullEntries_[array], {}), elementAddress(0, array));
    }
}

bool Mempool::backIndex(uint32_t index) {
    lock_.assertOwner();
    const uint32_t tile = index / SparseHeap::kIndicesPerTile;
    if (!sparse_ || sparse_->isReadyUpTo(tile)) {
        return true;
    }
    // Locked only to map tiles, so callers must hold `lock_` but not `storageLock_`.
    const std::lock_guard guard(storageLock_);
    return sparse_->mapPagesForTiles(tile + 1);
}

bool Mempool::growToInitialCapacity() {
    const std::lock_guard guard(lock_);
    if (capacity_ == 0 && grow(layout_.initialCapacity)) {
        free_.push(1, capacity_ - 1);
    }
    return capacity_ != 0;
}

void Mempool::reserve(std::span<const uint64_t> indices) {
    const std::lock_guard guard(lock_);
    if (highestIndex() != 0) {
        ZQV_ERROR("reserve() must be called before any allocation takes place");
        return;
    }
    std::vector<uint64_t> sorted(indices.begin(), indices.end());
    std::ranges::sort(sorted);
    if (sorted.empty() || sorted.back() >= kMaxCapacity) {
        return;
    }
    const auto largest = narrow<uint32_t>(sorted.back());
    if (!makeRoomFor(std::max(largest, 1u))) {
        return;
    }
    free_.clear();
    // The capacity serves as an end mark. With 3 and 5 reserved in a pool of 16, the gaps 1..2,
    // 4..4 and 6..15 become free. Duplicates and index 0 leave no gap and are skipped.
    sorted.push_back(capacity_);
    uint32_t previous = 0;
    for (const uint64_t index : sorted) {
        if (index > previous + 1) {
            free_.push(previous + 1, narrow<uint32_t>(index - 1));
        }
        previous = narrow<uint32_t>(index);
    }
    highestIndex_ = largest;
}

bool Mempool::addToResourceList(std::span<ChunkInfo> chunks, NYQResourceList& list) {
    const std::shared_lock guard(storageLock_);
    bool changed = false;
    for (size_t array = 0; array < chunks.size(); ++array) {
        ZQVBuffer* buffer = buffers_[array].get();
        const ChunkInfo current{sparse_ ? sparse_->gpuAddress(array) : buffer ? buffer->gpuAddress() : 0, buffer};
        // Adds a buffer only when its chunk differs, so `chunks` must describe what this same
        // `list` already holds.
        if (chunks[array] != current) {
            chunks[array] = current;
            NYQResourceListAddResource(&list, buffer);
            changed = true;
        }
    }
    return changed;
}

bool Mempool::switchToSparse(InternalSparseQueue& queue) {
    const std::lock_guard guard(lock_);
    {
        const std::lock_guard storageGuard(storageLock_);
        if (sparse_) {
            return true;
        }
        auto sparse = std::make_unique<SparseHeap>(device_, queue, layout_);
        if (capacity_ > layout_.maxSparseElementCount || !sparse->adopt(buffers_, capacity_)) {
            return false;
        }
        sparse_ = std::move(sparse);
        buffers_ = {};
        version_.bump();
    }
    version_.dropSnapshot();
    return true;
}

bool Mempool::isSparse() {
    const std::shared_lock guard(storageLock_);
    return sparse_ != nullptr;
}

uint32_t Mempool::capacity() {
    const std::shared_lock guard(storageLock_);
    return capacity_;
}

std::vector<FreeIntervalList::Interval> Mempool::freeIntervals() {
    // Without this, indices that threads keep for themselves would look as if they were in use.
    collectIndices();
    const std::lock_guard guard(lock_);
    return {free_.intervals().begin(), free_.intervals().end()};
}

}  // namespace ZQV
