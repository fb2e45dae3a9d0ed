// Work queues and groups. One pool of threads serves them: as many as there are processors, not counting those that
// wait for others, and as many again for what is urgent, or at least 16.
#pragma once

#include "platform/system/lock.h"

#include <nyxel/ref.h>

#include <condition_variable>
#include <deque>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace nyxel::sys {

/// What is initiated by the user is urgent: it never waits until a thread is done with anything else.
enum class QualityOfService { Background, Utility, Default, UserInitiated };

/// Submitted work keeps its queue alive.
class WorkQueue final : public NYQObject {
public:
    /// Runs its work one item at a time, in the order submitted. Empty when the host refuses.
    static Ref<WorkQueue> serial(std::string label, QualityOfService quality = QualityOfService::Default);
    /// The process's concurrent queues. There are two: one of default priority and one for what is urgent.
    static WorkQueue& global(QualityOfService quality = QualityOfService::Default);

    void async(Task work);

    /// Runs the work on the caller's thread when its turn comes, and returns its result. Before that the caller runs
    /// what has been submitted to a serial queue and not begun, so it never waits for a thread. Allocates nothing,
    /// unless work has been submitted meanwhile.
    template <class F>
    decltype(auto) sync(F&& work) {
        synchronousRuns_.fetch_add(1, std::memory_order_relaxed);
        const Turn turn(*this);
        return work();
    }

    /// Whether the caller is running as work of this serial queue.
    bool isCurrent() const { return runner_.load(std::memory_order_relaxed) == std::this_thread::get_id(); }

    const std::string& label() const { return label_; }
    QualityOfService qualityOfService() const { return quality_; }
    uint64_t synchronousRunCount() const { return synchronousRuns_.load(std::memory_order_relaxed); }

private:
    struct Turn {
        explicit Turn(WorkQueue& queue) : queue(queue) { queue.beginTurn(); }
        ~Turn() { queue.endTurn(); }
        WorkQueue& queue;
    };

    WorkQueue(std::string label, QualityOfService quality, bool isSerial);

    void beginTurn();
    void endTurn();
    void runPending();
    void callThread(bool callerTakesIt);
    void serve();

    const std::string label_;
    const QualityOfService quality_;
    const bool isSerial_;
    std::atomic<uint64_t> synchronousRuns_{0};

    UnfairLock turn_;  ///< Whoever holds it runs, and begins with what is pending.
    std::atomic<std::thread::id> runner_{};

    std::mutex mutex_;
    std::deque<Task> pending_;
    bool isServed_ = false;  ///< One of the pool's threads is on its way, or will look here again.
};

/// Counts outstanding work, so that others can wait for it or follow it.
class WorkGroup final : public NYQObject {
public:
    void enter();
    /// A leave without an enter ends the process.
    void leave();
    void wait();

    /// Submits work that counts as a member until it has run.
    void async(WorkQueue& queue, Task work);
    /// Submits the work as soon as the group is empty.
    void notify(WorkQueue& queue, Task work);

private:
    struct Follower {
        Ref<WorkQueue> queue;
        Task work;
    };

    mutable std::mutex mutex_;
    std::condition_variable emptied_;
    uint64_t members_ = 0;
    uint64_t timesEmptied_ = 0;
    std::vector<Follower> followers_;
};

/// Held by a thread while it sleeps until others have done something. If it is one of the pool's, another one serves
/// the queues meanwhile. The pool finds out by itself, but takes milliseconds for it.
class WaitingForOthers {
public:
    WaitingForOthers();
    ~WaitingForOthers();
    WaitingForOthers(const WaitingForOthers&) = delete;
};

/// Starts a thread that nobody joins. False when the host has none to give.
bool startThread(void (*body)());

/// Sees to it that there is a thread to serve the queues, which then stays. False when the host has none to give.
bool startServing();

/// For the clock's thread. Ends the process as the host does with its last thread, if nobody is left but the caller and
/// the queues' idle threads: a main() that calls pthread_exit() counts on it.
void endWithLastThread();

/// Waits until no queue has asynchronous work left. For tests; never call it from such work.
void waitUntilIdle();

}  // namespace nyxel::sys
