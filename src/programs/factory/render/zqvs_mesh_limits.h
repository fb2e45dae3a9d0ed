// The sizes of a pipeline with object and mesh stages, on which its descriptor, its functions and the GPU must agree.
#pragma once

#include "platform/nyxel/pipeline_descriptor.h"
#include "support/zqvs_base.h"

namespace ZQV {

class RenderPipelineDescriptorInfo;
struct GeometryPipelineState;

/// Chooses each size from the descriptor or the functions, and stores it. Stops at the first one that it refuses.
NYQRefusal validateMeshState(const RenderPipelineDescriptorInfo& info, GeometryPipelineState& state);

}  // namespace ZQV
