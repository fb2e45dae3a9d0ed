#include "platform/system/lock.h"

#include "platform/system/log.h"

namespace nyxel::sys {
namespace {

constexpr uint32_t kContended = 1u << 31;

struct ThreadState {
    uint32_t number = 0;
    uint64_t lockCalls = 0;
};
[[gnu::tls_model("initial-exec")]] thread_local ThreadState thisThread;

uint32_t threadNumber() {
    static std::atomic<uint32_t> threadCount{0};
    if (thisThread.number == 0) {
        thisThread.number = threadCount.fetch_add(1, std::memory_order_relaxed) + 1;
    }
    return thisThread.number;
}

}  // namespace

bool UnfairLock::try_lock() {
    ++thisThread.lockCalls;
    uint32_t unlocked = 0;
    return word_.compare_exchange_strong(unlocked, threadNumber(), std::memory_order_acquire);
}

void UnfairLock::lock() {
    if (try_lock()) {
        return;
    }
    const uint32_t self = threadNumber();
    for (;;) {
        // A thread that has waited cannot know that it was the only one, so it keeps the contended bit.
        uint32_t seen = 0;
        if (word_.compare_exchange_strong(seen, self | kContended, std::memory_order_acquire)) {
            return;
        }
        if ((seen & ~kContended) == self) {
            crash("a thread took a lock that it already holds");
        }
        if (word_.compare_exchange_strong(seen, seen | kContended, std::memory_order_relaxed)) {
            word_.wait(seen | kContended, std::memory_order_relaxed);
        }
    }
}

void UnfairLock::unlock() {
    assertOwner();
    if (word_.exchange(0, std::memory_order_release) & kContended) {
        word_.notify_one();
    }
}

void UnfairLock::assertOwner() const {
    if ((word_.load(std::memory_order_relaxed) & ~kContended) != threadNumber()) {
        crash("the calling thread does not own the lock");
    }
}

uint64_t lockCallsOnThisThread() {
    return thisThread.lockCalls;
}

void Once::runFirst(FunctionRef<void()> action) {
    const std::lock_guard guard(lock_);
    if (!done()) {
        action();
        done_.store(true, std::memory_order_release);
    }
}

}  // namespace nyxel::sys
