// The setup of the pools that hold the GPU-visible records of commands, for each kind of encoder.
#pragma once

#include "device/zqvs_data_buffer_params.h"

namespace ZQV {

struct DataBufferConfig {
    /// If a pool's buffer has less room at the start of a command, the pool gets a new buffer.
    uint64_t minimumBytes = 0;
    /// Stays free at the end of every buffer, since the GPU reads ahead.
    uint64_t tailReserveBytes = 0;
    /// Stays free at the end of every buffer, for the link to the next one.
    uint64_t linkReserveBytes = 0;
    /// 0 if the encoder does not use the pool.
    uint32_t resourceUsageFlags = 0;

    constexpr uint64_t reservedBytes() const { return tailReserveBytes + linkReserveBytes; }
};

/// Indexed by logical pool. Alternate pools are set up like the pools that they replace.
using DataBufferConfigs = std::array<DataBufferConfig, kLogicalPoolCount>;

// Each of these tables is built once, from the `core` of the first call.
const DataBufferConfigs& computeDataBufferConfigs(const ZQVGPUCoreConfig& core);
/// For the newer interface's compute encoder, which also blits.
const DataBufferConfigs& unifiedComputeDataBufferConfigs(const ZQVGPUCoreConfig& core);
const DataBufferConfigs& renderDataBufferConfigs(const ZQVGPUCoreConfig& core);
const DataBufferConfigs& blitDataBufferConfigs(const ZQVGPUCoreConfig& core);

}  // namespace ZQV
