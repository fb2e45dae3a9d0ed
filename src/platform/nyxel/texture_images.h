// Which textures there can be, and which of their images a render pass may name.
#pragma once

#include "hardware/texture/zqvs_texture_words.h"

#include <nyxel/texture.h>

namespace nyxel {

/// In pixels, on each side of a texture that is no volume. A render pass can be no larger.
inline constexpr uint64_t kMaxTextureExtent = ZQV::ImageReadState::kWidth.max + 1;

/// validateWithDevice(), with a notice of what is wrong: a program that goes on without the texture may end at once.
bool checkTextureDescriptor(const NYQTextureDescriptor& descriptor, const NYQDevice& device);

/// Whether the texture has that image, and behind it those of `layerCount` - 1 further layers: what a pass stored to
/// others would land in other memory. Reports it if not.
bool checkPassImages(const NYQTexture& texture, uint64_t level, uint64_t slice, uint64_t depthPlane,
                     uint32_t layerCount);
/// Whether an existing level is as large as a pass that resolves to it. Reports it if not.
bool checkResolveSize(const NYQTexture& texture, uint64_t level, uint64_t passWidth, uint64_t passHeight);

}  // namespace nyxel
