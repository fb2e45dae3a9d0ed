// The keys and argument tables of the legacy blit programs, and the records of the programs for sparse textures.
// Assumed: which argument of a legacy program holds which value, except for the sizes of dispatches and all that
// downsampling programs read.
#pragma once

#include "hardware/commands/zqvs_cdm_words.h"
#include "hardware/texture/zqvs_texture_words.h"

namespace ZQV {

/// Two 16-bit coordinates in one driver constant.
struct PackedPair {
    uint16_t x = 0;
    uint16_t y = 0;

    static constexpr PackedPair of(uint32_t x, uint32_t y) { return {narrow<uint16_t>(x), narrow<uint16_t>(y)}; }
    bool operator==(const PackedPair&) const = default;
};

struct BlitComputeKey {
    enum Source : uint32_t { kTexture, kBuffer, kFill };

    static constexpr BitField<0, 2> kSource{};
    static constexpr BitField<2> kToBuffer{};
    static constexpr BitField<4> kSourceIs3D{};
    static constexpr BitField<6> kDestinationIs3D{};
    static constexpr BitField<8, 5> kFormat{};  ///< If it is None, the texture views determine the format.
    static constexpr BitField<13, 2> kSampleCountLog2{};
    static constexpr BitField<15> kHasSourceOrigin{};
    static constexpr BitField<16> kHasRegion{};
    static constexpr BitField<17> kHasSource{};
    static constexpr BitField<18> kFilters{};
    static constexpr BitField<19> kHasPartialBlocks{};
    static constexpr BitField<20> kSourceInTail{};
    static constexpr BitField<21> kDestinationInTail{};
    static constexpr BitField<23> kLongPattern{};  ///< For fills with a pattern of several bytes, written byte by byte.
    static constexpr BitField<24> kHasTexture{};
};

enum class BlitSparseKey : uint32_t { Mappings = 0, Indirect = 1, AccessCounters = 2, Placed = 4 };

struct BlitComputeArgumentTable {
    TextureWords source{};
    TextureWords destination{};
    TextureWords destinationRead{};  ///< To read the pixels that a partly overwritten macroblock keeps.
    uint64_t sampler = 0;
    std::array<uint64_t, 3> reserved104{};
    std::array<GpuAddress, 4> buffers{};
    std::array<GpuAddress, 3> blockAddresses{};  ///< Point into the argument block. Set by ArgumentLayout::assemble().
};
static_assert(offsetof(BlitComputeArgumentTable, buffers) == 128 && sizeof(BlitComputeArgumentTable) == 184);

struct BlitComputeDriverTable {
    CDM::Extent origin{};
    CDM::Extent threadsPerThreadgroup{1, 1, 1};
    CDM::Extent threadsPerGrid{1, 1, 1};
    uint32_t imageblockBytes = 0;
    PackedPair sourceOrigin{};
    PackedPair destinationOrigin{};
    PackedPair regionExtent{};
    PackedPair offsetInGrid{};
    PackedPair destinationExtent{};
    uint32_t elementsPerRow = 0;  ///< Of the buffer that the blit reads or writes.
    uint32_t sourceLevel = 0;
    uint32_t sourceSlice = 0;
    uint32_t destinationSlice = 0;
    std::array<float, 3> scale{};  ///< The source's extents divided by the destination's.
    uint64_t reserved88 = 0;
    GpuAddress sourceAddress = 0;  ///< For a fill, the address of the value.
    GpuAddress destinationAddress = 0;
    uint32_t offsetInPage = 0;
    uint32_t threadgroupMemoryBytes = 0;
    uint32_t threadgroupMemoryOffset = 0;
};
static_assert(offsetof(BlitComputeDriverTable, imageblockBytes) == 36);
static_assert(offsetof(BlitComputeDriverTable, sourceAddress) == 96);
static_assert(offsetof(BlitComputeDriverTable, threadgroupMemoryBytes) == 116);

enum class Blit3DMode : uint32_t {
    Texture,
    FromAddress,
    Fill,
    ToLinearView,
    FromLinearView,
    DownsampleUneven,
    DownsampleOblong,
    DownsampleSquare,
};

/// Assumed: the places of all fields but kMode, kSampleCount, kSourceIs3D and kIsArray.
struct BlitFragmentKey {
    static constexpr BitField<0, 4> kMode{};
    static constexpr BitField<4, 4> kSampleCount{};  ///< The render target's sample count.
    static constexpr BitField<8> kSourceIs3D{};
    static constexpr BitField<9, 5> kFormat{};
    static constexpr BitField<14, 2> kViewSampleCountLog2{};
    static constexpr BitField<16> kRowsAreRefolded{};
    static constexpr BitField<17> kDividesByShift{};
    static constexpr BitField<18> kIsArray{};
    static constexpr BitField<19> kRowIsLongerThanRegion{};
    static constexpr BitField<20> kHasOrigin{};
};

struct BlitFragmentArgumentTable {
    TextureWords source{};
    TextureWords destination{};  ///< For downsampling programs, which write mipmap levels themselves.
    uint64_t sampler = 0;
    GpuAddress buffer = 0;
    std::array<uint64_t, 3> reserved80{};
    std::array<GpuAddress, 3> blockAddresses{};
};
static_assert(offsetof(BlitFragmentArgumentTable, blockAddresses) == 104 && sizeof(BlitFragmentArgumentTable) == 128);

struct BlitFragmentDriverTable {
    PackedPair textureOrigin{};
    PackedPair regionExtent{};
    PackedPair linearExtent{};
    uint32_t elementsPerRow = 0;
    uint32_t divisor = 0;  ///< A row length that divides positions in a buffer; its log2 if kDividesByShift is set.
    uint32_t pixelsPerRow = 0;
    // Only for downsampling programs.
    uint32_t baseLevel = 0;
    uint32_t destinationLevel = 0;
    uint32_t destinationWidth = 0;
    uint32_t destinationHeight = 0;
    uint32_t furtherLevels = 0;
    uint32_t firstSlice = 0;
    uint32_t sliceCount = 0;
};
static_assert(offsetof(BlitFragmentDriverTable, baseLevel) == 24 && sizeof(BlitFragmentDriverTable) == 52);

struct BlitVertexKey {
    enum Operation : uint32_t { kTextureToBuffer = 0, kCopyCommands = 4, kResetCommands = 5 };

    static constexpr BitField<0, 3> kOperation{};
    static constexpr BitField<3, 5> kFormat{};
    static constexpr BitField<8, 3> kPixelBytesLog2{};
    static constexpr BitField<11, 3> kTextureType{};  ///< 0 means a plain 2D texture. Assumed: its place and values.
    static constexpr BitField<23, 2> kSampleCountLog2{};
    static constexpr BitField<25> kHasSourceOrigin{};
    static constexpr BitField<27> kComputeCommands{};
};

struct BlitVertexArgumentTable {
    TextureWords source{};
    uint64_t sampler = 0;
    std::array<uint64_t, 2> reserved40{};
    std::array<GpuAddress, 2> blockAddresses{};
};
static_assert(offsetof(BlitVertexArgumentTable, blockAddresses) == 56 && sizeof(BlitVertexArgumentTable) == 72);

struct BlitVertexDriverTable {
    GpuAddress sourceAddress = 0;
    GpuAddress destinationAddress = 0;
    uint64_t reserved16 = 0;
    PackedPair sourceOrigin{};
    uint32_t elementsPerRow = 0;
    uint32_t sourceSlice = 0;
    uint32_t sourceIndex = 0;  ///< The index of an indirect command, as is `destinationIndex`.
    uint32_t destinationIndex = 0;
};
static_assert(offsetof(BlitVertexDriverTable, destinationIndex) == 40);

/// Describes a sparse texture to the program that handles a mapping request whose region only the GPU knows.
struct SparseIndirectTextureInfo {
    uint32_t pageSize = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t depth = 0;
    uint32_t blockWidth = 0;
    uint32_t blockHeight = 0;
    uint32_t elementBytes = 0;
    uint32_t levelCount = 0;
    uint32_t firstTailLevel = 0;
    uint32_t firstTileTailLevel = 0;
    uint32_t tailBytes = 0;
    uint32_t mappingMode = 0;
    uint32_t paddedAddressing = 0;
    uint32_t is3D = 0;
    uint32_t isValid = 1;
    uint32_t reserved60 = 0;
    GpuAddress pageQueueAddress = 0;
    GpuAddress translationTableAddress = 0;
};
static_assert(offsetof(SparseIndirectTextureInfo, mappingMode) == 44 && sizeof(SparseIndirectTextureInfo) == 80);

/// The pages that a batch of mappings takes from the sparse heap's page queue in one step.
struct SparseTileTotal {
    uint32_t firstQueueEntry = UINT32_MAX;  ///< Written by the GPU.
    uint32_t tileCount = 0;
};

/// For moving a sparse texture's compression headers along with its tiles. All sizes are in macroblocks.
struct SparseMetadataMoveRecord {
    BlockSize sourceExtent{};
    BlockSize destinationExtent{};
    BlockSize sourceStart{};
    BlockSize destinationStart{};
    uint8_t hasLargeTiles = 0;
    std::array<uint8_t, 3> reserved33{};
};
static_assert(sizeof(SparseMetadataMoveRecord) == 36);

}  // namespace ZQV
