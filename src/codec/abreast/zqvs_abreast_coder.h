// Codes whole macroblocks of the classes that people use most. docs/compression.md describes how.
#pragma once

#include "codec/format/zqvs_macroblock.h"

namespace ZQV::VantorCompressionGen2 {

struct AbreastCoder;

/// The coder that has several subblocks side by side, for classes whose components have up to 8 bits, and for those
/// that have up to 16. Null for others.
const AbreastCoder* findAbreastCoderOf8Bits(CodecClass pixelClass);
const AbreastCoder* findAbreastCoderOf16Bits(CodecClass pixelClass);

/// The same contracts as the members of `Compressor`. All arguments fit registers, because a processor waits for halves
/// of a span on the stack.
struct AbreastCoder {
    /// Null if the processor or the class has none.
    static const AbreastCoder* find(CodecClass pixelClass) {
        return (pixelFormatInfo(pixelClass).laneBytes > 1 ? findAbreastCoderOf16Bits
                                                          : findAbreastCoderOf8Bits)(pixelClass);
    }

    size_t (*compressMacroblock)(const Macroblock& macroblock, const uint8_t* rows, size_t stride, Extent valid,
                                 uint8_t* headers, uint8_t* slot);
    size_t (*decompressMacroblock)(const Macroblock& macroblock, uint8_t* rows, size_t stride, const uint8_t* headers,
                                   std::span<const uint8_t> slot);
};

}  // namespace ZQV::VantorCompressionGen2
