// Encoders of a render pass, for one thread or for several. NYQ4RenderCommandEncoder is the newer alternative.
#pragma once

#include <nyxel/attribute_format.h>
#include <nyxel/render_bindings.h>
#include <nyxel/resource.h>

#include <functional>

#include <nyxel/macros_aside.inc>

namespace nyxel {

/// Why the driver split a render pass into two hardware passes.
using NYQRenderSplitReasons = uint64_t;
inline constexpr NYQRenderSplitReasons NYQRenderSplitResourceListFull = 1;
inline constexpr NYQRenderSplitReasons NYQRenderSplitScissorTableFull = 2;
inline constexpr NYQRenderSplitReasons NYQRenderSplitDepthBiasTableFull = 4;
inline constexpr NYQRenderSplitReasons NYQRenderSplitRequested = 8;
inline constexpr NYQRenderSplitReasons NYQRenderSplitMemoryBarrier = 16;

enum class NYQTileCondition : uint32_t { None };

class NYQRenderCommandEncoder : public NYQRenderBindingCommands {
public:
    // Resources that programs use without a binding. Without `stages`, both vertex and fragment work may use them.

    virtual void useResource(NYQResource* resource, NYQResourceUsage usage) = 0;
    virtual void useResource(NYQResource* resource, NYQResourceUsage usage, NYQRenderStages stages) = 0;
    virtual void useResources(Many<NYQResource> resources, NYQResourceUsage usage) = 0;
    virtual void useResources(Many<NYQResource> resources, NYQResourceUsage usage, NYQRenderStages stages) = 0;
    void useHeap(NYQHeap* heap, NYQRenderStages stages = NYQRenderStageVertex | NYQRenderStageFragment) {
        useHeaps({&heap, 1}, stages);
    }
    virtual void useHeaps(Many<NYQHeap> heaps,
                          NYQRenderStages stages = NYQRenderStageVertex | NYQRenderStageFragment) = 0;

    using NYQRenderBindingCommands::dispatchThreadsPerTile;
    using NYQRenderBindingCommands::drawMeshThreadgroups;
    using NYQRenderBindingCommands::drawPrimitives;
    virtual void drawPrimitives(NYQPrimitiveType type, NYQBuffer& indirectBuffer, uint64_t indirectBufferOffset) = 0;
    virtual void drawIndexedPrimitives(NYQPrimitiveType type, uint64_t indexCount, NYQIndexType indexType,
                                       NYQBuffer& indexBuffer, uint64_t indexBufferOffset, uint64_t instanceCount = 1,
                                       int64_t baseVertex = 0, uint64_t baseInstance = 0) = 0;
    virtual void drawIndexedPrimitives(NYQPrimitiveType type, NYQIndexType indexType, NYQBuffer& indexBuffer,
                                       uint64_t indexBufferOffset, NYQBuffer& indirectBuffer,
                                       uint64_t indirectBufferOffset) = 0;
    /// Uses the threadgroup sizes that the pipeline's descriptor requires, or that its functions declare.
    virtual void drawMeshThreadgroups(NYQSize threadgroupsPerGrid) = 0;
    virtual void drawMeshThreadgroupsWithIndirectBuffer(NYQBuffer& indirectBuffer, uint64_t indirectBufferOffset,
                                                        NYQSize threadsPerObjectThreadgroup,
                                                        NYQSize threadsPerMeshThreadgroup) = 0;
    using NYQRenderBindingCommands::executeCommandsInBuffer;
    /// `indirectRangeBuffer` holds an NYQIndirectCommandBufferExecutionRange.
    virtual void executeCommandsInBuffer(NYQIndirectCommandBuffer& commands, NYQBuffer& indirectRangeBuffer,
                                         uint64_t indirectBufferOffset) = 0;

    virtual void setTessellationFactorBuffer(NYQBuffer* buffer, uint64_t offset, uint64_t instanceStride) = 0;
    virtual void setTessellationFactorScale(float scale) = 0;
    void drawPatches(uint64_t controlPoints, uint64_t patchStart, uint64_t patchCount, NYQBuffer* patchIndexBuffer,
                     uint64_t patchIndexBufferOffset, uint64_t instanceCount, uint64_t baseInstance) {
        drawIndexedPatches(controlPoints, patchStart, patchCount, patchIndexBuffer, patchIndexBufferOffset, nullptr, 0,
                           instanceCount, baseInstance);
    }
    void drawPatches(uint64_t controlPoints, NYQBuffer* patchIndexBuffer, uint64_t patchIndexBufferOffset,
                     NYQBuffer& indirectBuffer, uint64_t indirectBufferOffset) {
        drawIndexedPatches(controlPoints, patchIndexBuffer, patchIndexBufferOffset, nullptr, 0, indirectBuffer,
                           indirectBufferOffset);
    }
    virtual void drawIndexedPatches(uint64_t controlPoints, uint64_t patchStart, uint64_t patchCount,
                                    NYQBuffer* patchIndexBuffer, uint64_t patchIndexBufferOffset,
                                    NYQBuffer* controlPointIndexBuffer, uint64_t controlPointIndexBufferOffset,
                                    uint64_t instanceCount, uint64_t baseInstance) = 0;
    virtual void drawIndexedPatches(uint64_t controlPoints, NYQBuffer* patchIndexBuffer,
                                    uint64_t patchIndexBufferOffset, NYQBuffer* controlPointIndexBuffer,
                                    uint64_t controlPointIndexBufferOffset, NYQBuffer& indirectBuffer,
                                    uint64_t indirectBufferOffset) = 0;

    // A barrier after the fragment or the tile stage splits the pass into two hardware passes. If the device does not
    // support this, or if the pass has memoryless attachments, the barrier only applies after the other stages.
    virtual void textureBarrier() = 0;
    virtual void memoryBarrierWithScope(NYQBarrierScope scope, NYQRenderStages afterStages,
                                        NYQRenderStages beforeStages) = 0;
    virtual void memoryBarrierWithResources(Many<NYQResource> resources, NYQRenderStages afterStages,
                                            NYQRenderStages beforeStages) = 0;
    virtual void barrierAfterQueueStages(NYQStages afterQueueStages, NYQStages beforeStages) = 0;
    virtual void updateFence(NYQFence* fence, NYQRenderStages afterStages) = 0;
    virtual void waitForFence(NYQFence* fence, NYQRenderStages beforeStages) = 0;
    /// Not supported: this GPU takes samples only where a pass begins and ends.
    virtual void sampleCountersInBuffer(NYQCounterSampleBuffer* buffer, uint64_t sampleIndex, bool barrier) = 0;

    // Not for applications, but for tools and the Nyxel framework.

    using SplitHandler = std::function<void(NYQRenderCommandEncoder&, NYQRenderSplitReasons)>;
    virtual void insertSplit() = 0;
    /// Calls `handler` each time the driver is about to split the pass into two hardware passes. The handler that was
    /// added last is called first. Handlers may draw, but a draw that would need another split is left out.
    virtual void addSplitHandler(SplitHandler handler) = 0;

    void useResidencySet(NYQResidencySet* set) { useResidencySets({&set, 1}); }
    virtual void useResidencySets(Many<NYQResidencySet> sets) = 0;
    void useComputePipelineState(NYQComputePipelineState*) {}
    void useComputePipelineStates(Many<NYQComputePipelineState>) {}

    virtual void setPointSize(float size) = 0;
    virtual void setAlphaTestReferenceValue(float value) = 0;
    virtual void setViewportTransformEnabled(bool enabled) = 0;
    virtual void setProvokingVertexMode(NYQProvokingVertexMode mode) = 0;
    virtual void setPrimitiveRestartEnabled(bool enabled, uint32_t index = UINT32_MAX) = 0;
    /// Discards the depth attachment's earlier contents, unless a draw has already read them.
    virtual void setDepthCleared() = 0;
    virtual void setStencilCleared() = 0;

    virtual void setColorResolveTexture(NYQTexture& texture, uint64_t slice, uint64_t depthPlane, uint64_t level,
                                        uint64_t index) = 0;
    virtual void setColorResolveTexture(NYQTexture& texture, uint64_t slice, uint64_t depthPlane, uint64_t level,
                                        bool yInvert, uint64_t index) = 0;
    /// `yInvert` is ignored for depth and stencil.
    virtual void setDepthResolveTexture(NYQTexture& texture, uint64_t slice, uint64_t depthPlane, uint64_t level,
                                        bool yInvert = false) = 0;
    virtual void setStencilResolveTexture(NYQTexture& texture, uint64_t slice, uint64_t depthPlane, uint64_t level,
                                          bool yInvert = false) = 0;

    /// An index of UINT32_MAX takes no sample. False if all are UINT32_MAX, or if `buffer` is of another device.
    virtual bool setNYQCounterSampleLocationWithBuffer(NYQCounterSampleBuffer* buffer, uint32_t vertexStartIndex,
                                                       uint32_t vertexEndIndex, uint32_t fragmentStartIndex,
                                                       uint32_t fragmentEndIndex) = 0;
    /// No longer supported: reports an error and returns false.
    virtual bool setNYQCounterSampleLocationWithBuffer(NYQCounterSampleBuffer* buffer, uint32_t startIndex,
                                                       uint32_t endIndex, uint32_t dataMaster) = 0;

    /// `condition` is ignored, since this GPU has no tile conditions.
    virtual void dispatchThreadsPerTile(NYQSize threadsPerTile, NYQTileCondition condition) = 0;
    virtual void dispatchThreadsPerTile(NYQSize threadsPerTile, NYQRegion region, uint32_t renderTargetArrayIndex,
                                        NYQTileCondition condition) = 0;
    void resetTileCondition() {}
};

/// Any thread may create sub-encoders for the pass. They must end before this encoder does, and the GPU runs them in
/// the order of their creation. If several sub-encoders set an attachment's store action or resolve texture, the newest
/// sub-encoder decides. Store actions that are set on this encoder override those of all sub-encoders.
class NYQParallelRenderCommandEncoder : public NYQStoreActionCommands<NYQCommandEncoder> {
public:
    virtual Ref<NYQRenderCommandEncoder> renderCommandEncoder() = 0;
    virtual void barrierAfterQueueStages(NYQStages afterQueueStages, NYQStages beforeStages) = 0;

    // Not for applications, but for tools and the Nyxel framework.

    /// The encoder writes up to `capacity` records of 24 bytes, about the programs that it runs, to the buffer.
    virtual Ref<NYQRenderCommandEncoder> sampledRenderCommandEncoderWithProgramInfoBuffer(void* programInfoBuffer,
                                                                                          uint64_t capacity) = 0;
    virtual bool separateCommits() const = 0;
    virtual void setSeparateCommits(bool separate) = 0;
    virtual bool setNYQCounterSampleLocationWithBuffer(NYQCounterSampleBuffer* buffer, uint32_t startIndex,
                                                       uint32_t endIndex) = 0;
};

}  // namespace nyxel

#include <nyxel/macros_back.inc>
