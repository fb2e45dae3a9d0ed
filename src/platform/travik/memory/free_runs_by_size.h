// The free runs of a tightly packed range, roughly sorted by size, so that room is found without a search.
#pragma once

#include "platform/travik/memory/free_runs.h"

#include <array>

namespace nyxel {

/// Runs must be removed before they change, and must not move in memory. Adding one allocates nothing.
class FreeRunsBySize {
public:
    void add(FreeRun& run);
    void remove(FreeRun& run);

    /// Finds a place in a run of about that size. Only a few are tried, so the only place can be missed.
    FreePlace findPlace(uint64_t size, uint64_t alignment) const;

private:
    static unsigned classOf(uint64_t size);

    std::array<FreeRun*, 64> classes_{};  ///< Four lists for each power of two. New runs are added at the front.
    uint64_t inUse_ = 0;                  ///< Bit i is set if class i contains a run.
};

}  // namespace nyxel
