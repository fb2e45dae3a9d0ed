// The free runs of a range, as a search tree by address. Each run knows how much room those below it in the tree may
// have, so that the next one with enough is found in logarithmic time, however many shorter ones lie between.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <optional>

namespace nyxel {

/// In bytes. A search need not look into gaps that are long enough but lie wrong.
struct FreeRoom {
    static constexpr uint64_t kBufferAlignment = 256;
    static constexpr uint64_t kPageSize = 16384;

    uint64_t anywhere = 0;
    uint64_t forBuffers = 0;  ///< From the first address on that is aligned as theirs.
    uint64_t forPages = 0;

    /// What a search looks at, and puts right: no piece with its alignment is longer.
    struct Kind {
        uint64_t FreeRoom::* most;
        uint64_t alignment;  ///< That for which the member holds.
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

/// All that a search reads lies in one cache line: there may be so many runs that it waits for each.
struct alignas(64) FreeRun {
    uint64_t start;
    uint64_t end;

    // Its place in the tree.
    FreeRoom most{};           ///< Neither this run nor any below it has more.
    FreeRun* left = nullptr;   ///< Below it are lower addresses,
    FreeRun* right = nullptr;  ///< and here higher ones.
    FreeRun* above = nullptr;
    uint32_t rank = 0;  ///< At random, and never lower than those below, which keeps the tree flat.

    // Its place in the list of its size class.
    FreeRun** link = nullptr;
    FreeRun* next = nullptr;

    uint64_t size() const { return end - start; }
    /// Where a piece would begin, from that address on, if there is room.
    std::optional<uint64_t> placeFor(uint64_t size, uint64_t alignment, uint64_t from = 0) const;
};

struct FreePlace {
    FreeRun* run = nullptr;  ///< Null for none.
    uint64_t start = 0;
};

/// A run stays where it is in memory.
class FreeRuns {
public:
    FreeRuns() = default;
    FreeRuns(const FreeRuns&) = delete;
    ~FreeRuns();

    struct Neighbours {
        FreeRun* before = nullptr;  ///< The last run that begins before the address.
        FreeRun* after = nullptr;   ///< The first one that does not.
    };
    Neighbours neighboursOf(uint64_t address) const;

    /// `before` is the last run with lower addresses, if any.
    FreeRun& add(uint64_t start, uint64_t end, FreeRun* before);
    void remove(FreeRun& run);
    /// It still lies between its neighbours.
    void resize(FreeRun& run, uint64_t start, uint64_t end);

    /// The lowest from that address on.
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
