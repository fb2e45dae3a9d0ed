/*
 * Turns a mip level and a region of a sparse texture into a range of tiles and the index of the
 * level's first page-table entry. Both overloads of zqvCalcSparseInputs first call describeLevel,
 * which writes the level's layout to the request and returns its tile grid, and then store the
 * range. Page-table positions always follow from padded level sizes, whereas the tile grid and the
 * offsets in the tail follow `paddedAddressing`. Request fields that don't concern layout or range
 * are left untouched.
 */
#include "hardware/texture/zqvs_sparse_geometry.h"

#include "hardware/texture/zqvs_texture_format.h"

namespace ZQV {
namespace {

TileShape ownShape(const SparseGeometry& g, uint32_t level) {
    return TileShape::covering(levelExtentInBlocks(g.width, level, g.blockWidth),
                               levelExtentInBlocks(g.height, level, g.blockHeight));
}

// The two ways differ for sizes that aren't powers of two. A width of 65 is padded to 128, so
// level 1 is 64 wide if padded, but its own width is 32.
TileShape levelShape(const SparseGeometry& g, uint32_t level, bool padded) {
    return padded ? ownShape(g, 0).atLevel(level) : ownShape(g, level);
}

uint64_t tailBytesBefore(const SparseGeometry& g, uint32_t endLevel, bool padded) {
    uint64_t bytes = 0;
    for (uint32_t level = g.firstTailLevel; level < endLevel; ++level) {
        bytes += alignUp(g.bytesPerPixel * levelShape(g, level, padded).elements(), kLevelAlignment);
    }
    return bytes;
}

// Long, thin textures can need a second page. At 4 bytes per pixel, a 4096 x 1 texture whose tail
// starts at level 1 has tail levels of 8,192, 4,096, 2,048 and so on, down to several rounded up
// to 128 bytes. They add up to 16,896 bytes, more than 16 KiB.
bool tailTakesTwoPages(const SparseGeometry& g) {
    return g.levelCount >= 2 && tailBytesBefore(g, g.levelCount, true) > g.pageSize;
}

// Each level takes at least one entry. A 256 x 256 texture with 4 bytes per pixel and 16 KiB pages
// has 16, 4 and 1 pages in levels 0 to 2.
uint32_t pagesBefore(const SparseGeometry& g, uint32_t endLevel) {
    const uint64_t elementsPerPage = sparseTile(g.pageSize, g.bytesPerPixel).elements();
    uint64_t pages = 0;
    for (uint32_t level = 0; level < endLevel; ++level) {
        pages += divideRoundingUp(levelShape(g, level, true).elements(), elementsPerPage);
    }
    return narrow<uint32_t>(pages);
}

// Counting up to and including the first tail level gives the tail its first page. Rounding up
// makes each slice start at a new group of entries.
uint32_t entriesPerSlice(const SparseGeometry& g) {
    const uint32_t pages = pagesBefore(g, g.levelCount >= 2 ? g.firstTailLevel + 1 : 1) + tailTakesTwoPages(g);
    return alignUp(pages, SparsePageTable::kGroupEntries);
}

struct LevelTiles {
    TileShape tile;
    Rect whole;
    bool isSmall;  ///< The mip level is narrower or lower than a sparse tile.
    bool spills;
};

LevelTiles describeLevel(const SparseGeometry& g, uint32_t slice, uint32_t level, ZQVSparseTextureConstInputs& out) {
    const bool spills = level >= g.firstTailLevel && tailTakesTwoPages(g);
    // All tail levels share the tail's entries, so they are described as its first level.
    level = std::min(level, g.firstTailLevel);
    const TileShape shape = levelShape(g, level, g.paddedAddressing);
    const TileShape tile = reshapeTile(sparseTile(g.pageSize, g.bytesPerPixel), shape);
    const TileShape inTile = shape.clampedTo(tile);

    // The extra column bit lets column 1 address the tail's second page.
    out.tileBitsX = shape.widthLog2 - inTile.widthLog2 + spills;
    out.tileBitsY = shape.heightLog2 - inTile.heightLog2;
    out.sparseTileWidthLog2 = tile.widthLog2;
    out.sparseTileHeightLog2 = tile.heightLog2;
    out.squareTile = tile.widthLog2 == tile.heightLog2;
    out.pageIndexBase = entriesPerSlice(g) * slice + pagesBefore(g, level);
    out.elementBytes = narrow<uint8_t>(g.bytesPerPixel);

    // With padded addressing, the padding has tiles too: a width of 300 with tiles 64 wide gives 8
    // columns instead of 5.
    const uint32_t columns = g.paddedAddressing ? shape.width() : levelExtentInBlocks(g.width, level, g.blockWidth);
    const uint32_t rows = g.paddedAddressing ? shape.height() : levelExtentInBlocks(g.height, level, g.blockHeight);
    const Rect whole{0, 0, divideRoundingUp(columns, tile.width()), divideRoundingUp(rows, tile.height())};
    return {tile, whole, level >= g.firstTailLevelAlt, spills};
}

/// Converts `region`, in multiples of `unit`, to the sparse tiles that it touches. `whole` has all tiles of the level.
Rect touchedTiles(Rect region, TileShape unit, BlockSize tile, Rect whole) {
    // Starts round down and ends round up, in 64 bits so that the shift can't overflow. For units
    // of 64 and tiles of 128, a start of 3 and a width of 2 cover 192 to 320, which gives tiles 1
    // and 2.
    const auto first = [](uint64_t start, uint32_t unitLog2, uint32_t extent, uint32_t count) {
        return static_cast<uint32_t>(std::min<uint64_t>((start << unitLog2) / extent, count));
    };
    const auto end = [](uint64_t stop, uint32_t unitLog2, uint32_t extent, uint32_t count) {
        return static_cast<uint32_t>(std::min<uint64_t>(divideRoundingUp(stop << unitLog2, extent), count));
    };
    const uint32_t x = first(region.x, unit.widthLog2, tile.width, whole.width);
    const uint32_t y = first(region.y, unit.heightLog2, tile.height, whole.height);
    return {x, y, end(uint64_t{region.x} + region.width, unit.widthLog2, tile.width, whole.width) - x,
            end(uint64_t{region.y} + region.height, unit.heightLog2, tile.height, whole.height) - y};
}

void storeRange(Rect range, bool withSecondTailPage, ZQVSparseTextureConstInputs& out) {
    out.firstTileX = range.x;
    out.firstTileY = range.y;
    out.tileCountX = range.width + withSecondTailPage;
    out.tileCountY = range.height;
}

}  // namespace

// The caller counts in standard sparse tiles, but the level's grid may have reshaped ones, so the
// range is converted and cut off at the level's edge. For small levels without `wholeSmallLevels`,
// it is stored as given.
void zqvCalcSparseInputs(const SparseGeometry& geometry, uint32_t slice, uint32_t level, Rect tiles,
                         ZQVSparseTextureConstInputs& out, bool wholeSmallLevels) {
    const LevelTiles grid = describeLevel(geometry, slice, level, out);
    if (!grid.isSmall) {
        const TileShape standard = sparseTile(geometry.pageSize, geometry.bytesPerPixel);
        tiles = touchedTiles(tiles, standard, {grid.tile.width(), grid.tile.height()}, grid.whole);
    } else if (wholeSmallLevels) {
        tiles = grid.whole;
    }
    storeRange(tiles, grid.spills && wholeSmallLevels, out);
}

void zqvCalcSparseInputs(const SparseGeometry& geometry, uint32_t slice, uint32_t level, Rect pixels,
                         ZQVSparseTextureConstInputs& out) {
    const LevelTiles grid = describeLevel(geometry, slice, level, out);
    // The range isn't cut off at the level's edge here, so `pixels` must lie within the level.
    constexpr Rect kUnbounded{0, 0, UINT32_MAX, UINT32_MAX};
    const BlockSize tile{grid.tile.width() * geometry.blockWidth, grid.tile.height() * geometry.blockHeight};
    storeRange(grid.isSmall ? grid.whole : touchedTiles(pixels, {}, tile, kUnbounded), grid.spills, out);
}

// Gives 0 for the first tail level. If that level takes 4,096 bytes and the next 1,024, the third
// starts at 5,120.
uint64_t get_level_offset_within_tail(const SparseGeometry& geometry, uint32_t level) {
    return tailBytesBefore(geometry, level, geometry.paddedAddressing);
}

}  // namespace ZQV
