// Something that is done a while after somebody has asked for it, and once for all who ask until then.
#pragma once

#include "platform/system/event_source.h"

#include <atomic>

namespace nyxel::sys {

class DelayedAction {
public:
    DelayedAction(Duration delay, std::function<void()> action);

    /// What the action is to see has been changed before, under a lock that the action takes.
    void request();

private:
    const Duration delay_;
    Timer timer_;
    std::atomic<uint32_t> underWayIn_ = 0;  ///< The process, or zero.
};

}  // namespace nyxel::sys
