// The order in which a blit moves what may lie in its own way: bytes, macroblock headers, mappings, depth slices and
// levels.
#pragma once

#include "support/zqvs_math.h"

#include <algorithm>

namespace ZQV {

/// A run of things that follow one another, and the place to which it moves in the same row.
struct RunMove {
    uint64_t from;
    uint64_t to;
    uint64_t count;

    /// The last thing must then move first.
    bool goesUp() const { return to > from; }
    uint64_t way() const { return goesUp() ? to - from : from - to; }
    bool overlaps() const { return way() != 0 && way() < count; }

    /// Calls `visit(first, count)` for pieces of the run, in an order in which none lands on what a later one moves.
    /// The threads of one launch have no order at all, so no piece is longer than the way.
    template <class Visit>
    void forEachPiece(uint64_t longest, Visit visit) const {
        const uint64_t step = std::min(longest, overlaps() ? way() : count);
        const uint64_t pieces = count != 0 ? divideRoundingUp(count, step) : 0;
        for (uint64_t i = 0; i < pieces; ++i) {
            const uint64_t first = (goesUp() ? pieces - 1 - i : i) * step;
            visit(first, std::min(step, count - first));
        }
    }
};

}  // namespace ZQV
