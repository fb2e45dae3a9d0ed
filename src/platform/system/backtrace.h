// Return addresses of the calling thread, and the loaded images that hold them.
#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <string>

namespace nyxel::sys {

/// Fills `frames`, innermost first, and returns how many there are.
size_t captureBacktrace(std::span<void*> frames);

struct ImageInfo {
    std::string fileName;  ///< Without its folder.
    bool isMainProgram = false;
};

std::optional<ImageInfo> imageContaining(const void* address);

}  // namespace nyxel::sys
