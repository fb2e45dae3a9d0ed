/*
 * Tracks which allocations should be resident, and passes only the net changes on at a commit.
 * Adding and removing just set a member's `wanted` flag and note the allocation in changed_;
 * commit() compares `wanted` with `committed`, gives the differences to _commitAddedAllocations(),
 * and then settles the members. The resource group counts additions per identifier under a lock of
 * its own. The set list at the end holds references to whole sets.
 */
#include "platform/travik/memory/residency_set.h"

#include "platform/travik/device.h"
#include "support/zqvs_misuse.h"

#include <algorithm>
#include <unordered_set>

namespace nyxel {

std::vector<uint32_t> TravikResourceGroup::resourceIDs() const {
    const std::lock_guard guard(lock_);
    std::vector<uint32_t> identifiers;
    identifiers.reserve(additions_.size());
    for (const auto& [resourceID, count] : additions_) {
        identifiers.push_back(resourceID);
    }
    return identifiers;
}

int TravikResourceGroupUpdateResources(TravikResourceGroup& group, std::span<const uint32_t> added,
                                       std::span<const uint64_t> removed) {
    // Fails before anything has changed, so a failed update leaves the group as it was.
    if (travikControl().shouldFail(TravikFailure::GroupUpdate)) {
        return ENOMEM;
    }
    const std::lock_guard guard(group.lock_);
    for (const uint32_t resourceID : added) {
        ++group.additions_[resourceID];
    }
    for (const uint64_t globalID : removed) {
        // The cast keeps the lower 32 bits: 0x700000005 finds the resource 5.
        const auto member = group.additions_.find(static_cast<uint32_t>(globalID));
        if (member == group.additions_.end()) {
            travikControl().reportViolation("a resource is removed from a group that does not hold it");
        } else if (--member->second == 0) {
            // Entries with a count of 0 must go, because resourceIDs() lists every key of the map.
            group.additions_.erase(member);
        }
    }
    return 0;
}

bool TravikNyxelResidencySet::initWithDevice(TravikDevice& device, const NYQResidencySetDescriptor& descriptor,
                                             const TravikResourceArgs& args) {
    setDevice(device.object());
    setLabel(descriptor.label);
    // A resource group has no memory of its own, so the arguments must have size 0.
    return args.size == 0 && !travikControl().shouldFail(TravikFailure::BaseInit);
}

void TravikNyxelResidencySet::addAllocation(NYQAllocation* allocation) {
    if (!ZQV::checkObject(allocation, "allocation")) {
        return;
    }
    const std::lock_guard guard(lock_);
    // Adding an allocation again reuses its member, and adding it after an uncommitted removal
    // simply cancels that removal.
    Member& member = members_[allocation];
    member.allocation = allocation;
    member.wanted = true;
    changed_.push_back(allocation);
}

void TravikNyxelResidencySet::removeAllocation(NYQAllocation* allocation) {
    const std::lock_guard guard(lock_);
    if (const auto member = members_.find(allocation); member != members_.end()) {
        // The member stays, and with it the reference, until commit() has passed the removal on.
        member->second.wanted = false;
        changed_.push_back(allocation);
    }
}

bool TravikNyxelResidencySet::containsAllocation(const NYQAllocation* allocation) const {
    const std::lock_guard guard(lock_);
    const auto member = members_.find(allocation);
    // Answers by `wanted`, so changes count before they are committed.
    return member != members_.end() && member->second.wanted;
}

uint64_t TravikNyxelResidencySet::allocationCount() const {
    const std::lock_guard guard(lock_);
    return static_cast<uint64_t>(
        std::ranges::count_if(members_, [](const auto& entry) { return entry.second.wanted; }));
}

bool TravikNyxelResidencySet::commit() {
    // Destroyed after the guard has unlocked, as releasing an allocation may call the application.
    std::vector<Ref<NYQAllocation>> released;
    const std::lock_guard guard(lock_);
    std::unordered_set<NYQAllocation*> seen;
    // Keeps one entry for each allocation. With repeats, the loop below would pass the same
    // allocation on more than once.
    std::erase_if(changed_, [&](NYQAllocation* allocation) { return !seen.insert(allocation).second; });

    std::vector<NYQAllocation*> added;
    std::vector<NYQAllocation*> removed;
    for (NYQAllocation* allocation : changed_) {
        // An allocation that was added and removed since the last commit has both flags false, so
        // it is not passed on, but the last loop still releases it.
        if (const Member& member = members_[allocation]; member.wanted != member.committed) {
            (member.wanted ? added : removed).push_back(allocation);
        }
    }
    // lock_ is held here and is not recursive, so an override must not call this set's locking
    // methods. After a failure, changed_ and the `committed` flags still describe the open
    // changes, and the next commit() tries them again.
    if (!_commitAddedAllocations(added, removed)) {
        return false;
    }
    for (NYQAllocation* allocation : std::exchange(changed_, {})) {
        Member& member = members_[allocation];
        member.committed = member.wanted;
        if (!member.wanted) {
            // Moves the reference out first, so that erasing the member does not release the
            // allocation under the lock.
            released.push_back(std::move(member.allocation));
            members_.erase(allocation);
        }
    }
    return true;
}

void TravikNyxelResidencySetList::add(NYQResidencySet* set) {
    auto* platformSet = static_cast<TravikNyxelResidencySet*>(set);
    if (set && std::find(sets_.begin(), sets_.end(), platformSet) == sets_.end()) {
        sets_.emplace_back(platformSet);
    }
}

void TravikNyxelResidencySetList::add(const TravikNyxelResidencySetList& other) {
    for (const Ref<TravikNyxelResidencySet>& set : other.sets_) {
        add(set.get());
    }
}

Ref<TravikNyxelResidencySet> TravikNyxelResidencySetList::remove(const NYQResidencySet* set) {
    const auto held = std::ranges::find(sets_, set, &Ref<TravikNyxelResidencySet>::get);
    if (held == sets_.end()) {
        return nullptr;
    }
    // Moves the reference out before the erase, so that the caller decides when the set is
    // released.
    Ref<TravikNyxelResidencySet> removed = std::move(*held);
    sets_.erase(held);
    return removed;
}

}  // namespace nyxel
