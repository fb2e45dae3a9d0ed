/*
 * Compresses pixels into a texture level that consists of two host buffers, one for headers and
 * one for data slots, and decompresses them again. The constructor picks the addressing from the
 * config's order and the tiling flag, then sizes both buffers with it. Writes, reads and the
 * copies of single macroblocks' bytes all go through that one level description, so they agree on
 * where a macroblock lies.
 */
#include "tests/support/plain_level.h"

namespace ZQV::VantorCompressionGen2 {
namespace {

MacroblockAddressing addressingOf(const Compressor& codec, Extent extent, bool isTiled) {
    if (codec.config().order != SubblockOrder::ZOrder) {
        // The division rounds down, so adding 2 leaves at least one spare slot per row. A width of
        // 100 with macroblocks 32 wide gives 3 + 2 = 5 slots for 4 macroblocks.
        const uint64_t stride = (extent.width / codec.macroblockWidth() + 2) * codec.slotBytes();
        return MacroblockAddressing::interchange(codec, extent.width, extent.height, stride).value();
    }
    if (!isTiled) {
        return MacroblockAddressing::twiddled(codec, extent.width, extent.height);
    }
    // A tile holds kTileBytes / slotBytes() macroblocks. Multiplying by a macroblock's area turns
    // that into the pixel count that standardTile() gets.
    const TileShape tile =
        standardTile(kTileBytes / codec.slotBytes() * codec.macroblockWidth() * codec.macroblockHeight());
    const TileGrid tiles{
        .tile = tile, .tilesPerRow = divideRoundingUp(extent.width, tile.width()), .tileBytes = kTileBytes};
    return MacroblockAddressing::tiled(codec, extent.width, extent.height, tiles);
}

CompressedLevel describeLevel(const Compressor& codec, Extent extent, bool isTiled) {
    return {codec, extent.width, extent.height, addressingOf(codec, extent, isTiled)};
}

}  // namespace

// The buffers' sizes come from the bottom right macroblock, so the addressing must give no other
// macroblock a higher offset. An empty extent has no such macroblock and is not allowed.
PlainLevel::PlainLevel(const CompressorConfig& config, Extent extent, bool isTiled, bool isStaged)
    : level(describeLevel(Compressor::find(config).value(), extent, isTiled)),
      macroblocks{divideRoundingUp(extent.width, level.codec.macroblockWidth()),
                  divideRoundingUp(extent.height, level.codec.macroblockHeight())},
      metadata(level.addressing.at(macroblocks.width - 1, macroblocks.height - 1).headerOffset() +
               level.codec.headerBytes()),
      data(level.addressing.at(macroblocks.width - 1, macroblocks.height - 1).dataSlotOffset() +
           level.codec.slotBytes()),
      image{data.data(), metadata.data()} {
    level.stagesDataSlots = isStaged;
    // The level gets a plain pointer. `queue` is declared before `level`, so it is created earlier
    // and destroyed later.
    level.partialMacroblockAccessQueue = queue.get();
}

void PlainLevel::write(const Pixels& pixels, unsigned x, unsigned y) {
    writeCompressedRegion2D(level, image, {x, y, pixels.extent.width, pixels.extent.height}, pixels.bytes.data(),
                            pixels.stride);
}

Pixels PlainLevel::read(Rect region) const {
    Pixels pixels(level.codec.config(), {region.width, region.height});
    readCompressedRegion2D(level, image, region, pixels.bytes.data(), pixels.stride);
    return pixels;
}

Bytes PlainLevel::headersOf(unsigned column, unsigned row) const {
    const uint8_t* first = &metadata[level.addressing.at(column, row).headerOffset()];
    return {first, first + level.codec.headerBytes()};
}

Bytes PlainLevel::slotOf(unsigned column, unsigned row) const {
    const uint8_t* first = &data[level.addressing.at(column, row).dataSlotOffset()];
    return {first, first + level.codec.slotBytes()};
}

}  // namespace ZQV::VantorCompressionGen2
