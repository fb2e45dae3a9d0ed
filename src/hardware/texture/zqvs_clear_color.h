// A clear colour in the form that the background program loads into a tile.
#pragma once

#include "hardware/texture/zqvs_texture_format.h"

namespace ZQV {

using ClearColor = std::array<double, 4>;
/// Integers for an integer format, and otherwise the bits of floats.
using ClearWords = std::array<uint32_t, 4>;

/// For an integer format, truncates towards zero and saturates. NaN then gives 0.
ClearWords makeClearWords(const ClearColor& color, DrawBufferFormat format);
ClearColor clearColorOf(const ClearWords& words, DrawBufferFormat format);

/// The order is that of the telemetry counters.
enum class ClearColorClass : uint8_t { AllZerosOpaque, AllOnesOpaque, AllZerosTranslucent, AllOnesTranslucent, Other };
inline constexpr size_t kClearColorClassCount = 5;

/// Ignores channels that the format does not store.
ClearColorClass classifyClearColor(const ClearColor& color, const TextureFormat& format);

/// Converts a depth between 0 and 1 to the form that the depth unit uses.
uint32_t depthWordOf(float depth, bool isUnorm16);

}  // namespace ZQV
