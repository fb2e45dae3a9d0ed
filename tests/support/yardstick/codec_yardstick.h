// A plain, slow texture codec, field by field, against which the real one is held. It shares no table with it.
#pragma once

#include "tests/support/codec_fixture.h"

namespace ZQV::VantorCompressionGen2::yardstick {

/// The slot holds only the bytes in use.
StoredMacroblock compress(const Pixels& pixels, ComponentType type);

Pixels decompress(const CompressorConfig& config, const Bytes& headers, const Bytes& slot, ComponentType type,
                  size_t* used = nullptr);

}  // namespace ZQV::VantorCompressionGen2::yardstick
