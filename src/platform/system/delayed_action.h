// Runs an action some time after it was requested. Further requests until then have no effect.
#pragma once

#include "platform/system/event_source.h"

#include <atomic>

namespace nyxel::sys {

class DelayedAction {
public:
    DelayedAction(Duration delay, std::function<void()> action);

    /// The action sees data that the caller changed before this call, if the caller and the action access it under the
    /// same lock.
    void request();

private:
    const Duration delay_;
    Timer timer_;
    std::atomic<uint32_t> underWayIn_ = 0;  ///< processNumber() of the process in which `timer_` runs, or 0.
};

}  // namespace nyxel::sys
