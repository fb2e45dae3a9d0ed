/*
 * Builds the placement of a level's macroblock headers and data slots for twiddled, tiled and
 * interchange memory. Each factory gives the constructor the level's shape, which orders the
 * headers, and the shape of a group, inside which the data slots are ordered, together with the
 * distances between groups and between rows of groups.
 */
#include "texture/compressed/zqvs_macroblock_addressing.h"

#include "support/zqvs_diagnostics.h"

namespace ZQV {
namespace {

// Rounds up so that partly filled macroblocks at the edges count too: 100 pixels take 7
// macroblocks of 16.
TileShape inMacroblocks(const VantorCompressionGen2::Compressor& codec, uint32_t width, uint32_t height) {
    return TileShape::covering(divideRoundingUp(width, codec.macroblockWidth()),
                               divideRoundingUp(height, codec.macroblockHeight()));
}

}  // namespace

// The GPU stores headers in `kColumnFirst` Morton order, and macroblock data too, unless pixels have two samples.
MacroblockAddressing::MacroblockAddressing(const Compressor& codec, TileShape level, TileShape group,
                                           uint64_t groupBytes, uint64_t groupRowBytes)
    : headerOrder_(level),
      slotOrder_(group, codec.config().samples == 2 ? MortonOrder::kRowFirst : MortonOrder::kColumnFirst),
      group_(group),
      groupBytes_(groupBytes),
      groupRowBytes_(groupRowBytes),
      headerBytes_(codec.headerBytes()),
      slotBytes_(codec.slotBytes()) {}

MacroblockAddressing MacroblockAddressing::twiddled(const Compressor& codec, uint32_t width, uint32_t height) {
    const TileShape level = inMacroblocks(codec, width, height);
    // The whole level is one group, so there is no distance to a next one.
    return {codec, level, level, 0, 0};
}

MacroblockAddressing MacroblockAddressing::tiled(const Compressor& codec, uint32_t width, uint32_t height,
                                                 const TileGrid& tiles) {
    // A tile is smaller than a macroblock only if the whole level is smaller, too. Such levels are not compressed.
    ZQV_ASSERT(tiles.tile.width() >= codec.macroblockWidth() && tiles.tile.height() >= codec.macroblockHeight());
    return {codec, inMacroblocks(codec, width, height), inMacroblocks(codec, tiles.tile.width(), tiles.tile.height()),
            tiles.tileBytes, tiles.tilesPerRow * tiles.tileBytes};
}

std::optional<MacroblockAddressing> MacroblockAddressing::interchange(const Compressor& codec, uint32_t width,
                                                                      uint32_t height, uint64_t stride) {
    // A row of slots must fit in the stride, or it would overlap the next row.
    if (divideRoundingUp(width, codec.macroblockWidth()) * codec.slotBytes() > stride) {
        return std::nullopt;
    }
    // Each slot is a group of its own, so data runs row by row while headers stay in Morton order.
    return MacroblockAddressing(codec, inMacroblocks(codec, width, height), TileShape{}, codec.slotBytes(), stride);
}

}  // namespace ZQV
