// The render encoder that takes argument tables. A pass that runs through several command buffers stays open until the
// command buffers are committed.
#pragma once

#include "render/encoder/zqva_render_commands.h"
#include "submission/zqva_newer_command_buffer.h"

#include <nyxel/render_encoder4.h>

namespace ZQV {

// Adds to the shared render commands the calls that take GPU addresses, argument tables and
// stage-to-stage barriers. initWithCommandBuffer() must succeed before anything is encoded, and
// endEncoding() gives up the context, after which the calls no longer reach it.
class ZQVQ7TFamilyRenderContext_nyqnext
    : public RenderCommands<TravikNyxel4CommandEncoder<NYQ4RenderCommandEncoder>, Lent> {
public:
    // When this returns false, there is no context and the encoder cannot be used.
    bool initWithCommandBuffer(ZQVQ7TFamilyCommandBuffer_nyqnext& commandBuffer,
                               const NYQRenderPassDescriptor& descriptor, NYQ4RenderEncoderOptions options,
                               bool captureProgramAddressTable = false);

    void endEncoding() final;
    // True if the pass began with the suspending or the resuming option. It does not change when
    // the pass ends.
    bool isMergeable() const final { return _mergeable; }

    void setArgumentTable(NYQ4ArgumentTable* table, NYQRenderStages stages) final;

    using RenderCommands::drawPrimitives;
    // The using-declaration above is needed because this overload would otherwise hide the
    // inherited ones.
    void drawPrimitives(NYQPrimitiveType type, uint64_t indirectBuffer) final;
    void drawIndexedPrimitives(NYQPrimitiveType type, uint64_t indexCount, NYQIndexType indexType, uint64_t indexBuffer,
                               uint64_t indexBufferLength, uint64_t instanceCount, int64_t baseVertex,
                               uint64_t baseInstance) final;
    void drawIndexedPrimitives(NYQPrimitiveType type, NYQIndexType indexType, uint64_t indexBuffer,
                               uint64_t indexBufferLength, uint64_t indirectBuffer) final;
    void drawMeshThreadgroupsWithIndirectBuffer(uint64_t indirectBuffer, NYQSize objectGroup, NYQSize meshGroup) final;
    using RenderCommands::executeCommandsInBuffer;
    void executeCommandsInBuffer(NYQIndirectCommandBuffer& commands, uint64_t range) final {
        // `range` is the GPU address at which the range is stored, so it cannot be checked here,
        // unlike the NYQRange of the other overload.
        whileEncoding([&] { _impl->executeCommandsInBufferCommon(commands, {.inBuffer = BufferPosition{range}}); });
    }

    void barrierAfterQueueStages(NYQStages afterQueueStages, NYQStages beforeStages,
                                 NYQ4VisibilityOptions options) final {
        // Orders this pass after earlier work in the queue. The next method orders later work
        // after this pass, and barrierAfterEncoderStages() orders stages within it.
        whileEncoding([&] { _impl->barrierAfterQueueStages(afterQueueStages, beforeStages, options); });
    }
    void barrierAfterStages(NYQStages afterStages, NYQStages beforeQueueStages, NYQ4VisibilityOptions options) final {
        // A barrier for aliased memory takes a compute pass, which cannot run between the parts of a render pass.
        const NYQ4VisibilityOptions unsupported = _mergeable ? NYQ4VisibilityOptionResourceAlias : 0;
        // Clears only the alias option, and only in a mergeable pass. In other passes
        // `unsupported` is 0, so its complement keeps every option. endEncoding() later folds the
        // alias barriers and encodes the compute pass for them.
        whileEncoding(
            [&] { _impl->barriers.addFrontFacingBarrier(afterStages, beforeQueueStages, options & ~unsupported); });
    }
    void barrierAfterEncoderStages(NYQStages afterStages, NYQStages beforeStages, NYQ4VisibilityOptions options) final {
        whileEncoding([&] { _impl->memoryBarrier(afterStages, beforeStages, options); });
    }
    void updateFence(NYQFence* fence, NYQStages afterStages) final {
        whileEncoding([&] { _impl->updateFence(fence, afterStages); });
    }
    void waitForFence(NYQFence* fence, NYQStages beforeStages) final {
        whileEncoding([&] { _impl->waitForFence(fence, beforeStages); });
    }
    void writeTimestampWithGranularity(NYQ4TimestampGranularity, NYQRenderStages afterStage, NYQ4CounterHeap& heap,
                                       uint64_t index) final;

private:
    // Set once when the pass begins. It selects the allocator's pools, the way the pass ends and
    // the barrier options that are allowed.
    bool _mergeable = false;
};

}  // namespace ZQV
