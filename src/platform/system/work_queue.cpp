#include "platform/system/work_queue.h"

#include "platform/system/fault.h"
#include "platform/system/fork.h"
#include "platform/system/log.h"

#include <pthread.h>
#include <sys/resource.h>
#include <unistd.h>

#include <csignal>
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

/// Whether main() has ended by pthread_exit(), and so many threads are left.
bool isLeftByMain(size_t threads) {
    std::ifstream file("/proc/self/status");
    bool hasEnded = false;
    for (std::string word; file >> word;) {
        if (word == "State:") {
            hasEnded = file >> word && word == "Z";
        } else if (size_t count = 0; word == "Threads:") {
            return hasEnded && file >> count && count == threads + 1;
        }
    }
    return false;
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

/// An exception ends the process where it arises. If anything were cleaned up before that, its text would be lost.
[[gnu::noinline]] void runTask(Task& work) {
    work.run();
}
[[gnu::noinline]] void runOrEnd(Task& work) noexcept {
    runTask(work);
}

/// Its threads take work in the order submitted, while fewer of them run than there are processors. What is urgent has
/// as many threads to itself, and never few: a small machine's processors can be shared, but who waits for a thread
/// waits until a handler of the application's has returned. One more watches the others as long as there is work that
/// none may take.
class ThreadPool {
public:
    static ThreadPool& shared() { return onlyOne<ThreadPool>(); }

    bool start() {
        const std::lock_guard guard(mutex_);
        return threads_ + called_ != 0 || callThread();
    }

    /// A thread of the pool's that is about to return needs nobody else for the work.
    void submit(Task work, QualityOfService quality, bool callerTakesIt = false) {
        const std::lock_guard guard(mutex_);
        lanes_[quality != QualityOfService::UserInitiated].ready.push_back(std::move(work));
        ++unfinished_;
        if (!callerTakesIt) {
            callThreads();
        }
    }

    static void setWaiting(bool waits) {
        if (self_) {
            const std::lock_guard guard(shared().mutex_);
            shared().setRunning(*self_, !waits);
            shared().callThreads();
        }
    }

    bool hasProcessToItself() {
        const std::lock_guard guard(mutex_);
        return unfinished_ == 0 && isLeftByMain(threads_ + 1);
    }

    void waitUntilIdle() {
        std::unique_lock<std::mutex> guard(mutex_);
        becameIdle_.wait(guard, [this] { return unfinished_ == 0; });
    }

private:
    struct Lane {
        std::deque<Task> ready;
        int running = 0;
    };

    struct Worker {
        pid_t id = gettid();
        Lane* lane = nullptr;
        bool isRunning = false;  ///< Rather than free or waiting.
        uint64_t work = 0;       ///< The number of what it has begun last.
        bool isCalled = false;
        std::condition_variable called;
    };

    static constexpr auto kLook = 5ms;
    static constexpr int kMostLooksInVain = 20;
    static constexpr auto kLongestRest = 10s;

    /// A forked process has only the thread that forked. What had not begun is left to the parent, and not even let go
    /// of: it holds things of the parent's.
    void beginAnew() {
        std::construct_at(&lanes_);
        std::construct_at(&becameIdle_);
        resting_.clear();
        workers_.clear();
        if (self_) {
            self_->id = gettid();
            self_->lane->running = self_->isRunning;
            workers_.push_back(self_);
        }
        unfinished_ = threads_ = workers_.size();
        called_ = 0;
        isWatched_ = false;
    }

    void setRunning(Worker& worker, bool isRunning) {
        worker.lane->running += isRunning - worker.isRunning;
        worker.isRunning = isRunning;
    }

    /// How much of a lane's work threads may begin now.
    size_t startableIn(const Lane& lane) const {
        constexpr int kLeastForUrgent = 16;
        const int threads = &lane == &lanes_.front() ? std::max(processors_, kLeastForUrgent) : processors_;
        return std::min<size_t>(lane.ready.size(), std::max(threads - lane.running, 0));
    }

    /// Sees to it that enough threads are on their way to the work. When the host has none to give, the work is left to
    /// those that there are, and every later call tries again.
    void callThreads() {
        size_t ready = 0;
        size_t wanted = 0;
        for (const Lane& lane : lanes_) {
            ready += lane.ready.size();
            wanted += startableIn(lane);
        }
        wanted += wanted != ready && !isWatched_;
        while (called_ < wanted && callThread()) {
        }
    }

    bool callThread() {
        if (!resting_.empty()) {
            resting_.back()->isCalled = true;
            resting_.back()->called.notify_one();
            resting_.pop_back();
        } else if (const bool isNeeded = threads_ + called_ < 2;  // One may wait for what another is to run.
                   !(isNeeded || hasRoomForThreads(called_ + 1)) || !startThread([] { shared().serve(); })) {
            return false;
        }
        ++called_;
        return true;
    }

    void serve() {
        Worker self;
        self_ = &self;
        std::unique_lock<std::mutex> guard(mutex_);
        workers_.push_back(self_);
        ++threads_;
        --called_;
        do {
            while (runNext(guard, self) || watch(guard)) {
            }
        } while (rest(guard, self));
        std::erase(workers_, self_);
        --threads_;
        self_ = nullptr;  // The destructors of the thread's own objects may still wait for others.
    }

    /// False when there is nothing that a thread may begin now.
    bool runNext(std::unique_lock<std::mutex>& guard, Worker& self) {
        const auto lane = std::ranges::find_if(lanes_, [this](const Lane& each) { return startableIn(each) != 0; });
        if (lane == lanes_.end()) {
            return false;
        }
        Task work = std::move(lane->ready.front());
        lane->ready.pop_front();
        self.lane = &*lane;
        self.work = ++begun_;
        setRunning(self, true);
        callThreads();
        guard.unlock();
        runOrEnd(work);
        guard.lock();
        setRunning(self, false);
        if (--unfinished_ == 0) {
            becameIdle_.notify_all();
        }
        return true;
    }

    /// Work may wait for other work without saying so: an application's handlers know only its own means. Whoever
    /// sleeps at the end of a look, and has begun nothing since its start, is taken to wait. So is somebody who may be
    /// waiting awake, now and then, as long as nobody begins anything. False when there is no need to look.
    bool watch(std::unique_lock<std::mutex>& guard) {
        if (isWatched_ || std::ranges::all_of(lanes_, [](const Lane& lane) { return lane.ready.empty(); })) {
            return false;
        }
        isWatched_ = true;
        const uint64_t before = begun_;
        guard.unlock();
        std::this_thread::sleep_for(kLook);
        guard.lock();
        isWatched_ = false;
        looksInVain_ = begun_ == before ? looksInVain_ + 1 : 0;
        for (Worker* worker : workers_) {
            if (worker->isRunning && worker->work <= before &&
                (looksInVain_ >= kMostLooksInVain || isAsleep(worker->id))) {
                setRunning(*worker, false);
                looksInVain_ = 0;
            }
        }
        return true;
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

    static thread_local Worker* self_;  ///< Null on threads that are not the pool's.
    const int processors_ = std::max<int>(std::thread::hardware_concurrency(), 1);

    ProcessLock<std::mutex> mutex_;
    std::condition_variable becameIdle_;
    std::array<Lane, 2> lanes_;  ///< What is urgent comes first.
    size_t unfinished_ = 0;
    uint64_t begun_ = 0;

    std::vector<Worker*> workers_;
    size_t threads_ = 0;
    std::vector<Worker*> resting_;  ///< The last to rest is the first to be called, so that the others may end.
    size_t called_ = 0;             ///< Those that have not come yet.
    bool isWatched_ = false;
    int looksInVain_ = 0;

    const InForkedProcess inForkedProcess_{[] { shared().beginAnew(); }};
};

thread_local ThreadPool::Worker* ThreadPool::self_ = nullptr;

/// A thread begins with the priority and the processors of the one that has started it. But what it is for may take
/// long, and belongs to everybody.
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

/// While it lives, a thread that the caller starts begins without the signals that the host may deliver to any thread.
/// The application waits for them on its own, and may block them there only after it has made its device.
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

/// Nothing is allocated for the thread: a process that ends while it starts would seem to have lost that.
bool startThread(void (*body)()) {
    if (systemFaults().threadCreation.fires()) {
        return false;
    }
    const auto run = [](void* function) -> void* {
        leaveSettingsOfStarter();
        reinterpret_cast<void (*)()>(function)();
        return nullptr;
    };
    const WithoutSignals withoutSignals;
    pthread_t thread{};
    return pthread_create(&thread, nullptr, run, reinterpret_cast<void*>(body)) == 0 && pthread_detach(thread) == 0;
}

bool startServing() {
    return ThreadPool::shared().start();
}

void endWithLastThread() {
    if (ThreadPool::shared().hasProcessToItself()) {
        std::exit(EXIT_SUCCESS);
    }
}

void waitUntilIdle() {
    ThreadPool::shared().waitUntilIdle();
}

WaitingForOthers::WaitingForOthers() {
    ThreadPool::setWaiting(true);
}

WaitingForOthers::~WaitingForOthers() {
    ThreadPool::setWaiting(false);
}

WorkQueue::WorkQueue(std::string label, QualityOfService quality, bool isSerial)
    : label_(std::move(label)), quality_(quality), isSerial_(isSerial) {}

Ref<WorkQueue> WorkQueue::serial(std::string label, QualityOfService quality) {
    if (systemFaults().workQueueCreation.fires()) {
        return nullptr;
    }
    return Ref<WorkQueue>::adopt(new WorkQueue(std::move(label), quality, true));
}

WorkQueue& WorkQueue::global(QualityOfService quality) {
    struct Global {
        WorkQueue queue{"global", QualityOfService::Default, false};
        WorkQueue urgent{"global, urgent", QualityOfService::UserInitiated, false};
    };
    auto& [queue, urgent] = onlyOne<Global>();
    return quality == QualityOfService::UserInitiated ? urgent : queue;
}

void WorkQueue::async(Task work) {
    if (!isSerial_) {
        return ThreadPool::shared().submit(std::move(work), quality_);
    }
    bool isServed = false;
    {
        const std::lock_guard guard(mutex_);
        pending_.push_back(std::move(work));
        isServed = std::exchange(isServed_, true);
    }
    if (!isServed) {
        callThread(/*callerTakesIt=*/false);
    }
}

void WorkQueue::callThread(bool callerTakesIt) {
    ThreadPool::shared().submit([self = Ref(this)] { self->serve(); }, quality_, callerTakesIt);
}

/// What comes in meanwhile waits behind the work of other queues.
void WorkQueue::serve() {
    {
        const Turn turn(*this);
    }
    const std::lock_guard guard(mutex_);
    isServed_ = !pending_.empty();
    if (isServed_) {
        callThread(/*callerTakesIt=*/true);
    }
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

/// Leaves what is submitted meanwhile to the next turn.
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
    const Ref self(this);  // A process that ends destroys its globals, whoever waits for one.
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
    const std::lock_guard guard(mutex_);
    if (members_ == 0) {
        queue.async(std::move(work));
    } else {
        followers_.push_back({&queue, std::move(work)});
    }
}

}  // namespace nyxel::sys
