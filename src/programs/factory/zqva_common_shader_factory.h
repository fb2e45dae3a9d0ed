// The factory of compute, render and mesh pipelines. The device has one, and so has each compiler object.
#pragma once

#include "programs/factory/zqva_user_shader_factory.h"

#include <nyxel/compute_pipeline.h>
#include <nyxel/render_pipeline.h>

namespace ZQV {

using ComputePipelineResult = PipelineResult<NYQComputePipelineState, NYQComputePipelineReflection>;
using RenderPipelineResult = PipelineResult<NYQRenderPipelineState, NYQRenderPipelineReflection>;
using RenderPipelineHandler = std::function<void(RenderPipelineResult)>;

class UserCommonShaderFactory : public UserShaderFactory {
public:
    static constexpr auto kSlot = DeviceSlot::CommonShaderFactory;

    using UserShaderFactory::UserShaderFactory;

    /// Calls `done` once. For a synchronous request or a refused descriptor, returns only after that call.
    void createComputePipeline_impl(const NYQComputePipelineDescriptor& descriptor, PipelineRequest request,
                                    std::function<void(ComputePipelineResult)> done) const;
    /// `Descriptor` is the type of a render or a mesh pipeline's descriptor.
    template <class Descriptor>
    void createRenderPipeline_impl(const Descriptor& descriptor, PipelineRequest request,
                                   RenderPipelineHandler done) const;

    /// Compiles the functions into the archive, synchronously, and makes no pipeline. Empty on success.
    Ref<NYQError> addComputePipelineFunctions(const NYQComputePipelineDescriptor& descriptor,
                                              NYQPipelineOptions options, Ref<NYQBinaryArchive> archive) const;
    template <class Descriptor>
    Ref<NYQError> addRenderPipelineFunctions(const Descriptor& descriptor, NYQPipelineOptions options,
                                             Ref<NYQBinaryArchive> archive) const;
};

}  // namespace ZQV
