// Checks of texture descriptors, and of the mip levels and layers that a render pass uses.
#pragma once

#include "hardware/texture/zqvs_texture_words.h"

#include <nyxel/texture.h>

namespace nyxel {

/// The largest width and height of a render pass, and of a texture that is not a volume, in pixels.
inline constexpr uint64_t kMaxTextureExtent = ZQV::ImageReadState::kWidth.max + 1;

/// Returns whether the descriptor is valid. If not, prints why.
bool checkTextureDescriptor(const NYQTextureDescriptor& descriptor, const NYQDevice& device);

/// Returns false, with a report, if the texture lacks the mip level or one of the layers (in a volume: depth planes).
bool checkPassImages(const NYQTexture& texture, uint64_t level, uint64_t slice, uint64_t depthPlane,
                     uint32_t layerCount);
/// Returns false, with a report, if the pass is larger than the level to which it resolves. The level must exist.
bool checkResolveSize(const NYQTexture& texture, uint64_t level, uint64_t passWidth, uint64_t passHeight);

}  // namespace nyxel
