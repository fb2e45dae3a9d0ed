/*
 * Defines the tables that turn a usage bit, a counter, a peak figure or a format class into its
 * telemetry key. A key is found by position alone, so a table and its enumeration must change
 * together and in the same order. The compiler rejects a table with too many entries, but silently
 * fills one that is too short with empty keys. The tables are const, and it is the extern
 * declarations in the header that make them visible to other sources.
 */
#include "device/profiling/zqvs_telemetry_keys.h"

namespace ZQV {

// clang-format off
// Bits without a name are reported under the empty key.
const std::array<std::string_view, kUsageBitCount> kUsageKeys{
    "", "Render", "Compute", "ConcurrentCompute", "SequentialCompute", "Blit", "ParallelRender",
    "AccelerationStructure", "SamplerAniso", "SamplerNormalized", "SamplerNonNormalized", "SamplerReductionMode",
    "LODAverage", "LODClamp", "LODBias", "AddressModeClampToEdge", "AddressModeRepeat", "AddressMirroredRepeat",
    "AddressClampToZero", "BufferTexture", "Texture1D", "Texture1DArray", "Texture2D", "Texture2DArray",
    "Texture2DMultisample", "TextureCube", "TextureCubeArray", "Texture3D", "TextureDepthStencil",
    "TextureUsageUnknown", "TextureUsageShaderRead", "TextureUsageShaderWrite", "TextureUsageRenderTarget", "",
    "TextureUsagePixelFormatView", "TextureUsageShaderAtomic", "DisableTextureCompression", "TensorHandle",
    "VertexCompile", "FragmentCompile", "ComputeCompile", "OfflineCompile", "SourceCompile", "", "", "",
    "BinaryArchiveRead", "BinaryArchiveWrite", "DynamicLibraryLink", "SampleMaskWrite", "ShaderDepthWrite",
    "VertexSpill", "FragmentSpill", "ComputeSpill", "RenderImageWrite", "ComputeImageWrite", "SimdgroupMatrix",
    "ObjectDispatch", "MeshDispatch", "StorageModeShared", "StorageModePrivate", "StorageModeMemoryless",
    "ColorMemoryless", "DepthStencilMemoryless", "UntrackedResource", "DepthClipClamp", "DepthBias", "DepthBounds",
    "DepthStore", "StencilStore", "TextureViews", "PixelFormatCast", "IndirectDraw", "MipmapGen", "Heaps",
    "TrackedHeaps", "PlacementHeaps", "MXU", "IndirectCommandBuffer", "ExtendedIndirectCommandBufferInheritance",
    "Tessellation", "OcclusionQuery", "Fences", "FillModeLines", "ProgrammableSampleLocations",
    "IndirectArgumentBuffer", "IntersectionFunctionBuffer", "IntersectionFunctionTable", "FastResourceLoading",
    "TileDispatch", "RenderImageBlock", "ComputeImageBlock", "PersistantThreadGroupMemory", "TileCompile",
    "PostDepthCoverage", "LayeredRendering", "MultiViewport", "VariableRasterization", "VertexAmplification", "ASTCHDR"};

// Follows the order of Counter, with "Count" added to the enumerator's name:
// Counter::TextureMSAA2x is 13, and entry 13 is "TextureMSAA2xCount". A counter inserted in the
// middle needs its key at the same place, or the later ones are reported under their neighbours'
// keys.
const std::array<std::string_view, static_cast<size_t>(Counter::Count)> kCounterKeys{
    "ClearColorAllZerosOpaqueCount", "ClearColorAllOnesOpaqueCount", "ClearColorAllZerosTranslucentCount",
    "ClearColorAllOnesTranslucentCount", "ClearColorOtherCount", "ClientAllocatedBufferCount",
    "NyxelAllocatedBufferCount", "StorageModeSharedCount", "StorageModePrivateCount", "StorageModeManagedCount",
    "TextureCompressionLossyCount", "TextureCompressionLosslessCount", "TextureCompressionUncompressedCount",
    "TextureMSAA2xCount", "TextureMSAA4xCount", "TextureMSAA8xCount", "SparseTextureCount",
    "SparseTextureDepthStencilCount", "FastClearRenderReplacementCount"};

// Follows the order of Peak, with "Max" put before the enumerator's name: Peak::RenderUMAPoolSize
// is 3, and entry 3 is "MaxRenderUMAPoolSize".
const std::array<std::string_view, static_cast<size_t>(Peak::Count)> kPeakKeys{
    "MaxConcurrentComputeDispatchCount", "MaxComputeUMAPoolSize", "MaxComputeUMAPoolRequest", "MaxRenderUMAPoolSize",
    "MaxRenderUMAPoolRequest"};

// No enumeration names these positions, so whoever computes a format class must use the same
// numbers. The first 48 entries are regular: twelve component types with one to four components
// each, at 4 * type + components - 1. "3x16F" belongs to type 4 and so has position 18. From
// position 48 on, the packed, depth, compressed and other special formats follow without such a
// rule, so look up their positions in the list.
const std::array<std::string_view, kFormatClassCount> kFormatClassKeys{
    "1x8UN", "2x8UN", "3x8UN", "4x8UN", "1x8N", "2x8N", "3x8N", "4x8N", "1x8UI", "2x8UI", "3x8UI", "4x8UI", "1x8I",
    "2x8I", "3x8I", "4x8I", "1x16F", "2x16F", "3x16F", "4x16F", "1x16UN", "2x16UN", "3x16UN", "4x16UN", "1x16N",
    "2x16N", "3x16N", "4x16N", "1x16UI", "2x16UI", "3x16UI", "4x16UI", "1x16I", "2x16I", "3x16I", "4x16I", "1x32F",
    "2x32F", "3x32F", "4x32F", "1x32UI", "2x32UI", "3x32UI", "4x32UI", "1x32I", "2x32I", "3x32I", "4x32I", "Packed16",
    "1010102", "Packed10in32", "9e5", "111110", "D32F", "D16UN", "D32FS8", "S8", "PVRTC_2BPP", "PVRTC_4BPP", "ETC",
    "EAC", "ASTC4x4", "ASTC5x4", "ASTC5x5", "ASTC6x5", "ASTC6x6", "ASTC8x5", "ASTC8x6", "ASTC8x8", "ASTC10x5",
    "ASTC10x6", "ASTC10x8", "ASTC10x10", "ASTC12x10", "ASTC12x12", "BC1", "BC2", "BC3", "BC4", "BC5", "BC6", "BC7",
    "YUV", "XR", "Packed10", "Packed1010", "1x10UI", "2x10UI"};
// clang-format on

}  // namespace ZQV
