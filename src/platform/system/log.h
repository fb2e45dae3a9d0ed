// The system log, signposts, the failure reporter and crashes. A test reads them through Recorder (recorder.h).
#pragma once

#include <cstdarg>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace nyxel::sys {

/// Fractions have a point, whatever the process's locale: tools read the log.
[[gnu::format(printf, 1, 2)]] std::string format(const char* pattern, ...);
[[gnu::format(printf, 1, 0)]] std::string formatList(const char* pattern, va_list arguments);

/// Two upper-case digits a byte, separated by blanks, as the log prints binary data.
std::string hexBytes(std::span<const std::byte> bytes);

enum class LogLevel { Debug, Info, Default, Error, Fault };

void log(LogLevel level, std::string_view message);

/// Writes the message to standard error and the log, and ends the process.
[[noreturn, gnu::format(printf, 1, 2)]] void crash(const char* pattern, ...);

/// The framework's failure reporter, for misuse of the interface. It records the message and returns.
[[gnu::format(printf, 1, 2)]] void reportFailure(const char* pattern, ...);
/// The failure for a method that the object does not have.
void reportUnrecognizedSelector(const char* className, const char* selector);

/// Tells whoever runs the program what may be wrong with it, on standard error and in the log. A program may go wrong
/// in each frame, so only the first ten texts are printed that differ in nothing but numbers.
[[gnu::cold, gnu::format(printf, 1, 2)]] void printSparingly(const char* pattern, ...);
/// Then each is printed ten times again. An application's tests may each make the same mistake, and look for its text.
void forgetWhatWasPrinted();

struct SignpostLog {
    const char* subsystem;
    const char* category;
};

/// Whether a tool is listening to the log.
bool signpostsEnabled(const SignpostLog& log);

/// Emits a point event. The pattern is printf's, and a directive may carry annotations: "%{public}s".
void emitSignpost(const SignpostLog& log, const char* name, const char* pattern, ...);

}  // namespace nyxel::sys
