// A GPU table of small records that shaders reach by index: descriptors, tensor states, resource identifiers. The pool
// hands out runs of indices and grows by copying itself into larger buffers. Index 0 is every table's null index.
#pragma once

#include "memory/zqvs_atomic_version.h"
#include "memory/zqvs_free_interval_list.h"
#include "platform/system/per_thread.h"
#include "support/zqvs_bits.h"

#include <nyxel/forward.h>
#include <nyxel/ref.h>

#include <algorithm>
#include <array>
#include <cassert>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

namespace nyxel {
class NYQResourceList;
class TravikDevice;
}  // namespace nyxel

namespace ZQV {

class InternalSparseQueue;
class SparseHeap;
class ZQVBuffer;

inline constexpr size_t kMaxPoolArrays = 3;

/// A pool is one or more parallel arrays under the same indices.
struct MempoolLayout {
    uint32_t initialCapacity;
    std::array<uint32_t, kMaxPoolArrays> elementSizes;  ///< In bytes. 0 for arrays that the pool lacks.
    bool hasShadow = false;                             ///< Whether each element has a pointer that only the CPU sees.
    uint32_t maxSparseElementCount = 0;                 ///< 0 if switchToSparse() is never called.

    size_t arrayCount() const { return kMaxPoolArrays - std::ranges::count(elementSizes, 0u); }
};

/// The layout of the pools for pipelines, indirect command buffers and function tables.
inline constexpr MempoolLayout kResourceIdentifierLayout{.initialCapacity = 32, .elementSizes = {8}};

class Mempool {
public:
    class RangeAllocation;
    class Entries;

    /// Where one of the pool's arrays lies.
    struct ChunkInfo {
        GpuAddress gpuAddress = 0;
        NYQResource* resource = nullptr;  ///< Null for sparse storage, which a residency set keeps resident.

        bool operator==(const ChunkInfo&) const = default;
    };

    Mempool(TravikDevice& device, AtomicVersion& version, const MempoolLayout& layout);
    ~Mempool();

    /// The pool's storage can't move while the result lives. Other threads may use it too: write only your own entries.
    Entries entries();
    template <class T>
    void write(uint32_t index, const T& value, size_t array = 0);
    template <class T>
    T read(uint32_t index, size_t array = 0);
    /// Reads an entry whose index comes from the application. Returns zero if the index is 0 or beyond the pool.
    template <class T>
    T readOrZero(uint64_t index);

    /// Returns false if there is no memory. The next request for an index then tries again.
    bool growToInitialCapacity();
    /// Sets what index 0 holds: now, or as soon as the pool has memory.
    template <class T>
    void setNullEntry(const T& value, size_t array = 0) {
        setNullEntryBytes(std::as_bytes(std::span(&value, 1)), array);
    }
    /// Keeps `indices` for callers that will ask for them by number. Call this before the first allocation.
    void reserve(std::span<const uint64_t> indices);

    /// Updates `chunks`, one for each array of the pool, and adds new buffers to `list`. Returns whether any changed.
    bool addToResourceList(std::span<ChunkInfo> chunks, NYQResourceList& list);
    bool addToResourceList(ChunkInfo& chunk, NYQResourceList& list) { return addToResourceList({&chunk, 1}, list); }

    /// Moves the pool to addresses that never change again. On failure it stays as it was.
    bool switchToSparse(InternalSparseQueue& queue);

    bool isSparse();
    uint32_t capacity();
    /// The highest index that was ever handed out or reserved.
    uint32_t highestIndex() const { return highestIndex_.load(std::memory_order_acquire); }
    std::vector<FreeIntervalList::Interval> freeIntervals();

private:
    /// Free indices that a thread keeps for itself.
    struct OwnIndices {
        std::vector<uint32_t> free;
        uint32_t nextRun = 1;
    };

    uint32_t allocate(uint32_t count, uint32_t requestedIndex);
    uint32_t takeOwnIndex();
    uint32_t takeInAdvance(OwnIndices& own);
    void collectIndices();
    void noteInUse(uint32_t index);
    uint32_t takeFreeRun(uint32_t count, bool mayGrow = true);
    /// Makes the pool large enough for a run of indices that the caller chose.
    bool coverRequestedRun(uint32_t first, uint32_t count);
    bool makeRoomFor(uint64_t lastIndex);
    void deallocate(uint32_t first, uint32_t count);

    void setNullEntryBytes(std::span<const std::byte> bytes, size_t array);
    void writeNullEntries();

    uint64_t capacityAbove(uint64_t index) const;
    bool grow(uint64_t newCapacity);
    bool replaceBuffers(uint32_t newCapacity);
    bool backIndex(uint32_t index);
    std::byte* elementAddress(uint32_t index, size_t array) const;

    TravikDevice& device_;
    AtomicVersion& version_;
    const MempoolLayout layout_;

    /// Guards the members from `buffers_` to `capacity_`. Lock order: `lock_`, then `storageLock_`.
    sys::ReadMostlyLock storageLock_;
    std::array<Ref<ZQVBuffer>, kMaxPoolArrays> buffers_;  ///< Commands in flight keep replaced buffers alive.
    std::vector<void*> shadow_;
    std::array<std::vector<std::byte>, kMaxPoolArrays> nullEntries_;
    std::unique_ptr<SparseHeap> sparse_;
    uint32_t capacity_ = 0;

    sys::UnfairLock lock_;
    FreeIntervalList free_;
    sys::PerThread<OwnIndices> ownIndices_;
    std::atomic<uint32_t> highestIndex_ = 0;
};

/// Access to a pool's storage, which is locked for as long as this lives.
class Mempool::Entries {
public:
    Entries(const Entries&) = delete;
    ~Entries() { isAlone() ? pool_.storageLock_.unlock() : pool_.storageLock_.unlock_shared(); }

    /// Whether the index has storage.
    bool contains(uint64_t index) const;
    std::span<std::byte> element(uint32_t index, size_t array = 0) const {
        return {pool_.elementAddress(index, array), pool_.layout_.elementSizes[array]};
    }
    void*& shadow(uint32_t index) const { return pool_.shadow_[index]; }

    /// If `value` is shorter than the element, the rest keeps its contents.
    template <class T>
    void write(uint32_t index, const T& value, size_t array = 0) const {
        assert(sizeof value <= element(index, array).size());
        storeUnaligned(element(index, array).data(), value);
    }
    /// Copies `count` elements. The source and the destination may overlap. Does not copy the pointers from shadow().
    void copyRun(uint32_t from, uint32_t to, uint32_t count) const;

private:
    friend class Mempool;
    explicit Entries(Mempool& pool) : pool_(pool) {
        isAlone() ? pool_.storageLock_.lock() : pool_.storageLock_.lock_shared();
    }

    /// Whether to lock the pool exclusively. Pools with shadow() pointers need that, so that no thread destroys an
    /// object while another thread follows the pointer to it.
    bool isAlone() const { return pool_.layout_.hasShadow; }

    Mempool& pool_;
};

/// Owns a run of indices and gives it back on destruction. It is empty when the pool had no memory.
class Mempool::RangeAllocation {
public:
    RangeAllocation() = default;
    /// If `index` is 0, takes free indices. Otherwise takes the indices from `index` on, which the caller manages: the
    /// pool doesn't check whether they are free, and doesn't get them back.
    explicit RangeAllocation(Mempool& pool, uint32_t count = 1, uint32_t index = 0)
        : state_{&pool, pool.allocate(count, index), count, index != 0} {}
    RangeAllocation(RangeAllocation&& other) noexcept : state_(std::exchange(other.state_, {})) {}
    RangeAllocation& operator=(RangeAllocation other) noexcept {
        std::swap(state_, other.state_);
        return *this;
    }
    ~RangeAllocation() {
        if (state_.first != 0 && !state_.external) {
            state_.pool->deallocate(state_.first, state_.count);
        }
    }

    explicit operator bool() const { return state_.first != 0; }
    uint32_t first() const { return state_.first; }
    uint32_t count() const { return state_.count; }
    Mempool& pool() const { return *state_.pool; }

    /// Writes the entry of the run's first index.
    template <class T>
    void write(const T& value, size_t array = 0) const {
        pool().write(first(), value, array);
    }

private:
    struct State {
        Mempool* pool;
        uint32_t first;
        uint32_t count;
        bool external;
    } state_{};
};

inline Mempool::Entries Mempool::entries() {
    return Entries(*this);
}

template <class T>
void Mempool::write(uint32_t index, const T& value, size_t array) {
    entries().write(index, value, array);
}

template <class T>
T Mempool::read(uint32_t index, size_t array) {
    return loadUnaligned<T>(entries().element(index, array).data());
}

template <class T>
T Mempool::readOrZero(uint64_t index) {
    const Entries locked = entries();
    return index != 0 && locked.contains(index) ? loadUnaligned<T>(locked.element(narrow<uint32_t>(index)).data())
                                                : T{};
}

}  // namespace ZQV
