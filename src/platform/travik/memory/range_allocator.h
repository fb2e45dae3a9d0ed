// Hands out pieces of one range of addresses or offsets. It is not thread-safe.
#pragma once

#include <cstdint>
#include <map>
#include <optional>

namespace nyxel {

class RangeAllocator {
public:
    RangeAllocator(uint64_t start, uint64_t end);

    /// Searches onward from the last piece, so that a freed address stays unused for as long as possible.
    std::optional<uint64_t> allocate(uint64_t size, uint64_t alignment);
    /// False when any of the piece is taken or lies outside the range.
    bool allocateAt(uint64_t start, uint64_t size);
    void free(uint64_t start, uint64_t size);

    uint64_t largestFreePiece(uint64_t alignment) const;

private:
    std::map<uint64_t, uint64_t> endOfFreeRun_;  ///< By the run's start. Runs never touch.
    uint64_t searchFrom_;
};

}  // namespace nyxel
