#include "platform/travik/memory/free_runs_by_size.h"

#include "support/zqvs_bits.h"
#include "support/zqvs_math.h"

#include <algorithm>
#include <span>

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

unsigned FreeRunsBySize::classOf(uint64_t size) {
    const uint64_t granules = size / 256;
    const unsigned log2 = ZQV::floorLog2(granules);
    const uint64_t sizeClass = log2 < 2 ? granules : 4 * (log2 - 1) + (granules >> (log2 - 2)) % 4;
    return static_cast<unsigned>(std::min<uint64_t>(sizeClass, 63));
}

void FreeRunsBySize::makeRoom(uint64_t size) {
    std::vector<FreeRun*>& runs = classes_[classOf(size)];
    if (runs.size() == runs.capacity()) {
        runs.reserve(2 * runs.size() + 1);
    }
}

void FreeRunsBySize::add(FreeRun& run) {
    const unsigned sizeClass = classOf(run.size());
    run.position = static_cast<uint32_t>(classes_[sizeClass].size());
    classes_[sizeClass].push_back(&run);
    inUse_ |= ZQV::bit(sizeClass);
}

void FreeRunsBySize::remove(FreeRun& run) {
    const unsigned sizeClass = classOf(run.size());
    std::vector<FreeRun*>& runs = classes_[sizeClass];
    runs[run.position] = runs.back();
    runs[run.position]->position = run.position;
    runs.pop_back();
    if (runs.empty()) {
        inUse_ &= ~ZQV::bit(sizeClass);
    }
}

FreePlace FreeRunsBySize::findPlace(uint64_t size, uint64_t alignment) const {
    constexpr size_t kSeenOfEachClass = 4;
    for (const unsigned sizeClass : ZQV::SetBits(inUse_ & ~ZQV::lowBits(classOf(size)))) {
        const std::span runs(classes_[sizeClass]);
        const FreePlace place = lowestPlace(runs.last(std::min(kSeenOfEachClass, runs.size())), size, alignment);
        if (place.run) {
            return place;
        }
    }
    return {};
}

}  // namespace nyxel
