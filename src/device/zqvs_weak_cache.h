// A cache that does not own its objects.
#pragma once

#include <algorithm>
#include <map>

namespace ZQV {

/// Maps keys to weak references, or to anything else with expired(). Lookups now and then remove expired entries, so
/// the cache does not grow with objects that are gone. Fill a new entry before the next lookup, as an empty one counts
/// as expired.
template <class Key, class Entry>
class WeakCache {
public:
    /// Expired entries are only removed once the cache has `firstSweep` entries.
    explicit WeakCache(size_t firstSweep = 256) : firstSweep_(firstSweep), nextSweep_(firstSweep) {}

    Entry& operator[](const Key& key) {
        if (entries_.size() >= nextSweep_) {
            std::erase_if(entries_, [](const auto& entry) { return entry.second.expired(); });
            nextSweep_ = std::max(firstSweep_, 2 * entries_.size());
        }
        return entries_[key];
    }
    auto begin() const { return entries_.begin(); }
    auto end() const { return entries_.end(); }

private:
    std::map<Key, Entry> entries_;
    const size_t firstSweep_;
    size_t nextSweep_;
};

}  // namespace ZQV
