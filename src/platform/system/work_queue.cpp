#include "platform/system/work_queue.h"

#include "platform/system/fault.h"
#include "platform/system/log.h"

namespace nyxel::sys {
namespace {

class ThreadPool {
public:
    /// Never destroyed: its threads outlive main().
    static ThreadPool& shared() {
        static auto* pool = new ThreadPool;
        return *pool;
    }

    void submit(Task work) {
        const std::lock_guard guard(mutex_);
        ready_.push_back(std::move(work));
        ++unfinished_;
        if (unfinished_ > threads_ && threads_ < kMaxThreads) {
            ++threads_;
            std::thread([this] { serve(); }).detach();
        }
        workArrived_.notify_one();
    }

    void waitUntilIdle() {
        std::unique_lock guard(mutex_);
        becameIdle_.wait(guard, [this] { return unfinished_ == 0; });
    }

private:
    static constexpr size_t kMaxThreads = 512;

    [[noreturn]] void serve() {
        std::unique_lock guard(mutex_);
        for (;;) {
            workArrived_.wait(guard, [this] { return !ready_.empty(); });
            Task work = std::move(ready_.front());
            ready_.pop_front();
            guard.unlock();
            work.run();
            guard.lock();
            if (--unfinished_ == 0) {
                becameIdle_.notify_all();
            }
        }
    }

    std::mutex mutex_;
    std::condition_variable workArrived_;
    std::condition_variable becameIdle_;
    std::deque<Task> ready_;
    size_t unfinished_ = 0;
    size_t threads_ = 0;
};

}  // namespace

WorkQueue::WorkQueue(std::string label, QualityOfService quality, bool isSerial)
    : label_(std::move(label)), quality_(quality), isSerial_(isSerial) {}

Ref<WorkQueue> WorkQueue::serial(std::string label, QualityOfService quality) {
    if (systemFaults().workQueueCreation.fires()) {
        return nullptr;
    }
    return Ref<WorkQueue>::adopt(new WorkQueue(std::move(label), quality, true));
}

WorkQueue& WorkQueue::global() {
    static auto* queue = new WorkQueue("global", QualityOfService::Default, false);
    return *queue;
}

void WorkQueue::async(Task work) {
    if (!isSerial_) {
        ThreadPool::shared().submit(std::move(work));
        return;
    }
    const std::lock_guard guard(mutex_);
    pending_.push_back({nextTicket_++, std::move(work)});
    startPendingIfDue();
}

void WorkQueue::beginTurn() {
    synchronousRuns_.fetch_add(1, std::memory_order_relaxed);
    if (!isSerial_) {
        return;
    }
    if (isCurrent()) {
        crash("synchronous call on the queue \"%s\" from its own work", label_.c_str());
    }
    std::unique_lock guard(mutex_);
    const uint64_t ticket = nextTicket_++;
    turnEnded_.wait(guard, [&] { return servedTicket_ == ticket; });
    runner_.store(std::this_thread::get_id(), std::memory_order_relaxed);
}

void WorkQueue::endTurn() {
    if (!isSerial_) {
        return;
    }
    const std::lock_guard guard(mutex_);
    runner_.store({}, std::memory_order_relaxed);
    if (++servedTicket_ != nextTicket_) {
        startPendingIfDue();
        turnEnded_.notify_all();
    }
}

void WorkQueue::startPendingIfDue() {
    if (pending_.empty() || pending_.front().ticket != servedTicket_) {
        return;
    }
    ThreadPool::shared().submit([self = Ref(this), work = std::move(pending_.front().work)]() mutable {
        self->runner_.store(std::this_thread::get_id(), std::memory_order_relaxed);
        work.run();
        self->endTurn();
    });
    pending_.pop_front();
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
    const uint64_t before = timesEmptied_;
    emptied_.wait(guard, [&] { return members_ == 0 || timesEmptied_ != before; });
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

void waitUntilIdle() {
    ThreadPool::shared().waitUntilIdle();
}

}  // namespace nyxel::sys
