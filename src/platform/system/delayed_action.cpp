#include "platform/system/delayed_action.h"

#include "platform/system/fork.h"

namespace nyxel::sys {

DelayedAction::DelayedAction(Duration delay, std::function<void()> action)
    : delay_(delay), timer_(Ref(&WorkQueue::global()), [this, action = std::move(action)] {
          underWayIn_ = 0;
          action();
      }) {}

void DelayedAction::request() {
    // What is under way in the parent of a forked process is lost in the child. Most often it is, and threads that ask
    // all the time then write nothing in common.
    const uint32_t process = processNumber();
    if (underWayIn_ != process && underWayIn_.exchange(process) != process) {
        timer_.schedule(delay_);
    }
}

}  // namespace nyxel::sys
