// Something that is done a while after somebody has asked for it, and once for all who ask until then.
#pragma once

#include "platform/system/event_source.h"
#include "platform/system/fork.h"

#include <atomic>

namespace nyxel::sys {

class DelayedAction {
public:
    DelayedAction(Duration delay, std::function<void()> action)
        : delay_(delay), timer_(Ref(&WorkQueue::global()), [this, action = std::move(action)] {
              underWayIn_ = 0;
              action();
          }) {}

    void request() {
        // What is under way in the parent of a forked process is lost in the child.
        if (const uint32_t process = process_; underWayIn_.exchange(process) != process) {
            timer_.schedule(delay_);
        }
    }

private:
    static inline std::atomic<uint32_t> process_ = 1;  ///< Counts the forks that lead to this one.
    static inline const InForkedProcess inForkedProcess_{[] { ++process_; }};

    const Duration delay_;
    Timer timer_;
    std::atomic<uint32_t> underWayIn_ = 0;
};

}  // namespace nyxel::sys
