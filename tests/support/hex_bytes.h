// Bytes as text, so that an expected encoding reads as it is written down: "04 80 02 00".
#pragma once

#include "platform/system/log.h"

#include <cstdint>
#include <span>
#include <string>

namespace nyxel::test {

inline std::string hexBytes(std::span<const uint8_t> bytes) {
    return sys::hexBytes(std::as_bytes(bytes));
}

}  // namespace nyxel::test
