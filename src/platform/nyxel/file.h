// Reading a whole file.
#pragma once

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <optional>
#include <vector>

namespace nyxel {

inline std::optional<std::vector<uint8_t>> readFile(const std::string& path) {
    // The size is asked of the open file, as another may take its place in the folder.
    std::ifstream file(path, std::ios::binary | std::ios::ate);
    std::error_code failure;
    if (!file || !std::filesystem::is_regular_file(path, failure)) {
        return std::nullopt;
    }
    std::vector<uint8_t> bytes(static_cast<size_t>(file.tellg()));
    file.seekg(0);
    return file.read(reinterpret_cast<char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()))
               ? std::optional(std::move(bytes))
               : std::nullopt;
}

}  // namespace nyxel
