#include "platform/travik/memory/free_runs.h"

#include "support/zqvs_math.h"

#include <algorithm>

namespace nyxel {
namespace {

uint64_t roomIn(const FreeRun& run, uint64_t alignment) {
    return run.end - std::min(run.end, ZQV::alignUp(run.start, alignment));
}

FreeRoom roomIn(const FreeRun& run) {
    return {run.size(), roomIn(run, FreeRoom::kBufferAlignment), roomIn(run, FreeRoom::kPageSize)};
}

uint64_t mostBelow(const FreeRun* top, FreeRoom::Kind kind) {
    return top ? top->most.*kind.most : 0;
}

}  // namespace

std::optional<uint64_t> FreeRun::placeFor(uint64_t size, uint64_t alignment, uint64_t from) const {
    const uint64_t lowest = std::max(start, from);
    const uint64_t place = ZQV::roundUp(lowest, alignment);
    return place >= lowest && ZQV::rangeFits(place, size, end) ? std::optional(place) : std::nullopt;
}

FreeRuns::~FreeRuns() {
    while (root_) {
        remove(*root_);
    }
}

FreeRuns::Neighbours FreeRuns::neighboursOf(uint64_t address) const {
    Neighbours neighbours;
    for (FreeRun* run = root_; run;) {
        const bool isBefore = run->start < address;
        (isBefore ? neighbours.before : neighbours.after) = run;
        run = isBefore ? run->right : run->left;
    }
    return neighbours;
}

FreeRun& FreeRuns::add(uint64_t start, uint64_t end, FreeRun* before) {
    // Adds a leaf that directly follows `before` in the order of addresses.
    FreeRun* above = before;
    FreeRun** link = before ? &before->right : &root_;
    while (*link) {
        above = *link;
        link = &above->left;
    }
    auto* run = new FreeRun{start, end};
    *link = run;
    run->above = above;
    lastRank_ = lastRank_ * 6364136223846793005 + 1442695040888963407;
    run->rank = static_cast<uint32_t>(lastRank_ >> 32);
    noteRoom(*run);
    while (run->above && run->above->rank < run->rank) {
        lift(*run);
    }
    return *run;
}

void FreeRuns::remove(FreeRun& run) {
    while (run.left && run.right) {
        lift(run.left->rank > run.right->rank ? *run.left : *run.right);
    }
    FreeRun* const below = run.left ? run.left : run.right;
    if (below) {
        below->above = run.above;
    }
    linkTo(run) = below;
    delete &run;
}

void FreeRuns::resize(FreeRun& run, uint64_t start, uint64_t end) {
    run.start = start;
    run.end = end;
    noteRoom(run);
}

/// A run's `most` must be at least as large as every free piece in the run's subtree. So when a run has grown, this
/// function raises `most` in the run and its ancestors where it is too low.
void FreeRuns::noteRoom(FreeRun& run) {
    const FreeRoom room = roomIn(run);
    for (FreeRun* each = &run; each && !each->most.covers(room); each = each->above) {
        each->most.raiseTo(room);
    }
}

void FreeRuns::measure(FreeRun& run) {
    FreeRoom most = roomIn(run);
    if (run.left) {
        most.raiseTo(run.left->most);
    }
    if (run.right) {
        most.raiseTo(run.right->most);
    }
    run.most = most;
}

void FreeRuns::measure(FreeRun& run, FreeRoom::Kind kind) {
    const uint64_t below = std::max(mostBelow(run.left, kind), mostBelow(run.right, kind));
    run.most.*kind.most = std::max(below, roomIn(run, kind.alignment));
}

FreeRun*& FreeRuns::linkTo(const FreeRun& run) {
    FreeRun* const above = run.above;
    return !above ? root_ : above->left == &run ? above->left : above->right;
}

/// Rotates the tree so that the run takes the place of its parent.
void FreeRuns::lift(FreeRun& run) {
    FreeRun& lowered = *run.above;
    linkTo(lowered) = &run;
    run.above = lowered.above;
    const bool isLeft = lowered.left == &run;
    FreeRun*& between = isLeft ? run.right : run.left;
    (isLeft ? lowered.left : lowered.right) = between;
    if (between) {
        between->above = &lowered;
    }
    between = &lowered;
    lowered.above = &run;
    run.most = lowered.most;
    measure(lowered);
}

FreePlace FreeRuns::findPlace(uint64_t from, uint64_t size, uint64_t alignment) const {
    const FreeRoom::Kind kind = FreeRoom::kindFor(alignment);
    // Descends towards `from` while the subtree may have room, without branches that the processor would mispredict.
    FreeRun* lowest = nullptr;
    FreeRun* before = nullptr;
    for (FreeRun* run = root_; run && run->most.*kind.most >= size;) {
        lowest = run;
        const bool isBefore = run->start < from;
        before = isBefore ? run : before;
        run = isBefore ? run->right : run->left;
    }
    if (const auto start = before ? before->placeFor(size, alignment, from) : std::nullopt) {
        return {before, *start};
    }
    // Then ascends the tree. The first place that is found on the way up has the lowest address.
    for (FreeRun* run = lowest; run; run = run->above) {
        if (const auto start = run->placeFor(size, alignment, from)) {
            return {run, *start};
        }
        if (mostBelow(run->right, kind) >= size && run->start >= from) {
            if (const FreePlace place = findPlaceBelow(run->right, size, alignment, kind); place.run) {
                return place;
            }
        }
        measure(*run, kind);
    }
    return {};
}

FreePlace FreeRuns::findPlaceBelow(FreeRun* top, uint64_t size, uint64_t alignment, FreeRoom::Kind kind) {
    if (!top || top->most.*kind.most < size) {
        return {};
    }
    FreePlace found = findPlaceBelow(top->left, size, alignment, kind);
    if (!found.run) {
        const std::optional<uint64_t> start = top->placeFor(size, alignment);
        found = start ? FreePlace{top, *start} : findPlaceBelow(top->right, size, alignment, kind);
    }
    if (!found.run) {
        measure(*top, kind);
    }
    return found;
}

uint64_t FreeRuns::largestPiece(uint64_t alignment) const {
    uint64_t largest = 0;
    const auto look = [&, kind = FreeRoom::kindFor(alignment)](const auto& lookBelow, FreeRun* top) -> void {
        if (mostBelow(top, kind) > largest) {
            largest = std::max(largest, top->end - std::min(top->end, ZQV::roundUp(top->start, alignment)));
            // Starts with the subtree that may have the larger piece. The other subtree then often needn't be searched.
            const bool isRightFirst = mostBelow(top->left, kind) < mostBelow(top->right, kind);
            lookBelow(lookBelow, isRightFirst ? top->right : top->left);
            lookBelow(lookBelow, isRightFirst ? top->left : top->right);
            measure(*top, kind);
        }
    };
    look(look, root_);
    return largest;
}

}  // namespace nyxel
