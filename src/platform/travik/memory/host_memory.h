// Zeroed host memory in whole pages. Freed pages return to the host at once, but small runs of their addresses stay
// mapped for reuse: unmapping them would split mappings, whose number the host limits.
#pragma once

#include "platform/system/fork.h"
#include "platform/system/lock.h"
#include "platform/travik/memory/range_allocator.h"

namespace nyxel {

/// Thread-safe.
class TravikHostMemory {
public:
    /// Maps at least `leastMapped` bytes at a time, and passes `advice` to madvise().
    TravikHostMemory(uint64_t leastMapped, int advice) : leastMapped_(leastMapped), advice_(advice) {}

    /// Aligned to the GPU's pages. Null if the host has no memory.
    void* take(uint64_t size);
    void giveBack(void* memory, uint64_t size);

private:
    using Piece = RangeAllocator::Piece;

    Piece map(uint64_t size) const;

    const uint64_t leastMapped_;
    const int advice_;
    sys::ProcessLock<sys::UnfairLock> lock_;
    RangeAllocator free_{0, 0, RangeAllocator::Packing::Tight};  ///< Mapped pages that nobody uses.
};

}  // namespace nyxel
