// Runs an action some time after it was requested. Further requests until then have no effect.
#pragma once

#include "platform/system/event_source.h"

#include <atomic>

namespace nyxel::sys {

class DelayedAction {
public:
    DelayedAction(Duration delay, std::function<void()> action);

    /// Before this call, change the data that the action reads, under a lock that the action takes.
    void request();

private:
    const Duration delay_;
    Timer timer_;
    std::atomic<uint32_t> underWayIn_ = 0;  ///< The number of the process in which the timer is running, or 0.
};

}  // namespace nyxel::sys
