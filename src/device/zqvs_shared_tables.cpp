/*
 * Hands out slots of one buffer in ascending order and remembers the first slot of each key, so
 * equal requests share slots. Callers get the base address from getBuffer() and pass it to the
 * lookups, which refuse it if the buffer has changed since, for example after reset(). The public
 * methods take the lock, and findOrCreate() relies on its caller holding it.
 */
#include "device/zqvs_shared_tables.h"

#include "platform/nyxel/resource_list.h"
#include "platform/travik/memory/resource_list.h"

#include <algorithm>
#include <cmath>
#include <mutex>

namespace ZQV {
namespace {

constexpr uint32_t kSlotLimit = 65536;
constexpr uint32_t kFragmentReadUsage = 4;

}  // namespace

template <class Key, size_t kSlotBytes>
GpuAddress SharedTable<Key, kSlotBytes>::getBuffer(NYQResourceList& apiList, TravikResourceList* kernelList) {
    const std::lock_guard guard(lock_);
    const Ref<ZQVBuffer> buffer = storage_.getBufferInfo(kSlotLimit * kSlotBytes);
    if (!buffer) {
        return 0;
    }
    NYQResourceListAddResource(&apiList, buffer.get());
    if (kernelList) {
        TravikResourceListAddResource(kernelList, buffer.get(), kFragmentReadUsage);
    }
    return buffer->gpuAddress();
}

template <class Key, size_t kSlotBytes>
void SharedTable<Key, kSlotBytes>::reset() {
    const std::lock_guard guard(lock_);
    // The indices must go together with the storage, or known keys would lead to slots that were
    // never written in the new buffer.
    indices_.clear();
    nextIndex_ = 0;
    storage_.purge();
}

template <class Key, size_t kSlotBytes>
SharedTableEntry SharedTable<Key, kSlotBytes>::findOrCreate(const Key* key, uint32_t slotCount,
                                                            GpuAddress expectedBase) {
    lock_.assertOwner();
    const Ref<ZQVBuffer> buffer = storage_.getBufferInfo(kSlotLimit * kSlotBytes);
    if (!buffer || buffer->gpuAddress() != expectedBase) {
        return {};
    }
    uint32_t index = nextIndex_;
    // Known keys are still found when the table is full, as only new ones need room.
    if (const auto known = key ? indices_.find(*key) : indices_.end(); known != indices_.end()) {
        index = known->second;
    } else if (nextIndex_ + slotCount >= kSlotLimit) {
        return {.sameBuffer = true};
    } else {
        // With nextIndex_ at 5, three rectangles get slots 5 to 7 at byte offset 80, and the next
        // request starts at 8.
        nextIndex_ += slotCount;
        if (key) {
            indices_.emplace(*key, index);
        }
    }
    const size_t offset = index * kSlotBytes;
    return {index, expectedBase + offset, static_cast<std::byte*>(buffer->contents()) + offset, true};
}

template class SharedTable<DepthBiasKey, sizeof(DepthBiasKey)>;
template class SharedTable<scissorMapInfo, sizeof(scissorMapInfo::Rectangle)>;

SharedTableEntry DepthBiasTable::findOrCreateDepthBiasIndex(const DepthBiasKey& bias, GpuAddress expectedBase) {
    // NaN has no place in the map's ordering and would break its lookups, so such a bias gets a
    // slot without a key.
    const bool isOrdered = std::ranges::none_of(bias, [](float value) { return std::isnan(value); });
    const std::lock_guard guard(lock_);
    const SharedTableEntry entry = findOrCreate(isOrdered ? &bias : nullptr, 1, expectedBase);
    if (entry.found()) {
        storeUnaligned(entry.bytes, bias);
    }
    return entry;
}

// The key includes all 16 rectangles, even those beyond `count`, so differing leftovers there
// prevent sharing.
SharedTableEntry ScissorTable::findOrCreateScissorIndex(const scissorMapInfo& scissors, GpuAddress expectedBase) {
    const std::lock_guard guard(lock_);
    return findOrCreate(&scissors, scissors.count, expectedBase);
}

}  // namespace ZQV
