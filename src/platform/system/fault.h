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
    /// Whether fires() can still return true. After failNth(), this tells a test that the failure has not happened yet.
    bool armed() const { return countdown_ != 0; }

    /// Call this before each operation that a test can make fail. Returns whether the operation must fail now.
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
    FaultTrigger hostAllocation;  ///< Refuses a PooledAllocator a new block, so that it returns null.
    FaultTrigger workQueueCreation;
    FaultTrigger notificationStateRead;
};

SystemFaults& systemFaults();
void disarmSystemFaults();

}  // namespace nyxel::sys
