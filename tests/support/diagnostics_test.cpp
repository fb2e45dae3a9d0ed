/*
 * Tests the driver's diagnostics: error messages, a failed verification, the parsing of
 * environment variables and the switching of signposts. A Recorder, created before the calls under
 * test, collects their log messages and signposts, and injected faults make single system calls
 * fail. The signpost tests run in child processes, so the state that they initialise doesn't reach
 * other tests.
 */
#include "platform/system/event_source.h"
#include "platform/system/fault.h"
#include "platform/system/host.h"
#include "platform/system/recorder.h"
#include "support/zqva_trace_event.h"
#include "support/zqvs_diagnostics.h"
#include "support/zqvs_util.h"
#include "tests/support/process.h"

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

TEST(Diagnostics, GoToStandardErrorAndTwiceToTheLog) {
    const sys::Recorder recorder;
    // The path loses its directory and extension. The log puts another prefix before the text, so
    // its messages begin with "ZQV: ZQV: zqva_x:7:run".
    const std::string text = test::captureStandardError([] { logError({"a/b/zqva_x.cpp", 7, "run"}, "bad %d", 5); });
    EXPECT_EQ(text, "ZQV: zqva_x:7:run: *** bad 5\n");
    EXPECT_THAT(recorder.messages(sys::LogLevel::Error), ElementsAre("ZQV: " + text));
    EXPECT_THAT(recorder.messages(sys::LogLevel::Info), ElementsAre("ZQV: " + text));
}

TEST(Diagnostics, AnUnknownMemorySizeFailsItsVerification) {
    sys::host().systemControls.clear();
    EXPECT_DEATH(getSystemMemorySize(), "getSystemMemorySize: !!! Verification failed: status == 0");
}

TEST(EnvironmentVariables, ParseAsNumbersAndAsBooleans) {
    const struct {
        const char* text;
        uint64_t number;
        bool isNumber;
        bool boolean;
        int warnings;
    } cases[] = {
        {"0x1F", 31, true, true, 1}, {"12abc", 12, true, true, 1}, {" 0x10", 0, true, true, 1},
        {"abc", 0, false, true, 2},  {"", 0, false, true, 0},      {nullptr, 0, false, true, 0},
        {"0", 0, true, false, 0},    {"01", 1, true, true, 1},     {"true", 0, false, true, 2},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text ? c.text : "unset");
        const test::ScopedEnvironment variable("NAME", c.text);
        const sys::Recorder recorder;
        // No case expects 99, so "abc" and the unset variable show that the number becomes 0 even
        // when the function returns false.
        uint64_t number = 99;
        // A hexadecimal prefix counts only at the very start: "0x1F" gives 31, but " 0x10" gives
        // 0. "12abc" still counts as the number 12.
        EXPECT_EQ(findEnvVarNum("NAME", number), c.isNumber);
        EXPECT_EQ(number, c.number);
        EXPECT_EQ(envVarEnabled("NAME", true), c.boolean);
        // None of these texts turns on what is off by default, not even "0x1F". Only "0" turns off
        // what is on by default.
        EXPECT_EQ(envVarEnabled("NAME", false), false);
        // The second call of envVarEnabled() repeats a warning, which `warnings` doesn't count.
        EXPECT_EQ(std::ssize(recorder.messages()), c.warnings + (c.warnings != 0));
        for (const std::string& message : recorder.messages()) {
            EXPECT_THAT(message,
                        HasSubstr(sys::format("findEnvVarNum: *** Unsupported value for EV NAME (%s)\n", c.text)));
        }
    }
}

TEST(Signposts, FollowTheNotification) {
    test::runInChildProcess([] {
        const sys::Recorder recorder;
        // Posted before the initialisation, which must pick up a state that is already set.
        sys::postNotification(kSignpostEnablementNotification, 7);
        zqvaSignpostInitialize();
        ASSERT_TRUE(signpostEnabled(kShaderTimelineLog));
        sys::emitSignpost(kShaderTimelineLog, "Name", "A=%{public,x:y}s B=%{public}u", "a", 2u);
        EXPECT_EQ(recorder.signposts("Name").at(0).message, "A=a B=2");

        std::vector<bool> calls;
        const SignpostEnablementCallback callback = [&](bool enabled) { calls.push_back(enabled); };
        zqvaSignpostRegisterForEnablement(callback);
        // The second registration counts separately: the change to 0 calls back twice.
        // Deregistering removes one of them, so the last change adds a single true.
        zqvaSignpostRegisterForEnablement(callback);
        sys::postNotification(kSignpostEnablementNotification, 0);
        zqvaSignpostDeregisterForEnablement(callback);
        // Makes the next read of the state fail. That notification must neither enable signposts
        // nor call back, and the one after it must work again.
        sys::systemFaults().notificationStateRead.failNth(1);
        sys::postNotification(kSignpostEnablementNotification, 1);
        EXPECT_FALSE(signpostLoggingEnabled());
        sys::postNotification(kSignpostEnablementNotification, 1);
        EXPECT_THAT(calls, ElementsAre(false, false, true));
    });
}

TEST(Signposts, StayOffWithoutTheirQueue) {
    test::runInChildProcess([] {
        const sys::Recorder recorder;
        // Must precede the initialisation, whose queue it makes fail. The registration then
        // reports the second message, and the notification has no effect.
        sys::systemFaults().workQueueCreation.failNth(1);
        zqvaSignpostInitialize();
        zqvaSignpostRegisterForEnablement([](bool) {});
        sys::postNotification(kSignpostEnablementNotification, 1);
        EXPECT_FALSE(signpostLoggingEnabled());
        EXPECT_THAT(recorder.messages(), ElementsAre(HasSubstr("fail to allocate"), HasSubstr("is uninitialized")));
    });
}

}  // namespace
}  // namespace ZQV
