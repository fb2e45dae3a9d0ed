// The allocations that must be resident for each command, and how it uses them. A list keeps none of them alive.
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

/// The resource lists of a command buffer's commands. What is added between two commands belongs to the next one.
class TravikResourceList {
public:
    explicit TravikResourceList(TravikNyxelCommandBufferStorage& storage) : storage_(storage) {}

    /// Adds a resource, or the usage if it is already listed. Returns the entry's index, or kTravikResourceListFull.
    uint32_t add(uint32_t resourceID, uint32_t usage) {
        const uint32_t index = index_.find(resourceID);
        if (index == KeyIndex::kAbsent) {
            return append(resourceID, usage);
        }
        // Avoids a store that changes nothing. The store's address comes from the lookup above, and the CPU may delay
        // later loads until the address is known.
        if (uint32_t& listed = entries_[start_ + index].usage; usage & ~listed) [[unlikely]] {
            listed |= usage;
        }
        return index;
    }

    uint32_t capacity() const { return capacity_; }
    uint32_t remaining() const { return remaining_; }
    bool isFull() const { return remaining_ == 0; }

    /// The entries of the command that is being written.
    std::span<const TravikResourceListEntry> current() const { return std::span(entries_).subspan(start_); }
    std::span<const TravikResourceListEntry> all() const { return entries_; }

private:
    friend class TravikNyxelCommandBufferStorage;
    friend bool TravikResourceListMerge(TravikResourceList&, TravikResourceList&,
                                        std::span<const TravikResourceListEntry>);

    uint32_t append(uint32_t resourceID, uint32_t usage);
    /// Starts a command's list at index `start` of `entries_`. Any entries from there on belong to it.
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

/// Adds `entries` to the command being written. Between two commands, adds them to the previous command instead, and
/// drops what add() has listed for the next command. Returns false, with nothing added, if `entries` don't fit.
/// Otherwise, the command buffer of `target` also keeps alive everything that the command buffer of `source` uses.
bool TravikResourceListMerge(TravikResourceList& target, TravikResourceList& source,
                             std::span<const TravikResourceListEntry> entries);

inline bool TravikResourceListMergeLists(TravikResourceList& target, TravikResourceList& source) {
    return TravikResourceListMerge(target, source, source.all());
}

}  // namespace nyxel
