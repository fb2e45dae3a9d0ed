#include "device/zqvs_pool_decay.h"

#include "tests/support/process.h"

#include <gtest/gtest.h>

namespace ZQV {
namespace {

TEST(PoolDecay, CountsNoEndWithoutItsBeginning) {
    constexpr int kActivities = 3000;
    PoolDecay decay([](float) {});
    std::atomic<int> begun = 0;
    std::atomic<int> ended = 0;
    const auto waitFor = [](const std::atomic<int>& count, int least) {
        while (count < least) {
            std::this_thread::yield();
        }
    };
    test::runOnThreads(3, [&](unsigned thread) {
        // Each activity begins on one thread and ends on another, while the third counts.
        for (int i = 0; i < kActivities && thread == 0; ++i) {
            waitFor(ended, i);
            decay.alertCommandBufferActivityStart();
            ++begun;
        }
        for (int i = 0; i < kActivities && thread == 1; ++i) {
            waitFor(begun, i + 1);
            decay.alertCommandBufferActivityComplete();
            ++ended;
        }
        while (ended != kActivities && thread == 2) {
            ASSERT_GE(decay.activityCount(), 0);
        }
    });
    EXPECT_EQ(decay.activityCount(), 0);
}

}  // namespace
}  // namespace ZQV
