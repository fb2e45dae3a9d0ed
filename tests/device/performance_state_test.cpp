/*
 * Tests the assertions that hold a device at one performance level, and the consistent mode
 * offered by the same class. They run against a simulated kernel that records calls and can be
 * told to fail or to alter its replies. Requests for the held level share one assertion, and its
 * last release tells the kernel to let go. Selector 269 carries both acquiring and releasing, so
 * its recorded calls show what reached the kernel.
 */
#include "device/profiling/zqva_performance_state.h"
#include "platform/kernex/kernel.h"
#include "tests/support/process.h"

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using enum NYQDevicePerformanceState;
using testing::HasSubstr;

class PerformanceStateTest : public testing::Test {
protected:
    struct Owner : NYQObject {};

    // The order matters: state is built from owner and connection, and is destroyed before them.
    Ref<Owner> owner = makeRef<Owner>();
    std::unique_ptr<KernexConnection> connection = KernexServiceOpen(kKernexAcceleratorPort);
    PerformanceState state{*owner, connection.get()};
    Ref<NYQError> error;
    const kernel::CallRecorder recorder;
};

TEST_F(PerformanceStateTest, OneLevelIsHeldUntilItsLastReferenceGoes) {
    auto held = state.newPerformanceStateAssertion(Medium, &error);
    EXPECT_EQ(state.newPerformanceStateAssertion(Medium, &error), held);
    EXPECT_EQ(state.currentPerformanceState(), Medium);
    EXPECT_TRUE(held->wasPerformanceStateAssertionMaintained());
    EXPECT_FALSE(state.newPerformanceStateAssertion(Maximum, &error));
    EXPECT_THAT(error->localizedDescription(), HasSubstr("NYQDevicePerformanceState (2) is incompatible"));
    EXPECT_FALSE(state.newPerformanceStateAssertion(NYQDevicePerformanceState{3}, &error));
    EXPECT_EQ(error->code(), 2);
    EXPECT_THAT(
        test::captureStandardError([&] { state.newPerformanceStateAssertion(NYQDevicePerformanceState{3}, nullptr); }),
        Not(HasSubstr("Nyxel error")));
    // Only the first request reached the kernel. The repeated one shared its assertion, and the
    // others were refused before any call.
    EXPECT_EQ(recorder.calls(269).size(), 1u);

    held.reset();
    // A release is told apart by the value 4 in the second input byte.
    EXPECT_EQ(recorder.calls(269).back().input[1], std::byte{4});
    EXPECT_TRUE(state.newPerformanceStateAssertion(Maximum, &error));
}

TEST_F(PerformanceStateTest, KernelRefusalsBecomeErrors) {
    // Two of these results share code 3, so only the text tells them apart.
    const std::tuple<KernexReturn, int, const char*> cases[] = {{0xE00002C1, 3, "does not have permission"},
                                                                {0xE00002C5, 2, "in an incompatible state"},
                                                                {0xE00002BC, 3, "Failed to acquire"}};
    for (const auto& [result, code, text] : cases) {
        kernel::failSelector(269, result);
        EXPECT_FALSE(state.newPerformanceStateAssertion(Minimum, &error));
        EXPECT_EQ(error->code(), code);
        EXPECT_THAT(error->localizedDescription(), HasSubstr(text));
    }
}

TEST_F(PerformanceStateTest, ConsistentModeGoesOffWhenItsLevelIsRefused) {
    EXPECT_TRUE(state.enableConsistentPerfState(Maximum));
    EXPECT_EQ(state.getConsistentPerfStateInfoAndReset(true),
              (NYQPerformanceStateInfo{{"is_enabled", 1}, {"was_consistent", 1}, {"level", 2}}));
    // A refused level does not leave the earlier one running: the mode is off afterwards.
    EXPECT_FALSE(state.enableConsistentPerfState(Unknown));
    EXPECT_EQ(state.getConsistentPerfStateInfoAndReset(false)->at("is_enabled"), 0);

    kernel::editReplies([](auto& replies) { replies.performanceState.level = 3; });
    EXPECT_EQ(state.currentPerformanceState(), Unknown);
    EXPECT_EQ(state.getConsistentPerfStateMappingTable()->at("mid_pstate"), 3);
    // When the query itself fails, the current level is reported as Minimum, not Unknown, and
    // there is no mapping table.
    kernel::failSelector(265, kKernexError);
    EXPECT_EQ(state.currentPerformanceState(), Minimum);
    EXPECT_FALSE(state.getConsistentPerfStateMappingTable());
}

TEST_F(PerformanceStateTest, ARaceWithTheLastReleaseNeverEndsANewerAssertion) {
    test::captureStandardError([&] {
        test::runOnThreads(4, [&](unsigned) {
            for (int i = 0; i < 300; ++i) {
                // The returned reference dies with this statement, so over 1,200 requests the
                // threads keep meeting an assertion that is just ending.
                EXPECT_TRUE(state.newPerformanceStateAssertion(Medium, nullptr));
            }
        });
    });
    // The kernel refuses to release what is not held.
    const auto calls = recorder.calls(269);
    // If an old assertion's release came after a newer one's acquire, it would end the newer hold,
    // and the newer one's own release would then fail and show up here.
    EXPECT_THAT(calls, testing::Each(testing::Field(&kernel::Call::result, kKernexSuccess)));
    EXPECT_EQ(calls.back().input[1], std::byte{4});
}

}  // namespace
}  // namespace ZQV
