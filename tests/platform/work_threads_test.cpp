// How many threads serve the work queues, and that no work is lost where the host has none to give.
#include "platform/system/event_source.h"
#include "platform/system/fault.h"
#include "tests/support/process.h"

#include <gmock/gmock.h>

#include <pthread.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <fstream>
#include <latch>
#include <set>

namespace nyxel::sys {
namespace {

const int kProcessors = static_cast<int>(std::max(std::thread::hardware_concurrency(), 1U));

/// On how many threads that many pieces of short work run.
size_t threadsThatServe(int pieces) {
    std::vector<std::thread::id> runners(pieces);
    for (std::thread::id& runner : runners) {
        WorkQueue::global().async([&runner] { runner = std::this_thread::get_id(); });
    }
    waitUntilIdle();
    return std::set(runners.begin(), runners.end()).size();
}

TEST(WorkThreads, AreAboutAsManyAsProcessors) {
    EXPECT_THAT(threadsThatServe(2000), testing::AllOf(testing::Ge(1), testing::Le(2 * kProcessors)));
}

/// None goes on before all have come, so that each needs a thread of its own.
TEST(WorkThreads, TakeThePlaceOfThoseThatWait) {
    const auto meet = [](int count, const std::function<void()>& arriveAndWait) {
        for (int i = 0; i < count; ++i) {
            WorkQueue::global().async(arriveAndWait);
        }
        waitUntilIdle();
    };
    {
        const int count = 12 * kProcessors;
        const auto missing = makeRef<WorkGroup>();
        for (int i = 0; i < count; ++i) {
            missing->enter();
        }
        meet(count, [&] {
            missing->leave();
            missing->wait();
        });
    }
    {
        std::latch missing(5 * kProcessors);
        meet(5 * kProcessors, [&] { missing.arrive_and_wait(); });
    }
    {
        std::atomic<int> missing = kProcessors + 1;
        meet(kProcessors + 1, [&] {
            for (--missing; missing != 0;) {
                std::this_thread::yield();
            }
        });
    }
    EXPECT_LE(threadsThatServe(2000), 2 * kProcessors) << "once nobody waits any longer";
}

TEST(WorkThreads, DoNotTakeOverARealTimePriority) {
    test::runInChildProcess([] {
        const sched_param lowest{.sched_priority = sched_get_priority_min(SCHED_FIFO)};
        pthread_setschedparam(pthread_self(), SCHED_FIFO, &lowest);  // Or it shows nothing, where that is not allowed.
        int policy = -1;
        WorkQueue::global().async([&] { policy = sched_getscheduler(0); });
        waitUntilIdle();
        EXPECT_EQ(policy, SCHED_OTHER);
    });
}

TEST(WorkThreads, ThatCannotBeHadLeaveTheWorkToOthers) {
    test::runInChildProcess([] {
        FaultTrigger& creation = systemFaults().threadCreation;
        creation.failAlways();
        const auto queue = WorkQueue::serial("work without a thread");
        std::vector<int> order;
        queue->async([&] { order.push_back(1); });
        queue->async([&] { order.push_back(2); });
        queue->sync([&] { order.push_back(3); });
        EXPECT_THAT(order, testing::ElementsAre(1, 2, 3));

        const auto group = makeRef<WorkGroup>();
        std::thread::id runner;
        group->async(WorkQueue::global(), [&] {
            const auto inner = makeRef<WorkGroup>();
            inner->async(WorkQueue::global(), [&] { runner = std::this_thread::get_id(); });
            inner->wait();
        });
        group->wait();
        EXPECT_EQ(runner, std::this_thread::get_id()) << "as no other thread can be had";

        const auto fired = makeRef<WorkGroup>();
        fired->enter();
        Timer timer(queue, [&] { fired->leave(); });
        timer.schedule(Duration::zero());
        creation.disarm();
        timer.schedule(Duration::zero());
        fired->wait();

        creation.failAlways();
        EXPECT_EQ(threadsThatServe(2000), 1u) << "which the timer has needed";
    });
}

/// The pool cannot know that an application waits by its own means.
TEST(WorkThreads, ThatCannotBeHadLeaveTheWorkToWhoeverSubmitsIt) {
    test::runInChildProcess([] {
        systemFaults().threadCreation.failAlways();
        const auto ask = [](WorkQueue& queue, const std::function<void()>& work) {
            std::latch done(1);
            queue.async([&] {
                work();
                done.count_down();
            });
            done.wait();
        };
        const auto queue = WorkQueue::serial("work that submits more");
        std::vector<int> order;
        ask(WorkQueue::global(), [&] {
            ask(*queue, [&] {
                queue->async([&] { order.push_back(2); });
                WorkQueue::global().async([&] { queue->sync([&] { order.push_back(3); }); });
                order.push_back(1);
            });
            ask(*queue, [&] { order.push_back(4); });
        });
        EXPECT_THAT(order, testing::ElementsAre(1, 2, 3, 4));

        // Each of them asks for the group's lock.
        const auto group = makeRef<WorkGroup>();
        group->enter();
        group->notify(WorkQueue::global(), [&] { group->notify(*queue, [&] { order.clear(); }); });
        group->leave();
        EXPECT_THAT(order, testing::IsEmpty());

        int left = 100'000;
        const std::function<void()> next = [&] {
            if (--left != 0) {
                WorkQueue::global().async(next);
            }
        };
        next();
        EXPECT_EQ(left, 0);
    });
}

TEST(WorkThreads, ThatCannotBeHadLeaveItToTheClocksToFireTimers) {
    test::runInChildProcess([] {
        std::latch fired(2);
        Timer timer(WorkQueue::serial("timer"), [&] {
            fired.count_down();
            if (!fired.try_wait()) {
                timer.schedule(Duration::zero());
            }
        });
        timer.schedule(std::chrono::hours(1));
        systemFaults().threadCreation.failAlways();
        timer.schedule(Duration::zero());
        fired.wait();
    });
}

/// Another thread's work may need a lock that this one holds.
TEST(WorkThreads, ThatCannotBeHadLeaveToEachThreadItsOwnWork) {
    test::runInChildProcess([] {
        systemFaults().threadCreation.failAlways();
        std::vector<std::thread::id> runners;
        const auto submit = [&] { WorkQueue::global().async([&] { runners.push_back(std::this_thread::get_id()); }); };
        std::thread::id other;
        {
            const WorkSubmission submission;
            submit();
            std::thread([&] {
                other = std::this_thread::get_id();
                submit();
                const WaitingForOthers waiting;
            }).join();
        }
        EXPECT_THAT(runners, testing::ElementsAre(other, std::this_thread::get_id()));
    });
}

TEST(WorkThreads, ThatCannotBeHadMayBeWaitedForInASerialQueuesTurn) {
    test::runInChildProcess([] {
        systemFaults().threadCreation.failAlways();
        const auto queue = WorkQueue::serial("a turn that waits");
        int later = 0;
        const auto waitInTurn = [&](const std::function<void()>& wait) {
            queue->async([] {});  // The pool then has something to do for this queue.
            queue->sync([&] {
                queue->async([&] { ++later; });
                wait();
            });
        };
        waitInTurn([] {
            const auto group = makeRef<WorkGroup>();
            group->async(WorkQueue::global(), [] {});
            group->wait();
        });
        waitInTurn([] { std::thread([] { const WaitingForOthers waiting; }).join(); });
        waitUntilIdle();
        EXPECT_EQ(later, 2);
    });
}

TEST(WorkThreads, LeaveAddressSpaceToAProcessThatHasLittle) {
    test::runInChildProcess([] {
        uint64_t pages = 0;
        std::ifstream("/proc/self/statm") >> pages;
        const rlim_t most = pages * static_cast<uint64_t>(sysconf(_SC_PAGESIZE)) + (rlim_t{512} << 20);
        const rlimit limit{most, most};
        ASSERT_EQ(setrlimit(RLIMIT_AS, &limit), 0);

        const auto missing = makeRef<WorkGroup>();
        const int count = 12 * kProcessors;
        for (int i = 0; i < count; ++i) {
            missing->enter();
        }
        std::mutex oneByOne;
        int refusals = 0;
        for (int i = 0; i < count; ++i) {
            WorkQueue::global().async([&] {
                {
                    const std::lock_guard guard(oneByOne);
                    constexpr size_t kSize = 100 << 20;
                    void* const memory = mmap(nullptr, kSize, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
                    refusals += memory == MAP_FAILED || munmap(memory, kSize) != 0;
                }
                missing->leave();
                missing->wait();
            });
        }
        waitUntilIdle();
        EXPECT_EQ(refusals, 0);
    });
}

#ifndef __SANITIZE_THREAD__  // It allows a forked process no threads.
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
    threadsThatServe(100);

    std::atomic<int> parentsCalls = 0;
    const MemoryPressureSource source(WorkQueue::serial("pressure"), [&](auto) { ++parentsCalls; });
    Timer later(WorkQueue::serial("later"), [&] { ++parentsCalls; });
    later.schedule(std::chrono::hours(1));
    test::runInForkedProcess([&] {
        threadsThatServe(100);
        Timer own(WorkQueue::serial("timer of the child"), [&] { fired->leave(); });
        fire(own, *fired);

        postMemoryPressure(MemoryPressure::Critical);
        ManualClock().advance(std::chrono::hours(2));
        waitUntilIdle();
        EXPECT_EQ(parentsCalls, 0);
    });
}
#endif

}  // namespace
}  // namespace nyxel::sys
