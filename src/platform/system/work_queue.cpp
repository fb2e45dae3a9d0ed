#include "platform/system/work_queue.h"

#include "platform/system/fault.h"
#include "platform/system/fork.h"
#include "platform/system/log.h"

#include <pthread.h>
#include <sys/resource.h>
#include <unistd.h>

#include <fstream>
#include <memory>
#include <system_error>

namespace nyxel::sys {
namespace {

using namespace std::chrono_literals;

/// Whether a thread of this process sleeps. One that has to wait for a processor does not.
bool isAsleep(pid_t thread) {
    std::ifstream file("/proc/self/task/" + std::to_string(thread) + "/stat");
    std::string status;
    std::getline(file, status);
    const size_t endOfName = status.rfind(") ");
    return endOfName == std::string::npos || status[endOfName + 2] == 'S';
}

/// Whether a process that may have little address space has enough for that many threads, and for its own work.
/// Otherwise they could take the last of it, and the next allocation of any thread would fail.
bool hasRoomForThreads(uint64_t count) {
    constexpr uint64_t kOfThread = 136 << 20;  ///< The stack, and what the allocator takes for a thread at first.
    constexpr uint64_t kLeft = 128 << 20;
    rlimit limit{};
    if (getrlimit(RLIMIT_AS, &limit) != 0 || limit.rlim_cur == RLIM_INFINITY) {
        return true;
    }
    uint64_t pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    return pages * static_cast<uint64_t>(sysconf(_SC_PAGESIZE)) + count * kOfThread + kLeft <= limit.rlim_cur;
}

/// Those of the calling thread.
struct OpenSubmissions {
    int count = 0;
    bool haveLeftWork = false;
};
[[gnu::tls_model("initial-exec")]] thread_local OpenSubmissions openSubmissions;

/// Its threads take work in the order submitted while fewer of them run than there are processors. One more watches the
/// others as long as there is work that none may take. Where the host gives it no thread, those that submit work do it:
/// each its own, as another's may need a lock that the caller holds.
class ThreadPool {
public:
    static ThreadPool& shared() { return onlyOne<ThreadPool>(); }

    void submit(Task work) {
        std::unique_lock<std::mutex> guard(mutex_);
        ready_.push_back({std::move(work), std::this_thread::get_id()});
        ++unfinished_;
        callThreads();
        runUnserved(guard);
    }

    /// Does what the calling thread has left while it held a WorkSubmission.
    static void catchUp() {
        if (std::exchange(openSubmissions.haveLeftWork, false)) [[unlikely]] {
            std::unique_lock<std::mutex> guard(shared().mutex_);
            shared().runUnserved(guard);
        }
    }

    /// The calling thread, which need not be one of the pool's, is about to wait for others.
    void beginWait() {
        std::unique_lock<std::mutex> guard(mutex_);
        if (self_) {
            setState(*self_, State::Waiting);
        }
        callThreads();
        while (called_ == 0 && (threads_ == 0 || (running_ == 0 && !isWatched_))) {
            const auto next = threads_ == 0 ? firstOfCaller() : ready_.begin();
            if (next == ready_.end()) {
                return;
            }
            runHere(guard, next);
        }
    }

    void endWait() {
        const std::lock_guard guard(mutex_);
        if (self_) {
            setState(*self_, State::Running);
        }
    }

    void waitUntilIdle() {
        const WaitingForOthers waiting;
        std::unique_lock<std::mutex> guard(mutex_);
        becameIdle_.wait(guard, [this] { return unfinished_ == 0; });
    }

private:
    enum class State { Free, Running, Waiting };

    struct Worker {
        pid_t id = gettid();
        Worker* outer = nullptr;  ///< Whose work the same thread has interrupted for this one's.
        State state = State::Free;
        uint64_t work = 0;  ///< The number of what it has begun last.
        bool isCalled = false;
        std::condition_variable called;
    };

    struct Ready {
        Task work;
        std::thread::id submitter;
    };
    using Place = std::deque<Ready>::iterator;

    static constexpr auto kLook = 5ms;
    static constexpr int kMostLooksInVain = 20;
    static constexpr auto kLongestRest = 10s;
    /// Work may submit more and so on without end, but a thread's stack has one.
    static constexpr int kMostWithinOneAnother = 32;

    /// A forked process has only the thread that forked. What had not begun is left to the parent, and not even let go
    /// of: it holds things of the parent's.
    void beginAnew() {
        std::construct_at(&ready_);
        std::construct_at(&becameIdle_);
        resting_.clear();
        workers_.clear();
        running_ = 0;
        for (Worker* worker = self_; worker; worker = worker->outer) {
            worker->id = gettid();
            workers_.push_back(worker);
            running_ += worker->state == State::Running;
        }
        unfinished_ = workers_.size();
        threads_ = isOwnThread_;
        called_ = 0;
        isWatched_ = false;
    }

    void setState(Worker& worker, State state) {
        running_ += (state == State::Running) - (worker.state == State::Running);
        worker.state = state;
    }

    /// Sees to it that enough threads are on their way to the work. When the host has none to give, the work is left to
    /// those that there are, and every later call tries again.
    void callThreads() {
        const int mayBegin = std::max(processors_ - running_, 0) + !isWatched_;
        const size_t wanted = std::min<size_t>(ready_.size(), mayBegin);
        for (; called_ < wanted; ++called_) {
            if (!resting_.empty()) {
                resting_.back()->isCalled = true;
                resting_.back()->called.notify_one();
                resting_.pop_back();
            } else if (const bool isNeeded = threads_ + called_ < 2;  // One may wait for what another is to run.
                       !(isNeeded || hasRoomForThreads(called_ + 1)) || !startThread([this] { serve(); })) {
                return;
            }
        }
    }

    void serve() {
        // An allocation, so that the thread has its share of the allocator before it counts as come.
        const auto self = std::make_unique<Worker>();
        self_ = self.get();
        isOwnThread_ = true;
        std::unique_lock<std::mutex> guard(mutex_);
        workers_.push_back(self_);
        ++threads_;
        --called_;
        do {
            while (!ready_.empty() && (running_ < processors_ || !isWatched_)) {
                running_ < processors_ ? run(guard, *self, ready_.begin()) : watch(guard);
            }
        } while (rest(guard, *self));
        std::erase(workers_, self.get());
        --threads_;
        isOwnThread_ = false;
        self_ = nullptr;  // The destructors of the thread's own objects may still wait for others.
    }

    /// An exception ends the process where it arises. If anything were cleaned up before that, its text would be lost.
    [[gnu::noinline]] static void runOrEnd(Task& work) noexcept { runTask(work); }
    [[gnu::noinline]] static void runTask(Task& work) { work.run(); }

    void run(std::unique_lock<std::mutex>& guard, Worker& self, Place place) {
        Task work = std::move(place->work);
        ready_.erase(place);
        self.work = ++begun_;
        setState(self, State::Running);
        callThreads();
        guard.unlock();
        const OpenSubmissions outer = std::exchange(openSubmissions, {});
        runOrEnd(work);
        openSubmissions = outer;
        guard.lock();
        setState(self, State::Free);
        if (--unfinished_ == 0) {
            becameIdle_.notify_all();
        }
    }

    Place firstOfCaller() { return std::ranges::find(ready_, std::this_thread::get_id(), &Ready::submitter); }

    /// Does what the caller has submitted if no other thread could ever come for it.
    void runUnserved(std::unique_lock<std::mutex>& guard) {
        while (called_ == 0 && threads_ == isOwnThread_) {
            const auto next = firstOfCaller();
            if (next == ready_.end()) {
                return;
            }
            if (openSubmissions.count != 0) {
                openSubmissions.haveLeftWork = true;
                return;
            }
            if (depth_ == kMostWithinOneAnother) {
                return;  // To the loop that this is within.
            }
            runHere(guard, next);
        }
    }

    /// For a thread that would wait in vain, as the pool has none left to run what it waits for.
    void runHere(std::unique_lock<std::mutex>& guard, Place place) {
        Worker here;
        here.outer = std::exchange(self_, &here);
        const State outerState = here.outer ? here.outer->state : State::Free;
        if (here.outer) {
            setState(*here.outer, State::Waiting);
        }
        workers_.push_back(&here);
        ++depth_;
        run(guard, here, place);
        --depth_;
        std::erase(workers_, &here);
        self_ = here.outer;
        if (here.outer) {
            setState(*here.outer, outerState);
        }
    }

    /// Work may wait for other work without saying so: an application's handlers know only its own means. Whoever
    /// sleeps at the end of a look, and has begun nothing since its start, is taken to wait. So is somebody who may be
    /// waiting awake, now and then, as long as nobody begins anything.
    void watch(std::unique_lock<std::mutex>& guard) {
        isWatched_ = true;
        const uint64_t before = begun_;
        guard.unlock();
        std::this_thread::sleep_for(kLook);
        guard.lock();
        isWatched_ = false;
        looksInVain_ = begun_ == before ? looksInVain_ + 1 : 0;
        for (Worker* worker : workers_) {
            if (worker->state == State::Running && worker->work <= before &&
                (looksInVain_ >= kMostLooksInVain || isAsleep(worker->id))) {
                setState(*worker, State::Waiting);
                looksInVain_ = 0;
            }
        }
    }

    /// Sleeps until the thread is called. False when it may end; one always rests, as another might not be had.
    bool rest(std::unique_lock<std::mutex>& guard, Worker& self) {
        resting_.push_back(&self);
        while (!self.called.wait_for(guard, kLongestRest, [&] { return self.isCalled; })) {
            if (resting_.size() > 1) {
                std::erase(resting_, &self);
                return false;
            }
        }
        self.isCalled = false;
        --called_;
        return true;
    }

    static thread_local Worker* self_;
    static thread_local bool isOwnThread_;  ///< Whether the calling thread is one of the pool's.
    static thread_local int depth_;         ///< How many pieces of work it runs within one another.
    const int processors_ = std::max<int>(std::thread::hardware_concurrency(), 1);

    ProcessLock<std::mutex> mutex_;
    std::condition_variable becameIdle_;
    std::deque<Ready> ready_;
    size_t unfinished_ = 0;
    uint64_t begun_ = 0;

    std::vector<Worker*> workers_;  ///< Other threads that run work are here, too.
    size_t threads_ = 0;            ///< The pool's own.
    std::vector<Worker*> resting_;  ///< The last to rest is the first to be called, so that the others may end.
    int running_ = 0;
    size_t called_ = 0;  ///< Those that have not come yet.
    bool isWatched_ = false;
    int looksInVain_ = 0;

    const InForkedProcess inForkedProcess_{[] { shared().beginAnew(); }};
};

thread_local ThreadPool::Worker* ThreadPool::self_ = nullptr;
thread_local bool ThreadPool::isOwnThread_ = false;
thread_local int ThreadPool::depth_ = 0;

/// A thread begins with the priority of the one that has started it. But what it is for may take long, and belongs to
/// everybody.
void leaveRealTimePriority() {
    int policy = SCHED_OTHER;
    sched_param priority{};
    pthread_getschedparam(pthread_self(), &policy, &priority);
    if (policy == SCHED_FIFO || policy == SCHED_RR) {
        priority.sched_priority = 0;
        pthread_setschedparam(pthread_self(), SCHED_OTHER, &priority);
    }
}

}  // namespace

bool startThread(Task body) {
    if (systemFaults().threadCreation.fires()) {
        return false;
    }
    try {
        std::thread([body = std::move(body)]() mutable {
            leaveRealTimePriority();
            body.run();
        }).detach();
        return true;
    } catch (const std::system_error&) {
        return false;
    }
}

WaitingForOthers::WaitingForOthers() {
    ThreadPool::shared().beginWait();
}

WaitingForOthers::~WaitingForOthers() {
    ThreadPool::shared().endWait();
}

WorkSubmission::WorkSubmission() {
    ++openSubmissions.count;
}

WorkSubmission::~WorkSubmission() {
    if (--openSubmissions.count == 0) {
        ThreadPool::catchUp();
    }
}

bool WorkSubmission::hasLeftWork() {
    return openSubmissions.haveLeftWork;
}

WorkSubmission::Suspension::Suspension() : suspended_(std::exchange(openSubmissions.count, 0)) {}

WorkSubmission::Suspension::~Suspension() {
    openSubmissions.count = suspended_;
}

WorkQueue::WorkQueue(std::string label, QualityOfService quality, bool isSerial)
    : label_(std::move(label)), quality_(quality), isSerial_(isSerial) {}

Ref<WorkQueue> WorkQueue::serial(std::string label, QualityOfService quality) {
    if (systemFaults().workQueueCreation.fires()) {
        return nullptr;
    }
    return Ref<WorkQueue>::adopt(new WorkQueue(std::move(label), quality, true));
}

WorkQueue& WorkQueue::global() {
    struct Global {
        WorkQueue queue{"global", QualityOfService::Default, false};
    };
    return onlyOne<Global>().queue;
}

void WorkQueue::async(Task work) {
    if (!isSerial_) {
        return ThreadPool::shared().submit(std::move(work));
    }
    const WorkSubmission submission;
    const std::lock_guard guard(mutex_);
    pending_.push_back(std::move(work));
    callPool();
}

void WorkQueue::beginTurn() {
    if (!isSerial_) {
        return;
    }
    if (isCurrent()) {
        crash("synchronous call on the queue \"%s\" from its own work", label_.c_str());
    }
    turn_.lock();
    runPending();
}

void WorkQueue::endTurn() {
    if (isSerial_) {
        const std::lock_guard guard(mutex_);
        runner_.store({}, std::memory_order_relaxed);
        turn_.unlock();
        callPool();
    }
}

/// Leaves what is submitted meanwhile to the next turn. An exception ends the process where it arises.
void WorkQueue::runPending() noexcept {
    runner_.store(std::this_thread::get_id(), std::memory_order_relaxed);
    std::unique_lock guard(mutex_);
    for (size_t due = pending_.size(); due != 0; --due) {
        Task work = std::move(pending_.front());
        pending_.pop_front();
        guard.unlock();
        work.run();
        guard.lock();
    }
}

/// Whoever has the turn comes here again at its end. The pool never waits for that: where the host has no thread to
/// give, it may run on the very one that has the turn, or on the last that could do what the turn waits for.
void WorkQueue::callPool() {
    const bool isTaken = runner_.load(std::memory_order_relaxed) != std::thread::id{};
    if (pending_.empty() || isTaken || std::exchange(isServed_, true)) {
        return;
    }
    ThreadPool::shared().submit([self = Ref(this)] {
        const WorkSubmission submission;
        {
            const std::lock_guard guard(self->mutex_);
            self->isServed_ = false;
            if (!self->turn_.try_lock()) {
                return;
            }
        }
        self->runPending();
        self->endTurn();
    });
}

void WorkGroup::enter() {
    const std::lock_guard guard(mutex_);
    ++members_;
}

void WorkGroup::leave() {
    const WorkSubmission submission;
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
    const auto wasEmpty = [this, before = timesEmptied_] { return members_ == 0 || timesEmptied_ != before; };
    if (!wasEmpty()) {
        guard.unlock();
        const WaitingForOthers waiting;
        guard.lock();
        emptied_.wait(guard, wasEmpty);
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
    const WorkSubmission submission;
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
