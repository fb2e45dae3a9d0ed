// The classic interface's blit encoder. Of its two back ends, only one has a command open at a time.
#pragma once

#include "blit/encoder/zqva_blit_selectors.h"
#include "blit/legacy/zqvs_legacy_blit_context.h"
#include "platform/travik/commands/command_encoder.h"
#include "submission/zqva_command_buffer.h"

namespace ZQV {

using TravikNyxelBlitCommandEncoder = TravikNyxelCommandEncoder<NYQBlitCommandEncoder>;

// Stacks the two selector templates, so one object offers both blits and sparse mappings. Those
// bases check the arguments of a call and then pass the work to route(), routeToShader() or map(),
// which this class overrides. The legacy and shader contexts sit together in one pooled State, so
// both are created and released at the same time.
class ZQVQ7TFamilyBlitContext final : public SparseMappingSelectors<BlitSelectors<TravikNyxelBlitCommandEncoder>>,
                                      public CoalescingEncoder {
public:
    bool initWithCommandBuffer(ZQVQ7TFamilyCommandBuffer& commandBuffer, const BlitCounterSamplingContextGen1& samples);
    /// Makes this ended encoder the next blit encoder of `commandBuffer`. The command that endEncoding() left open also
    /// takes the new blits.
    void reInitWithCommandBuffer(ZQVQ7TFamilyCommandBuffer& commandBuffer);

    void endEncoding() override;
    void deferredEndEncoding() override;
    bool canBeContinued() const override;
    EncoderCounterSamplingContext& counterSampling() override;

    void optimizeContentsForTexture(NYQTexture* texture, NYQReadAccessPattern pattern,
                                    NYQReadAccessor accessor) override;
    void optimizeContentsForTexture(NYQTexture* texture, NYQReadAccessPattern pattern, NYQReadAccessor accessor,
                                    uint64_t slice, uint64_t level) override;
    void invalidateCompressedTexture(NYQTexture* texture) override;
    void invalidateCompressedTexture(NYQTexture* texture, uint64_t slice, uint64_t level) override;
    // The CPU and the GPU share all memory, so there is no second copy to bring up to date.
    void synchronizeResource(NYQResource*) override {}
    void synchronizeTexture(NYQTexture*, uint64_t, uint64_t) override {}

    void getTextureAccessCounters(NYQTexture* texture, const NYQRegion& region, uint64_t mipLevel, uint64_t slice,
                                  bool resetCounters, NYQBuffer* countersBuffer,
                                  uint64_t countersBufferOffset) override;
    // A reset is a counter read without a destination: resetCounters is true and countersBuffer is
    // null. getTextureAccessCounters() therefore has to accept a null buffer when it is asked to
    // reset.
    void resetTextureAccessCounters(NYQTexture* texture, const NYQRegion& region, uint64_t mipLevel,
                                    uint64_t slice) override {
        getTextureAccessCounters(texture, region, mipLevel, slice, true, nullptr, 0);
    }

    void updateFence(NYQFence* fence) override;
    void waitForFence(NYQFence* fence) override;
    void barrierAfterQueueStages(NYQStages afterQueueStages, NYQStages beforeStages) override;

    void sampleCountersInBuffer(NYQCounterSampleBuffer* sampleBuffer, uint64_t sampleIndex, bool barrier) override;
    void resolveCounters(NYQCounterSampleBuffer* sampleBuffer, NYQRange range, NYQBuffer* destination,
                         uint64_t destinationOffset) override;
    bool setNYQCounterSampleLocationWithBuffer(NYQCounterSampleBuffer* sampleBuffer, uint32_t startIndex,
                                               uint32_t endIndex) override;
    void filterCounterRangeWithFirstBatch(uint32_t firstBatch, uint32_t lastBatch, uint32_t filterIndex) override;
    bool commandBatchIdRangeMin(uint32_t* min, uint32_t* max) override;
    uint32_t commandBatchIdOffset() const override { return 0; }

private:
    struct State {
        State(const EncoderLinks& links, const BlitCounterSamplingContextGen1& samples);

        // Must stay ahead of `shader`, whose initializer takes a reference to it. Members are
        // constructed in this order and destroyed in reverse, so the context also outlives the
        // back end that refers to it.
        ComputeContext context;
        LegacyBlitContext legacy;
        BlitContext shader{context, CommandEncoding::Classic};
    };

    // These overrides can be private although the bases declare them protected: the templates call
    // them virtually through their own class, where access is checked. Code that holds this class
    // can't bypass the argument checks by calling them directly.
    void route(const BlitCall& call, BlitWork work) override;
    void routeToShader(sys::FunctionRef<void(BlitContext&)> work) override;
    void map(sys::FunctionRef<void(SparseMapper&)> work) override;

    LegacyBlitContext& switchToLegacy();
    BlitContext& switchToShader();
    void beginShaderPass();
    void listProxy();

    Pooled<State> _impl;  ///< Null once the encoder's last command has ended.
    // Starts as true, so a new encoder counts as encoding legacy blits before switchToLegacy() or
    // switchToShader() has run.
    bool encodingLegacyBlit = true;
};

}  // namespace ZQV
