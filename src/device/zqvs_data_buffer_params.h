// The resource pools behind the encoders' data-buffer pools: how large their buffers start, and how the kernel is
// asked for them.
#pragma once

#include "hardware/commands/zqvs_kernel_methods.h"
#include "platform/travik/memory/resource_pool.h"
#include "support/zqvs_base.h"

namespace ZQV {

/// In bytes, by pool.
using DataBufferSizes = std::array<uint64_t, kTravikResourcePoolCount>;

DataBufferSizes dataBufferSizesFor(uint32_t clusterCount);

/// The process's sizes, which the first device's configuration decides.
const DataBufferSizes& setupDataBufferParams(const ZQVGPUCoreConfig& config);

/// A new set of pools, for a device or for a command allocator.
TravikResourcePools newHWResourcePools(TravikDevice& device, const DataBufferSizes& sizes);

}  // namespace ZQV
