// Makes the platform fail on demand, so that tests need no switches in the driver.
#pragma once

#include <atomic>
#include <cstdint>

namespace nyxel::sys {

class FaultTrigger {
public:
    /// Makes only the n-th call of fires() from now on return true, counted from 1.
    void failNth(uint64_t n) { countdown_ = static_cast<int64_t>(n); }
    void failAlways() { countdown_ = kAlways; }
    void disarm() { countdown_ = 0; }
    /// Whether the call of fires() that failNth() has chosen is still to come. A test that lets each request fail in
    /// turn ends when this stays true.
    bool armed() const { return countdown_ != 0; }

    /// Counts a request to the host, and returns whether it must fail.
    bool fires() {
        int64_t left = countdown_.load(std::memory_order_relaxed);
        while (left > 0 && !countdown_.compare_exchange_weak(left, left - 1, std::memory_order_relaxed)) {
        }
        return left == 1 || left == kAlways;
    }

private:
    static constexpr int64_t kAlways = -1;
    std::atomic<int64_t> countdown_{0};
};

struct SystemFaults {
    FaultTrigger hostAllocation;
    FaultTrigger workQueueCreation;
    FaultTrigger notificationStateRead;
};

SystemFaults& systemFaults();
void disarmSystemFaults();

/// Whether a test wants the next host allocation to fail. Only for allocations whose failure the caller handles.
inline bool hostAllocationFails() {
    return systemFaults().hostAllocation.fires();
}

}  // namespace nyxel::sys
