// Large pieces of zeroed host memory. A thread keeps some that it has given back, since mapping memory anew costs far
// more than clearing the few pages of a texture that anybody has touched, and holds up all other threads.
#pragma once

#include <cstdint>

namespace nyxel {

/// Page-aligned and zeroed; null when the host has no such memory. Pages that nobody touches cost none.
void* TravikMapMemory(uint64_t size);
void TravikUnmapMemory(void* memory, uint64_t size);

/// Returns to the host what the threads have kept, or only what they have not used since the last call.
void TravikTrimMappedMemory(bool all);

}  // namespace nyxel
