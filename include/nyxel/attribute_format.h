// How vertex attributes and indices are stored in a buffer.
#pragma once

#include <cstdint>

namespace nyxel {

/// In a strip, the highest index (0xFFFF or 0xFFFFFFFF) begins a new strip.
enum class NYQIndexType : uint32_t { UInt16, UInt32 };

/// Each component type has four consecutive formats, of one to four components.
enum class NYQAttributeFormat : uint8_t {
    Invalid,
    // clang-format off
    Float, Float2, Float3, Float4,
    Half, Half2, Half3, Half4,
    ShortNormalized, Short2Normalized, Short3Normalized, Short4Normalized,
    UShortNormalized, UShort2Normalized, UShort3Normalized, UShort4Normalized,
    CharNormalized, Char2Normalized, Char3Normalized, Char4Normalized,
    UCharNormalized, UChar2Normalized, UChar3Normalized, UChar4Normalized,
    // clang-format on
};

/// The size in bytes, or 0 for an unknown format.
constexpr uint32_t NYQAttributeFormatSize(NYQAttributeFormat format) {
    constexpr uint32_t kComponentBytes[] = {4, 2, 2, 2, 1, 1};
    if (format == NYQAttributeFormat::Invalid || format > NYQAttributeFormat::UChar4Normalized) {
        return 0;
    }
    const uint32_t index = static_cast<uint32_t>(format) - 1;
    return kComponentBytes[index / 4] * (index % 4 + 1);
}

}  // namespace nyxel
