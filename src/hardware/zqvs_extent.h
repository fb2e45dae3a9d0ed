// Converts NYQSize to the 32-bit sizes in the GPU's records.
#pragma once

#include "support/zqvs_base.h"

#include <nyxel/types.h>

#include <array>

namespace ZQV {

constexpr std::array<uint32_t, 3> toExtent(const NYQSize& size) {
    return {narrow<uint32_t>(size.width), narrow<uint32_t>(size.height), narrow<uint32_t>(size.depth)};
}

/// Gives three zeros for NYQSize{}, whose height and depth are 1.
constexpr std::array<uint32_t, 3> toExtentOrZeros(const NYQSize& size) {
    return size == NYQSize{} ? std::array<uint32_t, 3>{} : toExtent(size);
}

constexpr bool isEmpty(const std::array<uint32_t, 3>& size) {
    return size[0] == 0 || size[1] == 0 || size[2] == 0;
}
constexpr bool isEmpty(const NYQSize& size) {
    return size.width == 0 || size.height == 0 || size.depth == 0;
}

/// Only for threadgroups: the threads of a grid may not fit 32 bits.
constexpr uint32_t volumeOf(const std::array<uint32_t, 3>& size) {
    return size[0] * size[1] * size[2];
}

/// For hot paths, as the array's own comparison would call memcmp.
constexpr bool sameExtent(const std::array<uint32_t, 3>& first, const std::array<uint32_t, 3>& second) {
    return first[0] == second[0] && first[1] == second[1] && first[2] == second[2];
}

}  // namespace ZQV
