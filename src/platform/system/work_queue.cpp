#include "platform/system/work_queue.h"

#include "platform/system/fault.h"
#include "platform/system/fork.h"
#include "platform/system/log.h"

#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <csignal>
#include <memory>

namespace nyxel::sys {
namespace {

/// Not inlined into the `noexcept` runOrEnd(). Otherwise, an exception could run the inlined code's destructors before
/// it ends the process, and a core dump would not show where the exception was thrown.
[[gnu::noinline]] void runTask(Task& work) {
    work.run();
}
[[gnu::noinline]] void runOrEnd(Task& work) noexcept {
    runTask(work);
}

/// Limits how much work runs at a time. Handlers of command queues have a limit of their own, so that other work does
/// not delay them, as an application's frames wait for these handlers.
class ThreadPool {
public:
    static ThreadPool& shared() { return onlyOne<ThreadPool>(); }

    void submit(Task task, WorkKind kind) {
        const std::lock_guard guard(mutex_);
        lanes_[kind != WorkKind::QueueHandlers].ready.push_back({std::move(task), kind != WorkKind::Drivers});
        ++unfinished_;
        callThreadIfNeeded();
    }

    /// Call this before and after the driver's own work waits for other work, so that another thread can run meanwhile.
    static void setWaiting(bool waits) {
        if (own_ && !own_->isHandler) {
            const std::lock_guard guard(shared().mutex_);
            shared().lanes_.back().running += waits ? -1 : 1;
            shared().callThreadIfNeeded();
        }
    }

    void waitUntilIdle() {
        std::unique_lock<std::mutex> guard(mutex_);
        becameIdle_.wait(guard, [this] { return unfinished_ == 0; });
    }

private:
    struct Work {
        Task task;
        bool isHandler;  ///< The application's code, which may wait for other work without setWaiting().
        uint64_t number = 0;
    };

    /// A queue with a limit on how much work runs at a time. Work that waits for other work does not count as running.
    struct Lane {
        size_t most;  ///< How much work may run at a time.
        size_t running = 0;
        size_t handlers = 0;  ///< How much of the running work is the application's handlers.
        uint64_t begun = 0;   ///< Work::number of the work that was started last.
        /// Handlers with a Work::number up to this one don't count as running: they have held up other work for 10 ms,
        /// and so may be waiting for it.
        uint64_t lastWaiting = 0;
        bool isWatched = false;
        std::deque<Work> ready{};

        size_t startable() const { return running < most ? std::min(ready.size(), most - running) : 0; }
        bool mustBeWatched() const { return !isWatched && handlers != 0 && ready.size() > startable(); }
    };
    using Lanes = std::array<Lane, 2>;
    /// Up to 64 handlers of command queues run at a time. That is enough: each queue runs one at a time, and few
    /// programs have more than 64 queues.
    static Lanes newLanes() { return {{{64}, {std::max(std::thread::hardware_concurrency(), 1U)}}}; }

    struct Worker {
        std::condition_variable called;
        bool isCalled = false;
    };

    /// Resets the pool in a forked process. Does not destroy pending work, which refers to the parent's objects.
    void beginAnew() {
        std::construct_at(&lanes_, newLanes());
        std::construct_at(&becameIdle_);
        resting_.clear();
        unfinished_ = threads_ = called_ = 0;
    }

    /// Wakes or starts a thread if there is work for one more. If no thread can be started, the existing threads do the
    /// work.
    void callThreadIfNeeded() {
        size_t needed = 0;
        for (const Lane& lane : lanes_) {
            needed += lane.startable() + lane.mustBeWatched();
        }
        if (called_ < needed) {
            callThread();
        }
    }

    void callThread() {
        if (!resting_.empty()) {
            resting_.back()->isCalled = true;
            resting_.back()->called.notify_one();
            resting_.pop_back();
        } else if (startThread([] { shared().serve(); })) {
            ++threads_;
        } else if (threads_ == 0) {
            crash("Nyxel: The host has no thread to give");
        } else {
            return;
        }
        ++called_;
    }

    void serve() {
        Worker self;
        std::unique_lock<std::mutex> guard(mutex_);
        do {
            --called_;
            while (runNext(guard) || watch(guard)) {
            }
        } while (rest(guard, self));
        --threads_;
    }

    /// Runs one piece of work. Returns false if none may start.
    bool runNext(std::unique_lock<std::mutex>& guard) {
        const auto lane = std::ranges::find_if(lanes_, &Lane::startable);
        if (lane == lanes_.end()) {
            return false;
        }
        Work work = std::move(lane->ready.front());
        lane->ready.pop_front();
        work.number = ++lane->begun;
        ++lane->running;
        lane->handlers += work.isHandler;
        callThreadIfNeeded();
        own_ = &work;
        guard.unlock();
        runOrEnd(work.task);
        guard.lock();
        own_ = nullptr;
        if (!work.isHandler || work.number > lane->lastWaiting) {
            --lane->running;
            lane->handlers -= work.isHandler;
        }
        if (--unfinished_ == 0) {
            becameIdle_.notify_all();
        }
        return true;
    }

    /// A running handler may wait for a handler that has not started. So if no work starts for 10 ms, all running
    /// handlers are taken to be waiting, and more work may start. Returns false if no work is held up.
    bool watch(std::unique_lock<std::mutex>& guard) {
        const auto lane = std::ranges::find_if(lanes_, &Lane::mustBeWatched);
        if (lane == lanes_.end()) {
            return false;
        }
        lane->isWatched = true;
        const uint64_t before = lane->begun;
        guard.unlock();
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        guard.lock();
        lane->isWatched = false;
        if (lane->begun == before) {
            lane->running -= std::exchange(lane->handlers, 0);
            lane->lastWaiting = before;
        }
        return true;
    }

    /// Sleeps until there is work. Returns false if this thread must end, as it was idle for long and others are idle.
    bool rest(std::unique_lock<std::mutex>& guard, Worker& self) {
        constexpr auto kLongestRest = std::chrono::seconds(10);
        resting_.push_back(&self);
        while (!self.called.wait_for(guard, kLongestRest, [&] { return self.isCalled; })) {
            if (resting_.size() > 1) {
                std::erase(resting_, &self);
                return false;
            }
        }
        self.isCalled = false;
        return true;
    }

    static thread_local Work* own_;  ///< The work that the calling thread runs.

    ProcessLock<std::mutex> mutex_;
    std::condition_variable becameIdle_;
    Lanes lanes_ = newLanes();
    size_t unfinished_ = 0;
    size_t threads_ = 0;
    size_t called_ = 0;             ///< Threads that are being woken or started.
    std::vector<Worker*> resting_;  ///< Idle threads. The last is woken first, so that the others can end.

    const InForkedProcess inForkedProcess_{[] { shared().beginAnew(); }};
};

thread_local ThreadPool::Work* ThreadPool::own_ = nullptr;

/// Resets the priority and the processor affinity that a new thread has inherited, as it serves the whole process.
void leaveSettingsOfStarter() {
    int policy = SCHED_OTHER;
    sched_param priority{};
    pthread_getschedparam(pthread_self(), &policy, &priority);
    if (policy == SCHED_FIFO || policy == SCHED_RR) {
        priority.sched_priority = 0;
        pthread_setschedparam(pthread_self(), SCHED_OTHER, &priority);
    }
    cpu_set_t ofMain;
    if (sched_getaffinity(getpid(), sizeof ofMain, &ofMain) == 0) {
        sched_setaffinity(0, sizeof ofMain, &ofMain);
    }
}

/// While it lives, new threads start with signals blocked, as these are meant for the application's threads.
class WithoutSignals {
public:
    WithoutSignals() {
        sigset_t signals;
        sigfillset(&signals);
        for (const int ofThread : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGSYS}) {
            sigdelset(&signals, ofThread);
        }
        pthread_sigmask(SIG_SETMASK, &signals, &before_);
    }
    ~WithoutSignals() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }
    WithoutSignals(const WithoutSignals&) = delete;

private:
    sigset_t before_;
};

}  // namespace

/// Takes a function pointer, as other callables need an allocation. That would look like a leak if the process ended
/// while the thread starts.
bool startThread(void (*body)()) {
    const auto run = [](void* function) -> void* {
        leaveSettingsOfStarter();
        reinterpret_cast<void (*)()>(function)();
        return nullptr;
    };
    const WithoutSignals withoutSignals;
    pthread_t thread{};
    return pthread_create(&thread, nullptr, run, reinterpret_cast<void*>(body)) == 0 && pthread_detach(thread) == 0;
}

void waitUntilIdle() {
    ThreadPool::shared().waitUntilIdle();
}

WorkQueue::WorkQueue(std::string label, WorkKind kind, bool isSerial)
    : label_(std::move(label)), kind_(kind), isSerial_(isSerial) {}

Ref<WorkQueue> WorkQueue::serial(std::string label, WorkKind kind) {
    if (systemFaults().workQueueCreation.fires()) {
        return nullptr;
    }
    return Ref<WorkQueue>::adopt(new WorkQueue(std::move(label), kind, true));
}

WorkQueue& WorkQueue::global(WorkKind kind) {
    struct Global {
        WorkQueue queues[3]{{"queue handlers", WorkKind::QueueHandlers, false},
                            {"request handlers", WorkKind::RequestHandlers, false},
                            {"driver", WorkKind::Drivers, false}};
    };
    return onlyOne<Global>().queues[static_cast<size_t>(kind)];
}

void WorkQueue::async(Task work) {
    if (!isSerial_) {
        return ThreadPool::shared().submit(std::move(work), kind_);
    }
    const std::lock_guard guard(mutex_);
    pending_.push_back(std::move(work));
    if (!std::exchange(isServed_, true)) {
        ThreadPool::shared().submit([self = Ref(this)] { self->serve(); }, kind_);
    }
}

void WorkQueue::serve() {
    std::unique_lock guard(mutex_);
    while (!pending_.empty()) {
        guard.unlock();
        {
            const Turn turn(*this);
        }
        guard.lock();
    }
    isServed_ = false;
}

void WorkQueue::beginTurn() {
    if (!isSerial_) {
        return;
    }
    if (isCurrent()) {
        crash("synchronous call on the queue \"%s\" from its own work", label_.c_str());
    }
    turn_.lock();
    runner_.store(std::this_thread::get_id(), std::memory_order_relaxed);
    runPending();
}

void WorkQueue::endTurn() {
    if (isSerial_) {
        runner_.store({}, std::memory_order_relaxed);
        turn_.unlock();
    }
}

/// Runs what is pending now. Work that is submitted meanwhile has to wait for the next call.
void WorkQueue::runPending() {
    std::unique_lock guard(mutex_);
    for (size_t due = pending_.size(); due != 0; --due) {
        Task work = std::move(pending_.front());
        pending_.pop_front();
        guard.unlock();
        runOrEnd(work);
        guard.lock();
    }
}

void WorkGroup::enter() {
    const std::lock_guard guard(mutex_);
    ++members_;
}

void WorkGroup::leave() {
    const std::lock_guard guard(mutex_);
    if (members_ == 0) {
        crash("unbalanced leave of a work group");
    }
    if (--members_ == 0) {
        ++timesEmptied_;
        for (Follower& follower : std::exchange(followers_, {})) {
            follower.queue->async(std::move(follower.work));
        }
        emptied_.notify_all();
    }
}

void WorkGroup::wait() {
    std::unique_lock guard(mutex_);
    if (members_ != 0) {
        ThreadPool::setWaiting(true);
        emptied_.wait(guard, [this, before = timesEmptied_] { return timesEmptied_ != before; });
        ThreadPool::setWaiting(false);
    }
}

void WorkGroup::async(WorkQueue& queue, Task work) {
    enter();
    queue.async([self = Ref(this), work = std::move(work)]() mutable {
        work.run();
        self->leave();
    });
}

void WorkGroup::notify(WorkQueue& queue, Task work) {
    const std::lock_guard guard(mutex_);
    if (members_ == 0) {
        queue.async(std::move(work));
    } else {
        followers_.push_back({&queue, std::move(work)});
    }
}

}  // namespace nyxel::sys
