// What the host knows of a thread, for tests of what makes threads wait.
#pragma once

#include <sys/types.h>

#include <fstream>
#include <string>

namespace nyxel::test {

/// Whether that thread of this process waits to be woken.
inline bool isAsleep(pid_t thread) {
    std::ifstream file("/proc/self/task/" + std::to_string(thread) + "/stat");
    const std::string status(std::istreambuf_iterator<char>(file), {});
    return status.find(") S ") != std::string::npos;
}

}  // namespace nyxel::test
