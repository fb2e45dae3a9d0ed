// Zeroed memory of the host, in whole pages. Its bytes go back as soon as nobody needs them; its addresses stay for the
// next who asks, until many lie in one piece. So small pieces leave no gaps between the process's mappings, of which a
// host allows only so many, and what it refuses to take back serves again.
#pragma once

#include "platform/system/fork.h"
#include "platform/system/lock.h"
#include "platform/travik/memory/range_allocator.h"

namespace nyxel {

/// Thread-safe.
class TravikHostMemory {
public:
    /// `leastMapped` is taken at a time. `advice` tells the host how the memory will be used.
    TravikHostMemory(uint64_t leastMapped, int advice) : leastMapped_(leastMapped), advice_(advice) {}

    /// Aligned as the GPU's pages. Null when the host has no such memory.
    void* take(uint64_t size);
    void giveBack(void* memory, uint64_t size);

private:
    using Piece = RangeAllocator::Piece;

    Piece map(uint64_t size) const;

    const uint64_t leastMapped_;
    const int advice_;
    sys::ProcessLock<sys::UnfairLock> lock_;
    RangeAllocator free_{0, 0, RangeAllocator::Packing::Tight};  ///< Mapped addresses without memory.
};

}  // namespace nyxel
