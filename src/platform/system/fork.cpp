#include "platform/system/fork.h"

#include "platform/system/lock.h"

#include <pthread.h>

#include <algorithm>
#include <chrono>
#include <thread>
#include <vector>

namespace nyxel::sys {
namespace {

class Forks {
public:
    static Forks& shared() { return onlyOne<Forks>(); }

    void add(const detail::LockOfProcess& lock) {
        const std::lock_guard guard(mutex_);
        locks_.push_back(lock);
    }
    void remove(const void* lock) {
        const std::lock_guard guard(mutex_);
        std::erase_if(locks_, [&](const auto& each) { return each.lock == lock; });
    }
    void add(void (*action)()) {
        const std::lock_guard guard(mutex_);
        actions_.push_back(action);
    }

    /// Takes every ProcessLock before a fork. While another thread owns one of the locks, releases all others, as that
    /// thread may need them.
    void prepare() {
        // This thread needs a number to take the locks. Assigns it now: inside the loop, the thread may already hold
        // the lock that guards the numbers, and would wait for itself.
        threadNumber();
        for (;;) {
            mutex_.lock();
            const auto busy =
                std::ranges::find_if_not(locks_, [](const auto& each) { return each.tryLock(each.lock); });
            if (busy == locks_.end()) {
                return;
            }
            release(busy);
            std::this_thread::sleep_for(std::chrono::microseconds(20));
        }
    }
    void goOn() { release(locks_.end()); }
    void goOnInChild() {
        goOn();
        const auto actions = actions_;  // Copied, as an action may register another one.
        std::ranges::for_each(actions, [](auto action) { action(); });
    }

private:
    using Locks = std::vector<detail::LockOfProcess>;

    void release(Locks::iterator end) {
        std::for_each(locks_.begin(), end, [](const auto& each) { each.unlock(each.lock); });
        mutex_.unlock();
    }

    std::mutex mutex_;
    Locks locks_;
    std::vector<void (*)()> actions_;
};

/// Registered when the library is loaded. If the application registers fork handlers afterwards, these run while the
/// driver's locks are free.
[[maybe_unused]] const int isRegistered = pthread_atfork(
    [] { Forks::shared().prepare(); }, [] { Forks::shared().goOn(); }, [] { Forks::shared().goOnInChild(); });

const InForkedProcess countFork{[] { ++detail::process; }};

}  // namespace

constinit std::atomic<uint32_t> detail::process = 1;

void detail::addLockOfProcess(const LockOfProcess& lock) {
    Forks::shared().add(lock);
}

void detail::removeLockOfProcess(const void* lock) {
    Forks::shared().remove(lock);
}

InForkedProcess::InForkedProcess(void (*action)()) {
    Forks::shared().add(action);
}

}  // namespace nyxel::sys
