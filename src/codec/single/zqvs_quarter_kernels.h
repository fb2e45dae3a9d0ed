// Codes the quarters of a lossy subblock. Sample count and subblock order make no difference here.
#pragma once

#include "codec/format/zqvs_lossy_format.h"
#include "codec/format/zqvs_subblock.h"

namespace ZQV::VantorCompressionGen2 {

/// In stored order. Each component lies in the low bits of its number; one that the class lacks is zero.
using QuarterSamples = std::array<PerComponent<uint32_t>, kRegionSamples>;
using SubblockQuarters = std::array<QuarterSamples, kRegions>;

/// Writes the quarters' bytes, from the covered samples. Returns a bit for each quarter that took the fallback.
uint8_t compressLossyCompressedSubblockDQuad(const LossyFormat& format, eZQVTextureFormatComponentType type,
                                             const SubblockQuarters& quarters, Coverage coverage, uint8_t* data);

/// `data` starts with the quarter. Any bytes decode to something.
void decompressLossyCompressedSubblockDQuad(const LossyFormat& format, eZQVTextureFormatComponentType type,
                                            std::span<const uint8_t> data, QuarterSamples& samples);
void decompressLossyCompressedSubblockFallback(const LossyFormat& format, eZQVTextureFormatComponentType type,
                                               std::span<const uint8_t> data, QuarterSamples& samples);

}  // namespace ZQV::VantorCompressionGen2
