// The tables in which a render pass keeps the driver's own arguments for each kind of program. Only the CPU reads them,
// but a program's gather entries name their words by number, so the offsets are fixed.
#pragma once

#include "bindings/zqvs_driver_buffers.h"
#include "bindings/zqvs_driver_table_sizes.h"
#include "hardware/shader/zqvs_driver_key_records.h"
#include "hardware/shader/zqvs_shader_limits.h"
#include "hardware/texture/zqvs_texture_words.h"

namespace ZQV {

using RenderDriverBuffers = DriverBuffers<kRenderSlotCount>;

/// Where programs keep the render targets that do not fit into a tile.
struct RenderTargetSpillArguments {
    GpuAddress address = 0;
    uint32_t bytesPerTile = 0;
    uint32_t tilesInFlight = 0;
    uint32_t bytesPerPixel = 0;
    uint32_t reserved = 0;
};

using ThreadgroupWords = std::array<uint32_t, kMaxThreadgroupBuffers>;

// No encoder writes the members named `reservedN` or `fixedN`, although programs can load them. N is the member's
// offset: in bytes in the table heads, and in 32-bit words in the other tables.

/// How the tables of the vertex, object and mesh stages begin.
struct GeometryTableHead {
    uint64_t reserved0 = 0;
    uint64_t fixed8 = UINT64_MAX;
    GpuAddress driverConstants = 0;  ///< Written by ArgumentLayout::assemble().
    uint64_t reserved24 = 0;
    uint64_t reserved32 = 0;
    RenderDriverBuffers buffers;
};

/// How the tables of the fragment and tile stages begin.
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
    uint32_t imageBlockBytes = 0;
    uint32_t lastVertexProvokes = 0;
};
static_assert(offsetof(FragmentDriverArgumentTable, samplePositions) == 4 * 168);
static_assert(offsetof(FragmentDriverArgumentTable, sampleCoverage) == 4 * 223);
static_assert(sizeof(FragmentDriverArgumentTable) == kFragmentDriverTableBytes);

/// The size of a tile dispatch. A tile program can also ask for a copy of this in one of the driver's buffers.
struct TileDispatchParameters {
    std::array<uint32_t, 2> reserved460{};
    /// The columns of tiles that the dispatch covers, counted on the screen if the rate map is mutable.
    uint32_t tilesX = 0;
    uint32_t tilesY = 0;
    uint32_t threadsPerTileWidth = 0;
    uint32_t threadsPerTileHeight = 0;
};

struct TileDriverArgumentTable {
    FragmentTableHead head;
    ThreadgroupWords threadgroupOffsets{};
    std::array<uint32_t, 256> reserved203{};
    uint32_t imageBlockBytes = 0;
    TileDispatchParameters dispatch;
    std::array<GpuAddress, 3> toolsDispatchBuffers{};
};
static_assert(offsetof(TileDriverArgumentTable, dispatch) == 4 * 460);
static_assert(offsetof(TileDriverArgumentTable, toolsDispatchBuffers) == kTileDriverTableBytes);

/// Converts a pixel's position in the pass to a texel's in an attachment: two rows of factors for (x, y, 1).
using AttachmentTransform = std::array<float, 6>;

struct BackgroundObjectArgumentTable {
    std::array<TextureWords, 24> textures{};  ///< By colour attachment.
    std::array<uint64_t, 3> samplers{};
    std::array<GpuAddress, 2> blockAddresses{};  ///< Written by ArgumentLayout::assemble().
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

/// The driver's arguments of an end-of-tile program. Bit n of the store masks stands for element n of the PerSlot
/// arrays.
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
    std::array<GpuAddress, 3> blockAddresses{};  ///< Written by ArgumentLayout::assemble().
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

/// The tiles that a tile dispatch covers, for each of its one or two regions.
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
    TileRegionBlock regions{};  ///< For an indirect dispatch, starts with the GPU address of the block to use instead.
    uint32_t layer = 0;
    uint32_t reserved15 = 0;
    GpuAddress driverConstants = 0;  ///< Written by ArgumentLayout::assemble().
};
static_assert(sizeof(TileDispatchVertexDriverTable) == kTileDispatchVertexTables.driverTableBytes);

}  // namespace ZQV
