// The render encoder for applications that bind objects to slots. Its pass stays open until the next encoder begins or
// the command buffer is committed, so that store actions left undecided can depend on the next pass.
#pragma once

#include "render/encoder/zqva_render_commands.h"
#include "submission/zqva_command_buffer.h"

namespace ZQV {

// An encoder is waiting while `due_` has a command buffer, encoding while commandBuffer() is set,
// and ended when it has neither. An ended encoder may still own `_impl` until
// deferredEndEncoding(). The methods below are thin: they check that the encoder is encoding,
// adapt the arguments and pass them to `_impl`.
class ZQVQ7TFamilyRenderContext : public RenderCommands<TravikNyxelCommandEncoder<NYQRenderCommandEncoder>, Pooled>,
                                  public DeferringRenderEncoder {
public:
    /// Reuses the memory of the thread's last encoder.
    static void* operator new(size_t size);
    // Takes the size so that blocks of derived classes, which may be larger, are kept apart from
    // the reusable ones.
    static void operator delete(void* memory, size_t size);

    /// `framebuffer` is null unless this is a sub-encoder, which uses that of its parallel encoder.
    bool initWithCommandBuffer(ZQVQ7TFamilyCommandBuffer& commandBuffer, const NYQRenderPassDescriptor& descriptor,
                               uint64_t subEncoderIndex = 0, Framebuffer* framebuffer = nullptr);
    /// Makes a sub-encoder that takes its memory only when a thread first uses it. The arguments must live until then.
    bool initWithoutBeginning(ZQVQ7TFamilyCommandBuffer& commandBuffer, const NYQRenderPassDescriptor& descriptor,
                              uint64_t subEncoderIndex, Framebuffer* framebuffer);
    /// Whether endEncoding() is still to be called.
    bool isOpen() const { return commandBuffer() || due_.commandBuffer; }

    void endEncoding() override;
    // Call it at most once, while `_impl` exists, as it destroys `_impl`. `nextPass` may be null
    // if no pass follows or it is not known.
    void deferredEndEncoding(const NYQRenderPassDescriptor* nextPass) final;

    // A request, not a guarantee: the pass is split only if `_impl` finds it possible, and the
    // caller gets no result.
    void insertSplit() final {
        whileEncoding([&] { _impl->splitIfPossible(NYQRenderSplitRequested); });
    }
    // The handler receives this encoder and the reasons for the split. It is ignored if empty or
    // if the encoder is not encoding.
    void addSplitHandler(SplitHandler handler) final;

    // Resources.

    void setFragmentTexture(NYQTexture* texture, uint64_t textureIndex, NYQSamplerState* sampler,
                            uint64_t samplerIndex) final;
    // The single forms build a list of one that points at the parameter itself, so the list is
    // valid only during the call.
    void useResource(NYQResource* resource, NYQResourceUsage usage) final { useResources({&resource, 1}, usage); }
    void useResource(NYQResource* resource, NYQResourceUsage usage, NYQRenderStages stages) final {
        useResources({&resource, 1}, usage, stages);
    }
    void useResources(Many<NYQResource> resources, NYQResourceUsage usage) final {
        // Naming all stages brings in both the geometry and the fragment side, so a write is
        // flagged as a fragment write, with reads on both sides.
        useResources(resources, usage, kAllRenderStages);
    }
    void useResources(Many<NYQResource> resources, NYQResourceUsage usage, NYQRenderStages stages) final;
    void useHeaps(Many<NYQHeap> heaps, NYQRenderStages stages) final;
    void useResidencySets(Many<NYQResidencySet> sets) final {
        whileEncoding([&] { _impl->useResidencySets(sets); });
    }

    // State.

    void setPointSize(float size) final {
        whileEncoding([&] { state().setPointSize(size); });
    }
    void setAlphaTestReferenceValue(float value) final {
        whileEncoding([&] { _impl->setAlphaTestReferenceValue(value); });
    }
    void setViewportTransformEnabled(bool enabled) final {
        whileEncoding([&] { state().setViewportTransformEnabled(enabled); });
    }
    void setProvokingVertexMode(NYQProvokingVertexMode mode) final {
        whileEncoding([&] { _impl->setProvokingVertexMode(mode); });
    }
    // Sets two fields of `_impl` and encodes nothing by itself. The index is stored even when
    // restart is disabled.
    void setPrimitiveRestartEnabled(bool enabled, uint32_t index) final {
        whileEncoding([&] {
            _impl->primitiveRestartEnabled = enabled;
            _impl->primitiveRestartIndex = index;
        });
    }
    void setDepthCleared() final {
        whileEncoding([&] { _impl->setCleared(kDepthAttachment); });
    }
    void setStencilCleared() final {
        whileEncoding([&] { _impl->setCleared(kStencilAttachment); });
    }
    void setColorResolveTexture(NYQTexture& texture, uint64_t slice, uint64_t depthPlane, uint64_t level,
                                uint64_t index) final;
    // Passes `yInvert` on as an explicit choice, so false here differs from the overload without
    // it, which leaves the choice empty.
    void setColorResolveTexture(NYQTexture& texture, uint64_t slice, uint64_t depthPlane, uint64_t level, bool yInvert,
                                uint64_t index) final {
        if (checkIndex(index, kColorAttachmentCount, "color attachments")) {
            setResolveTexture(narrow<uint32_t>(index), texture, slice, depthPlane, level, yInvert);
        }
    }
    // The last argument is ignored, and the flip is left unchosen as in the colour overload
    // without `yInvert`. The stencil form does the same.
    void setDepthResolveTexture(NYQTexture& texture, uint64_t slice, uint64_t depthPlane, uint64_t level, bool) final {
        setResolveTexture(kDepthAttachment, texture, slice, depthPlane, level);
    }
    void setStencilResolveTexture(NYQTexture& texture, uint64_t slice, uint64_t depthPlane, uint64_t level,
                                  bool) final {
        setResolveTexture(kStencilAttachment, texture, slice, depthPlane, level);
    }

    // Draws.

    using RenderCommands::dispatchThreadsPerTile;
    using RenderCommands::drawMeshThreadgroups;
    using RenderCommands::drawPrimitives;
    using RenderCommands::executeCommandsInBuffer;
    // The using lines above are needed because an overload declared here hides the base class's
    // functions of the same name.
    void drawPrimitives(NYQPrimitiveType type, NYQBuffer& indirectBuffer, uint64_t indirectBufferOffset) final;
    void drawIndexedPrimitives(NYQPrimitiveType type, uint64_t indexCount, NYQIndexType indexType,
                               NYQBuffer& indexBuffer, uint64_t indexBufferOffset, uint64_t instanceCount,
                               int64_t baseVertex, uint64_t baseInstance) final;
    void drawIndexedPrimitives(NYQPrimitiveType type, NYQIndexType indexType, NYQBuffer& indexBuffer,
                               uint64_t indexBufferOffset, NYQBuffer& indirectBuffer,
                               uint64_t indirectBufferOffset) final;
    void drawMeshThreadgroups(NYQSize grid) final;
    void drawMeshThreadgroupsWithIndirectBuffer(NYQBuffer& indirectBuffer, uint64_t indirectBufferOffset,
                                                NYQSize objectGroup, NYQSize meshGroup) final;
    // The range of commands is in `rangeBuffer`, so its values are not known here and are not
    // checked.
    void executeCommandsInBuffer(NYQIndirectCommandBuffer& commands, NYQBuffer& rangeBuffer, uint64_t offset) final {
        whileEncoding([&] {
            _impl->executeCommandsInBufferCommon(commands, {.inBuffer = BufferPosition::in(rangeBuffer, offset)});
        });
    }

    void setTessellationFactorBuffer(NYQBuffer* buffer, uint64_t offset, uint64_t instanceStride) final;
    void setTessellationFactorScale(float scale) final;
    void drawIndexedPatches(uint64_t controlPoints, uint64_t patchStart, uint64_t patchCount,
                            NYQBuffer* patchIndexBuffer, uint64_t patchIndexBufferOffset,
                            NYQBuffer* controlPointIndexBuffer, uint64_t controlPointIndexBufferOffset,
                            uint64_t instanceCount, uint64_t baseInstance) final;
    // The patch and instance numbers come from the indirect buffer; the control points are still
    // given directly.
    void drawIndexedPatches(uint64_t controlPoints, NYQBuffer* patchIndexBuffer, uint64_t patchIndexBufferOffset,
                            NYQBuffer* controlPointIndexBuffer, uint64_t controlPointIndexBufferOffset,
                            NYQBuffer& indirectBuffer, uint64_t indirectBufferOffset) final;

    // Ordering and counters.

    void textureBarrier() final {
        // Makes later vertex work wait for earlier fragment work, so that a vertex stage can read
        // what fragments wrote.
        whileEncoding([&] { _impl->memoryBarrier(NYQRenderStageFragment, NYQRenderStageVertex); });
    }
    void memoryBarrierWithScope(NYQBarrierScope scope, NYQRenderStages afterStages, NYQRenderStages beforeStages) final;
    // The resources are ignored: the barrier depends on the stages alone and is the same whichever
    // resources are listed.
    void memoryBarrierWithResources(Many<NYQResource>, NYQRenderStages afterStages,
                                    NYQRenderStages beforeStages) final {
        whileEncoding([&] { _impl->memoryBarrier(afterStages, beforeStages); });
    }
    // Visibility is fixed to the device, as this call gives the application no way to choose it.
    void barrierAfterQueueStages(NYQStages afterQueueStages, NYQStages beforeStages) final {
        whileEncoding(
            [&] { _impl->barrierAfterQueueStages(afterQueueStages, beforeStages, NYQ4VisibilityOptionDevice); });
    }
    void updateFence(NYQFence* fence, NYQRenderStages afterStages) final {
        whileEncoding([&] { _impl->updateFence(fence, afterStages); });
    }
    void waitForFence(NYQFence* fence, NYQRenderStages beforeStages) final {
        whileEncoding([&] { _impl->waitForFence(fence, beforeStages); });
    }
    // Sampling at a point within the pass is refused, and none of the arguments are used. Sample
    // locations for whole stages go through the five-argument call below.
    void sampleCountersInBuffer(NYQCounterSampleBuffer*, uint64_t, bool) final {
        whileEncoding([&] { _impl->refuseCounterSample("Render"); });
    }
    bool setNYQCounterSampleLocationWithBuffer(NYQCounterSampleBuffer* buffer, uint32_t vertexStart, uint32_t vertexEnd,
                                               uint32_t fragmentStart, uint32_t fragmentEnd) final {
        // The four indices are passed in pairs, start and end for vertex, then start and end for
        // fragment, and the result goes back to the caller.
        return whileEncoding([&] {
            return _impl->setCounterSampleLocation(buffer, {vertexStart, vertexEnd, fragmentStart, fragmentEnd});
        });
    }
    bool setNYQCounterSampleLocationWithBuffer(NYQCounterSampleBuffer*, uint32_t, uint32_t, uint32_t) final;

    // Does not call invoke(), since profiling tools do not count tile dispatches that have a condition.
    void dispatchThreadsPerTile(NYQSize threadsPerTile, NYQTileCondition) final {
        // The condition is ignored, so the dispatch is encoded whatever it says.
        whileEncoding([&] { _impl->dispatchThreadsPerTile(threadsPerTile); });
    }
    void dispatchThreadsPerTile(NYQSize threadsPerTile, NYQRegion region, uint32_t renderTargetArrayIndex,
                                NYQTileCondition) final {
        whileEncoding([&] { _impl->dispatchWarpedThreads(threadsPerTile, region, renderTargetArrayIndex); });
    }

private:
    /// The arguments of initWithoutBeginning(), until the encoder begins or ends.
    struct Beginning {
        // Also serves as the mark of a waiting encoder: null means that nothing is due.
        ZQVQ7TFamilyCommandBuffer* commandBuffer = nullptr;
        // Borrowed, and not read until begin() runs.
        const NYQRenderPassDescriptor* descriptor = nullptr;
        uint64_t subEncoderIndex = 0;
        // Borrowed. If it is null, begin() makes a framebuffer that the encoder owns.
        Framebuffer* framebuffer = nullptr;
        // Set when a late start fails. It stops further attempts, while the command buffer above
        // stays set so that the encoder still counts as open.
        bool hasFailed = false;
    };

    bool beginsNow(const char* call) final;
    // Serves both ways of starting, so it reads its arguments from `beginning` and not from
    // `due_`.
    bool begin(const Beginning& beginning);

    // Needs `_impl`, so callers test isEncoding() first. The cast relies on Stage and RenderStage
    // having the same values for the same stages.
    StageBindings& bindings(Stage stage) const { return _impl->stage(static_cast<RenderStage>(stage)); }

    // These overrides are private because calls reach them through the base class, which passes
    // the stage as an argument.
    void setBytes(Stage stage, Bytes bytes, uint64_t stride, uint64_t index) final;
    void setBuffer(Stage stage, NYQBuffer* buffer, uint64_t offset, uint64_t stride, uint64_t index) final;
    void setBufferOffset(Stage stage, uint64_t offset, uint64_t stride, uint64_t index) final;
    void setBuffers(Stage stage, Many<NYQBuffer> buffers, Numbers offsets, Numbers strides, uint64_t first) final;
    void setTextures(Stage stage, Many<NYQTexture> textures, uint64_t first) final;
    void setSamplerStates(Stage stage, Many<NYQSamplerState> samplers, uint64_t first) final;
    void setSamplerStates(Stage stage, Many<NYQSamplerState> samplers, Clamps lodMinClamps, Clamps lodMaxClamps,
                          uint64_t first) final;
    void setVisibleFunctionTables(Stage stage, Many<NYQVisibleFunctionTable> tables, uint64_t first) final;
    void setIntersectionFunctionTables(Stage stage, Many<NYQIntersectionFunctionTable> tables, uint64_t first) final;
    void setAccelerationStructure(Stage stage, NYQAccelerationStructure* structure, uint64_t index) final;

    // Must run before the render pass ends, while the framebuffer can still take store actions.
    void settleStoreActions(const NYQRenderPassDescriptor* nextPass);
    bool canResolveTo(const NYQTexture& texture, uint64_t slice, uint64_t depthPlane, uint64_t level);
    void setResolveTexture(uint32_t attachment, NYQTexture& texture, uint64_t slice, uint64_t depthPlane,
                           uint64_t level, std::optional<bool> flipY = {});

    // Stays empty in an encoder that begins in initWithCommandBuffer().
    Beginning due_;
};

}  // namespace ZQV
