// Chooses the back end of a blit.
#pragma once

#include "compute/zqvs_compute_context.h"

namespace ZQV::BlitUtil {

/// The newer generation always prefers the shader back end; the classic one only where the process has asked for it,
/// which is read once. Only the legacy back end can draw a multisampled texture. Either texture may be null.
bool requireLegacyBlit(CommandEncoding encoding, const NYQTexture* texture = nullptr,
                       const NYQTexture* other = nullptr);

}  // namespace ZQV::BlitUtil
