// The numbers by which a compiled program names its inputs. The compiler and the driver agree on them.
#pragma once

#include "support/zqvs_bits.h"

namespace ZQV {

/// The `slot` of a binding.
struct BindingWord {
    static constexpr BitField<0, 20> kIndex{};
    /// With kInArgumentBuffer, the bind point of that buffer; otherwise the binding's class.
    static constexpr BitField<20, 11> kClass{};
    static constexpr BitField<31> kInArgumentBuffer{};

    /// The class of a sampler or texture that the program itself defines.
    static constexpr uint32_t kConstantClass = 4;

    static constexpr bool isInArgumentBuffer(uint32_t word) { return kInArgumentBuffer.get(word) != 0; }
    static constexpr bool isConstant(uint32_t word) { return word >> kClass.shift == kConstantClass; }
};

/// The kind of a texture binding that reads the texture's writable descriptor.
constexpr uint8_t kWritableTextureBinding = 6;

/// Where a load record takes its words from.
enum class LoadKind : uint8_t {
    DriverConstants = 0,
    BufferAddresses = 3,
    BufferData = 5,
    Constants = 6,
    ConstantSamplerWords = 7,
    ConstantsAddress = 9,
};

enum class ConstantSamplerKind : uint8_t { Inline = 18, Bindless = 114 };

/// The kinds of driver constant that the driver treats by name. Each program's row lists all that it supplies.
enum class ConstantKind : uint8_t {
    TextureExtent = 11,  ///< Width, height, depth and array length.
    TextureAddressAndSlices = 12,
    TextureFormatFlags = 13,
    TextureLevelCount = 16,
    TextureSampleCount = 17,
    Constant42 = 42,  ///< Nothing supplies it, nor the next but one.
    ThreadgroupBufferOffset = 43,
    Constant44 = 44,
    VertexDrawValue = 60,
    TextureBaseLevel = 62,
    /// The address of the driver constants themselves.
    ConstantsSelfAddress = 64,
    SamplePositions = 75,
    TextureHeapSlot = 93,
    TextureHandle = 97,
    SamplerHandle = 98,
    BufferSizeLow = 109,
    BufferSizeHigh = 110,
    SamplerWord = 113,
    AttributeStride = 131,
    /// Supplies no word: it says that the program reaches the buffer by other means.
    BufferUse = 139,
};

constexpr bool isTextureConstant(uint8_t kind) {
    using enum ConstantKind;
    switch (static_cast<ConstantKind>(kind)) {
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

constexpr bool isSamplerConstant(uint8_t kind) {
    return kind == toUnderlying(ConstantKind::SamplerHandle) || kind == toUnderlying(ConstantKind::SamplerWord);
}

/// What a fragment program's input fetch reads.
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

/// The built-in outputs that lead every list of vertex outputs.
constexpr uint32_t kBuiltinVertexOutputs = 6;

}  // namespace ZQV
