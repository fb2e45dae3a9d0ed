// Creates parallel and sampled render encoders, and all render encoders of `NYQ4CommandBuffer`. Also commits
// `NYQ4CommandBuffer`s, and joins the parts of render passes that run through several of them.
#include "bundle/zqva_command_buffers.h"
#include "platform/system/log.h"
#include "render/encoder/zqva_parallel_render_encoder.h"
#include "render/encoder/zqva_render_merge.h"
#include "render/encoder/zqva_sampled_render_encoder.h"
#include "support/zqvs_misuse.h"

namespace ZQV {

Ref<NYQParallelRenderCommandEncoder> ZQVQ7TCommandBuffer::parallelRenderCommandEncoderWithDescriptor(
    const NYQRenderPassDescriptor& descriptor) {
    if (!checkCanBeginEncoder()) {
        return nullptr;
    }
    commitEncoder();
    return newEncoder<ZQVQ7TFamilyThreadedRenderPass>(*this, descriptor);
}

Ref<NYQRenderCommandEncoder> ZQVQ7TCommandBuffer::sampledRenderCommandEncoderWithDescriptor(
    const NYQRenderPassDescriptor& descriptor, void* programInfoBuffer, uint32_t capacity) {
    if (!checkCanBeginSampledEncoder("Render")) {
        return nullptr;
    }
    commitEncoder();
    return newEncoder<ZQVQ7TFamilySampledRenderContext>(*this, descriptor, /*subEncoderIndex=*/0u,
                                                        /*framebuffer=*/nullptr,
                                                        ProgramInfoRing{programInfoBuffer, capacity});
}

Ref<NYQ4RenderCommandEncoder> ZQVQ7TCommandBuffer_nyqnext::renderCommandEncoderWithDescriptor(
    const NYQRenderPassDescriptor& descriptor, NYQ4RenderEncoderOptions options) {
    return newOnlyEncoder<ZQVQ7TFamilyRenderContext_nyqnext>(descriptor, options);
}

Ref<NYQ4RenderCommandEncoder> ZQVQ7TCommandBuffer_nyqnext::sampledRenderCommandEncoderWithDescriptor(
    const NYQRenderPassDescriptor& descriptor, void* programInfoBuffer, uint32_t capacity) {
    checkNoProgramInfoBuffer(programInfoBuffer, capacity);
    return newOnlyEncoder<ZQVQ7TFamilySampledRenderContext_nyqnext>(descriptor, NYQ4RenderEncoderOptions{});
}

void ZQVQ7TCommandQueue_nyqnext::commit(std::span<NYQ4CommandBuffer* const> commandBuffers,
                                        const NYQ4CommitOptions* options) {
    const auto take = [&](size_t index) {
        NYQ4CommandBuffer* const commandBuffer = commandBuffers[index];
        if (!checkObject(commandBuffer, "command buffer", "commit")) {
            return false;
        }
        if (std::ranges::count(commandBuffers.first(index), commandBuffer) != 0) {
            sys::reportFailure("A command buffer is named twice in one commit");
            return false;
        }
        return static_cast<ZQVQ7TFamilyCommandBuffer_nyqnext*>(commandBuffer)->takeForCommit();
    };
    for (size_t index = 0; index < commandBuffers.size(); ++index) {
        if (!take(index)) {
            for (NYQ4CommandBuffer* taken : commandBuffers.first(index)) {
                static_cast<ZQVQ7TFamilyCommandBuffer_nyqnext*>(taken)->giveBackUncommitted();
            }
            return;
        }
    }
    mergeRenderEncoders(commandBuffers, preCommit(options).get(), *this);
}

}  // namespace ZQV
