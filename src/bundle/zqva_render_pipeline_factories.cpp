// Creates render, mesh and tile pipelines.
#include "bundle/zqva_device.h"
#include "programs/factory/render/zqva_tile_shader_factory.h"
#include "programs/factory/zqvs_pipeline_creation.h"

namespace ZQV {
namespace {

template <class Descriptor>
void createRenderPipeline(Device& device, const Descriptor& descriptor, PipelineRequest request,
                          RenderPipelineHandler done) {
    if constexpr (std::is_same_v<Descriptor, NYQTileRenderPipelineDescriptor>) {
        device.slots.get<UserTileShaderFactory>().createTileRenderPipeline_impl(descriptor, std::move(request),
                                                                                std::move(done));
    } else {
        if (descriptor.maxVertexAmplificationCount > 1) {
            device.telemetry.mark(Usage::VertexAmplification);
        }
        device.slots.get<UserCommonShaderFactory>().createRenderPipeline_impl(descriptor, std::move(request),
                                                                              std::move(done));
    }
}

Ref<NYQRenderPipelineState> createRenderPipelineNow(Device& device, const auto& descriptor, NYQPipelineOptions options,
                                                    Ref<NYQRenderPipelineReflection>* reflection,
                                                    Ref<NYQError>* error) {
    RenderPipelineResult result;
    createRenderPipeline(device, descriptor, {.options = options, .wantsReflection = reflection != nullptr},
                         [&](RenderPipelineResult made) { result = std::move(made); });
    return deliverPipeline(device, std::move(result), reflection, error);
}

void createRenderPipelineLater(Device& device, const auto& descriptor, NYQPipelineOptions options,
                               NYQRenderPipelineReflectionHandler handler) {
    createRenderPipeline(device, descriptor, {.options = options, .wantsReflection = true, .asynchronous = true},
                         deliverPipelineLater(device, std::move(handler)));
}

}  // namespace

Ref<NYQRenderPipelineState> ZQVQ7TFamilyDevice::newRenderPipelineStateWithDescriptor(
    const NYQRenderPipelineDescriptor& descriptor, NYQPipelineOptions options,
    Ref<NYQRenderPipelineReflection>* reflection, Ref<NYQError>* error) {
    return createRenderPipelineNow(core(), descriptor, options, reflection, error);
}

void ZQVQ7TFamilyDevice::newRenderPipelineStateWithDescriptor(const NYQRenderPipelineDescriptor& descriptor,
                                                              NYQPipelineOptions options,
                                                              NYQRenderPipelineReflectionHandler handler) {
    createRenderPipelineLater(core(), descriptor, options, std::move(handler));
}

Ref<NYQRenderPipelineState> ZQVQ7TFamilyDevice::newRenderPipelineStateWithMeshDescriptor(
    const NYQMeshRenderPipelineDescriptor& descriptor, NYQPipelineOptions options,
    Ref<NYQRenderPipelineReflection>* reflection, Ref<NYQError>* error) {
    return createRenderPipelineNow(core(), descriptor, options, reflection, error);
}

void ZQVQ7TFamilyDevice::newRenderPipelineStateWithMeshDescriptor(const NYQMeshRenderPipelineDescriptor& descriptor,
                                                                  NYQPipelineOptions options,
                                                                  NYQRenderPipelineReflectionHandler handler) {
    createRenderPipelineLater(core(), descriptor, options, std::move(handler));
}

Ref<NYQRenderPipelineState> ZQVQ7TFamilyDevice::newRenderPipelineStateWithTileDescriptor(
    const NYQTileRenderPipelineDescriptor& descriptor, NYQPipelineOptions options,
    Ref<NYQRenderPipelineReflection>* reflection, Ref<NYQError>* error) {
    return createRenderPipelineNow(core(), descriptor, options, reflection, error);
}

void ZQVQ7TFamilyDevice::newRenderPipelineStateWithTileDescriptor(const NYQTileRenderPipelineDescriptor& descriptor,
                                                                  NYQPipelineOptions options,
                                                                  NYQRenderPipelineReflectionHandler handler) {
    createRenderPipelineLater(core(), descriptor, options, std::move(handler));
}

}  // namespace ZQV
