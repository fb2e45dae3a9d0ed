// IEEE 754 half-precision numbers.
#pragma once

#include "support/zqvs_bits.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace ZQV {

struct HalfBits {
    static constexpr BitField<0, 10> kFraction{};
    static constexpr BitField<10, 5> kExponent{};
    static constexpr BitField<15> kSign{};
    static constexpr int kBias = 15;
};

inline float halfToFloat(uint16_t bits) {
    const uint32_t fraction = HalfBits::kFraction.get(bits);
    const uint32_t exponent = HalfBits::kExponent.get(bits);
    // The weight of the fraction's lowest bit before the stored exponent is added: -15 - 10 = -25.
    // 0x3C00 has exponent 15 and significand 1024, so it gives 1024 * 2^-10 = 1.
    constexpr int kUnitExponent = -HalfBits::kBias - static_cast<int>(HalfBits::kFraction.width);
    float magnitude;
    if (exponent == HalfBits::kExponent.max) {
        magnitude = fraction == 0 ? std::numeric_limits<float>::infinity() : std::numeric_limits<float>::quiet_NaN();
    } else if (exponent == 0) {
        // Subnormals have no implicit leading bit and share the scale of exponent 1, hence the +
        // 1: 0x0001 gives 2^-24.
        magnitude = std::ldexp(static_cast<float>(fraction), kUnitExponent + 1);
    } else {
        const auto significand = static_cast<float>(fraction | bit(HalfBits::kFraction.width));
        magnitude = std::ldexp(significand, kUnitExponent + static_cast<int>(exponent));
    }
    // Negating last keeps the sign of zero: 0x8000 gives -0.0.
    return HalfBits::kSign.get(bits) ? -magnitude : magnitude;
}

/// Rounds to nearest, ties to even. A NaN stays a quiet NaN with its high mantissa bits.
constexpr uint16_t floatToHalf(float value) {
    constexpr uint32_t kInfinity = 0x7F800000;
    constexpr uint32_t kHalfInfinity = 0x7C00;
    constexpr uint32_t kHalfQuietNaN = 0x7E00;
    // The bits of 2^-14 as a float (127 - 14 = 113), the smallest normal half.
    constexpr uint32_t kSmallestNormal = 113u << 23;
    constexpr uint32_t kDroppedBits = 13;

    const uint32_t bits = std::bit_cast<uint32_t>(value);
    const uint32_t sign = bits >> 31 << 15;
    const uint32_t magnitude = bits << 1 >> 1;
    if (magnitude > kInfinity) {
        // The quiet bit in kHalfQuietNaN keeps the result a NaN even if the ten mantissa bits kept
        // are all 0.
        return static_cast<uint16_t>(sign | kHalfQuietNaN | (magnitude >> kDroppedBits & lowBits(10)));
    }
    if (magnitude < kSmallestNormal) {
        // Adding 0.5 leaves the rounded subnormal in the low bits of the sum.
        const float sum = std::bit_cast<float>(magnitude) + 0.5f;
        // Floats from 0.5 to 1 lie 2^-24 apart, as half subnormals do, so the addition does the
        // rounding: 2^-24 gives 1, and the tie 2^-25 gives 0.
        return static_cast<uint16_t>(sign | (std::bit_cast<uint32_t>(sum) - std::bit_cast<uint32_t>(0.5f)));
    }
    // Lowers the exponent bias from 127 to 15: 1.0f, 0x3F800000, becomes 0x07800000, which shifts
    // down to 0x3C00.
    const uint32_t rebased = magnitude - kSmallestNormal + (1u << 23);
    // Adds 0xFFF, or 0x1000 if the lowest kept bit is 1, so a tie carries only from an odd number.
    const uint32_t rounding = static_cast<uint32_t>(lowBits(kDroppedBits - 1)) + (rebased >> kDroppedBits & 1);
    // A carry may run into the exponent, as it should: 65520 rounds up to infinity. The minimum
    // catches everything larger.
    return static_cast<uint16_t>(sign | std::min((rebased + rounding) >> kDroppedBits, kHalfInfinity));
}

}  // namespace ZQV
