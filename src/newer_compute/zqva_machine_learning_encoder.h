// The machine-learning encoder. The platform does the work: the driver only orders it against the GPU's other work.
#pragma once

#include "platform/travik/commands/compute_encoder.h"
#include "submission/zqva_context.h"
#include "submission/zqva_newer_command_buffer.h"
#include "support/zqvs_misuse.h"

namespace ZQV {

// The two events around a pass. The first value and port belong to the event that is signalled,
// the second ones to the event that is waited for.
struct ZQVMachineLearningCommandRec {
    uint64_t firstValue;
    uint64_t secondValue;
    uint32_t firstEventPort;
    uint32_t secondEventPort;
};
// The record takes 8 + 8 + 4 + 4 = 24 bytes, which leaves 200 for the head. A new field changes
// the segment's size and trips this check.
static_assert(sizeof(SegmentHead) + sizeof(ZQVMachineLearningCommandRec) == 224);

// The driver's state for one pass. The constructor opens its command and endMLPass() closes it, so
// endMLPass() must be called once, at the end.
class MLContext : public ContextCommon {
public:
    explicit MLContext(const EncoderLinks& links);

    void endMLPass(const ZQVMachineLearningCommandRec& events);

    // Filled while the encoder is open, and written to the command in endMLPass().
    FenceList waitFences, updateFences;
};

class ZQVQ7TFamilyMLContext final : public TravikNyxel4MachineLearningCommandEncoder {
public:
    bool initWithCommandBuffer(ZQVQ7TFamilyCommandBuffer_nyqnext& commandBuffer);

    void barrierAfterQueueStages(NYQStages afterQueueStages, NYQStages beforeStages,
                                 NYQ4VisibilityOptions options) override {
        // _impl is null once encoding has ended, so it is touched only inside the lambda.
        whileEncoding([&] { _impl->barriers.addBackFacingBarrier(afterQueueStages, beforeStages, options); });
    }
    void barrierAfterStages(NYQStages afterStages, NYQStages beforeQueueStages,
                            NYQ4VisibilityOptions options) override {
        whileEncoding([&] { _impl->barriers.addFrontFacingBarrier(afterStages, beforeQueueStages, options); });
    }
    /// Does nothing: an encoder's work runs in order anyway.
    void barrierAfterEncoderStages(NYQStages, NYQStages, NYQ4VisibilityOptions) override {}

    void updateFence(NYQFence* fence, NYQStages) override {
        if (isEncoding() && checkObject(fence, "fence")) {
            // The list keeps just the fence's index, so the object itself is retained separately.
            // The stages are ignored: the fence applies to the pass as a whole.
            _impl->retainObject(fence);
            _impl->updateFences.insertFence(TravikFenceIndex(*fence));
        }
    }
    void waitForFence(NYQFence* fence, NYQStages) override {
        if (isEncoding() && checkObject(fence, "fence")) {
            _impl->retainObject(fence);
            _impl->waitFences.insertFence(TravikFenceIndex(*fence));
        }
    }

    // Without events from the caller, the encoder's own event serves for both, told apart by its
    // start and end values.
    void endEncoding() override { endEncodingWithSignalEvent(&event(), &event(), kStartEventValue, kEndEventValue); }
    void endEncodingWithSignalEvent(const NYQEvent* signalEvent, const NYQEvent* waitEvent, uint64_t signalValue,
                                    uint64_t waitValue) override;

private:
    Lent<MLContext> _impl;
};

}  // namespace ZQV
