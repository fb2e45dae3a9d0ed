// The view through which a blit moves a texture's elements without converting them.
#pragma once

#include <nyxel/pixel_format.h>

#include "support/zqvs_base.h"

namespace ZQV {

/// How freely a blit may reinterpret an element: by its size, by its channels' widths, or not at all.
enum class BlitFormatAliasType : uint8_t { Uncompressed, Lossless, Lossy };

/// An element as the legacy blit programs name it.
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

/// An element as the uber blit program names it.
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

/// Whether the uber blit program reads and writes the element as integers.
constexpr bool isIntegerElement(_BlitTextureFormat code) {
    using enum _BlitTextureFormat;
    const bool isFloat =
        code == R16F || code == R32F || code == RG16F || code == RG32F || code == RGBA16F || code == RGBA32F;
    return code != None && code <= RGB10A2 && !isFloat;
}

/// None, unless it names a pixel format: there are elements for which nothing can stand.
struct BlitViewFormat {
    explicit operator bool() const { return pixelFormat != NYQPixelFormat::Invalid; }
    bool operator==(const BlitViewFormat&) const = default;

    NYQPixelFormat pixelFormat = NYQPixelFormat::Invalid;
    _BlitTextureFormat code = _BlitTextureFormat::None;
    _ZQKBlitTextureFormat legacyCode = _ZQKBlitTextureFormat::None;
    uint32_t sampleCount = 1;
};

/// The single-sample view with the format's own channel widths, in which compressed elements keep their meaning.
BlitViewFormat losslessViewFormat(NYQPixelFormat format, uint32_t plane);

/// A view with elements of the same size, and channels of 16 bits where it has wider ones.
BlitViewFormat withNarrowChannels(BlitViewFormat view);

/// A view of the same elements whose code also tells how large an interchange tile is. Of single bytes, only the
/// normalised ones have a code for each size.
BlitViewFormat tellingTileSize(BlitViewFormat view);

/// A view of the same elements that a pass can store. Integers of 10 bits would leave the tile as two of 16, which a
/// compressed texture's other pixels are not.
BlitViewFormat storableByPasses(BlitViewFormat view);

/// `bytesPerElement` is that of one sample. With `wide`, 32 bytes are two samples of 16 rather than four of 8.
BlitViewFormat getTextureViewFormat(uint64_t bytesPerElement, uint32_t sampleCount, NYQPixelFormat format,
                                    uint32_t plane, BlitFormatAliasType alias, bool wide);

}  // namespace ZQV
