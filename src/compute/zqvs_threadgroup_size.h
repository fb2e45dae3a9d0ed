// Grows a threadgroup that is too small, or not a whole number of SIMD groups, to one that fills a core better. Only
// for kernels that do not depend on their threadgroup's size.
#pragma once

#include "hardware/commands/zqvs_cdm_words.h"

namespace ZQV {

struct ThreadgroupLimits {
    uint16_t maxThreads;      ///< in one threadgroup of the kernel
    uint16_t threadsPerCore;  ///< not 0
};

/// Returns the size to use in place of `threadgroup`, whose extents must be from 1 to 65535. Only the low 16 bits of
/// the grid's extents count.
CDM::Extent directTGSizeOptimization(CDM::Extent threadgroup, CDM::Extent threadsPerGrid, ThreadgroupLimits limits);

}  // namespace ZQV
