// Allocates pieces of a range of addresses or offsets. Not thread-safe.
#pragma once

#include "platform/travik/memory/free_runs_by_size.h"

#include <memory>

namespace nyxel {

class RangeAllocator {
public:
    enum class Packing {
        Loose,  ///< A freed address stays unused for as long as possible.
        Tight,  ///< Free room stays in one piece as far as it can, so that large resources still fit.
    };

    struct Piece {
        uint64_t start;
        uint64_t end;
    };

    /// With loose packing, allocate() uses the first `spare` addresses only if no others fit.
    RangeAllocator(uint64_t start, uint64_t end, Packing packing = Packing::Loose, uint64_t spare = 0);

    std::optional<uint64_t> allocate(uint64_t size, uint64_t alignment);
    /// Allocates one piece of `least` to `most` addresses, but none of the constructor's `spare` ones.
    std::optional<Piece> allocateSome(uint64_t least, uint64_t most, uint64_t alignment);
    /// Returns false if part of the piece is in use or outside the range.
    bool allocateAt(uint64_t start, uint64_t size);
    /// Returns the whole free run that now contains the piece.
    Piece free(uint64_t start, uint64_t size);

    uint64_t largestFreePiece(uint64_t alignment) const { return runs_.largestPiece(alignment); }

private:
    FreePlace findPlace(uint64_t size, uint64_t alignment) const;
    void take(FreeRun& run, Piece piece);

    void addRun(uint64_t start, uint64_t end, FreeRun* before);
    void removeRun(FreeRun& run);
    void resizeRun(FreeRun& run, uint64_t start, uint64_t end);

    FreeRuns runs_;                           ///< Adjacent runs are always merged.
    std::unique_ptr<FreeRunsBySize> bySize_;  ///< Only for tight packing.
    uint64_t endOfSpare_;
    uint64_t searchFrom_;
};

}  // namespace nyxel
