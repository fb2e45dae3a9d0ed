// The factory of tile pipelines. The device has one, and so has each compiler object.
#pragma once

#include "programs/factory/zqva_common_shader_factory.h"

namespace ZQV {

class UserTileShaderFactory : public UserShaderFactory {
public:
    static constexpr auto kSlot = DeviceSlot::TileShaderFactory;

    using UserShaderFactory::UserShaderFactory;

    /// Calls `done` once. For a synchronous request or a refused descriptor, returns only after that call.
    void createTileRenderPipeline_impl(const NYQTileRenderPipelineDescriptor& descriptor, PipelineRequest request,
                                       RenderPipelineHandler done) const;
    Ref<NYQError> addTileRenderPipelineFunctions(const NYQTileRenderPipelineDescriptor& descriptor,
                                                 NYQPipelineOptions options, Ref<NYQBinaryArchive> archive) const;
};

}  // namespace ZQV
