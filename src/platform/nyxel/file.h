// Reading a whole file.
#pragma once

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <optional>
#include <vector>

namespace nyxel {

inline std::optional<std::vector<uint8_t>> readFile(const std::string& path) {
    std::error_code failure;
    const uintmax_t size = std::filesystem::file_size(path, failure);
    if (failure) {
        return std::nullopt;
    }
    std::vector<uint8_t> bytes(size);
    std::ifstream file(path, std::ios::binary);
    return file.read(reinterpret_cast<char*>(bytes.data()), size) ? std::optional(std::move(bytes)) : std::nullopt;
}

}  // namespace nyxel
