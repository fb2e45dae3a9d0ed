// The object behind an application's compute pipeline.
#pragma once

#include "device/profiling/zqva_pipeline_state_list.h"
#include "platform/nyxel/library.h"
#include "programs/pipelines/zqva_binary_function.h"
#include "programs/pipelines/zqvs_compute_pipeline.h"

#include <nyxel/compute_pipeline.h>

namespace ZQV {

// Adapts the framework's pipeline interface to ComputePipeline: most methods only convert
// arguments and forward to _impl. It also lets tools enumerate its memory and have its label
// announced. Functions can be added only by deriving another pipeline, so methods here do not
// relink an existing one.
class ZQVQ7TFamilyComputePipeline final : public NYQComputePipelineState,
                                          public InternalResourceOwner,
                                          public LabelAnnouncer {
public:
    // The cast is not checked, so the pipeline must be an object of this class.
    static const ComputePipeline& implOf(const NYQComputePipelineState& pipeline) {
        return static_cast<const ZQVQ7TFamilyComputePipeline&>(pipeline)._impl;
    }

    ZQVQ7TFamilyComputePipeline(Device& device, const NYQComputePipelineDescriptor& descriptor,
                                std::shared_ptr<const ComputeProgramVariant> variant);

    uint64_t allocatedSize() const override;
    uint32_t threadExecutionWidth() const override { return kSimdWidth; }
    uint32_t maxTotalThreadsPerThreadgroup() const override { return _impl.max_wg_size; }
    uint32_t staticThreadgroupMemoryLength() const override { return _impl.variant().static_threadgroup_memory_length; }
    uint64_t imageblockMemoryLengthForDimensions(NYQSize dimensions) const override;
    bool supportIndirectCommandBuffers() const override { return _impl.supports_indirect_command_buffers; }
    uint64_t resourceIndex() const override { return _impl.resourceIndex(); }

    Ref<NYQFunctionHandle> functionHandleWithFunction(const NYQFunction* function) const override {
        return _impl.handleOf(function);
    }
    // A null binary, or one that wraps only a library or a program, becomes a null function before
    // the lookup.
    Ref<NYQFunctionHandle> functionHandleWithBinaryFunction(const NYQ4BinaryFunction* function) const override {
        return _impl.handleOf(ZQVQ7TFamilyBinaryFunction::functionOf(function));
    }
    Ref<NYQFunctionHandle> functionHandleWithName(std::string_view name) const override { return _impl.handleOf(name); }
    // The table is made by the shared function_tables object and receives this pipeline as its
    // owner argument, with Compute as the stage.
    Ref<NYQVisibleFunctionTable> newVisibleFunctionTableWithDescriptor(
        const NYQVisibleFunctionTableDescriptor& descriptor) override {
        return _impl.function_tables->newVisibleTable(*this, descriptor, FunctionTableStage::Compute);
    }
    // Unlike visible tables, these also need the pipeline's intersection sets.
    Ref<NYQIntersectionFunctionTable> newIntersectionFunctionTableWithDescriptor(
        const NYQIntersectionFunctionTableDescriptor& descriptor) override {
        return _impl.function_tables->newIntersectionTable(*this, descriptor, _impl.intersection_pipeline_sets,
                                                           FunctionTableStage::Compute);
    }
    Ref<NYQComputePipelineState> newComputePipelineStateWithAdditionalBinaryFunctions(
        std::span<const Ref<NYQFunction>> functions, std::span<const uint64_t> resourceIndices,
        Ref<NYQError>* error) override;
    // Unwraps the binaries, which also copies their relocations to the functions, and then takes
    // the same path as plain functions. No resource indices are given.
    Ref<NYQComputePipelineState> newComputePipelineStateWithBinaryFunctions(
        std::span<const Ref<NYQ4BinaryFunction>> functions, Ref<NYQError>* error) override {
        return newComputePipelineStateWithAdditionalBinaryFunctions(getBinaryFunctions(functions), {}, error);
    }

    uint64_t uniqueIdentifier() const override;
    // Keeps only the low 32 bits of the unique id, so 4294967297 is reported as 1. Different
    // pipelines can therefore share a value.
    uint32_t getComputeKernelTelemetryID() const override { return static_cast<uint32_t>(_impl.variant().unique_id); }
    NYQPipelineBinaries pipelineBinaries() const override { return _impl.getPipelineBinariesMap(); }
    // Reads and writes go through the guard, because the reflection can be set after the pipeline
    // is in use.
    Ref<NYQComputePipelineReflection> reflection() const override { return _reflection.get(); }
    void setReflection(Ref<NYQComputePipelineReflection> reflection) override {
        _reflection.set(std::move(reflection));
    }
    NYQData reflectionData() const override { return _reflectionData; }
    Ref<NYQFunctionReflection> functionReflectionWithFunctionDescriptor(
        const NYQFunctionDescriptor& descriptor) const override;
    Ref<NYQDebugInstrumentationData> debugInstrumentationData() const override { return debugData_; }

    // Forwards to the implementation, so memory added to ComputePipeline has to be reported there
    // to be seen by tools.
    void enumResources(ResourceVisitor visit) const override { _impl.enumResources(visit); }
    void emitLabelSignpost() const override;

    // Called by the factory, before it hands the pipeline out.
    void setReflectionData(NYQData data) { _reflectionData = std::move(data); }
    // This member and the reflection data have no guard, so neither may be set once other threads
    // can reach the pipeline.
    void setDebugInstrumentationData(Ref<NYQDebugInstrumentationData> data) { debugData_ = std::move(data); }

private:
    // Private because the result is unfinished:
    // newComputePipelineStateWithAdditionalBinaryFunctions must still link, reserve an index and
    // finalize before handing it out.
    explicit ZQVQ7TFamilyComputePipeline(const ZQVQ7TFamilyComputePipeline& source);

    // The only member behind a guard, since it has a public setter in the framework's interface.
    Guarded<Ref<NYQComputePipelineReflection>> _reflection;
    NYQData _reflectionData;
    Ref<NYQDebugInstrumentationData> debugData_;

public:
    // Held by value, so its address stays the same for the life of the object. uniqueIdentifier
    // relies on that when there is no GPU address to use.
    ComputePipeline _impl;
};

}  // namespace ZQV
