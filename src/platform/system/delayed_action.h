// Something that is done a while after somebody has asked for it, and once for all who ask until then.
#pragma once

#include "platform/system/event_source.h"

#include <atomic>

namespace nyxel::sys {

class DelayedAction {
public:
    DelayedAction(Duration delay, std::function<void()> action)
        : delay_(delay), timer_(Ref(&WorkQueue::global()), std::move(action)) {}

    void request() {
        if (const Duration now = monotonicTime(); due_.load() <= now) {
            due_ = now + delay_;
            timer_.schedule(delay_);
        }
    }

private:
    const Duration delay_;
    Timer timer_;
    std::atomic<Duration> due_{};
};

}  // namespace nyxel::sys
