// The host's lock and once-guard.
#pragma once

#include "platform/system/callable.h"

#include <atomic>
#include <cstdint>
#include <mutex>

namespace nyxel::sys {

/// A one-word, non-recursive lock, held through std::lock_guard or std::unique_lock. Locking it twice, or unlocking
/// it on another thread, ends the process.
class UnfairLock {
public:
    void lock();
    bool try_lock();
    void unlock();
    void assertOwner() const;

private:
    std::atomic<uint32_t> word_{0};  ///< The owner's thread number, and a bit that says that others may wait.
};

/// How often the calling thread has taken or tried any UnfairLock, for the tests of lock-free paths.
uint64_t lockCallsOnThisThread();

/// Runs an action once. Callers that arrive meanwhile wait for it; later ones take no lock.
class Once {
public:
    void run(FunctionRef<void()> action) {
        if (!done()) {
            runFirst(action);
        }
    }
    bool done() const { return done_.load(std::memory_order_acquire); }

private:
    void runFirst(FunctionRef<void()> action);

    std::atomic<bool> done_{false};
    UnfairLock lock_;
};

}  // namespace nyxel::sys
