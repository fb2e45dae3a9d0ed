/*
 * Splits a macroblock into its subblocks and passes the samples of each, gathered from the
 * picture's rows into one buffer, to the kernels for the pixel format. The streams lie in the slot
 * without gaps, so where one starts is the sum of the sizes before it, and decoding has to go in
 * the same order. Headers are kept apart from the data, one byte for each subblock.
 */
#include "codec/single/zqvs_single_coder.h"

namespace ZQV::VantorCompressionGen2 {

StoredSubblock SingleCoder::compress(size_t index, const uint8_t* rows, Extent valid, uint8_t* data) const {
    const Position position = macroblock_.positions[index];
    const Extent part = macroblock_.validPartOf(position, valid);
    // Nothing of it is inside the picture, so its pixels aren't read, and it takes a header but no
    // data.
    if (part == Extent{}) {
        return {kZeroHeader, 0};
    }
    const uint8_t* pixels = rows + grid_.offsetOf(position);
    prefetchRowsAhead<false>(pixels, stride_, part.height);
    SubblockSamples samples;
    const Coverage coverage = macroblock_.shape.gather(pixels, stride_, part, samples.bytes);
    return kernels_.compressSubblock(macroblock_.format, samples, coverage, data);
}

[[gnu::flatten]] size_t SingleCoder::compressAll(const uint8_t* rows, Extent valid, uint8_t* headers,
                                                 uint8_t* slot) const {
    size_t used = 0;
    for (size_t i = 0; i < macroblock_.positions.size(); ++i) {
        const StoredSubblock stored = compress(i, rows, valid, slot + used);
        headers[i] = stored.header;
        used += stored.bytes;
    }
    return used;
}

size_t SingleCoder::storeUncompressed(const uint8_t* rows, Extent valid, uint8_t* headers, uint8_t* slot) const {
    const PixelFormatInfo& info = pixelFormatInfo(macroblock_.format.pixelClass);
    uint8_t* data = slot;
    for (const Position position : macroblock_.positions) {
        const Extent part = macroblock_.validPartOf(position, valid);
        if (part == Extent{}) {
            *headers++ = kZeroHeader;
            continue;
        }
        const uint8_t* pixels = rows + grid_.offsetOf(position);
        // These formats have unused bits, which the kernel must squeeze out of the gathered
        // samples. For the others the gathered bytes are the raw form already and go straight to
        // the slot.
        if (info.heldIn16Bits) {
            SubblockSamples samples;
            macroblock_.shape.gather(pixels, stride_, part, samples.bytes);
            kernels_.writeUncompressedSubblock(macroblock_.format.pixelClass, samples, data);
        } else {
            macroblock_.shape.gather(pixels, stride_, part, data);
        }
        *headers++ = info.rawCode;
        data += info.rawBytes;
    }
    return data - slot;
}

size_t SingleCoder::decompress(size_t index, uint8_t header, std::span<const uint8_t> data, uint8_t* rows) const {
    SubblockSamples samples;
    const size_t bytes = kernels_.decompressSubblock(macroblock_.format, header, data, samples);
    macroblock_.shape.scatter(samples.bytes, rows + grid_.offsetOf(macroblock_.positions[index]), stride_);
    return bytes;
}

size_t SingleCoder::decompressFrom(size_t index, const uint8_t* headers, std::span<const uint8_t> slot, size_t used,
                                   uint8_t* rows) const {
    for (; index < macroblock_.positions.size(); ++index) {
        // A subblock that would need more than is left counts as damaged and adds 0, so `used`
        // can't pass the slot's end if it starts within it.
        used += decompress(index, headers[index], slot.subspan(used), rows);
    }
    return used;
}

}  // namespace ZQV::VantorCompressionGen2
