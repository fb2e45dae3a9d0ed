// Chooses whether the legacy or the shader back end encodes a blit.
#pragma once

#include "compute/zqvs_compute_context.h"

namespace ZQV {

enum class BlitOperation : uint8_t {
    BufferToBuffer,
    BufferToTexture,
    TextureToBuffer,
    TextureToTexture,
    FillBuffer,
    FillBufferWithWords,
    FillTexture,
    GenerateMipmaps,
    ResetCommands,
    CopyCommands,
    OptimizeCommands,
    // Operations on a texture's compression.
    Compress,
    Decompress,
    Invalidate,
};

struct BlitCall {
    BlitOperation operation = BlitOperation::BufferToBuffer;
    const NYQTexture* texture = nullptr;
    const NYQTexture* otherTexture = nullptr;
};

namespace BlitUtil {

/// Whether a blit must use the legacy back end, the only one that can write multisampled textures. With
/// CommandEncoding::Classic, all other blits must use it as well, unless processAsksForShaderBlits().
bool requireLegacyBlit(CommandEncoding encoding, const BlitCall& call = {});

}  // namespace BlitUtil
}  // namespace ZQV
