/*
 * Builds the 256-byte tensor record from dimensions and element strides, and maps element types
 * between the interface's and the hardware's enums through one table that is searched in either
 * direction. Strides are first converted to bytes; then sizes and strides are cut into 32-bit low
 * and 16-bit high parts, with the values left over from the inner fields passed on to the outer
 * ones.
 */
#include "hardware/texture/zqvs_tensor_state.h"

#include "support/zqvs_math.h"

namespace ZQV {
namespace {

struct TypePair {
    NYQTensorDataType interface;
    ZQVTensorDataType hardware;
};

constexpr TypePair kTypes[] = {
    {NYQTensorDataType::Float32, ZQVTensorDataType::Float32},
    {NYQTensorDataType::BFloat16, ZQVTensorDataType::BFloat16},
    {NYQTensorDataType::Float16, ZQVTensorDataType::Float16},
    {NYQTensorDataType::UInt4, ZQVTensorDataType::UInt4},
    {NYQTensorDataType::Int4, ZQVTensorDataType::Int4},
    {NYQTensorDataType::UInt8, ZQVTensorDataType::UInt8},
    {NYQTensorDataType::Int8, ZQVTensorDataType::Int8},
    {NYQTensorDataType::UInt16, ZQVTensorDataType::UInt16},
    {NYQTensorDataType::Int16, ZQVTensorDataType::Int16},
    {NYQTensorDataType::UInt32, ZQVTensorDataType::UInt32},
    {NYQTensorDataType::Int32, ZQVTensorDataType::Int32},
};

// Three 4-bit elements take 12 bits, so their stride becomes 2 bytes.
uint64_t strideInBytes(ZQVTensorDataType type, uint64_t elements) {
    return divideRoundingUp(elements * TensorStateFields::bitSize(type), 8);
}

/// Splits the first kPlaces of the 48-bit `values` into `low` and `high`, and returns the rest of `values`.
template <size_t kPlaces>
std::span<const uint64_t> storeSplit(std::span<const uint64_t> values, uint32_t (&low)[kPlaces],
                                     uint16_t (&high)[kPlaces]) {
    // With fewer values than places, the other places keep the zeros that `make` gave them, and
    // the returned span is empty.
    const size_t count = std::min(values.size(), kPlaces);
    for (size_t i = 0; i < count; ++i) {
        low[i] = static_cast<uint32_t>(values[i]);
        high[i] = static_cast<uint16_t>(values[i] >> 32);
    }
    return values.subspan(count);
}

}  // namespace

ZQVTensorDataType tensorDataTypeOf(NYQTensorDataType type) {
    const auto pair = std::ranges::find(kTypes, type, &TypePair::interface);
    return pair != std::end(kTypes) ? pair->hardware : ZQVTensorDataType::Invalid;
}

NYQTensorDataType interfaceDataTypeOf(ZQVTensorDataType type) {
    const auto pair = std::ranges::find(kTypes, type, &TypePair::hardware);
    return pair != std::end(kTypes) ? pair->interface : NYQTensorDataType::None;
}

// `dimensions` may have at most kMaxRank entries, and `strides` needs at least as many as
// `dimensions`: the loop indexes both arrays without a check.
TensorStateFields TensorStateFields::make(GpuAddress base, ZQVTensorDataType type, std::span<const uint64_t> dimensions,
                                          std::span<const uint64_t> strides) {
    std::array<uint64_t, kMaxRank> byteStrides{};
    for (size_t i = 0; i < dimensions.size(); ++i) {
        byteStrides[i] = strideInBytes(type, strides[i]);
    }

    TensorStateFields state{};
    state.baseAddress = base;
    state.typeBits = static_cast<uint8_t>(kDataType(type));
    state.rank = narrow<uint8_t>(dimensions.size());
    state.elementBytes = kTensorDataTypeSize[toUnderlying(type)];
    const auto outerDimensions = storeSplit(dimensions, state.innerDimensionsLow, state.innerDimensionsHigh);
    storeSplit(outerDimensions, state.outerDimensionsLow, state.outerDimensionsHigh);
    storeUnaligned(state.firstStride, byteStrides[0]);
    // 15 byte strides remain here: 3 go to the inner fields, 11 to the outer ones, and the last
    // stays in the span that is discarded.
    const auto outerStrides =
        storeSplit(std::span(byteStrides).subspan(1), state.innerStridesLow, state.innerStridesHigh);
    storeSplit(outerStrides, state.outerStridesLow, state.outerStridesHigh);
    return state;
}

uint64_t TensorStateFields::storedStride(ZQVTensorDataType type, unsigned dimension, uint64_t elements) {
    const unsigned packedWidth = kTensorDataTypePackedWidth[toUnderlying(type)];
    if (packedWidth == 0) {
        return elements;
    }
    // With a 4-bit type, 5 elements are 20 bits, stored as 3 bytes, so the result is 24 / 4 = 6.
    // Dimension 0 gives 1 whatever was asked for.
    return dimension == 0 ? 1 : strideInBytes(type, elements) * 8 / packedWidth;
}

}  // namespace ZQV
