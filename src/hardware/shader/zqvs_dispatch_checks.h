// Checks of the sizes that an application passes to a dispatch or mesh draw. Each returns whether the call can go on.
// If not, it reports why the call has no effect.
#pragma once

#include "hardware/zqvs_extent.h"

namespace ZQV {

/// Checks the number of threads against the GPU's limit. A pipeline, which may allow fewer, need not be known yet.
bool checkThreadgroup(const NYQSize& threads, const char* call = __builtin_FUNCTION());
/// The number of threads along each axis must fit 32 bits.
bool checkGrid(const NYQSize& threadgroups, const NYQSize& threadsPerThreadgroup,
               const char* call = __builtin_FUNCTION());
bool checkImageblock(uint32_t width, uint32_t height, const char* call = __builtin_FUNCTION());

}  // namespace ZQV
