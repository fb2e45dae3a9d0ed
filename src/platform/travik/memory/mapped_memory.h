// Zeroed host memory for resources. Threads keep freed memory for reuse, as mapping pages is slow and blocks others.
#pragma once

#include <cstddef>
#include <cstdint>

namespace nyxel {

struct TravikMapping {
    void* memory = nullptr;  ///< Aligned to the GPU's pages.
    uint64_t size = 0;       ///< The requested size.
    size_t place = 0;        ///< Which thread keeps the memory for reuse once it is freed.
};

/// The result's `memory` is null if the host has none.
TravikMapping TravikMapMemory(uint64_t size);
void TravikUnmapMemory(const TravikMapping& mapping);

/// Threads keep freed memory for reuse. This function returns it to the host: all, or only what was not reused since
/// the last call.
void TravikTrimMappedMemory(bool all);

}  // namespace nyxel
