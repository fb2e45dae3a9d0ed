// The tables in which a render pass keeps the driver's own arguments. The CPU copies from them what a program needs.
// Programs name the words by number, so members must keep their offsets.
#pragma once

#include "bindings/zqvs_driver_buffers.h"
#include "bindings/zqvs_driver_table_sizes.h"
#include "hardware/shader/zqvs_driver_key_records.h"
#include "hardware/shader/zqvs_shader_limits.h"
#include "hardware/texture/zqvs_texture_words.h"

namespace ZQV {

using RenderDriverBuffers = DriverBuffers<kRenderSlotCount>;

/// Where programs keep the render targets that do not fit into tile memory.
struct RenderTargetSpillArguments {
    GpuAddress address = 0;
    uint32_t bytesPerTile = 0;
    uint32_t tilesInFlight = 0;
    uint32_t bytesPerPixel = 0;
    uint32_t reserved = 0;
};

using ThreadgroupWords = std::array<uint32_t, kMaxThreadgroupBuffers>;

// Members named `reservedN` or `fixedN` keep their initial values, which programs can load. N is the member's offset:
// in bytes in GeometryTableHead and FragmentTableHead, and else in 32-bit words.

/// The first members of VertexDriverArgumentTable, ObjectDriverArgumentTable and MeshDriverArgumentTable.
struct GeometryTableHead {
    uint64_t reserved0 = 0;
    uint64_t fixed8 = UINT64_MAX;
    GpuAddress driverConstants = 0;  ///< Written by ArgumentLayout::assemble().
    uint64_t reserved24 = 0;
    uint64_t reserved32 = 0;
    RenderDriverBuffers buffers;
};

/// The first members of FragmentDriverArgumentTable and TileDriverArgumentTable.
struct FragmentTableHead {
    uint64_t reserved0 = 0;
    uint64_t fixed8 = UINT64_MAX;
    GpuAddress driverConstants = 0;  ///< Written by ArgumentLayout::assemble().
    RenderTargetSpillArguments spill;
    RenderDriverBuffers buffers;
};

struct VertexDriverArgumentTable {
    GeometryTableHead head;
    uint32_t reserved166 = 0;
    uint32_t reserved167 = 0;
    uint32_t patchBaseInstance = 0;
    uint32_t reserved169 = 0;
    uint32_t hasPatchIndexBuffer = 0;
    uint32_t patchesPerInstance = 0;
    uint32_t reserved172[7]{};
    uint32_t controlPointsPerPatch = 0;
    uint32_t reserved180[3]{};
    float fixed183 = 1;
    uint32_t amplificationCount = 1;
    uint32_t viewMask = 1;
    uint32_t isLayered = 0;
};
static_assert(offsetof(VertexDriverArgumentTable, patchBaseInstance) == 672);
static_assert(offsetof(VertexDriverArgumentTable, controlPointsPerPatch) == 716);
static_assert(sizeof(VertexDriverArgumentTable) == kVertexDriverTableBytes);

struct ObjectDriverArgumentTable {
    GeometryTableHead head;
    ThreadgroupWords threadgroupOffsets{};
    ThreadgroupWords threadgroupLengths{};
    uint32_t threadgroupBytes = 0;
    uint32_t amplificationCount = 1;
};
static_assert(sizeof(ObjectDriverArgumentTable) == kObjectDriverTableBytes);

struct MeshDriverArgumentTable {
    GeometryTableHead head;
    uint32_t threadgroupOffset = 0;
    uint32_t amplificationCount = 1;
    uint32_t isLayered = 0;
};
static_assert(sizeof(MeshDriverArgumentTable) == kMeshDriverTableBytes);

struct FragmentDriverArgumentTable {
    FragmentTableHead head;
    std::array<float, 16> samplePositions{};
    ThreadgroupWords threadgroupOffsets{};
    std::array<float, 4> blendColor{};
    float sampleCoverage = 1;
    uint32_t sampleMask = UINT32_MAX;
    float alphaTestReference = 0;
    uint32_t reserved226 = 0;
    uint32_t reserved227 = 0;
    std::array<uint32_t, 256> reserved228{};
    uint32_t threadgroupMemoryBytes = 0;
    uint32_t lastVertexProvokes = 0;
};
static_assert(offsetof(FragmentDriverArgumentTable, samplePositions) == 4 * 168);
static_assert(offsetof(FragmentDriverArgumentTable, sampleCoverage) == 4 * 223);
static_assert(sizeof(FragmentDriverArgumentTable) == kFragmentDriverTableBytes);

struct TileDispatchParameters {
    GpuAddress toolsDispatchBuffer = 0;
    /// The columns of tiles that the dispatch covers. If the GPU can still change the rasterisation rate map, they are
    /// counted as if there were no map.
    uint32_t tilesX = 0;
    uint32_t tilesY = 0;
    uint32_t threadsPerTileWidth = 0;
    uint32_t threadsPerTileHeight = 0;
};

struct TileDriverArgumentTable {
    FragmentTableHead head;
    ThreadgroupWords threadgroupOffsets{};
    std::array<uint32_t, 256> reserved203{};
    uint32_t threadgroupMemoryBytes = 0;
    TileDispatchParameters dispatch;
};
static_assert(offsetof(TileDriverArgumentTable, dispatch) == 4 * 460);
static_assert(sizeof(TileDriverArgumentTable) == kTileDriverTableBytes);

/// Converts a pixel's position in the pass to a texel's in an attachment: two rows of factors for (x, y, 1).
using AttachmentTransform = std::array<float, 6>;

struct BackgroundObjectArgumentTable {
    std::array<TextureWords, 24> textures{};  ///< Indexed by colour attachment.
    std::array<uint64_t, 3> samplers{};
    /// Where the texture descriptors and the sampler descriptors begin, in this order. Set by
    /// ArgumentLayout::assemble().
    std::array<GpuAddress, 2> blockAddresses{};
};
static_assert(sizeof(BackgroundObjectArgumentTable) == kBackgroundObjectTables.programTableBytes);

struct BackgroundObjectDriverArgumentTable {
    GpuAddress privateData = 0;
    std::array<std::array<uint32_t, 4>, kMaxDrawBuffers> clearValues{};
    std::array<AttachmentTransform, kMaxDrawBuffers> transforms{};
    GpuAddress driverConstants = 0;  ///< Written by ArgumentLayout::assemble().
    RenderTargetSpillArguments spill;
    // State that only the uber program reads. Specialised programs have it compiled in.
    _ZQKDrawBufferState drawBuffers;
    _ZQKBackgroundObjectState actions;
    std::array<uint32_t, kMaxDrawBuffers> reserved102{};
};
static_assert(offsetof(BackgroundObjectDriverArgumentTable, driverConstants) == 8 * 41);
static_assert(offsetof(BackgroundObjectDriverArgumentTable, drawBuffers) == 8 * 45);
static_assert(sizeof(BackgroundObjectDriverArgumentTable) == kBackgroundObjectTables.driverTableBytes);

/// Bit n of `hardwareStoreMask` and `softwareStoreMask` stands for element n of the PerSlot arrays.
struct EndOfTileDriverArgumentTable {
    /// A value for each image that a tile can be stored to: first the colour attachments, then their resolve targets.
    template <class T>
    using PerSlot = std::array<T, 2 * kMaxDrawBuffers>;

    uint64_t noBuffer = UINT64_MAX;
    GpuAddress driverConstants = 0;  ///< Written by ArgumentLayout::assemble().
    uint64_t fixed4 = 0xDEADBEEFBAADC0DE;
    // With `patchRecords`, `baseAddresses` and `levelsAndSlices`, a program finds the pages of a sparse texture.
    PerSlot<uint64_t> patchRecords{};
    PerSlot<GpuAddress> baseAddresses{};
    PerSlot<uint64_t> reserved70{};
    RenderTargetSpillArguments spill;
    /// Where the descriptors of writable textures, of other textures and of samplers begin, in this order. Set by
    /// ArgumentLayout::assemble().
    std::array<GpuAddress, 3> blockAddresses{};
    PerSlot<uint32_t> pixelOffsets{};
    PerSlot<uint32_t> reserved130{};
    PerSlot<uint32_t> reserved146{};
    PerSlot<uint32_t> reserved162{};
    PerSlot<uint32_t> reserved178{};
    PerSlot<uint32_t> levelsAndSlices{};
    PerSlot<uint32_t> reserved210{};
    PerSlot<uint32_t> reserved226{};
    PerSlot<uint32_t> slabIndices{};
    _ZQKEndOfTileState storeState;  ///< Only read by the uber program. Specialised ones have it compiled in.
    uint32_t hardwareStoreMask = 0;
    uint32_t softwareStoreMask = 0;
    uint64_t sampler = 0;
    PerSlot<TextureWords> textures{};  ///< Only set for colour attachments, not for resolve targets.
    PerSlot<TextureWords> backEndStates{};
    PerSlot<AttachmentTransform> transforms{};
};
static_assert(offsetof(EndOfTileDriverArgumentTable, blockAddresses) == 8 * 54);
static_assert(offsetof(EndOfTileDriverArgumentTable, storeState) == 4 * 258);
static_assert(offsetof(EndOfTileDriverArgumentTable, backEndStates) == 4 * 410);
static_assert(sizeof(EndOfTileDriverArgumentTable) == kEndOfTileTables.driverTableBytes);

/// The tiles that a tile dispatch covers: one rectangle, or one for each of a rasterisation rate map's two layers.
struct TileRegionBlock {
    static constexpr size_t kMaxRegions = 2;

    std::array<float, kMaxRegions> xExtent{};
    std::array<float, kMaxRegions> yExtent{};
    std::array<uint32_t, kMaxRegions> tilesX{};
    std::array<uint32_t, kMaxRegions> tilesY{};
    std::array<uint32_t, kMaxRegions> firstTileX{};
    std::array<uint32_t, kMaxRegions> firstTileY{};
};

struct TileDispatchVertexDriverTable {
    float tileWidth = 0;
    float tileHeight = 0;
    TileRegionBlock regions{};  ///< In an indirect dispatch, holds the address of another TileRegionBlock instead.
    uint32_t layer = 0;
    uint32_t reserved15 = 0;
    GpuAddress driverConstants = 0;  ///< Written by ArgumentLayout::assemble().
};
static_assert(sizeof(TileDispatchVertexDriverTable) == kTileDispatchVertexTables.driverTableBytes);

}  // namespace ZQV
