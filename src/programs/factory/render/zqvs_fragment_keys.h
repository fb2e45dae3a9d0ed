// The program keys of fragment and tile functions, which depend on the pass's render targets.
#pragma once

#include "programs/factory/zqva_user_shader_factory.h"

namespace ZQV {

/// Makes the key of a fragment function, but without its varyings. Some settings override render targets only for a
/// range of requests, and each call counts as a request.
FragmentProgramKey makeFragmentKey(const UserShaderFactory& factory, const NYQDrawPipelineDescriptor& descriptor,
                                   DynamicLibraries libraries, NYQPipelineOptions options);

TileProgramKey makeTileKey(const UserShaderFactory& factory, const NYQTileRenderPipelineDescriptor& descriptor,
                           DynamicLibraries libraries, NYQPipelineOptions options);

}  // namespace ZQV
