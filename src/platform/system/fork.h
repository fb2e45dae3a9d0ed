// What a process has only once, and how it outlives a fork: the child gets a copy of it, but only one of the threads.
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
extern std::atomic<uint32_t> process;  ///< Counts the forks that lead to this one.
}  // namespace detail

/// A lock of something that exists once in a process. A fork waits for it, so that the child finds it free, and what it
/// guards whole. Nobody forks while holding it.
template <class Lock>
class ProcessLock : public Lock {
public:
    ProcessLock() {
        detail::addLockOfProcess({this, [](void* self) { return static_cast<ProcessLock*>(self)->try_lock(); },
                                  [](void* self) { static_cast<ProcessLock*>(self)->unlock(); }});
    }
    ~ProcessLock() { detail::removeLockOfProcess(this); }
};

/// What `make` gave when this was first called here. It is never destroyed, as threads may outlive main(). Two threads
/// may each make one, of which one goes at once. For a static, one would wait for the other: in vain, if a fork came
/// between.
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

/// The process's only T.
template <class T>
T& onlyOne() {
    return onlyOne([] { return T(); });
}

/// What a forked process begins with, when its locks are free again.
struct InForkedProcess {
    explicit InForkedProcess(void (*action)());
};

/// What was made in a process with another number belongs to a parent of this one. It is never 0.
inline uint32_t processNumber() {
    return detail::process.load(std::memory_order_relaxed);
}

}  // namespace nyxel::sys
