/*
 * Formats the driver's messages and sends them out. logError, fatalError and failVerification
 * share logAt, which adds the call site and a mark before logMessage writes the text; the latter
 * two then abort. printNotice bypasses the system log, and failAssertion leaves its message to
 * sys::crash.
 */
#include "support/zqvs_diagnostics.h"

#include <cstdio>
#include <cstdlib>

namespace ZQV {
namespace {

constexpr char kErrorMark[] = "***";
constexpr char kVerificationMark[] = "!!!";

std::string stemOf(std::string_view path) {
    // Without a slash, rfind gives npos, and npos + 1 wraps to 0, so nothing is removed.
    // "src/support/zqvs_base.cpp" becomes "zqvs_base".
    path.remove_prefix(path.rfind('/') + 1);
    return std::string(path.substr(0, path.rfind('.')));
}

[[gnu::format(printf, 3, 0)]] void logAt(const CallSite& site, const char* mark, const char* format,
                                         va_list arguments) {
    // The message is formatted first and passed as a `%s` argument, so a percent sign in its text
    // is not interpreted again.
    logMessage("ZQV: %s:%d:%s: %s %s\n", stemOf(site.file).c_str(), site.line, site.function, mark,
               sys::formatList(format, arguments).c_str());
}

}  // namespace

void logMessage(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    // One string serves all three outputs, since a va_list cannot be read again after use.
    const std::string text = sys::formatList(format, arguments);
    va_end(arguments);
    std::fputs(text.c_str(), stderr);
    sys::log(sys::LogLevel::Error, "ZQV: " + text);
    sys::log(sys::LogLevel::Info, "ZQV: " + text);
}

void printNotice(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    std::vfprintf(stderr, format, arguments);
    va_end(arguments);
}

void logError(const CallSite& site, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    logAt(site, kErrorMark, format, arguments);
    va_end(arguments);
}

void fatalError(const CallSite& site, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    logAt(site, kErrorMark, format, arguments);
    va_end(arguments);
    std::abort();
}

void failVerification(const CallSite& site, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    logAt(site, kVerificationMark, format, arguments);
    va_end(arguments);
    std::abort();
}

void failAssertion(const CallSite& site, const char* condition) {
    sys::crash("%s:%d:%s: failed assertion `%s'", stemOf(site.file).c_str(), site.line, site.function, condition);
}

}  // namespace ZQV
