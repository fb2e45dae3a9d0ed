// Zeroed host memory in whole pages. Freed memory returns to the host at once, but its addresses stay mapped for reuse
// until many are contiguous, since a host limits the number of mappings.
#pragma once

#include "platform/system/fork.h"
#include "platform/system/lock.h"
#include "platform/travik/memory/range_allocator.h"

namespace nyxel {

/// Thread-safe.
class TravikHostMemory {
public:
    /// `leastMapped` is the smallest size to map at once. `advice` is for madvise().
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
    RangeAllocator free_{0, 0, RangeAllocator::Packing::Tight};  ///< Mapped addresses that have no memory.
};

}  // namespace nyxel
