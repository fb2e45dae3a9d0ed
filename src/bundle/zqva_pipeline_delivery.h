// How a pipeline of any kind gets from its factory to the application. The device notes each one on the way.
#pragma once

#include "bundle/zqva_device.h"
#include "programs/factory/zqva_user_shader_factory.h"

namespace ZQV {

/// For a creation that the caller has waited for.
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

/// The completion of an asynchronous creation. It holds the device until then. The handler never runs inside the call
/// that it was given to, not even for a descriptor that is refused at once.
template <class Handler>
auto deliverPipelineLater(Ref<ZQVQ7TFamilyDevice> device, Handler handler) {
    return [device = std::move(device), handler = sys::callLater(std::move(handler))](auto result) {
        device->core().pipelineStates.add(result.pipeline.get());
        handler(std::move(result.pipeline), std::move(result.reflection), std::move(result.error));
    };
}

}  // namespace ZQV
