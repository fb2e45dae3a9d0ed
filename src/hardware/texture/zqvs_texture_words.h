// The descriptors with which the GPU reads a texture (ImageReadState) and writes to it (StateFields).
#pragma once

#include "hardware/texture/zqvs_hardware_texture_layout.h"
#include "hardware/texture/zqvs_texture_format.h"

#include <array>

namespace ZQV {

using TextureWords = std::array<uint64_t, 4>;

/// What shaders can query about a bound texture. Encoders copy this to their argument tables.
struct TextureBindState {
    static constexpr BitField<30> kHalfFloat{};
    static constexpr BitField<31> kNoStoredAlpha{};

    GpuAddress gpuAddress = 0;
    uint32_t firstSlice = 0;
    uint32_t lastSlice = 0;
    uint32_t width = 0;  ///< The width of the texture view's first mip level.
    uint32_t height = 0;
    uint32_t depth = 0;
    uint32_t arrayLength = 0;
    uint32_t formatFlags = 0;
    uint32_t levelCount = 0;
    uint32_t sampleCount = 0;
    uint32_t baseLevel = 0;
};
static_assert(offsetof(TextureBindState, formatFlags) == 32 && sizeof(TextureBindState) == 48);

/// What a texture's descriptors are made from. Row strides are in units of 16 bytes if it is linear, else in tiles.
struct SurfaceFields {
    NYQPixelFormat pixelFormat = NYQPixelFormat::Invalid;
    HardwareFormat hardwareFormat{};
    eZQVTextureFormatComponentType componentType{};
    eZQVTextureFormatGammaEncoding gammaEncoding{};
    eZQVTextureFormatYUVType yuvType{};
    eZQVTextureRotation rotation{};
    eZQVColorSpaceConversion colorSpaceConversion{};
    eZQVTextureChromaLocation chromaLocation{};
    ZQVHardwareTextureLayout layout;
    GpuAddress address = 0;
    GpuAddress secondPlaneAddress = 0;  ///< 0 if the texture has only one plane.
    GpuAddress metadataAddress = 0;     ///< 0 if the texture isn't compressed.
    uint32_t rowStride = 0;
    uint32_t secondPlaneStride = 0;
    uint32_t width = 1;  ///< The width of mip level 0.
    uint32_t height = 1;
    uint32_t depth = 1;
    uint32_t sampleCount = 1;
    uint32_t level = 0;  ///< The first mip level to read, or the mip level to write.
    uint32_t mipmapLevelCount = 1;
    uint32_t arrayLength = 1;
    uint64_t mipChainSize = 0;
    uint64_t linearLayerBytes = 0;  ///< The pitch of a linear array's layers, or 0 if there are no gaps between them.
    uint32_t sparsePageSize = 0;
};

enum class SurfaceKind : uint8_t {
    Line,
    LineArray,
    Plane,
    PlaneArray,
    Multisample,
    Volume,
    Cube,
    CubeArray,
    MultisampleArray,
};

/// The bit fields that the read descriptor (ImageReadState) and the write descriptor (StateFields) of a texture share.
struct SurfaceWords {
    /// Addresses are stored in units of 16 bytes.
    static constexpr unsigned kAddressShift = 4;

    // Bit fields of the texture descriptor's word 0.
    static constexpr BitField<0, 4> kKind{};
    static constexpr BitField<4, 2> kOrder{};
    static constexpr BitField<6, 7> kFormat{};
    static constexpr BitField<13, 3> kComponentType{};
    static constexpr BitField<56, 2> kSampleCode{};
    static constexpr BitField<58> kHasLevels{};
    static constexpr BitField<59> kHasMetadata{};
    static constexpr BitField<60> kSparse{};
    static constexpr BitField<61, 2> kSparsePageCode{};

    // Bit fields of the texture descriptor's word 1.
    static constexpr BitField<0, 44> kAddress{};
    static constexpr BitField<63> kExtended{};  ///< Set if the descriptor's words 2 and 3 are used.

    // Bit fields of the texture descriptor's word 2, for arrays of linear textures.
    static constexpr BitField<0, 11> kLinearLastLayer{};
    static constexpr BitField<11, 27> kLinearLayerStride{};  ///< From layer to layer, in units of 128 bytes, minus one.

    // Bit fields of the texture descriptor's word 2, for all but arrays of linear textures.
    static constexpr BitField<0, 44> kSecondAddress{};  ///< Of plane 1, if any, else of the compression metadata.
    static constexpr BitField<44, 16> kSecondStride{};  ///< Of plane 1, if any, else used for the mip levels.
    static constexpr BitField<44, 4> kFirstLevel{};
    static constexpr BitField<48, 4> kLastLevel{};
    static constexpr BitField<60, 2> kFootprint{};

    // Bit fields of the texture descriptor's word 3.
    static constexpr BitField<0, 2> kSecondFootprint{};
    static constexpr BitField<3, 5> kColorSpace{};
    static constexpr BitField<8, 3> kChromaSiting{};
};

struct ImageReadState : SurfaceWords {
    // Bit fields of the texture descriptor's word 0.
    static constexpr BitField<16, 12> kSwizzle{};  ///< Three bits each for red, green, blue and alpha.
    static constexpr BitField<28, 14> kWidth{};    ///< Extents and strides are stored minus one.
    static constexpr BitField<42, 14> kHeight{};
    static constexpr BitField<63> kSparseDefault{};

    // Bit fields of the texture descriptor's word 1.
    static constexpr BitField<44, 2> kTransfer{};
    static constexpr BitField<46, 16> kStrideOrDepth{};
    static constexpr BitField<62> kLargeLayers{};

    struct Inputs {
        eZQVTextureFormatSwizzle formatSwizzle = FormatSwizzle::kRGBA;
        NYQTextureSwizzleChannels swizzle{};
        uint32_t viewLevelCount = 1;
        uint32_t sparseDefaultValue = 0;
    };

    ImageReadState(const SurfaceFields& surface, const Inputs& inputs);

    TextureWords words;
};

/// The longest row of a linear texture, in bytes.
constexpr uint64_t kMaxLinearStride = (ImageReadState::kStrideOrDepth.max + 1) * kLinearStrideUnit;

namespace PBEStateEncoderGen9 {

enum class WriteType : uint8_t { FramebufferStore, TextureWrite };

/// The descriptor with which the GPU's pixel back end writes to a texture.
struct StateFields : SurfaceWords {
    // Bit fields of the texture descriptor's word 0.
    static constexpr BitField<16, 8> kSwizzle{};  ///< Two bits per stored channel: the shader's channel for it.
    static constexpr BitField<24, 14> kWidth{};   ///< Extents and strides are stored minus one.
    static constexpr BitField<38, 14> kHeight{};
    static constexpr BitField<52> kDithers{};
    static constexpr BitField<53> kFlipY{};
    static constexpr BitField<54, 2> kRotation{};

    // Bit fields of the texture descriptor's word 1.
    static constexpr BitField<44, 16> kStrideOrDepth{};
    static constexpr BitField<60> kLargeLayers{};
    static constexpr BitField<61, 2> kTransfer{};

    struct Inputs {
        WriteType writeType = WriteType::FramebufferStore;
        eZQVTextureFormatSwizzle swizzle = FormatSwizzle::kRGBA;
        uint32_t depthPlane = 0;
        uint32_t slice = 0;
        uint32_t renderTargetArrayLength = 1;  ///< The pass is layered if this is greater than 1.
        bool dithers = false;
        bool flipY = false;  ///< Writes upside down. Ignored unless the texture is linear.
    };

    StateFields(const SurfaceFields& surface, const Inputs& inputs);

    TextureWords words;
};

/// Adapts a format's `writeSwizzle` so that a texture with `swizzle` reads back what a shader wrote.
eZQVTextureFormatSwizzle writeChannelMap(eZQVTextureFormatSwizzle writeSwizzle, NYQTextureSwizzleChannels swizzle);

}  // namespace PBEStateEncoderGen9

/// The byte of compression metadata that marks a subblock of 32 pixels as uncompressed; 0 if the format has none.
uint8_t rawSubblockHeader(const TextureFormat& format, uint32_t plane);

}  // namespace ZQV
