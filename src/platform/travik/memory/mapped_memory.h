// Large pieces of zeroed host memory. A thread keeps some that it has given back, since mapping memory anew costs far
// more than clearing the few pages of a texture that anybody has touched, and holds up all other threads.
#pragma once

#include "platform/system/callable.h"

#include <cstddef>
#include <cstdint>

namespace nyxel {

struct TravikMapping {
    void* memory = nullptr;  ///< Page-aligned and zeroed. Pages that nobody touches cost none.
    uint64_t size = 0;
    size_t place = 0;  ///< Of the thread that took it, to which it returns.
};

/// At least that much. Null when the host has no such memory.
TravikMapping TravikMapMemory(uint64_t size);
void TravikUnmapMemory(const TravikMapping& mapping);

/// Returns to the host what the threads have kept, or only what they have not used since the last call.
void TravikTrimMappedMemory(bool all);
/// For a thread that the host has refused memory: all that the threads have kept is returned, and none is kept until
/// `ask` is done.
void TravikAskAgainForMemory(sys::FunctionRef<void()> ask);

}  // namespace nyxel
