// The free runs of a range that is packed tightly, sorted by size just well enough that room is found without a search.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace nyxel {

struct FreeRun {
    uint64_t start;
    uint64_t end;
    size_t position = 0;  ///< In its size class.

    /// Where a piece would begin, if there is room.
    std::optional<uint64_t> placeFor(uint64_t size, uint64_t alignment) const;
};

struct FreePlace {
    FreeRun* run = nullptr;  ///< Null for none.
    uint64_t start = 0;
};

/// A run leaves before it changes, and stays where it is in memory.
class FreeRunsBySize {
public:
    void add(FreeRun& run);
    void remove(FreeRun& run);

    FreePlace findPlace(uint64_t size, uint64_t alignment) const;
    uint64_t largestPiece(uint64_t alignment) const;

private:
    static unsigned classOf(uint64_t size);
    static unsigned classOf(const FreeRun& run) { return classOf(run.end - run.start); }

    std::array<std::vector<FreeRun*>, 64> classes_;  ///< Four to each power of two.
    uint64_t inUse_ = 0;                             ///< A bit for each class that holds a run.
};

}  // namespace nyxel
