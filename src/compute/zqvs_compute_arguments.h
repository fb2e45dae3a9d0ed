// Structs that the driver binds to some of a kernel's buffer slots.
#pragma once

#include "bindings/zqvs_compute_driver_table.h"

namespace ZQV {

/// Converts a profiling tool's index to a buffer slot. Tools count back from the last slot: 0, -1, -2 and so on.
constexpr uint32_t toolsDispatchSlot(int32_t index) {
    return static_cast<uint32_t>(index) + kComputeSlotCount - 1;
}

/// Tells a kernel which part of the grid its launch covers. All zero if that is the whole grid.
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

/// The input of the threadgroup optimiser, a kernel of the driver's that calculates the launch of an indirect dispatch.
struct indirectTGOptParams {
    /// The most dispatches that one run of the optimiser serves.
    static constexpr uint16_t kMaxEntries = 96;
    static constexpr uint16_t kSimdGroupsPerCore = 96;
    static constexpr size_t kOutputBytes = 32;

    GpuAddress arguments;
    GpuAddress output;
    uint8_t reserved16[12];
    std::array<uint16_t, 3> threadsPerThreadgroup;  ///< 0 if the indirect arguments contain the size.
    uint16_t maxThreadsPerThreadgroup;
    uint16_t threadsPerCore;
    uint16_t simdGroupsPerCore;
    uint16_t simdGroups;
    uint16_t reserved42;
    uint8_t isThreadsDispatch;
};
static_assert(offsetof(indirectTGOptParams, isThreadsDispatch) == 44 && sizeof(indirectTGOptParams) == 48);

/// Describes one execution of indirect commands to the driver's kernels that prepare these commands.
struct ComputeExecutionRecord {
    static constexpr size_t kAlignment = 32;

    uint32_t firstCommand;
    uint32_t lastCommand;
    GpuAddress range;
    /// A call in the control stream. A driver kernel writes its target: the first command to execute.
    GpuAddress callStub;
    uint8_t inheritsPipeline;
    uint8_t reserved25[7];
    GpuAddress pipelineState;
    /// The launch sizes of the driver kernel that prepares indirect commands. An earlier driver kernel writes them.
    GpuAddress rangeKernelSizes;
    uint16_t maxRangeKernelThreads;
    uint16_t reserved50;
    uint32_t reserved52;
};
static_assert(offsetof(ComputeExecutionRecord, maxRangeKernelThreads) == 48 && sizeof(ComputeExecutionRecord) == 56);

}  // namespace ZQV
