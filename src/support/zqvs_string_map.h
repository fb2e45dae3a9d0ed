// A map from names that only grows, made for symbol tables: its entries lie side by side in the order of insertion,
// and a search touches one slot and one entry. An insertion may move the entries.
#pragma once

#include <bit>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace ZQV {

/// With std::string_view as `Name`, the names must outlive the map.
template <class Value, class Name = std::string>
class StringMap {
public:
    using Entry = std::pair<Name, Value>;

    void reserve(size_t count) {
        entries_.reserve(count);
        reserveSlots(count);
    }

    /// The first value of a name stays. Gives the name's entry, and whether it is new.
    std::pair<const Entry*, bool> emplace(std::string_view name, Value value) {
        reserveSlots(size() + 1);
        const uint32_t hash = hashOf(name);
        Slot& slot = slots_[probe(name, hash)];
        const bool isNew = slot.entry == kFree;
        if (isNew) {
            slot = {hash, static_cast<uint32_t>(size())};
            entries_.emplace_back(name, std::move(value));
        }
        return {&entries_[slot.entry], isNew};
    }

    /// `end()` when there is none.
    const Entry* find(std::string_view name) const {
        const uint32_t entry = slots_.empty() ? kFree : slots_[probe(name, hashOf(name))].entry;
        return entry == kFree ? end() : &entries_[entry];
    }

    bool contains(std::string_view name) const { return find(name) != end(); }
    size_t size() const { return entries_.size(); }
    bool empty() const { return entries_.empty(); }
    const Entry* begin() const { return entries_.data(); }
    const Entry* end() const { return begin() + size(); }
    /// For changing values, not names.
    Entry* begin() { return entries_.data(); }
    Entry* end() { return begin() + size(); }

private:
    static constexpr uint32_t kFree = UINT32_MAX;

    struct Slot {
        uint32_t hash = 0;
        uint32_t entry = kFree;
    };

    static uint32_t hashOf(std::string_view name) { return static_cast<uint32_t>(std::hash<std::string_view>()(name)); }

    /// The name's slot, or the free one that it would take.
    size_t probe(std::string_view name, uint32_t hash) const {
        for (size_t i = hash;; ++i) {
            const Slot& slot = slots_[i &= slots_.size() - 1];
            if (slot.entry == kFree || (slot.hash == hash && entries_[slot.entry].first == name)) {
                return i;
            }
        }
    }

    /// At least half of the slots stay free.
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
