/*
 * Builds the resource list of one command after another in a single array, entries_. The current
 * command's part begins at start_, and index_ and remaining_ describe only that part, so
 * startCommandAt() must recompute both whenever start_ moves or entries are cut off.
 */
#include "platform/travik/memory/resource_list.h"

#include "platform/travik/memory/storage.h"

#include <algorithm>

namespace nyxel {

uint32_t TravikResourceList::append(uint32_t resourceID, uint32_t usage) {
    if (resourceID == 0) {
        return 0;  // Resources without memory are not listed.
    }
    if (remaining_ == 0 || travikControl().shouldFail(TravikFailure::ResourceListAdd)) {
        // After a simulated failure too, isFull() must report a full list.
        remaining_ = 0;
        return kTravikResourceListFull;
    }
    const auto index = static_cast<uint32_t>(entries_.size()) - start_;
    entries_.push_back({resourceID, usage});
    index_.insert(resourceID, index);
    --remaining_;
    return index;
}

void TravikResourceList::startCommandAt(uint32_t start) {
    start_ = start;
    index_.clear();
    const auto count = static_cast<uint32_t>(entries_.size()) - start;
    for (uint32_t index = 0; index < count; ++index) {
        index_.insert(entries_[start + index].resourceID, index);
    }
    capacity_ = travikControl().resourceListCapacity;
    // The min() prevents a wrap below 0: with a capacity of 4 and 6 entries, 0 remain.
    remaining_ = capacity_ - std::min(capacity_, count);
}

bool TravikResourceList::merge(std::span<const TravikResourceListEntry> entries) {
    const size_t sizeBefore = entries_.size();
    for (const TravikResourceListEntry& entry : entries) {
        // The first pass adds no usage, so that a failure leaves the usage of older entries
        // untouched and cutting off the new entries undoes everything.
        if (add(entry.resourceID, 0) == kTravikResourceListFull) {
            entries_.resize(sizeBefore);
            startCommandAt(start_);
            return false;
        }
    }
    for (const TravikResourceListEntry& entry : entries) {
        // This pass cannot run out of room, as every resource is listed by now.
        add(entry.resourceID, entry.usage);
    }
    return true;
}

bool TravikResourceListMerge(TravikResourceList& target, TravikResourceList& source,
                             std::span<const TravikResourceListEntry> entries) {
    return target.storage_.absorb(source.storage_, entries);
}

}  // namespace nyxel
