/*
 * Hands out pieces of a number range and takes them back, keeping the unused parts as free runs.
 * The allocating methods look up a run and let take() cut the piece out of it, while free() joins
 * a returned piece with the free neighbours that touch it. Runs change only through addRun(),
 * removeRun() and resizeRun(), which keep runs_ and the optional bySize_ in step.
 */
#include "platform/travik/memory/range_allocator.h"

#include "support/zqvs_math.h"

#include <algorithm>

namespace nyxel {

RangeAllocator::RangeAllocator(uint64_t start, uint64_t end, Packing packing, uint64_t spare)
    : bySize_(packing == Packing::Tight ? std::make_unique<FreeRunsBySize>() : nullptr),
      endOfSpare_(start + spare),
      searchFrom_(endOfSpare_) {
    if (start != end) {
        addRun(start, end, nullptr);
    }
}

std::optional<uint64_t> RangeAllocator::allocate(uint64_t size, uint64_t alignment) {
    if (const std::optional<Piece> piece = allocateSome(size, size, alignment)) {
        return piece->start;
    }
    // Searches from 0, so that the spare addresses count too. searchFrom_ stays as it is, so the
    // next call tries the other addresses first again.
    const FreePlace place = runs_.findPlace(0, size, alignment);
    if (!place.run) {
        return std::nullopt;
    }
    take(*place.run, {place.start, place.start + size});
    return place.start;
}

std::optional<RangeAllocator::Piece> RangeAllocator::allocateSome(uint64_t least, uint64_t most, uint64_t alignment) {
    const FreePlace place = findPlace(least, alignment);
    if (!place.run) {
        return std::nullopt;
    }
    const Piece piece{place.start, place.start + std::min(most, place.run->end - place.start)};
    take(*place.run, piece);
    // The next loose search goes on from here, so an address freed behind this point stays unused
    // until the search finds nothing further on.
    searchFrom_ = piece.end;
    return piece;
}

FreePlace RangeAllocator::findPlace(uint64_t size, uint64_t alignment) const {
    const FreePlace place =
        bySize_ ? bySize_->findPlace(size, alignment) : runs_.findPlace(searchFrom_, size, alignment);
    return place.run ? place : runs_.findPlace(endOfSpare_, size, alignment);
}

bool RangeAllocator::allocateAt(uint64_t start, uint64_t size) {
    // The + 1 makes a run that begins exactly at `start` count as the one before.
    FreeRun* const run = runs_.neighboursOf(start + 1).before;
    if (!run || !ZQV::rangeFits(start, size, run->end)) {
        return false;
    }
    take(*run, {start, start + size});
    return true;
}

void RangeAllocator::take(FreeRun& run, Piece piece) {
    if (run.start < piece.start) {
        if (piece.end < run.end) {
            // Cutting 20 to 50 out of a run from 0 to 100 adds 50 to 100, then shrinks the run to
            // 0 to 20. The tail comes first, as resizing the run loses its old end.
            addRun(piece.end, run.end, &run);
        }
        resizeRun(run, run.start, piece.start);
    } else if (piece.end < run.end) {
        resizeRun(run, piece.end, run.end);
    } else {
        removeRun(run);
    }
}

RangeAllocator::Piece RangeAllocator::free(uint64_t start, uint64_t size) {
    const uint64_t end = start + size;
    const auto [before, after] = runs_.neighboursOf(start);
    const bool touchesBefore = before && before->end == start;
    const bool touchesAfter = after && after->start == end;
    const Piece whole{touchesBefore ? before->start : start, touchesAfter ? after->end : end};
    if (touchesBefore && touchesAfter) {
        // `whole` already holds this run's end, so the run can go before the one in front grows
        // over its addresses.
        removeRun(*after);
    }
    if (touchesBefore) {
        resizeRun(*before, whole.start, whole.end);
    } else if (touchesAfter) {
        resizeRun(*after, whole.start, whole.end);
    } else {
        addRun(start, end, before);
    }
    return whole;
}

void RangeAllocator::addRun(uint64_t start, uint64_t end, FreeRun* before) {
    FreeRun& run = runs_.add(start, end, before);
    if (bySize_) {
        bySize_->add(run);
    }
}

void RangeAllocator::removeRun(FreeRun& run) {
    if (bySize_) {
        bySize_->remove(run);
    }
    runs_.remove(run);
}

void RangeAllocator::resizeRun(FreeRun& run, uint64_t start, uint64_t end) {
    if (bySize_) {
        // Takes the run out while it still has its old bounds, and adds it again once it has the
        // new ones.
        bySize_->remove(run);
    }
    runs_.resize(run, start, end);
    if (bySize_) {
        bySize_->add(run);
    }
}

}  // namespace nyxel
