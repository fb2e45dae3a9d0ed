// One overloaded function for creating pipelines from any kind of descriptor.
#pragma once

#include <nyxel/device.h>
#include <nyxel/pipeline_descriptor.h>

namespace nyxel::test {

// The descriptor's type selects the overload, so templates can create any kind of pipeline with
// one call. `rest` is taken by value: a result that the device writes through a reference would
// stay in the local copy.
auto newPipeline(NYQDevice& device, const NYQComputePipelineDescriptor& descriptor, auto... rest) {
    return device.newComputePipelineStateWithDescriptor(descriptor, rest...);
}
auto newPipeline(NYQDevice& device, const NYQRenderPipelineDescriptor& descriptor, auto... rest) {
    return device.newRenderPipelineStateWithDescriptor(descriptor, rest...);
}
// Mesh and tile descriptors go to device functions with names of their own.
auto newPipeline(NYQDevice& device, const NYQMeshRenderPipelineDescriptor& descriptor, auto... rest) {
    return device.newRenderPipelineStateWithMeshDescriptor(descriptor, rest...);
}
auto newPipeline(NYQDevice& device, const NYQTileRenderPipelineDescriptor& descriptor, auto... rest) {
    return device.newRenderPipelineStateWithTileDescriptor(descriptor, rest...);
}

}  // namespace nyxel::test
