// What sparse textures know of their heap. The heap's destructor clears this, so that textures may outlive the heap.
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
