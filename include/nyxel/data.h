// Immutable bytes with shared ownership, and 256-bit hashes.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

namespace nyxel {

/// Null means that there is no data, which differs from empty data.
using NYQData = std::shared_ptr<const std::vector<uint8_t>>;

using NYQHash = std::array<uint8_t, 32>;

inline NYQData makeData(std::vector<uint8_t> bytes) {
    return std::make_shared<const std::vector<uint8_t>>(std::move(bytes));
}

inline NYQData makeData(const void* bytes, size_t size) {
    const auto* first = static_cast<const uint8_t*>(bytes);
    return makeData(std::vector<uint8_t>(first, first + size));
}

inline std::span<const uint8_t> bytesOf(const NYQData& data) {
    return data ? std::span<const uint8_t>(*data) : std::span<const uint8_t>();
}

}  // namespace nyxel
