// The system clock. A test can stop it with a ManualClock, and then advance it by hand.
#pragma once

#include <chrono>
#include <cstdint>

namespace nyxel::sys {

using Duration = std::chrono::nanoseconds;

/// Nanoseconds are ticks * numer / denom.
struct TimebaseInfo {
    uint32_t numer;
    uint32_t denom;
};

TimebaseInfo timebaseInfo();
uint64_t monotonicTicks();
Duration monotonicTime();
uint64_t wallTimeMicroseconds();

/// While it lives, time stands still and timers fire only inside advance(). Afterwards, time goes on from there.
class ManualClock {
public:
    ManualClock();
    ~ManualClock();
    ManualClock(const ManualClock&) = delete;

    /// Fires each timer at its deadline, in order, and returns when their handlers have run.
    void advance(Duration duration);
};

}  // namespace nyxel::sys
