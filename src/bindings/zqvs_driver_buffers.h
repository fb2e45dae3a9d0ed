// The driver's buffers of a stage, which follow the application's. They are a part of each stage's driver table.
#pragma once

#include "hardware/shader/zqvs_buffer_slots.h"

#include <array>

namespace ZQV {

/// Of a stage whose buffer slots end at `SlotCount`.
template <uint32_t SlotCount>
struct DriverBuffers {
    static constexpr uint32_t kCount = SlotCount - kUserTableBuffers;

    GpuAddress& gpu(uint32_t slot) { return gpuAddresses[slot - kUserTableBuffers]; }
    GpuAddress gpu(uint32_t slot) const { return gpuAddresses[slot - kUserTableBuffers]; }

    std::array<GpuAddress, kCount> gpuAddresses{};
    std::array<uint64_t, kCount> reserved{};
};

}  // namespace ZQV
