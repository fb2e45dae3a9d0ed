// The sizes and offsets of the levels inside one slice.
#include "texture/zqvs_texture_layout.h"

namespace ZQV {
namespace {

/// How many tiles of memory are reserved for a level, given the columns and rows of tiles in level 0.
uint32_t tilesOfLevel(uint32_t columns, uint32_t rows, uint32_t level) {
    // The bits that the shift drops show whether the level ends in a partly filled column or row
    // of tiles.
    const bool partialColumn = (columns & lowBits(level)) != 0;
    const bool partialRow = (rows & lowBits(level)) != 0;
    // The first term shifts the product and not each factor, so the sum can exceed the tiles that
    // the level covers. With 5 columns and 3 rows, level 1 gets 3 + 2 + 1 + 1 = 7 tiles, although
    // it covers only 3 x 2.
    return (columns * rows >> 2 * level) + (partialRow ? columns >> level : 0) + (partialColumn ? rows >> level : 0) +
           (partialColumn && partialRow);
}

}  // namespace

TileShape TextureLayout::paddedShape() const {
    const BlockSize size = levelSizeInBlocks(0);
    return TileShape::covering(size.width, size.height);
}

/// In tiled order, each level halves the number of blocks and rounds up. Other orders halve the pixels.
BlockSize TextureLayout::tiledLevelSize(uint32_t level) const {
    if (!format->isBlockCompressed()) {
        return levelSizeInBlocks(level);
    }
    // Starts from the blocks of level 0 and not from the level's pixels: 5 blocks become 3 in
    // level 1 and 2 in level 2.
    const BlockSize size = levelSizeInBlocks(0);
    return {divideRoundingUp(size.width, 1u << level), divideRoundingUp(size.height, 1u << level)};
}

// The tile that a level is divided into, chosen by the bits of an element, which a lossy level
// halves. Nothing if the level is narrower or lower than that tile, or if no tile exists for the
// element size; the level is then in Morton order as a whole.
std::optional<TileShape> TextureLayout::levelTile(uint32_t level, uint32_t plane) const {
    const std::optional<TileShape> tile = tileForElementBits(8 * elementBytes(plane) >> lossyShift(level));
    const BlockSize size = tiledLevelSize(level);
    return tile && size.width >= tile->width() && size.height >= tile->height() ? tile : std::nullopt;
}

// Decides between the level's real size in blocks and the padded size of level 0, halved once per
// level. The two can differ for compressed blocks, because one rounds the level's pixels up to
// blocks and the other halves a power of two.
BlockSize TextureLayout::addressingSize(uint32_t level) const {
    const bool padded = hardware.isTwiddled()
                            ? format->has(TextureFormat::kASTC)
                            : hardware.isTiled() && format->isBlockCompressed() && !isLevelTiled(level);
    const TileShape shape = paddedShape().atLevel(level);
    return padded ? BlockSize{shape.width(), shape.height()} : levelSizeInBlocks(level);
}

TileShape TextureLayout::addressingShape(uint32_t level) const {
    const BlockSize size = addressingSize(level);
    return TileShape::covering(size.width, size.height);
}

std::optional<TileGrid> TextureLayout::levelGrid(uint32_t level) const {
    if (packedNPOT) {
        const BlockSize size = levelSizeInBlocks(level);
        return packedPlanes[0].grid(size.width, size.height, addressingShape(level));
    }
    if (!isLevelTiled(level)) {
        return std::nullopt;
    }
    // Has a value here, since isLevelTiled() has just asked for the same tile.
    const TileShape tile = *levelTile(level, 0);
    const BlockSize size = tiledLevelSize(level);
    return TileGrid{tile, divideRoundingUp(size.width, tile.width()), divideRoundingUp(size.height, tile.height()),
                    kTileBytes};
}

// Adds up levels that are each in Morton order as a whole. `first` is the shape of `firstLevel`,
// not of level 0, so shapes are halved relative to it, while lossy compression still goes by the
// absolute level.
uint64_t TextureLayout::sumLevelSizesTwiddled(TileShape first, uint32_t plane, uint32_t firstLevel,
                                              uint32_t endLevel) const {
    uint64_t total = 0;
    for (uint32_t level = firstLevel; level < endLevel; ++level) {
        const uint64_t size = first.atLevel(level - firstLevel).elements() * elementBytes(plane) >> lossyShift(level);
        // In a sparse texture, a level of at least a page starts and ends on page boundaries, and
        // smaller ones share pages. With 16 KiB pages and 4-byte elements, 64 x 64 fills one page,
        // while 32 x 32 takes 4096 bytes and gets only the level alignment.
        total += alignUp(size, isSparse() && size >= sparsePageSize ? sparsePageSize : kLevelAlignment);
    }
    return total;
}

uint64_t TextureLayout::sumLevelSizesTiled(uint32_t plane, uint32_t endLevel) const {
    const BlockSize base = levelSizeInBlocks(0);
    uint64_t total = 0;
    for (uint32_t level = 0; level < endLevel; ++level) {
        const std::optional<TileShape> tile = levelTile(level, plane);
        // The first level without a tile ends the tiled part. It and all later levels are summed
        // in Morton order, starting from this level's own shape.
        if (!tile) {
            const BlockSize size = tiledLevelSize(level);
            return total + sumLevelSizesTwiddled(TileShape::covering(size.width, size.height), plane, level, endLevel);
        }
        // Columns and rows are counted in level 0 and scaled down by tilesOfLevel(). They are
        // computed anew for each level because the tile can change where lossy compression ends.
        const uint32_t columns = divideRoundingUp(base.width, tile->width());
        total += uint64_t{kTileBytes} * tilesOfLevel(columns, divideRoundingUp(base.height, tile->height()), level);
    }
    return total;
}

uint64_t TextureLayout::sumLevelSizesPacked(uint32_t plane, uint32_t endLevel) const {
    const zqvsTwiddledBlockInfo& info = packedPlanes[plane];
    uint64_t total = 0;
    // Once false, it stays false, so the sum must start at level 0 even if only a later level's
    // offset is wanted.
    bool inTiles = true;
    for (uint32_t level = 0; level < endLevel; ++level) {
        const TileShape padded = info.padded.atLevel(level);
        const uint32_t columns = levelExtentInBlocks(info.width, level, info.blockWidth);
        const uint32_t rows = levelExtentInBlocks(info.height, level, info.blockHeight);
        const TileGrid grid =
            info.grid(columns, rows, info.paddedAddressing ? padded : TileShape::covering(columns, rows));
        const uint64_t tiledSize = grid.tileBytes * grid.tilesPerRow * grid.tileRows;
        const uint64_t paddedSize = alignUp(padded.elements() * info.bytesPerPixel, kLevelAlignment);
        // Levels are stored in tiles until that takes a third more memory than padding the level's sides to powers of
        // two. From then on, all levels are padded.
        inTiles = inTiles && 4 * paddedSize / 3 > tiledSize;
        // For a padded size of 65536 bytes the limit is 87381: a grid of 81920 bytes stays in
        // tiles, but one of 98304 switches this level and the rest to padding.
        total += inTiles ? tiledSize : paddedSize;
    }
    return total;
}

// A level starts where the sizes of all larger levels end. Passing the number of levels therefore
// gives the size of the whole chain, which computeMipmapSize() relies on.
uint64_t TextureLayout::getLevelOffset(uint32_t level, uint32_t plane, View view) const {
    if (packedNPOT && view == View::CPU) {
        return sumLevelSizesPacked(plane, level);
    }
    return hardware.isTiled() ? sumLevelSizesTiled(plane, level)
                              : sumLevelSizesTwiddled(paddedShape(), plane, 0, level);
}

uint64_t TextureLayout::computeMipmapSize(uint32_t plane, View view) const {
    if (hardware.hasRowStride()) {
        return 0;
    }
    // Counts every level that has room in the slice, not just those the texture exposes, so that
    // the pitch between slices includes them.
    uint64_t size = getLevelOffset(layoutLevelCount, plane, view);
    if (packedNPOT) {
        size = alignUp(size, surfaceOffsetAlignment());
    }
    // Rounding large layers to whole tiles keeps each slice on a tile boundary when the base
    // address is on one. getBaseAlignment() applies the same size threshold.
    const bool isLayered = hardware.hasSlices() && !hardware.isYUV();
    const bool largeLayers = isLayered && size >= kTileBytes && metadataType != eZQVTextureMetadataType::Compression;
    return largeLayers ? alignUp(size, kTileBytes) : size;
}

}  // namespace ZQV
