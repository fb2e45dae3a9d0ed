// The sizes of a pipeline with object and mesh stages, on which its descriptor, its functions and the GPU must agree.
#pragma once

#include "platform/nyxel/pipeline_descriptor.h"
#include "support/zqvs_base.h"

namespace ZQV {

class RenderPipelineDescriptorInfo;
struct GeometryPipelineState;

/// Stores the sizes that count, up to the first that it refuses.
NYQRefusal validateMeshState(const RenderPipelineDescriptorInfo& info, GeometryPipelineState& state);

}  // namespace ZQV
