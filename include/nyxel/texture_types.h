// The enumerations that describe a texture.
#pragma once

#include <nyxel/pixel_format.h>

#include <nyxel/macros_aside.inc>

namespace nyxel {

enum class NYQTextureType : uint32_t {
    Type1D,
    Type1DArray,
    Type2D,
    Type2DArray,
    Type2DMultisample,
    Cube,
    CubeArray,
    Type3D,
    Type2DMultisampleArray,
    TextureBuffer,
};

constexpr bool isCubeType(NYQTextureType type) {
    return type == NYQTextureType::Cube || type == NYQTextureType::CubeArray;
}

constexpr bool isMultisampleType(NYQTextureType type) {
    return type == NYQTextureType::Type2DMultisample || type == NYQTextureType::Type2DMultisampleArray;
}

constexpr bool isArrayType(NYQTextureType type) {
    using enum NYQTextureType;
    return type == Type1DArray || type == Type2DArray || type == CubeArray || type == Type2DMultisampleArray;
}

/// How many slices each array element has: one, or six for the faces of a cube.
constexpr uint32_t facesPerSlice(NYQTextureType type) {
    return isCubeType(type) ? 6 : 1;
}

using NYQTextureUsage = uint64_t;
constexpr NYQTextureUsage NYQTextureUsageUnknown = 0;
constexpr NYQTextureUsage NYQTextureUsageShaderRead = 0x1;
constexpr NYQTextureUsage NYQTextureUsageShaderWrite = 0x2;
constexpr NYQTextureUsage NYQTextureUsageRenderTarget = 0x4;
/// Allows views whose pixel format has other channels than the texture's. The driver does not compress such textures.
constexpr NYQTextureUsage NYQTextureUsagePixelFormatView = 0x10;
constexpr NYQTextureUsage NYQTextureUsageShaderAtomic = 0x20;
/// Promises that shaders write only whole compression blocks, so that the texture may be compressed.
constexpr NYQTextureUsage NYQTextureUsageCompressedWrite = 0x4000;

enum class NYQTextureSwizzle : uint8_t { Zero, One, Red, Green, Blue, Alpha };

struct NYQTextureSwizzleChannels {
    NYQTextureSwizzle red = NYQTextureSwizzle::Red;
    NYQTextureSwizzle green = NYQTextureSwizzle::Green;
    NYQTextureSwizzle blue = NYQTextureSwizzle::Blue;
    NYQTextureSwizzle alpha = NYQTextureSwizzle::Alpha;
    constexpr bool operator==(const NYQTextureSwizzleChannels&) const = default;
};

constexpr uint32_t NYQTextureSwizzleChannelsToKey(NYQTextureSwizzleChannels channels) {
    return uint32_t(channels.red) | uint32_t(channels.green) << 8 | uint32_t(channels.blue) << 16 |
           uint32_t(channels.alpha) << 24;
}

/// With `Always`, a texture is compressed whatever its usage, and replaceRegion() compresses the pixels that it writes.
enum class NYQTextureCompressionType : uint32_t { Default, Always, Never };

/// How much memory a lossy texture gets, in percent of its uncompressed size. Only a `Type2D` texture with one level
/// can get 75 or 62 %, and not in every format: others get half. Sparse textures are always `Lossless`. The table says
/// which compressed textures getBytes() and replaceRegion() can copy. For other textures, these functions report an
/// error. "All" stands for any texture with up to four samples, "image" for a 2D texture with one level, slice and
/// sample, and "-" for none.
///
///     Formats                                                       Lossless  75, 62 %         50 %
///     A8; R, RG, RGBA with 8 or 16 bits; BGRA8; RGB10_A2,           all       image            all
///       BGR10_A2; XRRGB10, XRSRGB10
///     R, RG, RGBA with 32 bits; ARGB8, RGB8, RGBX16, RGBX32         all       -                all
///     RGB565, RGB5A1, RGBA4, A1RGB5, BGRA4; BF16; R11FG11FB10F,     all       -                -
///       RGB9_E5; depth and stencil; the sRGB and PQ forms of RGB10_A2, BGR10_A2
///     ARGBV16_XR10                                                  all       all (62: image)  all
///     RGBA10UI, ARGB10_UNORM                                        all       all (62: image)  -
///     R10X6F, R10X6UI, R10UI_1PLANE_PACKED; R12X4U, RG12X8U         -         image            image
///     RG10X12F, RG10X12UI                                           -         image            -
enum class NYQTextureCompressionFootprint : uint32_t { Lossless, Percent75, Percent62, Percent50 };

/// Why a texture is, or is not, compressed.
using NYQTextureCompressionFeedback = uint32_t;
constexpr NYQTextureCompressionFeedback NYQTextureFeedbackCompressed = 0x1;
constexpr NYQTextureCompressionFeedback NYQTextureFeedbackNotCompressed = 0x2;
constexpr NYQTextureCompressionFeedback NYQTextureFeedbackBlockFormat = 0x8;
constexpr NYQTextureCompressionFeedback NYQTextureFeedbackUsage = 0x10;
constexpr NYQTextureCompressionFeedback NYQTextureFeedbackPixelFormatView = 0x20;
constexpr NYQTextureCompressionFeedback NYQTextureFeedbackOneDimensional = 0x40;
constexpr NYQTextureCompressionFeedback NYQTextureFeedbackLinear = 0x100;
constexpr NYQTextureCompressionFeedback NYQTextureFeedbackDisabled = 0x200;
constexpr NYQTextureCompressionFeedback NYQTextureFeedbackTooSmall = 0x400;
constexpr NYQTextureCompressionFeedback NYQTextureFeedbackAtomics = 0x800;

enum class NYQTextureRotation : uint32_t { None, Rotate90, Rotate180, Rotate270, Rotate90Mirrored };

/// The matrix that turns a video texture's samples into RGB. Automatic takes it from the texture's PaneoSurface.
enum class NYQColorSpaceConversionMatrix : uint32_t {
    Automatic,
    Custom0,
    Custom1,
    Custom2,
    Custom3,
    StandardVideoRange,
    StandardFullRange,
    HighDefinitionVideoRange,
    HighDefinitionFullRange,
    WideGamutVideoRange,
    WideGamutFullRange,
};

enum class NYQTextureSparseTier : uint32_t { None, Tier1, Tier2 };

}  // namespace nyxel

#include <nyxel/macros_back.inc>
