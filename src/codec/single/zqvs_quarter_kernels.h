// Encodes and decodes the quarters of a lossy subblock, which have 8 samples each.
#pragma once

#include "codec/format/zqvs_lossy_format.h"
#include "codec/format/zqvs_subblock.h"

namespace ZQV::VantorCompressionGen2 {

/// The samples of a quarter of a subblock. Each component is in the low bits of its integer. Missing components are 0.
using QuarterSamples = std::array<PerComponent<uint32_t>, kRegionSamples>;
using SubblockQuarters = std::array<QuarterSamples, kRegions>;

/// Returns a mask of the quarters that could not be quantised well, and store samples without their low bits instead.
uint8_t compressLossyCompressedSubblockDQuad(const LossyFormat& format, eZQVTextureFormatComponentType type,
                                             const SubblockQuarters& quarters, Coverage coverage, uint8_t* data);

/// `data` starts with the compressed quarter. Damaged data only gives wrong samples.
void decompressLossyCompressedSubblockDQuad(const LossyFormat& format, eZQVTextureFormatComponentType type,
                                            std::span<const uint8_t> data, QuarterSamples& samples);
void decompressLossyCompressedSubblockFallback(const LossyFormat& format, eZQVTextureFormatComponentType type,
                                               std::span<const uint8_t> data, QuarterSamples& samples);

}  // namespace ZQV::VantorCompressionGen2
