// What the driver reads from its process and the system: environment variables, the time base, the memory size.
#pragma once

#include "platform/system/clock.h"
#include "support/zqvs_base.h"

namespace ZQV {

/// Accepts "0x%llx" or "%llu". Otherwise stores 0 and returns false, and logs that unless the variable is empty.
bool findEnvVarNum(const char* name, uint64_t& value);

/// Accepts "0" or "1". Anything else stores the default, and is logged unless the variable is empty.
void findEnvVarNum(const char* name, bool& value, bool defaultValue);

inline bool envVarEnabled(const char* name, bool defaultValue = false) {
    bool value;
    findEnvVarNum(name, value, defaultValue);
    return value;
}

const sys::TimebaseInfo& getTimebaseInfo();
uint64_t ticksToNanoseconds(uint64_t ticks);

/// In bytes. Ends the process if the system does not tell.
uint64_t getSystemMemorySize();

}  // namespace ZQV
