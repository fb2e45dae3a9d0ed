// The factory of compute, render and mesh pipelines. The device has one, and so has each compiler object.
#pragma once

#include "programs/factory/zqva_user_shader_factory.h"

#include <nyxel/compute_pipeline.h>

namespace ZQV {

using ComputePipelineResult = PipelineResult<NYQComputePipelineState, NYQComputePipelineReflection>;

class UserCommonShaderFactory : public UserShaderFactory {
public:
    static constexpr auto kSlot = DeviceSlot::CommonShaderFactory;

    using UserShaderFactory::UserShaderFactory;

    /// Works from a copy of the descriptor. `done` is called once; for a refused descriptor, before this returns.
    void createComputePipeline_impl(const NYQComputePipelineDescriptor& descriptor, PipelineRequest request,
                                    std::function<void(ComputePipelineResult)> done);

    /// Compiles the kernel into the archive, synchronously, and makes no pipeline. Empty on success.
    Ref<NYQError> addComputePipelineFunctions(const NYQComputePipelineDescriptor& descriptor,
                                              NYQPipelineOptions options, Ref<NYQBinaryArchive> archive);
};

}  // namespace ZQV
