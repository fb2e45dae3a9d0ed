// Keeps what is allocated from now on apart from what was allocated before.
#pragma once

#include "memory/zqvs_heap.h"

#include <vector>

namespace nyxel::test {

/// Fills the heap's chunks while it lives. The next blocks share a resource with no earlier one, so that a command
/// which uses them but does not list them is found out.
class FullHeap {
public:
    explicit FullHeap(ZQV::Heap& heap) {
        const size_t chunks = chunkCount(heap);
        do {
            blocks_.push_back(heap.allocateImpl(1));
        } while (chunkCount(heap) == chunks);
    }

private:
    static size_t chunkCount(ZQV::Heap& heap) {
        size_t count = 0;
        heap.forEachChunk([&](auto&) { ++count; });
        return count;
    }

    std::vector<ZQV::HeapAllocation> blocks_;
};

}  // namespace nyxel::test
