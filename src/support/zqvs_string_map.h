// A hash map with strings as keys. Entries are in the order of insertion, and an insertion may move them.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <concepts>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace ZQV {

struct HashedName {
    HashedName() = default;
    HashedName(const std::convertible_to<std::string_view> auto& name)
        : text(name), hash(static_cast<uint32_t>(std::hash<std::string_view>()(text))) {}

    std::string_view text;
    uint32_t hash = 0;
};

/// If `Name` is std::string_view, the names must outlive the map.
template <class Value, class Name = std::string>
class StringMap {
public:
    using Entry = std::pair<Name, Value>;

    void reserve(size_t count) {
        entries_.reserve(count);
        reserveSlots(count);
    }

    /// Keeps the existing value if the name is already there. Returns the name's entry, and whether it is new.
    std::pair<const Entry*, bool> emplace(HashedName name, Value value) {
        reserveSlots(size() + 1);
        Slot& slot = slots_[probe(name.text, name.hash)];
        const bool isNew = slot.entry == kFree;
        if (isNew) {
            slot = {name.hash, static_cast<uint32_t>(size())};
            entries_.emplace_back(name.text, std::move(value));
        }
        return {&entries_[slot.entry], isNew};
    }

    /// Returns `end()` if the name is missing.
    const Entry* find(HashedName name) const {
        const uint32_t entry = slots_.empty() ? kFree : slots_[probe(name.text, name.hash)].entry;
        return entry == kFree ? end() : &entries_[entry];
    }

    /// Calls `visit(item, name)` for each item that has a name. Prefetches the name's hash slot first, so that `visit`
    /// can look the name up fast.
    template <class Items, class NameOf, class Visit>
    void forEachName(Items&& items, NameOf nameOf, Visit visit) const {
        constexpr size_t kBatch = 32;
        std::array<std::pair<decltype(items.begin()), HashedName>, kBatch> batch;
        for (auto item = items.begin(); item != items.end();) {
            size_t count = 0;
            for (; count < kBatch && item != items.end(); ++item) {
                if (const std::optional<std::string_view> name = nameOf(*item)) {
                    batch[count] = {item, *name};
                    prefetchSlot(batch[count++].second.hash);
                }
            }
            std::for_each_n(batch.begin(), count, [&](const auto& named) { visit(*named.first, named.second); });
        }
    }

    bool contains(std::string_view name) const { return find(name) != end(); }
    size_t size() const { return entries_.size(); }
    bool empty() const { return entries_.empty(); }
    const Entry* begin() const { return entries_.data(); }
    const Entry* end() const { return begin() + size(); }
    /// Only values may be changed, not names.
    Entry* begin() { return entries_.data(); }
    Entry* end() { return begin() + size(); }

private:
    static constexpr uint32_t kFree = UINT32_MAX;

    struct Slot {
        uint32_t hash = 0;
        uint32_t entry = kFree;
    };

    void prefetchSlot(uint32_t hash) const {
        if (!slots_.empty()) {
            __builtin_prefetch(&slots_[hash & (slots_.size() - 1)]);
        }
    }

    /// The name's slot, or the free one that it would take.
    size_t probe(std::string_view name, uint32_t hash) const {
        for (size_t i = hash;; ++i) {
            const Slot& slot = slots_[i &= slots_.size() - 1];
            if (slot.entry == kFree || (slot.hash == hash && entries_[slot.entry].first == name)) {
                return i;
            }
        }
    }

    /// Makes room for `count` names in all, which fill at most half of the hash slots.
    void reserveSlots(size_t count) {
        if (2 * count <= slots_.size()) {
            return;
        }
        for (const Slot& slot : std::exchange(slots_, std::vector<Slot>(std::bit_ceil(2 * count)))) {
            if (slot.entry != kFree) {
                slots_[probe(entries_[slot.entry].first, slot.hash)] = slot;
            }
        }
    }

    std::vector<Entry> entries_;
    std::vector<Slot> slots_;
};

}  // namespace ZQV
