// Places work of the platform's machine-learning engine in a command buffer. The GPU hands over to that engine, and
// takes over again, through events.
#pragma once

#include <nyxel/command_encoder.h>

namespace nyxel {

class NYQ4MachineLearningCommandEncoder : public NYQ4CommandEncoder {
public:
    // For tools and the framework.

    /// With these events in place of the encoder's own.
    virtual void endEncodingWithSignalEvent(const NYQEvent* signalEvent, const NYQEvent* waitEvent,
                                            uint64_t signalValue, uint64_t waitValue) = 0;
};

}  // namespace nyxel
