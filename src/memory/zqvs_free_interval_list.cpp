/*
 * Keeps the free runs in two sets that must always hold the same intervals: one by index, to find
 * neighbours to merge, and one by length, to find the best fit. All changes but clear() go through
 * insert() and remove(), which update both.
 */
#include "memory/zqvs_free_interval_list.h"

namespace ZQV {

void FreeIntervalList::push(uint32_t first, uint32_t last) {
    if (last < first) {
        return;
    }
    Interval merged{first, last - first + 1};
    const auto successor = byIndex_.lower_bound(merged);
    if (successor != byIndex_.begin()) {
        if (const Interval predecessor = *std::prev(successor); predecessor.end() == first) {
            merged = {predecessor.first, predecessor.count + merged.count};
            remove(predecessor);
        }
    }
    if (successor != byIndex_.end() && successor->first == merged.end()) {
        merged.count += successor->count;
        remove(*successor);
    }
    insert(merged);
}

uint32_t FreeIntervalList::pop(uint32_t count) {
    // With runs {10, 4} and {20, 6}, a request for 3 returns 10 and leaves {13, 1}. Among equally
    // long runs, the lowest index wins.
    const auto bestFit = byRange_.lower_bound({0, count});
    if (bestFit == byRange_.end()) {
        return 0;
    }
    const Interval run = *bestFit;
    remove(run);
    if (run.count > count) {
        insert({run.first + count, run.count - count});
    }
    return run.first;
}

void FreeIntervalList::clear() {
    byIndex_.clear();
    byRange_.clear();
}

void FreeIntervalList::insert(Interval interval) {
    if (!spareIndexNode_) {
        byIndex_.insert(interval);
        byRange_.insert(interval);
        return;
    }
    // An extracted node is outside its set, so its key may be changed.
    spareIndexNode_.value() = spareRangeNode_.value() = interval;
    byIndex_.insert(std::move(spareIndexNode_));
    byRange_.insert(std::move(spareRangeNode_));
}

void FreeIntervalList::remove(Interval interval) {
    spareIndexNode_ = byIndex_.extract(interval);
    spareRangeNode_ = byRange_.extract(interval);
}

}  // namespace ZQV
