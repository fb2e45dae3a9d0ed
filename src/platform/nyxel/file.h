// Whole files, read and written so that programs which share one never see a part of it.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace nyxel {

/// Nothing unless it is a regular file.
std::optional<std::vector<uint8_t>> readFile(const std::string& path);

/// A new file takes the place of the old one, which stays as it is until all has been written, and if that fails; other
/// hard links to the old one keep it. Only where no other file can take the place is the old one written itself: a
/// device, a pipe, what an open file is called below /dev/fd, and a file whose folder or owner allows no other.
bool writeFile(const std::string& path, std::span<const std::span<const uint8_t>> parts);

}  // namespace nyxel
