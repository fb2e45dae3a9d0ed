// The table in which a compute pass keeps the driver's own arguments. The CPU copies from it what a program needs.
// Programs name the words by number, so members must keep their offsets.
#pragma once

#include "bindings/zqvs_driver_buffers.h"
#include "bindings/zqvs_driver_table_sizes.h"
#include "hardware/commands/zqvs_dispatch_sizes.h"
#include "hardware/shader/zqvs_shader_limits.h"

namespace ZQV {

struct ComputeDriverArgumentTable {
    // The `reservedN` members are unused. Programs may load a `constantN`, but the driver always leaves it at 0.
    uint32_t reserved0[3];
    uint32_t constant94;
    DispatchSizes dispatch;
    uint32_t constant44[2];
    GpuAddress driverConstants;  ///< Written by ArgumentLayout::assemble().
    CDM::Extent stageInOrigin;
    CDM::Extent stageInSize;
    uint32_t constant118[2];
    uint32_t constant119[2];
    uint8_t reserved120[1152];
    DriverBuffers<kComputeSlotCount> buffers;
    uint32_t constant42;
    uint32_t imageblockBytes;
    uint32_t threadgroupMemoryBytes;
    uint32_t constant84;
    std::array<uint32_t, kMaxThreadgroupBuffers> threadgroupOffsets;
    std::array<uint32_t, kMaxThreadgroupBuffers> threadgroupLengths;
};
static_assert(offsetof(ComputeDriverArgumentTable, dispatch) == 16);
static_assert(offsetof(ComputeDriverArgumentTable, buffers) == 1024 + 8 * kUserTableBuffers);
static_assert(offsetof(ComputeDriverArgumentTable, imageblockBytes) == 1884);
static_assert(sizeof(ComputeDriverArgumentTable) == kComputeDriverTableBytes);

}  // namespace ZQV
