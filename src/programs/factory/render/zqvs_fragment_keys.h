// The program keys of fragment and tile functions, which depend on the pass's render targets.
#pragma once

#include "programs/factory/zqva_user_shader_factory.h"

namespace ZQV {

/// The key without its varyings. The settings that override render targets for a range of requests count each call.
FragmentProgramKey makeFragmentKey(const UserShaderFactory& factory, const NYQDrawPipelineDescriptor& descriptor,
                                   DynamicLibraries libraries, NYQPipelineOptions options);

TileProgramKey makeTileKey(const UserShaderFactory& factory, const NYQTileRenderPipelineDescriptor& descriptor,
                           DynamicLibraries libraries, NYQPipelineOptions options);

}  // namespace ZQV
