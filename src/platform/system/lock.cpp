#include "platform/system/lock.h"

#include "platform/system/fork.h"
#include "platform/system/log.h"

#include <pthread.h>

#include <algorithm>
#include <thread>
#include <vector>

namespace nyxel::sys {
namespace {

constexpr uint32_t kContended = 1u << 31;
constexpr int kSpins = 200;  ///< Takes about a microsecond. Most owners hold a lock for less.

[[gnu::tls_model("initial-exec")]] constinit thread_local uint32_t numberOfThisThread = 0;

void pause() {
#if defined(__x86_64__)
    __builtin_ia32_pause();
#elif defined(__aarch64__)
    asm volatile("isb");  // takes about as long as x86's pause, while `yield` takes no time
#endif
}

/// Assigns the lowest free number, so that the numbers of living threads stay small.
class ThreadNumbers {
public:
    // Not inlined, so that threadNumber() is small enough to be inlined into the functions of locks.
    [[gnu::noinline]] static ThreadNumbers& shared() { return onlyOne<ThreadNumbers>(); }

    [[gnu::noinline]] void giveToThisThread() {
        const std::lock_guard guard(mutex_);
        if (free_.empty()) {
            free_.push_back(++highest_);
        }
        std::ranges::pop_heap(free_, std::greater());
        numberOfThisThread = free_.back();
        free_.pop_back();
        pthread_setspecific(key_, this);
    }

    ThreadNumbers() {
        pthread_key_create(&key_, [](void*) { shared().takeFromThisThread(); });
    }

private:
    /// Called when a thread ends. If a destructor of the thread's data takes a lock after that, the thread gets a new
    /// number, and this is called again.
    void takeFromThisThread() {
        const std::lock_guard guard(mutex_);
        free_.push_back(std::exchange(numberOfThisThread, 0));
        std::ranges::push_heap(free_, std::greater());
    }

    ProcessLock<std::mutex> mutex_;
    pthread_key_t key_{};
    std::vector<uint32_t> free_;  ///< A heap with the lowest number on top.
    uint32_t highest_ = 0;
};

}  // namespace

uint32_t threadNumber() {
    if (numberOfThisThread == 0) [[unlikely]] {
        ThreadNumbers::shared().giveToThisThread();
    }
    return numberOfThisThread;
}

bool UnfairLock::try_lock() {
    uint32_t unlocked = 0;
    return word_.compare_exchange_strong(unlocked, threadNumber(), std::memory_order_acquire);
}

void UnfairLock::lock() {
    if (!try_lock()) {
        lockContended(threadNumber());
    }
}

void UnfairLock::lockContended(uint32_t self) {
    for (int spin = 0; spin < kSpins; ++spin) {
        uint32_t seen = word_.load(std::memory_order_relaxed);
        if (seen == 0 && word_.compare_exchange_weak(seen, self, std::memory_order_acquire)) {
            return;
        }
        if ((seen & ~kContended) == self) {
            crash("a thread took a lock that it already holds");
        }
        pause();
    }
    for (;;) {
        // Takes the lock with the contended bit set, as other threads may still wait for it.
        uint32_t seen = 0;
        if (word_.compare_exchange_strong(seen, self | kContended, std::memory_order_acquire)) {
            return;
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

ReadMostlyLock::Readers& ReadMostlyLock::ownReaders() {
    return readers_[threadNumber() % readers_.size()];
}

// A reader counts itself and then checks for a writer. A writer sets its flag and then checks for readers. These
// operations are sequentially consistent, so at least one of the two sees the other.
void ReadMostlyLock::lock_shared() {
    std::atomic<uint32_t>& count = ownReaders().count;
    for (;;) {
        count.fetch_add(1, std::memory_order_seq_cst);
        if (!isWriting_.load(std::memory_order_seq_cst)) [[likely]] {
            return;
        }
        count.fetch_sub(1, std::memory_order_release);
        isWriting_.wait(true, std::memory_order_relaxed);
    }
}

void ReadMostlyLock::unlock_shared() {
    ownReaders().count.fetch_sub(1, std::memory_order_release);
}

void ReadMostlyLock::lock() {
    writers_.lock();
    isWriting_.store(true, std::memory_order_seq_cst);
    for (const Readers& readers : readers_) {
        // Sleeps after a while, as a reader of a lower priority may need this processor to finish.
        for (int spin = 0; readers.count.load(std::memory_order_seq_cst) != 0; ++spin) {
            spin < kSpins ? pause() : std::this_thread::sleep_for(std::chrono::microseconds(20));
        }
    }
}

void ReadMostlyLock::unlock() {
    isWriting_.store(false, std::memory_order_release);
    isWriting_.notify_all();
    writers_.unlock();
}

void Once::runFirst(FunctionRef<void()> action) {
    const std::lock_guard guard(lock_);
    if (!done()) {
        action();
        done_.store(true, std::memory_order_release);
    }
}

}  // namespace nyxel::sys
