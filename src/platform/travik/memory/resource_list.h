// The kernel's resource lists: for each command of a command buffer, the allocations that must be resident and how
// the command uses them. A list names allocations and keeps none alive.
#pragma once

#include "platform/nyxel/key_index.h"
#include "platform/travik/resources/resource.h"

namespace nyxel {

inline constexpr uint32_t kTravikResourceListFull = 0xFFFFFFFF;

struct TravikResourceListEntry {
    uint32_t resourceID;
    uint32_t usage;

    bool operator==(const TravikResourceListEntry&) const = default;
};

class TravikNyxelCommandBufferStorage;

/// One object serves a whole command buffer and stands for the list of its current command. What is added between two
/// commands goes to the next one.
class TravikResourceList {
public:
    explicit TravikResourceList(TravikNyxelCommandBufferStorage& storage) : storage_(storage) {}

    /// The entry's index, or kTravikResourceListFull. A resource that is listed already gains the usage.
    uint32_t add(uint32_t resourceID, uint32_t usage) {
        const uint32_t index = index_.find(resourceID);
        if (index == KeyIndex::kAbsent) {
            return append(resourceID, usage);
        }
        // A store whose address takes this long to find would hold up the loads behind it.
        if (uint32_t& listed = entries_[start_ + index].usage; usage & ~listed) [[unlikely]] {
            listed |= usage;
        }
        return index;
    }

    uint32_t capacity() const { return capacity_; }
    uint32_t remaining() const { return remaining_; }
    bool isFull() const { return remaining_ == 0; }

    /// Of the command that is being written.
    std::span<const TravikResourceListEntry> current() const { return std::span(entries_).subspan(start_); }
    /// Of all commands, one after the other.
    std::span<const TravikResourceListEntry> all() const { return entries_; }

private:
    friend class TravikNyxelCommandBufferStorage;
    friend bool TravikResourceListMerge(TravikResourceList&, TravikResourceList&,
                                        std::span<const TravikResourceListEntry>);

    uint32_t append(uint32_t resourceID, uint32_t usage);
    /// Makes the entries from `start` on the current command's.
    void startCommandAt(uint32_t start);
    bool merge(std::span<const TravikResourceListEntry> entries);

    TravikNyxelCommandBufferStorage& storage_;
    std::vector<TravikResourceListEntry> entries_;
    KeyIndex index_;
    uint32_t start_ = 0;
    uint32_t capacity_ = 0;
    uint32_t remaining_ = 0;
};

inline uint32_t TravikResourceListAddResource(TravikResourceList* list, const TravikResourceInfo& info,
                                              uint32_t usage) {
    return list->add(info.resourceID, usage);
}
inline uint32_t TravikResourceListAddResource(TravikResourceList* list, const TravikNyxelResource* resource,
                                              uint32_t usage) {
    return list->add(resource->res().info.resourceID, usage);
}

/// Adds some of the source's entries to the target's open command or, when none is open, to its last one. The source's
/// pool memory and objects then live until the target has run. False, with nothing changed, when they do not all fit.
bool TravikResourceListMerge(TravikResourceList& target, TravikResourceList& source,
                             std::span<const TravikResourceListEntry> entries);

inline bool TravikResourceListMergeLists(TravikResourceList& target, TravikResourceList& source) {
    return TravikResourceListMerge(target, source, source.all());
}

}  // namespace nyxel
