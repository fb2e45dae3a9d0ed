// Finds out from the host which pages of the process's memory have been written.
#pragma once

#include "platform/system/callable.h"

#include <cstdint>
#include <span>

namespace nyxel {

/// Calls `visit` with each run of pages that were ever written, until it returns false. The memory must consist of
/// whole private pages. Returns false if `visit` has, or if the host can't tell.
bool TravikForEachTouchedRun(std::span<uint8_t> memory, sys::FunctionRef<bool(std::span<uint8_t>)> visit);
/// TravikForEachTouchedRun() for older hosts. Slow, blocks other threads, and also visits pages that were only read.
bool TravikForEachTouchedRunByPage(std::span<uint8_t> memory, sys::FunctionRef<bool(std::span<uint8_t>)> visit);

}  // namespace nyxel
