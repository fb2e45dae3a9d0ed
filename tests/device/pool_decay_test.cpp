/*
 * Drives the count of running command buffer activities from competing threads, and the timed
 * purges with a clock that moves only when told to. The count must never be seen below zero, and
 * an activity that comes and goes inside the purge callback must set off another round of purges.
 */
#include "device/zqvs_pool_decay.h"

#include "tests/support/process.h"

#include <gtest/gtest.h>

namespace ZQV {
namespace {

TEST(PoolDecay, CountsNoEndWithoutItsBeginning) {
    constexpr int kActivities = 3000;
    PoolDecay decay([](float) {});
    std::mutex mutex;
    std::condition_variable changed;
    std::atomic<int> begun = 0;
    std::atomic<int> ended = 0;
    const auto waitFor = [&](const std::atomic<int>& count, int least) {
        std::unique_lock lock(mutex);
        changed.wait(lock, [&] { return count >= least; });
    };
    // Counting under the mutex keeps an increment from falling between a waiter's check and its
    // sleep, where the wakeup would be lost. One wakeup is enough, since threads 0 and 1 take
    // turns and thread 2 never waits.
    const auto raise = [&](std::atomic<int>& count) {
        const std::lock_guard guard(mutex);
        ++count;
        changed.notify_one();
    };
    test::runOnThreads(3, [&](unsigned thread) {
        // Each activity begins on one thread and ends on another, while the third counts.
        for (int i = 0; i < kActivities && thread == 0; ++i) {
            waitFor(ended, i);
            decay.alertCommandBufferActivityStart();
            raise(begun);
        }
        for (int i = 0; i < kActivities && thread == 1; ++i) {
            waitFor(begun, i + 1);
            decay.alertCommandBufferActivityComplete();
            raise(ended);
        }
        while (ended != kActivities && thread == 2) {
            ASSERT_GE(decay.activityCount(), 0);
        }
    });
    EXPECT_EQ(decay.activityCount(), 0);
}

TEST(PoolDecay, BeginsAnewAfterWorkThatCameDuringTheLastPurge) {
    constexpr int kPurges = 4;
    sys::ManualClock clock;
    int purges = 0;
    PoolDecay decay([&](float) {
        // Only the fourth purge raises work, so exactly one further round follows: 4 + 4 = 8.
        if (++purges == kPurges) {
            decay.alertCommandBufferActivityStart();
            decay.alertCommandBufferActivityComplete();
        }
    });
    decay.start();
    clock.advance(std::chrono::minutes(1));
    EXPECT_EQ(purges, 2 * kPurges);
}

}  // namespace
}  // namespace ZQV
