// Codes whole macroblocks of the most common pixel formats, several subblocks at once. See docs/compression.md.
#pragma once

#include "codec/format/zqvs_macroblock.h"

namespace ZQV::VantorCompressionGen2 {

/// `Compressor` documents these functions. Their arguments must fit registers: loading a span from the stack would
/// stall.
struct AbreastCoder {
    /// Null if this processor or `CodecClass` needs `SingleCoder`.
    static const AbreastCoder* find(CodecClass pixelClass);

    size_t (*compressMacroblock)(const Macroblock& macroblock, const uint8_t* rows, size_t stride, Extent valid,
                                 uint8_t* headers, uint8_t* slot);
    size_t (*decompressMacroblock)(const Macroblock& macroblock, uint8_t* rows, size_t stride, const uint8_t* headers,
                                   std::span<const uint8_t> slot);

private:
    template <unsigned kLaneBits>
    static const AbreastCoder* findFor(CodecClass pixelClass);
};

template <>
const AbreastCoder* AbreastCoder::findFor<8>(CodecClass pixelClass);
template <>
const AbreastCoder* AbreastCoder::findFor<16>(CodecClass pixelClass);

inline const AbreastCoder* AbreastCoder::find(CodecClass pixelClass) {
    return (pixelFormatInfo(pixelClass).laneBytes > 1 ? findFor<16> : findFor<8>)(pixelClass);
}

}  // namespace ZQV::VantorCompressionGen2
