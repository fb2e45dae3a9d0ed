// A texture's arrangement in memory, as the GPU must know it: order, dimensions and compression.
#pragma once

#include "support/zqvs_bits.h"

#include <nyxel/texture_types.h>

namespace ZQV {

enum class ZQVHardwareTextureMemoryOrder : uint8_t {
    Linear,       ///< Rows of elements.
    Twiddled,     ///< Morton order.
    Tiled,        ///< Rows of 16 KiB tiles, each in Morton order.
    Interchange,  ///< Rows of tiles with 16 x 16 or 32 x 32 elements.
};

/// Multisample textures and texture buffers are two-dimensional.
enum class TextureDimension : uint8_t { One = 1, Two, Three, Cube };

/// Lossless, or lossy with a fixed percentage of the uncompressed size.
enum class ZQVTextureFootprint : uint8_t { Lossless, Percent75, Percent62, Percent50 };

using eZQVTextureRotation = NYQTextureRotation;

/// How the GPU converts between the colours that a texture stores and RGB.
enum class eZQVColorSpaceConversion : uint32_t {
    None,
    StandardVideoRange,
    HighDefinitionVideoRange,
    StandardFullRange,
    HighDefinitionFullRange,
    WideGamutVideoRange,
    WideGamutFullRange,
    Fixed,     ///< The conversion for 10-bit sRGB and PQ formats, whatever the surface's YCbCr matrix.
    Identity,  ///< No conversion: the planes hold RGB instead of YCbCr.
    Custom0 = 28,
    Custom1,
    Custom2,
    Custom3,
};

/// The position of a chroma sample relative to the luma samples that share it.
enum class eZQVTextureChromaLocation : uint32_t { Unspecified, Left, Center, TopLeft, Top, BottomLeft, Bottom };

struct ZQVTextureCompressionSettings {
    static constexpr BitField<0> kRequested{};  ///< Compresses the texture whatever its usage.
    static constexpr BitField<1> kUnwanted{};   ///< Don't compress. Ignored if kCompressedSurface is set.
    static constexpr BitField<2> kCompressedSurface{};
    /// If not set, the CPU stores the macroblocks of lossless textures uncompressed.
    static constexpr BitField<3> kCompressCPUWrites{};
    static constexpr BitField<0, 5> kFlags{};
    static constexpr BitField<8, 8> kFootprint{};
    static constexpr BitField<16, 8> kPlane1Footprint{};
    static constexpr BitField<32, 32> kWriteAccessPattern{};

    uint64_t word = 0;

    static constexpr ZQVTextureCompressionSettings uncompressed() { return {kUnwanted(1)}; }

    constexpr ZQVTextureFootprint footprint(uint32_t plane = 0) const {
        return plane == 0 ? kFootprint.get<ZQVTextureFootprint>(word) : kPlane1Footprint.get<ZQVTextureFootprint>(word);
    }
    constexpr bool isLossy() const { return footprint() != ZQVTextureFootprint::Lossless; }
    constexpr bool isDisabled() const { return kUnwanted.get(word) && !kCompressedSurface.get(word); }
    constexpr bool operator==(const ZQVTextureCompressionSettings&) const = default;
};

struct ZQVHardwareTextureLayout {
    enum LayerKind : uint8_t {
        kPlain = 0,
        kArray = 1 << 0,
        kMultisample = 1 << 1,
        kYUV = 1 << 2,  ///< Never set together with kArray or kMultisample.
    };

    ZQVHardwareTextureMemoryOrder order = ZQVHardwareTextureMemoryOrder::Linear;
    TextureDimension dimension = TextureDimension::Two;
    uint8_t layerKind = kPlain;
    ZQVTextureCompressionSettings settings{};

    constexpr bool isLinear() const { return order == ZQVHardwareTextureMemoryOrder::Linear; }
    constexpr bool isTwiddled() const { return order == ZQVHardwareTextureMemoryOrder::Twiddled; }
    constexpr bool isTiled() const { return order == ZQVHardwareTextureMemoryOrder::Tiled; }
    constexpr bool isInterchange() const { return order == ZQVHardwareTextureMemoryOrder::Interchange; }
    /// Linear and interchange planes consist of rows with a stride, and have only one level.
    constexpr bool hasRowStride() const { return isLinear() || isInterchange(); }

    constexpr bool isArray() const { return (layerKind & kArray) != 0; }
    constexpr bool isMultisample() const { return (layerKind & kMultisample) != 0; }
    constexpr bool isYUV() const { return (layerKind & kYUV) != 0; }
    constexpr bool is3D() const { return dimension == TextureDimension::Three; }
    constexpr bool isCube() const { return dimension == TextureDimension::Cube; }
    constexpr bool hasSlices() const { return isArray() || is3D() || isCube(); }
};

/// The GPU sees a texture buffer as an image of this width.
constexpr uint32_t kTextureBufferWidth = 16384;

/// The unit of row strides in descriptors of linear textures, in bytes.
constexpr uint32_t kLinearStrideUnit = 16;

}  // namespace ZQV
