// Pixels and stored macroblocks for the tests of the texture codec and of compressed textures.
#pragma once

#include "codec/zqvs_compressor.h"

#include <functional>
#include <random>
#include <string>
#include <vector>

namespace ZQV::VantorCompressionGen2 {

using Bytes = std::vector<uint8_t>;
using Components = PerComponent<uint32_t>;
using ComponentType = eZQVTextureFormatComponentType;

std::vector<CompressorConfig> allConfigs();
std::string describe(const CompressorConfig& config);

/// Returns a configuration that the codec supports, with one sample for each pixel.
CompressorConfig configOf(CodecClass pixelClass, ZQVTextureFootprint footprint = ZQVTextureFootprint::Lossless);

CompressorConfig withType(CompressorConfig config, ComponentType type);

/// A sample as it lies in uncompressed rows of pixels. Components are truncated to their widths.
Bytes packSample(CodecClass pixelClass, const Components& components);
Components unpackSample(CodecClass pixelClass, const uint8_t* sample);

/// Rows of pixels without padding.
struct Pixels {
    using Content = std::function<Components(unsigned x, unsigned y, unsigned sample)>;

    Pixels(const CompressorConfig& config, Extent extent, const Content& content = nullptr);

    const uint8_t* at(unsigned x, unsigned y) const { return &bytes[y * stride + x * pixelBytes]; }
    Pixels cropped(Extent part, unsigned x = 0, unsigned y = 0) const;
    void overlay(const Pixels& part, unsigned x, unsigned y);

    CompressorConfig config;
    Extent extent;
    size_t pixelBytes;
    size_t stride;
    Bytes bytes;
};

/// Flat, sloping, correlated or noisy components of any amplitude, some of them at the limits of their range.
Pixels::Content randomContent(CodecClass pixelClass, std::mt19937& random);

struct StoredMacroblock {
    Bytes headers;
    Bytes slot;
    size_t used = 0;

    Bytes data() const { return {slot.begin(), slot.begin() + used}; }
    bool operator==(const StoredMacroblock&) const = default;
};

/// `pixels` is the part of the macroblock that lies inside the image.
StoredMacroblock compress(const Pixels& pixels, ComponentType type = ComponentType::Unorm);

/// Bytes that `headers` or the compressed `slot` lack count as zeros. `used` receives how many of `slot` were read.
Pixels decompress(const CompressorConfig& config, Bytes headers, Bytes slot, ComponentType type = ComponentType::Unorm,
                  size_t* used = nullptr);

}  // namespace ZQV::VantorCompressionGen2
