// How the driver reports errors. Messages take printf formats. Misuse by the application goes to sys::reportFailure.
#pragma once

#include "platform/system/log.h"
#include "support/zqvs_base.h"

namespace ZQV {

struct CallSite {
    const char* file;
    int line;
    const char* function;
};

/// Writes to standard error, and with the prefix "ZQV: " to the system log, at both error and info level.
[[gnu::cold, gnu::format(printf, 1, 2)]] void logMessage(const char* format, ...);

/// Writes to standard error, and not to the system log.
[[gnu::cold, gnu::format(printf, 1, 2)]] void printNotice(const char* format, ...);

[[gnu::cold, gnu::format(printf, 2, 3)]] void logError(const CallSite& site, const char* format, ...);
[[noreturn, gnu::cold, gnu::format(printf, 2, 3)]] void fatalError(const CallSite& site, const char* format, ...);
[[noreturn, gnu::cold, gnu::format(printf, 2, 3)]] void failVerification(const CallSite& site, const char* format, ...);
[[noreturn, gnu::cold]] void failAssertion(const CallSite& site, const char* condition);

}  // namespace ZQV

#define ZQV_CALL_SITE (::ZQV::CallSite{__FILE__, __LINE__, __func__})

/// Logs "ZQV: file:line:function: *** message\n" and goes on.
#define ZQV_ERROR(...) ::ZQV::logError(ZQV_CALL_SITE, __VA_ARGS__)

/// Logs like ZQV_ERROR and ends the process. For an exhausted capacity or an impossible state.
#define ZQV_FATAL(...) ::ZQV::fatalError(ZQV_CALL_SITE, __VA_ARGS__)

/// Logs "ZQV: file:line:function: !!! message\n" and ends the process.
#define ZQV_VERIFICATION_FAILED(...) ::ZQV::failVerification(ZQV_CALL_SITE, __VA_ARGS__)

#define ZQV_VERIFY(condition) \
    (__builtin_expect(!!(condition), 1) ? void() : ZQV_VERIFICATION_FAILED("Verification failed: %s", #condition))

/// Ends the process with a message that names the condition. It is checked in release builds, too.
#define ZQV_ASSERT(condition) \
    (__builtin_expect(!!(condition), 1) ? void() : ::ZQV::failAssertion(ZQV_CALL_SITE, #condition))
