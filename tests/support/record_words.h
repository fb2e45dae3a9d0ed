// Converts a struct to 32-bit words, the form in which tests write expected values.
#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <type_traits>

namespace nyxel::test {

template <class Record>
    requires std::is_trivially_copyable_v<Record>
auto wordsOf(const Record& record) {
    return std::bit_cast<std::array<uint32_t, sizeof(Record) / sizeof(uint32_t)>>(record);
}

}  // namespace nyxel::test
