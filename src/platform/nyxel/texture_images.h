// Checks of texture descriptors, and of the images that a render pass uses.
#pragma once

#include "hardware/texture/zqvs_texture_words.h"

#include <nyxel/texture.h>

namespace nyxel {

/// The largest width and height of a render pass, and of a texture that is not a volume, in pixels.
inline constexpr uint64_t kMaxTextureExtent = ZQV::ImageReadState::kWidth.max + 1;

/// Like validateWithDevice(), but reports what is wrong: the application may crash soon if it goes on without the
/// texture.
bool checkTextureDescriptor(const NYQTextureDescriptor& descriptor, const NYQDevice& device);

/// Checks that the texture has this image and the next `layerCount` - 1 layers, and reports it if not.
bool checkPassImages(const NYQTexture& texture, uint64_t level, uint64_t slice, uint64_t depthPlane,
                     uint32_t layerCount);
/// Checks that an existing level is as large as a pass that resolves to it, and reports it if not.
bool checkResolveSize(const NYQTexture& texture, uint64_t level, uint64_t passWidth, uint64_t passHeight);

}  // namespace nyxel
