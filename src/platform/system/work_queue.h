// Work queues and groups. One pool of threads serves them: as many as there are processors, not counting those that
// wait for others.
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

/// Held by a thread while it submits work under a lock, or several pieces that may wait for one another. Where the host
/// gives no thread at all, a thread does what it submits before async() returns; but while it holds one of these, only
/// when the last of them goes.
class WorkSubmission {
public:
    WorkSubmission();
    ~WorkSubmission();
    WorkSubmission(const WorkSubmission&) = delete;

    /// Whether the calling thread has left work until then. That may wait for what the thread is about to do, which is
    /// therefore submitted, too.
    static bool hasLeftWork();

    /// For calling what knows nothing of them, such as an application's handlers.
    class Suspension {
    public:
        Suspension();
        ~Suspension();
        Suspension(const Suspension&) = delete;

    private:
        const int suspended_;
    };
};

enum class QualityOfService { Background, Utility, Default, UserInitiated };

/// Submitted work keeps its queue alive.
class WorkQueue final : public NYQObject {
public:
    /// Runs its work one item at a time, in the order submitted. Empty when the host refuses.
    static Ref<WorkQueue> serial(std::string label, QualityOfService quality = QualityOfService::Default);
    /// The process's concurrent queue of default priority.
    static WorkQueue& global();

    /// Where the host gives no thread at all, the work is done before this returns. So the caller holds no lock that
    /// the work may need, or a WorkSubmission from before it took that.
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
        const WorkSubmission submission;
        WorkQueue& queue;
    };

    WorkQueue(std::string label, QualityOfService quality, bool isSerial);

    void beginTurn();
    void endTurn();
    void runPending() noexcept;
    /// For whoever holds the mutex.
    void callPool();

    const std::string label_;
    const QualityOfService quality_;
    const bool isSerial_;
    std::atomic<uint64_t> synchronousRuns_{0};

    UnfairLock turn_;  ///< Whoever holds it runs, and begins with what is pending.
    std::atomic<std::thread::id> runner_{};

    std::mutex mutex_;
    std::deque<Task> pending_;
    bool isServed_ = false;  ///< The pool has been told of what is pending.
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
/// the queues meanwhile. Where the host has none to give and nobody else runs, the constructor runs what is ready: take
/// no lock before it, nor a turn that other work may ask for. Waiting for these needs none of this, as their holder has
/// a thread.
class WaitingForOthers {
public:
    WaitingForOthers();
    ~WaitingForOthers();
    WaitingForOthers(const WaitingForOthers&) = delete;
};

/// Starts a thread that nobody joins. False when the host has none to give.
bool startThread(Task body);

/// Waits until no queue has asynchronous work left, but for what a thread in a synchronous call has yet to hand on. For
/// tests; never call it from such work.
void waitUntilIdle();

}  // namespace nyxel::sys
