// Registers new pipelines of any kind with the device, and returns them to the application.
#pragma once

#include "bundle/zqva_device.h"
#include "programs/factory/zqva_user_shader_factory.h"

namespace ZQV {

/// Returns the result of a synchronous creation.
template <class Pipeline, class Reflection>
Ref<Pipeline> deliverPipeline(Device& device, PipelineResult<Pipeline, Reflection> result, Ref<Reflection>* reflection,
                              Ref<NYQError>* error) {
    device.pipelineStates.add(result.pipeline.get());
    if (reflection) {
        *reflection = std::move(result.reflection);
    }
    storeError(error, std::move(result.error));
    return result.pipeline;
}

/// Returns the callback that completes an asynchronous creation and keeps the device alive until then. It never calls
/// the application's handler during the application's own call, even if a descriptor is refused at once.
template <class Handler>
auto deliverPipelineLater(Ref<ZQVQ7TFamilyDevice> device, Handler handler) {
    return [device = std::move(device), handler = sys::callLater(std::move(handler))](auto result) {
        device->core().pipelineStates.add(result.pipeline.get());
        handler(std::move(result.pipeline), std::move(result.reflection), std::move(result.error));
    };
}

}  // namespace ZQV
