// How the GPU stores and interprets each pixel format.
#pragma once

#include <nyxel/pixel_format.h>

#include <array>
#include <cstdint>

#include "support/zqvs_base.h"

namespace ZQV {

enum class eZQVTextureFormatComponentType : uint8_t { Unorm, Snorm, Uint, Sint, Float, ExtendedRange, BrainFloat };

/// 4:2:2 halves the width of the chroma plane, and 4:2:0 also its height.
enum class eZQVTextureFormatYUVType : uint8_t { None, YUV444, YUV422, YUV420 };

/// Which channels of a pixel are stored with a non-linear transfer function, such as sRGB.
enum class eZQVTextureFormatGammaEncoding : uint8_t { Linear, OneChannel, TwoChannel, Color, ColorAlphaFirst };

enum class DepthFormat : uint8_t { None, Unorm16, Float32 };

/// The format of a render target's pixels in tile memory.
enum class DrawBufferFormat : uint32_t {
    Invalid,
    SRGBUnorm8,
    Snorm8,
    Unorm8,
    Sint8,
    Uint8,
    Snorm16,
    Unorm16,
    Sint16,
    Uint16,
    Sint32,
    Uint32,
    F16,
    F16SignedClamped,
    F16UnsignedClamped,
    XR10,
    XRF16,
    F32,
    Uint1010102,
    Unorm1010102,
    F9e5,
    F111110,
    SRGBXR10,
    Unknown,  ///< The format is not known until the pipeline is specialized.
};

constexpr bool isInteger(DrawBufferFormat format) {
    using enum DrawBufferFormat;
    return format == Sint8 || format == Uint8 || (format >= Sint16 && format <= Uint32) || format == Uint1010102;
}

/// The hardware's codes for texel formats.
enum class HardwareFormat : uint8_t {
    R8 = 0,
    R8Narrow = 1,  // For ZQVHardwareTextureMemoryOrder::Interchange with tiles of 32 x 32 pixels.
    R10 = 8,       // Assumed.
    R16 = 9,
    RG8 = 10,
    RGB565 = 11,
    RGBA4 = 12,
    RGB5A1 = 13,
    A1RGB5 = 14,
    R12 = 15,  // Assumed.
    R12Packed = 16,
    R16Narrow = 17,
    R10Packed = 32,
    R32 = 33,
    RG10 = 34,  // Assumed.
    RG16 = 35,
    R11G11B10 = 37,  // Assumed.
    RGB10A2 = 38,
    RGB9E5 = 39,  // Assumed.
    RGBA8 = 40,
    RG12 = 41,  // Assumed.
    RG12Packed = 42,
    RG10Packed = 48,
    RG32 = 49,
    RGBA16 = 50,
    RGBA10 = 51,
    RGBA10Packed = 52,
    RGBA32 = 56,
    // Each `Planar...` code is for 4:2:0 chroma. The two codes after it are for 4:2:2 and 4:4:4.
    Planar12Packed = 58,
    Planar12 = 61,  // Assumed.
    Packed422 = 64,
    Packed422Reversed = 65,  // Assumed.
    Planar8 = 66,
    YCbCrA8 = 69,   // Assumed.
    Planar10 = 70,  // Assumed.
    Planar10Packed = 73,
    RGB10AlphaPlane = 76,
    YCbCr10 = 77,  // Assumed.
    PVRTC2 = 80,   // Assumed.
    PVRTC4 = 81,
    ETC2RGB8 = 88,    // Assumed.
    ETC2RGBA8 = 89,   // Assumed.
    ETC2RGB8A1 = 90,  // Assumed.
    R11EAC = 91,      // Assumed.
    RG11EAC = 92,     // Assumed.
    ASTC4x4 = 96,     // Assumed. The other ASTC block sizes have the codes after it, in the order of astc().
    BC1 = 116,
    BC2 = 117,
    BC3 = 118,
    BC4 = 119,
    BC5 = 120,
    BC6Signed = 121,    // Assumed.
    BC6Unsigned = 122,  // Assumed.
    BC7 = 123,          // Assumed.
};

/// The source of one channel in a swizzle. NYQTextureSwizzle has the same numbers.
enum class Channel : uint8_t { Zero, One, R, G, B, A };

/// The source of each channel, as a 3-bit Channel. The source of Channel `c` begins at bit 3 * uint32_t(c).
using eZQVTextureFormatSwizzle = uint32_t;

constexpr eZQVTextureFormatSwizzle makeFormatSwizzle(Channel r, Channel g, Channel b, Channel a) {
    return uint32_t(r) << 6 | uint32_t(g) << 9 | uint32_t(b) << 12 | uint32_t(a) << 15;
}

constexpr Channel selectChannel(eZQVTextureFormatSwizzle swizzle, Channel selector) {
    constexpr uint32_t kEntryOne = uint32_t(Channel::One) << 3;
    return selector > Channel::A ? Channel::Zero : Channel((swizzle | kEntryOne) >> 3 * uint32_t(selector) & 7);
}

struct FormatSwizzle {
    using enum Channel;
    static constexpr eZQVTextureFormatSwizzle kRGBA = makeFormatSwizzle(R, G, B, A);
    static constexpr eZQVTextureFormatSwizzle kRGB1 = makeFormatSwizzle(R, G, B, One);
    static constexpr eZQVTextureFormatSwizzle kRGBR = makeFormatSwizzle(R, G, B, R);
    static constexpr eZQVTextureFormatSwizzle kRG01 = makeFormatSwizzle(R, G, Zero, One);
    static constexpr eZQVTextureFormatSwizzle kRGRR = makeFormatSwizzle(R, G, R, R);
    static constexpr eZQVTextureFormatSwizzle kR001 = makeFormatSwizzle(R, Zero, Zero, One);
    static constexpr eZQVTextureFormatSwizzle kRRR1 = makeFormatSwizzle(R, R, R, One);
    static constexpr eZQVTextureFormatSwizzle kRRRR = makeFormatSwizzle(R, R, R, R);
    static constexpr eZQVTextureFormatSwizzle kRRRG = makeFormatSwizzle(R, R, R, G);
    static constexpr eZQVTextureFormatSwizzle kRGBG = makeFormatSwizzle(R, G, B, G);
    static constexpr eZQVTextureFormatSwizzle k0001 = makeFormatSwizzle(Zero, Zero, Zero, One);
    static constexpr eZQVTextureFormatSwizzle k000R = makeFormatSwizzle(Zero, Zero, Zero, R);
    static constexpr eZQVTextureFormatSwizzle kARRR = makeFormatSwizzle(A, R, R, R);
    static constexpr eZQVTextureFormatSwizzle kBGRA = makeFormatSwizzle(B, G, R, A);
    static constexpr eZQVTextureFormatSwizzle kBGR1 = makeFormatSwizzle(B, G, R, One);
    static constexpr eZQVTextureFormatSwizzle kBGRR = makeFormatSwizzle(B, G, R, R);
    static constexpr eZQVTextureFormatSwizzle kABGR = makeFormatSwizzle(A, B, G, R);
    static constexpr eZQVTextureFormatSwizzle kGBAR = makeFormatSwizzle(G, B, A, R);
    static constexpr eZQVTextureFormatSwizzle kARGB = makeFormatSwizzle(A, R, G, B);
};

struct BlockSize {
    uint32_t width;
    uint32_t height;
    constexpr bool operator==(const BlockSize&) const = default;
};

inline constexpr std::array<BlockSize, 17> kTextureBlockSizes{{
    {1, 1},
    {4, 2},
    {4, 4},
    {5, 4},
    {5, 5},
    {6, 5},
    {6, 6},
    {8, 4},
    {8, 5},
    {8, 6},
    {8, 8},
    {10, 5},
    {10, 6},
    {10, 8},
    {10, 10},
    {12, 10},
    {12, 12},
}};

/// The pixel layouts that the texture compression codec distinguishes.
enum class CodecClass : uint8_t {
    R8,
    R10,
    R12,
    R16,
    RG8,
    RG10,
    RG12,
    RGB565,
    RGBA4,
    RGB5A1,
    A1RGB5,
    RG16,
    RG11B10,
    RGB10A2,
    RGB9E5,
    RGBA8,
    R32,
    RG32,
    RGBA16,
    RGBA10XR,
    RGBA32,
    None,
};

/// Groups of pixel formats whose tiles have the same layout in ZQVHardwareTextureMemoryOrder::Interchange.
enum class InterchangeFamily : uint8_t {
    BySize,
    R8,
    R16,
    RGB10A2,
    Planar8,
    Planar10,
    Planar10Packed,
    AlphaPlane,
    RGBA10,
    Planar12,
    R10,
    RG10,
    Planar12Packed,
    R10Packed,
    RG10Packed,
    R12,
    RG12,
    RGBA10Packed,
    R12Packed,
    RG12Packed,
};

struct TextureFormat {
    enum UsageFlag : uint8_t {
        kMipmapClassMask = 3,  // Blits can generate mipmaps of a format if one of these two bits is set.
        kDepth = 1 << 2,
        kStencil = 1 << 3,
    };

    enum Trait : uint32_t {
        kYUV = 1 << 0,          // YCbCr, or other channels in the memory layout of a YCbCr format.
        kNoMatrix = 1 << 1,     // A kYUV format that shaders read without a colour-space conversion.
        kFixedMatrix = 1 << 2,  // An RGB format that is read with eZQVColorSpaceConversion::Fixed.
        kPQ = 1 << 3,
        kHLG = 1 << 4,
        kASTC = 1 << 5,
        kPVRTC = 1 << 6,
        kAlphaPlane = 1 << 7,       // Has colour in plane 0 and alpha in plane 1.
        kBoxFilter = 1 << 8,        // The CPU can generate mipmaps, since all channels have 8 bits.
        kCodecLossy50 = 1 << 9,     // The CPU can compress textures to ZQVTextureFootprint::Percent50.
        kCodecSmallTile = 1 << 10,  // The CPU can compress interchange-order tiles of 16 x 16 pixels.
        kCodecLargeTile = 1 << 11,  // The CPU can compress interchange-order tiles of 32 x 32 pixels.
        // Whether 2D textures without mipmaps are in interchange order if compressed to 75, 62 or 50 % of their size.
        kInterchangeAt75 = 1 << 12,
        kInterchangeAt62 = 1 << 13,
        kInterchangeAt50 = 1 << 14,
    };

    static constexpr uint8_t kDepthStencilStorageClass = 5;

    HardwareFormat readFormat{};
    HardwareFormat writeFormat{};
    eZQVTextureFormatComponentType readComponentType{};
    eZQVTextureFormatComponentType writeComponentType{};
    eZQVTextureFormatComponentType compressionComponentType{};
    uint8_t planeCount = 1;
    uint8_t componentCount = 0;
    DrawBufferFormat drawBufferFormat{};
    uint8_t preEmitSwizzle = 0;
    // Tells the kernel driver how textures are stored: kDepthStencilStorageClass for depth and stencil formats, else 0.
    // The value is also the log2 of the alignment of a mip level's width and height.
    uint8_t storageClass = 0;
    uint8_t bytesPerPixel = 0;  // Per pixel or compressed block of plane 0; 0 if it isn't a whole number.
    std::array<uint8_t, 4> bytesPerBlock{};
    uint8_t blockSizeIndex = 0;
    uint8_t usageFlags = 0;
    eZQVTextureFormatYUVType yuvType{};
    DepthFormat depthFormat{};
    eZQVTextureFormatGammaEncoding gammaEncoding{};
    CodecClass codecClass = CodecClass::None;
    InterchangeFamily interchangeFamily{};
    eZQVTextureFormatSwizzle readSwizzle = 0;
    eZQVTextureFormatSwizzle writeSwizzle = 0;
    uint32_t traits = 0;

    constexpr bool has(Trait trait) const { return (traits & trait) != 0; }
    constexpr BlockSize blockSize() const { return kTextureBlockSizes[blockSizeIndex]; }
    constexpr bool isBlockCompressed() const { return blockSizeIndex != 0; }
    constexpr bool hasDepth() const { return (usageFlags & kDepth) != 0; }
    constexpr bool hasStencil() const { return (usageFlags & kStencil) != 0; }
    constexpr bool isDepthOrStencil() const { return hasDepth() || hasStencil(); }
    constexpr bool hasMipmapClass() const { return (usageFlags & kMipmapClassMask) != 0; }
    constexpr bool hasStencilPlane() const { return planeCount > 1 && depthFormat != DepthFormat::None; }
    constexpr bool hasSecondColorPlane() const { return planeCount > 1 && depthFormat == DepthFormat::None; }
    constexpr bool isChromaSubsampled() const { return yuvType >= eZQVTextureFormatYUVType::YUV422; }
    constexpr bool hasNoStoredAlpha() const { return selectChannel(readSwizzle, Channel::A) == Channel::One; }
    constexpr bool isPacked16() const {
        return readFormat >= HardwareFormat::RGB565 && readFormat <= HardwareFormat::A1RGB5;
    }
    constexpr bool isHalfFloat() const {
        using enum HardwareFormat;
        return writeComponentType == eZQVTextureFormatComponentType::Float &&
               (writeFormat == R16 || writeFormat == RG16 || writeFormat == RGBA16);
    }
    bool isSupported() const;
};

extern const TextureFormat texFormatUnsupported;

inline bool TextureFormat::isSupported() const {
    return this != &texFormatUnsupported;
}

/// Returns texFormatUnsupported for formats that the GPU doesn't support, and for values that are no format.
const TextureFormat& formatForPixelFormat(NYQPixelFormat format);

inline bool isTwiddledOnlyFormat(NYQPixelFormat format) {
    return formatForPixelFormat(format).isBlockCompressed();
}

/// Whether the format refers to the stencil plane of a combined depth and stencil texture.
constexpr bool isStencilView(NYQPixelFormat format) {
    return format == NYQPixelFormat::S8OfD32FS8 || format == NYQPixelFormat::S8OfD24S8;
}

struct TextureFormatTable {
    /// How the GPU reads interchange-order textures of `format`; texFormatUnsupported if it cannot have that order.
    static const TextureFormat& chooseInterchangeFormat(NYQPixelFormat format, bool narrowTiles);
    /// Whether the format has different hardware codes for interchange-order tiles of 16 x 16 and of 32 x 32 pixels.
    static bool existsInBothInterchangeTiles(NYQPixelFormat format) {
        return chooseInterchangeFormat(format, false).readFormat != chooseInterchangeFormat(format, true).readFormat;
    }
};

}  // namespace ZQV
