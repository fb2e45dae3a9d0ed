#include "platform/system/delayed_action.h"

#include "platform/system/fork.h"

namespace nyxel::sys {

DelayedAction::DelayedAction(Duration delay, std::function<void()> action)
    : delay_(delay), timer_(Ref(&WorkQueue::global()), [this, action = std::move(action)] {
          underWayIn_ = 0;
          action();
      }) {}

void DelayedAction::request() {
    // A forked process does not have its parent's timers, so the flag holds the number of the process. It is read
    // before it is exchanged: if threads call this all the time, they then only read a cache line that they share.
    const uint32_t process = processNumber();
    if (underWayIn_ != process && underWayIn_.exchange(process) != process) {
        timer_.schedule(delay_);
    }
}

}  // namespace nyxel::sys
