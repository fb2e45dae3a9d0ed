// What the framework does with a pipeline descriptor before the driver compiles from it.
#pragma once

#include <nyxel/pipeline_descriptor.h>

namespace nyxel {

/// Why no pipeline can be made from the descriptor, or nothing when one can.
using NYQRefusal = std::optional<std::string>;

// Functions and libraries must be the device's own, as their compiled code lies in its memory.

NYQRefusal validateDescriptor(const NYQComputePipelineDescriptor& descriptor, const NYQDevice& device);
NYQRefusal validateDescriptor(const NYQRenderPipelineDescriptor& descriptor, const NYQDevice& device);
NYQRefusal validateDescriptor(const NYQMeshRenderPipelineDescriptor& descriptor, const NYQDevice& device);
NYQRefusal validateDescriptor(const NYQTileRenderPipelineDescriptor& descriptor, const NYQDevice& device);

// The state that the framework itself compiles into a stage, which is how it fetches its inputs. Equal descriptors
// give equal bytes. The other stages fetch nothing and have no such data.

/// Null without a stage-input descriptor.
NYQData newSerializedComputeData(const NYQComputePipelineDescriptor& descriptor);
/// Null for a pipeline that fetches neither vertices nor control-point indices.
NYQData newSerializedVertexData(const NYQRenderPipelineDescriptor& descriptor);

}  // namespace nyxel
