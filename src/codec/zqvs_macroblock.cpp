/*
 * Lays out a macroblock's subblocks and walks them one at a time, in either direction. The
 * constructor picks the list of positions, whose order is also that of the headers. Stored
 * subblocks are packed without gaps, so the start of one is known only from the sizes of those
 * before it, and the walks keep a running total for that.
 */
#include "codec/zqvs_macroblock.h"

namespace ZQV::VantorCompressionGen2 {
namespace {

template <uint8_t kColumns, uint8_t kRows>
constexpr auto kRowByRow = [] {
    std::array<Position, kColumns * kRows> positions;
    for (unsigned i = 0; i < positions.size(); ++i) {
        // The column runs fastest: with 2 columns, index 5 becomes x = 1, y = 2.
        positions[i] = {static_cast<uint8_t>(i % kColumns), static_cast<uint8_t>(i / kColumns)};
    }
    return positions;
}();

/// The last one is always the bottom right corner.
std::span<const Position> subblockPositions(const CompressorConfig& config) {
    // Goes down before it goes right within each 2 by 2 block, upper block first. It is static
    // because the returned span points into it.
    static constexpr Position kColumnFirst[] = {{0, 0}, {0, 1}, {1, 0}, {1, 1}, {0, 2}, {0, 3}, {1, 2}, {1, 3}};
    if (config.order == SubblockOrder::Raster) {
        return kRowByRow<2, 4>;
    }
    if (config.order == SubblockOrder::Tile) {
        return kRowByRow<4, 8>;
    }
    return config.samples == 2 ? kSampleOffsets : kColumnFirst;
}

}  // namespace

Macroblock::Macroblock(const CompressorConfig& config)
    : format{config.pixelClass, LossyFormat::find(config.pixelClass, config.footprint), config.componentType},
      samples(config.samples),
      positions(subblockPositions(config)),
      subblock(SubblockShape::sizeInPixels(config.samples)),
      pixelBytes(pixelFormatInfo(config.pixelClass).sampleBytes * samples) {}

StoredSubblock SubblockWalk::compress(size_t index, const uint8_t* rows, Extent valid, uint8_t* data) const {
    const Position position = macroblock_.positions[index];
    const Extent part = macroblock_.validPartOf(position, valid);
    // A subblock wholly outside the valid pixels takes no bytes. Returning here also means that no
    // pointer is formed to rows the caller may not have.
    if (part == Extent{}) {
        return {kZeroHeader, 0};
    }
    const uint8_t* pixels = rows + grid_.offsetOf(position);
    announceRowsAhead<false>(pixels, stride_, part.height);
    SubblockSamples samples;
    const Coverage coverage = shape_.gather(pixels, stride_, part, samples.bytes);
    return coder_.compressSubblock(macroblock_.format, samples, coverage, data);
}

[[gnu::flatten]] size_t SubblockWalk::compressAll(const uint8_t* rows, Extent valid, uint8_t* headers,
                                                  uint8_t* slot) const {
    size_t used = 0;
    for (size_t i = 0; i < macroblock_.positions.size(); ++i) {
        // Sizes of 20, 0 and 33 bytes put the first three subblocks at offsets 0, 20 and 20, and
        // the fourth at 53.
        const StoredSubblock stored = compress(i, rows, valid, slot + used);
        headers[i] = stored.header;
        used += stored.bytes;
    }
    return used;
}

size_t SubblockWalk::storeUncompressed(const uint8_t* rows, Extent valid, uint8_t* headers, uint8_t* slot) const {
    const PixelFormatInfo& info = pixelFormatInfo(macroblock_.format.pixelClass);
    uint8_t* data = slot;
    for (const Position position : macroblock_.positions) {
        const Extent part = macroblock_.validPartOf(position, valid);
        if (part == Extent{}) {
            *headers++ = kZeroHeader;
            continue;
        }
        const uint8_t* pixels = rows + grid_.offsetOf(position);
        // Classes held in words need the coder to write their stored form. For the others, gather
        // writes it straight into the slot.
        if (info.heldInWords) {
            SubblockSamples samples;
            shape_.gather(pixels, stride_, part, samples.bytes);
            coder_.writeUncompressedSubblock(macroblock_.format.pixelClass, samples, data);
        } else {
            shape_.gather(pixels, stride_, part, data);
        }
        *headers++ = info.rawCode;
        // A subblock that is only partly valid takes the full size too.
        data += info.rawBytes;
    }
    return data - slot;
}

size_t SubblockWalk::decompress(size_t index, uint8_t header, std::span<const uint8_t> data, uint8_t* rows) const {
    SubblockSamples samples;
    const size_t bytes = coder_.decompressSubblock(macroblock_.format, header, data, samples);
    // Writes the whole subblock without clipping, so the rows need room for the full macroblock.
    shape_.scatter(samples.bytes, rows + grid_.offsetOf(macroblock_.positions[index]), stride_);
    return bytes;
}

// On entry, used must be the total size of the subblocks before index; the result includes it.
size_t SubblockWalk::decompressFrom(size_t index, const uint8_t* headers, std::span<const uint8_t> slot, size_t used,
                                    uint8_t* rows) const {
    for (; index < macroblock_.positions.size(); ++index) {
        // The subspan call needs used to stay within the slot, so the coder must not report more
        // bytes than it was given.
        used += decompress(index, headers[index], slot.subspan(used), rows);
    }
    return used;
}

}  // namespace ZQV::VantorCompressionGen2
