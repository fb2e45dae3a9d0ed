// What a sparse texture, and each of its views, knows of the heap from which it takes its pages. They share the link
// with the heap, which empties it when it goes, so either side can be released first.
#pragma once

#include "support/zqvs_base.h"

#include <nyxel/heap.h>

#include <array>

namespace ZQV {

struct SparseHeapLink {
    WeakRef<NYQHeap> heap;
    std::array<NYQResource*, 2> resources{};  ///< The heap's buffers: its pages, then its queue of free pages.
    GpuAddress pageQueueAddress = 0;
};

}  // namespace ZQV
