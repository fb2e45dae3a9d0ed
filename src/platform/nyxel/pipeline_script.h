// The description of a pipeline that the framework attaches to a compile request.
#pragma once

#include <nyxel/pipeline_descriptor.h>

namespace nyxel {

NYQData newPipelineScript(const NYQComputePipelineDescriptor& descriptor);
NYQData newPipelineScript(const NYQRenderPipelineDescriptor& descriptor);
/// Mesh and tile pipelines fetch no vertices, so their scripts are empty.
NYQData newPipelineScript(const NYQPipelineDescriptor& descriptor);

}  // namespace nyxel
