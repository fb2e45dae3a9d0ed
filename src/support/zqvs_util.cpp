/*
 * Reads numbers and switches from environment variables, converts clock ticks to nanoseconds and
 * asks the system for its memory size. Both parsers treat an empty variable like an absent one,
 * and store a fallback before they parse, so the caller's value is defined even on failure.
 */
#include "support/zqvs_util.h"

#include "platform/system/fork.h"
#include "platform/system/host.h"
#include "support/zqvs_diagnostics.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace ZQV {
namespace {

/// Null if the variable is absent or empty.
const char* textOf(const char* name) {
    const char* text = std::getenv(name);
    return text && *text ? text : nullptr;
}

void logUnsupportedValue(const CallSite& site, const char* name, const char* text) {
    logError(site, "Unsupported value for EV %s (%s)", name, text);
}

}  // namespace

bool findEnvVarNum(const char* name, uint64_t& value) {
    value = 0;
    const char* text = textOf(name);
    if (!text) {
        return false;
    }
    unsigned long long number = 0;
    // The hexadecimal form goes first, since %llu would accept the leading 0 of "0x10" and give 0
    // instead of 16.
    if (std::sscanf(text, "0x%llx", &number) != 1 && std::sscanf(text, "%llu", &number) != 1) {
        logUnsupportedValue(ZQV_CALL_SITE, name, text);
        return false;
    }
    value = number;
    return true;
}

void findEnvVarNum(const char* name, bool& value, bool defaultValue) {
    value = defaultValue;
    const char* text = textOf(name);
    if (!text) {
        return;
    }
    if (std::strcmp(text, "0") == 0 || std::strcmp(text, "1") == 0) {
        value = text[0] == '1';
    } else {
        logUnsupportedValue(ZQV_CALL_SITE, name, text);
    }
}

const sys::TimebaseInfo& getTimebaseInfo() {
    return sys::onlyOne([] { return sys::timebaseInfo(); });
}

uint64_t ticksToNanoseconds(uint64_t ticks) {
    const auto [numer, denom] = getTimebaseInfo();
    // Converts whole multiples of denom apart from the remainder, to keep the products small. With
    // numer 125 and denom 3, 10 ticks give 3 * 125 + 1 * 125 / 3 = 416.
    return ticks / denom * numer + ticks % denom * numer / denom;
}

uint64_t getSystemMemorySize() {
    const std::optional<uint64_t> size = sys::systemControl("hw.memsize");
    const int status = size ? 0 : -1;
    ZQV_VERIFY(status == 0);
    return *size;
}

}  // namespace ZQV
