// Hands out pieces of one range of addresses or offsets. It is not thread-safe.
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

    /// Of a loose range, the first `spare` addresses are kept for what finds no room behind them. An empty range gets
    /// its room by free().
    RangeAllocator(uint64_t start, uint64_t end, Packing packing = Packing::Loose, uint64_t spare = 0);

    std::optional<uint64_t> allocate(uint64_t size, uint64_t alignment);
    /// What there is at the next place with room for `least`, up to `most`, and nothing of the spare.
    std::optional<Piece> allocateSome(uint64_t least, uint64_t most, uint64_t alignment);
    /// False when any of the piece is taken or lies outside the range.
    bool allocateAt(uint64_t start, uint64_t size);
    /// Returns the whole free piece that this has become a part of.
    Piece free(uint64_t start, uint64_t size);

    uint64_t largestFreePiece(uint64_t alignment) const { return runs_.largestPiece(alignment); }

private:
    FreePlace findPlace(uint64_t size, uint64_t alignment) const;  ///< Behind the spare.
    void take(FreeRun& run, Piece piece);

    void addRun(uint64_t start, uint64_t end, FreeRun* before);
    void removeRun(FreeRun& run);
    void resizeRun(FreeRun& run, uint64_t start, uint64_t end);

    FreeRuns runs_;                           ///< They never touch.
    std::unique_ptr<FreeRunsBySize> bySize_;  ///< Of a tight range.
    uint64_t endOfSpare_;
    uint64_t searchFrom_;
};

}  // namespace nyxel
