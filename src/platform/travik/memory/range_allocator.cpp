#include "platform/travik/memory/range_allocator.h"

#include "support/zqvs_math.h"

#include <algorithm>

namespace nyxel {

RangeAllocator::RangeAllocator(uint64_t start, uint64_t end) : endOfFreeRun_{{start, end}}, searchFrom_(start) {}

std::optional<uint64_t> RangeAllocator::allocate(uint64_t size, uint64_t alignment) {
    for (const uint64_t from : {searchFrom_, uint64_t{0}}) {
        auto run = endOfFreeRun_.upper_bound(from);
        if (run != endOfFreeRun_.begin()) {
            --run;
        }
        for (; run != endOfFreeRun_.end(); ++run) {
            const uint64_t start = ZQV::roundUp(std::max(run->first, from), alignment);
            if (start >= run->first && ZQV::rangeFits(start, size, run->second) && allocateAt(start, size)) {
                searchFrom_ = start + size;
                return start;
            }
        }
    }
    return std::nullopt;
}

bool RangeAllocator::allocateAt(uint64_t start, uint64_t size) {
    auto run = endOfFreeRun_.upper_bound(start);
    if (run == endOfFreeRun_.begin() || !ZQV::rangeFits(start, size, (--run)->second)) {
        return false;
    }
    const uint64_t runEnd = std::exchange(run->second, start);
    if (run->first == start) {
        endOfFreeRun_.erase(run);
    }
    if (start + size < runEnd) {
        endOfFreeRun_[start + size] = runEnd;
    }
    return true;
}

void RangeAllocator::free(uint64_t start, uint64_t size) {
    uint64_t end = start + size;
    if (const auto next = endOfFreeRun_.extract(end)) {
        end = next.mapped();
    }
    const auto after = endOfFreeRun_.upper_bound(start);
    if (after != endOfFreeRun_.begin() && std::prev(after)->second == start) {
        std::prev(after)->second = end;
    } else {
        endOfFreeRun_.emplace_hint(after, start, end);
    }
}

uint64_t RangeAllocator::largestFreePiece(uint64_t alignment) const {
    uint64_t largest = 0;
    for (const auto& [start, end] : endOfFreeRun_) {
        largest = std::max(largest, end - std::min(end, ZQV::roundUp(start, alignment)));
    }
    return largest;
}

}  // namespace nyxel
