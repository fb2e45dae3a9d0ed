// Makes render, mesh and tile pipelines through the device.
#pragma once

#include "programs/pipelines/render/zqva_render_pipeline.h"
#include "tests/programs/pipeline_fixture.h"
#include "tests/support/new_pipeline.h"

#include <nyxel/pixel_format.h>

namespace ZQV {

// The helpers fill in descriptors that a test may change before it passes them to make.
class RenderPipelineTest : public PipelineTest {
protected:
    using State = Ref<NYQRenderPipelineState>;
    /// A description's fields, or null for no such stage.
    using Fields = const char*;

    // Null fields give a null function, which leaves the stage out, while an empty string still
    // gives a function. For "Vertex" it is named VertexMain.
    Ref<NYQFunction> stageFunction(const std::string& type, Fields fields) {
        return fields ? function(type + "Main", "type: " + type + ", " + fields) : nullptr;
    }

    // Without arguments this gives a vertex stage alone, because the fragment default is null and
    // not an empty string.
    NYQRenderPipelineDescriptor render(Fields vertex = "", Fields fragment = nullptr) {
        NYQRenderPipelineDescriptor descriptor;
        descriptor.vertexFunction = stageFunction("Vertex", vertex);
        descriptor.fragmentFunction = stageFunction("Fragment", fragment);
        descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
        return descriptor;
    }

    // All three stages exist by default, and a null first argument leaves out the object stage.
    NYQMeshRenderPipelineDescriptor meshRender(Fields object = "", Fields mesh = "", Fields fragment = "") {
        NYQMeshRenderPipelineDescriptor descriptor;
        descriptor.objectFunction = stageFunction("Object", object);
        descriptor.meshFunction = stageFunction("Mesh", mesh);
        descriptor.fragmentFunction = stageFunction("Fragment", fragment);
        descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
        return descriptor;
    }

    NYQTileRenderPipelineDescriptor tile(Fields fields = "") {
        NYQTileRenderPipelineDescriptor descriptor;
        descriptor.tileFunction = stageFunction("Kernel", fields);
        descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
        return descriptor;
    }

    // Throws when no pipeline comes back, so tests can dereference the result without a check of
    // their own.
    State make(const auto& descriptor) {
        const State state = test::newPipeline(*device, descriptor, &error);
        if (!state) {
            throw std::runtime_error("no pipeline: " + outcome());
        }
        return state;
    }
    template <class Descriptor>
    static Descriptor indirect(Descriptor descriptor) {
        // The descriptor is a copy, so the caller's own stays as it was.
        descriptor.supportIndirectCommandBuffers = true;
        return descriptor;
    }

    // The reference does not keep the pipeline alive. Hold the State for as long as the reference
    // is used, or finish within one statement.
    static const RenderPipeline& impl(const State& state) { return ZQVQ7TFamilyRenderPipeline::implOf(*state); }
};

}  // namespace ZQV
