#include "platform/travik/memory/free_runs_by_size.h"

#include "support/zqvs_bits.h"
#include "support/zqvs_math.h"

#include <algorithm>

namespace nyxel {
namespace {

/// The lowest, so that the runs at the other end grow together again.
FreePlace lowestPlace(std::span<FreeRun* const> runs, uint64_t size, uint64_t alignment) {
    FreePlace lowest;
    for (FreeRun* run : runs) {
        if (const auto start = run->placeFor(size, alignment); start && (!lowest.run || *start < lowest.start)) {
            lowest = {run, *start};
        }
    }
    return lowest;
}

}  // namespace

std::optional<uint64_t> FreeRun::placeFor(uint64_t size, uint64_t alignment) const {
    const uint64_t place = ZQV::roundUp(start, alignment);
    return place >= start && ZQV::rangeFits(place, size, end) ? std::optional(place) : std::nullopt;
}

unsigned FreeRunsBySize::classOf(uint64_t size) {
    const uint64_t granules = size / 256;
    const unsigned log2 = ZQV::floorLog2(granules);
    const uint64_t sizeClass = log2 < 2 ? granules : 4 * (log2 - 1) + (granules >> (log2 - 2)) % 4;
    return static_cast<unsigned>(std::min<uint64_t>(sizeClass, 63));
}

void FreeRunsBySize::add(FreeRun& run) {
    const unsigned sizeClass = classOf(run);
    run.position = classes_[sizeClass].size();
    classes_[sizeClass].push_back(&run);
    inUse_ |= ZQV::bit(sizeClass);
}

void FreeRunsBySize::remove(FreeRun& run) {
    const unsigned sizeClass = classOf(run);
    std::vector<FreeRun*>& runs = classes_[sizeClass];
    runs[run.position] = runs.back();
    runs[run.position]->position = run.position;
    runs.pop_back();
    if (runs.empty()) {
        inUse_ &= ~ZQV::bit(sizeClass);
    }
}

FreePlace FreeRunsBySize::findPlace(uint64_t size, uint64_t alignment) const {
    const ZQV::SetBits candidates(inUse_ & ~ZQV::lowBits(classOf(size)));
    // A few of each class are enough, except when hardly any room is left.
    for (const size_t count : {size_t{4}, SIZE_MAX}) {
        for (const unsigned sizeClass : candidates) {
            const std::span runs(classes_[sizeClass]);
            const FreePlace place = lowestPlace(runs.last(std::min(count, runs.size())), size, alignment);
            if (place.run) {
                return place;
            }
        }
    }
    return {};
}

uint64_t FreeRunsBySize::largestPiece(uint64_t alignment) const {
    uint64_t largest = 0;
    for (uint64_t left = inUse_; left >> classOf(largest) != 0;) {
        const unsigned sizeClass = ZQV::floorLog2(left);
        for (const FreeRun* run : classes_[sizeClass]) {
            largest = std::max(largest, run->end - std::min(run->end, ZQV::roundUp(run->start, alignment)));
        }
        left &= ~ZQV::bit(sizeClass);
    }
    return largest;
}

}  // namespace nyxel
