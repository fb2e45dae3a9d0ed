#include "platform/travik/memory/range_allocator.h"

#include "support/zqvs_math.h"

#include <algorithm>

namespace nyxel {

RangeAllocator::RangeAllocator(uint64_t start, uint64_t end, Packing packing)
    : bySize_(packing == Packing::Tight ? std::make_unique<FreeRunsBySize>() : nullptr), searchFrom_(start) {
    addRun(start, end);
}

std::optional<uint64_t> RangeAllocator::allocate(uint64_t size, uint64_t alignment) {
    const auto [run, start] = bySize_ ? bySize_->findPlace(size, alignment) : findOnward(size, alignment);
    if (!run) {
        return std::nullopt;
    }
    take(*run, start, size);
    searchFrom_ = start + size;
    return start;
}

FreePlace RangeAllocator::findOnward(uint64_t size, uint64_t alignment) {
    if (size > largestRun_) {
        return {};
    }
    uint64_t largest = 0;
    for (const uint64_t from : {searchFrom_, uint64_t{0}}) {
        for (auto run = freeRuns_.upper_bound(from); run != freeRuns_.end(); ++run) {
            largest = std::max(largest, run->second.end - run->second.start);
            const FreeRun rest{std::max(run->second.start, from), run->second.end};
            if (const auto start = rest.placeFor(size, alignment)) {
                return {&run->second, *start};
            }
        }
    }
    largestRun_ = largest;
    return {};
}

bool RangeAllocator::allocateAt(uint64_t start, uint64_t size) {
    const auto run = freeRuns_.upper_bound(start);
    if (run == freeRuns_.end() || start < run->second.start || !ZQV::rangeFits(start, size, run->second.end)) {
        return false;
    }
    take(run->second, start, size);
    return true;
}

void RangeAllocator::take(FreeRun& run, uint64_t start, uint64_t size) {
    const uint64_t runStart = run.start;
    if (start + size < run.end) {
        moveStart(run, start + size);
    } else {
        removeRun(freeRuns_.find(run.end));
    }
    if (runStart < start) {
        addRun(runStart, start);
    }
}

void RangeAllocator::free(uint64_t start, uint64_t size) {
    const uint64_t end = start + size;
    const auto next = freeRuns_.upper_bound(start);
    if (next != freeRuns_.begin()) {
        if (const auto previous = std::prev(next); previous->second.end == start) {
            start = previous->second.start;
            removeRun(previous);
        }
    }
    if (next != freeRuns_.end() && next->second.start == end) {
        moveStart(next->second, start);
    } else {
        addRun(start, end);
    }
}

void RangeAllocator::addRun(uint64_t start, uint64_t end) {
    FreeRun& run = freeRuns_.try_emplace(end, FreeRun{start, end}).first->second;
    largestRun_ = std::max(largestRun_, end - start);
    if (bySize_) {
        bySize_->add(run);
    }
}

void RangeAllocator::removeRun(std::map<uint64_t, FreeRun>::iterator run) {
    if (bySize_) {
        bySize_->remove(run->second);
    }
    freeRuns_.erase(run);
}

void RangeAllocator::moveStart(FreeRun& run, uint64_t start) {
    if (bySize_) {
        bySize_->remove(run);
    }
    run.start = start;
    largestRun_ = std::max(largestRun_, run.end - start);
    if (bySize_) {
        bySize_->add(run);
    }
}

}  // namespace nyxel
