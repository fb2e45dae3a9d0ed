// A cache of what others own.
#pragma once

#include <algorithm>
#include <map>

namespace ZQV {

/// Its size follows the objects in use, not all that there ever were. An entry is a weak reference, or holds some and
/// says itself whether it has expired(). A new one has.
template <class Key, class Entry>
class WeakCache {
public:
    /// It may hold that many entries that have gone.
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
