// The table in which a compute pass keeps the driver's own arguments: its buffer slots and the dispatch's sizes. Only
// the CPU reads it, but a program's gather entries name its words by number, so the offsets are fixed.
#pragma once

#include "hardware/commands/zqvs_cdm_words.h"
#include "hardware/zqvs_fast_division.h"
#include "programs/state_load/zqvs_program_row.h"

namespace ZQV {

struct ComputeDriverArgumentTable {
    static constexpr uint32_t kDriverSlots = kComputeSlotCount - kSlotFirstDriver;

    /// No extent is 0.
    void setThreadgroup(CDM::Extent size) {
        threadsPerThreadgroup = size;
        threadsPerLayer = static_cast<uint16_t>(size[0] * size[1]);
        totalThreads = static_cast<uint16_t>(threadsPerLayer * size[2]);
        divideByLayer = FastDivisor::of(threadsPerLayer);
        divideByRow = FastDivisor::of(static_cast<uint16_t>(size[0]));
    }

    GpuAddress& buffer(uint32_t slot) { return buffers[slot - kSlotFirstDriver]; }

    uint32_t reserved0[4];
    CDM::Extent threadgroupsPerGrid;  ///< 0 unless the dispatch gave them.
    CDM::Extent threadsPerThreadgroup;
    uint16_t totalThreads;
    uint16_t threadsPerLayer;
    FastDivisor divideByLayer;
    FastDivisor divideByRow;
    CDM::Extent threadsPerGrid;  ///< 0 when only the GPU knows them.
    uint32_t reserved64[2];
    GpuAddress driverConstants;  ///< Set by assembly.
    uint8_t reserved80[1192];
    std::array<GpuAddress, kDriverSlots> buffers;
    std::array<const void*, kDriverSlots> cpuAddresses;
    uint32_t reserved1880;
    uint32_t imageblockBytes;
    uint32_t threadgroupMemoryBytes;
    uint32_t reserved1892;
    std::array<uint32_t, kMaxThreadgroupBuffers> threadgroupOffsets;
    std::array<uint32_t, kMaxThreadgroupBuffers> threadgroupLengths;
};
static_assert(offsetof(ComputeDriverArgumentTable, totalThreads) == 40);
static_assert(offsetof(ComputeDriverArgumentTable, buffers) == 1024 + 8 * kSlotFirstDriver);
static_assert(offsetof(ComputeDriverArgumentTable, imageblockBytes) == 1884);
static_assert(sizeof(ComputeDriverArgumentTable) == kComputeDriverTableBytes);

}  // namespace ZQV
