/*
 * Takes locks, queues, groups, timers, event sources, logs and small helpers through ordinary use,
 * misuse and races. Most tests that depend on time advance a ManualClock instead of sleeping, and
 * those that leave work to queues call `waitUntilIdle` or wait by `sync` before they look at the
 * results. Misuse and sparing prints are tested in child processes, because the one ends the
 * process and the other depends on what it has printed before.
 */
#include "platform/system/backtrace.h"
#include "platform/system/digest.h"
#include "platform/system/event_source.h"
#include "platform/system/lock.h"
#include "platform/system/log.h"
#include "platform/system/long_wait.h"
#include "platform/system/recorder.h"
#include "tests/support/allocation_counter.h"
#include "tests/support/process.h"

#include <gmock/gmock.h>

#include <future>

namespace nyxel::sys {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

TEST(UnfairLock, ExcludesThreadsAndOnceRunsOnce) {
    UnfairLock lock;
    Once once;
    int total = 0;
    int firstRuns = 0;
    test::runOnThreads(8, [&](unsigned) {
        once.run([&] { ++firstRuns; });
        // `run` may return only when the first call has finished, also to threads that came in the
        // meantime. That is why a plain int can be read here.
        EXPECT_EQ(firstRuns, 1);
        for (int i = 0; i < 5000; ++i) {
            const std::lock_guard guard(lock);
            ++total;
        }
    });
    EXPECT_EQ(total, 40000);
}

TEST(SystemServices, MisuseEndsTheProcess) {
    UnfairLock lock;
    EXPECT_DEATH(lock.assertOwner(), "does not own");
    const std::lock_guard guard(lock);
    // An owner who tries again is merely told no, whereas `lock` would wait for itself and
    // therefore ends the process.
    EXPECT_FALSE(lock.try_lock());
    EXPECT_DEATH(lock.lock(), "already holds");
    EXPECT_DEATH(makeRef<WorkGroup>()->leave(), "unbalanced");
    const auto queue = WorkQueue::serial("nested");
    // The inner call would wait for the work that it is part of.
    EXPECT_DEATH(queue->sync([&] { queue->sync([] {}); }), "from its own work");
}

TEST(WorkQueue, KeepsTheOrderOfEightProducerThreads) {
    const auto queue = WorkQueue::serial("order");
    std::array<int, 8> next{};
    int total = 0;
    test::runOnThreads(8, [&](unsigned producer) {
        for (int item = 0; item < 200; ++item) {
            // `producer` and `item` are copied because the work may run after they have changed.
            // The rest is captured by reference and lives until the last `sync` below. Plain ints
            // are enough, since a serial queue runs one piece of work at a time.
            const auto work = [&, producer, item] {
                EXPECT_EQ(next[producer]++, item);
                ++total;
            };
            // Items 0, 7, 14 and so on are synchronous and must still wait for the earlier
            // asynchronous ones of their producer.
            item % 7 == 0 ? queue->sync(work) : queue->async(work);
        }
    });
    EXPECT_EQ(queue->sync([&] { return total; }), 1600);
}

TEST(WorkQueue, RunsWhatItsWorkSubmitsThoughNobodyComesLater) {
    const auto queue = WorkQueue::serial("turns");
    std::atomic<int> runs = 0;
    const auto submit = [&] { queue->async([&] { ++runs; }); };
    // The work that submits runs on the caller here and on the queue's side below. In both cases
    // no later call comes that could start what it has submitted.
    queue->sync(submit);
    waitUntilIdle();
    EXPECT_EQ(runs, 1);
    queue->async(submit);
    waitUntilIdle();
    EXPECT_EQ(runs, 2);
}

TEST(WorkQueue, ASynchronousCallStaysOnTheCallerAndAllocatesNothing) {
    const auto queue = WorkQueue::serial("sync");
    threadNumber();  // The first takes an allocation.
    const test::AllocationCounter allocations;
    EXPECT_EQ(queue->sync([] { return std::this_thread::get_id(); }), std::this_thread::get_id());
    EXPECT_EQ(allocations.count(), 0u);
    queue->async([] {});
    // Shows that the counter does notice allocations, without which the 0 above would prove
    // nothing.
    EXPECT_GT(allocations.count(), 0u);
}

TEST(WorkGroup, TheGlobalQueueProgressesWhileItsThreadsWait) {
    const auto gate = makeRef<WorkGroup>();
    const auto waiters = makeRef<WorkGroup>();
    std::atomic<int> passed = 0;
    gate->enter();
    // All forty block on the queue that must also run the `leave` submitted after them. If they
    // could occupy all of its threads, the gate would never open.
    for (int i = 0; i < 40; ++i) {
        waiters->async(WorkQueue::global(), [&] {
            gate->wait();
            ++passed;
        });
    }
    int seenByFollower = 0;
    // Registered while the forty still wait. It runs once all of them are through, so it sees the
    // full count.
    waiters->notify(WorkQueue::global(), [&] { seenByFollower = passed; });
    WorkQueue::global().async([&] { gate->leave(); });
    waitUntilIdle();
    EXPECT_EQ(seenByFollower, 40);
}

TEST(Timer, FiresExactlyAsTheManualClockPassesAndNeverAfterCancel) {
    // Comes before the first look at the time, so that `start` and both timers go by this clock.
    ManualClock clock;
    const Duration start = monotonicTime();
    const uint64_t wallStart = wallTimeMicroseconds();
    std::vector<Duration> firings;
    const auto note = [&] { firings.push_back(monotonicTime() - start); };
    const auto queue = WorkQueue::serial("timers");
    Timer repeating(queue, note);
    Timer oneShot(queue, note);
    repeating.schedule(1s, 3s);
    oneShot.schedule(2s);
    // Replaces the schedule of the line before, so nothing fires at 2s.
    oneShot.schedule(5s);

    clock.advance(1s - 1ns);
    EXPECT_TRUE(firings.empty());
    // Brings the clock to exactly 7s, which is still in time for the third firing of the repeating
    // timer.
    clock.advance(6s + 1ns);
    repeating.cancel();
    clock.advance(93s);
    // The repeating timer gives 1s, 4s and 7s, the other one 5s. Nothing follows in the 93s after
    // the cancel.
    EXPECT_THAT(firings, ElementsAre(1s, 4s, 5s, 7s));
    // The steps add up to 100s, and the wall clock moves along with the monotonic one.
    EXPECT_EQ(wallTimeMicroseconds() - wallStart, 100'000'000u);
}

TEST(Timer, FiresFromItsOwnThreadUnderTheRealClock) {
    std::promise<void> fired;
    Timer timer(WorkQueue::serial("real"), [&] { fired.set_value(); });
    timer.schedule(0s);
    fired.get_future().wait();
}

TEST(EventSources, LeaveNothingOfTheirHandlersBehind) {
    const ManualClock clock;
    const auto captured = std::make_shared<int>();
    {
        const auto queue = WorkQueue::serial("events");
        Timer timer(queue, [captured] {});
        timer.schedule(1s, 1s);
        const MemoryPressureSource pressure(queue, [captured](auto) {});
        const NotificationSource notification("event", queue, [captured] {});
    }
    // Each of the three handlers had a copy. Only the test's own is left, although the timer was
    // still scheduled when it went away.
    EXPECT_EQ(captured.use_count(), 1);
}

TEST(MemoryPressure, ReachesLiveSourcesOnly) {
    std::vector<MemoryPressure> levels;
    {
        const MemoryPressureSource source(WorkQueue::serial("pressure"), [&](auto level) { levels.push_back(level); });
        postMemoryPressure(MemoryPressure::Critical);
    }
    postMemoryPressure(MemoryPressure::Warning);
    EXPECT_THAT(levels, ElementsAre(MemoryPressure::Critical));
}

TEST(WeakRef, RacesWithTheLastRelease) {
    struct Probe : NYQObject {
        // A reference to an object whose destruction has begun would show up as `alive` being
        // false.
        ~Probe() override { alive = false; }
        bool alive = true;
    };
    for (int round = 0; round < 200; ++round) {
        Ref<Probe> owner = makeRef<Probe>();
        const WeakRef<Probe> weak(owner);
        test::runOnThreads(2, [&](unsigned thread) {
            if (thread == 0) {
                owner.reset();
            } else if (const Ref<Probe> shared = weak.lock()) {
                EXPECT_TRUE(shared->alive);
            }
        });
        // Whichever thread was first, both references are gone after the join.
        EXPECT_TRUE(weak.expired());
        EXPECT_FALSE(weak.lock());
    }
}

TEST(Log, StopsToPrintWhatEachFrameRepeats) {
    test::runInChildProcess([] {
        const std::string printed = test::captureStandardError([] {
            for (int frame = 1; frame <= 100; ++frame) {
                printSparingly("No shadow in frame %d\n", frame);
            }
            printSparingly("No light in frame 100\n");
        });
        EXPECT_THAT(printed, testing::StartsWith("No shadow in frame 1\nNo shadow in frame 2\n"));
        // Ten lines are printed although no two are the same, so the format is what counts and not
        // the text. Another format has a count of its own and still gets through.
        EXPECT_THAT(printed, testing::EndsWith("No shadow in frame 10\nNyxel: No more lines like that are printed\n"
                                               "No light in frame 100\n"));
    });
}

TEST(LongWait, IsToldOnceWhenSeenForTheSecondTime) {
    ManualClock clock;
    // Lets ten seconds pass and returns what was logged in that time only, as the recorder is new
    // for each look.
    const auto look = [&] {
        const Recorder log;
        clock.advance(10s);
        return log.messages(LogLevel::Default);
    };
    look();  // For what has waited before.
    const auto described = [](const char* text) { return [=] { return std::string(text); }; };
    const auto first = described("first"), second = described("second"), third = described("third"),
               late = described("late");
    std::optional<LongWait> oldest(first), middle(second), newest(third);
    EXPECT_THAT(look(), IsEmpty());
    // Takes out the middle one first and then the oldest, so that `third` has to remain known
    // through both removals.
    middle.reset();
    oldest.reset();
    const LongWait latest(late);
    // This is the second look that sees `third` but the first that sees `late`, whose turn comes
    // in the next one. After that both have been told and stay silent.
    EXPECT_THAT(look(), ElementsAre("Nyxel: third\n"));
    EXPECT_THAT(look(), ElementsAre("Nyxel: late\n"));
    EXPECT_THAT(look(), IsEmpty());
}

/// The locale may write fractions with a comma, but what the driver formats has a point.
TEST(Log, LeavesTheApplicationsLocaleInPlace) {
    // Gives the thread a known locale to start from, so that the last line can tell whether
    // `format` has put it back.
    uselocale(LC_GLOBAL_LOCALE);
    EXPECT_EQ(format("%.1f", 0.5), "0.5");
    EXPECT_EQ(uselocale(nullptr), LC_GLOBAL_LOCALE);
}

TEST(Digest, MatchesAKnownAnswer) {
    EXPECT_EQ(toHex(Sha256::of("abc", 3)), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
}

TEST(Backtrace, NamesTheImagesOfItsFrames) {
    // Static, so that its address lies in the program's image and not on the stack.
    static const char inThisProgram = 0;
    EXPECT_TRUE(imageContaining(&inThisProgram)->isMainProgram);
    EXPECT_FALSE(imageContaining(nullptr));
    std::array<void*, 8> frames;
    ASSERT_GT(captureBacktrace(frames), 1u);
    // The innermost frame belongs to a library and not to the test program.
    EXPECT_FALSE(imageContaining(frames[0])->isMainProgram);
}

}  // namespace
}  // namespace nyxel::sys
