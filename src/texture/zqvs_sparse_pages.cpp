#include "texture/zqvs_sparse_pages.h"

#include "hardware/zqvs_extent.h"
#include "platform/system/log.h"
#include "platform/travik/resources/heap.h"
#include "support/zqvs_misuse.h"

#include <nyxel/texture.h>

#include <cinttypes>

namespace ZQV {
namespace {

/// A 16 KiB page in a tile of a sparse texture. The pages of a tile are numbered in Morton order.
struct TilePage {
    NYQOrigin tile;
    uint32_t page;

    TilePage from(NYQOrigin origin) const { return {{origin.x + tile.x, origin.y + tile.y, origin.z + tile.z}, page}; }
};

bool hasImage(const TextureLayout& texture, uint64_t level, uint64_t slice) {
    return level < texture.mipmapLevelCount && (texture.hardware.is3D() || slice < texture.sliceCount());
}

/// The 16 KiB pages of a sparse texture in one level of one slice.
class LevelPages {
public:
    /// Nothing if the texture lacks the level or slice, or if the level shares an earlier one's pages in the mip tail.
    static std::optional<LevelPages> of(const TextureLayout& texture, uint64_t level, uint64_t slice) {
        const uint32_t tailLevel = texture.hardware.isLinear() ? 0 : texture.firstMipInTail(true);
        if (texture.requestedSparsePageSize < kTileBytes || level > tailLevel || !hasImage(texture, level, slice)) {
            return std::nullopt;
        }
        return LevelPages(texture, narrow<uint32_t>(level), narrow<uint32_t>(slice), level == tailLevel);
    }

    uint32_t pagesPerTile() const { return texture_.requestedSparsePageSize / kTileBytes; }

    /// The size of a region after it is clipped to the level. All numbers are in tiles.
    NYQSize clip(NYQOrigin origin, NYQSize size) const {
        const auto clipAxis = [](uint64_t start, uint64_t length, uint64_t extent) {
            return std::min(length, extent - std::min(start, extent));
        };
        const uint32_t columns = divideRoundingUp(pageColumns_, isTail_ ? pagesPerTile() : tileSide());
        return {clipAxis(origin.x, size.width, columns),
                clipAxis(origin.y, size.height, divideRoundingUp(pageRows_, tileSide())),
                texture_.hardware.is3D() ? clipAxis(origin.z, size.depth, texture_.levelDepth(level_)) : 1};
    }

    /// Whether the tile exists. Some tiles are missing in the mip tail of a 3D texture, whose smaller levels don't
    /// reach every depth slice.
    bool hasTile(NYQOrigin tile) const {
        if (!isTail_ || !texture_.hardware.is3D()) {
            return true;
        }
        uint32_t end = level_;
        while (end < texture_.layoutLevelCount && tile.z < texture_.levelDepth(end)) {
            ++end;
        }
        const uint64_t bytes = texture_.getLevelOffset(end) - texture_.getLevelOffset(level_);
        return end == texture_.layoutLevelCount || tile.x * texture_.requestedSparsePageSize < bytes;
    }

    /// The page's index in the texture. Nothing if the page lies outside the level, as pages of its last tiles can.
    std::optional<uint32_t> pageIndex(TilePage at) const {
        const auto x = narrow<uint32_t>(at.tile.x);
        const auto y = narrow<uint32_t>(at.tile.y);
        const auto evenBits = [](uint32_t bits) { return (bits & 1) | (bits >> 1 & 2); };
        const uint32_t column = isTail_ ? x * pagesPerTile() + at.page : x * tileSide() + evenBits(at.page);
        const uint32_t row = isTail_ ? 0 : y * tileSide() + evenBits(at.page >> 1);
        if (column >= pageColumns_ || row >= pageRows_) {
            return std::nullopt;
        }
        const bool is3D = texture_.hardware.is3D();
        const uint64_t offset = texture_.getOffset(TextureLayout::View::GPU, is3D ? 0 : slice_, level_,
                                                   is3D ? narrow<uint32_t>(at.tile.z) : 0, 0);
        return narrow<uint32_t>(offset / kTileBytes + pageInLevel(column, row));
    }

private:
    LevelPages(const TextureLayout& texture, uint32_t level, uint32_t slice, bool isTail)
        : texture_(texture), level_(level), slice_(slice), isTail_(isTail) {
        if (isTail) {
            // The mip tail reaches to the end of the slice, but applications map at most tailSize() bytes of it.
            const uint64_t rest = texture.hardware.isLinear() ? texture.getPlaneSize(0, false)
                                                              : texture.getMipmapSize() - texture.getLevelOffset(level);
            const uint64_t bytes = std::min(rest, texture.tailSize(true));
            pageColumns_ = narrow<uint32_t>(divideRoundingUp(bytes, kTileBytes));
        } else if (const std::optional<TileGrid> grid = texture.levelGrid(level)) {
            pageColumns_ = grid->tilesPerRow;
            pageRows_ = grid->tileRows;
        } else {
            pageColumns_ = divideRoundingUp(texture.levelSizeInBlocks(level).width, texture.sparseTileSize.width);
            pageRows_ = divideRoundingUp(texture.levelSizeInBlocks(level).height, texture.sparseTileSize.height);
        }
    }

    uint32_t tileSide() const { return 1u << floorLog2(pagesPerTile()) / 2; }

    uint64_t pageInLevel(uint32_t column, uint32_t row) const {
        if (isTail_ || texture_.isLevelTiled(level_)) {
            return uint64_t{row} * pageColumns_ + column;
        }
        // The whole level is in Morton order, so the index of a page's first element tells how many pages precede it.
        const BlockSize page = texture_.sparseTileSize;
        const MortonOrder order(texture_.addressingShape(level_));
        return order.index(column * page.width, row * page.height) / (page.width * page.height);
    }

    const TextureLayout& texture_;
    uint32_t level_;
    uint32_t slice_;
    bool isTail_;
    uint32_t pageColumns_ = 0;
    uint32_t pageRows_ = 1;
};

void forEachPage(NYQSize tiles, uint32_t pagesPerTile, auto visit) {
    for (uint64_t z = 0; z < tiles.depth; ++z) {
        for (uint64_t y = 0; y < tiles.height; ++y) {
            for (uint64_t x = 0; x < tiles.width; ++x) {
                for (uint32_t page = 0; page < pagesPerTile; ++page) {
                    visit(TilePage{{x, y, z}, page});
                }
            }
        }
    }
}

void appendPage(SparsePageRuns& runs, bool map, uint32_t source, uint32_t destination) {
    if (!runs.empty() && runs.back().sourcePage + runs.back().pageCount == source &&
        runs.back().destinationPage + runs.back().pageCount == destination) {
        ++runs.back().pageCount;
    } else {
        runs.push_back({map, source, 1, destination});
    }
}

/// The region's size in tiles, clipped to the level. Reports a region outside the level. Empty for all levels of the
/// mip tail but the first, which stands for the whole tail.
NYQSize tilesIn(const TextureLayout& texture, const std::optional<LevelPages>& pages, NYQOrigin origin, NYQSize size,
                uint64_t level, uint64_t slice) {
    const NYQSize tiles = pages ? pages->clip(origin, size) : NYQSize{};
    if (!isEmpty(size) && (pages ? isEmpty(tiles) : !hasImage(texture, level, slice))) {
        reportMappingOutside(origin, slice, level);
    }
    return tiles;
}

}  // namespace

SparsePageRuns pageRunsOfUpdate(const TextureLayout& texture,
                                const NYQ4UpdateSparseTextureMappingOperation& operation) {
    SparsePageRuns runs;
    const auto level = LevelPages::of(texture, operation.textureLevel, operation.textureSlice);
    const NYQRegion& region = operation.textureRegion;
    const NYQSize tiles =
        tilesIn(texture, level, region.origin, region.size, operation.textureLevel, operation.textureSlice);
    if (!level || operation.mode > NYQSparseMappingMode::Unmap) {
        return runs;
    }
    uint32_t heapPage = static_cast<uint32_t>(operation.heapOffset) * level->pagesPerTile();
    forEachPage(tiles, level->pagesPerTile(), [&](TilePage at) {
        const TilePage place = at.from(region.origin);
        if (!level->hasTile(place.tile)) {
            return;
        }
        if (const std::optional<uint32_t> page = level->pageIndex(place)) {
            appendPage(runs, operation.mode == NYQSparseMappingMode::Map, heapPage, *page);
        }
        ++heapPage;
    });
    return runs;
}

const NYQTexture& wholeTexture(const NYQTexture& texture, uint64_t& level, uint64_t& slice) {
    if (!texture.parentTexture()) {
        return texture;
    }
    level += texture.parentRelativeLevel();
    slice += texture.parentRelativeSlice();
    return *texture.parentTexture();
}

void reportMappingOutside(NYQOrigin tile, uint64_t slice, uint64_t level) {
    sys::reportFailure("A sparse mapping outside its texture has no effect: it begins at tile (%" PRIu64 ", %" PRIu64
                       ", %" PRIu64 ") of slice %" PRIu64 ", level %" PRIu64,
                       tile.x, tile.y, tile.z, slice, level);
}

bool checkHeapPages(const NYQHeap* heap, uint64_t firstPage, uint64_t pageCount, const TextureLayout& texture) {
    constexpr char kCall[] = "A texture mapping";
    if (!checkObject(heap, "heap", kCall)) {
        return false;
    }
    if (heap->type() == NYQHeapType::Sparse ||
        static_cast<const TravikNyxelHeap*>(heap)->backing().resourceArgs().pageSize < texture.sparsePageSize) {
        sys::reportFailure("%s has no effect: it needs a Placement heap with a sparsePageSize of at least %lu KiB",
                           kCall, texture.requestedSparsePageSize / KiB);
        return false;
    }
    return checkRange(firstPage, pageCount, heap->size() / texture.requestedSparsePageSize, "pages in the heap", kCall);
}

SparsePageRuns pageRunsOfCopy(const TextureLayout& source, const TextureLayout& destination,
                              const NYQ4CopySparseTextureMappingOperation& operation) {
    SparsePageRuns runs;
    const auto from = LevelPages::of(source, operation.sourceLevel, operation.sourceSlice);
    const auto to = LevelPages::of(destination, operation.destinationLevel, operation.destinationSlice);
    const NYQRegion& region = operation.sourceRegion;
    const NYQSize inSource =
        tilesIn(source, from, region.origin, region.size, operation.sourceLevel, operation.sourceSlice);
    NYQSize tiles = tilesIn(destination, to, operation.destinationOrigin, inSource, operation.destinationLevel,
                            operation.destinationSlice);
    if (!from || !to) {
        return runs;
    }
    tiles.depth = std::min(tiles.depth, inSource.depth);
    forEachPage(tiles, from->pagesPerTile(), [&](TilePage at) {
        const std::optional<uint32_t> sourcePage = from->pageIndex(at.from(region.origin));
        const std::optional<uint32_t> destinationPage = to->pageIndex(at.from(operation.destinationOrigin));
        if (sourcePage && destinationPage) {
            appendPage(runs, false, *sourcePage, *destinationPage);
        }
    });
    return runs;
}

}  // namespace ZQV
