// Zeroed host memory for resources, in whole pages. Threads keep some memory that they have returned, since mapping new
// pages is much slower than clearing the written ones, and blocks other threads.
#pragma once

#include <cstddef>
#include <cstdint>

namespace nyxel {

struct TravikMapping {
    void* memory = nullptr;  ///< Aligned to the GPU's pages. Untouched pages of large memory cost nothing.
    uint64_t size = 0;       ///< The requested size.
    size_t place = 0;        ///< The place of the thread that took the memory, to which it returns.
};

/// Null if the host has no memory.
TravikMapping TravikMapMemory(uint64_t size);
void TravikUnmapMemory(const TravikMapping& mapping);

/// Returns the memory that threads have kept to the host, or only what was not used since the last call.
void TravikTrimMappedMemory(bool all);

}  // namespace nyxel
