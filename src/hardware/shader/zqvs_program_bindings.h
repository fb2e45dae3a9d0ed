// The numbers with which a compiled program refers to its inputs, as agreed with the compiler.
#pragma once

#include "support/zqvs_bits.h"

namespace ZQV {

/// The `slot` field of a binding.
struct BindingWord {
    static constexpr BitField<0, 20> kIndex{};
    /// If kInArgumentBuffer is set, the bind point of the argument buffer, and otherwise a RemapClass.
    static constexpr BitField<20, 11> kClass{};
    static constexpr BitField<31> kInArgumentBuffer{};

    /// The value of kClass for samplers and textures that the program itself defines.
    static constexpr uint32_t kConstantClass = 4;

    static constexpr bool isInArgumentBuffer(uint32_t word) { return kInArgumentBuffer.get(word) != 0; }
    static constexpr bool isConstant(uint32_t word) { return word >> kClass.shift == kConstantClass; }
};

/// The kind of a texture binding that takes the descriptor for writing the texture, not the one for reading it.
constexpr uint8_t kWritableTextureBinding = 6;

/// What to load into a program's registers before it starts.
enum class LoadKind : uint8_t {
    DriverConstants = 0,
    BufferAddresses = 3,
    BufferData = 5,
    Constants = 6,
    ConstantSamplerWords = 7,
    ConstantsAddress = 9,
};

enum class ConstantSamplerKind : uint8_t { Inline = 18, Bindless = 114 };

/// Values that programs get from the driver. Only the compiler knows the meaning of numbered ones, such as Constant1.
enum class ConstantKind : uint8_t {
    ClearValue = 0,
    Constant1 = 1,
    AttachmentTransform = 2,
    AttachmentBackEndState = 3,
    AttachmentPixelOffset = 5,
    TextureExtent = 11,  ///< Width, height, depth and array length.
    TextureAddressAndSlices = 12,
    TextureFormatFlags = 13,  ///< Blit programs get the offset of a mip-tail level in its page instead.
    TextureLevelCount = 16,
    TextureSampleCount = 17,
    BufferAddress = 22,
    Constant24 = 24,
    AlphaTestReference = 25,
    BlendColor = 27,
    SampleCoverage = 28,
    GridWidth = 32,
    GridHeight = 33,
    GridDepth = 34,
    ThreadgroupWidth = 35,
    ThreadgroupHeight = 36,
    ThreadgroupDepth = 37,
    ThreadgroupsAcross = 38,
    ThreadgroupsDown = 39,
    ThreadgroupsDeep = 40,
    Constant42 = 42,
    ThreadgroupBufferOffset = 43,
    Constant44 = 44,
    TotalThreads = 45,
    DivideByLayer = 46,
    DivideByRow = 47,
    BlitSourceAddress = 51,
    BlitDestinationAddress = 52,
    Constant53 = 53,
    TileThreadsX = 54,  ///< The vertex program of a tile dispatch gets TileRegionBlock::xExtent instead.
    TileThreadsY = 55,
    TilesX = 56,
    TilesY = 57,
    ImageblockBytes = 58,
    TextureBindings = 59,  ///< Has no value. Says that the program depends on which textures are bound.
    VertexDrawValue = 60,  ///< A parameter of the draw. The binding's `slot` says which.
    Constant61 = 61,
    TextureBaseLevel = 62,
    StoreMask = 63,
    ConstantsSelfAddress = 64,  ///< The address of the driver constants themselves.
    BlitExtent = 65,
    BlitLinearExtent = 66,
    BlitElementsPerRow = 67,
    BlitDivisor = 68,
    BlitSourceOrigin = 69,
    BlitPixelsPerRow = 70,
    BlitSourceSlice = 71,
    StageInOrigin = 72,
    StageInSize = 73,
    Constant74 = 74,
    SamplePositions = 75,
    BlitSourceLevel = 77,
    BlitDestinationLevel = 78,
    BlitDestinationSize = 79,  ///< The binding's `slot` selects width or height.
    BlitFurtherLevels = 80,
    BlitFirstSlice = 81,
    BlitSliceCount = 82,
    AmplificationCount = 84,
    ViewMask = 85,
    BlitDestinationOrigin = 86,
    BlitDestinationSlice = 87,
    BlitRegionExtent = 88,
    BlitScaleX = 89,
    BlitScaleY = 90,
    BlitScaleZ = 91,
    TextureHeapSlot = 93,
    Constant94 = 94,
    TileWidth = 95,
    TileHeight = 96,
    TextureHandle = 97,
    SamplerHandle = 98,
    AttachmentAddress = 99,
    Constant100 = 100,
    BlitDestinationExtent = 101,
    BlitOffsetInGrid = 102,
    BlitSourceIndex = 103,
    BlitDestinationIndex = 104,
    SpillAddress = 105,
    SpillBytesPerTile = 106,
    SpillTilesInFlight = 107,
    IsLayered = 108,
    BufferSizeLow = 109,
    BufferSizeHigh = 110,
    LocalMemoryBytes = 111,  ///< Threadgroup memory.
    LastVertexProvokes = 112,
    SamplerWord = 113,
    FirstTileX = 115,
    FirstTileY = 116,
    TileLayer = 117,
    Constant118 = 118,
    Constant119 = 119,
    Constant120 = 120,
    ClearValues = 121,
    Constant122 = 122,
    AttachmentTransforms = 123,
    DrawBuffers = 124,
    BackgroundActions = 125,
    AttachmentPixelOffsets = 126,
    Constant127 = 127,
    AttachmentAddresses = 128,
    StoreState = 129,
    AttributeStride = 131,
    AttachmentLevelAndSlice = 132,
    Constant133 = 133,
    Constant134 = 134,
    Constant135 = 135,
    Constant136 = 136,
    AttachmentPatchRecord = 137,
    Constant138 = 138,
    BufferUse = 139,  ///< Has no value. Says that the program accesses the buffer in the binding's `slot`.
    SpillBytesPerPixel = 140,
    AttachmentSlabIndex = 141,
    AttachmentSlabIndices = 142,
};

constexpr bool isTextureConstant(ConstantKind kind) {
    using enum ConstantKind;
    switch (kind) {
        case TextureExtent:
        case TextureAddressAndSlices:
        case TextureFormatFlags:
        case TextureLevelCount:
        case TextureSampleCount:
        case TextureBaseLevel:
        case TextureHeapSlot:
        case TextureHandle: return true;
        default: return false;
    }
}

constexpr bool isSamplerConstant(ConstantKind kind) {
    return kind == ConstantKind::SamplerHandle || kind == ConstantKind::SamplerWord;
}

/// What an input fetch of a fragment program reads.
enum class IterationKind : int8_t {
    FragmentW = 0,
    Varying = 1,
    PointCoordinate = 5,
    Depth = 6,
    PrimitiveId = 7,
    Barycentric = 8,
    LinearVarying = 9,
    PerspectiveVarying = 10,
};

/// The number of built-in outputs at the start of every list of vertex outputs.
constexpr uint32_t kBuiltinVertexOutputs = 6;

}  // namespace ZQV
