// What the newer interface makes and specialises pipelines from. A descriptor's class says which kind of pipeline.
#pragma once

#include <nyxel/pipeline_descriptor.h>

namespace nyxel {

struct NYQ4PipelineDescriptor {
    virtual ~NYQ4PipelineDescriptor() = default;

    std::string label;
};

/// The members that both kinds of descriptor for drawing have.
struct NYQ4DrawPipelineDescriptor : NYQ4PipelineDescriptor {
    NYQPipelineColorAttachments colorAttachments{};
    NYQColorAttachmentMappingState colorAttachmentMappingState = NYQColorAttachmentMappingState::Identity;
    uint32_t rasterSampleCount = 1;
    uint32_t colorSampleCount = 0;  ///< 0: the raster sample count.
};

struct NYQ4RenderPipelineDescriptor : NYQ4DrawPipelineDescriptor {};

struct NYQ4MeshRenderPipelineDescriptor : NYQ4DrawPipelineDescriptor {};

struct NYQ4TileRenderPipelineDescriptor : NYQ4PipelineDescriptor {};

}  // namespace nyxel
