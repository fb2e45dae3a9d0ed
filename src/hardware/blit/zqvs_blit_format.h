// The formats with which blits view a texture's elements, so that a copy converts nothing.
#pragma once

#include <nyxel/pixel_format.h>

#include "support/zqvs_base.h"

namespace ZQV {

/// What a blit's view must share with the texture. `Uncompressed`: the elements' size. `Lossless`: also the channels'
/// widths. `Lossy`: also the channels' type.
enum class BlitFormatAliasType : uint8_t { Uncompressed, Lossless, Lossy };

/// The legacy blit programs' numbers for element formats.
enum class _ZQKBlitTextureFormat : uint8_t {
    None,
    R8,
    R16,
    R32,
    R16F,
    R32F,
    RG8,
    RG16,
    RG32,
    RG16F,
    RG32F,
    RGBA8,
    RGBA16,
    RGBA16F,
    RGBA32F,
    RGBA32,
    RGB10A2,
    RGB565,
    RGBA4,
    BGRA4,
    RGB5A1,
    A1RGB5,
    R11FG11FB10F,
    RGB9E5,
    Depth24,
    XR10,
};

/// The uber blit program's numbers for element formats.
enum class _BlitTextureFormat : uint8_t {
    None,
    R8,
    R16,
    R32,
    R8Signed,
    R16Signed,
    R16F = 7,
    R32F,
    RG8,
    RG16,
    RG32,
    RG8Signed,
    RG16Signed,
    RG16F = 15,
    RG32F,
    RGBA8,
    RGBA16,
    RGBA8Signed,
    RGBA16Signed,
    RGBA16F,
    RGBA32F,
    RGBA32,
    RGB10A2 = 25,
    RGB565,
    RGBA4,
    BGRA4,
    RGB5A1,
    A1RGB5,
    R11FG11FB10F,
    RGB9E5,
    Depth24,
    XR10,
};

constexpr bool isIntegerElement(_BlitTextureFormat code) {
    using enum _BlitTextureFormat;
    const bool isFloat =
        code == R16F || code == R32F || code == RG16F || code == RG32F || code == RGBA16F || code == RGBA32F;
    return code != None && code <= RGB10A2 && !isFloat;
}

/// How a blit views an element. `pixelFormat` is `Invalid` if blits have no view for the element.
struct BlitViewFormat {
    explicit operator bool() const { return pixelFormat != NYQPixelFormat::Invalid; }
    bool operator==(const BlitViewFormat&) const = default;

    NYQPixelFormat pixelFormat = NYQPixelFormat::Invalid;
    _BlitTextureFormat code = _BlitTextureFormat::None;
    _ZQKBlitTextureFormat legacyCode = _ZQKBlitTextureFormat::None;
    uint32_t sampleCount = 1;
};

/// A single-sample view with the format's own channel widths, which compressed elements need.
BlitViewFormat losslessViewFormat(NYQPixelFormat format, uint32_t plane);

/// A view with elements of the same size, but channels of at most 16 bits.
BlitViewFormat withNarrowChannels(BlitViewFormat view);

/// Replaces R8UI by R8. In ZQVHardwareTextureMemoryOrder::Interchange, the GPU derives a texture's tile size from its
/// hardware format. R8 has a hardware format for each tile size, but R8UI has not.
BlitViewFormat tellingTileSize(BlitViewFormat view);

/// Replaces RGB10_A2UI by RGB10_A2, as a render pass would store RGB10_A2UI with 16 bits for each channel.
BlitViewFormat storableByPasses(BlitViewFormat view);

/// `bytesPerElement` is the size of one sample. `wide` only matters if an uncompressed pixel has 32 bytes in total. The
/// view then has two samples of 16 bytes if `wide` is set, and otherwise four samples of 8 bytes.
BlitViewFormat getTextureViewFormat(uint64_t bytesPerElement, uint32_t sampleCount, NYQPixelFormat format,
                                    uint32_t plane, BlitFormatAliasType alias, bool wide);

}  // namespace ZQV
