// The sizes of a pipeline with object and mesh stages, on which its descriptor, its functions and the GPU must agree.
#pragma once

#include "platform/nyxel/pipeline_descriptor.h"
#include "support/zqvs_base.h"

namespace ZQV {

class RenderPipelineDescriptorInfo;
struct GeometryPipelineState;

/// Stores the threadgroup, grid and payload sizes that the descriptor or the functions give. Stops at the first size
/// that must be refused, and returns the reason.
NYQRefusal validateMeshState(const RenderPipelineDescriptorInfo& info, GeometryPipelineState& state);

}  // namespace ZQV
