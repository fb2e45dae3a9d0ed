// The order in which a blit moves data whose source and destination may overlap.
#pragma once

#include "support/zqvs_math.h"

#include <algorithm>

namespace ZQV {

/// `count` consecutive items, which move from index `from` to index `to` of the same array.
struct RunMove {
    uint64_t from;
    uint64_t to;
    uint64_t count;

    /// Whether the items move to higher indices, so that the last one must move first.
    bool movesUp() const { return to > from; }
    uint64_t distance() const { return movesUp() ? to - from : from - to; }
    bool overlaps() const { return distance() != 0 && distance() < count; }

    /// Calls `visit(first, count)` for pieces of the run, in an order in which none overwrites what a later one reads.
    /// No piece is longer than the distance of the move, since the threads of one launch run in any order.
    template <class Visit>
    void forEachPiece(uint64_t longest, Visit visit) const {
        const uint64_t step = std::min(longest, overlaps() ? distance() : count);
        const uint64_t pieces = count != 0 ? divideRoundingUp(count, step) : 0;
        for (uint64_t i = 0; i < pieces; ++i) {
            const uint64_t first = (movesUp() ? pieces - 1 - i : i) * step;
            visit(first, std::min(step, count - first));
        }
    }
};

}  // namespace ZQV
