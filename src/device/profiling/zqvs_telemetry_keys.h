// The used features, counters and peak figures that telemetry records, and the keys under which it reports them.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <string_view>

namespace ZQV {

/// A bit of the two usage words: bit n of the second word is 64 + n.
enum class Usage : uint8_t {
    // Takes up bit 0, so that Render is bit 1 and matches the second entry of kUsageKeys.
    Unreported,
    Render,
    Compute,
    ConcurrentCompute,
    SequentialCompute,
    Blit,
    ParallelRender,
    AccelerationStructure,
    SamplerAniso,
    SamplerNormalized,
    SamplerNonNormalized,
    SamplerReductionMode,
    LODAverage,
    LODClamp,
    LODBias,
    AddressModeClampToEdge,
    AddressModeRepeat,
    AddressMirroredRepeat,
    AddressClampToZero,
    BufferTexture,
    Texture1D,
    Texture1DArray,
    Texture2D,
    Texture2DArray,
    Texture2DMultisample,
    TextureCube,
    TextureCubeArray,
    Texture3D,
    TextureDepthStencil,
    TextureUsageUnknown,
    TextureUsageShaderRead,
    TextureUsageShaderWrite,
    TextureUsageRenderTarget,
    // Skips bit 33, for which kUsageKeys holds a place as well. Without the explicit value, this
    // and the following bits would move down by one and no longer match their keys.
    TextureUsagePixelFormatView = 34,
    TextureUsageShaderAtomic,
    DisableTextureCompression,
    TensorHandle,
    VertexCompile,
    FragmentCompile,
    ComputeCompile,
    OfflineCompile,
    SourceCompile,
    DynamicLibraryCompile,
    ObjectCompile,
    MeshCompile,
    BinaryArchiveRead,
    BinaryArchiveWrite,
    DynamicLibraryLink,
    SampleMaskWrite,
    ShaderDepthWrite,
    VertexSpill,
    FragmentSpill,
    ComputeSpill,
    RenderImageWrite,
    ComputeImageWrite,
    SimdgroupMatrix,
    ObjectDispatch,
    MeshDispatch,
    StorageModeShared,
    StorageModePrivate,
    StorageModeMemoryless,
    ColorMemoryless,
    DepthStencilMemoryless,
    // The first bit of the second word. DepthStencilMemoryless is bit 63, so the number changes
    // nothing now, but it keeps this half in place if the enumerators above change.
    UntrackedResource = 64,
    DepthClipClamp,
    DepthBias,
    DepthBounds,
    DepthStore,
    StencilStore,
    TextureViews,
    PixelFormatCast,
    IndirectDraw,
    MipmapGen,
    Heaps,
    TrackedHeaps,
    PlacementHeaps,
    MXU,
    IndirectCommandBuffer,
    ExtendedIndirectCommandBufferInheritance,
    Tessellation,
    OcclusionQuery,
    Fences,
    FillModeLines,
    ProgrammableSampleLocations,
    IndirectArgumentBuffer,
    IntersectionFunctionBuffer,
    IntersectionFunctionTable,
    FastResourceLoading,
    TileDispatch,
    RenderImageBlock,
    ComputeImageBlock,
    PersistantThreadGroupMemory,
    TileCompile,
    PostDepthCoverage,
    LayeredRendering,
    MultiViewport,
    VariableRasterization,
    VertexAmplification,
    // Bit 99. Further bits can be appended up to 127, together with their entries in kUsageKeys.
    ASTCHDR,
};

/// Usage bits gathered by one encoder or command buffer, to be merged into the device's in one step.
struct UsageWords {
    std::array<uint64_t, 2> words{};

    constexpr UsageWords() = default;
    // A usage may be listed twice, as setting a bit again has no effect.
    constexpr UsageWords(std::initializer_list<Usage> usages) {
        for (const Usage usage : usages) {
            set(usage);
        }
    }

    constexpr void set(Usage usage, bool condition = true) {
        // Heaps is 74, so it sets bit 10 of words[1]. The condition is widened to 64 bits before
        // the shift, since shifting an int that far would be undefined. A false condition ORs in
        // 0: it leaves the bit as it was and doesn't clear it.
        words[static_cast<size_t>(usage) / 64] |= uint64_t{condition} << static_cast<size_t>(usage) % 64;
    }
    constexpr bool has(Usage usage) const {
        return (words[static_cast<size_t>(usage) / 64] >> static_cast<size_t>(usage) % 64) & 1;
    }
    // Adds the other set's bits and clears none. The words aren't atomic, so threads that merge
    // into the same object need a lock.
    constexpr UsageWords& operator|=(const UsageWords& other) {
        words[0] |= other.words[0];
        words[1] |= other.words[1];
        return *this;
    }
    constexpr bool operator==(const UsageWords&) const = default;
};

enum class Counter : uint8_t {
    ClearColorAllZerosOpaque,
    ClearColorAllOnesOpaque,
    ClearColorAllZerosTranslucent,
    ClearColorAllOnesTranslucent,
    ClearColorOther,
    ClientAllocatedBuffer,
    NyxelAllocatedBuffer,
    StorageModeShared,
    StorageModePrivate,
    StorageModeManaged,
    TextureCompressionLossy,
    TextureCompressionLossless,
    TextureCompressionUncompressed,
    TextureMSAA2x,
    TextureMSAA4x,
    TextureMSAA8x,
    SparseTexture,
    SparseTextureDepthStencil,
    FastClearRenderReplacement,
    // Must stay last, as it gives the size of kCounterKeys, now 19.
    Count,
};

enum class Peak : uint8_t {
    ConcurrentComputeDispatchCount,
    ComputeUMAPoolSize,
    ComputeUMAPoolRequest,
    RenderUMAPoolSize,
    RenderUMAPoolRequest,
    // Must stay last, as it gives the size of kPeakKeys, now 5.
    Count,
};

// The two words of UsageWords with 64 bits each. This is more than the enumerators need, so the
// keys from 100 on are empty.
inline constexpr size_t kUsageBitCount = 128;
// The number of entries written out in kFormatClassKeys. Raise it when a key is appended there.
inline constexpr size_t kFormatClassCount = 88;

extern const std::array<std::string_view, kUsageBitCount> kUsageKeys;
extern const std::array<std::string_view, static_cast<size_t>(Counter::Count)> kCounterKeys;
extern const std::array<std::string_view, static_cast<size_t>(Peak::Count)> kPeakKeys;
extern const std::array<std::string_view, kFormatClassCount> kFormatClassKeys;

}  // namespace ZQV
