#include "blit/encoder/zqvs_blit_path.h"

#include "platform/system/fork.h"
#include "platform/system/host.h"
#include "texture/zqva_family_texture.h"

namespace ZQV::BlitUtil {
namespace {

bool bundleAsksForShaderBlits() {
    const sys::Value settings = sys::lookUp(sys::host().mainBundle.info, "ZQVDriverSetting");
    const sys::Value value =
        settings.dictionary() ? sys::lookUp(*settings.dictionary(), "EnableYSLBlit") : sys::Value();
    return (value.boolean() && *value.boolean()) || (value.integer() && static_cast<int32_t>(*value.integer()) != 0) ||
           (value.real() && std::abs(*value.real()) >= 1);
}

bool processAsksForShaderBlits() {
    return sys::onlyOne([] {
        return sys::booleanPreference("EnableExperimentalUberBlitVariants").value_or(false) ||
               sys::featureEnabled("ZQV", "enable_experimental_uber_blit_variants") || bundleAsksForShaderBlits();
    });
}

bool isMultisampled(const NYQTexture* texture) {
    return texture && ZQVQ7TFamilyTexture::implOf(*texture).sampleCount > 1;
}

/// The headers of large tiles are a texture of four samples.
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
