// The return addresses on the calling thread's stack, and the program or shared library that contains each of them.
#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <string>

namespace nyxel::sys {

/// Writes return addresses to `frames`, innermost first, and returns how many it wrote.
size_t captureBacktrace(std::span<void*> frames);

struct ImageInfo {
    std::string fileName;  ///< Without its folder.
    bool isMainProgram = false;
};

std::optional<ImageInfo> imageContaining(const void* address);

}  // namespace nyxel::sys
