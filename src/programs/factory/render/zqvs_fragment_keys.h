// The keys of the two kinds of function that run on a tile's pixels, and so depend on its render targets.
#pragma once

#include "programs/factory/zqva_user_shader_factory.h"

namespace ZQV {

/// Without the varyings. Every call counts as one request for the windows that limit the device's overrides.
FragmentProgramKey makeFragmentKey(const UserShaderFactory& factory, const NYQDrawPipelineDescriptor& descriptor,
                                   DynamicLibraries libraries, NYQPipelineOptions options);

TileProgramKey makeTileKey(const UserShaderFactory& factory, const NYQTileRenderPipelineDescriptor& descriptor,
                           DynamicLibraries libraries, NYQPipelineOptions options);

}  // namespace ZQV
