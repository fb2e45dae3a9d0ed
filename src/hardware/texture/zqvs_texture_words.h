// The two descriptors with which the GPU accesses a texture: the image-read descriptor for sampling and loads, and the
// pixel back end's state for shader writes and render-target stores.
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
    uint32_t width = 0;  ///< The width of the view's first level.
    uint32_t height = 0;
    uint32_t depth = 0;
    uint32_t arrayLength = 0;
    uint32_t formatFlags = 0;
    uint32_t levelCount = 0;
    uint32_t sampleCount = 0;
    uint32_t baseLevel = 0;
};
static_assert(offsetof(TextureBindState, formatFlags) == 32 && sizeof(TextureBindState) == 48);

/// What a texture's read descriptor and its write descriptor both contain. Strides are in hardware units. An address of
/// 0 means "none".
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
    uint32_t width = 1;  ///< The width of level 0.
    uint32_t height = 1;
    uint32_t depth = 1;
    uint32_t sampleCount = 1;
    uint32_t level = 0;  ///< The first level to read, or the level to write.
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

/// The fields that ImageReadState and StateFields have in the same place.
struct SurfaceWords {
    /// Addresses are stored in units of 16 bytes.
    static constexpr unsigned kAddressShift = 4;

    // Fields of word 0.
    static constexpr BitField<0, 4> kKind{};
    static constexpr BitField<4, 2> kOrder{};
    static constexpr BitField<6, 7> kFormat{};
    static constexpr BitField<13, 3> kComponentType{};
    static constexpr BitField<56, 2> kSampleCode{};
    static constexpr BitField<58> kHasLevels{};
    static constexpr BitField<59> kHasMetadata{};
    static constexpr BitField<60> kSparse{};
    static constexpr BitField<61, 2> kSparsePageCode{};

    // Fields of word 1.
    static constexpr BitField<0, 44> kAddress{};
    static constexpr BitField<63> kExtended{};  ///< Words 2 and 3 are used.

    // Word 2 for a linear array.
    static constexpr BitField<0, 11> kLinearLastLayer{};
    static constexpr BitField<11, 27> kLinearLayerStride{};  ///< In units of 128 bytes, minus one.

    // Word 2 for other textures. The level fields use the low bits of the stride.
    static constexpr BitField<0, 44> kSecondAddress{};  ///< Of plane 1, or of the metadata.
    static constexpr BitField<44, 16> kSecondStride{};
    static constexpr BitField<44, 4> kFirstLevel{};
    static constexpr BitField<48, 4> kLastLevel{};
    static constexpr BitField<60, 2> kFootprint{};

    // Fields of word 3.
    static constexpr BitField<0, 2> kSecondFootprint{};
    static constexpr BitField<3, 5> kColorSpace{};
    static constexpr BitField<8, 3> kChromaSiting{};
};

struct ImageReadState : SurfaceWords {
    // Fields of word 0.
    static constexpr BitField<16, 12> kSwizzle{};  ///< Three bits each for red, green, blue and alpha.
    static constexpr BitField<28, 14> kWidth{};    ///< Extents and strides are stored minus one.
    static constexpr BitField<42, 14> kHeight{};
    static constexpr BitField<63> kSparseDefault{};

    // Fields of word 1.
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

/// The pixel back end's descriptor.
struct StateFields : SurfaceWords {
    // Fields of word 0.
    static constexpr BitField<16, 8> kSwizzle{};  ///< Two bits for each stored channel.
    static constexpr BitField<24, 14> kWidth{};   ///< Extents and strides are stored minus one.
    static constexpr BitField<38, 14> kHeight{};
    static constexpr BitField<52> kDithers{};
    static constexpr BitField<53> kFlipY{};
    static constexpr BitField<54, 2> kRotation{};

    // Fields of word 1.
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
        bool flipY = false;  ///< Only linear surfaces are flipped.
    };

    StateFields(const SurfaceFields& surface, const Inputs& inputs);

    TextureWords words;
};

/// The swizzle with which a shader's output must be stored so that a texture with `swizzle` reads it back unchanged.
eZQVTextureFormatSwizzle writeChannelMap(eZQVTextureFormatSwizzle writeSwizzle, NYQTextureSwizzleChannels swizzle);

}  // namespace PBEStateEncoderGen9

/// The header byte of a subblock that is stored uncompressed; 0 if the format has no such header.
uint8_t rawSubblockHeader(const TextureFormat& format, uint32_t plane);

}  // namespace ZQV
