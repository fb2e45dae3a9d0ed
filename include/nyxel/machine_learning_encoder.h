// Places work of the platform's machine-learning engine in a command buffer. Events synchronise it with the GPU.
#pragma once

#include <nyxel/command_encoder.h>

namespace nyxel {

class NYQ4MachineLearningCommandEncoder : public NYQ4CommandEncoder {
public:
    // Not for applications, but for tools and the Nyxel framework.

    /// The GPU signals `signalEvent` to start the machine-learning engine, which signals `waitEvent` when it is done.
    virtual void endEncodingWithSignalEvent(const NYQEvent* signalEvent, const NYQEvent* waitEvent,
                                            uint64_t signalValue, uint64_t waitValue) = 0;
};

}  // namespace nyxel
