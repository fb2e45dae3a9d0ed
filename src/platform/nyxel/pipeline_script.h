// Pipeline scripts, in which the Nyxel framework tells the compiler how a pipeline fetches its inputs.
#pragma once

#include <nyxel/pipeline_descriptor.h>

namespace nyxel {

NYQData newPipelineScript(const NYQComputePipelineDescriptor& descriptor);
NYQData newPipelineScript(const NYQRenderPipelineDescriptor& descriptor);
/// For mesh and tile pipelines, which fetch no inputs. Their scripts are empty.
NYQData newPipelineScript(const NYQPipelineDescriptor& descriptor);

}  // namespace nyxel
