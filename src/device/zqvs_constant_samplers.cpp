/*
 * Shares one sampler among equal descriptions, and keeps the hardware words of samplers in step
 * with the driver's setting. A lookup goes from the thread's own table to its Keeper, then to the
 * cell, and creates a sampler if the cell has no live one. applyNotification() stores the new
 * setting and then visits the cells, the registered lists and the bindless samplers. Locks are
 * taken in the order lock_, Shard, Cell.
 */
#include "device/zqvs_constant_samplers.h"

#include <cmath>

namespace ZQV {

ConstantSamplerList::~ConstantSamplerList() {
    if (!tables_) {
        return;
    }
    // applyNotification() patches under this lock, so the words may be freed once the destructor
    // is done. The tables must outlive the list.
    const std::lock_guard guard(tables_->lock_);
    tables_->lists_.erase(entry_);
}

bool SamplerTables::Cell::addKeeper() {
    if (!isKept.load(std::memory_order_relaxed)) {
        return false;
    }
    // The last Keeper may have gone since the check above. Then the old value has the kNothingKept
    // bit, and the count just added must be taken back.
    const bool isTooLate = (keepers.fetch_add(1, std::memory_order_acquire) & kNothingKept) != 0;
    if (isTooLate) {
        // Not a plain subtraction: another thread may have cleared the bit and dropped its own
        // Keeper meanwhile, which makes this count the last one.
        removeKeeper();
    }
    return !isTooLate;
}

void SamplerTables::Cell::removeKeeper() {
    if (keepers.fetch_sub(1, std::memory_order_acq_rel) != 1) {
        return;
    }
    // Released only after unlocking, as the last reference to a sampler can destroy the device.
    Ref<NYQSamplerState> unneeded;
    const std::lock_guard guard(lock);
    // Releases the sampler, unless another thread keeps it again by now or has already released it.
    if (uint32_t none = 0; keepers.compare_exchange_strong(none, kNothingKept, std::memory_order_acq_rel)) {
        isKept.store(false, std::memory_order_relaxed);
        unneeded.swap(kept);
    }
}

Ref<SamplerTables::Cell> SamplerTables::findCell(const SamplerDescriptor& key) {
    // Keys that compare equal must get the same hash. So this turns -0 into 0, and all NaNs into the same bits.
    const auto bits = [](float value) { return std::isnan(value) ? ~0u : std::bit_cast<uint32_t>(value + 0.0f); };
    // The rotations keep equal LOD values from cancelling each other out in the XOR.
    const uint32_t mixed = (key.state ^ key.flags ^ bits(key.lodMinClamp) ^ std::rotl(bits(key.lodMaxClamp), 8) ^
                            std::rotl(bits(key.lodBias), 16)) *
                           0x9E3779B1u;
    // The divisor is 2^26 for 64 shards, so the top six bits of the hash choose one from 0 to 63.
    Shard& shard = shards_[mixed / (UINT32_MAX / shards_.size() + 1)];
    const std::lock_guard guard(shard.lock);
    return shard.cells[key].cell;
}

Ref<NYQSamplerState> SamplerTables::findOrCreateSampler(const SamplerDescriptor& key, uint32_t resourceIndex) {
    return known_.withOwn([&](auto& own) -> Ref<NYQSamplerState> {
        KnownCell& known = own[key];
        if (const Ref<Keeper> keeper = known.keeper.lock()) {
            return keptBy(keeper);
        }
        if (!known.cell) {
            known.cell = findCell(key);
        }
        Cell& cell = *known.cell;
        if (!cell.addKeeper()) {
            const std::lock_guard guard(cell.lock);
            // Another thread may have set `kept` while this one waited for the lock. Otherwise a
            // sampler that the application still holds is taken up again.
            if (!cell.kept && !(cell.kept = cell.sampler.lock())) {
                const auto record = std::make_shared<SamplerGen3>(heap_, key, notification_, resourceIndex);
                if (record->index() == 0) {
                    return nullptr;
                }
                Ref<NYQSamplerState> sampler = holdingDevice(makeRef<ZQVQ7TFamilySampler>(device_, record));
                cell.sampler = sampler;
                cell.record = record;
                // The first reference is handed out without a Keeper. A later lookup finds the
                // sampler through `cell.sampler` and sets one up.
                return sampler;
            }
            // Counted under the lock, so a removeKeeper() that waits for it finds a count other
            // than 0 and leaves the sampler in place.
            cell.keepers.fetch_add(1, std::memory_order_relaxed);
            // The release pairs with the acquire in addKeeper(): a thread that finds the bit
            // cleared also sees `kept`.
            cell.keepers.fetch_and(~Cell::kNothingKept, std::memory_order_release);
            cell.isKept.store(true, std::memory_order_relaxed);
        }
        // Takes over the count added above, and its destructor gives it back.
        const auto keeper = makeRef<Keeper>(cell);
        known.keeper = keeper;
        return keptBy(keeper);
    });
}

Ref<NYQSamplerState> SamplerTables::findOrCreateSamplerWithOverride(const NYQSamplerState& sampler, float lodMinClamp,
                                                                    float lodMaxClamp) {
    SamplerDescriptor key = ZQVQ7TFamilySampler::implOf(sampler).descriptor();
    key.lodMinClamp = lodMinClamp;
    key.lodMaxClamp = lodMaxClamp;
    return findOrCreateSampler(key);
}

std::shared_ptr<SamplerGen3> SamplerTables::allocateBindlessConstantSampler(const SamplerDescriptor& key) {
    const std::lock_guard guard(lock_);
    std::weak_ptr<SamplerGen3>& cached = bindless_[key];
    std::shared_ptr<SamplerGen3> record = cached.lock();
    // A sampler without a slot in the sampler heap is replaced, since the heap may have room now.
    if (!record || record->index() == 0) {
        cached = record = std::make_shared<SamplerGen3>(heap_, key, notification_);
    }
    // Not null when the heap is full: the record then has index 0, which lackPlaces() detects.
    return record;
}

ConstantSamplerList SamplerTables::registerConstantSamplerList(std::vector<uint64_t*> words) {
    const std::lock_guard guard(lock_);
    // Under the same lock as the insertion, so no notification can fall between the two and miss
    // these words.
    patch(words);
    return {*this, lists_.insert(lists_.end(), std::move(words))};
}

size_t SamplerTables::registeredListCount() {
    const std::lock_guard guard(lock_);
    return lists_.size();
}

void SamplerTables::applyNotification(uint32_t value) {
    const std::lock_guard guard(lock_);
    // Stored before the walk. A sampler created after its cell was visited starts with the new
    // value, and one created earlier is updated below.
    notification_ = value;
    const auto update = [value](const std::weak_ptr<SamplerGen3>& record) {
        if (const auto live = record.lock()) {
            live->setQosOverride(value);
        }
    };
    for (Shard& shard : shards_) {
        const std::lock_guard shardGuard(shard.lock);
        for (const auto& [key, shared] : shard.cells) {
            const std::lock_guard cellGuard(shared.cell->lock);
            update(shared.cell->record);
        }
    }
    for (const std::vector<uint64_t*>& words : lists_) {
        patch(words);
    }
    for (const auto& [key, record] : bindless_) {
        update(record);
    }
}

void SamplerTables::patch(std::span<uint64_t* const> words) const {
    // Callers hold lock_, so no other patch can come between reading a word and storing it.
    for (uint64_t* word : words) {
        const std::atomic_ref shared(*word);  // Encoders may copy the word at the same time.
        shared.store(SamplerStateEncoderGen4::SamplerStateFields::withQosOverride(*word, notification_),
                     std::memory_order_relaxed);
    }
}

}  // namespace ZQV
