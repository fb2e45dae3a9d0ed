// Copies a box of elements between two strided arrays. It serves both directions of a tensor's CPU access.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace ZQV {

/// Positions and strides count elements. Elements below a byte are packed from the low bits up.
template <class Byte>
struct StridedArray {
    Byte* base;
    uint64_t first;
    std::span<const uint64_t> strides;  ///< At least one for each dimension of the box.
};

/// Touches exactly the box's elements; a box without dimensions is one element. `elementBits` is 2, 4 or whole bytes.
void copyStrided(StridedArray<std::byte> destination, StridedArray<const std::byte> source,
                 std::span<const uint64_t> box, unsigned elementBits);

}  // namespace ZQV
