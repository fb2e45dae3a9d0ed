// A plain, slow texture codec, field by field, against which the real one is held. It shares no table with it.
#pragma once

#include "tests/support/codec_fixture.h"

#include <optional>
#include <span>

namespace ZQV::VantorCompressionGen2::yardstick {

/// The slot holds only the bytes in use.
StoredMacroblock compress(const Pixels& pixels, ComponentType type);

Pixels decompress(const CompressorConfig& config, const Bytes& headers, const Bytes& slot, ComponentType type,
                  size_t* used = nullptr);

/// By component. A quarter stores no base of width 0.
struct QuarterWidths {
    std::array<int, 4> base{}, code{};
    bool operator==(const QuarterWidths&) const = default;
};
/// Nothing if these modes cannot stand together.
std::optional<QuarterWidths> quarterWidths(std::span<const uint8_t> bits, std::span<const uint8_t> modes,
                                           int extraBits);

}  // namespace ZQV::VantorCompressionGen2::yardstick
