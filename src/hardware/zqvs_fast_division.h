// The constants with which a shader divides a thread index by a threadgroup extent:
// x / n == ((x + 1) * multiplier) >> (16 + shift).
#pragma once

#include "support/zqvs_math.h"

namespace ZQV {

struct FastDivisor {
    uint16_t shift;
    uint16_t multiplier;

    /// A divisor of 0 counts as 1.
    static constexpr FastDivisor of(uint16_t divisor) {
        if (divisor <= 1) {
            return {0, UINT16_MAX};
        }
        const uint32_t shift = floorLog2(divisor - 1u);
        const uint32_t multiplier = ((1u << (16 + shift)) + divisor - 1) / divisor - 1;
        return {static_cast<uint16_t>(shift), static_cast<uint16_t>(multiplier)};
    }

    bool operator==(const FastDivisor&) const = default;
};

}  // namespace ZQV
