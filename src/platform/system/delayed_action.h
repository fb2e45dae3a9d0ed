// Something that is done a while after somebody has asked for it, and once for all who ask until then.
#pragma once

#include "platform/system/event_source.h"

#include <atomic>

namespace nyxel::sys {

class DelayedAction {
public:
    DelayedAction(Duration delay, std::function<void()> action)
        : delay_(delay), timer_(Ref(&WorkQueue::global()), [this, action = std::move(action)] {
              due_ = Duration{};
              action();
          }) {}

    void request() {
        const Duration now = monotonicTime();
        // One that is late is still under way, and must not be put off again. A forked process has lost its parent's.
        if (const Duration due = due_.load(); due == Duration{} || due + delay_ <= now) {
            due_ = now + delay_;
            timer_.schedule(delay_);
        }
    }

private:
    const Duration delay_;
    Timer timer_;
    std::atomic<Duration> due_{};  ///< Zero for nothing under way.
};

}  // namespace nyxel::sys
