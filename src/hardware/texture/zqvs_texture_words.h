// The two four-word descriptors through which the GPU uses a texture: the image-read descriptor for sampling and
// loads, and the pixel back end's state for shader writes and render-target stores.
#pragma once

#include "hardware/texture/zqvs_hardware_texture_layout.h"
#include "hardware/texture/zqvs_texture_format.h"

#include <array>

namespace ZQV {

using TextureWords = std::array<uint64_t, 4>;

/// What a shader can ask of a bound texture. Encoders copy it into their argument tables.
struct TextureBindState {
    static constexpr BitField<30> kHalfFloat{};
    static constexpr BitField<31> kNoStoredAlpha{};

    GpuAddress gpuAddress = 0;
    uint32_t firstSlice = 0;
    uint32_t lastSlice = 0;
    uint32_t width = 0;  ///< Of the view's first level.
    uint32_t height = 0;
    uint32_t depth = 0;
    uint32_t arrayLength = 0;
    uint32_t formatFlags = 0;
    uint32_t levelCount = 0;
    uint32_t sampleCount = 0;
    uint32_t baseLevel = 0;
};
static_assert(offsetof(TextureBindState, formatFlags) == 32 && sizeof(TextureBindState) == 48);

/// What both descriptors say of a surface. Strides are in hardware units; an address of 0 means "none".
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
    GpuAddress secondPlaneAddress = 0;
    GpuAddress metadataAddress = 0;
    uint32_t rowStride = 0;
    uint32_t secondPlaneStride = 0;
    uint32_t width = 1;  ///< Of level 0.
    uint32_t height = 1;
    uint32_t depth = 1;
    uint32_t sampleCount = 1;
    uint32_t level = 0;  ///< The first level that is read, or the level that is written.
    uint32_t mipmapLevelCount = 1;
    uint32_t arrayLength = 1;
    uint64_t mipChainSize = 0;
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

/// The fields that stand in the same place in both descriptors.
struct SurfaceWords {
    /// Addresses are stored in units of 16 bytes.
    static constexpr unsigned kAddressShift = 4;

    // Word 0.
    static constexpr BitField<0, 4> kKind{};
    static constexpr BitField<4, 2> kOrder{};
    static constexpr BitField<6, 7> kFormat{};
    static constexpr BitField<13, 3> kComponentType{};
    static constexpr BitField<56, 2> kSampleCode{};
    static constexpr BitField<58> kHasLevels{};
    static constexpr BitField<59> kHasMetadata{};
    static constexpr BitField<60> kSparse{};
    static constexpr BitField<61, 2> kSparsePageCode{};

    // Word 1.
    static constexpr BitField<0, 44> kAddress{};
    static constexpr BitField<63> kExtended{};  ///< Words 2 and 3 are in use.

    // Word 2 of a linear array.
    static constexpr BitField<0, 11> kLinearLastLayer{};
    static constexpr BitField<11, 27> kLinearLayerStride{};  ///< In 128 bytes, less one.

    // Word 2 otherwise. The level fields take the place of the low bits of the stride.
    static constexpr BitField<0, 44> kSecondAddress{};  ///< Of plane 1, or else of the metadata.
    static constexpr BitField<44, 16> kSecondStride{};
    static constexpr BitField<44, 4> kFirstLevel{};
    static constexpr BitField<48, 4> kLastLevel{};
    static constexpr BitField<60, 2> kFootprint{};

    // Word 3.
    static constexpr BitField<0, 2> kSecondFootprint{};
    static constexpr BitField<3, 5> kColorSpace{};
    static constexpr BitField<8, 3> kChromaSiting{};
};

/// The image-read descriptor.
struct ImageReadState : SurfaceWords {
    // Word 0.
    static constexpr BitField<16, 12> kSwizzle{};  ///< Three bits for each of red, green, blue and alpha.
    static constexpr BitField<28, 14> kWidth{};    ///< Extents and strides are stored less one.
    static constexpr BitField<42, 14> kHeight{};
    static constexpr BitField<63> kSparseDefault{};

    // Word 1.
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

/// The pixel back end's state.
struct StateFields : SurfaceWords {
    // Word 0.
    static constexpr BitField<16, 8> kSwizzle{};  ///< Two bits for each stored channel.
    static constexpr BitField<24, 14> kWidth{};   ///< Extents and strides are stored less one.
    static constexpr BitField<38, 14> kHeight{};
    static constexpr BitField<52> kDithers{};
    static constexpr BitField<53> kFlipY{};
    static constexpr BitField<54, 2> kRotation{};

    // Word 1.
    static constexpr BitField<44, 16> kStrideOrDepth{};
    static constexpr BitField<60> kLargeLayers{};
    static constexpr BitField<61, 2> kTransfer{};

    struct Inputs {
        WriteType writeType = WriteType::FramebufferStore;
        eZQVTextureFormatSwizzle swizzle = FormatSwizzle::kRGBA;
        uint32_t depthPlane = 0;
        uint32_t slice = 0;
        uint32_t renderTargetArrayLength = 1;  ///< Above 1 the pass is layered.
        bool dithers = false;
        bool flipY = false;  ///< Only a linear surface is flipped.
    };

    StateFields(const SurfaceFields& surface, const Inputs& inputs);

    TextureWords words;
};

/// The swizzle that stores a shader's output where a texture with this swizzle reads it back.
eZQVTextureFormatSwizzle writeChannelMap(eZQVTextureFormatSwizzle writeSwizzle, NYQTextureSwizzleChannels swizzle);

}  // namespace PBEStateEncoderGen9

/// The header byte that marks a subblock of this format and plane as stored raw; 0 if it has none.
uint8_t rawSubblockHeader(const TextureFormat& format, uint32_t plane);

}  // namespace ZQV
