// Chooses the codec and the placement of a texture's compressed level, once for each CPU access.
#pragma once

#include "texture/compressed/zqvs_compressed_region.h"
#include "texture/zqvs_texture_layout.h"

namespace ZQV {

/// `level` counts from the first in memory. Returns nothing if no codec can serve the CPU's accesses to it.
std::optional<CompressedLevel> describeCompressedLevel(const TextureLayout& layout, uint32_t level,
                                                       sys::WorkQueue& partialMacroblockAccessQueue);

}  // namespace ZQV
