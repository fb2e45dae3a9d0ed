// A simple, slow texture codec to compare the driver's with. Its own tables let tests find errors in the driver's.
#pragma once

#include "tests/support/codec_fixture.h"

#include <optional>
#include <span>

namespace ZQV::VantorCompressionGen2::yardstick {

/// In the result, `slot` contains only the compressed data, and not the unused rest of the macroblock's memory.
StoredMacroblock compress(const Pixels& pixels, ComponentType type);

Pixels decompress(const CompressorConfig& config, const Bytes& headers, const Bytes& slot, ComponentType type,
                  size_t* used = nullptr);

/// How many bits the lossy form of eight samples has for each component's minimum, and for each offset from it.
struct QuarterWidths {
    std::array<int, 4> base{}, code{};
    bool operator==(const QuarterWidths&) const = default;
};
/// `bits` are the widths of a pixel's components. Empty if their encoding modes are not allowed together.
std::optional<QuarterWidths> quarterWidths(std::span<const uint8_t> bits, std::span<const uint8_t> modes,
                                           int extraBits);

}  // namespace ZQV::VantorCompressionGen2::yardstick
