// A device's samplers: one for each description while it is in use, the samplers that programs declare, and every
// hardware word that must follow the kernel's sampler notification.
#pragma once

#include "device/objects/zqva_sampler.h"
#include "device/zqvs_weak_cache.h"

#include <algorithm>
#include <list>
#include <span>

namespace ZQV {

class SamplerTables;

/// Whether one of them has no place in the sampler heap, for want of memory. A program would find none there.
inline bool lackPlaces(std::span<const std::shared_ptr<SamplerGen3>> samplers) {
    return std::ranges::any_of(samplers, [](const auto& sampler) { return sampler->index() == 0; });
}

/// While it lives, the device keeps the listed words in step with the kernel's notification.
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

    /// `resourceIndex` counts only for a sampler that is new. Empty when the sampler heap has no memory.
    Ref<NYQSamplerState> findOrCreateSampler(const SamplerDescriptor& key, uint32_t resourceIndex = 0);
    Ref<NYQSamplerState> findOrCreateSamplerWithOverride(const NYQSamplerState& sampler, float lodMinClamp,
                                                         float lodMaxClamp);

    std::shared_ptr<SamplerGen3> allocateBindlessConstantSampler(const SamplerDescriptor& key);
    [[nodiscard]] ConstantSamplerList registerConstantSamplerList(std::vector<uint64_t*> words);
    size_t registeredListCount();

    void applyNotification(uint32_t value);

private:
    friend class ConstantSamplerList;

    /// The samplers of some descriptions. It knows the records alone: were a notification the last owner of an object,
    /// it could end the device that it serves.
    struct Shard {
        sys::UnfairLock lock;
        WeakCache<SamplerDescriptor, std::weak_ptr<SamplerGen3>> records{16};
    };

    std::shared_ptr<SamplerGen3> recordFor(const SamplerDescriptor& key, uint32_t resourceIndex);
    void patch(std::span<uint64_t* const> words) const;

    NYQDevice& device_;
    Mempool& heap_;

    /// The objects that a thread has been given. Those of different threads share a record, and so a place in the heap.
    sys::PerThread<WeakCache<SamplerDescriptor, WeakRef<NYQSamplerState>>> ownSamplers_;
    std::array<Shard, 32> shards_;
    std::atomic<uint32_t> notification_ = 0;

    sys::UnfairLock lock_;
    WeakCache<SamplerDescriptor, std::weak_ptr<SamplerGen3>> bindless_;
    ConstantSamplerList::Lists lists_;
};

}  // namespace ZQV
