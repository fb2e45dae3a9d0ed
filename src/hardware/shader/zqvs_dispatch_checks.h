// Checks of the sizes that an application passes to a dispatch or mesh draw. They work like those in
// support/zqvs_misuse.h.
#pragma once

#include "hardware/zqvs_extent.h"

namespace ZQV {

/// For commands whose pipeline is not known yet.
bool checkThreadgroup(const NYQSize& threads, const char* call = __builtin_FUNCTION());
/// The number of threads along each axis must fit 32 bits.
bool checkGrid(const NYQSize& threadgroups, const NYQSize& threadsPerThreadgroup,
               const char* call = __builtin_FUNCTION());
bool checkImageblock(uint32_t width, uint32_t height, const char* call = __builtin_FUNCTION());

}  // namespace ZQV
