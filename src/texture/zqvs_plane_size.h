// The size of a texture's planes, and of their elements.
#pragma once

#include "hardware/texture/zqvs_plane_scale.h"
#include "texture/zqvs_texture_layout.h"

namespace ZQV {

/// The plane's level 0, in elements.
inline BlockSize planeSizeOf(const TextureLayout& texture, uint32_t plane) {
    const PlaneScale scale(*texture.format, plane);
    return {narrow<uint32_t>(scale.width(texture.width)), narrow<uint32_t>(scale.height(texture.height))};
}

/// The size of one sample of the plane's elements, or 0 if that is no whole number of bytes.
inline uint32_t planeSampleBytes(const TextureLayout& texture, uint32_t plane) {
    const TextureFormat& format = *texture.format;
    // An element of the chroma plane has two components, each as large as a luma sample.
    const bool isChroma = plane == 1 && format.yuvType != eZQVTextureFormatYUVType::None;
    return isChroma ? 2 * format.bytesPerBlock[0] : format.bytesPerBlock[plane];
}

}  // namespace ZQV
