// The addresses of the buffers that the driver itself binds to a shader stage. Their slots follow the application's.
#pragma once

#include "hardware/shader/zqvs_buffer_slots.h"

#include <array>

namespace ZQV {

/// `SlotCount` is the number of the stage's buffer slots, including the application's.
template <uint32_t SlotCount>
struct DriverBuffers {
    static constexpr uint32_t kCount = SlotCount - kUserTableBuffers;

    GpuAddress& gpu(uint32_t slot) { return gpuAddresses[slot - kUserTableBuffers]; }
    GpuAddress gpu(uint32_t slot) const { return gpuAddresses[slot - kUserTableBuffers]; }

    std::array<GpuAddress, kCount> gpuAddresses{};
    std::array<uint64_t, kCount> reserved{};
};

}  // namespace ZQV
