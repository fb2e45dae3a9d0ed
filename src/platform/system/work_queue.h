// Work queues and groups, served by one pool of threads that grows whenever all of them are busy or blocked.
#pragma once

#include "platform/system/callable.h"

#include <nyxel/ref.h>

#include <condition_variable>
#include <deque>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace nyxel::sys {

enum class QualityOfService { Background, Utility, Default, UserInitiated };

/// Submitted work keeps its queue alive.
class WorkQueue final : public NYQObject {
public:
    /// Runs its work one item at a time, in the order submitted. Empty when the host refuses.
    static Ref<WorkQueue> serial(std::string label, QualityOfService quality = QualityOfService::Default);
    /// The process's concurrent queue of default priority.
    static WorkQueue& global();

    void async(Task work);

    /// Runs the work on the caller's thread when its turn comes, and returns its result. Allocates nothing.
    template <class F>
    decltype(auto) sync(F&& work) {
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

    /// Every item of a serial queue, synchronous or not, draws a ticket and runs when that is served.
    struct Pending {
        uint64_t ticket;
        Task work;
    };

    WorkQueue(std::string label, QualityOfService quality, bool isSerial);

    void beginTurn();
    void endTurn();
    void startPendingIfDue();

    const std::string label_;
    const QualityOfService quality_;
    const bool isSerial_;
    std::atomic<uint64_t> synchronousRuns_{0};
    std::atomic<std::thread::id> runner_{};

    std::mutex mutex_;
    std::condition_variable turnEnded_;
    uint64_t nextTicket_ = 0;
    uint64_t servedTicket_ = 0;
    std::deque<Pending> pending_;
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

/// Waits until no queue has asynchronous work left. For tests; never call it from such work.
void waitUntilIdle();

}  // namespace nyxel::sys
