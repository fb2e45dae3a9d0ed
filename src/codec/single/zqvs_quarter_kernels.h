// Encodes and decodes the quarters of a lossy subblock, whatever the sample count and subblock order.
#pragma once

#include "codec/format/zqvs_lossy_format.h"
#include "codec/format/zqvs_subblock.h"

namespace ZQV::VantorCompressionGen2 {

/// A quarter's samples in stored order. Each component is in the low bits of its number; one that the class lacks is 0.
using QuarterSamples = std::array<PerComponent<uint32_t>, kRegionSamples>;
using SubblockQuarters = std::array<QuarterSamples, kRegions>;

/// Writes all quarters from the covered samples. Returns a bit for each quarter that uses the fallback.
uint8_t compressLossyCompressedSubblockDQuad(const LossyFormat& format, eZQVTextureFormatComponentType type,
                                             const SubblockQuarters& quarters, Coverage coverage, uint8_t* data);

/// `data` starts with the quarter. Any bytes are safe.
void decompressLossyCompressedSubblockDQuad(const LossyFormat& format, eZQVTextureFormatComponentType type,
                                            std::span<const uint8_t> data, QuarterSamples& samples);
void decompressLossyCompressedSubblockFallback(const LossyFormat& format, eZQVTextureFormatComponentType type,
                                               std::span<const uint8_t> data, QuarterSamples& samples);

}  // namespace ZQV::VantorCompressionGen2
