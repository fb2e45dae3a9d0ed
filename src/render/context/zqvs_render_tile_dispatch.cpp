// The application's tile dispatches. A rasterization rate map turns their regions of the screen into physical pixels.
#include "render/context/zqvs_render_context.h"

namespace ZQV {
namespace {

/// The physical pixels that `screen` touches. Leaves out the last row or column if `screen` covers exactly half of it.
NYQRegion warpedRegion(const WarpFunction& rateMap, const NYQRegion& screen, uint32_t layer) {
    // Only the region's start and end corners are mapped, with the rates of the given layer.
    const auto map = [&](uint64_t x, uint64_t y) {
        return rateMap.toPhysical({static_cast<float>(x), static_cast<float>(y)}, layer);
    };
    // Takes a double because UINT32_MAX has no exact float: it would round up to 2^32, which does
    // not fit the cast. Negative values and NaN become 0.
    const auto pixelOf = [](double value) {
        return static_cast<uint32_t>(value > 0 ? std::min<double>(value, UINT32_MAX) : 0);
    };
    // Rounds up so that a partly covered pixel is included, except at a fraction of exactly one
    // half: 10.25 and 10.75 give 11, but 10.5 gives 10.
    const auto endOf = [&](float value) {
        return pixelOf(value - std::floor(value) == 0.5f ? value : std::ceil(value));
    };
    const NYQCoordinate2D start = map(screen.origin.x, screen.origin.y);
    const NYQCoordinate2D end = map(screen.origin.x + screen.size.width, screen.origin.y + screen.size.height);
    // The start is rounded down and the size is the difference of the rounded ends. A span from
    // 3.7 to 10.5 starts at pixel 3 and is 7 pixels wide.
    return {{pixelOf(start.x), pixelOf(start.y)}, {endOf(end.x) - pixelOf(start.x), endOf(end.y) - pixelOf(start.y)}};
}

// Moving the origin inside the limits first keeps the subtractions from wrapping. With a width of
// 100, origin 90 and size 50 give size 10, and origin 120 gives an empty region at 100.
NYQRegion clip(const NYQRegion& region, uint64_t width, uint64_t height) {
    const uint64_t x = std::min(region.origin.x, width);
    const uint64_t y = std::min(region.origin.y, height);
    return {{x, y}, {std::min(region.size.width, width - x), std::min(region.size.height, height - y)}};
}

// Saturates because a truncated count could look valid: 2^32 + 16 threads would become 16 and pass
// the limit in dispatchThreadsImpl().
TileDispatch dispatchOf(NYQSize threadsPerTile, std::span<const NYQRegion> regions,
                        std::optional<uint32_t> layer = {}) {
    return {saturate<uint32_t>(threadsPerTile.width), saturate<uint32_t>(threadsPerTile.height), regions, layer};
}

// Describes a dispatch whose region is still in screen coordinates. Needs at least one region.
// Only the first is recorded, which is enough because a mutable rate map gives the same region for
// each layer. UINT32_MAX stands for no particular layer.
VRRPatchRecord patchOf(const TileDispatch& dispatch, GpuAddress regionBlock, const Framebuffer& framebuffer) {
    const auto word = [](uint64_t value) { return narrow<uint32_t>(value); };
    const auto& [origin, size] = dispatch.regions.front();
    return {.kind = VRRPatchRecord::Kind::TileDispatch,
            .layerCount = word(dispatch.regions.size()),
            .target = regionBlock,
            .dispatch = {dispatch.threadsWidth, dispatch.threadsHeight, framebuffer.tileWidth, framebuffer.tileHeight,
                         word(origin.x), word(origin.y), word(size.width), word(size.height),
                         dispatch.layer.value_or(UINT32_MAX)}};
}

}  // namespace

// Covers the framebuffer with a single region and does not consult the rate map.
void RenderContext::dispatchThreadsPerTile(NYQSize threadsPerTile) {
    const NYQRegion whole{{}, {framebuffer.width, framebuffer.height, 1}};
    dispatchThreadsImpl(dispatchOf(threadsPerTile, {&whole, 1}));
}

void RenderContext::dispatchWarpedThreads(NYQSize threadsPerTile, const NYQRegion& wanted,
                                          std::optional<uint32_t> layer) {
    // With a rate map, the wanted region is in screen coordinates, so it is clipped to the map's
    // screen size and not to the framebuffer.
    const WarpFunction* rateMap = framebuffer.rateMap;
    const NYQRegion region = rateMap ? clip(wanted, rateMap->horizontal(0).screenSize, rateMap->vertical().screenSize)
                                     : clip(wanted, framebuffer.width, framebuffer.height);
    // A region that is empty or lies wholly outside is a valid request for no work, so nothing is
    // recorded or reported.
    if (region.size.width == 0 || region.size.height == 0) {
        return;
    }
    if (!rateMap) {
        return dispatchThreadsImpl(dispatchOf(threadsPerTile, {&region, 1}, layer));
    }
    StaticVector<NYQRegion, kMaxWarpLayers> regions;
    // Without a layer, there is one region for each layer of the map. With layer 2, the loop runs
    // once, and value_or() picks layer 2 instead of index 0.
    for (uint32_t index = 0; index < (layer ? 1 : rateMap->layerCount()); ++index) {
        regions.push_back(rateMap->isMutable() ? region : warpedRegion(*rateMap, region, layer.value_or(index)));
    }
    TileDispatch dispatch = dispatchOf(threadsPerTile, regions, layer);
    // Tells encodeTileDispatch() that the regions are not physical pixels yet and need a patch
    // record.
    dispatch.isIndirect = rateMap->isMutable();
    dispatchThreadsImpl(dispatch);
}

void RenderContext::dispatchThreadsImpl(const TileDispatch& dispatch) {
    const TileProgramVariant* variant = tileVariant();
    // Returns before any totals, stages or dirty bits change.
    if (!variant) {
        return sys::reportFailure("A tile dispatch without a tile pipeline has no effect");
    }
    totals_.hasWork = true;
    telemetryUsage.set(Usage::TileDispatch);
    barriers.stages.work |= kStageTile;
    barriers.stages.pass |= kStageTile;
    // The program is told the tile count of the first region only, even if there are several
    // layers.
    const auto [tilesX, tilesY] = tilesIn(dispatch.regions.front(), framebuffer);
    tileTable_.dispatch = {.toolsDispatchBuffer = tile_.driverBuffer(kRenderSlotToolsDispatch),
                           .tilesX = tilesX,
                           .tilesY = tilesY,
                           .threadsPerTileWidth = dispatch.threadsWidth,
                           .threadsPerTileHeight = dispatch.threadsHeight};

    // Multiplies in 64 bits, since 65536 x 65536 would wrap to 0 in 32 bits and pass the test.
    if (uint64_t{dispatch.threadsWidth} * dispatch.threadsHeight <= variant->max_total_threads_per_threadgroup) {
        // May encode twice: after a first failure, withRoom() splits the pass and tries again in
        // the new one.
        withRoom([&] { return encodeTileDispatch(dispatch); });
    } else {
        sys::reportFailure("A tile dispatch with %u x %u threads has no effect: the pipeline allows up to %u",
                           dispatch.threadsWidth, dispatch.threadsHeight, variant->max_total_threads_per_threadgroup);
    }
    // The tile dispatch has replaced the GPU's state and programs, so the next draw must set all of them again.
    markAllStateDirty();
}

bool RenderContext::encodeTileDispatch(const TileDispatch& dispatch) {
    // Room for the patch is reserved before anything is emitted, so a dispatch is not left in the
    // stream without its patch.
    if (!pass_.isSetUp || (dispatch.isIndirect && !reserveRatePatches(1)) || !bindTilePipelineResources()) {
        return false;
    }
    // Declared outside the branch so that the program outlives it and can be passed by pointer
    // below.
    std::optional<TileProgram> program;
    if (tileVariant()) {
        const TileProgramVariant& variant = *tileVariant();
        program.emplace(variant, variant.fragmentStateWords, tile_.sections(),
                        loader_.fragmentLoadTransform(allocationOf(RenderStage::Tile)),
                        StateLoaderProgramsTracker::kTile);
    }

    const auto draw = tileDispatch_.dispatchThreads(program ? &*program : nullptr, dispatch);
    // Counts and patches only what was really emitted, so a failed attempt can be repeated without
    // counting twice. The patch has to wait for the address of the region block, which the
    // dispatch returns.
    if (draw) {
        countDraw(draw->primitives);
        if (dispatch.isIndirect) {
            addRatePatch(patchOf(dispatch, draw->regionBlock, framebuffer));
        }
    }
    return draw.has_value();
}

/// Makes everything resident that the tile program uses, since nothing tracks which tile bindings have changed.
bool RenderContext::bindTilePipelineResources() {
    if (!devicePools.isCurrent()) {
        bindDevicePools();
    }
    // These are listed even if no tile program is bound, as the return comes after the loop.
    for (const RenderSlot pool :
         {kRenderSlotTextureReadDescriptors, kRenderSlotTextureWriteDescriptors, kRenderSlotTextureExtraWords,
          kRenderSlotSamplerHeap, kRenderSlotAccelerationStructures, kRenderSlotVisibleFunctionTables,
          kRenderSlotIntersectionFunctionTables, kRenderSlotTensors, kRenderSlotIntersectionPipelineSets}) {
        listDriverResource(tile_.resourceAt(pool));
    }
    if (!tileVariant()) {
        return true;
    }
    // Only programs that use this slot pay for a copy of the arguments that dispatchThreadsImpl()
    // stored. Each dispatch gets new memory, because earlier ones in the pass still need their own
    // values when the GPU runs them. A full pool returns false, which leads to a split and a
    // retry.
    if (tile_.usesBuffer(kRenderSlotToolsRecord)) {
        const auto parameters = pools.tryAllocate<TileDispatchParameters>(Pool::FragmentState);
        if (!parameters) {
            return false;
        }
        *parameters.cpu = tileTable_.dispatch;
        tile_.setListedMemory(kRenderSlotToolsRecord, parameters.gpu, pools[Pool::FragmentState].resource);
    }
    tile_.makeAllResident(NullResources::Skip);
    // A declaration by itself is not enough: the tile program must also contain texture stores.
    const bool writesDeclaredTexture =
        declaresCompressedWrites && tilePipeline_->stage(RenderStage::Tile).loader_runtime_state.has_texture_stores;
    allowForCompressedWrites(RenderStage::Tile, tile_.writesCompressedTexture() || writesDeclaredTexture);
    return true;
}

}  // namespace ZQV
