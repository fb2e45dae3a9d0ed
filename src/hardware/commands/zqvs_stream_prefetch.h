// How much memory must follow the end of a control stream, since the GPU prefetches beyond it.
#pragma once

#include "hardware/commands/zqvs_kernel_methods.h"

namespace ZQV {

inline constexpr uint64_t kComputePrefetchBytes = 512;

constexpr uint64_t drawPrefetchBytes(const ZQVGPUCoreConfig& core) {
    return uint32_t{core.corePairCount * 256 + 128};
}

}  // namespace ZQV
