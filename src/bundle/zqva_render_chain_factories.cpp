// The parallel, sampled and newer render encoders, and the commit that merges the newer ones.
#include "bundle/zqva_command_buffers.h"
#include "render/encoder/zqva_parallel_render_encoder.h"
#include "render/encoder/zqva_render_merge.h"
#include "render/encoder/zqva_sampled_render_encoder.h"

namespace ZQV {

// The classic generation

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

// The newer generation

Ref<NYQ4RenderCommandEncoder> ZQVQ7TCommandBuffer_nyqnext::renderCommandEncoderWithDescriptor(
    const NYQRenderPassDescriptor& descriptor, NYQ4RenderEncoderOptions options) {
    return newOnlyEncoder<ZQVQ7TFamilyRenderContext_nyqnext>(descriptor, options);
}

Ref<NYQ4RenderCommandEncoder> ZQVQ7TCommandBuffer_nyqnext::sampledRenderCommandEncoderWithDescriptor(
    const NYQRenderPassDescriptor& descriptor, void* programInfoBuffer, uint32_t capacity) {
    checkNoProgramInfoBuffer(programInfoBuffer, capacity);
    return newOnlyEncoder<ZQVQ7TFamilySampledRenderContext_nyqnext>(descriptor, NYQ4RenderEncoderOptions{});
}

void ZQVQ7TCommandBuffer_nyqnext::commitEncoder() {
    endMergeableRender(*this);
    ZQVQ7TFamilyCommandBuffer_nyqnext::commitEncoder();
}

void ZQVQ7TCommandQueue_nyqnext::commit(std::span<NYQ4CommandBuffer* const> commandBuffers,
                                        const NYQ4CommitOptions* options) {
    const auto canBeCommitted = [](NYQ4CommandBuffer* commandBuffer) {
        return static_cast<ZQVQ7TFamilyCommandBuffer_nyqnext&>(*commandBuffer).checkCanBeCommitted();
    };
    if (std::ranges::all_of(commandBuffers, canBeCommitted)) {
        mergeRenderEncoders(commandBuffers, preCommit(options).get(), *this);
    }
}

}  // namespace ZQV
