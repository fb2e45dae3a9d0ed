// Chooses the back end of a blit.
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
    // The following operations only change how a texture is stored. The classic encoder doesn't number them for tools.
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

/// Whether a blit must use the legacy back end. Classic encoders use it unless a setting of the process asks for shader
/// blits. All encoders use it for multisampled textures, since only this back end can write samples.
bool requireLegacyBlit(CommandEncoding encoding, const BlitCall& call = {});

}  // namespace BlitUtil
}  // namespace ZQV
