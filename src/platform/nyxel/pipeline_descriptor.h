// Checks of pipeline descriptors, and the data that the Nyxel framework derives from them for the compiler.
#pragma once

#include <nyxel/pipeline_descriptor.h>

namespace nyxel {

/// The reason why no pipeline can be made from a descriptor, or nothing if it is valid.
using NYQRefusal = std::optional<std::string>;

// validateDescriptor() refuses functions and libraries of another device, since their compiled code lies in that
// device's memory.

NYQRefusal validateDescriptor(const NYQComputePipelineDescriptor& descriptor, const NYQDevice& device);
NYQRefusal validateDescriptor(const NYQRenderPipelineDescriptor& descriptor, const NYQDevice& device);
NYQRefusal validateDescriptor(const NYQMeshRenderPipelineDescriptor& descriptor, const NYQDevice& device);
NYQRefusal validateDescriptor(const NYQTileRenderPipelineDescriptor& descriptor, const NYQDevice& device);

// These serialise how a stage fetches its inputs, for the keys of compiled programs. Equal descriptors give equal data.

/// Null if there is no stage-input descriptor.
NYQData newSerializedComputeData(const NYQComputePipelineDescriptor& descriptor);
/// Null if the pipeline fetches neither vertices nor control-point indices.
NYQData newSerializedVertexData(const NYQRenderPipelineDescriptor& descriptor);

}  // namespace nyxel
