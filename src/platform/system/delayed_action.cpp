#include "platform/system/delayed_action.h"

#include "platform/system/fork.h"

namespace nyxel::sys {

DelayedAction::DelayedAction(Duration delay, std::function<void()> action)
    : delay_(delay), timer_(Ref(&WorkQueue::global()), [this, action = std::move(action)] {
          underWayIn_ = 0;
          action();
      }) {}

void DelayedAction::request() {
    // `underWayIn_` holds the number of a process, as a forked process does not have its parent's timers. It is read
    // before it is exchanged: if threads call this function all the time, they then only read a cache line that they
    // share.
    const uint32_t process = processNumber();
    if (underWayIn_ != process && underWayIn_.exchange(process) != process) {
        timer_.schedule(delay_);
    }
}

}  // namespace nyxel::sys
