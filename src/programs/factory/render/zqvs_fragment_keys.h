// The program keys of fragment and tile functions, which depend on the pass's render targets.
#pragma once

#include "programs/factory/zqva_user_shader_factory.h"

namespace ZQV {

/// The key has no varyings yet. The caller adds them if it knows them. Call this exactly once for each compile request:
/// it numbers the requests, and debug settings can apply to a range of these numbers.
FragmentProgramKey makeFragmentKey(const UserShaderFactory& factory, const NYQDrawPipelineDescriptor& descriptor,
                                   DynamicLibraries libraries, NYQPipelineOptions options);

TileProgramKey makeTileKey(const UserShaderFactory& factory, const NYQTileRenderPipelineDescriptor& descriptor,
                           DynamicLibraries libraries, NYQPipelineOptions options);

}  // namespace ZQV
