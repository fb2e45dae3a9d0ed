/*
 * Sorts free runs into lists by size, so that a request starts at runs of about its own size. A
 * bit mask marks the lists that hold runs, so empty ones are passed over. Links inside the runs
 * let one leave its list without a walk.
 */
#include "platform/travik/memory/free_runs_by_size.h"

#include "support/zqvs_bits.h"
#include "support/zqvs_math.h"

#include <algorithm>

namespace nyxel {
namespace {

/// The lowest place in the first few runs of a list. Allocating at low addresses lets the free runs at high ones merge.
FreePlace lowestPlace(FreeRun* run, uint64_t size, uint64_t alignment) {
    FreePlace lowest;
    for (int seen = 0; run && seen < 4; ++seen, run = run->next) {
        if (const auto start = run->placeFor(size, alignment); start && (!lowest.run || *start < lowest.start)) {
            lowest = {run, *start};
        }
    }
    return lowest;
}

}  // namespace

// From four granules of 256 bytes on, each power of two has four classes: 2560 bytes are 10
// granules, so log2 is 3 and the class is 8 + 5 % 4 = 9. Runs of 28 MiB or more share class 63.
unsigned FreeRunsBySize::classOf(uint64_t size) {
    const uint64_t granules = size / 256;
    const unsigned log2 = ZQV::floorLog2(granules);
    const uint64_t sizeClass = log2 < 2 ? granules : 4 * (log2 - 1) + (granules >> (log2 - 2)) % 4;
    return static_cast<unsigned>(std::min<uint64_t>(sizeClass, 63));
}

void FreeRunsBySize::add(FreeRun& run) {
    const unsigned sizeClass = classOf(run.size());
    FreeRun*& first = classes_[sizeClass];
    run.link = &first;
    run.next = first;
    if (first) {
        first->link = &run.next;
    }
    first = &run;
    inUse_ |= ZQV::bit(sizeClass);
}

void FreeRunsBySize::remove(FreeRun& run) {
    *run.link = run.next;
    if (run.next) {
        run.next->link = run.link;
    }
    if (const unsigned sizeClass = classOf(run.size()); !classes_[sizeClass]) {
        inUse_ &= ~ZQV::bit(sizeClass);
    }
}

FreePlace FreeRunsBySize::findPlace(uint64_t size, uint64_t alignment) const {
    // The request's own class may hold runs that are slightly too small, so each run is still
    // checked.
    for (const unsigned sizeClass : ZQV::SetBits(inUse_ & ~ZQV::lowBits(classOf(size)))) {
        if (const FreePlace place = lowestPlace(classes_[sizeClass], size, alignment); place.run) {
            return place;
        }
    }
    return {};
}

}  // namespace nyxel
