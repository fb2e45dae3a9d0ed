/*
 * Passes both forms of compute pipeline creation to the same createComputePipeline_impl(): one
 * form waits and returns the pipeline, the other has it delivered to a handler later.
 */
#include "bundle/zqva_device.h"
#include "programs/factory/zqva_common_shader_factory.h"
#include "programs/factory/zqvs_pipeline_creation.h"

namespace ZQV {

Ref<NYQComputePipelineState> ZQVQ7TFamilyDevice::newComputePipelineStateWithDescriptor(
    const NYQComputePipelineDescriptor& descriptor, NYQPipelineOptions options,
    Ref<NYQComputePipelineReflection>* reflection, Ref<NYQError>* error) {
    // The lambda writes to this local through a reference, so createComputePipeline_impl() has to
    // call it before returning; the request leaves `asynchronous` unset for that.
    ComputePipelineResult result;
    core().slots.get<UserCommonShaderFactory>().createComputePipeline_impl(
        descriptor, {.options = options, .wantsReflection = reflection != nullptr},
        [&](ComputePipelineResult made) { result = std::move(made); });
    return deliverPipeline(core(), std::move(result), reflection, error);
}

void ZQVQ7TFamilyDevice::newComputePipelineStateWithDescriptor(const NYQComputePipelineDescriptor& descriptor,
                                                               NYQPipelineOptions options,
                                                               NYQComputePipelineReflectionHandler handler) {
    core().slots.get<UserCommonShaderFactory>().createComputePipeline_impl(
        descriptor, {.options = options, .wantsReflection = true, .asynchronous = true},
        deliverPipelineLater(core(), std::move(handler)));
}

}  // namespace ZQV
