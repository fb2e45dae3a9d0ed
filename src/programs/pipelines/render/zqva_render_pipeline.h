// The objects behind an application's render, mesh and tile pipelines.
#pragma once

#include "device/profiling/zqva_pipeline_state_list.h"
#include "platform/nyxel/library.h"
#include "platform/nyxel/render_pipeline.h"
#include "programs/pipelines/render/zqvs_render_pipeline.h"

namespace ZQV {

// Wraps a `RenderPipeline`, held in `_impl`, as the pipeline object that an application sees; most
// queries are answered from it. The factories return an object with an empty `_impl`, which must
// be filled before the object is queried or handed out. Derivation makes further objects the same
// way, and those made by adding functions also hold the root pipeline. Reflection is kept beside
// `_impl` and is set separately after construction.
class ZQVQ7TFamilyRenderPipeline : public _NYQRenderPipelineState, public InternalResourceOwner, public LabelAnnouncer {
public:
    // The cast isn't checked, so `pipeline` must be an object of this class or of the tile class.
    static const ZQVQ7TFamilyRenderPipeline& of(const NYQRenderPipelineState& pipeline) {
        return static_cast<const ZQVQ7TFamilyRenderPipeline&>(pipeline);
    }
    static const RenderPipeline& implOf(const NYQRenderPipelineState& pipeline) { return of(pipeline)._impl; }

    // Makes an object whose `_impl` must still be filled. Empty when there is no memory.
    static Ref<ZQVQ7TFamilyRenderPipeline> initWithDevice(Device& device, std::string_view label,
                                                          const Properties& properties = {});

    /// A copy of `pipeline` that takes its unspecified colour state from the descriptor. Returns `pipeline` itself if
    /// all of its colour state is specified.
    static Ref<NYQRenderPipelineState> newRenderPipelineStateBySpecializationWithDescriptor(
        const NYQ4PipelineDescriptor& descriptor, NYQAllocation* pipeline, Ref<NYQError>* error);

    /// The pipeline that this one was derived from by adding functions, or this one itself.
    const ZQVQ7TFamilyRenderPipeline& root() const { return _basePipeline ? *_basePipeline : *this; }

    uint64_t allocatedSize() const final;
    // This flag also affects `allocatedSize` and `uniqueIdentifier`, so `_impl` must be filled
    // before those are called.
    bool supportIndirectCommandBuffers() const final { return _impl.supports_indirect_command_buffers; }
    uint64_t resourceIndex() const final { return _impl.resourceIndex(); }

    // This limit and the two for object and mesh threadgroups are zero when the pipeline lacks the
    // stage in question.
    uint32_t maxTotalThreadsPerThreadgroup() const final;
    uint32_t staticThreadgroupMemoryLength() const final { return 0; }
    uint32_t imageblockSampleLength() const final;
    uint64_t imageblockMemoryLengthForDimensions(NYQSize dimensions) const final;
    uint32_t maxTotalThreadsPerObjectThreadgroup() const final;
    uint32_t maxTotalThreadsPerMeshThreadgroup() const final;
    // Both widths are the same constant for all pipelines, whether or not they have an object or
    // mesh stage.
    uint32_t objectThreadExecutionWidth() const final { return kSimdWidth; }
    uint32_t meshThreadExecutionWidth() const final { return kSimdWidth; }

    // The three lookups take a mask with exactly one stage. They give null for other masks, and
    // for a function that is found only in a different stage.
    Ref<NYQFunctionHandle> functionHandleWithFunction(const NYQFunction* function, NYQRenderStages stage) const final;
    Ref<NYQFunctionHandle> functionHandleWithBinaryFunction(const NYQ4BinaryFunction* function,
                                                            NYQRenderStages stage) const final;
    Ref<NYQFunctionHandle> functionHandleWithName(std::string_view name, NYQRenderStages stage) const final;
    // Not const, as the new table holds this pipeline and so keeps its function tables alive.
    Ref<NYQVisibleFunctionTable> newVisibleFunctionTableWithDescriptor(
        const NYQVisibleFunctionTableDescriptor& descriptor, NYQRenderStages stage) final;
    Ref<NYQIntersectionFunctionTable> newIntersectionFunctionTableWithDescriptor(
        const NYQIntersectionFunctionTableDescriptor& descriptor, NYQRenderStages stage) final;

    // Returns a new pipeline, or null on failure. The result keeps the root pipeline alive, but
    // not this one if this was itself derived by adding functions.
    Ref<NYQRenderPipelineState> newRenderPipelineStateWithAdditionalBinaryFunctions(
        const NYQRenderPipelineFunctionsDescriptor& functions, Ref<NYQError>* error) final;
    Ref<NYQRenderPipelineState> newRenderPipelineStateWithAdditionalBinaryFunctions(Functions vertexFunctions,
                                                                                    Functions fragmentFunctions,
                                                                                    Ref<NYQError>* error) final;
    Ref<NYQRenderPipelineState> newRenderPipelineStateWithBinaryFunctions(
        const NYQ4RenderPipelineBinaryFunctionsDescriptor& functions, Ref<NYQError>* error) final;
    Ref<NYQRenderPipelineState> newTileRenderPipelineStateWithAdditionalBinaryFunctions(Functions functions,
                                                                                        Ref<NYQError>* error) final;
    std::unique_ptr<NYQ4PipelineDescriptor> newRenderPipelineDescriptorForSpecialization() const final;

    uint64_t uniqueIdentifier() const final;
    uint64_t maxTileStorageLength() const final { return 0; }
    // Both telemetry identifiers are zero for a pipeline without that stage, as a mesh or tile
    // pipeline has no vertex program.
    uint32_t getVertexShaderTelemetryID() const final { return telemetryId(RenderStage::Vertex); }
    uint32_t getFragmentShaderTelemetryID() const final { return telemetryId(RenderStage::Fragment); }
    NYQPipelineBinaries pipelineBinaries() const final { return _impl.pipelineBinaries(); }
    NYQData newShaderDebugInfo(NYQRenderStages stage) const final;

    // Reflection can be replaced while the pipeline is in use, so it is read and written through
    // `Guarded`. `reflectionData_` is a plain member, which is why its setter must run early.
    Ref<NYQRenderPipelineReflection> reflection() const final { return _reflection.get(); }
    void setReflection(Ref<NYQRenderPipelineReflection> reflection) final { _reflection.set(std::move(reflection)); }
    NYQData reflectionData(NYQRenderStages stage) const final;
    /// Call it only before the application gets the pipeline.
    void setReflectionData(RenderStage stage, NYQData data) { reflectionData_[stage] = std::move(data); }
    Ref<NYQFunctionReflection> functionReflectionWithFunctionDescriptor(const NYQFunctionDescriptor& descriptor,
                                                                        NYQRenderStages stage) const final;

    void enumResources(ResourceVisitor visit) const final { _impl.enumResources(visit); }
    // Reads the label at the time of the call, so a changed label is announced with its new text.
    void emitLabelSignpost() const final { _impl.emitLabelUpdateSignpost(label()); }

private:
    // The tile class calls the private `allocate` and needs this to do so.
    friend class ZQVQ7TFamilyTileRenderPipeline;

    ZQVQ7TFamilyRenderPipeline(NYQDevice& device, std::string_view label, const Properties& properties)
        : _NYQRenderPipelineState(device, label, properties) {}

    // Defined in the source file, so it can be instantiated only from there.
    template <class Object>
    static Ref<ZQVQ7TFamilyRenderPipeline> allocate(NYQDevice& device, std::string_view label,
                                                    const Properties& properties);
    /// A new object with the same label and properties, whose `_impl` must still be filled.
    Ref<ZQVQ7TFamilyRenderPipeline> initWithUnretainedParent() const;
    /// Fails if the pipeline lacks the stage of the first addition. Ignores other additions to missing stages.
    Ref<NYQRenderPipelineState> newPipelineWithFunctions(std::initializer_list<AddedFunctions> additions,
                                                         Ref<NYQError>* error);
    uint32_t telemetryId(RenderStage stage) const;

    // Refers straight to the root, never to a pipeline in between. Empty in a pipeline that wasn't
    // made by adding functions, including a specialized one.
    Ref<ZQVQ7TFamilyRenderPipeline> _basePipeline;
    Guarded<Ref<NYQRenderPipelineReflection>> _reflection;
    // Every stage starts empty, so `reflectionData` has nothing to give for a stage until its data
    // is set.
    PerRenderStage<NYQData> reflectionData_{};

public:
    // Declared last, so it is destroyed first, while `_basePipeline` still holds the root. Keep
    // that order if members are added.
    RenderPipeline _impl;
};

// Adds no state or behaviour of its own; only the type differs. A pipeline derived from one with a
// tile stage gets this class again.
class ZQVQ7TFamilyTileRenderPipeline final : public ZQVQ7TFamilyRenderPipeline {
public:
    // Returns the base type, with an `_impl` that the caller still has to fill.
    static Ref<ZQVQ7TFamilyRenderPipeline> initWithDeviceAndTileDesc(Device& device,
                                                                     const NYQTileRenderPipelineDescriptor& descriptor);

private:
    using ZQVQ7TFamilyRenderPipeline::ZQVQ7TFamilyRenderPipeline;
};

}  // namespace ZQV
