// Hands out pieces of one range of addresses or offsets. It is not thread-safe.
#pragma once

#include "platform/travik/memory/free_runs_by_size.h"

#include <map>
#include <memory>

namespace nyxel {

class RangeAllocator {
public:
    enum class Packing {
        Loose,  ///< A freed address stays unused for as long as possible.
        Tight,  ///< Free room stays in one piece as far as it can, so that large resources still fit.
    };

    RangeAllocator(uint64_t start, uint64_t end, Packing packing = Packing::Loose);

    std::optional<uint64_t> allocate(uint64_t size, uint64_t alignment);
    /// False when any of the piece is taken or lies outside the range.
    bool allocateAt(uint64_t start, uint64_t size);
    void free(uint64_t start, uint64_t size);

    /// Only for a tight range.
    uint64_t largestFreePiece(uint64_t alignment) const { return bySize_->largestPiece(alignment); }

private:
    FreePlace findOnward(uint64_t size, uint64_t alignment);
    void take(FreeRun& run, uint64_t start, uint64_t size);

    void addRun(uint64_t start, uint64_t end);
    void removeRun(std::map<uint64_t, FreeRun>::iterator run);
    void moveStart(FreeRun& run, uint64_t start);

    std::map<uint64_t, FreeRun> freeRuns_;    ///< By their ends. They never touch.
    std::unique_ptr<FreeRunsBySize> bySize_;  ///< Of a tight range.
    uint64_t searchFrom_;
    uint64_t largestRun_ = 0;  ///< No free run is larger, so that what cannot fit is refused without a search.
};

}  // namespace nyxel
