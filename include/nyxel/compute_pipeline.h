// A compiled and linked kernel, ready to be dispatched. It is immutable and thread-safe.
#pragma once

#include <nyxel/function_handle.h>
#include <nyxel/pipeline_binaries.h>
#include <nyxel/pipeline_descriptor.h>
#include <nyxel/pipeline_reflection.h>
#include <nyxel/resource.h>
#include <nyxel/types.h>

#include <span>

namespace nyxel {

class NYQComputePipelineState : public NYQAllocation {
public:
    NYQAllocationType allocationType() const final { return NYQAllocationType::ComputePipeline; }

    virtual uint32_t threadExecutionWidth() const = 0;
    virtual uint32_t maxTotalThreadsPerThreadgroup() const = 0;
    virtual uint32_t staticThreadgroupMemoryLength() const = 0;
    virtual uint64_t imageblockMemoryLengthForDimensions(NYQSize dimensions) const = 0;
    uint64_t imageBlockMemoryLengthForDimensions(NYQSize size) const {
        return imageblockMemoryLengthForDimensions(size);
    }
    virtual bool supportIndirectCommandBuffers() const = 0;
    /// Identifies the pipeline in argument buffers; 0 unless it supports indirect command buffers.
    virtual uint64_t resourceIndex() const = 0;

    // Handles of the `functions` and `binaryFunctions` in NYQLinkedFunctions. Only `functions`, and the newer
    // interface's `functionDescriptors`, are found by name, and not in a pipeline that was made from another one: take
    // the handle from that one, as it suits both.

    virtual Ref<NYQFunctionHandle> functionHandleWithFunction(const NYQFunction* function) const = 0;
    virtual Ref<NYQFunctionHandle> functionHandleWithBinaryFunction(const NYQ4BinaryFunction* function) const = 0;
    virtual Ref<NYQFunctionHandle> functionHandleWithName(std::string_view name) const = 0;

    virtual Ref<NYQVisibleFunctionTable> newVisibleFunctionTableWithDescriptor(
        const NYQVisibleFunctionTableDescriptor& descriptor) = 0;
    virtual Ref<NYQIntersectionFunctionTable> newIntersectionFunctionTableWithDescriptor(
        const NYQIntersectionFunctionTableDescriptor& descriptor) = 0;

    /// A copy that can also call `functions`. The device chooses their resource indices if `resourceIndices` is empty.
    virtual Ref<NYQComputePipelineState> newComputePipelineStateWithAdditionalBinaryFunctions(
        std::span<const Ref<NYQFunction>> functions, std::span<const uint64_t> resourceIndices,
        Ref<NYQError>* error) = 0;
    Ref<NYQComputePipelineState> newComputePipelineStateWithAdditionalBinaryFunctions(
        std::span<const Ref<NYQFunction>> functions, Ref<NYQError>* error) {
        return newComputePipelineStateWithAdditionalBinaryFunctions(functions, {}, error);
    }
    virtual Ref<NYQComputePipelineState> newComputePipelineStateWithBinaryFunctions(
        std::span<const Ref<NYQ4BinaryFunction>> functions, Ref<NYQError>* error) = 0;

    // Not for applications, but for tools and the Nyxel framework.

    virtual uint64_t uniqueIdentifier() const = 0;
    virtual uint32_t getComputeKernelTelemetryID() const = 0;
    virtual NYQPipelineBinaries pipelineBinaries() const = 0;
    virtual Ref<NYQComputePipelineReflection> reflection() const = 0;
    virtual void setReflection(Ref<NYQComputePipelineReflection> reflection) = 0;
    /// Null unless reflection was asked for when the pipeline was made.
    virtual NYQData reflectionData() const = 0;
    virtual Ref<NYQFunctionReflection> functionReflectionWithFunctionDescriptor(
        const NYQFunctionDescriptor& descriptor) const = 0;
    virtual Ref<NYQDebugInstrumentationData> debugInstrumentationData() const = 0;
};

}  // namespace nyxel
