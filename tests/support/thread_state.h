// Finds out from the operating system whether a thread of this process is asleep.
#pragma once

#include <sys/types.h>

#include <fstream>
#include <string>

namespace nyxel::test {

inline bool isAsleep(pid_t thread) {
    std::ifstream file("/proc/self/task/" + std::to_string(thread) + "/stat");
    const std::string status(std::istreambuf_iterator<char>(file), {});
    return status.find(") S ") != std::string::npos;
}

}  // namespace nyxel::test
