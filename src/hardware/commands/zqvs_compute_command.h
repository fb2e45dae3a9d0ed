// The record of a compute command, which follows ZQVStreamHardwareCommandRec. It is zeroed when the pass begins.
#pragma once

#include "hardware/commands/zqvs_kernel_command.h"
#include "hardware/shader/zqvs_ray_payload.h"
#include "hardware/shader/zqvs_spill_info.h"

namespace ZQV {

struct ZQVComputeCommandRec {
    static constexpr uint32_t kFixed164 = 28;

    GpuAddress controlStream;
    uint8_t reserved8[80];
    GpuAddress contextSwitchArea;
    GpuAddress controlStreamEnd;  ///< The address of the stream's CDM::kTerminateWord.
    uint64_t reserved104;
    GpuAddress contextSwitchSlots[4];
    uint32_t fixed144;
    uint32_t reserved148;
    GpuAddress samplerHeap;
    uint32_t samplerCount;  ///< The highest index in use in `samplerHeap` plus one, or 0 if the heap is empty.
    uint32_t fixed164;
    uint64_t reserved168;
    uint32_t indirectExecutionCount;
    uint32_t reserved180;
    GpuAddress indirectExecutionAddress;
    CommandTraceRec trace;
    uint8_t reserved208[128];
    ZQVUMADescRec spill;
    uint8_t reserved408[92];
    uint8_t usesSubstreams;
    uint8_t reserved501[3];
    ZQVRayTracingStackRec rayTracing;
    uint8_t reserved576[10];
    uint8_t needsFlush;  ///< Set if a dispatch may have written compressed textures, which need a flush.
    uint8_t hasFlaggedTextureBlit;
    uint8_t isBlitPass;
    uint8_t reserved589;
    uint8_t hasSparseWork;
    uint8_t isBuilderPass;  ///< Set if an acceleration-structure encoder has opened the pass.
    uint8_t reserved592;
    uint8_t hasTimestamps;
    uint8_t resolvesCounters;
    uint8_t reserved595;
    CounterSampleRec counters;
    uint8_t reserved608[8];
};
static_assert(offsetof(ZQVComputeCommandRec, contextSwitchArea) == 88);
static_assert(offsetof(ZQVComputeCommandRec, controlStreamEnd) == 96);
static_assert(offsetof(ZQVComputeCommandRec, fixed144) == 144);
static_assert(offsetof(ZQVComputeCommandRec, fixed164) == 164);
static_assert(offsetof(ZQVComputeCommandRec, indirectExecutionCount) == 176);
static_assert(offsetof(ZQVComputeCommandRec, trace) == 192);
static_assert(offsetof(ZQVComputeCommandRec, spill) == 336);
static_assert(offsetof(ZQVComputeCommandRec, usesSubstreams) == 500);
static_assert(offsetof(ZQVComputeCommandRec, rayTracing) == 504);
static_assert(offsetof(ZQVComputeCommandRec, needsFlush) == 586);
static_assert(offsetof(ZQVComputeCommandRec, hasTimestamps) == 593);
static_assert(offsetof(ZQVComputeCommandRec, counters) == 596);
static_assert(sizeof(ZQVComputeCommandRec) == 616);

}  // namespace ZQV
