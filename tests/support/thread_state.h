// Finds out from the host whether a thread waits.
#pragma once

#include <sys/types.h>

#include <fstream>
#include <string>

namespace nyxel::test {

/// Whether a thread of this process is asleep.
inline bool isAsleep(pid_t thread) {
    std::ifstream file("/proc/self/task/" + std::to_string(thread) + "/stat");
    const std::string status(std::istreambuf_iterator<char>(file), {});
    return status.find(") S ") != std::string::npos;
}

}  // namespace nyxel::test
