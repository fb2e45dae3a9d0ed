// For what threads hardly ever use at the same time.
#pragma once

#include <atomic>
#include <chrono>
#include <thread>

namespace nyxel::sys {

/// Has the flag to itself while it lives, which takes one exchange. Who finds it set sleeps, so that its holder can go
/// on, whatever its priority. A shorter sleep might not let it.
class SleepingGuard {
public:
    explicit SleepingGuard(std::atomic<bool>& isTaken) : isTaken_(isTaken) {
        while (isTaken.exchange(true, std::memory_order_acquire)) {
            std::this_thread::sleep_for(std::chrono::microseconds(20));
        }
    }
    ~SleepingGuard() { isTaken_.store(false, std::memory_order_release); }
    SleepingGuard(const SleepingGuard&) = delete;

private:
    std::atomic<bool>& isTaken_;
};

}  // namespace nyxel::sys
