// The free runs of an address range, roughly sorted by size, so that room is found without a search.
#pragma once

#include "platform/travik/memory/free_runs.h"

#include <array>

namespace nyxel {

/// Links the FreeRun objects themselves, so they must not move in memory, and must be removed before they change.
class FreeRunsBySize {
public:
    void add(FreeRun& run);
    void remove(FreeRun& run);

    /// Prefers runs of about that size. Tries only a few of each size, so it may find no place although there is one.
    FreePlace findPlace(uint64_t size, uint64_t alignment) const;

private:
    static unsigned classOf(uint64_t size);

    std::array<FreeRun*, 64> classes_{};  ///< Four lists for each power of two. New runs are added at the front.
    uint64_t inUse_ = 0;                  ///< Bit i is set if `classes_[i]` is not null.
};

}  // namespace nyxel
