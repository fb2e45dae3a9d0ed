// Checks of the sizes that an application gives a dispatch or mesh draw, like those in support/zqvs_misuse.h.
#pragma once

#include "hardware/zqvs_extent.h"

namespace ZQV {

/// For commands that any pipeline may run.
bool checkThreadgroup(const NYQSize& threads, const char* call = __builtin_FUNCTION());
/// The GPU counts the threads of each axis in 32 bits.
bool checkGrid(const NYQSize& threadgroups, const NYQSize& threadsPerThreadgroup,
               const char* call = __builtin_FUNCTION());
bool checkImageblock(uint32_t width, uint32_t height, const char* call = __builtin_FUNCTION());

}  // namespace ZQV
