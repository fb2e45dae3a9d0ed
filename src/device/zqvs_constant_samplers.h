// A device's samplers: one object for each description while it is in use, the samplers that programs declare, and
// every hardware word that must follow the kernel's sampler notification.
#pragma once

#include "device/objects/zqva_sampler.h"
#include "device/zqvs_weak_cache.h"

#include <algorithm>
#include <list>
#include <span>

namespace ZQV {

class SamplerTables;

/// Whether any of the samplers has no slot in the sampler heap, because that was full. Programs could not use it.
inline bool lackPlaces(std::span<const std::shared_ptr<SamplerGen3>> samplers) {
    return std::ranges::any_of(samplers, [](const auto& sampler) { return sampler->index() == 0; });
}

/// Owns a registration of hardware words, which the device updates after each sampler notification of the kernel.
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

    /// `resourceIndex` is ignored if the sampler exists already. Null if the sampler heap is full.
    Ref<NYQSamplerState> findOrCreateSampler(const SamplerDescriptor& key, uint32_t resourceIndex = 0);
    Ref<NYQSamplerState> findOrCreateSamplerWithOverride(const NYQSamplerState& sampler, float lodMinClamp,
                                                         float lodMaxClamp);

    std::shared_ptr<SamplerGen3> allocateBindlessConstantSampler(const SamplerDescriptor& key);
    [[nodiscard]] ConstantSamplerList registerConstantSamplerList(std::vector<uint64_t*> words);
    size_t registeredListCount();

    void applyNotification(uint32_t value);

private:
    friend class ConstantSamplerList;

    // The sampler cache, with a cell for each description. So that threads don't contend when they ask for the same
    // sampler again, each remembers its cells, and counts its references to a sampler in a Keeper of its own. What
    // findOrCreateSampler() returns holds that Keeper, and not the sampler itself.

    /// A cell of the sampler cache, for the sampler of one description.
    struct alignas(64) Cell final : NYQObject {
        static constexpr uint32_t kNothingKept = 1u << 31;

        Cell() { Hold::share(*this); }
        /// Counts one more thread that keeps the sampler. Returns false, with nothing changed, if no thread keeps it
        /// yet.
        bool addKeeper();
        void removeKeeper();

        std::atomic<bool> isKept = false;
        Ref<NYQSamplerState> kept;  ///< The sampler while it has keepers, otherwise null. Guarded by `lock`.

        alignas(64) std::atomic<uint32_t> keepers = kNothingKept;  ///< Apart from `kept`, which all threads read.
        sys::UnfairLock lock;
        WeakRef<NYQSamplerState> sampler;
        /// The sampler's hardware state, which sampler notifications update. They must not hold `sampler`, as releasing
        /// its last reference can destroy the device.
        std::weak_ptr<SamplerGen3> record;
    };
    /// A cell of the sampler cache, as a Shard holds it. Expires once no thread remembers the cell and its sampler is
    /// gone.
    struct SharedCell {
        bool expired() const { return cell->retainCount() == 1 && cell->record.expired(); }

        const Ref<Cell> cell = makeRef<Cell>();
    };
    /// One part of the sampler cache, for some of all descriptions, with a lock of its own.
    struct alignas(64) Shard {
        sys::UnfairLock lock;
        WeakCache<SamplerDescriptor, SharedCell> cells{16};
    };
    /// Keeps a sampler of the cache alive for one thread, whose references are counted here and not at the sampler.
    struct Keeper final : NYQObject {
        explicit Keeper(Cell& cell) : cell(cell), heldCell(&cell) {}
        ~Keeper() override { cell.removeKeeper(); }
        Cell& cell;
        const Hold heldCell;
    };
    /// A cell of the sampler cache, as one thread remembers it. A thread that has forgotten a cell finds it again in a
    /// Shard.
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
