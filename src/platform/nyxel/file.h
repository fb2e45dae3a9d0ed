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

/// Replaces the old file only when the new file is complete. On failure, the old file stays as it was. If `path` is a
/// device or a pipe, writes directly to it.
bool writeFile(const std::string& path, std::span<const std::span<const uint8_t>> parts);

}  // namespace nyxel
