/*
 * Turns a texture's layout into the description by which the CPU reads and writes one compressed
 * level. The layout first yields a codec configuration, which must match an existing codec and
 * suit the pixel format. That codec's macroblock size then decides how the level is addressed. If
 * a step finds no match, the result is empty, so callers must check it before use.
 */
#include "texture/compressed/zqvs_compressed_level.h"

#include "platform/paneo/paneo.h"

namespace ZQV {
namespace {

using VantorCompressionGen2::Compressor;
using VantorCompressionGen2::CompressorConfig;
using VantorCompressionGen2::SubblockOrder;

CompressorConfig getCompressionCodecConfig(const TextureLayout& layout) {
    const ZQVTextureCompressionSettings settings = layout.settings;
    // Macroblocks are stored uncompressed only if the settings are not lossy and
    // kCompressCPUWrites is not set.
    CompressorConfig config{
        .pixelClass = formatForPixelFormat(layout.pixelFormat).codecClass,
        .samples = layout.sampleCount,
        .storeUncompressed =
            !settings.isLossy() && !ZQVTextureCompressionSettings::kCompressCPUWrites.get(settings.word),
        .footprint = settings.footprint(),
        .componentType = layout.format->compressionComponentType,
    };
    if (layout.hardware.isInterchange()) {
        const bool largeTiles = layout.interchangeTile().width == InterchangeTiledMemory::kLargeTileExtent;
        config.samples = 1;
        config.order = largeTiles ? SubblockOrder::Tile : SubblockOrder::Raster;
    }
    return config;
}

/// Whether the codec serves the texture's format in this memory order and with this footprint.
bool servesFormat(const CompressorConfig& config, const TextureLayout& layout) {
    // Not `layout.format`, which in interchange order only says how the GPU reads the pixels.
    const TextureFormat& format = formatForPixelFormat(layout.pixelFormat);
    // In interchange order, the format's flag for the tile size decides alone, and the footprint
    // is not looked at.
    if (config.order != SubblockOrder::ZOrder) {
        return format.has(config.order == SubblockOrder::Tile ? TextureFormat::kCodecLargeTile
                                                              : TextureFormat::kCodecSmallTile);
    }
    if (config.footprint == ZQVTextureFootprint::Lossless) {
        return true;
    }
    // Footprints other than Lossless need a layout that is not twiddled, and Percent50 also needs
    // the format's own flag.
    return !layout.hardware.isTwiddled() &&
           (config.footprint != ZQVTextureFootprint::Percent50 || format.has(TextureFormat::kCodecLossy50));
}

std::optional<MacroblockAddressing> makeMacroblockAddressing(const TextureLayout& layout, uint32_t level,
                                                             const Compressor& codec) {
    const uint32_t width = layout.levelWidth(level);
    const uint32_t height = layout.levelHeight(level);
    if (layout.hardware.isInterchange()) {
        // A surface has room for one macroblock header per tile, so a tile must not hold several macroblocks.
        const auto tile = layout.interchangeTile();
        if (tile.width > codec.macroblockWidth() || tile.height > codec.macroblockHeight()) {
            return std::nullopt;
        }
        return MacroblockAddressing::interchange(codec, width, height, layout.getStride());
    }
    // Tiled addressing needs a level that can hold a whole tile. A smaller level, or one without a
    // grid, is addressed as a single Morton-ordered block.
    const std::optional<TileGrid> tiles = layout.levelGrid(level);
    return tiles && TileShape::covering(width, height).contains(tiles->tile)
               ? MacroblockAddressing::tiled(codec, width, height, *tiles)
               : MacroblockAddressing::twiddled(codec, width, height);
}

/// Whether the codec must work on copies of macroblocks: if the surface is uncached or has an unknown cache mode.
bool shouldStageDataSlots(const PaneoSurface* surface) {
    constexpr uint32_t kModeMask = 0xF00;
    constexpr uint32_t kFirstStagedExtension = 0x600;
    // Only bits 8 to 11 count, and a texture without a surface has mode 0. A masked mode of 0x700
    // is staged because it is not below 0x600, while 0x500 would be staged only if it equals
    // Inhibit.
    const uint32_t mode = surface ? toUnderlying(PaneoGetCacheMode(*surface)) & kModeMask : 0;
    return mode == toUnderlying(PaneoCacheMode::Inhibit) || mode >= kFirstStagedExtension;
}

}  // namespace

std::optional<CompressedLevel> describeCompressedLevel(const TextureLayout& layout, uint32_t level,
                                                       sys::WorkQueue& partialMacroblockAccessQueue) {
    const CompressorConfig config = getCompressionCodecConfig(layout);
    const std::optional<Compressor> codec = Compressor::find(config);
    if (!codec || !servesFormat(config, layout)) {
        return std::nullopt;
    }
    const std::optional<MacroblockAddressing> addressing = makeMacroblockAddressing(layout, level, *codec);
    if (!addressing) {
        return std::nullopt;
    }
    // The result keeps a pointer to the queue, so the queue must outlive each use of the
    // description.
    return CompressedLevel{
        .codec = *codec,
        .width = layout.levelWidth(level),
        .height = layout.levelHeight(level),
        .addressing = *addressing,
        .stagesDataSlots = shouldStageDataSlots(layout.surface),
        .partialMacroblockAccessQueue = &partialMacroblockAccessQueue,
    };
}

}  // namespace ZQV
