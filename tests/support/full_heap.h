// Controls where the driver's new memory lies and what it contains at first.
#pragma once

#include "memory/zqva_mempool.h"
#include "memory/zqvs_heap.h"

#include <algorithm>
#include <vector>

namespace nyxel::test {

/// Fills the heap's chunks. Later blocks lie in new resources, so a command that uses but doesn't list them fails.
class FullHeap {
public:
    explicit FullHeap(ZQV::Heap& heap) {
        const size_t chunks = chunkCount(heap);
        do {
            blocks_.push_back(heap.allocateImpl(1));
        } while (chunkCount(heap) == chunks);
        // The new chunk can be much larger than the first. Leave little free in it, so that it is soon full, too.
        constexpr uint64_t kRoom = 64 * ZQV::KiB;
        if (const uint64_t size = blocks_.back().resource()->res().allocatedSize; size > 2 * kRoom) {
            blocks_.push_back(heap.allocateImpl(size - std::max(kRoom, size / 16)));
        }
    }

private:
    static size_t chunkCount(ZQV::Heap& heap) {
        size_t count = 0;
        heap.forEachChunk([&](auto&) { ++count; });
        return count;
    }

    std::vector<ZQV::HeapAllocation> blocks_;
};

/// Makes the pool's buffers so large that they don't share their memory with other pools.
inline ZQV::Mempool::RangeAllocation growPool(ZQV::Mempool& pool) {
    return ZQV::Mempool::RangeAllocation(pool, 1 << 15);
}

/// Leaves non-zero bytes in the next blocks of up to 1 KiB.
inline void soil(ZQV::Heap& heap) {
    std::vector<ZQV::HeapAllocation> blocks;
    for (uint64_t size = 32; size <= 1024; size += 32) {
        std::ranges::fill(blocks.emplace_back(heap.allocateImpl(size)).bytes(), std::byte{0xEE});
    }
}

}  // namespace nyxel::test
