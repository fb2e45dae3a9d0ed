// A simple, slow texture codec to compare the driver's codec with. It has its own tables.
#pragma once

#include "tests/support/codec_fixture.h"

#include <optional>
#include <span>

namespace ZQV::VantorCompressionGen2::yardstick {

/// The result's slot contains only the bytes in use.
StoredMacroblock compress(const Pixels& pixels, ComponentType type);

Pixels decompress(const CompressorConfig& config, const Bytes& headers, const Bytes& slot, ComponentType type,
                  size_t* used = nullptr);

/// Bit widths by component. Bases with width 0 are not stored.
struct QuarterWidths {
    std::array<int, 4> base{}, code{};
    bool operator==(const QuarterWidths&) const = default;
};
/// Empty if these modes can't be combined.
std::optional<QuarterWidths> quarterWidths(std::span<const uint8_t> bits, std::span<const uint8_t> modes,
                                           int extraBits);

}  // namespace ZQV::VantorCompressionGen2::yardstick
