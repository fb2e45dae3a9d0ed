// Copies a region of a sparse level through its page table. The caller must have mapped the table and the pages.
#pragma once

#include "texture/copy/zqvs_twiddle.h"

namespace ZQV {

struct zqvsSparseInfo {
    uint32_t level = 0;
    uint32_t slice = 0;
    uint32_t firstTailLevel = 0;
    uint32_t firstTailLevelAlt = 0;
    uint32_t sliceStride = 0;    ///< Bytes of page table for each depth slice.
    GpuAddress baseAddress = 0;  ///< The address of the sparse memory, which starts with the page table.
};

/// Runs `kernel` on each resident page of one depth slice, and skips the others.
void copySparseRegion(TwiddleFunc kernel, std::byte* sparseMemory, const zqvsTwiddledBlockInfo& plane,
                      const zqvsSparseInfo& sparse, TileShape levelShape, LinearRows linear, Rect region,
                      uint32_t depthSlice = 0);

}  // namespace ZQV
