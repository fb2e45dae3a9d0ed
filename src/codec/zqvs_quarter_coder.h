// Codes one quarter of a lossy subblock. Sample count and subblock order make no difference here.
#pragma once

#include "codec/zqvs_lossy_format.h"

namespace ZQV::VantorCompressionGen2 {

/// In stored order. Each component lies in the low bits of its word; one that the class lacks is zero.
using QuarterSamples = std::array<PerComponent<uint32_t>, kRegionSamples>;

/// Writes the quarter's bytes, from the samples whose bits are set in `covered`. Returns whether it took the fallback.
bool compressLossyCompressedSubblockDQuad(const LossyFormat& format, eZQVTextureFormatComponentType type,
                                          const QuarterSamples& samples, uint8_t covered, uint8_t* data);

/// `data` starts with the quarter. Any bytes decode to something.
void decompressLossyCompressedSubblockDQuad(const LossyFormat& format, eZQVTextureFormatComponentType type,
                                            std::span<const uint8_t> data, QuarterSamples& samples);
void decompressLossyCompressedSubblockFallback(const LossyFormat& format, eZQVTextureFormatComponentType type,
                                               std::span<const uint8_t> data, QuarterSamples& samples);

}  // namespace ZQV::VantorCompressionGen2
