// The interface's classes by name, for headers that only pass them around.
#pragma once

#include <cstdint>

namespace nyxel {

// Declares the interface's types without defining them, so that a header can use them in pointers,
// references and function signatures without including the headers that define them. For example,
// device_object.h can store and return a NYQDevice pointer this way. Code that creates an object,
// calls a member, or needs a type's size or base class must include the defining header.
struct NYQ4CommandAllocatorDescriptor;
struct NYQ4CommandQueueDescriptor;
struct NYQ4CounterHeapDescriptor;
struct NYQCommandQueueDescriptor;
struct NYQCounterSampleBufferDescriptor;
struct NYQCounterSet;

// Keep the keyword the same as in the definition. The language accepts a mix of class and struct,
// but some ABIs encode the keyword in symbol names, so a mismatch can fail at link time.
class NYQ4ArgumentTable;
class NYQ4Archive;
class NYQ4BinaryFunction;
class NYQ4CommandAllocator;
class NYQ4CommandBuffer;
class NYQ4CommandEncoder;
class NYQ4CommandQueue;
class NYQ4Compiler;
class NYQ4CounterHeap;
class NYQAccelerationStructure;
class NYQAccelerationStructureCommandEncoder;
// Declared with class, unlike the other descriptors here.
class NYQAccelerationStructureDescriptor;
class NYQAllocation;
class NYQArgumentEncoder;
class NYQBinaryArchive;
class NYQBuffer;
class NYQCommandBuffer;
class NYQCommandEncoder;
class NYQCommandQueue;
class NYQCompiler;
class NYQComputePipelineReflection;
class NYQComputePipelineState;
class NYQCounterSampleBuffer;
class NYQDeadlineProfile;
class NYQDebugCommandEncoder;
class NYQDepthStencilState;
class NYQDevice;
class NYQDynamicLibrary;
class NYQError;
class NYQEvent;
class NYQFence;
class NYQFunction;
class NYQFunctionHandle;
class NYQHeap;
class NYQIOCommandQueue;
class NYQIndirectArgumentBufferLayout;
class NYQIndirectCommandBuffer;
class NYQIndirectComputeCommand;
class NYQIndirectRenderCommand;
class NYQIndirectRenderCommandEncoder;
// The base class is not visible from here, so converting a pointer to NYQFunctionTable or
// NYQResource needs function_table.h.
class NYQIntersectionFunctionTable;
class NYQLibrary;
class NYQRasterizationRateMap;
class NYQRenderPipelineReflection;
class NYQRenderPipelineState;
class NYQResidencySet;
class NYQResource;
class NYQResourceGroup;
class NYQSamplerState;
class NYQSharedEvent;
class NYQTensor;
class NYQTensorExtents;
class NYQTexture;
class NYQTextureLayout;
class NYQTextureViewPool;
class NYQVisibleFunctionTable;
class PaneoSurface;
struct NYQHeapDescriptor;
struct NYQResourceViewPoolDescriptor;
struct NYQSamplerDescriptor;
struct NYQTextureDescriptor;
struct NYQTextureViewDescriptor;

struct NYQAccelerationStructureAllocationDescriptor;
struct NYQAccelerationStructurePassDescriptor;
struct NYQAccelerationStructureSizes;
struct NYQ4ArgumentTableDescriptor;
struct NYQIndirectCommandBufferDescriptor;
struct NYQIntersectionFunctionTableDescriptor;
struct NYQStructType;
struct NYQVisibleFunctionTableDescriptor;

struct NYQBufferDescriptor;
struct NYQDepthStencilDescriptor;
struct NYQIOCommandQueueDescriptor;
struct NYQRasterizationRateMapDescriptor;
struct NYQResidencySetDescriptor;
struct NYQTensorDescriptor;

struct NYQ4CompilerDescriptor;
struct NYQBinaryArchiveDescriptor;
struct NYQComputePipelineDescriptor;
struct NYQDynamicLibraryDescriptor;
struct NYQFunctionDescriptor;
struct NYQMeshRenderPipelineDescriptor;
struct NYQRenderPipelineDescriptor;
struct NYQStitchedLibraryDescriptor;
struct NYQTileRenderPipelineDescriptor;

using NYQPipelineOptions = uint64_t;
// The fixed underlying type makes the enum complete, so it can be passed and stored by value,
// though its enumerators stay unknown. The definition must repeat the same underlying type.
enum class NYQ4CounterHeapType : uint64_t;

}  // namespace nyxel
