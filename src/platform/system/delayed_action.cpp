#include "platform/system/delayed_action.h"

#include "platform/system/fork.h"

namespace nyxel::sys {

DelayedAction::DelayedAction(Duration delay, std::function<void()> action)
    : delay_(delay), timer_(Ref(&WorkQueue::global()), [this, action = std::move(action)] {
          underWayIn_ = 0;
          action();
      }) {}

void DelayedAction::request() {
    // `underWayIn_` holds a process number, not a flag, as a forked process does not inherit a running timer.
    const uint32_t process = processNumber();
    // Reads before exchanging, so that threads which call this all the time don't contend for the cache line.
    if (underWayIn_ != process && underWayIn_.exchange(process) != process) {
        timer_.schedule(delay_);
    }
}

}  // namespace nyxel::sys
