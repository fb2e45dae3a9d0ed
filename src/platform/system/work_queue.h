// Work queues and groups. One pool of threads serves them.
#pragma once

#include "platform/system/lock.h"

#include <nyxel/ref.h>

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace nyxel::sys {

/// Handlers are the application's code, and may wait for anything. So the thread pool doesn't let them hold up other
/// work for long.
enum class WorkKind {
    QueueHandlers,    ///< Handlers that command queues call. Other work does not delay them.
    RequestHandlers,  ///< Handlers of requests to the compiler.
    Drivers,          ///< The driver's own work, which only waits for locks and work groups.
};

/// Submitted work keeps its queue alive.
class WorkQueue final : public NYQObject {
public:
    /// A queue that runs one piece of work at a time, in the order submitted. Empty if no queue can be made.
    static Ref<WorkQueue> serial(std::string label, WorkKind kind = WorkKind::Drivers);
    /// The global, concurrent queue for this kind of work.
    static WorkQueue& global(WorkKind kind = WorkKind::Drivers);

    void async(Task work);

    /// Runs the work on the caller's thread, and returns its result. On a serial queue, the caller's thread first runs
    /// the pending work, too, so that it need not wait for a thread of the pool.
    template <class F>
    decltype(auto) sync(F&& work) {
        const Turn turn(*this);
        return work();
    }

    /// Whether the caller is running as work of this serial queue.
    bool isCurrent() const { return runner_.load(std::memory_order_relaxed) == std::this_thread::get_id(); }

private:
    struct Turn {
        explicit Turn(WorkQueue& queue) : queue(queue) { queue.beginTurn(); }
        ~Turn() { queue.endTurn(); }
        WorkQueue& queue;
    };

    WorkQueue(std::string label, WorkKind kind, bool isSerial);

    void beginTurn();
    void endTurn();
    void runPending();
    void serve();

    const std::string label_;
    const WorkKind kind_;
    const bool isSerial_;

    UnfairLock turn_;  ///< Held by the thread that runs the work of a serial queue.
    std::atomic<std::thread::id> runner_{};

    std::mutex mutex_;
    std::deque<Task> pending_;
    bool isServed_ = false;  ///< A thread of the pool has been asked to run the pending work.
};

/// Wraps the handler of a compiler request, so that it runs, and is destroyed, on the global queue for such handlers.
template <class... Arguments>
auto callLater(std::function<void(Arguments...)> handler) {
    return [shared = std::make_shared<decltype(handler)>(std::move(handler))](Arguments... arguments) {
        if (auto handler = std::exchange(*shared, nullptr)) {
            WorkQueue::global(WorkKind::RequestHandlers)
                .async([handler = std::move(handler), ... arguments = std::move(arguments)] { handler(arguments...); });
        }
    };
}

/// Counts outstanding work, so that threads can wait for its end, and other work can start after it.
class WorkGroup final : public NYQObject {
public:
    void enter();
    /// Call this once for each enter(). An additional call ends the process.
    void leave();
    void wait();

    /// Submits work to the queue. The group counts it as outstanding until it has run.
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

/// Starts a detached thread. Returns false if that fails.
bool startThread(void (*body)());

/// Waits until no queue has asynchronous work left. For tests; never call it from such work.
void waitUntilIdle();

}  // namespace nyxel::sys
