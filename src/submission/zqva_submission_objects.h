// Deadline profiles, the debug encoder, and events whose value the GPU reads only when it reaches a wait for them.
#pragma once

#include "platform/travik/commands/command_encoder.h"
#include "platform/travik/commands/sync.h"

#include <nyxel/debug_encoder.h>

namespace ZQV {

/// Registered with the kernel while it exists. Command buffers send their deadline with the profile's identifier.
class ZQVQ7TFamilyDeadlineProfile final : public NYQDeadlineProfile {
public:
    static Ref<ZQVQ7TFamilyDeadlineProfile> create(TravikDevice& device, uint64_t executionSize);
    ~ZQVQ7TFamilyDeadlineProfile() override;

    uint64_t executionSize() const override { return executionSize_; }
    uint32_t identifier() const { return identifier_; }

private:
    KernexConnect kernel_ = nullptr;
    uint64_t executionSize_ = 0;
    uint32_t identifier_ = 0;  ///< 0 if the kernel has refused the profile.
};

using TravikNyxelDebugCommandEncoder = TravikNyxelCommandEncoder<NYQDebugCommandEncoder>;

/// Accepts every request without effect, since this GPU has neither captures nor dumps.
class ZQVQ7TFamilyDebugContext final : public TravikNyxelDebugCommandEncoder {
public:
    static Ref<ZQVQ7TFamilyDebugContext> create(TravikNyxelCommandBuffer& commandBuffer);

    void startCapture(std::string_view, std::string_view) override {}
    void stopCapture(std::string_view) override {}
    uint32_t getLastStartStopCaptureResult() const override { return 0; }
    void dumpBuffer(NYQBuffer*, std::string_view) override {}
    void dumpTexture(NYQTexture*, std::string_view, bool) override {}
    void postFinishEvent(std::string_view) override {}
};

class ZQVQ7TFamilyLateEvalEvent final : public _TravikNyxelNYQLateEvalEvent {
public:
    using _TravikNyxelNYQLateEvalEvent::_TravikNyxelNYQLateEvalEvent;

    KernelCommandType _encodeTravikKernelWaitEventCommandArgs(EventCommandArgs& args, uint64_t value,
                                                              uint32_t timeout) const override {
        args = {_eventName, timeout, value};
        return KernelCommandType::WaitLateEvalEvent;
    }
};

}  // namespace ZQV
