// IEEE 754 half-precision numbers.
#pragma once

#include "support/zqvs_bits.h"

#include <cmath>
#include <limits>

namespace ZQV {

struct HalfBits {
    static constexpr BitField<0, 10> kFraction{};
    static constexpr BitField<10, 5> kExponent{};
    static constexpr BitField<15> kSign{};
    static constexpr int kBias = 15;
};

/// Exact for every value.
inline float halfToFloat(uint16_t bits) {
    const uint32_t fraction = HalfBits::kFraction.get(bits);
    const uint32_t exponent = HalfBits::kExponent.get(bits);
    constexpr int kUnitExponent = -HalfBits::kBias - static_cast<int>(HalfBits::kFraction.width);
    float magnitude;
    if (exponent == HalfBits::kExponent.max) {
        magnitude = fraction == 0 ? std::numeric_limits<float>::infinity() : std::numeric_limits<float>::quiet_NaN();
    } else if (exponent == 0) {
        magnitude = std::ldexp(static_cast<float>(fraction), kUnitExponent + 1);
    } else {
        const auto significand = static_cast<float>(fraction | bit(HalfBits::kFraction.width));
        magnitude = std::ldexp(significand, kUnitExponent + static_cast<int>(exponent));
    }
    return HalfBits::kSign.get(bits) ? -magnitude : magnitude;
}

}  // namespace ZQV
