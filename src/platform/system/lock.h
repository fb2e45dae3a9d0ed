// The host's locks and once-guard. docs/architecture.md says which of them fits where.
#pragma once

#include "platform/system/callable.h"

#include <array>
#include <atomic>
#include <cstdint>
#include <mutex>
#include <shared_mutex>

namespace nyxel::sys {

/// A small number that no other living thread has. It counts from 1, and a later thread gets it again.
uint32_t threadNumber();

/// A one-word, non-recursive lock, held through std::lock_guard or std::unique_lock. It is made to be held for
/// nanoseconds: who finds it taken spins for a while before sleeping. Locking it twice, or unlocking it on another
/// thread, ends the process.
class UnfairLock {
public:
    void lock();
    bool try_lock();
    void unlock();
    void assertOwner() const;

private:
    void lockContended(uint32_t self);

    std::atomic<uint32_t> word_{0};  ///< The owner's thread number, and a bit that says that others may wait.
};

/// For what all threads read and hardly anybody changes. Readers on different threads write no word in common, so they
/// do not slow each other down; a writer pays for that, and waits for all of them. Readers hold it through
/// std::shared_lock, and must not take it again meanwhile. It takes 2 KB: one for a device, not one for each object.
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
