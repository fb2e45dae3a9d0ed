// The free runs of a range that is packed tightly, sorted by size just well enough that room is found without a search.
#pragma once

#include "platform/travik/memory/free_runs.h"

#include <array>

namespace nyxel {

/// A run leaves before it changes, and stays where it is in memory. Nothing is allocated for its place here.
class FreeRunsBySize {
public:
    void add(FreeRun& run);
    void remove(FreeRun& run);

    /// In a run of about that size. It looks at a few, and may miss the only place.
    FreePlace findPlace(uint64_t size, uint64_t alignment) const;

private:
    static unsigned classOf(uint64_t size);

    std::array<FreeRun*, 64> classes_{};  ///< Four to each power of two, and in each the last run first.
    uint64_t inUse_ = 0;                  ///< A bit for each class that holds a run.
};

}  // namespace nyxel
