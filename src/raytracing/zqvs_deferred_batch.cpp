#include "raytracing/zqvs_deferred_batch.h"

namespace ZQV {

void RangeSet::insert(const CommandRange& range) {
    uint64_t start = range.offset;
    uint64_t end = range.offset + range.size;
    for (auto next = runs_.upper_bound({range.buffer, end}); next != runs_.begin();) {
        const auto run = std::prev(next);
        if (run->first.first != range.buffer || run->second < start) {
            break;
        }
        start = std::min(start, run->first.second);
        end = std::max(end, run->second);
        runs_.erase(run);
    }
    runs_.emplace(std::pair(range.buffer, start), end);
}

bool RangeSet::containsOverlapping(const CommandRange& range) const {
    const auto next = runs_.upper_bound({range.buffer, range.offset + range.size});
    if (next == runs_.begin()) {
        return false;
    }
    const auto& [start, end] = *std::prev(next);
    return start.first == range.buffer && range.offset < end;
}

bool DeferredBatch::conflictsWith(const CommandAccess& access) const {
    return reads.containsOverlapping(access.written) || writes.containsOverlapping(access.written) ||
           (access.read && writes.containsOverlapping(*access.read)) ||
           (access.scratch && writes.containsOverlapping(*access.scratch));
}

void DeferredBatch::record(const CommandAccess& access) {
    writes.insert(access.written);
    if (access.read) {
        reads.insert(*access.read);
    }
    if (access.scratch) {
        writes.insert(*access.scratch);
    }
}

}  // namespace ZQV
