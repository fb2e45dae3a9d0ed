// Places work of the platform's machine-learning engine in a command buffer. Events pass control from the GPU to that
// engine and back.
#pragma once

#include <nyxel/command_encoder.h>

namespace nyxel {

class NYQ4MachineLearningCommandEncoder : public NYQ4CommandEncoder {
public:
    // For tools and the framework.

    /// Like endEncoding(), but with these events instead of the encoder's own.
    virtual void endEncodingWithSignalEvent(const NYQEvent* signalEvent, const NYQEvent* waitEvent,
                                            uint64_t signalValue, uint64_t waitValue) = 0;
};

}  // namespace nyxel
