/*
 * Changes or observes state that belongs to the whole process, and runs test code in child
 * processes or on several threads. Children report through their exit status, which the parent
 * turns into a test expectation.
 */
#include "tests/support/process.h"

#include "platform/system/work_queue.h"

#include <gtest/gtest.h>

#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <latch>
#include <thread>

namespace nyxel::test {
namespace {

void setVariable(const std::string& name, const char* value) {
    value ? setenv(name.c_str(), value, 1) : unsetenv(name.c_str());
}

}  // namespace

// The old value is copied before the variable changes, because setenv() may invalidate the pointer
// from getenv(). An unset variable leaves `previous_` empty, and the destructor then unsets it
// again.
ScopedEnvironment::ScopedEnvironment(std::string name, const char* value) : name_(std::move(name)) {
    if (const char* previous = std::getenv(name_.c_str())) {
        previous_ = previous;
    }
    setVariable(name_, value);
}

ScopedEnvironment::~ScopedEnvironment() {
    setVariable(name_, previous_ ? previous_->c_str() : nullptr);
}

uint64_t numberFromEnvironment(const char* variable, uint64_t otherwise) {
    const char* text = std::getenv(variable);
    // Base 0 accepts prefixes: "0x10" is 16 and "010" is 8. Text without a number gives 0, not
    // `otherwise`.
    return text ? std::strtoull(text, nullptr, 0) : otherwise;
}

std::string captureStandardError(sys::FunctionRef<void()> action) {
    testing::internal::CaptureStderr();
    action();
    return testing::internal::GetCapturedStderr();
}

void exitWithTestResult(int statusOnSuccess) {
    // A device that another thread still destroys during exit() would report its resources as left.
    sys::waitUntilIdle();
    // Prints the failed expectations, because GoogleTest shows only the standard error of a death test's child.
    const testing::TestResult& result = *testing::UnitTest::GetInstance()->current_test_info()->result();
    for (int i = 0; i < result.total_part_count(); ++i) {
        std::cerr << result.GetTestPartResult(i);
    }
    std::exit(result.Failed() ? EXIT_FAILURE : statusOnSuccess);
}

void runInChildProcess(sys::FunctionRef<void()> testCase) {
    EXPECT_EXIT((testCase(), exitWithTestResult(EXIT_SUCCESS)), testing::ExitedWithCode(EXIT_SUCCESS), "");
}

void runInForkedProcess(sys::FunctionRef<void()> testCase) {
    const pid_t child = fork();
    if (child == 0) {
        alarm(60);
        testCase();
        // _exit() skips the exit handlers and static destructors that the child inherited from its
        // parent.
        _exit(testing::Test::HasFailure() ? EXIT_FAILURE : EXIT_SUCCESS);
    }
    int status = EXIT_FAILURE;
    EXPECT_EQ(waitpid(child, &status, 0), child);
    // The raw status is 0 only after a normal exit with code 0, so death by the alarm's signal
    // fails here too.
    EXPECT_EQ(status, EXIT_SUCCESS);
}

void runOnThreads(unsigned count, sys::FunctionRef<void(unsigned)> body) {
    // The latch is declared before the threads, so their destructors join them before it goes
    // away.
    std::latch start(count);
    std::vector<std::jthread> threads;
    for (unsigned index = 0; index < count; ++index) {
        threads.emplace_back([&, index] {
            start.arrive_and_wait();
            body(index);
        });
    }
}

}  // namespace nyxel::test
