/*
 * Derives a macroblock's geometry from the compressor's configuration: a table of subblock
 * positions is picked first, and its last entry then gives the extent in pixels.
 */
#include "codec/format/zqvs_macroblock.h"

namespace ZQV::VantorCompressionGen2 {
namespace {

template <uint8_t kColumns, uint8_t kRows>
constexpr auto kRowByRow = [] {
    std::array<Position, kColumns * kRows> positions;
    for (unsigned i = 0; i < positions.size(); ++i) {
        // With 2 columns, index 5 becomes x = 1, y = 2.
        positions[i] = {static_cast<uint8_t>(i % kColumns), static_cast<uint8_t>(i / kColumns)};
    }
    return positions;
}();

/// Where a macroblock's subblocks are, in the order of the compressed data. The last is always at the bottom right.
std::span<const Position> subblockPositions(const CompressorConfig& config) {
    // Static, as the returned span still points here after the call.
    static constexpr Position kColumnFirst[] = {{0, 0}, {0, 1}, {1, 0}, {1, 1}, {0, 2}, {0, 3}, {1, 2}, {1, 3}};
    if (config.order == SubblockOrder::Raster) {
        return kRowByRow<2, 4>;
    }
    if (config.order == SubblockOrder::Tile) {
        return kRowByRow<4, 8>;
    }
    // Two samples: 4 by 2 subblocks of 4 x 4 pixels, so 16 x 8.
    return config.samples == 2 ? kSampleOffsets : kColumnFirst;
}

}  // namespace

// `extent` reads `positions` and `subblock`, so both must stay declared before it.
Macroblock::Macroblock(const CompressorConfig& config)
    : format{config.pixelClass, LossyFormat::find(config.pixelClass, config.footprint), config.componentType},
      samples(config.samples),
      positions(subblockPositions(config)),
      subblock(SubblockShape::sizeInPixels(config.samples)),
      extent{(positions.back().x + 1) * subblock.width, (positions.back().y + 1) * subblock.height},
      pixelBytes(pixelFormatInfo(config.pixelClass).sampleBytes * samples),
      shape(pixelBytes / samples, samples) {}

}  // namespace ZQV::VantorCompressionGen2
