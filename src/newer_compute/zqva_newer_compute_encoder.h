// The newer interface's compute encoder, which also blits and builds acceleration structures, all in one compute pass.
#pragma once

#include "blit/encoder/zqva_blit_selectors.h"
#include "blit/legacy/zqvs_legacy_blit_context.h"
#include "compute/encoder/zqva_compute_commands.h"
#include "platform/travik/commands/compute_encoder.h"
#include "raytracing/zqvs_gpu_builder.h"
#include "submission/zqva_newer_command_buffer.h"

namespace ZQV {

class ZQVQ7TFamilyComputeContext_nyqnext
    : public ComputeCommandsBase<BlitSelectors<TravikNyxel4ComputeCommandEncoder>, Lent> {
public:
    bool initWithCommandBuffer(ZQVQ7TFamilyCommandBuffer_nyqnext& commandBuffer,
                               bool captureProgramAddressTable = false);

    /// Encodes an empty pass that makes later work wait for earlier work. The later work then sees the results of the
    /// earlier work, even in aliased memory.
    static void encodeSyncCompute(ZQVQ7TFamilyCommandBuffer_nyqnext& commandBuffer, StageBarrier backFacing,
                                  StageBarrier frontFacing);

    void endEncoding() final;
    Ref<_NYQProgramAddressTable> endEncodingAndRetrieveProgramAddressTable() final;

    void setArgumentTable(NYQ4ArgumentTable* table) final;
    void setToolsDispatchBufferSPI(uint64_t gpuAddress, int32_t index) final;

    void dispatchThreadgroups(NYQSize threadgroupsPerGrid, NYQSize threadsPerThreadgroup) final;
    void dispatchThreads(NYQSize threadsPerGrid, NYQSize threadsPerThreadgroup) final;
    void dispatchThreadgroupsWithIndirectBuffer(uint64_t gpuAddress, NYQSize threadsPerThreadgroup) final;
    void dispatchThreadsWithIndirectBuffer(uint64_t gpuAddress) final;
    void executeCommandsInBuffer(const NYQIndirectCommandBuffer* commands, NYQRange range) final;
    void executeCommandsInBuffer(const NYQIndirectCommandBuffer* commands, uint64_t rangeAddress) final;

    void barrierAfterQueueStages(NYQStages afterQueueStages, NYQStages beforeStages,
                                 NYQ4VisibilityOptions options) final;
    void barrierAfterStages(NYQStages afterStages, NYQStages beforeQueueStages, NYQ4VisibilityOptions options) final;
    void barrierAfterEncoderStages(NYQStages afterEncoderStages, NYQStages beforeEncoderStages,
                                   NYQ4VisibilityOptions options) final;
    void updateFence(NYQFence* fence, NYQStages afterEncoderStages) final;
    void waitForFence(NYQFence* fence, NYQStages beforeEncoderStages) final;
    NYQStages stages() final;

    void writeTimestampWithGranularity(NYQ4TimestampGranularity granularity, const NYQ4CounterHeap* heap,
                                       uint64_t index) final;
    /// Uses the whole pass for one timestamp, which the GPU writes after all earlier work of the command buffer.
    void encodeCommandBufferTimestamp(const NYQ4CounterHeap& heap, uint32_t index);

    using BlitSelectors::copyFromTexture;
    void copyFromTexture(NYQTexture* source, NYQTexture* destination) final;
    void fillTextureWithColor(NYQTexture* texture, uint64_t level, uint64_t slice, const NYQRegion& region,
                              const NYQClearColor& color, std::optional<NYQPixelFormat> pixelFormat) final;
    void updateTextureMappings(NYQTexture* texture, NYQHeap* heap,
                               std::span<const NYQ4UpdateSparseTextureMappingOperation> operations) final;
    void updateTextureMappings(NYQTexture* texture, std::span<const NYQRegion> regions, const uint64_t* levels,
                               const uint64_t* slices, NYQHeap* heap, const NYQSparseTextureMappingMode* rangeModes,
                               const uint64_t* rangeOffsets) final;
    void copyTextureMappingsFromTexture(NYQTexture* source, NYQTexture* destination,
                                        std::span<const NYQ4CopySparseTextureMappingOperation> operations) final;
    void copyTextureMappingsFromTexture(NYQTexture* source, const uint64_t* sourceSlices, const uint64_t* sourceLevels,
                                        const NYQOrigin* sourceOrigins, std::span<const NYQSize> sourceSizes,
                                        NYQTexture* destination, const uint64_t* destinationSlices,
                                        const uint64_t* destinationLevels, const NYQOrigin* destinationOrigins) final;
    /// `offset` and `size` are in bytes.
    void internalResolveCounterHeap(const NYQ4CounterHeap& heap, uint64_t offset, uint64_t size,
                                    BufferPosition destination);

    void buildAccelerationStructure(NYQAccelerationStructure& structure,
                                    const NYQAccelerationStructureDescriptor& descriptor,
                                    NYQ4BufferRange scratchBuffer) final;
    void refitAccelerationStructure(NYQAccelerationStructure& source,
                                    const NYQAccelerationStructureDescriptor& descriptor,
                                    NYQAccelerationStructure* destination, NYQ4BufferRange scratchBuffer,
                                    NYQAccelerationStructureRefitOptions options) final;
    void copyAccelerationStructure(NYQAccelerationStructure& source, NYQAccelerationStructure* destination) final;
    void copyAndCompactAccelerationStructure(NYQAccelerationStructure& source,
                                             NYQAccelerationStructure& destination) final;
    void writeCompactedAccelerationStructureSize(NYQAccelerationStructure& structure, NYQ4BufferRange buffer) final;
    void serializePrimitiveAccelerationStructure(NYQAccelerationStructure& structure, NYQ4BufferRange buffer) final;
    void serializeInstanceAccelerationStructure(NYQAccelerationStructure& structure,
                                                NYQAccelerationStructures referenced, NYQ4BufferRange buffer) final;
    void deserializePrimitiveAccelerationStructure(NYQAccelerationStructure& structure, NYQ4BufferRange buffer) final;
    void deserializeInstanceAccelerationStructure(NYQAccelerationStructure& structure,
                                                  NYQAccelerationStructures referenced, NYQ4BufferRange buffer) final;
    void writeSerializedAccelerationStructureSize(NYQAccelerationStructure& structure, NYQ4BufferRange buffer) final;
    void writeDeserializedAccelerationStructureSize(NYQ4BufferRange serialized, NYQ4BufferRange buffer) final;
    void writeAccelerationStructureSerializationData(NYQAccelerationStructure& structure, NYQ4BufferRange buffer) final;
    void writeAccelerationStructureTraversalDepth(NYQAccelerationStructure& structure, NYQ4BufferRange buffer) final;
    void writeGenericBVHStructureSizesOfAccelerationStructure(NYQAccelerationStructure& structure,
                                                              NYQ4BufferRange buffer) final;
    bool writeGenericBVHStructureSizesOfAccelerationStructure(NYQAccelerationStructure* structure,
                                                              NYQGenericBVHDescriptor* into) final;
    bool writeGenericBVHStructureOfAccelerationStructure(NYQAccelerationStructure* structure,
                                                         NYQGenericBVHDescriptor* into) final;

protected:
    /// Call this first in every operation. If `stage` has to wait for deferred acceleration-structure builds, they are
    /// encoded first. Profiling tools see all dispatches during the result's lifetime as one command.
    [[nodiscard]] UserCommandScope beginOperation(NYQStages stage, std::string_view label = {});
    /// Call this before the compute pass is suspended. Encodes deferred BVH builds that a later pass may wait for.
    void prepareForSplit();

    // Each helper object is made by the first operation that needs it.
    Lent<BlitContext> _blit_context;
    std::unique_ptr<LegacyBlitContext> _legacy_blit_context;
    Pooled<RayTracingGPUBuilderGen1> _bvh_builder;
    StageMask stagesUsed_ = 0;

private:
    void dispatch(sys::FunctionRef<void()> work, const char* call = __builtin_FUNCTION());
    void route(const BlitCall& call, BlitWork work) final;
    void routeToShader(sys::FunctionRef<void(BlitContext&)> work) final;
    void runLegacyBlit(sys::FunctionRef<void(LegacyBlitContext&)> work);
    BlitContext& createBlitContextIfNeeded();
    /// `descriptor` is null for commands other than builds and refits.
    void build(std::string_view label, const NYQAccelerationStructureDescriptor* descriptor,
               sys::FunctionRef<void(RayTracingGPUBuilderGen1&)> work, const char* call = __builtin_FUNCTION());
    void build(std::string_view label, sys::FunctionRef<void(RayTracingGPUBuilderGen1&)> work,
               const char* call = __builtin_FUNCTION()) {
        build(label, nullptr, work, call);
    }
    void clearOverlapTrackers();
    Ref<_NYQProgramAddressTable> finish(bool retrievesTable);
    void performEndEncoding();
    void destroyImpl();

    /// What the application's barriers and fences demand of acceleration-structure builds that are still deferred.
    struct DeferredOrder {
        NYQStages barrierBeforeStages = 0;  ///< Work of these stages must wait for the deferred builds.
        bool flushNeedsReasourceAliasCFI = false;
        bool flushOnSplit = false;
    };
    DeferredOrder _bvh;
    bool hasWork_ = false;  ///< Also set by acceleration-structure builds that are still deferred.
};

/// The encoder for profiling tools: it always records the addresses of the programs that it runs.
class ZQVQ7TFamilySampledComputeContext_nyqnext final : public ZQVQ7TFamilyComputeContext_nyqnext {
public:
    bool initWithCommandBuffer(ZQVQ7TFamilyCommandBuffer_nyqnext& commandBuffer) {
        return ZQVQ7TFamilyComputeContext_nyqnext::initWithCommandBuffer(commandBuffer, true);
    }
};

}  // namespace ZQV
