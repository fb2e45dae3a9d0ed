// The free runs of an address range, as a search tree that finds the next run with enough room in logarithmic time.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <optional>

namespace nyxel {

/// The largest free piece in bytes, for each alignment, so that a search can skip misaligned gaps.
struct FreeRoom {
    static constexpr uint64_t kBufferAlignment = 256;
    static constexpr uint64_t kPageSize = 16384;

    uint64_t anywhere = 0;
    uint64_t forBuffers = 0;  ///< For pieces that begin at a multiple of kBufferAlignment.
    uint64_t forPages = 0;

    /// An alignment, and the member of FreeRoom for the largest free piece with this alignment.
    struct Kind {
        uint64_t FreeRoom::* most;
        uint64_t alignment;  ///< 1, kBufferAlignment or kPageSize.
    };
    static constexpr Kind kindFor(uint64_t alignment) {
        return alignment % kPageSize == 0          ? Kind{&FreeRoom::forPages, kPageSize}
               : alignment % kBufferAlignment == 0 ? Kind{&FreeRoom::forBuffers, kBufferAlignment}
                                                   : Kind{&FreeRoom::anywhere, 1};
    }

    bool covers(const FreeRoom& other) const {
        return anywhere >= other.anywhere && forBuffers >= other.forBuffers && forPages >= other.forPages;
    }
    void raiseTo(const FreeRoom& other) {
        anywhere = std::max(anywhere, other.anywhere);
        forBuffers = std::max(forBuffers, other.forBuffers);
        forPages = std::max(forPages, other.forPages);
    }
};

/// Everything that a search reads is in one cache line, as each run may cause a cache miss.
struct alignas(64) FreeRun {
    uint64_t start;
    uint64_t end;

    FreeRoom most{};           ///< Upper bounds on the free pieces in this run's subtree.
    FreeRun* left = nullptr;   ///< Runs with lower addresses.
    FreeRun* right = nullptr;  ///< Runs with higher addresses.
    FreeRun* above = nullptr;
    uint32_t rank = 0;  ///< Random, and never lower than a child's, which keeps the tree balanced.

    // This run's place in a list of FreeRunsBySize: the address of the pointer to this run, and the next run.
    FreeRun** link = nullptr;
    FreeRun* next = nullptr;

    uint64_t size() const { return end - start; }
    /// The start of a piece at or after `from`, if there is room.
    std::optional<uint64_t> placeFor(uint64_t size, uint64_t alignment, uint64_t from = 0) const;
};

struct FreePlace {
    FreeRun* run = nullptr;  ///< Null if there is no place.
    uint64_t start = 0;
};

/// Pointers to a run stay valid until it is removed.
class FreeRuns {
public:
    FreeRuns() = default;
    FreeRuns(const FreeRuns&) = delete;
    ~FreeRuns();

    struct Neighbours {
        FreeRun* before = nullptr;  ///< The last run that begins before the given address.
        FreeRun* after = nullptr;   ///< The first run that begins at or after the given address.
    };
    Neighbours neighboursOf(uint64_t address) const;

    /// `before` is the last run with lower addresses, if any.
    FreeRun& add(uint64_t start, uint64_t end, FreeRun* before);
    void remove(FreeRun& run);
    /// The run must stay between its neighbours.
    void resize(FreeRun& run, uint64_t start, uint64_t end);

    /// The lowest place at or after `from`.
    FreePlace findPlace(uint64_t from, uint64_t size, uint64_t alignment) const;
    uint64_t largestPiece(uint64_t alignment) const;

private:
    static FreePlace findPlaceBelow(FreeRun* top, uint64_t size, uint64_t alignment, FreeRoom::Kind kind);
    static void measure(FreeRun& run);
    static void measure(FreeRun& run, FreeRoom::Kind kind);
    static void noteRoom(FreeRun& run);
    FreeRun*& linkTo(const FreeRun& run);
    void lift(FreeRun& run);

    FreeRun* root_ = nullptr;
    uint64_t lastRank_ = 0;
};

}  // namespace nyxel
