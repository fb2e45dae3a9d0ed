/*
 * Turns a tile dispatch into one instanced draw in the open hardware pass. dispatchThreads picks a
 * vertex program by a small key, asks for all the room it needs at once, and only then fills the
 * driver table, emits programs, fixed state and scissor, and puts the draw. The end-of-tile path
 * first raises the pass's fragment spill and register count, then goes through dispatchThreads
 * with the whole framebuffer as its region. The steps share the pools, tables and pass behind the
 * encoder's references, so whatever is emitted later must already be counted in reserve.
 */
#include "render/pass/zqvs_tile_dispatch.h"

#include "hardware/raster/zqvs_raster_token.h"
#include "programs/driver/zqvs_driver_programs.h"

namespace ZQV {
namespace {

struct TileDispatchKeyWord {
    static constexpr BitField<0> kTwoRegions{};
    static constexpr BitField<1> kIndirect{};
    static constexpr BitField<2> kHasLayer{};
};

// Every depth and stencil test passes, depth and stencil are not written, and nothing is culled or clipped.
constexpr std::array<uint32_t, 9> kTileDispatchISPRecord{0x000000FC, 0x24950000, 0x24950000, 0x77200F00, 0x77200F00,
                                                         0x0E000000, 0x77200F00, 0x77200F00, 0x0E000000};
constexpr std::array<uint32_t, 4> kTileDispatchRasterRecord{0x00610000, 0xC0, 0xC0, 0};

/// The tiles that a range of pixels touches along one axis.
struct TileSpan {
    // The first tile is rounded down and the end is rounded up. With tiles of 32, an origin of 40
    // and a size of 30 give first = 40 / 32 = 1 and count = (70 + 31) / 32 - 1 = 2, which are
    // tiles 1 and 2.
    TileSpan(uint64_t origin, uint64_t size, uint32_t tileSize)
        : first(narrow<uint32_t>(origin) / tileSize),
          count((narrow<uint32_t>(origin + size) + tileSize - 1) / tileSize - first) {}

    // Must stay declared before count, whose initializer reads it: members are initialized in the
    // order of their declaration.
    uint32_t first;
    uint32_t count;
};

/// Returns the number of triangles to draw per layer. If each pixel has a thread, one triangle is enough. If not, there
/// is one for each tile of the layer with the most tiles.
uint32_t fillRegionBlock(TileRegionBlock& block, const TileDispatch& dispatch, const Framebuffer& framebuffer) {
    // The inset keeps a region that ends on a tile's border out of the next tile. Indirect dispatches need no inset,
    // since the GPU replaces the extents.
    const double inset = dispatch.isIndirect ? 0 : 1.0 / 256;
    // With a thread for each pixel, the extents below span all tiles of the region. Otherwise they
    // span the threads of a single tile, and each tile gets its own triangle.
    const bool isFullTile =
        dispatch.threadsWidth == framebuffer.tileWidth && dispatch.threadsHeight == framebuffer.tileHeight;
    uint32_t maxTiles = 0;
    // Regions beyond kMaxRegions are ignored, since the block's arrays have no place for them.
    // Without any region maxTiles stays 0.
    for (size_t index = 0; index < std::min(dispatch.regions.size(), TileRegionBlock::kMaxRegions); ++index) {
        const NYQRegion& region = dispatch.regions[index];
        const TileSpan x(region.origin.x, region.size.width, framebuffer.tileWidth);
        const TileSpan y(region.origin.y, region.size.height, framebuffer.tileHeight);
        block.firstTileX[index] = x.first;
        block.firstTileY[index] = y.first;
        block.tilesX[index] = x.count;
        block.tilesY[index] = y.count;
        // Three full tiles of 32 threads give 96 - 1/256 = 95.99609375, and a dispatch of 16
        // threads per tile gives 15.99609375 for however many tiles.
        block.xExtent[index] = static_cast<float>((isFullTile ? x.count : 1) * dispatch.threadsWidth - inset);
        block.yExtent[index] = static_cast<float>((isFullTile ? y.count : 1) * dispatch.threadsHeight - inset);
        // The flag counts as 1, so an indirect dispatch draws for one more column and row than the
        // present region touches: 4 by 3 tiles become 5 * 4 = 20 triangles. The GPU's region may
        // lie differently on the tile grid.
        maxTiles = std::max(maxTiles, (x.count + dispatch.isIndirect) * (y.count + dispatch.isIndirect));
    }
    return isFullTile ? 1 : maxTiles;
}

TileDispatchVertexProgramKey vertexKeyOf(const TileDispatch& dispatch) {
    using Word = TileDispatchKeyWord;
    // The two-region bit is left clear for indirect dispatches even if they have several regions,
    // so the first two bits are never set together.
    return TileDispatchVertexProgramKey(Word::kTwoRegions(!dispatch.isIndirect && dispatch.regions.size() > 1) |
                                        Word::kIndirect(dispatch.isIndirect) |
                                        Word::kHasLayer(dispatch.layer.has_value()));
}

}  // namespace

// Uses the same rounding as the dispatch itself, so the counts agree. The origin matters: 32
// pixels from 0 touch one tile of 32, but 32 pixels from 16 touch two.
std::array<uint32_t, 2> tilesIn(const NYQRegion& region, const Framebuffer& framebuffer) {
    return {TileSpan(region.origin.x, region.size.width, framebuffer.tileWidth).count,
            TileSpan(region.origin.y, region.size.height, framebuffer.tileHeight).count};
}

std::optional<RenderTileDispatchEncoderGen2::Draw> RenderTileDispatchEncoderGen2::dispatchThreads(
    const TileProgram* program, const TileDispatch& dispatch) {
    const Framebuffer& framebuffer = loader_.framebuffer();
    DataBufferAllocator& pools = loader_.pools();
    const auto& vertex = findOrCreateTileDispatchVertexProgram(framebuffer.device, vertexKeyOf(dispatch));
    const ProgramView* view = program ? &program->variant.view() : nullptr;
    // Comes before reserve, which also refuses when the resource list is full and so must see the
    // list with this program in it.
    loader_.addProgramResources(vertex);
    if (!reserve(vertex.view(), view, dispatch.isIndirect)) {
        return std::nullopt;
    }
    // Follows the reservation, so that a dispatch that returns nothing leaves the pass's geometry
    // spill as it was.
    if (pass_.geometry.spill.checkSpillParamsForVertex(vertex.spill_params)) {
        pass_.writeSpill(pass_.geometry);
    }

    // A layer of 0 and no layer look the same in this table. The kHasLayer bit of the program key
    // tells them apart.
    TileDispatchVertexDriverTable table{.tileWidth = float(framebuffer.tileWidth),
                                        .tileHeight = float(framebuffer.tileHeight),
                                        .layer = dispatch.layer.value_or(0)};
    const uint32_t triangles = fillRegionBlock(table.regions, dispatch, framebuffer);
    // One instance for each layer, unless a layer is given. With 6 layers and 12 triangles, the
    // draw below has 36 vertices and 6 instances, and primitives is 72.
    const uint32_t instances = dispatch.layer ? 1 : framebuffer.layerCount;
    Draw draw{.primitives = instances * triangles};
    if (dispatch.isIndirect) {
        // The block must be copied to the pool before its place in the table is overwritten with
        // the copy's address. From then on the table holds a pointer to the regions instead of the
        // regions.
        draw.regionBlock = pools[Pool::ComputeState].put(table.regions, alignof(TileRegionBlock));
        storeUnaligned(static_cast<void*>(&table.regions), draw.regionBlock);
    }

    loader_.emitVertexProgramVariantAndArguments(vertex, ArgumentSections::driverOnly(&table));
    if (program) {
        loader_.emitFragmentProgramVariantAndArguments(program->variant, *view, program->words,
                                                       program->variant.esl_state.varyingTable()->blockAddress(0),
                                                       program->sections, program->transform, program->type);
    }
    emitFixedState(vertex.output_state);
    encodeAndEmitScissor();
    pools[Pool::DrawStream].put(VDM::Draw::make(VDM::Primitive::TileDispatch, 3 * triangles, instances));
    return draw;
}

std::optional<RenderTileDispatchEncoderGen2::Draw> RenderTileDispatchEncoderGen2::dispatchSoftwareEndOfTile(
    const SWEndOfTileProgramVariant& variant) {
    const Framebuffer& framebuffer = loader_.framebuffer();
    SpillInfoGen3& spill = pass_.fragment.spill;
    if (spill.checkSpillParamsForFragment(spill.getSpillParamsForTileProgram(variant.spillBytes()),
                                          framebuffer.tileSpillParams(spill))) {
        pass_.writeSpill(pass_.fragment);
    }
    pass_.maxTileProgramRegisters = std::max(pass_.maxTileProgramRegisters, variant.max_temporary_register_count);
    // More pixels in a tile than the program can have threads: the result is an empty draw, not an
    // empty optional, since the latter would make the caller begin another hardware pass, where
    // the tile would be just as large.
    if (framebuffer.tileWidth * framebuffer.tileHeight > variant.max_total_threads_per_threadgroup) {
        return Draw{};
    }

    // dispatchThreads adds only the vertex program's resources, so this program's must be added
    // here.
    loader_.addProgramResources(variant);
    EndOfTileDriverArgumentTable table = framebuffer.endOfTileArguments(Framebuffer::PassProgram::Main);
    const TileProgram program{variant, variant.fragmentStateWords, ArgumentSections::driverOnly(&table),
                              loader_.fragmentLoadTransform(), StateLoaderProgramsTracker::kSoftwareEndOfTile};
    // The dispatch only refers to this region, as the program does to the table, so both must live
    // until dispatchThreads returns.
    const NYQRegion whole{{}, {framebuffer.width, framebuffer.height, 1}};
    return dispatchThreads(&program, {framebuffer.tileWidth, framebuffer.tileHeight, {&whole, 1}});
}

bool RenderTileDispatchEncoderGen2::reserve(const ProgramView& vertex, const ProgramView* program, bool isIndirect) {
    constexpr size_t kStreamBytes = 184;
    constexpr size_t kStateBytes = 667;
    DataBufferAllocator& pools = loader_.pools();
    // Only an indirect dispatch puts its regions in a pool of their own. The extra alignof - 1
    // bytes cover the worst case, in which the block's start must move up to the next aligned
    // address.
    return (!isIndirect ||
            pools.tryReserve(Pool::ComputeState, sizeof(TileRegionBlock) + alignof(TileRegionBlock) - 1)) &&
           reserveDrawStream(pools, Pool::DrawStream, kStreamBytes) &&
           pools.tryReserve(Pool::RenderState, kStateBytes) && loader_.reserveProgram(vertex, kGeometryProgramPools) &&
           (!program || loader_.reserveProgram(*program, loader_.fragmentPools())) && tables_.reserveScissorSpace(1) &&
           tables_.reserveIndexRecord() && !loader_.resourceList().isFull();
}

void RenderTileDispatchEncoderGen2::emitFixedState(uint64_t outputState) {
    using PPPEncoderGen6::RasterToken;
    DataBufferAllocator& pools = loader_.pools();
    std::array<uint32_t, RasterToken::byteSizeFor(1) / sizeof(uint32_t)> rasterToken;
    RasterToken::wholeTarget(loader_.framebuffer().width, loader_.framebuffer().height).emit(rasterToken.data());

    emitStateRecord(pools, VertexOutputRecord::of(outputState));
    emitStateRecord(pools, kTileDispatchISPRecord);
    emitStateRecord(pools, rasterToken);
    emitStateRecord(pools, kTileDispatchRasterRecord);
}

/// The scissor covers whole tiles, since threads also run for the pixels outside the framebuffer.
void RenderTileDispatchEncoderGen2::encodeAndEmitScissor() {
    const Framebuffer& framebuffer = loader_.framebuffer();
    // A width of 1000 with tiles of 32 gives 32 tiles and a scissor that ends at 1024.
    const auto wholeTiles = [](uint32_t size, uint32_t tileSize) {
        return divideRoundingUp(size, tileSize) * tileSize;
    };
    const ClipRect rect{.maxX = wholeTiles(framebuffer.width, framebuffer.tileWidth),
                        .maxY = wholeTiles(framebuffer.height, framebuffer.tileHeight)};
    // Uses up the one scissor and the one index record that reserve asked for.
    tables_.emitIndexRecord({.scissor = tables_.appendScissor(ScissorBits::make(rect))});
}

}  // namespace ZQV
