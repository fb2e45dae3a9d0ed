// The parallel render encoder, with which several threads encode one pass. Each has a sub-encoder with a command buffer
// of its own. At the end, the parts are joined, and their commands copied into the application's command buffer.
#pragma once

#include "platform/system/work_queue.h"
#include "platform/travik/commands/parallel_render_encoder.h"
#include "render/encoder/zqva_render_encoder.h"

namespace ZQV {

class ZQVQ7TFamilyThreadedRenderPass final : public TravikNyxelParallelRenderCommandEncoder {
public:
    ~ZQVQ7TFamilyThreadedRenderPass() override { destroyImpl(); }

    bool initWithCommandBuffer(ZQVQ7TFamilyCommandBuffer& commandBuffer, const NYQRenderPassDescriptor& descriptor);

    Ref<NYQRenderCommandEncoder> renderCommandEncoder() override;
    Ref<NYQRenderCommandEncoder> sampledRenderCommandEncoderWithProgramInfoBuffer(void* programInfoBuffer,
                                                                                  uint64_t capacity) override;
    void endEncoding() override;

    void setColorStoreAction(NYQStoreAction action, uint64_t index) override;
    void setDepthStoreAction(NYQStoreAction action) override;
    void setStencilStoreAction(NYQStoreAction action) override;
    bool isMemorylessRender() const override {
        return whileEncoding([&] { return framebuffer_->anyMemoryless(); });
    }

    bool separateCommits() const override { return _separateCommits; }
    void setSeparateCommits(bool separate) override { _separateCommits = separate; }

    // No effect on a parallel encoder, only on its sub-encoders.
    void barrierAfterQueueStages(NYQStages, NYQStages) override {}
    void filterCounterRangeWithFirstBatch(uint32_t, uint32_t, uint32_t) override {}
    bool setNYQCounterSampleLocationWithBuffer(NYQCounterSampleBuffer*, uint32_t, uint32_t) override { return false; }

private:
    template <class Encoder, class... Arguments>
    Ref<NYQRenderCommandEncoder> newSubEncoder(const Arguments&... arguments);
    void endForgottenSubEncoders();
    bool settleFailedSubEncoders();
    void commit();
    void destroyImpl();
    void setStoreAction(uint32_t attachment, NYQStoreAction action);

    Ref<sys::WorkQueue> dispatchQueue;
    /// Shared by the sub-encoders' threads, so it must not change until all of them have ended.
    Pooled<Framebuffer> framebuffer_;
    PassDecisions decisions_;
    UsageWords usage_{Usage::ParallelRender};
    /// Has the same order as the sub command buffers. Only changed on `dispatchQueue`.
    std::vector<Ref<ZQVQ7TFamilyRenderContext>> _subRenderCommandEncoderObjects;
    bool _separateCommits = false;
};

}  // namespace ZQV
