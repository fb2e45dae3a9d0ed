/*
 * Starts, feeds and ends one render pass whose draws name their buffers by GPU address. The pass
 * gets a framebuffer and then a context built on it, both from the command buffer's allocator, and
 * the later calls encode through that context. A pass that suspends or resumes takes another path
 * at both ends: its store actions are handed to the context as separate decisions, and at the end
 * the command buffer keeps the context and framebuffer instead of the pass being finished here.
 */
#include "render/encoder/zqva_newer_render_encoder.h"

namespace ZQV {
namespace {

// Suspending alone gives the first part and resuming alone the last. With both options set the
// part is in the middle, so it is a parallel part but neither first nor last. With neither, all
// three flags are false.
PassRole roleOf(NYQ4RenderEncoderOptions options) {
    const bool suspends = options & NYQ4RenderEncoderOptionSuspending;
    const bool resumes = options & NYQ4RenderEncoderOptionResuming;
    return {.isParallelSubEncoder = suspends || resumes,
            .isFirstSubEncoder = suspends && !resumes,
            .isLastSubEncoder = resumes && !suspends};
}

}  // namespace

bool ZQVQ7TFamilyRenderContext_nyqnext::initWithCommandBuffer(ZQVQ7TFamilyCommandBuffer_nyqnext& commandBuffer,
                                                              const NYQRenderPassDescriptor& descriptor,
                                                              NYQ4RenderEncoderOptions options,
                                                              bool captureProgramAddressTable) {
    commandBuffer.commitEncoder();
    if (!TravikCommandEncoder::initWithCommandBuffer(commandBuffer)) {
        return false;
    }
    const PassRole role = roleOf(options);
    // Must be set before the allocations, because it picks their pools and decides whether the
    // store actions are taken out of the framebuffer's configuration.
    _mergeable = role.isParallelSubEncoder;

    ZQVQ7TFamilyCommandAllocator_nyqnext& allocator = commandBuffer.allocator();
    // Stays empty for an ordinary pass, for which newFramebuffer() gets a null pointer, so the
    // loop at the end then has nothing to replay.
    PassDecisions storeActions;
    _framebuffer =
        newFramebuffer(_mergeable ? allocator.framebufferChunks : allocator.framebufferBlock, commandBuffer, descriptor,
                       commandBuffer.core().options.loadStorePatchMode(), _mergeable ? &storeActions : nullptr);
    // The configuration refers to the framebuffer, so the context can only be made after it. If
    // there is no framebuffer, `_impl` stays null, and the one check below covers both failures.
    if (_framebuffer) {
        const RenderContextConfig config{CommandEncoding::Newer, *_framebuffer, descriptor, role,
                                         captureProgramAddressTable};
        _impl = (_mergeable ? allocator.renderChunks : allocator.encoderBlock)
                    .make<RenderContext>(commandBuffer.linksFor(*this), config);
    }
    if (!_impl) {
        // Without a context, endEncoding() runs only the base class's part, which closes the
        // encoder that the base class has already started.
        endEncoding();
        return false;
    }
    std::ranges::for_each(storeActions, [this](const PassDecision& decision) { _impl->decide(decision); });
    return true;
}

void ZQVQ7TFamilyRenderContext_nyqnext::endEncoding() {
    if (!_impl) {
        return TravikCommandEncoder::endEncoding();
    }
    // Held by a reference because it is used again after the base class has ended the encoder.
    const Ref owner(static_cast<ZQVQ7TFamilyCommandBuffer_nyqnext*>(commandBuffer()));
    // Taken as a value while the context still exists, since the barrier is encoded after
    // destroyImpl().
    const StageBarrier owed = _impl->barriers.foldAliasBarriers();
    // A mergeable pass is left open, as another part may continue it.
    if (!_mergeable) {
        _impl->endRenderPass();
    }
    // Must be read before `_impl` is moved or destroyed. commandBatchIdOffset() returns it after
    // the pass has ended.
    _user_draw_token_offset = _impl->linkPatchCount();
    if (_mergeable) {
        _impl->detachFromEncoder();
        // The context and its framebuffer move together, since the context was built on this
        // framebuffer.
        owner->keepMergeableRender(std::move(_impl), std::move(_framebuffer));
    }
    destroyImpl();
    TravikCommandEncoder::endEncoding();

    // Later work may use this pass's memory through other resources. A barrier for such work takes an empty compute
    // pass, which invalidates the caches.
    if (!owed.empty()) {
        // The last step, so that the compute pass follows the closed render pass in the command
        // buffer.
        owner->encodeSyncCompute(owed, owed);
    }
}

void ZQVQ7TFamilyRenderContext_nyqnext::setArgumentTable(NYQ4ArgumentTable* table, NYQRenderStages stages) {
    if (!isEncoding()) {
        return;
    }
    // The mask drops bits that are no render stages. Each bit left is a stage's index, so a mask
    // of 0b101 sets the table for stages 0 and 2.
    for (const unsigned stage : SetBits(stages & kAllRenderStages)) {
        _impl->stage(static_cast<RenderStage>(stage)).setArgumentTable(table);
    }
}

void ZQVQ7TFamilyRenderContext_nyqnext::drawPrimitives(NYQPrimitiveType type, uint64_t indirectBuffer) {
    // The counts are in the GPU buffer, so there are no numbers to check here as in the direct
    // draw.
    invoke([&] { _impl->drawPrimitives(type, BufferPosition{indirectBuffer}); });
}

void ZQVQ7TFamilyRenderContext_nyqnext::drawIndexedPrimitives(NYQPrimitiveType type, uint64_t indexCount,
                                                              NYQIndexType indexType, uint64_t indexBuffer,
                                                              uint64_t indexBufferLength, uint64_t instanceCount,
                                                              int64_t baseVertex, uint64_t baseInstance) {
    encodeIndexedDraw(type, IndexBuffer::at(indexType, indexBuffer, indexBufferLength), indexCount, instanceCount,
                      baseVertex, baseInstance);
}

void ZQVQ7TFamilyRenderContext_nyqnext::drawIndexedPrimitives(NYQPrimitiveType type, NYQIndexType indexType,
                                                              uint64_t indexBuffer, uint64_t indexBufferLength,
                                                              uint64_t indirectBuffer) {
    invoke([&] {
        _impl->drawIndexedPrimitives(type, IndexBuffer::at(indexType, indexBuffer, indexBufferLength),
                                     BufferPosition{indirectBuffer});
    });
}

void ZQVQ7TFamilyRenderContext_nyqnext::drawMeshThreadgroupsWithIndirectBuffer(uint64_t indirectBuffer,
                                                                               NYQSize objectGroup, NYQSize meshGroup) {
    invokeMesh([&](HWGeometryPipelineContext& geometry) {
        geometry.drawMeshThreadgroupsWithIndirectBuffer(BufferPosition{indirectBuffer}, objectGroup, meshGroup);
    });
}

void ZQVQ7TFamilyRenderContext_nyqnext::writeTimestampWithGranularity(NYQ4TimestampGranularity,
                                                                      NYQRenderStages afterStage, NYQ4CounterHeap& heap,
                                                                      uint64_t index) {
    // The index is checked before an entry in the heap is formed from it. The granularity has no
    // effect.
    if (isEncoding() && checkIndex(index, heap.count(), "timestamps in the heap")) {
        _impl->writeTimestamp(afterStage, ZQVTimestampEntry::in(heap, index));
    }
}

}  // namespace ZQV
