// The locks of the driver and its platform. docs/architecture.md says which to use for what.
#pragma once

#include "platform/system/callable.h"

#include <array>
#include <atomic>
#include <cstdint>
#include <mutex>
#include <shared_mutex>

namespace nyxel::sys {

/// A small number, at least 1, that no other living thread has. A later thread may get it.
uint32_t threadNumber();

/// A one-word lock, meant to be held for nanoseconds: a thread that finds it taken spins for a while before it sleeps.
/// Locking it recursively, or unlocking it on another thread, ends the process.
class UnfairLock {
public:
    void lock();
    bool try_lock();
    void unlock();
    void assertOwner() const;

private:
    void lockContended(uint32_t self);

    std::atomic<uint32_t> word_{0};  ///< The owner's thread number, and a bit for waiting threads.
};

/// A lock for data that is read all the time and rarely changed: readers do not slow each other down, but writing is
/// slow. Readers must not lock it recursively. It takes 2 KB: use one for a device, not one for each object.
class ReadMostlyLock {
public:
    void lock_shared();
    void unlock_shared();
    void lock();
    void unlock();

private:
    struct alignas(64) Readers {
        std::atomic<uint32_t> count{0};
    };

    Readers& ownReaders();

    std::array<Readers, 32> readers_;
    alignas(64) std::atomic<bool> isWriting_{false};
    UnfairLock writers_;
};

/// Runs an action once. Concurrent callers wait until it has run, and later ones take no lock.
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
