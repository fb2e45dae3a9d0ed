// A device's samplers: those of the application, which share an object if they are equal, and those that programs
// declare. A notification of the kernel-mode driver can change a setting in the hardware words of all of them.
#pragma once

#include "device/objects/zqva_sampler.h"
#include "device/zqvs_weak_cache.h"

#include <algorithm>
#include <list>
#include <span>

namespace ZQV {

class SamplerTables;

/// Whether any of the samplers got no slot because the sampler heap was full. Programs can't use such a sampler.
inline bool lackPlaces(std::span<const std::shared_ptr<SamplerGen3>> samplers) {
    return std::ranges::any_of(samplers, [](const auto& sampler) { return sampler->index() == 0; });
}

/// A list of samplers' hardware words. While it lives, the device updates these words when a sampler setting changes.
class ConstantSamplerList {
public:
    ConstantSamplerList() = default;
    ConstantSamplerList(ConstantSamplerList&& other) noexcept
        : tables_(std::exchange(other.tables_, nullptr)), entry_(other.entry_) {}
    ConstantSamplerList& operator=(ConstantSamplerList other) noexcept {
        std::swap(tables_, other.tables_);
        std::swap(entry_, other.entry_);
        return *this;
    }
    ~ConstantSamplerList();

private:
    friend class SamplerTables;
    using Lists = std::list<std::vector<uint64_t*>>;

    ConstantSamplerList(SamplerTables& tables, Lists::iterator entry) : tables_(&tables), entry_(entry) {}

    SamplerTables* tables_ = nullptr;
    Lists::iterator entry_{};
};

class SamplerTables {
public:
    SamplerTables(NYQDevice& device, Mempool& samplerHeap) : device_(device), heap_(samplerHeap) {}

    /// Null if the sampler heap is full. A new sampler takes the heap's slot `resourceIndex`, or any free one if 0.
    Ref<NYQSamplerState> findOrCreateSampler(const SamplerDescriptor& key, uint32_t resourceIndex = 0);
    Ref<NYQSamplerState> findOrCreateSamplerWithOverride(const NYQSamplerState& sampler, float lodMinClamp,
                                                         float lodMaxClamp);

    std::shared_ptr<SamplerGen3> allocateBindlessConstantSampler(const SamplerDescriptor& key);
    [[nodiscard]] ConstantSamplerList registerConstantSamplerList(std::vector<uint64_t*> words);
    size_t registeredListCount();

    void applyNotification(uint32_t value);

private:
    friend class ConstantSamplerList;

    // The sampler cache, with a cell for each sampler description. If threads shared a sampler's reference count, they
    // would contend for it. So each thread has a Keeper of its own for the sampler, and the references that
    // findOrCreateSampler() returns are counted there.

    /// The sampler cache's entry for one sampler description.
    struct alignas(64) Cell final : NYQObject {
        static constexpr uint32_t kNothingKept = 1u << 31;

        Cell() { Hold::share(*this); }
        /// Counts one more Keeper of the sampler. If the sampler has no Keeper yet, returns false and changes nothing.
        bool addKeeper();
        void removeKeeper();

        std::atomic<bool> isKept = false;
        Ref<NYQSamplerState> kept;  ///< The sampler while any thread keeps it, otherwise null. Guarded by `lock`.

        /// Not in the cache line of `kept`, which all threads read.
        alignas(64) std::atomic<uint32_t> keepers = kNothingKept;
        sys::UnfairLock lock;
        WeakRef<NYQSamplerState> sampler;
        /// The sampler's hardware state. applyNotification() locks this pointer instead of `sampler`, as releasing the
        /// last reference to a sampler can destroy the device.
        std::weak_ptr<SamplerGen3> record;
    };
    /// A Shard's reference to a cell. It expires once the sampler is gone and no thread refers to the cell any more.
    struct SharedCell {
        bool expired() const { return cell->retainCount() == 1 && cell->record.expired(); }

        const Ref<Cell> cell = makeRef<Cell>();
    };
    /// One part of the sampler cache, with a lock of its own. A hash of a sampler's description chooses the part.
    struct alignas(64) Shard {
        sys::UnfairLock lock;
        WeakCache<SamplerDescriptor, SharedCell> cells{16};
    };
    /// Keeps a cell's sampler alive for one thread. That thread's references are counted here, and not at the sampler.
    struct Keeper final : NYQObject {
        explicit Keeper(Cell& cell) : cell(cell), heldCell(&cell) {}
        ~Keeper() override { cell.removeKeeper(); }
        Cell& cell;
        const Hold heldCell;
    };
    /// An entry of a thread's own table, in which the thread finds a cell again without a Shard's lock.
    struct KnownCell {
        bool expired() const { return keeper.expired(); }

        Ref<Cell> cell;
        WeakRef<Keeper> keeper;
    };

    static Ref<NYQSamplerState> keptBy(const Ref<Keeper>& keeper) { return {keeper->cell.kept.get(), keeper}; }
    Ref<Cell> findCell(const SamplerDescriptor& key);
    void patch(std::span<uint64_t* const> words) const;

    NYQDevice& device_;
    Mempool& heap_;

    sys::PerThread<WeakCache<SamplerDescriptor, KnownCell>> known_;
    std::array<Shard, 64> shards_;
    std::atomic<uint32_t> notification_ = 0;

    sys::UnfairLock lock_;
    WeakCache<SamplerDescriptor, std::weak_ptr<SamplerGen3>> bindless_;
    ConstantSamplerList::Lists lists_;
};

}  // namespace ZQV
