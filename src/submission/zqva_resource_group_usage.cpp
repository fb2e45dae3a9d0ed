/*
 * Collects the resources that the current pass uses and turns them into a report of resource
 * groups and write ranges. With groups in use, slot tags or a lookup of the resource's group
 * decide whether a bind reaches the active list. Otherwise only writes are kept, in a small heap
 * that favours large resources. The report reads one of the two, chosen by the mode at that
 * moment, so it must be taken before reset. Groups outlive reset, while entries and slot tags do
 * not.
 */
#include "submission/zqva_resource_group_usage.h"

#include "support/zqvs_diagnostics.h"

#include <cmath>

namespace ZQV {
namespace {

// A reserve hint and not a limit: the active list can grow past it.
constexpr size_t kExpectedActiveResources = 128;

/// Only the resource that owns the memory is a member of resource groups, not its views.
const _TravikNyxelResource& ownerOf(const _TravikNyxelResource& record) {
    return record.parent ? *record.parent : record;
}

// The end is exclusive. The size is widened first so that the product cannot wrap at 32 bits.
GpuAddress endOf(const ZQVResourceGroupWriteRange& range) {
    return range.address + uint64_t{range.size} * ZQVResourceGroupWriteRange::kUnit;
}

// The slot must stay below kSlotsPerBindingType, or the index runs into the next type's bits.
// FragmentBuffer slot 5 gives 1 * 128 + 5 = 133, which is bit 5 of word 2.
uint32_t bitIndexOf(ResourceGroupBindingType type, uint32_t slot) {
    return toUnderlying(type) * ResourceGroupUsage::kSlotsPerBindingType + slot;
}

// Shares are percentages of the reported ranges alone, each rounded on its own, so they need not
// add up to 100: sizes 1 and 7 give 12.5 and 87.5, stored as 13 and 88. Without ranges the total
// is 0, but then the second loop divides nothing.
void assignShares(std::span<ZQVResourceGroupWriteRange> ranges) {
    uint64_t total = 0;
    for (const ZQVResourceGroupWriteRange& range : ranges) {
        total += range.size;
    }
    for (ZQVResourceGroupWriteRange& range : ranges) {
        range.share = static_cast<uint16_t>(std::lround(range.size * 100.0 / static_cast<double>(total)));
    }
}

}  // namespace

uint32_t ResourceGroupUsageList::size() const {
    int count = 0;
    for (const uint64_t word : words) {
        count += std::popcount(word);
    }
    return static_cast<uint32_t>(count);
}

std::optional<uint16_t> ResourceGroupUsageList::highestOf(const TravikGroupSet& others) const {
    for (size_t index = words.size(); index-- > 0;) {
        // Going from the top word down, the first word with a common bit holds the highest one. If
        // word 1 shares bits 2 and 5, the result is 64 + 5 = 69.
        if (const uint64_t common = words[index] & others[index]) {
            return narrow<uint16_t>(64 * index + floorLog2(common));
        }
    }
    return std::nullopt;
}

bool ResourceGroupReport::addRange(const ZQVResourceGroupWriteRange& range) {
    for (const ZQVResourceGroupWriteRange& other : std::span(ranges).first(rangeCount)) {
        if (range.address <= endOf(other) && other.address <= endOf(range)) {
            return false;
        }
    }
    ranges[rangeCount++] = range;
    return true;
}

void PassiveResourceGroupUsage::bindPassiveResource(const TrackedRange& range) {
    // kDisplaced is in use only after the heap has filled, so the root is then the smallest of 15
    // entries and a smaller range cannot earn a place.
    if (first_ == kDisplaced && slots_[kRoot].size > range.size) {
        return;
    }
    for (uint32_t slot = first_; slot < end_; ++slot) {
        // A record has one entry: using it again adds usage bits and keeps the first address and
        // size.
        if (slots_[slot].record == range.record) {
            slots_[slot].usage |= range.usage;
            return;
        }
    }

    uint32_t slot = kRoot;
    if (end_ < kSlots) {
        // Sifts up, moving larger parents down. With sizes 5 and 9 in slots 1 and 2, a range of
        // size 3 starts at slot 3, moves the 5 there and ends at the root.
        for (slot = end_++; slot > kRoot && slots_[slot / 2].size > range.size; slot /= 2) {
            slots_[slot] = slots_[slot / 2];
        }
    } else if (range.size < slots_[kRoot].size) {
        slot = first_ = kDisplaced;
    } else {
        slots_[kDisplaced] = slots_[kRoot];
        first_ = kDisplaced;
        // Sifts down from the freed root towards the smaller child. The full heap ends at slot 15,
        // so the last left child, 14, still has a sibling and child + 1 stays inside the array.
        for (uint32_t child = 2 * slot; child < kSlots; slot = child, child *= 2) {
            child += slots_[child + 1].size < slots_[child].size;
            if (range.size <= slots_[child].size) {
                break;
            }
            slots_[slot] = slots_[child];
        }
    }
    slots_[slot] = {range, range.record->info.resourceID};
}

void PassiveResourceGroupUsage::populatePassiveWriteRanges(ResourceGroupReport& report) const {
    report.ungroupedWrites = true;
    for (uint32_t slot = first_; slot < end_; ++slot) {
        const Entry& entry = slots_[slot];
        report.addRange(
            {entry.address, entry.resourceID, entry.size, entry.usage, 0, ZQVResourceGroupWriteRange::kNoGroup});
    }
}

void ResourceGroupUsage::setUntaggedGroup(uint16_t group) {
    used_.insert(group);
    activateGroups();
}

void ResourceGroupUsage::takeGroupsOf(const ResourceGroupUsage& parent) {
    if (parent.groupsActive_) {
        used_ = parent.used_;
        tagOne_ = parent.tagOne_;
        otherTag_ = parent.otherTag_;
        activateGroups();
    }
}

// The flag and the block go together: tagsAt reads the block without a null check whenever groups
// are active. An existing block is kept along with its slot tags.
void ResourceGroupUsage::activateGroups() {
    groupsActive_ = true;
    if (!bindings_) {
        bindings_ = bindingBlocks_.make<BindingBlock>();
        ZQV_VERIFY(bindings_);
        active_.reserve(kExpectedActiveResources);
        activeIndex_.emplace();
    }
}

void ResourceGroupUsage::setResourceGroup(uint16_t group, bool tagOne) {
    (tagOne ? tagOne_ : otherTag_).insert(group);
    setUntaggedGroup(group);
}

void ResourceGroupUsage::dropResourceGroup(uint16_t group, bool tagOne) {
    (tagOne ? tagOne_ : otherTag_).erase(group);
    used_.erase(group);
    if (used_.empty()) {
        groupsActive_ = false;
    }
}

// A view is looked up through its owner. The highest used group decides alone: a resource in group
// 3, which is tagged, and group 70, which is untagged, gets no tags.
std::optional<uint16_t> ResourceGroupUsage::groupOf(const _TravikNyxelResource& record) const {
    return used_.highestOf(ownerOf(record).groupMembership.groups());
}

ResourceGroupUsage::Tags ResourceGroupUsage::tagsOf(const _TravikNyxelResource& record) const {
    const std::optional<uint16_t> group = groupOf(record);
    return group ? Tags{tagOne_.contains(*group), otherTag_.contains(*group)} : Tags{};
}

ResourceGroupUsage::Tags ResourceGroupUsage::tagsAt(ResourceGroupBindingType type, uint32_t slot) const {
    const uint32_t index = bitIndexOf(type, slot);
    return {testBit(bindings_->tagOne[index / 64], index % 64), testBit(bindings_->otherTag[index / 64], index % 64)};
}

// Works out the tags when the resource is set, so that a draw reads just two bits. A group added
// later does not affect the slot until it is set again. A null resource clears both bits.
void ResourceGroupUsage::setSlotTags(const TravikNyxelResource* resource, ResourceGroupBindingType type,
                                     uint32_t slot) {
    const Tags tags = resource && inGroupedMode() ? tagsOf(resource->res()) : Tags{};
    const auto store = [index = bitIndexOf(type, slot)](BindingBlock::Table& table, bool value) {
        uint64_t& word = table[index / 64];
        // The old bit goes first, since it may belong to the slot's previous resource. The value
        // is widened because a bool would shift as an int and miss the upper bits.
        word = (word & ~bit(index % 64)) | uint64_t{value} << index % 64;
    };
    store(bindings_->tagOne, tags.tagOne);
    store(bindings_->otherTag, tags.otherTag);
}

void ResourceGroupUsage::setAndBind(const TrackedRange& range) {
    if (inGroupedMode()) {
        bindActiveResource(range, tagsOf(*range.record));
    } else if (range.usage & kPassiveWrites) {
        bindPassiveResource(range);
    }
}

void ResourceGroupUsage::bindActiveResource(const TrackedRange& range, Tags tags) {
    if (range.size == 0 || !(tags.tagOne || tags.otherTag)) {
        return;
    }
    // The entry points to the owner but keeps the identifier of the record that was bound. If both
    // tags are set, tagOne decides.
    addActiveEntry({{&ownerOf(*range.record), range.address, range.size, range.usage},
                    range.record->info.resourceID,
                    tags.tagOne});
}

// The index holds positions and not pointers, since push_back may move the entries. A known
// identifier only gains usage bits.
void ResourceGroupUsage::addActiveEntry(const ActiveEntry& entry) {
    if (const uint32_t index = activeIndex_->find(entry.resourceID); index != KeyIndex::kAbsent) {
        active_[index].usage |= entry.usage;
        return;
    }
    activeIndex_->insert(entry.resourceID, narrow<uint32_t>(active_.size()));
    active_.push_back(entry);
}

void ResourceGroupUsage::join(const ResourceGroupUsage& part) {
    for (const ActiveEntry& entry : part.active_) {
        // With groups active here, the part's entries keep their own tags. Otherwise setAndBind
        // passes on just those with passive writes.
        groupsActive_ ? addActiveEntry(entry) : setAndBind(entry);
    }
    part.passive_.forEach([this](const TrackedRange& range) { setAndBind(range); });
}

void ResourceGroupUsage::populateActiveWriteRanges(ResourceGroupReport& report) const {
    for (const ActiveEntry& entry : active_) {
        // Entries hold only a flag, so the group is looked up again here. Those without tagOne are
        // reported with no group.
        const std::optional<uint16_t> group = entry.tagOne ? groupOf(*entry.record) : std::nullopt;
        if (entry.usage & kActiveWrites) {
            if (report.rangeCount == report.ranges.size()) {
                continue;
            }
            const bool added = report.addRange({entry.address, entry.resourceID, entry.size, entry.usage, 0,
                                                group.value_or(ZQVResourceGroupWriteRange::kNoGroup)});
            report.ungroupedWrites |= added && !entry.tagOne;
        }
        if (group) {
            report.groups.insert(*group);
        }
    }
}

ResourceGroupReport ResourceGroupUsage::getUsedResourceGroupsAndWriteRanges() const {
    ResourceGroupReport report;
    if (inGroupedMode()) {
        populateActiveWriteRanges(report);
    } else {
        passive_.populatePassiveWriteRanges(report);
    }
    assignShares(std::span(report.ranges).first(report.rangeCount));
    return report;
}

void ResourceGroupUsage::reset() {
    passive_.reset();
    // activateGroups creates the index together with the block, so this check also covers
    // activeIndex_.
    if (bindings_) {
        *bindings_ = {};
        active_.clear();
        activeIndex_->clear();
    }
}

void ResourceGroupUsage::releaseBindingBlock() {
    bindings_.reset();
    // Must be cleared with the block, or the next bindResource would read tags through a null
    // pointer.
    groupsActive_ = false;
}

}  // namespace ZQV
