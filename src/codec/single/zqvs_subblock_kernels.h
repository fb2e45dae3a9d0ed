// Codes one subblock, held in stored order, in whichever form suits it: zero, constant, raw, lossless or lossy.
#pragma once

#include "codec/format/zqvs_subblock_header.h"

namespace ZQV::VantorCompressionGen2 {

/// The kernels for one lane width on this processor.
struct SubblockKernels {
    static const SubblockKernels& find(CodecClass pixelClass);

    /// `data` has room for the raw size, or at a lossy footprint for the footprint.
    StoredSubblock (*compressSubblock)(const SubblockFormat& format, const SubblockSamples& samples, Coverage coverage,
                                       uint8_t* data);
    StoredSubblock (*writeUncompressedSubblock)(CodecClass pixelClass, const SubblockSamples& samples, uint8_t* data);
    /// `data` is the rest of the slot. Returns the bytes taken.
    size_t (*decompressSubblock)(const SubblockFormat& format, uint8_t header, std::span<const uint8_t> data,
                                 SubblockSamples& samples);
};

}  // namespace ZQV::VantorCompressionGen2
