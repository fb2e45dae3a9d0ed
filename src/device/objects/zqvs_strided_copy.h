// Copies a box of elements between two strided arrays, for the CPU's access to tensors.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace ZQV {

/// Positions and strides count elements. Elements smaller than a byte are packed from the lowest bits up.
template <class Byte>
struct StridedArray {
    Byte* base;
    uint64_t first;
    std::span<const uint64_t> strides;  ///< At least one for each dimension of the copied box.
};

/// Copies a box of elements. A box without dimensions is a single element. `elementBits` is 2, 4 or a multiple of 8.
void copyStrided(StridedArray<std::byte> destination, StridedArray<const std::byte> source,
                 std::span<const uint64_t> box, unsigned elementBits);

}  // namespace ZQV
