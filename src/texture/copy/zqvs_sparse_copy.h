// Copies between linear rows and a sparse texture's level. The CPU must have access to its page table and pages.
#pragma once

#include "texture/copy/zqvs_twiddle.h"

namespace ZQV {

struct zqvsSparseInfo {
    uint32_t level = 0;
    uint32_t slice = 0;
    uint32_t firstTailLevel = 0;
    uint32_t firstTailLevelAlt = 0;
    uint32_t sliceStride = 0;    ///< Bytes of page table for each depth slice.
    GpuAddress baseAddress = 0;  ///< The GPU address of the texture's memory, which starts with the page table.
};

/// Calls `kernel` for the part of `region` in each resident page.
void copySparseRegion(TwiddleFunc kernel, std::byte* sparseMemory, const zqvsTwiddledBlockInfo& plane,
                      const zqvsSparseInfo& sparse, TileShape levelShape, LinearRows linear, Rect region,
                      uint32_t depthSlice = 0);

}  // namespace ZQV
