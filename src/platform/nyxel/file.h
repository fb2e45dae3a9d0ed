// Reads and writes whole files. Programs that share a file never see a part of one.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace nyxel {

/// Empty unless `path` names a regular file that can be read.
std::optional<std::vector<uint8_t>> readFile(const std::string& path);

/// Writes a new file, which replaces the old one when it is complete. If that fails, the old file stays as it was. Only
/// a device or a pipe is written in place.
bool writeFile(const std::string& path, std::span<const std::span<const uint8_t>> parts);

}  // namespace nyxel
