// Bytes as text, so that an expected encoding reads as it is written down: "04 80 02 00".
#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace nyxel::test {

inline std::string hexBytes(std::span<const uint8_t> bytes) {
    constexpr char kDigits[] = "0123456789ABCDEF";
    std::string text;
    for (const uint8_t byte : bytes) {
        if (!text.empty()) {
            text += ' ';
        }
        text += {kDigits[byte >> 4], kDigits[byte & 15]};
    }
    return text;
}

}  // namespace nyxel::test
