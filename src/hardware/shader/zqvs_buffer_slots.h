// The buffer slots, or bind points, at which a compiled program finds what the driver supplies. The compiler and the
// driver agree on them. A "block" slot holds the address of a part of the program's own argument block.
#pragma once

#include "support/zqvs_base.h"

namespace ZQV {

/// The driver's tables hold the slots from here on.
constexpr uint32_t kUserBufferSlots = 31;
/// The application can reach no slot from here on, and an indirect command has none of its own.
constexpr uint32_t kFirstDriverBindPoint = 35;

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
    kSlotBlockTextures = 44,
    kSlotBlockWritableTextures = 45,
    kSlotTextureExtraWords = 46,
    kSlotSamplerHeap = 47,
    kSlotBlockSamplers = 48,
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

/// The driver's buffer indices. Those up to 46 mean something else in each stage.
enum RenderBufferIndex : uint32_t {
    kBufferTessellationFactors = 35,
    kBufferPatchIndices = 39,
    kBufferControlPointIndices = 41,
    kBufferBaseVertex = 44,
    kBufferBaseInstance = 45,
    kBufferBaseInstanceValue = 46,  ///< Holds the number itself.
    kBufferMeshGrid = 35,
    kBufferMeshGridScale = 36,
    kBufferDepthRanges = 35,

    kBufferTextureReadDescriptors = 47,
    kBufferTextureWriteDescriptors = 48,
    kBufferBlockTextures = 49,
    kBufferBlockWritableTextures = 50,
    kBufferTextureExtraWords = 51,
    kBufferSamplerHeap = 52,
    kBufferBlockSamplers = 53,
    kBufferAccelerationStructures = 54,
    kBufferVisibleFunctionTables = 55,
    kBufferIndirectionTable = 56,
    kBufferIntersectionFunctionTables = 57,
    kBufferViewMappings = 58,
    kBufferGlobalOffsetTable = 59,
    kBufferConstructorTable = 60,
    kBufferGlobalBindings = 61,
    kBufferToolsRecord = 62,
    kBufferPipelineMetadata = 63,
    kBufferScsParameters = 64,
    kBufferScsConfigTable = 65,
    kBufferTensors = 66,
    kBufferToolsDispatch = 67,  ///< The first of three.
    kBufferIntersectionPipelineSets = 68,
    kBufferEmulationTable = 69,
    kRenderBufferIndexCount,
};

/// The argument buffer in which an intersection function finds the application's buffers.
constexpr uint32_t kIntersectionBuffers = 44;

}  // namespace ZQV
