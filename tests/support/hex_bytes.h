// Converts text such as "04 80 02 00" to bytes, for expected encodings.
#pragma once

#include "platform/system/log.h"

#include <cstdint>
#include <span>
#include <sstream>
#include <string>
#include <vector>

namespace nyxel::test {

inline std::string hexBytes(std::span<const uint8_t> bytes) {
    return sys::hexBytes(std::as_bytes(bytes));
}

/// The spaces between bytes are optional.
inline std::vector<uint8_t> fromHex(const std::string& text) {
    std::vector<uint8_t> bytes;
    std::istringstream stream(text);
    for (std::string group; stream >> group;) {
        for (size_t at = 0; at < group.size(); at += 2) {
            bytes.push_back(std::stoi(group.substr(at, 2), nullptr, 16));
        }
    }
    return bytes;
}

}  // namespace nyxel::test
