// Chooses the codec and the placement of a texture's compressed level, once for each CPU access.
#pragma once

#include "texture/compressed/zqvs_compressed_region.h"
#include "texture/zqvs_texture_layout.h"

namespace ZQV {

/// `level` counts from the first that is stored. Returns nothing if the CPU cannot access the level: no codec serves
/// the format, sample count, order and footprint, or a surface's tiles are larger than the codec's macroblocks.
std::optional<CompressedLevel> describeCompressedLevel(const TextureLayout& layout, uint32_t level,
                                                       sys::WorkQueue& partialMacroblockAccessQueue);

}  // namespace ZQV
