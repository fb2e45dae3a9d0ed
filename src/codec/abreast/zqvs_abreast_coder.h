// Codes whole macroblocks of the most common pixel classes. docs/compression.md describes how.
#pragma once

#include "codec/format/zqvs_macroblock.h"

namespace ZQV::VantorCompressionGen2 {

/// The functions that code whole macroblocks of a pixel class; see `Compressor` for what each does. All arguments fit
/// registers, because loading a span from the stack would stall the processor.
struct AbreastCoder {
    /// Null if the processor or the pixel class has no abreast coder.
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
