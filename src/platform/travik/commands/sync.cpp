/*
 * Implements fences, which are numbered from a pool of 16-bit indices, and events, whose value
 * only grows. An event's lock guards its value and the channels deferred on it. A signal wakes the
 * threads that wait for the event and collects the channels whose value is reached; these are
 * resumed by the caller once the lock is free. The encoding functions only fill in arguments with
 * the event's name and do not touch its value.
 */
#include "platform/travik/commands/sync.h"

#include "platform/system/log.h"
#include "platform/travik/commands/channel.h"
#include "platform/travik/device.h"
#include "support/zqvs_misuse.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cinttypes>

namespace nyxel {

using ZQV::EventCommandArgs;
using ZQV::KernelCommandType;

namespace {

// Raised before use, so the first event is named 1. All devices share the counter, which keeps
// names distinct until it wraps.
constinit std::atomic<uint32_t> lastEventName = 0;

}  // namespace

std::optional<uint16_t> TravikFenceIndices::take() {
    const std::lock_guard guard(lock_);
    if (returned_.empty()) {
        // Fresh indices end at 65535. After that only returned ones can be had, and without any,
        // create() returns null.
        return next_ <= UINT16_MAX ? std::optional(static_cast<uint16_t>(next_++)) : std::nullopt;
    }
    const uint16_t index = returned_.back();
    returned_.pop_back();
    return index;
}

void TravikFenceIndices::giveBack(uint16_t index) {
    const std::lock_guard guard(lock_);
    // Duplicates are not looked for, so an index must be given back only once, or two fences would
    // share it.
    returned_.push_back(index);
}

Ref<TravikNyxelFence> TravikNyxelFence::create(TravikDevice& device) {
    const std::optional<uint16_t> index = device.fenceIndices()->take();
    return index ? Ref<TravikNyxelFence>::adopt(new TravikNyxelFence(device, *index)) : nullptr;
}

TravikNyxelFence::TravikNyxelFence(TravikDevice& device, uint16_t index)
    : _fenceIndex(index), indices_(device.fenceIndices()) {
    setDevice(device.object());
}

TravikNyxelEvent::TravikNyxelEvent(TravikDevice& device) : _eventName(++lastEventName) {
    setDevice(device.object());
}

uint64_t TravikNyxelEvent::signaledValue() const {
    const std::lock_guard guard(lock_);
    return value_;
}

void TravikNyxelEvent::setSignaledValue(uint64_t value) {
    // A value below the current one has no effect. Only 0 is reported, as it was certainly meant to reset the event.
    if (const uint64_t reached = signaledValue(); value == 0 && reached != 0) {
        return sys::reportFailure("setSignaledValue(0) has no effect: the value only grows, and is %" PRIu64, reached);
    }
    // The channels are resumed after signal() has released the lock, so that one that calls
    // deferUntil() or signal() on this event does not block.
    std::vector<Ref<TravikChannel>> resumed;
    signal(value, resumed);
    TravikChannel::resume(std::move(resumed));
}

void TravikNyxelEvent::signal(uint64_t value, std::vector<Ref<TravikChannel>>& resumed) {
    const std::lock_guard guard(lock_);
    value_ = std::max(value_, value);
    signaled_.notify_all();
    // Moves the channels that must go on waiting to the front and keeps the order within both
    // groups. At value 6, deferred values 4, 9, 6, 5 become 9, 4, 6, 5, and the last three are
    // resumed in that order.
    const auto first =
        std::ranges::stable_partition(deferred_, [this](const Deferred& each) { return each.value > value_; }).begin();
    std::ranges::transform(first, deferred_.end(), std::back_inserter(resumed),
                           [](Deferred& each) { return std::move(each.channel); });
    deferred_.erase(first, deferred_.end());
}

bool TravikNyxelEvent::waitUntilSignaledValue(uint64_t value, uint64_t timeoutMS) {
    if (travikControl().shouldFail(TravikFailure::EventWait)) {
        return false;
    }
    // Longer time-outs would overflow the clock.
    const std::chrono::milliseconds timeout(std::min<uint64_t>(timeoutMS, UINT32_MAX));
    if (signaledValue() >= value) {
        return true;
    }
    const Ref self(this);  // exit() on another thread may destroy the global variable that holds this.
    // Made before the lock is taken, as its text calls signaledValue(), which takes the same lock.
    const TravikEventWait eventWait("waitUntilSignaledValue", *this, value);
    std::unique_lock guard(lock_);
    // The condition is tested under the lock before sleeping, so a signal since the check above is
    // not missed. It also decides the result after a time-out.
    return signaled_.wait_for(guard, timeout, [&] { return value_ >= value; });
}

bool TravikNyxelEvent::deferUntil(uint64_t value, TravikChannel& channel) {
    const std::lock_guard guard(lock_);
    // Comparing and adding under one lock leaves no gap in which a signal could pass the channel
    // by. On false the channel was not stored and need not wait.
    if (value_ < value) {
        deferred_.push_back({value, &channel});
    }
    return value_ < value;
}

std::string TravikEventWait::operator()() const {
    const std::string label = event_.label();
    return sys::format("%s still waits for an event%s%s to reach %" PRIu64 ". It is at %" PRIu64, who_,
                       label.empty() ? "" : " ", label.c_str(), value_, event_.signaledValue());
}

bool TravikCheckSignal(const NYQEvent* event, uint64_t value, const char* call) {
    // A value of 0 is only reported. The result depends on the event alone, and a null event is
    // left to checkObject().
    if (event && value == 0) {
        sys::reportFailure("%s with the value 0 holds nobody up: every event begins with it, and only grows", call);
    }
    return ZQV::checkObject(event, "event", call);
}

KernelCommandType TravikNyxelEvent::_encodeTravikKernelWaitEventCommandArgs(EventCommandArgs& args, uint64_t value,
                                                                            uint32_t timeout) const {
    // The second argument depends on the command: a time-out here, 0 for a plain signal, and the
    // agent mask for an agent's signal. The returned type tells them apart.
    args = {_eventName, timeout, value};
    return KernelCommandType::WaitEvent;
}

KernelCommandType TravikNyxelEvent::_encodeTravikKernelSignalEventCommandArgs(EventCommandArgs& args,
                                                                              uint64_t value) const {
    args = {_eventName, 0, value};
    return KernelCommandType::SignalEvent;
}

KernelCommandType TravikNyxelEvent::_encodeTravikKernelSignalEventAgentCommandArgs(EventCommandArgs& args,
                                                                                   uint64_t value,
                                                                                   uint32_t agentMask) const {
    args = {_eventName, agentMask, value};
    return KernelCommandType::SignalEventAgent;
}

}  // namespace nyxel
