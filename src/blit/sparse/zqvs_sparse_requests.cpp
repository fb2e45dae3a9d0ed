// Splits a sparse request by depth slices and the levels of the mip tail, and describes each part to the GPU.
#include "blit/legacy/zqvs_blit_dispatch_context.h"
#include "blit/operations/zqvs_blit_back_end.h"
#include "platform/system/log.h"
#include "programs/driver/zqvs_driver_programs.h"
#include "programs/variants/zqvs_compute_variant.h"
#include "texture/zqvs_sparse_pages.h"

#include <nyxel/heap.h>

namespace ZQV {
namespace {

using DispatchType = eZQVSparseTextureDispatchType;

// Turns sparse requests into page-table work for the GPU. sparseTexture() resolves views, checks
// the request against its textures, heap and counter buffer, and makes a dry run that counts tiles
// before anything is encoded. issueLevel() then splits by depth slice, and issuePlacedTail() by
// page number within the mip tail, until sparseTextureImpl() describes one rectangle of tiles.
// From there, unplaced requests go to enqueue() for batching, while dispatchPlaced() launches
// placed ones singly. Unplaced moves also take their compression headers along. Indirect requests
// skip the splitting and launch one program that reads the application's request from a buffer.
constexpr uint32_t kSparseThreadgroupSide = 32;

const BlitComputeProgramVariant& sparseProgram(Device& device, BlitSparseKey key) {
    return findOrCreateBlitProgramVariant(device, BlitSparseProgramKey(toUnderlying(key)));
}

GpuAddress pageQueueOf(const Texture& texture) {
    return texture.sparseHeap ? texture.sparseHeap->pageQueueAddress : 0;
}

/// The order in which a move copies page-table entries, so that none is overwritten before it is read.
SparseOverlapOrder overlapOrderOf(const ZQVSparseTextureConstInputs& from, const ZQVSparseTextureConstInputs& to) {
    // Tests half-open ranges, so runs that only touch don't meet: 3 tiles from 2 meet 2 tiles from
    // 4, but not 2 tiles from 5.
    const auto meet = [](uint32_t a, uint32_t countA, uint32_t b, uint32_t countB) {
        return a < b + countB && b < a + countA;
    };
    // In a move, `auxiliaryAddress` holds the target's page table, so sparseTextureImpl() must
    // have set both addresses before this. The move overlaps itself only within one table, at the
    // same `pageIndexBase`, and if the rectangles meet on both axes.
    if (from.translationTableAddress != from.auxiliaryAddress || from.pageIndexBase != to.pageIndexBase ||
        !meet(from.firstTileX, from.tileCountX, to.firstTileX, to.tileCountX) ||
        !meet(from.firstTileY, from.tileCountY, to.firstTileY, to.tileCountY)) {
        return SparseOverlapOrder::Apart;
    }
    // The direction is judged by the entries' offsets in the page table and not by tile
    // coordinates, since it is the entries that get overwritten. A move onto itself counts as
    // StartsInside.
    const RunMove move{get_pte_offset(from, 0, 0), get_pte_offset(to, 0, 0), from.tileCount()};
    return move.movesUp() || move.distance() == 0 ? SparseOverlapOrder::StartsInside : SparseOverlapOrder::EndsInside;
}

/// Only tier-2 textures have a page table that the GPU can change. For tier 1, the kernel-mode driver maps the memory.
bool hasPageTable(const NYQTexture& object) {
    const NYQTextureSparseTier tier = ZQVQ7TFamilyTexture::implOf(object).sparseTier;
    if (tier != NYQTextureSparseTier::Tier2) {
        const char* const owner = object.buffer()
                                      ? "the texture's pages are those of its buffer: use updateBufferMappings"
                                      : "only an NYQ4CommandQueue maps this texture";
        sys::reportFailure("A mapping or count of sparse tiles has no effect: %s",
                           tier == NYQTextureSparseTier::None ? "the texture is not sparse" : owner);
    }
    return tier == NYQTextureSparseTier::Tier2;
}

/// Without a heap in the request, the GPU takes pages from the texture's own heap, and gives them back to it.
bool hasPageQueue(const Texture& texture) {
    if (pageQueueOf(texture) != 0) {
        return true;
    }
    sys::reportFailure("A texture mapping without a heap has no effect: the texture has no Sparse heap");
    return false;
}

SparseRequest::Place inWholeTexture(SparseRequest::Place place) {
    if (place.texture) {
        place.texture = &wholeTexture(*place.texture, place.level, place.slice);
    }
    return place;
}

/// The depth of the place's level, which must exist.
uint64_t depthOf(const SparseRequest::Place& place) {
    return place.impl().levelDepth(place.impl().viewBaseLevel + narrow<uint32_t>(place.level));
}

bool checkSlices(const SparseRequest::Place& place, uint64_t depth) {
    const Texture& texture = place.impl();
    // A volume is checked by its range of depth slices, and other textures by their one array
    // slice. In a level that is 8 deep, a depth of 2 from z 6 fits, and a depth of 3 doesn't.
    const bool is3D = texture.hardware.is3D();
    const uint64_t first = is3D ? place.origin.z : place.slice;
    const bool hasLevel = place.level < texture.mipmapLevelCount;
    // The level is tested first because depthOf() needs one that exists. A missing level counts as
    // having no slices.
    const uint64_t count = !hasLevel ? 0 : is3D ? depthOf(place) : texture.sliceCount();
    if (hasLevel && rangeFits(first, is3D ? depth : 1, count)) {
        return true;
    }
    reportMappingOutside(place.origin, place.slice, place.level);
    return false;
}

/// Checks that the buffer has room for the access counters of `tileCount` tiles.
bool checkCounters(BufferPosition counters, uint64_t tileCount) {
    const auto& buffer = counters.resource->res();
    const uint64_t offset = counters.address - buffer.hardwareAddress;
    if (rangeFits(offset, tileCount * sizeof(uint32_t), buffer.length)) {
        return true;
    }
    sys::reportFailure("Access counters outside their buffer have no effect: %lu tiles from offset %lu of %lu",
                       tileCount, offset, buffer.length);
    return false;
}

/// The number of pages that a level takes. For the first level of the mip tail, that is the size of the whole tail.
uint64_t pagesOfLevel(const Texture& texture, SparseGeometry geometry, uint32_t level) {
    geometry.paddedAddressing = true;
    // For a tail level, the offset of the level after the last one equals the size of the whole
    // tail. Sizes are rounded up to whole pages, so 40000 bytes take 3 pages of 16384.
    const uint64_t bytes = level < geometry.firstTailLevel
                               ? texture.paddedShape().atLevel(level).elements() * geometry.bytesPerPixel
                               : get_level_offset_within_tail(geometry, geometry.levelCount);
    return divideRoundingUp(bytes, geometry.pageSize);
}

/// The macroblocks (units of texture compression) that lie wholly in a run of sparse tiles, along one axis.
struct MovedMacroblocks {
    // With tiles of 128, macroblocks of 32 and a level of 500, tiles 1 and 2 cover texels 128 to
    // 383, which are macroblocks 4 to 11. Where macroblocks are wider than tiles, a run may hold
    // none: with tiles of 16 in a level of 256, tiles 1 and 2 end before texel 48, so `first` and
    // the rounded-down end are both 1.
    MovedMacroblocks(uint64_t firstTile, uint64_t tileCount, uint32_t tile, uint32_t macroblock, uint32_t levelExtent)
        : inLevel(divideRoundingUp(levelExtent, macroblock)) {
        const uint64_t tiles = divideRoundingUp(levelExtent, tile);
        // A run that begins past the level is moved to the level's end and so becomes empty. The
        // subtraction of `firstTile` below then can't wrap.
        firstTile = std::min(firstTile, tiles);
        first = divideRoundingUp(narrow<uint32_t>(firstTile * tile), macroblock);
        const auto stop = narrow<uint32_t>((firstTile + std::min(tileCount, tiles - firstTile)) * tile);
        // A macroblock cut by the run's end is left out, unless the run reaches the level's end,
        // where the last macroblock may be partial. In a level of 500, tile 3 ends at 512, so the
        // run goes up to all 16 macroblocks, although 500 / 32 rounds down to 15. The max() keeps
        // the subtraction from wrapping when no macroblock is whole.
        count = std::max(stop < levelExtent ? stop / macroblock : inLevel, first) - first;
    }

    uint32_t inLevel;
    uint32_t first;
    uint32_t count;
};

}  // namespace

SparseRequest SparseRequest::placedIn(NYQHeap* from, uint64_t firstPage) const {
    SparseRequest placed = *this;
    placed.isPlaced = true;
    placed.heap = from;
    placed.firstHeapPage = firstPage;
    return placed;
}

// The order of the tests matters: `mode` is Map by default, so it only decides once a move and a
// counter request have been ruled out.
DispatchType SparseRequest::type() const {
    if (destination.texture) {
        return DispatchType::Move;
    }
    if (counters.resource || resetCounters) {
        return DispatchType::AccessCounters;
    }
    return mode == eZQVSparseTextureMappingMode::Unmap ? DispatchType::Unmap : DispatchType::Map;
}

/// Describes the piece's tiles to the GPU program. `place` is the piece's source or destination.
ZQVSparseTextureConstInputs SparseMapper::describeTiles(const SparseRequest& request, const Piece& piece,
                                                        const SparseRequest::Place& place) {
    const Texture& texture = place.impl();
    const TextureRegion tiles = TextureRegion::from({place.origin, piece.size}, place.slice, place.level);
    ZQVSparseTextureConstInputs inputs{};
    zqvCalcSparseInputs(texture.sparseGeometry(), tiles.slice, tiles.level,
                        {tiles.x, tiles.y, tiles.width, tiles.height}, inputs, !request.isPlaced);
    inputs.isMap = request.mode == eZQVSparseTextureMappingMode::Map;
    inputs.resetCounters = request.resetCounters;
    // The larger quotient wins: an 8-byte element with 1 sample gives max(8, 16) = 16, and a
    // 16-byte element with 4 samples gives max(4, 4) = 4.
    inputs.groupElements = narrow<uint8_t>(std::max(64 / texture.elementBytes(), 16 / texture.sampleCount));
    return inputs;
}

// What the address refers to depends on the type: the target's page table for a move, the counters
// for a count, and the queue of free pages for a map or unmap. Zero means that there is none, as
// for a reset without a buffer, or for a placed map or unmap.
GpuAddress SparseMapper::auxiliaryAddressOf(const SparseRequest& request, const Piece& piece, uint32_t tileCount) {
    switch (request.type()) {
        case DispatchType::Move: return request.destination.impl().gpuAddress();
        case DispatchType::AccessCounters: {
            // Each depth slice has its own run of counters: with 12 tiles in a slice, slice 2
            // begins at byte 96. Widening `depthIndex` first keeps the product in 64 bits.
            const uint64_t offset = uint64_t{piece.depthIndex} * tileCount * sizeof(uint32_t);
            return request.counters.resource ? request.counters.address + offset : 0;
        }
        default: return request.isPlaced ? 0 : pageQueueOf(request.source.impl());
    }
}

void SparseMapper::updatePlaced(const NYQTexture& texture, NYQHeap* heap, Updates operations) {
    commands_.context.retainObject(heap);
    for (const auto& [mode, region, level, slice, heapOffset] : operations) {
        const auto request =
            SparseRequest::update(texture, static_cast<NYQSparseTextureMappingMode>(mode), region, level, slice);
        sparseTexture(request.placedIn(heap, heapOffset));
    }
}

void SparseMapper::copyPlaced(const NYQTexture& source, const NYQTexture& destination, Copies operations) {
    // The copies are issued one by one in the order of the list, each with its own barrier, so a
    // copy sees the entries that an earlier one wrote. No heap is given, as a move only transfers
    // existing page-table entries.
    for (const NYQ4CopySparseTextureMappingOperation& copy : operations) {
        sparseTexture(
            {.source = {&source, copy.sourceRegion.origin, copy.sourceLevel, copy.sourceSlice},
             .size = copy.sourceRegion.size,
             .destination = {&destination, copy.destinationOrigin, copy.destinationLevel, copy.destinationSlice},
             .isPlaced = true});
    }
}

/// For applications, the mip tail begins at the first level that is thinner than a tile. For the GPU, it may begin at a
/// smaller level. So a request for the application's first tail level covers all levels from there to the GPU's tail.
void SparseMapper::sparseTexture(const SparseRequest& asked) {
    SparseRequest request = asked;
    request.source = inWholeTexture(asked.source);
    request.destination = inWholeTexture(asked.destination);
    const Texture& texture = request.source.impl();
    if (!hasPageTable(*request.source.texture) ||
        (request.destination.texture && !hasPageTable(*request.destination.texture))) {
        return;
    }
    // Only a map or unmap that doesn't choose its own heap pages needs the queue of free pages. A
    // move or a count takes no pages from a heap.
    const bool changesPages = request.type() == Type::Map || request.type() == Type::Unmap;
    if (changesPages && !request.isPlaced && !hasPageQueue(texture)) {
        return;
    }
    if (!checkSlices(request.source, request.size.depth) ||
        (request.destination.texture && !checkSlices(request.destination, request.size.depth))) {
        return;
    }
    const SparseGeometry geometry = texture.sparseGeometry();
    const uint64_t level = request.source.level;
    const bool isTail = level == geometry.firstTailLevelAlt;
    // The application's first tail level stands for the whole tail, so a request for a later level
    // has no effect.
    if (level > geometry.firstTailLevelAlt || level >= texture.mipmapLevelCount) {
        return;
    }
    Piece piece{request.source, request.destination, request.size};
    const bool wholeDepth = isTail && !request.isPlaced;
    // The dry run takes the same path through issueLevel() as the real one, so its total covers
    // the request's depth slices and, for a placed tail, the padding pages too.
    const auto countTiles = [&] {
        Piece counted = piece;
        counted.onlyCounts = true;
        return issueLevel(request, counted, wholeDepth);
    };
    const uint64_t tiles = countTiles();
    // A request with an empty size is ignored silently, but one that has a size and still covers
    // no tile is reported as outside the texture.
    if (tiles == 0) {
        return isEmpty(request.size) ? void()
                                     : reportMappingOutside(request.source.origin, request.source.slice, level);
    }
    if (const SparseRequest::Place& to = request.destination;
        to.texture && describeTiles(request, piece, to).tileCount() == 0) {
        return reportMappingOutside(to.origin, to.slice, to.level);
    }
    if (request.isPlaced && request.type() == Type::Map &&
        !checkHeapPages(request.heap, request.firstHeapPage, tiles, texture)) {
        return;
    }
    if (request.counters.resource && !checkCounters(request.counters, tiles)) {
        return;
    }
    // No mapping work has been encoded up to here, so a request that fails a check above leaves
    // the mappings as they were.
    issueLevel(request, piece, wholeDepth);
    if (wholeDepth && geometry.firstTailLevel < geometry.levelCount) {
        // If the application's tail begins at level 3 and the GPU's at level 5, the call above
        // issued level 3, and this loop issues levels 4 and 5. The mark makes mayJoin() keep a
        // follow-up that counts accesses out of the batch that holds the earlier level.
        piece.isTailFollowUp = true;
        while (piece.source.level < geometry.firstTailLevel) {
            piece.destination.level = ++piece.source.level;
            issueLevel(request, piece, true);
        }
    }
}

/// Issues the request for one level. The page table treats a volume's depth slices like array slices.
uint64_t SparseMapper::issueLevel(const SparseRequest& request, Piece piece, bool wholeDepth) {
    const Texture& texture = request.source.impl();
    // A placed map or unmap addresses the tail by page number, while a placed move addresses it by
    // tiles, like other levels.
    const bool isPlacedTail =
        request.isPlaced && !request.destination.texture && piece.source.level == texture.firstMipInTail(true);
    const auto issue = [&] {
        // `firstPage` grows with each slice, so that a slice maps on from where the last one
        // stopped. If slices take 6 pages each and the request begins at heap page 10, the second
        // slice begins at page 16. In a dry run, the sum is the tile count instead.
        piece.firstPage += isPlacedTail ? issuePlacedTail(request, piece) : sparseTextureImpl(request, piece);
    };
    if (!texture.hardware.is3D()) {
        issue();
        return piece.firstPage;
    }
    if (wholeDepth) {
        // The region's z range is ignored when the whole tail is handled. The depth is found anew
        // for each level, since a volume's smaller levels have fewer slices.
        piece.source.origin.z = piece.destination.origin.z = 0;
        piece.size.depth = depthOf(piece.source);
        if (piece.destination.texture) {
            piece.size.depth = std::min(piece.size.depth, depthOf(piece.destination));
        }
    }
    // This gives the order in which the depth slices are visited. A request that moves no tiles has no destination, and
    // so visits the slices in ascending order.
    const RunMove move{piece.source.origin.z, piece.destination.origin.z, piece.size.depth};
    move.forEachPiece(1, [&](uint64_t index, uint64_t) {
        piece.depthIndex = narrow<uint32_t>(index);
        piece.source.slice = piece.source.origin.z + index;
        piece.destination.slice = piece.destination.origin.z + index;
        issue();
    });
    return piece.firstPage;
}

/// Maps or unmaps pages of the mip tail. The region's x range gives the numbers of the pages, which are counted through
/// all levels of the tail, from the largest on.
uint64_t SparseMapper::issuePlacedTail(const SparseRequest& request, const Piece& piece) {
    const Texture& texture = request.source.impl();
    const SparseGeometry geometry = texture.sparseGeometry();
    const uint32_t lastLevel = std::min(geometry.firstTailLevel, geometry.levelCount - 1);
    // In a volume's later slices, the smaller levels have no pages.
    const auto hasSlice = [&](const SparseRequest::Place& place) {
        return !texture.hardware.is3D() || place.slice < depthOf(place);
    };
    const uint64_t begin = piece.source.origin.x;
    // The width is capped so that the end can't wrap: from page 3, a width of UINT64_MAX ends at
    // UINT64_MAX.
    const uint64_t end = begin + std::min(piece.size.width, UINT64_MAX - begin);

    Piece part = piece;
    // `page` is the number of the level's first page, counted through the tail. If levels take 4,
    // 2 and 1 pages, a region of 3 pages from page 3 gives page 3 of the first level and pages 0
    // and 1 of the second.
    for (uint64_t page = 0; part.source.level <= lastLevel && page < end && hasSlice(part.source);
         ++part.source.level) {
        const uint64_t nextPage = page + pagesOfLevel(texture, geometry, narrow<uint32_t>(part.source.level));
        if (const uint64_t first = std::max(begin, page), stop = std::min(end, nextPage); first < stop) {
            issuePlacedPages(request, part, first - page, stop - first);
            // This also counts pages past the level's end, which issuePlacedPages() drops, so that
            // later pages keep their places in the heap.
            part.firstPage += stop - first;
        }
        page = nextPage;
    }
    return part.firstPage - piece.firstPage;
}

/// Maps or unmaps pages of one mip tail level. Ignores pages past the level's end, which only pad the tail.
void SparseMapper::issuePlacedPages(const SparseRequest& request, Piece piece, uint64_t first, uint64_t count) {
    const ZQVSparseTextureConstInputs level = describeTiles(request, piece, piece.source);
    // The tile bits of both axes give the number of entries: with 0 bits across and 2 down there
    // are 4, and a run of 5 from page 2 is cut to 2.
    const uint64_t entries = uint64_t{1} << (level.tileBitsX + level.tileBitsY);
    if (first < entries) {
        count = std::min(count, entries - first);
        // A level of the tail is thinner than a tile, so its entries form a single row or column,
        // and the page number is a coordinate along it.
        const bool isColumn = level.tileBitsY != 0;
        piece.source.origin = isColumn ? NYQOrigin{0, first, 0} : NYQOrigin{first, 0, 0};
        piece.size = isColumn ? NYQSize{1, count, 1} : NYQSize{count, 1, 1};
        sparseTextureImpl(request, piece);
    }
}

uint64_t SparseMapper::sparseTextureImpl(const SparseRequest& request, const Piece& piece) {
    ZQVSparseTextureConstInputs inputs = describeTiles(request, piece, piece.source);
    if (piece.onlyCounts) {
        return inputs.tileCount();
    }
    ContextCommon& context = commands_.context;
    const BlitTraceScope trace(context);
    const Type type = request.type();
    // Placement is tested first, so placed maps, unmaps and moves share one program.
    const BlitSparseKey key = request.isPlaced               ? BlitSparseKey::Placed
                              : type == Type::AccessCounters ? BlitSparseKey::AccessCounters
                                                             : BlitSparseKey::Mappings;
    const BlitComputeProgramVariant& program = sparseProgram(context.device, key);

    // The tracker isn't told which page-table entries the sparse programs touch, so earlier
    // tracked blits are waited for first.
    commands_.waitForTrackedBlits();
    const auto bind = [&] {
        bindSparseTexturePerSubDispatchResources(request);
        commands_.bindProgramResources(program);
    };
    if (!commands_.beginComputePassIfNeeded(bind, !request.isPlaced)) {
        return 0;
    }
    sparseStateActive_ = true;

    ZQVSparseTextureConstInputs target{};
    inputs.translationTableAddress = request.source.impl().gpuAddress();
    inputs.auxiliaryAddress = auxiliaryAddressOf(request, piece, inputs.tileCount());
    inputs.isTailFollowUp = piece.isTailFollowUp;
    if (type == Type::Move) {
        target = describeTiles(request, piece, piece.destination);
        inputs.isMove = 1;
        inputs.moveTargetAddress = context.pools.put(Pool::Arguments, target, alignof(GpuAddress));
    }

    if (request.isPlaced) {
        dispatchPlaced(request, piece, program, inputs, target);
        // Only a map uses up heap pages, so an unmap or a move must not advance the caller's
        // `firstPage`.
        return type == Type::Map ? inputs.tileCount() : 0;
    }
    enqueue(type, program, inputs, target);
    // moveCompressionMetadata() goes through the depth slices itself, so it runs for just one of
    // them.
    if (type == Type::Move && piece.depthIndex == 0) {
        moveCompressionMetadata(request, piece);
    }
    return 0;
}

void SparseMapper::bindSparseTexturePerSubDispatchResources(const SparseRequest& request) {
    const bool changesPages = request.type() != Type::AccessCounters;
    commands_.bindResources(*request.source.texture, {}, changesPages ? kMappingUsages : kKernelBlitUsages);
    if (request.destination.texture) {
        commands_.bindResources(*request.destination.texture, {}, kMappingUsages);
    }
    if (request.counters.resource) {
        // Tail levels after the first add to the counters, so the buffer is read as well as
        // written.
        commands_.context.addResource(*request.counters.resource, kUsageReadWrite);
    }
}

void SparseMapper::dispatchPlaced(const SparseRequest& request, const Piece& piece,
                                  const BlitComputeProgramVariant& program, ZQVSparseTextureConstInputs& inputs,
                                  const ZQVSparseTextureConstInputs& target) {
    using Table = SparsePageTable;
    constexpr uint32_t kSide = kSparseThreadgroupSide;
    const Texture& texture = request.source.impl();
    sparseWordPending_ = true;
    if (request.type() == Type::Map) {
        // A request from heap page 10 whose earlier pieces mapped 6 pages continues at page 16,
        // which is 1 MiB into the heap if pages have 64 KiB.
        const GpuAddress firstPage = request.heap->backingResource()->res().hardwareAddress +
                                     (request.firstHeapPage + piece.firstPage) * texture.sparsePageSize;
        // The page number counts units of kTileBytes, and `pageSizeIn16K` is the number of such
        // units in one sparse page.
        inputs.heapPageEntry = Table::kResident(1) | Table::kPlaced(1) | Table::kPageNumber(firstPage / kTileBytes);
        inputs.pageSizeIn16K = texture.sparsePageSize / kTileBytes;
    } else if (request.type() == Type::Move) {
        inputs.isTileTailLevel = piece.source.level == texture.firstMipInTail(true);
        inputs.overlapOrder = overlapOrderOf(inputs, target);
    }

    const GpuAddress record = commands_.context.pools.put(Pool::SparseRequests, inputs, alignof(GpuAddress));
    BlitKernelLaunch launch{.arguments = {.buffers = {record}},
                            .driver = {.threadgroupMemoryBytes = program.static_threadgroup_memory_length}};
    launch.setGrid({inputs.tileCountX, inputs.tileCountY, 1}, {kSide, kSide, 1});
    if (inputs.overlapOrder != SparseOverlapOrder::Apart) {
        // One threadgroup handles a move that overlaps itself, and buffers page-table entries in threadgroup memory.
        launch.setGrid({kSide, kSide, 1}, {kSide, kSide, 1});
        launch.driver.threadgroupMemoryBytes += kSide * kSide * sizeof(uint32_t);
    }
    commands_.emitComputeProgramVariantArguments(program, launch);
    // Later operations of the same list may read or change these entries, so each launch is
    // followed by a barrier.
    commands_.encodeBarrier();
    hasDispatched_ = true;
}

void SparseMapper::moveCompressionMetadata(const SparseRequest& request, const Piece& piece) {
    const SparseRequest::Place& from = piece.source;
    const SparseRequest::Place& to = piece.destination;
    const bool isTail = from.level == to.impl().firstMipInTail(false);
    // A move of the tail takes along the levels from there to the last: from level 7 of 10, that
    // is 3 levels. Other moves take one.
    const RunMove levels{from.level, to.level, isTail ? from.impl().mipmapLevelCount - from.level : 1};
    levels.forEachPiece(1, [&](uint64_t index, uint64_t) {
        const Subresource fromLevel(*from.texture, from.slice, from.level + index);
        const Subresource toLevel(*to.texture, to.slice, to.level + index);
        if (fromLevel.isCompressed() && toLevel.isCompressed()) {
            moveHeaders(request, piece, toLevel, fromLevel);
        }
    });
}

void SparseMapper::moveHeaders(const SparseRequest& request, const Piece& piece, const Subresource& toLevel,
                               const Subresource& fromLevel) {
    const NYQOrigin from = piece.source.origin, to = piece.destination.origin;
    const Texture& source = fromLevel.texture;
    const Texture& destination = toLevel.texture;
    const auto& program =
        findOrCreateBlitProgramVariant(commands_.context.device, BlitFastClearProgramKey(FastClearWord::kHeaderCopy));
    const auto bind = [&] {
        bindSparseTexturePerSubDispatchResources(request);
        commands_.bindProgramResources(program);
    };
    if (!commands_.beginComputePassIfNeeded(bind, true)) {
        return;
    }

    // Levels of the mip tail always move as a whole.
    const bool movesWholeLevels = piece.source.level >= source.firstMipInTail(true);
    const BlockSize tile = destination.sparseTileSize;
    const BlockSize macroblock = destination.getMacroblockDimensions();
    const auto moved = [&](uint64_t firstTile, uint64_t tileCount, uint32_t tileExtent, uint32_t macroblockExtent,
                           uint64_t levelExtent) {
        const auto extent = narrow<uint32_t>(levelExtent);
        // Taking all tiles from tile 0 on gives the level's full set of macroblocks, including a
        // partial last one, whatever the request's region is.
        return movesWholeLevels
                   ? MovedMacroblocks(0, divideRoundingUp(extent, tileExtent), tileExtent, macroblockExtent, extent)
                   : MovedMacroblocks(firstTile, tileCount, tileExtent, macroblockExtent, extent);
    };
    const auto across = [&](const Subresource& side, NYQOrigin origin) {
        return moved(origin.x, piece.size.width, tile.width, macroblock.width, side.extent().width);
    };
    const auto down = [&](const Subresource& side, NYQOrigin origin) {
        return moved(origin.y, piece.size.height, tile.height, macroblock.height, side.extent().height);
    };
    const MovedMacroblocks columns = across(fromLevel, from), toColumns = across(toLevel, to);
    const MovedMacroblocks rows = down(fromLevel, from), toRows = down(toLevel, to);

    // A move within one image is split, so that no launch overwrites compression headers that it has yet to read. A row
    // of macroblocks that fits one threadgroup stays whole: a threadgroup reads all its headers before it writes any.
    const bool isInPlace = fromLevel.headerAddress(from.z) == toLevel.headerAddress(to.z);
    const uint32_t threadsEach = destination.hasLargeTiles() ? 4 : 1;
    // With 4 threads for each macroblock, a row of 8 macroblocks fits the threadgroup of 32, and a
    // row of 9 doesn't.
    const bool fitsThreadgroup = columns.count * threadsEach <= kSparseThreadgroupSide;
    // If no overlap has to be heeded, the run is given its own start as the target, for a distance
    // of 0. launchMove() still uses the true target position.
    const auto moveOf = [](const MovedMacroblocks& run, const MovedMacroblocks& target, bool mayOverlap) {
        return RunMove{run.first, mayOverlap ? target.first : run.first, run.count};
    };
    const RunMove rowMove = moveOf(rows, toRows, isInPlace);
    // If the rows move, splitting by rows already keeps what is read apart from what is written.
    // So columns are split only for a move along the row.
    const RunMove columnMove = moveOf(columns, toColumns, isInPlace && rowMove.distance() == 0 && !fitsThreadgroup);

    const auto launchMove = [&](uint64_t z, Rect part) {
        const auto headersOf = [](const Subresource& side, uint64_t slice) {
            return GPUVirtualAddressRange{side.headerAddress(slice),
                                          levelByteSize(side.texture.metadata->plane(), side.storageLevel(), 0)};
        };
        // The ranges span the headers of the whole level and not just `part`, so successive pieces
        // of an in-place move count as dependent on each other.
        const GPUVirtualAddressRange read = headersOf(fromLevel, from.z + z), written = headersOf(toLevel, to.z + z);
        if (commands_.tracker.checkDependentBlits(read, written)) {
            commands_.encodeBarrier();
        }
        // `part` is relative to the run and is added to both starts: with runs that begin at 4 and
        // 10, a part at 8 reads from 12 and writes from 18.
        const SparseMetadataMoveRecord move{{columns.inLevel, rows.inLevel},
                                            {toColumns.inLevel, toRows.inLevel},
                                            {columns.first + part.x, rows.first + part.y},
                                            {toColumns.first + part.x, toRows.first + part.y},
                                            source.hasLargeTiles()};
        BlitKernelLaunch launch{
            .arguments = {.buffers = {commands_.context.pools.put(Pool::Arguments, move, alignof(uint32_t)),
                                      written.start, read.start}},
            .driver = {.threadsPerThreadgroup = {kSparseThreadgroupSide, 1, 1},
                       .threadsPerGrid = {part.width * threadsEach, part.height, 1}}};
        commands_.emitComputeProgramVariantArguments(program, launch);
    };
    const uint64_t wholeDepth = std::min(fromLevel.extent().depth, toLevel.extent().depth);
    const RunMove slices{from.z, to.z, movesWholeLevels ? wholeDepth : piece.size.depth};
    slices.forEachPiece(1, [&](uint64_t z, uint64_t) {
        rowMove.forEachPiece(rows.count, [&](uint64_t row, uint64_t height) {
            columnMove.forEachPiece(columns.count, [&](uint64_t column, uint64_t width) {
                const auto word = [](uint64_t value) { return narrow<uint32_t>(value); };
                launchMove(z, {word(column), word(row), word(width), word(height)});
            });
        });
    });
}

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
    if (!hasPageTable(object) || !hasPageQueue(texture) || !commands_.beginComputePassIfNeeded(bind)) {
        return;
    }
    const SparseGeometry geometry = texture.sparseGeometry();
    // The region lies in a GPU buffer and isn't read here, so the program gets the texture's
    // geometry, with both starts of the mip tail, instead of tile counts.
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
                                         .tailBytes = saturate<uint32_t>(texture.tailSize(false)),
                                         .mappingMode = toUnderlying(mode),
                                         .paddedAddressing = geometry.paddedAddressing,
                                         .is3D = texture.hardware.is3D(),
                                         .pageQueueAddress = pageQueueOf(texture),
                                         .translationTableAddress = texture.gpuAddress()};
    // The buffers hold the GPU program's scratch memory, the texture's description, and the application's request.
    BlitKernelLaunch launch{
        .arguments = {.buffers = {context.pools.put(Pool::ComputeState, ZQVSparseTextureConstInputs{},
                                                    alignof(GpuAddress)),
                                  context.pools.put(Pool::Arguments, info, alignof(GpuAddress)), arguments.address}},
        .driver = {.threadgroupMemoryBytes =
                       program.imageblock_bytes_per_thread * kThreads[0] * kThreads[1] + kSharedBytes}};
    // The grid is exactly one threadgroup of 512 threads. Its memory holds a share for each thread
    // and a fixed part: 16 bytes per thread would make 8192 + 4100 = 12292 bytes.
    launch.setGrid(kThreads, kThreads);
    commands_.emitComputeProgramVariantArguments(program, launch);
    commands_.encodeBarrier();
    sparseStateActive_ = sparseWordPending_ = hasDispatched_ = true;
}

}  // namespace ZQV
