// The program keys of fragment and tile functions, which depend on the pass's render targets.
#pragma once

#include "programs/factory/zqva_user_shader_factory.h"

namespace ZQV {

/// The key still lacks varyings. Call this once for each compile request: debug settings select requests by number.
FragmentProgramKey makeFragmentKey(const UserShaderFactory& factory, const NYQDrawPipelineDescriptor& descriptor,
                                   DynamicLibraries libraries, NYQPipelineOptions options);

TileProgramKey makeTileKey(const UserShaderFactory& factory, const NYQTileRenderPipelineDescriptor& descriptor,
                           DynamicLibraries libraries, NYQPipelineOptions options);

}  // namespace ZQV
