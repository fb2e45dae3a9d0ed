// The main program of every test folder. Each test starts with the simulated operating system in its default state.
#include "platform/kernex/kernel.h"
#include "platform/system/fault.h"
#include "platform/system/host.h"
#include "platform/system/recorder.h"
#include "platform/system/work_queue.h"
#include "platform/travik/control.h"

#include <gmock/gmock.h>

namespace nyxel::test {
namespace {

class PlatformReset : public testing::EmptyTestEventListener {
    void OnTestEnd(const testing::TestInfo&) override {
        sys::waitUntilIdle();  // Other threads may still release the test's last objects.
        sys::disarmSystemFaults();
        sys::host() = {};
        kernel::reset();
        travikControl().reset();
    }
};

void failTestOnMisuse(const std::string& message) {
    ADD_FAILURE() << "Reported to the failure reporter, with no sys::Recorder to expect it: " << message;
}

}  // namespace
}  // namespace nyxel::test

int main(int argc, char** argv) {
    // Work queues own threads, which a fork would lose, so death tests start a new process.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    testing::InitGoogleMock(&argc, argv);
    testing::UnitTest::GetInstance()->listeners().Append(new nyxel::test::PlatformReset);
    nyxel::sys::setUnrecordedFailureHandler(nyxel::test::failTestOnMisuse);
    nyxel::travikControl().defaults.fillFreshMemory = true;
    nyxel::travikControl().defaults.onViolation = [](const std::string& rule) {
        ADD_FAILURE() << "The kernel objects: " << rule;
    };
    nyxel::travikControl().reset();
    return RUN_ALL_TESTS();
}
