// The driver's fences and events.
#pragma once

#include "hardware/commands/zqvs_kernel_command.h"
#include "platform/system/long_wait.h"

#include <nyxel/sync.h>

#include <condition_variable>
#include <mutex>
#include <optional>
#include <vector>

namespace nyxel {

class TravikChannel;
class TravikDevice;

/// Assigns the 16-bit indices by which the kernel knows one device's fences.
class TravikFenceIndices final : public NYQObject {
public:
    std::optional<uint16_t> take();
    void giveBack(uint16_t index);

private:
    std::mutex lock_;
    std::vector<uint16_t> returned_;
    uint32_t next_ = 0;
};

class TravikNyxelFence final : public NYQFence {
public:
    static Ref<TravikNyxelFence> create(TravikDevice& device);
    ~TravikNyxelFence() override { indices_->giveBack(_fenceIndex); }

    const uint16_t _fenceIndex;

private:
    TravikNyxelFence(TravikDevice& device, uint16_t index);

    Ref<TravikFenceIndices> indices_;
};

inline uint16_t TravikFenceIndex(const NYQFence& fence) {
    return static_cast<const TravikNyxelFence&>(fence)._fenceIndex;
}

/// The class of all events, even of those that applications can't share.
class TravikNyxelEvent : public NYQSharedEvent {
public:
    explicit TravikNyxelEvent(TravikDevice& device);

    const uint32_t _eventName;  ///< The kernel's number for the event.

    uint64_t signaledValue() const override;
    void setSignaledValue(uint64_t value) override;
    bool waitUntilSignaledValue(uint64_t value, uint64_t timeoutMS) override;

    /// Raises the event to `value`. Adds to `resumed` all channels whose wait is then over, and the caller must resume
    /// them.
    void signal(uint64_t value, std::vector<Ref<TravikChannel>>& resumed);
    /// Resumes the channel once the event reaches the value. Returns false, and does nothing, if it already has.
    bool deferUntil(uint64_t value, TravikChannel& channel);

    // The following methods fill in the arguments of a kernel command and return its type.
    virtual ZQV::KernelCommandType _encodeTravikKernelWaitEventCommandArgs(ZQV::EventCommandArgs& args, uint64_t value,
                                                                           uint32_t timeout) const;
    ZQV::KernelCommandType _encodeTravikKernelSignalEventCommandArgs(ZQV::EventCommandArgs& args, uint64_t value) const;
    ZQV::KernelCommandType _encodeTravikKernelSignalEventAgentCommandArgs(ZQV::EventCommandArgs& args, uint64_t value,
                                                                          uint32_t agentMask) const;

private:
    struct Deferred {
        uint64_t value;
        Ref<TravikChannel> channel;
    };

    mutable std::mutex lock_;
    std::condition_variable signaled_;
    uint64_t value_ = 0;
    std::vector<Deferred> deferred_;
};

/// Reports a wait for an event if it takes long.
class TravikEventWait {
public:
    TravikEventWait(const char* who, const TravikNyxelEvent& event, uint64_t value)
        : who_(who), event_(event), value_(value) {}

    std::string operator()() const;

private:
    const char* const who_;
    const TravikNyxelEvent& event_;
    const uint64_t value_;
    const sys::LongWait longWait_{*this};
};

/// Returns false, with a report, if the event is null. Also reports the value 0, which has no effect.
bool TravikCheckSignal(const NYQEvent* event, uint64_t value, const char* call = __builtin_FUNCTION());

/// The base class of late-evaluated events, whose value the GPU reads only when it reaches a wait for them.
class _TravikNyxelNYQLateEvalEvent : public TravikNyxelEvent {
public:
    using TravikNyxelEvent::TravikNyxelEvent;
};

}  // namespace nyxel
