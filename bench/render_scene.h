// A scene for benchmarks of render encoders: a pipeline, and two buffers of which its vertex program reads one.
#pragma once

#include "bench/loaded_device.h"

#include <nyxel/command_queue.h>
#include <nyxel/library.h>
#include <nyxel/pipeline_descriptor.h>
#include <nyxel/render_encoder.h>
#include <nyxel/render_pass.h>
#include <nyxel/render_pipeline.h>

namespace bench {

// Holds what a pass needs. The order of the members matters: `device` must come first, because the
// initializers of the queue and the buffers use it. The constructor's body runs after them and
// sets the pipeline and the pass.
struct RenderScene {
    static constexpr int kDrawsPerPass = 20'000;

    // `fragmentFields` is pasted into the description of the fragment function after its type, so
    // it must be written in the same notation, for example "buffers: [0]". If it is empty, the
    // description ends with a comma before the closing brace.
    explicit RenderScene(const std::string& fragmentFields = {}) {
        using namespace nyxel;
        const auto library =
            device->newLibraryWithSource(R"({functions: [{name: "vertex", type: Vertex, buffers: [0]},)"
                                         R"( {name: "fragment", type: Fragment, )" +
                                             fragmentFields + "}]}",
                                         nullptr);
        NYQRenderPipelineDescriptor descriptor;
        descriptor.vertexFunction = library->newFunctionWithName("vertex");
        descriptor.fragmentFunction = library->newFunctionWithName("fragment");
        descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
        pipeline = device->newRenderPipelineStateWithDescriptor(descriptor, nullptr);

        auto target = NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(NYQPixelFormat::RGBA8, 256, 256, false);
        target.usage = NYQTextureUsageRenderTarget;
        pass.colorAttachments[0].texture = device->newTextureWithDescriptor(target);
        pass.colorAttachments[0].storeAction = NYQStoreAction::Store;
    }

    void bind(nyxel::NYQRenderCommandEncoder& encoder) const {
        encoder.setRenderPipelineState(pipeline.get());
        // Binds the second buffer because draw() with `rebinds` starts with the first, so that
        // even the first draw changes the binding.
        encoder.setVertexBuffer(buffers[1].get(), 0, 0);
    }

    /// Encodes `kDrawsPerPass` draws. With `rebinds`, the vertex buffer changes before each one.
    void draw(nyxel::NYQRenderCommandEncoder& encoder, bool rebinds) const {
        for (int index = 0; index < kDrawsPerPass; ++index) {
            if (rebinds) {
                // Even draws use buffer 0 and odd ones buffer 1. The last index, 19,999, is odd
                // and leaves buffer 1 bound, so a further call of draw() on the same encoder
                // starts with a change too.
                encoder.setVertexBuffer(buffers[index % 2].get(), 0, 0);
            }
            encoder.drawPrimitives(nyxel::NYQPrimitiveType::Triangle, 0, 3);
        }
    }

    nyxel::Ref<nyxel::NYQDevice> device = loadDevice();
    nyxel::Ref<nyxel::NYQCommandQueue> queue = device->newCommandQueue();
    std::array<nyxel::Ref<nyxel::NYQBuffer>, 2> buffers{device->newBufferWithLength(1 << 20),
                                                        device->newBufferWithLength(1 << 20)};
    nyxel::Ref<nyxel::NYQRenderPipelineState> pipeline;
    nyxel::NYQRenderPassDescriptor pass;
};

}  // namespace bench
