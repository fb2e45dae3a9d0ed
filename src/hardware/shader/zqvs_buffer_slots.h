// The buffer slots (bind points) where compiled programs expect the driver's data, as agreed with the compiler.
// "Block" slots hold the address of the texture or sampler descriptors in the program's argument block.
#pragma once

#include "support/zqvs_base.h"

namespace ZQV {

/// Applications bind buffers to the slots below this one.
constexpr uint32_t kFirstDriverBindPoint = 35;
/// The application's buffers in slots below this one are in the user argument table. From this slot on, its buffers are
/// in the driver's table.
constexpr uint32_t kUserTableBuffers = 31;
constexpr uint32_t kUserBuffersInDriverTable = kFirstDriverBindPoint - kUserTableBuffers;

enum ComputeSlot : uint32_t {
    kComputeSlotGrid = 35,  ///< The grid's size in threadgroups or in threads, as given by the dispatch.
    kComputeSlotThreadgroupSize = 36,
    kComputeSlotFastDivide = 37,
    kComputeSlotOptimizerEntries = 38,
    kComputeSlotOptimizerCount = 39,
    kComputeSlotStageInRegion = 40,
    kComputeSlotTextureReadDescriptors = 42,
    kComputeSlotTextureWriteDescriptors = 43,
    kComputeSlotBlockTextures = 44,
    kComputeSlotBlockWritableTextures = 45,
    kComputeSlotTextureExtraWords = 46,
    kComputeSlotSamplerHeap = 47,
    kComputeSlotBlockSamplers = 48,
    kComputeSlotDeviceTables = 49,
    kComputeSlotIntersectionFunctionTables = 50,
    kComputeSlotVisibleFunctionTables = 51,
    kComputeSlotExecutionRecord = 52,
    kComputeSlotIndirectCommands = 53,
    kComputeSlotDispatchOrigin = 55,
    kComputeSlotGlobalOffsetTable = 56,
    kComputeSlotProgressMarker = 57,
    kComputeSlotConstructorTable = 58,
    kComputeSlotAccelerationStructures = 59,  ///< Assumed.
    kComputeSlotScsParameters = 61,
    kComputeSlotScsConfigTable = 62,
    kComputeSlotGlobalBindings = 63,
    kComputeSlotTensors = 64,                   ///< Assumed.
    kComputeSlotIntersectionPipelineSets = 65,  ///< Assumed.
    kComputeSlotEmulationTable = 66,
    kComputeSlotDispatchInformation = 67,
    kComputeSlotIndirectCommand = 68,  ///< Despite its name, for profiling tools. The driver binds nothing here.
    kComputeSlotCount,
};

/// The driver's slots in render stages. The meaning of slots up to 46 depends on the stage.
enum RenderSlot : uint32_t {
    kRenderSlotTessellationFactors = 35,
    kRenderSlotPatchIndices = 39,
    kRenderSlotControlPointIndices = 41,
    kRenderSlotBaseVertex = 44,
    kRenderSlotBaseInstance = 45,
    kRenderSlotBaseInstanceValue = 46,  ///< Holds the base instance itself instead of an address.
    kRenderSlotMeshGrid = 35,
    kRenderSlotMeshGridScale = 36,
    kRenderSlotDepthRanges = 35,

    kRenderSlotTextureReadDescriptors = 47,
    kRenderSlotTextureWriteDescriptors = 48,
    kRenderSlotBlockTextures = 49,
    kRenderSlotBlockWritableTextures = 50,
    kRenderSlotTextureExtraWords = 51,
    kRenderSlotSamplerHeap = 52,
    kRenderSlotBlockSamplers = 53,
    kRenderSlotAccelerationStructures = 54,
    kRenderSlotVisibleFunctionTables = 55,
    kRenderSlotIndirectionTable = 56,
    kRenderSlotIntersectionFunctionTables = 57,
    kRenderSlotViewMappings = 58,
    kRenderSlotGlobalOffsetTable = 59,
    kRenderSlotConstructorTable = 60,
    kRenderSlotGlobalBindings = 61,
    kRenderSlotToolsRecord = 62,
    kRenderSlotPipelineMetadata = 63,
    kRenderSlotScsParameters = 64,
    kRenderSlotScsConfigTable = 65,
    kRenderSlotTensors = 66,
    kRenderSlotToolsDispatch = 67,
    kRenderSlotIntersectionPipelineSets = 68,
    kRenderSlotEmulationTable = 69,
    kRenderSlotCount,
};

/// The slot of the argument buffer that holds the application's buffers for an intersection function.
constexpr uint32_t kIntersectionBuffers = 44;

}  // namespace ZQV
