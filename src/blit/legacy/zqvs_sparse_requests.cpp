// Splits an application's sparse request by depth slice and by the levels of the mip tail, and describes each part to
// the GPU.
#include "blit/legacy/zqvs_blit_dispatch_context.h"
#include "blit/operations/zqvs_blit_back_end.h"
#include "programs/driver/zqvs_driver_programs.h"
#include "programs/variants/zqvs_compute_variant.h"

#include <nyxel/heap.h>

namespace ZQV {
namespace {

using DispatchType = eZQVSparseTextureDispatchType;

// Side, in threads, of the threadgroups that place pages, with one thread per tile. The move of
// compression metadata reuses it for groups of 32 by 1. An overlapping placed move also sizes its
// extra threadgroup memory from it, so a larger side costs memory with its square.
constexpr uint32_t kSparseThreadgroupSide = 32;

const BlitComputeProgramVariant& sparseProgram(Device& device, BlitSparseKey key) {
    return findOrCreateBlitProgramVariant(device, BlitSparseProgramKey(toUnderlying(key)));
}

// Zero tells the programs that the texture has no sparse heap, and so no queue to take pages from
// or return them to.
GpuAddress pageQueueOf(const Texture& texture) {
    return texture.sparseHeap ? texture.sparseHeap->pageQueueAddress : 0;
}

/// The tiles of one side of a request, and what holds for both sides.
ZQVSparseTextureConstInputs describeTiles(const SparseRequest& request, const SparseRequest::Place& place) {
    const Texture& texture = place.impl();
    // Both sides of a move share the request's one size. Only the origin, slice and level differ
    // between them.
    const TextureRegion tiles = TextureRegion::from({place.origin, request.size}, place.slice, place.level);
    ZQVSparseTextureConstInputs inputs{};
    zqvCalcSparseInputs(texture.sparseGeometry(), tiles.slice, tiles.level,
                        {tiles.x, tiles.y, tiles.width, tiles.height}, inputs, !request.isPlaced);
    inputs.isMap = request.mode == eZQVSparseTextureMappingMode::Map;
    inputs.resetCounters = request.resetCounters;
    // The larger of two limits, so wide elements do not shrink the group below what the sample
    // count allows. With 8-byte elements and one sample it is max(8, 16) = 16. With 1-byte
    // elements it is 64, which still fits the byte.
    inputs.groupElements = static_cast<uint8_t>(std::max(64 / texture.elementBytes(), 16 / texture.sampleCount));
    return inputs;
}

// One field of the record carries a different address for each type of request: the destination's
// table for a move, the counter buffer for access counters, and otherwise the page queue. A placed
// map or unmap gets zero, because its pages come from an address that the caller chose and not
// from a queue.
GpuAddress auxiliaryAddressOf(const SparseRequest& request, const ZQVSparseTextureConstInputs& inputs) {
    switch (request.type()) {
        case DispatchType::Move: return request.destination.impl().gpuAddress();
        case DispatchType::AccessCounters: {
            // The counters of the depth slices follow one another, four bytes a tile. With 6 tiles
            // in a slice, depth index 2 starts 2 * 6 * 4 = 48 bytes in. The 64-bit operand keeps
            // the product from wrapping.
            const uint64_t offset = uint64_t{request.depthIndex} * inputs.tileCount() * sizeof(uint32_t);
            return request.counters.resource ? request.counters.address + offset : 0;
        }
        default: return request.isPlaced ? 0 : pageQueueOf(request.source.impl());
    }
}

// Tells whether a placed move writes entries that it has yet to read. For a move the auxiliary
// address is the destination's, so comparing the two addresses of `from` shows whether both sides
// are the same texture. That needs sparseTextureImpl to have set them first; it sets none on `to`.
SparseOverlapOrder overlapOrderOf(const ZQVSparseTextureConstInputs& from, const ZQVSparseTextureConstInputs& to) {
    if (from.translationTableAddress != from.auxiliaryAddress || from.pageIndexBase != to.pageIndexBase) {
        return SparseOverlapOrder::Apart;
    }
    // The ends are treated as exclusive. If the source spans entries 10 to 20, a destination of 14
    // to 24 starts inside it, and one of 6 to 16 ends inside it. One of 20 to 30 merely touches it
    // and counts as apart. Identical ranges count as starting inside.
    const uint32_t fromStart = get_pte_offset(from, 0, 0);
    const uint32_t fromEnd = get_pte_offset(from, from.tileCountX, from.tileCountY);
    const uint32_t toStart = get_pte_offset(to, 0, 0);
    const uint32_t toEnd = get_pte_offset(to, from.tileCountX, from.tileCountY);
    if (fromStart <= toStart && toStart < fromEnd) {
        return SparseOverlapOrder::StartsInside;
    }
    return fromStart < toEnd && toEnd <= fromEnd ? SparseOverlapOrder::EndsInside : SparseOverlapOrder::Apart;
}

/// The pages of a level, or of the whole tail at its first level.
uint64_t pagesOfLevel(const Texture& texture, SparseGeometry geometry, uint32_t level) {
    // The geometry is a copy, so turning on padded addressing here leaves the caller's unchanged.
    geometry.paddedAddressing = true;
    // Asking for the offset of the level after the last one gives the size of the whole tail. A
    // caller that walks the levels must therefore stop at the first tail level, or it would count
    // the tail again.
    const uint64_t bytes = level < geometry.firstTailLevel
                               ? texture.paddedShape().atLevel(level).elements() * geometry.bytesPerPixel
                               : get_level_offset_within_tail(geometry, geometry.levelCount);
    return divideRoundingUp(bytes, geometry.pageSize);
}

/// One direction of the macroblocks that a run of tiles covers.
struct MovedMacroblocks {
    // Counts the macroblocks that lie wholly in the run, plus a partial one at the level's edge.
    // With tiles of 128, macroblocks of 32 and a level of 300, two tiles from tile 1 start at
    // macroblock 4 and stop at 384. That is past the edge, so the count is 10 - 4 = 6. In a level
    // of 1000 it is 12 - 4 = 8.
    MovedMacroblocks(uint64_t firstTile, uint64_t tileCount, uint32_t tile, uint32_t macroblock, uint32_t levelExtent)
        : inLevel(divideRoundingUp(levelExtent, macroblock)),
          first(divideRoundingUp(static_cast<uint32_t>(firstTile) * tile, macroblock)) {
        const auto stop = static_cast<uint32_t>(firstTile + tileCount) * tile;
        // Raising the stop to `first` keeps the unsigned subtraction from wrapping. Two tiles of
        // 16 from tile 1, with macroblocks of 32, give first = 1 and stop = 48 / 32 = 1, so
        // nothing is moved.
        count = std::max(stop < levelExtent ? stop / macroblock : inLevel, first) - first;
    }

    uint32_t inLevel;
    uint32_t first;
    // Zero if the run covers no whole macroblock or starts beyond the level.
    uint32_t count;
};

}  // namespace

// Returns a placed copy of the request. Only a map with a heap gets a heap address, since an unmap
// has no pages to point at. The first page counts in the texture's own sparse page size: page 3
// starts three such pages into the heap's resource.
SparseRequest SparseRequest::placedIn(NYQHeap* heap, uint64_t firstPage) const {
    SparseRequest placed = *this;
    placed.isPlaced = true;
    if (heap && mode == eZQVSparseTextureMappingMode::Map) {
        placed.heapAddress = heap->backingResource()->res().gpuAddress + firstPage * source.impl().sparsePageSize;
    }
    return placed;
}

// The order of the tests matters. A destination makes the request a move whatever its mode says,
// and counters, or a wish to reset them, come before the mode. The mode decides only between the
// two that remain.
DispatchType SparseRequest::type() const {
    if (destination.texture) {
        return DispatchType::Move;
    }
    if (counters.resource || resetCounters) {
        return DispatchType::AccessCounters;
    }
    return mode == eZQVSparseTextureMappingMode::Unmap ? DispatchType::Unmap : DispatchType::Map;
}

// Each operation starts again from its own heap offset, which counts pages, so the address that
// one request has advanced does not carry over to the next.
void SparseMapper::updatePlaced(const NYQTexture& texture, NYQHeap* heap, Updates operations) {
    for (const auto& [mode, region, level, slice, heapOffset] : operations) {
        const auto request =
            SparseRequest::update(texture, static_cast<NYQSparseTextureMappingMode>(mode), region, level, slice);
        sparseTexture(request.placedIn(heap, heapOffset));
    }
}

// Sets `isPlaced` directly instead of going through placedIn, because a move carries over existing
// entries and needs no heap address.
void SparseMapper::copyPlaced(const NYQTexture& source, const NYQTexture& destination, Copies operations) {
    for (const NYQ4CopySparseTextureMappingOperation& copy : operations) {
        sparseTexture(
            {.source = {&source, copy.sourceRegion.origin, copy.sourceLevel, copy.sourceSlice},
             .size = copy.sourceRegion.size,
             .destination = {&destination, copy.destinationOrigin, copy.destinationLevel, copy.destinationSlice},
             .isPlaced = true});
    }
}

/// The interface's tail begins at the first level that is thinner than a tile. The hardware's may begin later, and the
/// levels between them are reached only through requests for that first one.
void SparseMapper::sparseTexture(const SparseRequest& given) {
    SparseRequest request = given;
    const Texture& texture = request.source.impl();
    // A request on a texture that is not sparse is dropped without a word, and a move needs both
    // of its textures to be sparse.
    if (!texture.isSparse() || (request.destination.texture && !request.destination.impl().isSparse())) {
        return;
    }
    const SparseGeometry geometry = texture.sparseGeometry();
    const uint64_t level = request.source.level;
    const bool isTail = level == geometry.firstTailLevelAlt;
    // Levels inside the tail cannot be asked for one by one. The first of them stands for the
    // tail, and requests for later ones are ignored.
    if (level > geometry.firstTailLevelAlt || level >= texture.mipmapLevelCount) {
        return;
    }
    issueLevel(request, isTail && !request.isPlaced);
    // If the interface's tail begins at level 3 and the hardware's at level 5, a request for level
    // 3 also issues levels 4 and 5, marked as follow-ups. Placed requests skip this, since
    // issuePlacedTail walks the levels by page range.
    if (isTail && !request.isPlaced && geometry.firstTailLevel < geometry.levelCount) {
        request.isTailFollowUp = true;
        while (request.source.level < geometry.firstTailLevel) {
            request.destination.level = ++request.source.level;
            issueLevel(request, true);
        }
    }
}

/// The page table takes each depth slice for a slice.
void SparseMapper::issueLevel(SparseRequest request, bool wholeDepth) {
    const Texture& texture = request.source.impl();
    const auto issue = [&] {
        // A placed move of the tail is not split by pages. It goes straight to sparseTextureImpl,
        // and so do all requests that are not placed.
        const bool isPlacedTail = request.isPlaced && request.source.level == texture.firstMipInTail(true);
        isPlacedTail && !request.destination.texture ? issuePlacedTail(request) : sparseTextureImpl(request);
    };
    if (!texture.hardware.is3D()) {
        return issue();
    }
    // The tail is mapped as a unit, so the depth that the caller gave is replaced by the full
    // depth of the level. The level counts from the view's base, which must be added to find that
    // depth.
    if (wholeDepth) {
        request.source.origin.z = request.destination.origin.z = 0;
        request.size.depth = texture.levelDepth(texture.viewBaseLevel + static_cast<uint32_t>(request.source.level));
    }
    // An origin of z = 2 and a depth of 3 issue slices 2, 3 and 4. The request is passed on by
    // reference, so a placed map continues in the heap where the slice before it stopped. A depth
    // of zero issues nothing.
    for (request.depthIndex = 0; request.depthIndex < request.size.depth; ++request.depthIndex) {
        request.source.slice = request.source.origin.z + request.depthIndex;
        request.destination.slice = request.destination.origin.z + request.depthIndex;
        issue();
    }
}

/// The region's x range counts the pages of the tail's levels, laid end to end.
void SparseMapper::issuePlacedTail(SparseRequest& request) {
    const Texture& texture = request.source.impl();
    const SparseGeometry geometry = texture.sparseGeometry();
    // The hardware's tail is counted once, at its first level, so the walk ends there, or at the
    // last level if the texture has no such tail.
    const uint32_t lastLevel = std::min(geometry.firstTailLevel, geometry.levelCount - 1);
    const uint64_t begin = request.source.origin.x;
    const uint64_t end = begin + request.size.width;
    // These levels are thinner than a tile, so their pages form a single line, which runs along
    // the longer side of the texture.
    const bool runsDown = texture.width < texture.height;

    SparseRequest part = request;
    // Cuts the page range at the level boundaries. If the first two levels have 4 and 2 pages, a
    // range of 3 to 5 becomes page 3 of the first level and page 0 of the second. Levels outside
    // the range still advance `page` but issue nothing.
    for (uint64_t page = 0; part.source.level <= lastLevel && page < end; ++part.source.level) {
        const uint64_t nextPage = page + pagesOfLevel(texture, geometry, static_cast<uint32_t>(part.source.level));
        if (const uint64_t first = std::max(begin, page), stop = std::min(end, nextPage); first < stop) {
            part.source.origin = runsDown ? NYQOrigin{0, first - page, 0} : NYQOrigin{first - page, 0, 0};
            part.size = runsDown ? NYQSize{1, stop - first, 1} : NYQSize{stop - first, 1, 1};
            sparseTextureImpl(part);
        }
        page = nextPage;
    }
    // Hands the advanced address back, so that the next depth slice takes the pages after these.
    request.heapAddress = part.heapAddress;
}

// Issues one slice of one level. Placed requests are dispatched at once, while the others are
// queued. The request is a reference because a placed map moves its heap address forward for the
// caller's next part.
void SparseMapper::sparseTextureImpl(SparseRequest& request) {
    ContextCommon& context = commands_.context;
    const BlitTraceScope trace(context);
    const Type type = request.type();
    // Being placed comes before the type, so placed maps, unmaps and moves share one program.
    const BlitSparseKey key = request.isPlaced               ? BlitSparseKey::Placed
                              : type == Type::AccessCounters ? BlitSparseKey::AccessCounters
                                                             : BlitSparseKey::Mappings;
    const BlitComputeProgramVariant& program = sparseProgram(context.device, key);

    commands_.waitForTrackedBlits();
    const auto bind = [&] {
        bindSparseTexturePerSubDispatchResources(request);
        commands_.bindProgramResources(program);
    };
    // If no pass can begin, the request is left out before any state or heap address has changed.
    if (!commands_.beginComputePassIfNeeded(bind, !request.isPlaced)) {
        return;
    }
    sparseStateActive_ = true;

    ZQVSparseTextureConstInputs inputs = describeTiles(request, request.source);
    ZQVSparseTextureConstInputs target{};
    inputs.translationTableAddress = request.source.impl().gpuAddress();
    // Must follow describeTiles, because the offset of the counters depends on the number of tiles
    // in the record.
    inputs.auxiliaryAddress = auxiliaryAddressOf(request, inputs);
    inputs.isTailFollowUp = request.isTailFollowUp;
    if (type == Type::Move) {
        target = describeTiles(request, request.destination);
        inputs.isMove = 1;
        // The record has room for one side only, so the destination's is stored apart and reached
        // through this address.
        inputs.moveTargetAddress = context.pools.put(Pool::Arguments, target, alignof(GpuAddress));
    }

    if (request.isPlaced) {
        dispatchPlaced(request, program, inputs, target);
        // A map of 6 tiles uses 6 pages of the heap. Unmaps and moves use none, so their address
        // stays where it is.
        request.heapAddress +=
            type == Type::Map ? uint64_t{inputs.tileCount()} * request.source.impl().sparsePageSize : 0;
        return;
    }
    enqueue(type, program, inputs, target);
    // Runs for the first slice only, since moveCompressionMetadata goes through the whole depth by
    // itself.
    if (type == Type::Move && request.depthIndex == 0) {
        moveCompressionMetadata(request);
    }
}

// Changing pages needs the mapping usages on the texture, whereas reading or resetting access
// counters gets by with those of an ordinary kernel blit. The counter buffer is bound for both
// reading and writing.
void SparseMapper::bindSparseTexturePerSubDispatchResources(const SparseRequest& request) {
    const bool changesPages = request.type() != Type::AccessCounters;
    commands_.bindResources(*request.source.texture, {}, changesPages ? kMappingUsages : kKernelBlitUsages);
    if (request.destination.texture) {
        commands_.bindResources(*request.destination.texture, {}, kMappingUsages);
    }
    if (request.counters.resource) {
        commands_.context.addResource(*request.counters.resource, kUsageReadWrite);
    }
}

void SparseMapper::dispatchPlaced(const SparseRequest& request, const BlitComputeProgramVariant& program,
                                  ZQVSparseTextureConstInputs& inputs, const ZQVSparseTextureConstInputs& target) {
    using Table = SparsePageTable;
    constexpr uint32_t kSide = kSparseThreadgroupSide;
    const Texture& texture = request.source.impl();
    sparseWordPending_ = true;
    if (request.type() == Type::Map) {
        // The heap address and the page size are both given in units of kTileBytes, so a page of
        // four such units is recorded as 4. An unmap takes neither branch.
        inputs.heapPageEntry =
            Table::kResident(1) | Table::kPlaced(1) | Table::kPageNumber(request.heapAddress / kTileBytes);
        inputs.pageSizeIn16K = texture.sparsePageSize / kTileBytes;
    } else if (request.type() == Type::Move) {
        inputs.isTileTailLevel = request.source.level == texture.firstMipInTail(true);
        inputs.overlapOrder = overlapOrderOf(inputs, target);
    }

    const GpuAddress record = commands_.context.pools.put(Pool::SparseRequests, inputs, alignof(GpuAddress));
    BlitKernelLaunch launch{.arguments = {.buffers = {record}},
                            .threadgroupBytes = program.static_threadgroup_memory_length};
    // The grid has one thread per tile, so 70 by 20 tiles take 3 by 1 threadgroups.
    launch.setGrid({inputs.tileCountX, inputs.tileCountY, 1}, {kSide, kSide, 1});
    if (inputs.overlapOrder != SparseOverlapOrder::Apart) {
        // One threadgroup walks the region in the safe direction, holding the entries that it is moving.
        launch.setGrid({kSide, kSide, 1}, {kSide, kSide, 1});
        // Room for one four-byte entry per thread, 32 * 32 * 4 = 4096 bytes, on top of what the
        // program itself declares.
        launch.threadgroupBytes += kSide * kSide * sizeof(uint32_t);
    }
    commands_.emitComputeProgramVariantArguments(program, launch);
    // Parts of one request, or later requests, may touch the same entries, so each dispatch is
    // followed by a barrier.
    commands_.encodeBarrier();
    hasDispatched_ = true;
}

// Copies the compression headers along with moved pages, so that the destination's headers
// describe the data it now holds. Tile and macroblock sizes are taken from the destination for
// both sides.
void SparseMapper::moveCompressionMetadata(const SparseRequest& request) {
    const SparseRequest::Place& from = request.source;
    const SparseRequest::Place& to = request.destination;
    const Texture& source = from.impl();
    const Texture& destination = to.impl();
    const bool isTail = from.level == destination.firstMipInTail(false);
    // A move of the tail carries its remaining levels with it, so their headers must move too.
    // Other requests handle one level.
    const uint64_t endLevel = isTail ? source.mipmapLevelCount : from.level + 1;
    const BlockSize tile = destination.sparseTileSize;
    const BlockSize macroblock = destination.getMacroblockDimensions();

    for (uint64_t level = from.level; level < endLevel; ++level) {
        const Subresource fromLevel(*from.texture, from.slice, level);
        const Subresource toLevel(*to.texture, to.slice, to.level + (level - from.level));
        // Headers can be copied only if both levels have them. The first pair that does not ends
        // the walk.
        if (!fromLevel.isCompressed() || !toLevel.isCompressed()) {
            return;
        }
        const auto& program = findOrCreateBlitProgramVariant(commands_.context.device,
                                                             BlitFastClearProgramKey(FastClearWord::kHeaderCopy));
        const auto bind = [&] {
            bindSparseTexturePerSubDispatchResources(request);
            commands_.bindProgramResources(program);
        };
        if (!commands_.beginComputePassIfNeeded(bind, true)) {
            return;
        }

        const auto across = [&](const Subresource& side, NYQOrigin origin) {
            return MovedMacroblocks(origin.x, request.size.width, tile.width, macroblock.width,
                                    uint32_t(side.extent().width));
        };
        const auto down = [&](const Subresource& side, NYQOrigin origin) {
            return MovedMacroblocks(origin.y, request.size.height, tile.height, macroblock.height,
                                    uint32_t(side.extent().height));
        };
        const MovedMacroblocks columns = across(fromLevel, from.origin), toColumns = across(toLevel, to.origin);
        const MovedMacroblocks rows = down(fromLevel, from.origin), toRows = down(toLevel, to.origin);
        // One record serves all slices of the level, because only the two header addresses change
        // between them.
        const SparseMetadataMoveRecord move{{columns.inLevel, rows.inLevel},
                                            {toColumns.inLevel, toRows.inLevel},
                                            {columns.first, rows.first},
                                            {toColumns.first, toRows.first},
                                            source.hasLargeTiles()};
        const GpuAddress record = commands_.context.pools.put(Pool::Arguments, move, alignof(uint32_t));

        // An empty run in either direction dispatches nothing, which avoids a grid with a zero
        // side.
        for (uint64_t z = 0; z < request.size.depth && columns.count != 0 && rows.count != 0; ++z) {
            BlitKernelLaunch launch{
                .arguments = {.buffers = {record, toLevel.headerAddress(to.origin.z + z),
                                          fromLevel.headerAddress(from.origin.z + z)}},
                .driver = {
                    .threadsPerThreadgroup = {kSparseThreadgroupSide, 1, 1},
                    .threadsPerGrid = {columns.count * (hasWideMacroblocks(destination) ? 4 : 1), rows.count, 1}}};
            commands_.emitComputeProgramVariantArguments(program, launch);
        }
    }
}

// Leaves to the GPU what sparseTexture works out on the CPU, because the region is known only once
// the argument buffer has been written. The program therefore gets the full geometry, including
// the first level of both tails.
void SparseMapper::sparseTextureIndirect(const NYQTexture& object, BufferPosition arguments,
                                         eZQVSparseTextureMappingMode mode) {
    constexpr CDM::Extent kThreads{32, 16, 1};
    constexpr uint32_t kSharedBytes = 4100;
    ContextCommon& context = commands_.context;
    const Texture& texture = ZQVQ7TFamilyTexture::implOf(object);
    const BlitTraceScope trace(context);
    const BlitComputeProgramVariant& program = sparseProgram(context.device, BlitSparseKey::Indirect);

    commands_.waitForTrackedBlits();
    const auto bind = [&] {
        commands_.bindResources(object, {}, kKernelBlitUsages);
        context.addResource(*arguments.resource, kUsageRead);
        commands_.bindProgramResources(program);
    };
    // The test for a sparse texture comes first, so no pass is begun for one that is not.
    if (!texture.isSparse() || !commands_.beginComputePassIfNeeded(bind)) {
        return;
    }
    const SparseGeometry geometry = texture.sparseGeometry();
    const SparseIndirectTextureInfo info{.pageSize = geometry.pageSize,
                                         .width = geometry.width,
                                         .height = geometry.height,
                                         .depth = texture.depth,
                                         .blockWidth = geometry.blockWidth,
                                         .blockHeight = geometry.blockHeight,
                                         .elementBytes = geometry.bytesPerPixel,
                                         .levelCount = geometry.levelCount,
                                         .firstTailLevel = geometry.firstTailLevel,
                                         .firstTileTailLevel = geometry.firstTailLevelAlt,
                                         .tailBytes = texture.tailSize(false, false),
                                         .mappingMode = toUnderlying(mode),
                                         .paddedAddressing = geometry.paddedAddressing,
                                         .is3D = texture.hardware.is3D(),
                                         .pageQueueAddress = pageQueueOf(texture),
                                         .translationTableAddress = texture.gpuAddress()};
    // The program works the request out into the first record.
    BlitKernelLaunch launch{
        .arguments = {.buffers = {context.pools.put(Pool::ComputeState, ZQVSparseTextureConstInputs{},
                                                    alignof(GpuAddress)),
                                  context.pools.put(Pool::Arguments, info, alignof(GpuAddress)), arguments.address}},
        .threadgroupBytes = program.imageblock_bytes_per_thread * kThreads[0] * kThreads[1] + kSharedBytes};
    // The grid equals the threadgroup, so a single group of 32 * 16 = 512 threads handles the
    // whole request.
    launch.setGrid(kThreads, kThreads);
    commands_.emitComputeProgramVariantArguments(program, launch);
    commands_.encodeBarrier();
    // Sets together the flags that a placed request sets in sparseTextureImpl and dispatchPlaced.
    sparseStateActive_ = sparseWordPending_ = hasDispatched_ = true;
}

}  // namespace ZQV
