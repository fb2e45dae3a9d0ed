// Chooses the codec and the placement of a texture's compressed level, once for each CPU access.
#pragma once

#include "texture/compressed/zqvs_compressed_region.h"
#include "texture/zqvs_texture_layout.h"

namespace ZQV {

/// Of a level of the storage. Empty if the CPU has no way to access it: no codec serves the format, sample count, order
/// and footprint, or a surface's tiles do not hold the codec's macroblocks.
std::optional<CompressedLevel> describeCompressedLevel(const TextureLayout& layout, uint32_t level,
                                                       sys::WorkQueue& partialMacroblockAccessQueue);

}  // namespace ZQV
