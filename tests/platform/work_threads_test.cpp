// On which threads the work queues' work runs.
#include "platform/system/delayed_action.h"
#include "platform/system/event_source.h"
#include "tests/support/process.h"

#include <gtest/gtest.h>

#include <pthread.h>
#include <sched.h>

#include <csignal>
#include <latch>

namespace nyxel::sys {
namespace {

void submit(int count, WorkKind kind, const std::function<void()>& work) {
    for (int i = 0; i < count; ++i) {
        WorkQueue::global(kind).async(work);
    }
}

TEST(WorkThreads, OfTheDriversOwnAreAtMostAsManyAsProcessors) {
    std::atomic<int> running = 0;
    std::atomic<int> most = 0;
    submit(2000, WorkKind::Drivers, [&] {
        const int now = ++running;
        for (int before = most; before < now && !most.compare_exchange_weak(before, now);) {
        }
        std::this_thread::yield();
        --running;
    });
    waitUntilIdle();
    EXPECT_LE(most, static_cast<int>(std::max(std::thread::hardware_concurrency(), 1U)));
}

/// None goes on before all have come, so that each needs a thread of its own.
TEST(WorkThreads, TakeThePlaceOfThoseThatWait) {
    constexpr int kCount = 200;
    const auto missing = makeRef<WorkGroup>();
    for (int i = 0; i < kCount; ++i) {
        missing->enter();
    }
    submit(kCount, WorkKind::Drivers, [&] {
        missing->leave();
        missing->wait();
    });
    for (const WorkKind kind : {WorkKind::QueueHandlers, WorkKind::RequestHandlers}) {
        std::latch latch(kCount);
        submit(kCount, kind, [&] { latch.arrive_and_wait(); });
        waitUntilIdle();
    }
}

/// If handlers of requests took all threads, a frame would wait until a program has loaded.
TEST(WorkThreads, ForQueuesAreNotTakenByHandlersOfRequests) {
    std::atomic<int> begun = 0;
    int begunBefore = 0;
    std::latch done(1);
    submit(2000, WorkKind::RequestHandlers, [&] {
        ++begun;
        done.wait();
    });
    submit(1, WorkKind::QueueHandlers, [&] {
        begunBefore = begun;
        done.count_down();
    });
    waitUntilIdle();
    EXPECT_LT(begunBefore, 1000);
}

/// The thread that starts them has a processor to itself, and may block signals later.
TEST(WorkThreads, TakeNothingOverFromTheThreadThatStartsThem) {
    test::runInChildProcess([] {
        cpu_set_t ofMain, own;
        sched_getaffinity(0, sizeof ofMain, &ofMain);
        int policy = -1;
        sigset_t blocked;
        std::thread([&] {
            const sched_param lowest{.sched_priority = sched_get_priority_min(SCHED_FIFO)};
            pthread_setschedparam(pthread_self(), SCHED_FIFO, &lowest);  // Or it shows nothing, where that is refused.
            CPU_ZERO(&own);
            CPU_SET(sched_getcpu(), &own);
            sched_setaffinity(0, sizeof own, &own);
            WorkQueue::global().async([&] {
                policy = sched_getscheduler(0);
                sched_getaffinity(0, sizeof own, &own);
                pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
            });
        }).join();
        waitUntilIdle();
        EXPECT_EQ(policy, SCHED_OTHER);
        EXPECT_TRUE(CPU_EQUAL(&own, &ofMain));
        EXPECT_TRUE(sigismember(&blocked, SIGTERM));
        EXPECT_FALSE(sigismember(&blocked, SIGSEGV));
    });
}

#ifndef NYXEL_SANITIZED  // A forked process may find the sanitizers' own locks taken.
/// What listens or waits for its time is the parent's.
TEST(WorkThreads, AreAnewInAForkedProcess) {
    const auto fire = [](Timer& timer, WorkGroup& fired) {
        fired.enter();
        timer.schedule(Duration::zero());
        fired.wait();
    };
    const auto fired = makeRef<WorkGroup>();
    Timer timer(WorkQueue::serial("timer"), [&] { fired->leave(); });
    fire(timer, *fired);
    submit(100, WorkKind::Drivers, [] {});

    std::atomic<int> parentsCalls = 0;
    const MemoryPressureSource source(WorkQueue::serial("pressure"), [&](auto) { ++parentsCalls; });
    Timer later(WorkQueue::serial("later"), [&] { ++parentsCalls; });
    later.schedule(std::chrono::hours(1));
    std::atomic<int> looks = 0;
    DelayedAction look(std::chrono::hours(1), [&] { ++looks; });
    look.request();
    test::runInForkedProcess([&] {
        submit(100, WorkKind::Drivers, [] {});
        Timer own(WorkQueue::serial("timer of the child"), [&] { fired->leave(); });
        fire(own, *fired);

        postMemoryPressure(MemoryPressure::Critical);
        look.request();
        ManualClock().advance(std::chrono::hours(2));
        waitUntilIdle();
        EXPECT_EQ(parentsCalls, 0);
        EXPECT_EQ(looks, 1);
    });
}
#endif

}  // namespace
}  // namespace nyxel::sys
