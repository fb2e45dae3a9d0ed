// From an application's descriptor to the parameters of an internal texture.
#pragma once

#include "texture/zqvs_texture_params.h"

#include <nyxel/texture.h>

#include <optional>

namespace ZQV {

class Device;

/// The properties of a texture's memory on which the texture's layout depends.
struct TextureBacking {
    const PaneoSurface* paneo = nullptr;
    uint32_t plane = 0;
    uint32_t slice = 0;
    const NYQBuffer* buffer = nullptr;
    uint64_t bytesPerRow = 0;
    bool allowNPOT = false;
    uint32_t sparsePageSize = 0;
    bool isCompressedPaneo = false;
    bool isHeapBacked = false;

    static TextureBacking overBuffer(const NYQBuffer& buffer, uint64_t bytesPerRow);
};

/// The descriptor must be valid. Returns nothing if it asks for a compression that the shared surface lacks.
std::optional<TextureParams> textureParamsFor(const Device& device, const NYQTextureDescriptor& descriptor,
                                              const TextureBacking& backing);

NYQColorSpaceConversionMatrix conversionMatrixOf(eZQVColorSpaceConversion conversion);

}  // namespace ZQV
