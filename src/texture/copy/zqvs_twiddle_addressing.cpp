/*
 * Builds the masks that turn x and y into element indices. In tiled layouts the x mask also has
 * all the bits above a tile, so a column that leaves one tile carries into the next; rows of tiles
 * are added through tileRowElements.
 */
#include "texture/copy/zqvs_twiddle.h"

namespace ZQV {

TwiddledAddressing TwiddledAddressing::plain(TileShape level) {
    const MortonOrder order(level);
    return {order.xMask(), order.yMask(), 0};
}

TwiddledAddressing TwiddledAddressing::tiled(const TileGrid& grid, TileShape level, uint32_t elementBytes) {
    const MortonOrder order(level.clampedTo(grid.tile));
    const uint64_t tileElements = grid.tileBytes / elementBytes;
    // Tiles of 4096 elements add every bit from bit 12 up to the x mask.
    return {order.xMask() | ~(tileElements - 1), order.yMask(), grid.tilesPerRow * tileElements};
}

std::optional<TwiddledAddressing> TwiddledAddressing::interchange(InterchangeTiledMemory::MacroblockInfo tile,
                                                                  uint32_t levelWidth) {
    using InterchangeTiledMemory::kSubblock;
    const TileShape shape = TileShape::covering(tile.width, tile.height);
    // Covering shapes have power-of-two sides, so other sizes differ here.
    if (shape.width() != tile.width || shape.height() != tile.height || !shape.contains(kSubblock)) {
        return std::nullopt;
    }
    // An element index has, from the low bits up: element in the subblock, subblock column and row, tile column.
    const uint64_t subblockRows = (shape.elements() - 1) & ~lowBits(shape.widthLog2 + kSubblock.heightLog2);
    // A 16 x 16 tile has subblock rows in bits 6 and 7, so its y mask is 10 + 192 = 202.
    const uint64_t yMask = MortonOrder(kSubblock).yMask() | subblockRows;
    return TwiddledAddressing{~yMask, yMask, divideRoundingUp(levelWidth, shape.width()) * shape.elements()};
}

}  // namespace ZQV
