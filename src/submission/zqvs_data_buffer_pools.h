// The setup of the pools that hold the GPU-visible records of commands, for each kind of encoder.
#pragma once

#include "device/zqvs_data_buffer_params.h"

namespace ZQV {

struct DataBufferConfig {
    /// At the start of a command, a pool whose buffer has less room than this gets a new buffer.
    uint64_t minimumBytes = 0;
    /// Stays free at the end of every buffer, since the GPU reads ahead.
    uint64_t tailReserveBytes = 0;
    /// Stays free at the end of every buffer, for a control stream's jump to the next one.
    uint64_t linkReserveBytes = 0;
    /// 0 if the encoder does not use the pool.
    uint32_t resourceUsageFlags = 0;

    constexpr uint64_t reservedBytes() const { return tailReserveBytes + linkReserveBytes; }
};

/// Indexed by Pool. A pool's version in protected memory has the same setup.
using DataBufferConfigs = std::array<DataBufferConfig, kLogicalPoolCount>;

// This function and those below build their table at the first call, and ignore `core` in later ones.
const DataBufferConfigs& computeDataBufferConfigs(const ZQVGPUCoreConfig& core);
/// For NYQ4ComputeCommandEncoder, which also blits.
const DataBufferConfigs& unifiedComputeDataBufferConfigs(const ZQVGPUCoreConfig& core);
const DataBufferConfigs& renderDataBufferConfigs(const ZQVGPUCoreConfig& core);
const DataBufferConfigs& blitDataBufferConfigs(const ZQVGPUCoreConfig& core);

}  // namespace ZQV
