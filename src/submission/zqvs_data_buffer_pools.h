// The pools in which encoders place the GPU-visible records of their commands, and how each kind of encoder sets
// them up.
#pragma once

#include "device/zqvs_data_buffer_params.h"

namespace ZQV {

struct DataBufferConfig {
    /// What must be free in the pool's buffer at the start of a command, or a fresh one is taken.
    uint64_t minimumBytes = 0;
    /// Both are kept free at the end of every buffer: for the GPU's prefetch, and for the link to the next buffer.
    uint64_t tailReserveBytes = 0;
    uint64_t linkReserveBytes = 0;
    /// 0 for a pool that the encoder does not have.
    uint32_t resourceUsageFlags = 0;

    constexpr uint64_t reservedBytes() const { return tailReserveBytes + linkReserveBytes; }
};

/// By logical pool: an alternate pool is set up like the one that it stands for.
using DataBufferConfigs = std::array<DataBufferConfig, kLogicalPoolCount>;

// Each table is built once, from the first configuration that it is asked for.
const DataBufferConfigs& computeDataBufferConfigs(const ZQVGPUCoreConfig& core);
/// For the newer interface's compute encoder, which also blits.
const DataBufferConfigs& unifiedComputeDataBufferConfigs(const ZQVGPUCoreConfig& core);
const DataBufferConfigs& renderDataBufferConfigs(const ZQVGPUCoreConfig& core);
const DataBufferConfigs& blitDataBufferConfigs(const ZQVGPUCoreConfig& core);

}  // namespace ZQV
