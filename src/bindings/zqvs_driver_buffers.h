// The driver's buffers of a stage, which follow the application's. They are a part of each stage's driver table.
#pragma once

#include "hardware/shader/zqvs_buffer_slots.h"

#include <array>

namespace ZQV {

/// Of a stage whose buffer indices end at `IndexCount`.
template <uint32_t IndexCount>
struct DriverBuffers {
    static constexpr uint32_t kCount = IndexCount - kUserBufferSlots;

    GpuAddress& gpu(uint32_t index) { return gpuAddresses[index - kUserBufferSlots]; }
    GpuAddress gpu(uint32_t index) const { return gpuAddresses[index - kUserBufferSlots]; }

    std::array<GpuAddress, kCount> gpuAddresses{};
    std::array<const void*, kCount> cpuAddresses{};
};

}  // namespace ZQV
