// What the driver reads of its process and host: environment variables, the time base, the memory size.
#pragma once

#include "platform/system/clock.h"
#include "support/zqvs_base.h"

namespace ZQV {

/// Reads "0x%llx" or "%llu". Without a number it stores 0 and returns false, and logs unless the variable is empty.
bool findEnvVarNum(const char* name, uint64_t& value);

/// Reads exactly "0" or "1". Anything else stores the default, and is logged unless the variable is empty.
void findEnvVarNum(const char* name, bool& value, bool defaultValue);

/// The boolean form as an expression.
inline bool envVarEnabled(const char* name, bool defaultValue = false) {
    bool value;
    findEnvVarNum(name, value, defaultValue);
    return value;
}

/// Read from the platform on the first call.
const sys::TimebaseInfo& getTimebaseInfo();
uint64_t ticksToNanoseconds(uint64_t ticks);

/// In bytes. A host that cannot tell ends the process.
uint64_t getSystemMemorySize();

}  // namespace ZQV
