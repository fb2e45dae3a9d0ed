// Splits an application's sparse request by depth slice and by the levels of the mip tail, and describes each part to
// the GPU.
#include "blit/legacy/zqvs_blit_dispatch_context.h"
#include "blit/operations/zqvs_blit_back_end.h"
#include "platform/system/log.h"
#include "programs/driver/zqvs_driver_programs.h"
#include "programs/variants/zqvs_compute_variant.h"
#include "support/zqvs_diagnostics.h"
#include "texture/zqvs_sparse_pages.h"

#include <nyxel/heap.h>

namespace ZQV {
namespace {

using DispatchType = eZQVSparseTextureDispatchType;

constexpr uint32_t kSparseThreadgroupSide = 32;

const BlitComputeProgramVariant& sparseProgram(Device& device, BlitSparseKey key) {
    return findOrCreateBlitProgramVariant(device, BlitSparseProgramKey(toUnderlying(key)));
}

GpuAddress pageQueueOf(const Texture& texture) {
    return texture.sparseHeap ? texture.sparseHeap->pageQueueAddress : 0;
}

/// Of a move inside one level, whose first tiles say in which direction it goes.
SparseOverlapOrder overlapOrderOf(const ZQVSparseTextureConstInputs& from, const ZQVSparseTextureConstInputs& to) {
    const auto meet = [](uint32_t a, uint32_t countA, uint32_t b, uint32_t countB) {
        return a < b + countB && b < a + countA;
    };
    if (from.translationTableAddress != from.auxiliaryAddress || from.pageIndexBase != to.pageIndexBase ||
        !meet(from.firstTileX, from.tileCountX, to.firstTileX, to.tileCountX) ||
        !meet(from.firstTileY, from.tileCountY, to.firstTileY, to.tileCountY)) {
        return SparseOverlapOrder::Apart;
    }
    return get_pte_offset(from, 0, 0) <= get_pte_offset(to, 0, 0) ? SparseOverlapOrder::StartsInside
                                                                  : SparseOverlapOrder::EndsInside;
}

/// Only the tables of tier 2 are the GPU's to write. The memory of tier 1 holds pixels, and the kernel maps it.
bool hasPageTable(const NYQTexture& object) {
    const NYQTextureSparseTier tier = ZQVQ7TFamilyTexture::implOf(object).sparseTier;
    if (tier != NYQTextureSparseTier::Tier2) {
        ZQV_ERROR("Cannot change the mappings of a texture of sparse tier %u on the GPU", toUnderlying(tier));
    }
    return tier == NYQTextureSparseTier::Tier2;
}

bool checkSlices(const SparseRequest::Place& place, uint64_t depth) {
    const Texture& texture = place.impl();
    const bool is3D = texture.hardware.is3D();
    const uint64_t first = is3D ? place.origin.z : place.slice;
    const bool hasLevel = place.level < texture.mipmapLevelCount;
    const auto level = hasLevel ? narrow<uint32_t>(place.level) : 0;
    const uint64_t count = is3D ? texture.levelDepth(texture.viewBaseLevel + level) : texture.sliceCount();
    if (hasLevel && rangeFits(first, is3D ? depth : 1, count)) {
        return true;
    }
    sys::reportFailure("A sparse mapping outside its texture has no effect: slice %lu of %lu, level %lu", first, count,
                       place.level);
    return false;
}

/// The pages of a level, or of the whole tail at its first level.
uint64_t pagesOfLevel(const Texture& texture, SparseGeometry geometry, uint32_t level) {
    geometry.paddedAddressing = true;
    const uint64_t bytes = level < geometry.firstTailLevel
                               ? texture.paddedShape().atLevel(level).elements() * geometry.bytesPerPixel
                               : get_level_offset_within_tail(geometry, geometry.levelCount);
    return divideRoundingUp(bytes, geometry.pageSize);
}

/// One direction of the macroblocks that a run of tiles covers.
struct MovedMacroblocks {
    MovedMacroblocks(uint64_t firstTile, uint64_t tileCount, uint32_t tile, uint32_t macroblock, uint32_t levelExtent)
        : inLevel(divideRoundingUp(levelExtent, macroblock)) {
        const uint64_t tiles = divideRoundingUp(levelExtent, tile);
        firstTile = std::min(firstTile, tiles);
        first = divideRoundingUp(narrow<uint32_t>(firstTile * tile), macroblock);
        const auto stop = narrow<uint32_t>((firstTile + std::min(tileCount, tiles - firstTile)) * tile);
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

DispatchType SparseRequest::type() const {
    if (destination.texture) {
        return DispatchType::Move;
    }
    if (counters.resource || resetCounters) {
        return DispatchType::AccessCounters;
    }
    return mode == eZQVSparseTextureMappingMode::Unmap ? DispatchType::Unmap : DispatchType::Map;
}

/// The tiles of one side, and what holds for both sides.
ZQVSparseTextureConstInputs SparseMapper::describeTiles(const SparseRequest& request, const Piece& piece,
                                                        const SparseRequest::Place& place) {
    const Texture& texture = place.impl();
    const TextureRegion tiles = TextureRegion::from({place.origin, piece.size}, place.slice, place.level);
    ZQVSparseTextureConstInputs inputs{};
    zqvCalcSparseInputs(texture.sparseGeometry(), tiles.slice, tiles.level,
                        {tiles.x, tiles.y, tiles.width, tiles.height}, inputs, !request.isPlaced);
    inputs.isMap = request.mode == eZQVSparseTextureMappingMode::Map;
    inputs.resetCounters = request.resetCounters;
    inputs.groupElements = narrow<uint8_t>(std::max(64 / texture.elementBytes(), 16 / texture.sampleCount));
    return inputs;
}

GpuAddress SparseMapper::auxiliaryAddressOf(const SparseRequest& request, const Piece& piece, uint32_t tileCount) {
    switch (request.type()) {
        case DispatchType::Move: return request.destination.impl().gpuAddress();
        case DispatchType::AccessCounters: {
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
void SparseMapper::sparseTexture(const SparseRequest& request) {
    const Texture& texture = request.source.impl();
    if (!hasPageTable(*request.source.texture) ||
        (request.destination.texture && !hasPageTable(*request.destination.texture))) {
        return;
    }
    if (!checkSlices(request.source, request.size.depth) ||
        (request.destination.texture && !checkSlices(request.destination, request.size.depth))) {
        return;
    }
    const SparseGeometry geometry = texture.sparseGeometry();
    const uint64_t level = request.source.level;
    const bool isTail = level == geometry.firstTailLevelAlt;
    if (level > geometry.firstTailLevelAlt || level >= texture.mipmapLevelCount) {
        return;
    }
    Piece piece{request.source, request.destination, request.size};
    if (request.isPlaced && request.type() == Type::Map) {
        Piece counted = piece;
        counted.onlyCounts = true;
        const uint64_t pages = issueLevel(request, counted, false);
        if (pages == 0 || !checkHeapPages(request.heap, request.firstHeapPage, pages, texture.sparsePageSize)) {
            return;
        }
    }
    issueLevel(request, piece, isTail && !request.isPlaced);
    if (isTail && !request.isPlaced && geometry.firstTailLevel < geometry.levelCount) {
        piece.isTailFollowUp = true;
        while (piece.source.level < geometry.firstTailLevel) {
            piece.destination.level = ++piece.source.level;
            issueLevel(request, piece, true);
        }
    }
}

/// The page table takes each depth slice for a slice.
uint64_t SparseMapper::issueLevel(const SparseRequest& request, Piece piece, bool wholeDepth) {
    const Texture& texture = request.source.impl();
    const bool isPlacedTail =
        request.isPlaced && !request.destination.texture && piece.source.level == texture.firstMipInTail(true);
    const auto issue = [&] {
        piece.firstPage += isPlacedTail ? issuePlacedTail(request, piece) : sparseTextureImpl(request, piece);
    };
    if (!texture.hardware.is3D()) {
        issue();
        return piece.firstPage;
    }
    if (wholeDepth) {
        piece.source.origin.z = piece.destination.origin.z = 0;
        piece.size.depth = texture.levelDepth(texture.viewBaseLevel + narrow<uint32_t>(piece.source.level));
    }
    // A move onto later slices of its own texture begins with the last.
    const bool backwards =
        piece.destination.texture == piece.source.texture && piece.destination.origin.z > piece.source.origin.z;
    for (uint64_t i = 0; i < piece.size.depth; ++i) {
        piece.depthIndex = narrow<uint32_t>(backwards ? piece.size.depth - 1 - i : i);
        piece.source.slice = piece.source.origin.z + piece.depthIndex;
        piece.destination.slice = piece.destination.origin.z + piece.depthIndex;
        issue();
    }
    return piece.firstPage;
}

/// The region's x range counts the pages of the tail's levels, laid end to end.
uint64_t SparseMapper::issuePlacedTail(const SparseRequest& request, const Piece& piece) {
    const Texture& texture = request.source.impl();
    const SparseGeometry geometry = texture.sparseGeometry();
    const uint32_t lastLevel = std::min(geometry.firstTailLevel, geometry.levelCount - 1);
    const uint64_t begin = piece.source.origin.x;
    const uint64_t end = begin + std::min(piece.size.width, UINT64_MAX - begin);
    const bool runsDown = texture.width < texture.height;

    Piece part = piece;
    for (uint64_t page = 0; part.source.level <= lastLevel && page < end; ++part.source.level) {
        const uint64_t nextPage = page + pagesOfLevel(texture, geometry, narrow<uint32_t>(part.source.level));
        if (const uint64_t first = std::max(begin, page), stop = std::min(end, nextPage); first < stop) {
            part.source.origin = runsDown ? NYQOrigin{0, first - page, 0} : NYQOrigin{first - page, 0, 0};
            part.size = runsDown ? NYQSize{1, stop - first, 1} : NYQSize{stop - first, 1, 1};
            part.firstPage += sparseTextureImpl(request, part);
        }
        page = nextPage;
    }
    return part.firstPage - piece.firstPage;
}

uint64_t SparseMapper::sparseTextureImpl(const SparseRequest& request, const Piece& piece) {
    ZQVSparseTextureConstInputs inputs = describeTiles(request, piece, piece.source);
    if (piece.onlyCounts) {
        return inputs.tileCount();
    }
    ContextCommon& context = commands_.context;
    const BlitTraceScope trace(context);
    const Type type = request.type();
    const BlitSparseKey key = request.isPlaced               ? BlitSparseKey::Placed
                              : type == Type::AccessCounters ? BlitSparseKey::AccessCounters
                                                             : BlitSparseKey::Mappings;
    const BlitComputeProgramVariant& program = sparseProgram(context.device, key);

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
        return type == Type::Map ? inputs.tileCount() : 0;
    }
    enqueue(type, program, inputs, target);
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
        const GpuAddress firstPage = request.heap->backingResource()->res().hardwareAddress +
                                     (request.firstHeapPage + piece.firstPage) * texture.sparsePageSize;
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
        // One threadgroup walks the region in the safe direction, holding the entries that it is moving.
        launch.setGrid({kSide, kSide, 1}, {kSide, kSide, 1});
        launch.driver.threadgroupMemoryBytes += kSide * kSide * sizeof(uint32_t);
    }
    commands_.emitComputeProgramVariantArguments(program, launch);
    commands_.encodeBarrier();
    hasDispatched_ = true;
}

void SparseMapper::moveCompressionMetadata(const SparseRequest& request, const Piece& piece) {
    const SparseRequest::Place& from = piece.source;
    const SparseRequest::Place& to = piece.destination;
    const Texture& source = from.impl();
    const Texture& destination = to.impl();
    const bool isTail = from.level == destination.firstMipInTail(false);
    const uint64_t endLevel = isTail ? source.mipmapLevelCount : from.level + 1;
    // The tail's levels move as a whole, whatever the region.
    const bool movesWholeLevels = from.level >= source.firstMipInTail(true);
    const BlockSize tile = destination.sparseTileSize;
    const BlockSize macroblock = destination.getMacroblockDimensions();

    for (uint64_t level = from.level; level < endLevel; ++level) {
        const Subresource fromLevel(*from.texture, from.slice, level);
        const Subresource toLevel(*to.texture, to.slice, to.level + (level - from.level));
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

        const auto moved = [&](uint64_t firstTile, uint64_t tileCount, uint32_t tileExtent, uint32_t macroblockExtent,
                               uint64_t levelExtent) {
            const auto extent = narrow<uint32_t>(levelExtent);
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
        const MovedMacroblocks columns = across(fromLevel, from.origin), toColumns = across(toLevel, to.origin);
        const MovedMacroblocks rows = down(fromLevel, from.origin), toRows = down(toLevel, to.origin);
        // The threadgroups of one launch have no order, so a launch that moves headers within a level is no longer than
        // the way that they go.
        const bool isInPlace = fromLevel.headerAddress(from.origin.z) == toLevel.headerAddress(to.origin.z);
        const auto distance = [&](const MovedMacroblocks& run, const MovedMacroblocks& target) {
            const uint32_t way = std::max(run.first, target.first) - std::min(run.first, target.first);
            return isInPlace && way != 0 ? std::min(way, run.count) : run.count;
        };
        const uint32_t rowStep = distance(rows, toRows);
        const uint32_t threadsEach = hasWideMacroblocks(destination) ? 4 : 1;
        const bool fitsThreadgroup = columns.count * threadsEach <= kSparseThreadgroupSide;
        const uint32_t columnStep =
            rows.first == toRows.first && !fitsThreadgroup ? distance(columns, toColumns) : columns.count;

        const uint64_t depth = movesWholeLevels ? fromLevel.extent().depth : piece.size.depth;
        for (uint64_t z = 0; z < depth && columns.count != 0 && rows.count != 0; ++z) {
            const auto headersOf = [&](const Subresource& side, uint64_t slice) {
                return GPUVirtualAddressRange{side.headerAddress(slice),
                                              levelByteSize(side.texture.metadata->plane(), side.storageLevel(), 0)};
            };
            const auto moveRun = [&](uint32_t column, uint32_t row) {
                if (commands_.tracker.checkDependentBlits(headersOf(fromLevel, from.origin.z + z),
                                                          headersOf(toLevel, to.origin.z + z))) {
                    commands_.encodeBarrier();
                }
                const SparseMetadataMoveRecord move{{columns.inLevel, rows.inLevel},
                                                    {toColumns.inLevel, toRows.inLevel},
                                                    {columns.first + column, rows.first + row},
                                                    {toColumns.first + column, toRows.first + row},
                                                    source.hasLargeTiles()};
                const uint32_t width = std::min(columnStep, columns.count - column);
                BlitKernelLaunch launch{
                    .arguments = {.buffers = {commands_.context.pools.put(Pool::Arguments, move, alignof(uint32_t)),
                                              toLevel.headerAddress(to.origin.z + z),
                                              fromLevel.headerAddress(from.origin.z + z)}},
                    .driver = {.threadsPerThreadgroup = {kSparseThreadgroupSide, 1, 1},
                               .threadsPerGrid = {width * threadsEach, std::min(rowStep, rows.count - row), 1}}};
                commands_.emitComputeProgramVariantArguments(program, launch);
            };
            const auto forEachStep = [](uint32_t count, uint32_t step, bool backwards, auto visit) {
                const uint32_t steps = divideRoundingUp(count, step);
                for (uint32_t i = 0; i < steps; ++i) {
                    visit((backwards ? steps - 1 - i : i) * step);
                }
            };
            forEachStep(rows.count, rowStep, toRows.first > rows.first, [&](uint32_t row) {
                forEachStep(columns.count, columnStep, toColumns.first > columns.first,
                            [&](uint32_t column) { moveRun(column, row); });
            });
        }
    }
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
    if (!hasPageTable(object) || !commands_.beginComputePassIfNeeded(bind)) {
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
                                         .tailBytes = saturate<uint32_t>(texture.tailSize(false, false)),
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
        .driver = {.threadgroupMemoryBytes =
                       program.imageblock_bytes_per_thread * kThreads[0] * kThreads[1] + kSharedBytes}};
    launch.setGrid(kThreads, kThreads);
    commands_.emitComputeProgramVariantArguments(program, launch);
    commands_.encodeBarrier();
    sparseStateActive_ = sparseWordPending_ = hasDispatched_ = true;
}

}  // namespace ZQV
