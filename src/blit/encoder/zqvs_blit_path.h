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
    // From here on, they change only how a texture is stored. The classic encoder does not number them for tools.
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

/// The newer generation prefers the shader back end; the classic one only where the process has asked for it, which is
/// read once. Only the legacy back end can write samples.
bool requireLegacyBlit(CommandEncoding encoding, const BlitCall& call = {});

}  // namespace BlitUtil
}  // namespace ZQV
