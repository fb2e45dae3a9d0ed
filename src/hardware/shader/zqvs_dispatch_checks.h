// Checks of the sizes in an application's dispatch or mesh draw. A check that returns false has reported why.
#pragma once

#include "hardware/zqvs_extent.h"

namespace ZQV {

/// Checks the number of threads against the GPU's limit, but not against a pipeline's, which may be lower.
bool checkThreadgroup(const NYQSize& threads, const char* call = __builtin_FUNCTION());
/// The number of threads along each axis must fit 32 bits.
bool checkGrid(const NYQSize& threadgroups, const NYQSize& threadsPerThreadgroup,
               const char* call = __builtin_FUNCTION());
bool checkImageblock(uint32_t width, uint32_t height, const char* call = __builtin_FUNCTION());

}  // namespace ZQV
