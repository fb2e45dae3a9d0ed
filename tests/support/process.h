// Fixtures for what belongs to the whole process: environment variables, standard error, and things read only once.
#pragma once

#include "platform/system/callable.h"

#include <optional>
#include <string>

namespace nyxel::test {

/// Sets a variable, or unsets it for a null value, and restores it at the end of the scope.
class ScopedEnvironment {
public:
    ScopedEnvironment(std::string name, const char* value);
    ~ScopedEnvironment();
    ScopedEnvironment(const ScopedEnvironment&) = delete;

private:
    std::string name_;
    std::optional<std::string> previous_;
};

/// The number that a variable holds, or the other one without it.
uint64_t numberFromEnvironment(const char* variable, uint64_t otherwise);

/// What the process writes to standard error while the action runs.
std::string captureStandardError(sys::FunctionRef<void()> action);

/// Runs the case in a new process, and fails the test if an expectation fails there. The child runs the test from its
/// start and skips earlier child cases, so create no device before this call.
void runInChildProcess(sys::FunctionRef<void()> testCase);

/// Runs the case in a fork of this process, which has its memory but none of its threads, and fails the test if an
/// expectation fails there. It has a minute.
void runInForkedProcess(sys::FunctionRef<void()> testCase);

/// Ends the child of a death test, with EXIT_FAILURE if an expectation has failed there.
[[noreturn]] void exitWithTestResult(int statusOnSuccess);

/// Runs `body(index)` on that many threads, released together, and joins them.
void runOnThreads(unsigned count, sys::FunctionRef<void(unsigned)> body);

}  // namespace nyxel::test
