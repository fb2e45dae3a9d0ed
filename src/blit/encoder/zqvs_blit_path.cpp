#include "blit/encoder/zqvs_blit_path.h"

#include "device/zqvs_process_settings.h"
#include "texture/zqva_family_texture.h"

namespace ZQV::BlitUtil {
namespace {

bool isMultisampled(const NYQTexture* texture) {
    return texture && ZQVQ7TFamilyTexture::implOf(*texture).sampleCount > 1;
}

/// Whether the blit writes the compression headers of tiles of 32 x 32 pixels. To the GPU, the four headers of such a
/// tile are the samples of one pixel, so the blit writes a multisampled texture.
bool writesHeaderSamples(const BlitCall& call) {
    return (call.operation == BlitOperation::Decompress || call.operation == BlitOperation::Invalidate) &&
           call.texture && ZQVQ7TFamilyTexture::implOf(*call.texture).hasLargeTiles();
}

}  // namespace

bool requireLegacyBlit(CommandEncoding encoding, const BlitCall& call) {
    return (encoding == CommandEncoding::Classic && !processAsksForShaderBlits()) || isMultisampled(call.texture) ||
           isMultisampled(call.otherTexture) || writesHeaderSamples(call);
}

}  // namespace ZQV::BlitUtil
