// Codes one subblock in stored order, in the form that suits it: zero, constant, raw, lossless or lossy.
#pragma once

#include "codec/format/zqvs_subblock_header.h"

namespace ZQV::VantorCompressionGen2 {

/// The functions for one lane width on this processor.
struct SubblockKernels {
    static const SubblockKernels& find(CodecClass pixelClass);

    /// `data` must have room for a raw subblock, or for a lossy one at a lossy footprint.
    StoredSubblock (*compressSubblock)(const SubblockFormat& format, const SubblockSamples& samples, Coverage coverage,
                                       uint8_t* data);
    StoredSubblock (*writeUncompressedSubblock)(CodecClass pixelClass, const SubblockSamples& samples, uint8_t* data);
    /// `data` is the rest of the slot. Returns the number of bytes used.
    size_t (*decompressSubblock)(const SubblockFormat& format, uint8_t header, std::span<const uint8_t> data,
                                 SubblockSamples& samples);
};

}  // namespace ZQV::VantorCompressionGen2
