// A clear colour in the form that the background program loads into a tile.
#pragma once

#include "hardware/texture/zqvs_texture_format.h"

namespace ZQV {

using ClearColor = std::array<double, 4>;
/// Integers for an integer format, else the bits of floats.
using ClearWords = std::array<uint32_t, 4>;

/// Truncates towards zero. What lies outside the range of the intermediate integer saturates, and NaN gives 0.
ClearWords makeClearWords(const ClearColor& color, DrawBufferFormat format);
ClearColor clearColorOf(const ClearWords& words, DrawBufferFormat format);

/// In the order of the telemetry counters.
enum class ClearColorClass : uint8_t { AllZerosOpaque, AllOnesOpaque, AllZerosTranslucent, AllOnesTranslucent, Other };
inline constexpr size_t kClearColorClassCount = 5;

/// A channel that the format does not store matches every class.
ClearColorClass classifyClearColor(const ClearColor& color, const TextureFormat& format);

/// A depth of 0 to 1 as the depth unit holds it.
uint32_t depthWordOf(float depth, bool isUnorm16);

}  // namespace ZQV
