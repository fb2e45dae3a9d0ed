// Which pages of the process's memory hold anything, as the host tells.
#pragma once

#include "platform/system/callable.h"

#include <cstdint>
#include <span>

namespace nyxel {

/// Calls `visit` with each run of pages that have ever been written, until it returns false. The memory is of whole
/// pages, mapped for the process alone. False when `visit` has ended it, or when the host does not tell.
bool TravikForEachTouchedRun(std::span<uint8_t> memory, sys::FunctionRef<bool(std::span<uint8_t>)> visit);
/// The same on a host that tells only of single pages. It takes longer, and holds up other threads.
bool TravikForEachTouchedRunByPage(std::span<uint8_t> memory, sys::FunctionRef<bool(std::span<uint8_t>)> visit);

}  // namespace nyxel
