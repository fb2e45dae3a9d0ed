// How many threads serve the work queues, and what they do first.
#include "platform/system/delayed_action.h"
#include "platform/system/event_source.h"
#include "platform/system/fault.h"
#include "tests/support/process.h"

#include <gmock/gmock.h>

#include <pthread.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/syscall.h>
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

/// All that is in the background waits until the urgent work has been done, and most of it need not even begin.
TEST(WorkThreads, DoWhatIsUrgentBeforeABacklog) {
    constexpr int kBacklog = 2000;
    std::atomic<int> begun = 0;
    std::atomic<bool> isDone = false;
    for (int i = 0; i < kBacklog; ++i) {
        WorkQueue::global().async([&] {
            for (++begun; !isDone;) {
                std::this_thread::yield();
            }
        });
    }
    int begunBefore = 0;
    WorkQueue::serial("handlers", QualityOfService::UserInitiated)->async([&] {
        begunBefore = begun;
        isDone = true;
    });
    waitUntilIdle();
    EXPECT_LT(begunBefore, kBacklog / 2);
}

TEST(WorkThreads, LeaveAddressSpaceToAProcessThatHasLittle) {
    test::runInChildProcess([] {
        uint64_t pages = 0;
        std::ifstream("/proc/self/statm") >> pages;
        const rlim_t most = pages * static_cast<uint64_t>(sysconf(_SC_PAGESIZE)) + (rlim_t{512} << 20);
        const rlimit limit{most, most};
        ASSERT_EQ(setrlimit(RLIMIT_AS, &limit), 0);

        const int count = 12 * kProcessors;
        std::atomic<int> come = 0;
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
                // The pool sees to it that others come, if it can.
                const WaitingForOthers waiting;
                ++come;
                for (int patience = 10'000; come < count && patience != 0; --patience) {
                    std::this_thread::yield();
                }
            });
        }
        waitUntilIdle();
        EXPECT_EQ(refusals, 0);
    });
}

#ifndef NYXEL_SANITIZED  // Some have a thread of their own, and a forked process may find their locks taken.
TEST(WorkThreads, DoNotKeepAProcessWhoseOtherThreadsHaveEnded) {
    constexpr int kByAnotherThread = 7;
    const auto leaveMain = [](bool leavesAnother) {
        std::atomic<int> firings = 0;
        Timer timer(Ref(&WorkQueue::global()), [&] { ++firings; });
        timer.schedule(std::chrono::milliseconds(1), std::chrono::milliseconds(1));
        std::thread other([&] {
            while (leavesAnother) {
                if (firings > 50) {
                    std::_Exit(kByAnotherThread);
                }
                std::this_thread::yield();
            }
        });
        syscall(SYS_exit, EXIT_FAILURE);  // What pthread_exit() ends with.
    };
    EXPECT_EXIT(leaveMain(false), testing::ExitedWithCode(EXIT_SUCCESS), "");
    EXPECT_EXIT(leaveMain(true), testing::ExitedWithCode(kByAnotherThread), "");
}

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
    std::atomic<int> looks = 0;
    DelayedAction look(std::chrono::hours(1), [&] { ++looks; });
    look.request();
    test::runInForkedProcess([&] {
        threadsThatServe(100);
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
