// The size of a texture's planes.
#pragma once

#include "hardware/texture/zqvs_plane_scale.h"
#include "texture/zqvs_texture_layout.h"

namespace ZQV {

/// The elements of the plane's level 0.
inline BlockSize planeSizeOf(const TextureLayout& texture, uint32_t plane) {
    const PlaneScale scale(*texture.format, plane);
    return {narrow<uint32_t>(scale.width(texture.width)), narrow<uint32_t>(scale.height(texture.height))};
}

}  // namespace ZQV
