// The encoder through which tools ask a driver for captures and dumps in the middle of a command buffer.
#pragma once

#include <nyxel/command_encoder.h>

namespace nyxel {

class NYQDebugCommandEncoder : public NYQCommandEncoder {
public:
    virtual void startCapture(std::string_view settings = {}, std::string_view from = {}) = 0;
    virtual void stopCapture(std::string_view name = {}) = 0;
    virtual uint32_t getLastStartStopCaptureResult() const = 0;
    virtual void dumpBuffer(NYQBuffer* buffer, std::string_view name = {}) = 0;
    virtual void dumpTexture(NYQTexture* texture, std::string_view name = {}, bool glMode = false) = 0;
    virtual void postFinishEvent(std::string_view name = {}) = 0;
};

}  // namespace nyxel
