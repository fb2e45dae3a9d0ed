// The planes of video formats, of which the one for chroma can be smaller than the texture.
#pragma once

#include "texture/zqvs_texture_layout.h"

namespace ZQV {

/// How many pixels share an element of the plane, across and down.
inline BlockSize subsamplingOf(const TextureFormat& format, uint32_t plane) {
    const bool isSubsampled = plane == 1 && format.isChromaSubsampled();
    return {isSubsampled ? 2u : 1u, isSubsampled && format.yuvType == eZQVTextureFormatYUVType::YUV420 ? 2u : 1u};
}

/// The elements of the plane's level 0.
inline BlockSize planeSizeOf(const TextureLayout& texture, uint32_t plane) {
    const BlockSize shared = subsamplingOf(*texture.format, plane);
    return {divideRoundingUp(texture.width, shared.width), divideRoundingUp(texture.height, shared.height)};
}

}  // namespace ZQV
