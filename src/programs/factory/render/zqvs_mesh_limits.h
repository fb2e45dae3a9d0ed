// The sizes of a pipeline with object and mesh stages, on which its descriptor, its functions and the GPU must agree.
#pragma once

#include "platform/nyxel/pipeline_descriptor.h"
#include "support/zqvs_base.h"

namespace ZQV {

class RenderPipelineDescriptorInfo;
struct GeometryPipelineState;

/// Stores the threadgroup, grid and payload sizes of the descriptor or the functions, up to the first refused one.
NYQRefusal validateMeshState(const RenderPipelineDescriptorInfo& info, GeometryPipelineState& state);

}  // namespace ZQV
