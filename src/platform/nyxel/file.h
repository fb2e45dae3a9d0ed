// Reads and writes whole files. Programs that share a file never see it half-written.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace nyxel {

/// Empty unless `path` names a regular file that can be read.
std::optional<std::vector<uint8_t>> readFile(const std::string& path);

/// Replaces the file once the new one is complete, or leaves the old one as it was. Writes devices and pipes in place.
bool writeFile(const std::string& path, std::span<const std::span<const uint8_t>> parts);

}  // namespace nyxel
