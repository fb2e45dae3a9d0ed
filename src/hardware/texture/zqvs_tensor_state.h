// The record with which shaders access a tensor, and the hardware's tensor element types.
#pragma once

#include "support/zqvs_bits.h"

#include <nyxel/tensor.h>

#include <array>
#include <span>

namespace ZQV {

/// The hardware's codes for tensor element types.
enum class ZQVTensorDataType : uint8_t {
    Float32 = 1,
    BFloat16 = 3,
    Float16 = 4,
    UInt4 = 15,
    Int4 = 16,
    UInt8 = 17,
    Int8 = 18,
    UInt16 = 19,
    Int16 = 20,
    UInt32 = 21,
    Int32 = 22,
    Invalid = 31,
};

/// Returns `Invalid` for an unknown type.
ZQVTensorDataType tensorDataTypeOf(NYQTensorDataType type);
NYQTensorDataType interfaceDataTypeOf(ZQVTensorDataType type);

struct TensorStateFields {
    static constexpr unsigned kMaxRank = 16;
    static constexpr unsigned kTypeCount = 25;
    using TypeTable = std::array<uint8_t, kTypeCount>;

    // clang-format off
    static constexpr TypeTable kTensorDataTypeSize{
         8,  4,  4,  2,  2, 1, 1, 1, 1, 1, 1,  1,  1,  1,  1,  1,  1, 1, 1,  2,  2,  4,  4, 1, 1};
    static constexpr TypeTable kTensorDataTypeBitSize{
        64, 32, 32, 16, 16, 8, 8, 8, 8, 8, 8,  2,  2,  3,  3,  4,  4, 8, 8, 16, 16, 32, 32, 8, 8};
    static constexpr TypeTable kTensorDataTypeAlignment{
         8,  4,  4,  2,  2, 1, 1, 1, 1, 1, 1, 16, 16, 24, 24, 16, 16, 1, 1,  2,  2,  4,  4, 1, 1};
    /// The width in bits of the types that are narrower than a byte; 0 for all others.
    static constexpr TypeTable kTensorDataTypePackedWidth{
         0,  0,  0,  0,  0, 0, 0, 6, 6, 4, 0,  2,  2,  3,  3,  4,  4, 0, 0,  0,  0,  0,  0, 0, 0};
    // clang-format on

    static constexpr unsigned bitSize(ZQVTensorDataType type) { return kTensorDataTypeBitSize[toUnderlying(type)]; }
    static constexpr unsigned alignment(ZQVTensorDataType type) { return kTensorDataTypeAlignment[toUnderlying(type)]; }
    /// The offset in bytes of the element with this index, rounded down.
    static constexpr uint64_t byteOffset(ZQVTensorDataType type, uint64_t element) {
        return element * bitSize(type) / 8;
    }

    static constexpr BitField<3, 5> kDataType{};

    /// `strides` are in elements. The hardware's record has no room for the stride of a 16th dimension: it is ignored.
    static TensorStateFields make(GpuAddress base, ZQVTensorDataType type, std::span<const uint64_t> dimensions,
                                  std::span<const uint64_t> strides);

    /// The stride in elements that a tensor gets if the application asks for a stride of `elements`. For types narrower
    /// than a byte, the result can differ from `elements`, as strides are stored in whole bytes.
    static uint64_t storedStride(ZQVTensorDataType type, unsigned dimension, uint64_t elements);

    GpuAddress baseAddress;
    uint8_t reserved8[8];
    // Sizes, and strides in bytes, have 48 bits, of which `...Low` has 32. "Inner" means dimensions 0 to 3.
    uint32_t innerDimensionsLow[4];
    uint32_t innerStridesLow[3];  ///< The strides of dimensions 1 to 3.
    uint8_t reserved44;
    uint8_t typeBits;
    uint8_t reserved46[2];
    uint16_t innerDimensionsHigh[4];
    uint16_t innerStridesHigh[3];
    uint8_t reserved62[2];
    uint32_t outerDimensionsLow[12];
    uint32_t outerStridesLow[11];
    uint16_t outerDimensionsHigh[12];
    uint16_t outerStridesHigh[11];
    uint8_t firstStride[8];  ///< The stride of dimension 0 in bytes, as an unaligned 64-bit number.
    uint8_t rank;
    uint8_t reserved211[8];
    uint8_t elementBytes;
    uint8_t reserved220[36];
};
static_assert(sizeof(TensorStateFields) == 256);
static_assert(offsetof(TensorStateFields, innerDimensionsLow) == 16);
static_assert(offsetof(TensorStateFields, typeBits) == 45);
static_assert(offsetof(TensorStateFields, innerDimensionsHigh) == 48);
static_assert(offsetof(TensorStateFields, outerDimensionsLow) == 64);
static_assert(offsetof(TensorStateFields, outerDimensionsHigh) == 156);
static_assert(offsetof(TensorStateFields, firstStride) == 202);
static_assert(offsetof(TensorStateFields, rank) == 210);
static_assert(offsetof(TensorStateFields, elementBytes) == 219);

}  // namespace ZQV
