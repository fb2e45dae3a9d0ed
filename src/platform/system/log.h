// The system log, signposts, the failure reporter and crashes. A test reads them through Recorder (recorder.h).
#pragma once

#include <cstdarg>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace nyxel::sys {

/// Formats like printf, but always with a decimal point, whatever the process's locale: tools read the log.
[[gnu::format(printf, 1, 2)]] std::string format(const char* pattern, ...);
[[gnu::format(printf, 1, 0)]] std::string formatList(const char* pattern, va_list arguments);

/// Two upper-case digits a byte, separated by blanks, as the log prints binary data.
std::string hexBytes(std::span<const std::byte> bytes);

enum class LogLevel { Debug, Info, Default, Error, Fault };

void log(LogLevel level, std::string_view message);

/// Writes the message to standard error and the log, and ends the process.
[[noreturn, gnu::format(printf, 1, 2)]] void crash(const char* pattern, ...);

/// Reports that the application has misused the GPU interface, and returns.
[[gnu::format(printf, 1, 2)]] void reportFailure(const char* pattern, ...);
/// Reports a call of a method that the object does not have.
void reportUnrecognizedSelector(const char* className, const char* selector);

/// Logs a warning for the application's developer, and prints it. Of warnings that differ only in their digits, only
/// the first ten are printed.
[[gnu::cold, gnu::format(printf, 1, 2)]] void printSparingly(const char* pattern, ...);
/// Lets printSparingly() print each text ten times again. An application's tests may each expect the same warning.
void forgetWhatWasPrinted();

struct SignpostLog {
    const char* subsystem;
    const char* category;
};

/// Whether a tool is listening to the log.
bool signpostsEnabled(const SignpostLog& log);

/// Emits a point event. The pattern is printf's, with optional annotations for tools, as in "%{public}s".
void emitSignpost(const SignpostLog& log, const char* name, const char* pattern, ...);

}  // namespace nyxel::sys
