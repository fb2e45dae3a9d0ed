// Global state that survives fork(), which copies the parent's memory, but only one of its threads.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <type_traits>

namespace nyxel::sys {

namespace detail {
struct LockOfProcess {
    void* lock;
    bool (*tryLock)(void* lock);
    void (*unlock)(void* lock);
};
void addLockOfProcess(const LockOfProcess& lock);
void removeLockOfProcess(const void* lock);
extern std::atomic<uint32_t> process;  ///< 1, and one more for each fork that has led to this process.
}  // namespace detail

/// A lock for global state. fork() waits until it has all such locks, so that they are free in the child, and the state
/// that they guard is consistent. Never call fork() while holding one.
template <class Lock>
class ProcessLock : public Lock {
public:
    ProcessLock() {
        detail::addLockOfProcess({this, [](void* self) { return static_cast<ProcessLock*>(self)->try_lock(); },
                                  [](void* self) { static_cast<ProcessLock*>(self)->unlock(); }});
    }
    ~ProcessLock() { detail::removeLockOfProcess(this); }
};

/// Returns a global object, which is never destroyed, as threads may outlive main(). Concurrent first calls may each
/// make an object, but only one of these objects is kept. A static variable would hang a process that was forked during
/// its initialisation.
template <class Make>
auto& onlyOne(const Make& make) {
    using T = std::invoke_result_t<const Make&>;
    static constinit std::atomic<T*> only = nullptr;
    T* made = only.load(std::memory_order_acquire);
    if (!made) [[unlikely]] {
        std::unique_ptr<T> fresh(new T(make()));
        if (only.compare_exchange_strong(made, fresh.get(), std::memory_order_acq_rel)) {
            made = fresh.release();
        }
    }
    return *made;
}

template <class T>
T& onlyOne() {
    return onlyOne([] { return T(); });
}

/// Registers an action that runs in each forked process before fork() returns, when every ProcessLock is free.
struct InForkedProcess {
    explicit InForkedProcess(void (*action)());
};

/// Never 0, and different in a forked process. An object that remembers another number was made before the fork.
inline uint32_t processNumber() {
    return detail::process.load(std::memory_order_relaxed);
}

}  // namespace nyxel::sys
