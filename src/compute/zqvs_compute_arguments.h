// What the driver hands a kernel besides the application's bindings: its own buffer slots, the table from which
// they and the dispatch's sizes are gathered, and the small records that some of the slots point to.
#pragma once

#include "hardware/commands/zqvs_cdm_words.h"
#include "hardware/zqvs_fast_division.h"
#include "programs/state_load/zqvs_program_row.h"

namespace ZQV {

/// The slots below kSlotFirstDriver are the application's. It can reach the next four too.
enum ComputeSlot : uint32_t {
    kSlotFirstDriver = kUserBufferSlots,
    kSlotGrid = 35,  ///< Threadgroups or threads per grid, whichever the dispatch gave.
    kSlotThreadgroupSize = 36,
    kSlotFastDivide = 37,
    kSlotOptimizerEntries = 38,
    kSlotOptimizerCount = 39,
    kSlotStageInRegion = 40,
    kSlotTextureReadDescriptors = 42,
    kSlotTextureWriteDescriptors = 43,
    kSlotTextureExtraWords = 46,
    kSlotSamplerHeap = 47,
    kSlotDeviceTables = 49,
    kSlotIntersectionFunctionTables = 50,
    kSlotVisibleFunctionTables = 51,
    kSlotExecutionRecord = 52,
    kSlotIndirectCommands = 53,
    kSlotDispatchOrigin = 55,
    kSlotGlobalOffsetTable = 56,
    kSlotProgressMarker = 57,
    kSlotConstructorTable = 58,
    kSlotAccelerationStructures = 59,
    kSlotScsParameters = 61,
    kSlotScsConfigTable = 62,
    kSlotGlobalBindings = 63,
    kSlotTensors = 64,
    kSlotIntersectionPipelineSets = 65,
    kSlotEmulationTable = 66,
    kSlotDispatchInformation = 67,
    kSlotIndirectCommand = 68,  ///< Only an indirect command fills it.
    kComputeSlotCount,
};

/// Tools count the slots from the last one, which is their 0.
constexpr uint32_t toolsDispatchSlot(int32_t index) {
    return static_cast<uint32_t>(index) + kComputeSlotCount - 1;
}

struct ComputeDriverArgumentTable {
    static constexpr uint32_t kDriverSlots = kComputeSlotCount - kSlotFirstDriver;
    /// Marks an offset as given.
    static constexpr uint32_t kValidOffset = 0x80000000;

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
    uint8_t reserved64[1208];    ///< Argument assembly keeps an address here.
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

/// Tells a kernel which rows of a grid its launch covers, where grids are cut into slices. Zero for a whole grid.
struct DispatchOriginRecord {
    CDM::Extent firstThreadgroup;
    CDM::Extent threadgroupsPerGrid;
    CDM::Extent firstThread;
    CDM::Extent threadsPerGrid;
    uint32_t isSlice;
};
static_assert(sizeof(DispatchOriginRecord) == 52);

struct DispatchInformationRecord {
    GpuAddress indirectCommand;
    GpuAddress grid;
    GpuAddress threadgroupSize;
    GpuAddress stageInRegion;
};

struct StageInRegionRecord {
    CDM::Extent origin;
    CDM::Extent size;
    uint32_t padding[2];
};

/// Asks the threadgroup optimiser, a kernel of the driver's, for the launch of one indirect dispatch.
struct indirectTGOptParams {
    /// How many one run of the optimiser serves.
    static constexpr uint16_t kMaxEntries = 96;
    static constexpr uint16_t kSimdGroupsPerCore = 96;
    static constexpr size_t kOutputBytes = 32;

    GpuAddress arguments;
    GpuAddress output;
    uint8_t reserved16[12];
    std::array<uint16_t, 3> threadsPerThreadgroup;  ///< 0 for a dispatch in threads.
    uint16_t maxThreadsPerThreadgroup;
    uint16_t threadsPerCore;
    uint16_t simdGroupsPerCore;
    uint16_t simdGroups;
    uint16_t reserved42;
    uint8_t isThreadsDispatch;
};
static_assert(offsetof(indirectTGOptParams, isThreadsDispatch) == 44 && sizeof(indirectTGOptParams) == 48);

}  // namespace ZQV
