// Helpers for process-wide state: environment variables, standard error, and settings that are read only once.
#pragma once

#include "platform/system/callable.h"

#include <optional>
#include <string>

namespace nyxel::test {

/// Sets an environment variable, or unsets it if `value` is null. Restores it at the end of the scope.
class ScopedEnvironment {
public:
    ScopedEnvironment(std::string name, const char* value);
    ~ScopedEnvironment();
    ScopedEnvironment(const ScopedEnvironment&) = delete;

private:
    std::string name_;
    std::optional<std::string> previous_;
};

uint64_t numberFromEnvironment(const char* variable, uint64_t otherwise);

std::string captureStandardError(sys::FunctionRef<void()> action);

/// Runs the case in a new process, and fails the test if an expectation fails there. The child first repeats
/// the test's earlier code. That must not create a device, as many settings are read only once in a process.
void runInChildProcess(sys::FunctionRef<void()> testCase);

/// Runs the case in a fork of this process, which has its memory but only one thread. Fails the test if an expectation
/// fails there or the case takes more than a minute.
void runInForkedProcess(sys::FunctionRef<void()> testCase);

/// Ends a death test's child process, with EXIT_FAILURE if an expectation has failed in it.
[[noreturn]] void exitWithTestResult(int statusOnSuccess);

/// Runs `body(index)` on `count` threads that start at the same time, and joins them.
void runOnThreads(unsigned count, sys::FunctionRef<void(unsigned)> body);

}  // namespace nyxel::test
