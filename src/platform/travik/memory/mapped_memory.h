// Zeroed host memory for resources, in whole pages. A thread keeps some that it has given back, since new pages cost
// far more than clearing the few of a texture that anybody has touched, and hold up all other threads.
#pragma once

#include <cstddef>
#include <cstdint>

namespace nyxel {

struct TravikMapping {
    void* memory = nullptr;  ///< Aligned as the GPU's pages. Those of large memory that nobody touches cost nothing.
    uint64_t size = 0;       ///< What was asked for.
    size_t place = 0;        ///< Of the thread that took it, to which it returns.
};

/// Null when the host has no such memory.
TravikMapping TravikMapMemory(uint64_t size);
void TravikUnmapMemory(const TravikMapping& mapping);

/// Returns to the host what the threads have kept, or only what they have not used since the last call.
void TravikTrimMappedMemory(bool all);

}  // namespace nyxel
