// What all encoders share. A command buffer has one open encoder at a time.
#pragma once

#include <nyxel/sync.h>

namespace nyxel {

class NYQCommandEncoder : public NYQDeviceObject {
public:
    /// Calls after this one are reported and do nothing. But the command buffer's next encoder may be the same object.
    virtual void endEncoding() = 0;

    // Not for applications, but for tools and the Nyxel framework.

    virtual uint64_t globalTraceObjectID() const = 0;
    /// The identifier under which the GPU reports this encoder's progress.
    virtual uint64_t getDriverUniqueID() const { return globalTraceObjectID(); }
    /// Whether the command buffer discards this encoder's work.
    virtual bool skipRender() const = 0;
};

/// An encoder of the newer interface, in which the application orders all work itself.
class NYQ4CommandEncoder : public NYQCommandEncoder {
public:
    /// This encoder's `beforeStages` wait for `afterQueueStages` of the queue's earlier work.
    virtual void barrierAfterQueueStages(NYQStages afterQueueStages, NYQStages beforeStages,
                                         NYQ4VisibilityOptions options) = 0;
    /// `beforeQueueStages` of the queue's later work wait for this encoder's `afterStages`.
    virtual void barrierAfterStages(NYQStages afterStages, NYQStages beforeQueueStages,
                                    NYQ4VisibilityOptions options) = 0;
    virtual void barrierAfterEncoderStages(NYQStages afterEncoderStages, NYQStages beforeEncoderStages,
                                           NYQ4VisibilityOptions options) = 0;

    virtual void updateFence(NYQFence* fence, NYQStages afterEncoderStages) = 0;
    virtual void waitForFence(NYQFence* fence, NYQStages beforeEncoderStages) = 0;
};

}  // namespace nyxel
