// The compiled programs and fixed-function state of draws or tile dispatches. Immutable and thread-safe. Queries about
// a stage that the pipeline lacks, or about several stages, return 0 or nothing.
#pragma once

#include <nyxel/function_handle.h>
#include <nyxel/pipeline_binaries.h>
#include <nyxel/pipeline_descriptor4.h>
#include <nyxel/pipeline_reflection.h>
#include <nyxel/render_types.h>
#include <nyxel/resource.h>
#include <nyxel/types.h>

#include <memory>
#include <span>

namespace nyxel {

struct NYQRenderPipelineFunctionsDescriptor {
    std::vector<Ref<NYQFunction>> vertexAdditionalBinaryFunctions{};
    std::vector<Ref<NYQFunction>> fragmentAdditionalBinaryFunctions{};
    std::vector<Ref<NYQFunction>> tileAdditionalBinaryFunctions{};
    std::vector<Ref<NYQFunction>> objectAdditionalBinaryFunctions{};
    std::vector<Ref<NYQFunction>> meshAdditionalBinaryFunctions{};

    // Each list is empty, or has a resource index for each function in the matching list above. Tools that replay
    // recorded work set these lists, so that intersection functions get the same resource indices again.
    std::vector<uint64_t> vertexAdditionalBinaryFunctionResourceIndices{};
    std::vector<uint64_t> fragmentAdditionalBinaryFunctionResourceIndices{};
    std::vector<uint64_t> tileAdditionalBinaryFunctionResourceIndices{};
    std::vector<uint64_t> objectAdditionalBinaryFunctionResourceIndices{};
    std::vector<uint64_t> meshAdditionalBinaryFunctionResourceIndices{};
};

struct NYQ4RenderPipelineBinaryFunctionsDescriptor {
    std::vector<Ref<NYQ4BinaryFunction>> vertexAdditionalBinaryFunctions{};
    std::vector<Ref<NYQ4BinaryFunction>> fragmentAdditionalBinaryFunctions{};
    std::vector<Ref<NYQ4BinaryFunction>> tileAdditionalBinaryFunctions{};
    std::vector<Ref<NYQ4BinaryFunction>> objectAdditionalBinaryFunctions{};
    std::vector<Ref<NYQ4BinaryFunction>> meshAdditionalBinaryFunctions{};
};

class NYQRenderPipelineState : public NYQAllocation {
public:
    using Functions = std::span<const Ref<NYQFunction>>;

    NYQAllocationType allocationType() const final { return NYQAllocationType::RenderPipeline; }

    virtual bool supportIndirectCommandBuffers() const = 0;
    /// Identifies the pipeline in argument buffers; 0 unless it supports indirect command buffers.
    virtual uint64_t resourceIndex() const = 0;

    virtual uint32_t maxTotalThreadsPerThreadgroup() const = 0;
    virtual bool threadgroupSizeMatchesTileSize() const = 0;
    virtual uint32_t staticThreadgroupMemoryLength() const = 0;
    virtual uint32_t imageblockSampleLength() const = 0;
    uint32_t imageBlockSampleLength() const { return imageblockSampleLength(); }
    virtual uint64_t imageblockMemoryLengthForDimensions(NYQSize dimensions) const = 0;
    uint64_t imageBlockMemoryLengthForDimensions(NYQSize size) const {
        return imageblockMemoryLengthForDimensions(size);
    }

    virtual uint32_t maxTotalThreadsPerObjectThreadgroup() const = 0;
    virtual uint32_t maxTotalThreadsPerMeshThreadgroup() const = 0;
    virtual uint32_t objectThreadExecutionWidth() const = 0;
    virtual uint32_t meshThreadExecutionWidth() const = 0;
    virtual uint64_t maxTotalThreadgroupsPerMeshGrid() const = 0;

    // Handles of the `functions` and `binaryFunctions` in NYQLinkedFunctions. Only `functions`, and the newer
    // interface's `functionDescriptors`, are found by name, and not in a pipeline that was made from another one: take
    // the handle from that one, as it suits both.
    virtual Ref<NYQFunctionHandle> functionHandleWithFunction(const NYQFunction* function,
                                                              NYQRenderStages stage) const = 0;
    virtual Ref<NYQFunctionHandle> functionHandleWithBinaryFunction(const NYQ4BinaryFunction* function,
                                                                    NYQRenderStages stage) const = 0;
    virtual Ref<NYQFunctionHandle> functionHandleWithName(std::string_view name, NYQRenderStages stage) const = 0;
    Ref<NYQFunctionHandle> vertexFunctionHandleWithFunction(const NYQFunction* function) const {
        return functionHandleWithFunction(function, NYQRenderStageVertex);
    }
    Ref<NYQFunctionHandle> fragmentFunctionHandleWithFunction(const NYQFunction* function) const {
        return functionHandleWithFunction(function, NYQRenderStageFragment);
    }
    Ref<NYQFunctionHandle> tileFunctionHandleWithFunction(const NYQFunction* function) const {
        return functionHandleWithFunction(function, NYQRenderStageTile);
    }
    Ref<NYQFunctionHandle> objectFunctionHandleWithFunction(const NYQFunction* function) const {
        return functionHandleWithFunction(function, NYQRenderStageObject);
    }
    Ref<NYQFunctionHandle> meshFunctionHandleWithFunction(const NYQFunction* function) const {
        return functionHandleWithFunction(function, NYQRenderStageMesh);
    }

    virtual Ref<NYQVisibleFunctionTable> newVisibleFunctionTableWithDescriptor(
        const NYQVisibleFunctionTableDescriptor& descriptor, NYQRenderStages stage) = 0;
    virtual Ref<NYQIntersectionFunctionTable> newIntersectionFunctionTableWithDescriptor(
        const NYQIntersectionFunctionTableDescriptor& descriptor, NYQRenderStages stage) = 0;
    Ref<NYQVisibleFunctionTable> newVisibleFunctionTableFromVertexStageWithDescriptor(
        const NYQVisibleFunctionTableDescriptor& descriptor) {
        return newVisibleFunctionTableWithDescriptor(descriptor, NYQRenderStageVertex);
    }
    Ref<NYQVisibleFunctionTable> newVisibleFunctionTableFromFragmentStageWithDescriptor(
        const NYQVisibleFunctionTableDescriptor& descriptor) {
        return newVisibleFunctionTableWithDescriptor(descriptor, NYQRenderStageFragment);
    }
    Ref<NYQVisibleFunctionTable> newVisibleFunctionTableFromTileStageWithDescriptor(
        const NYQVisibleFunctionTableDescriptor& descriptor) {
        return newVisibleFunctionTableWithDescriptor(descriptor, NYQRenderStageTile);
    }

    /// The new pipeline shares this pipeline's stages, and can also call `functions`. Functions for a stage that the
    /// pipeline lacks are ignored.
    virtual Ref<NYQRenderPipelineState> newRenderPipelineStateWithAdditionalBinaryFunctions(
        const NYQRenderPipelineFunctionsDescriptor& functions, Ref<NYQError>* error) = 0;
    virtual Ref<NYQRenderPipelineState> newRenderPipelineStateWithBinaryFunctions(
        const NYQ4RenderPipelineBinaryFunctionsDescriptor& functions, Ref<NYQError>* error) = 0;
    /// Fails for a pipeline without a vertex stage.
    virtual Ref<NYQRenderPipelineState> newRenderPipelineStateWithAdditionalBinaryFunctions(Functions vertexFunctions,
                                                                                            Functions fragmentFunctions,
                                                                                            Ref<NYQError>* error) = 0;
    /// Fails unless this is a tile pipeline.
    virtual Ref<NYQRenderPipelineState> newTileRenderPipelineStateWithAdditionalBinaryFunctions(
        Functions functions, Ref<NYQError>* error) = 0;
    /// A descriptor for specializing this pipeline. It contains the pipeline's colour state if any part of that state
    /// is still unspecialized.
    virtual std::unique_ptr<NYQ4PipelineDescriptor> newRenderPipelineDescriptorForSpecialization() const = 0;

    // Not for applications, but for tools and the Nyxel framework.

    virtual uint64_t uniqueIdentifier() const = 0;
    virtual uint64_t maxTileStorageLength() const = 0;
    virtual uint32_t getVertexShaderTelemetryID() const = 0;
    virtual uint32_t getFragmentShaderTelemetryID() const = 0;
    virtual NYQPipelineBinaries pipelineBinaries() const = 0;

    /// The object file that the compiler made for the stage or, if it has no debug information, only its code.
    virtual NYQData newShaderDebugInfo(NYQRenderStages stage) const = 0;
    NYQData newVertexShaderDebugInfo() const { return newShaderDebugInfo(NYQRenderStageVertex); }
    NYQData newFragmentShaderDebugInfo() const { return newShaderDebugInfo(NYQRenderStageFragment); }
    NYQData newTileShaderDebugInfo() const { return newShaderDebugInfo(NYQRenderStageTile); }
    NYQData newObjectShaderDebugInfo() const { return newShaderDebugInfo(NYQRenderStageObject); }
    NYQData newMeshShaderDebugInfo() const { return newShaderDebugInfo(NYQRenderStageMesh); }
    virtual Ref<NYQDebugInstrumentationData> debugInstrumentationData(NYQRenderStages stage) const = 0;

    virtual Ref<NYQRenderPipelineReflection> reflection() const = 0;
    virtual void setReflection(Ref<NYQRenderPipelineReflection> reflection) = 0;
    /// Null unless reflection was asked for when the pipeline was made.
    virtual NYQData reflectionData(NYQRenderStages stage) const = 0;
    virtual Ref<NYQFunctionReflection> functionReflectionWithFunctionDescriptor(const NYQFunctionDescriptor& descriptor,
                                                                                NYQRenderStages stage) const = 0;
};

}  // namespace nyxel
