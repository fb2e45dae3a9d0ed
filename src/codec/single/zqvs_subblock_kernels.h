// Codes one subblock in the form that suits it: zero, constant, raw, lossless or lossy.
#pragma once

#include "codec/format/zqvs_subblock_header.h"

namespace ZQV::VantorCompressionGen2 {

/// Functions that compress or decompress a subblock. There is one set each for components of up to 8, 16 and 32 bits.
struct SubblockKernels {
    static const SubblockKernels& find(CodecClass pixelClass);

    /// `data` must have room for a raw subblock, or for a lossy one if `format` is lossy.
    StoredSubblock (*compressSubblock)(const SubblockFormat& format, const SubblockSamples& samples, Coverage coverage,
                                       uint8_t* data);
    StoredSubblock (*writeUncompressedSubblock)(CodecClass pixelClass, const SubblockSamples& samples, uint8_t* data);
    /// Returns the size of the compressed subblock, with which `data` starts, or 0 if it is damaged.
    size_t (*decompressSubblock)(const SubblockFormat& format, uint8_t header, std::span<const uint8_t> data,
                                 SubblockSamples& samples);
};

}  // namespace ZQV::VantorCompressionGen2
