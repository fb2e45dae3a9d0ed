#include "bench/loaded_device.h"

#include <benchmark/benchmark.h>
#include <nyxel/buffer.h>
#include <nyxel/command_queue.h>
#include <nyxel/library.h>
#include <nyxel/pipeline_descriptor.h>
#include <nyxel/pixel_format.h>
#include <nyxel/render_encoder.h>
#include <nyxel/render_pass.h>
#include <nyxel/render_pipeline.h>
#include <nyxel/texture.h>

#include <thread>

namespace bench {
namespace {

using namespace nyxel;

/// A binding and a draw, on as many sub-encoders and threads as the argument says. The merge is timed, the commit not.
void parallelDraws(benchmark::State& state) {
    constexpr int kDrawsPerThread = 50000;
    const auto device = loadDevice();
    const auto library = device->newLibraryWithSource(
        R"({functions: [{name: "vertex", type: Vertex, buffers: [0]}, {name: "fragment", type: Fragment}]})", nullptr);
    NYQRenderPipelineDescriptor descriptor;
    descriptor.vertexFunction = library->newFunctionWithName("vertex");
    descriptor.fragmentFunction = library->newFunctionWithName("fragment");
    descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
    const auto pipeline = device->newRenderPipelineStateWithDescriptor(descriptor, nullptr);

    NYQTextureDescriptor target;
    target.pixelFormat = NYQPixelFormat::RGBA8;
    target.width = target.height = 256;
    target.usage = NYQTextureUsageRenderTarget;
    NYQRenderPassDescriptor pass;
    pass.colorAttachments[0].texture = device->newTextureWithDescriptor(target);
    const std::array buffers{device->newBufferWithLength(1 << 20), device->newBufferWithLength(1 << 20)};
    const auto queue = device->newCommandQueue();

    const auto draw = [&](const Ref<NYQRenderCommandEncoder>& encoder) {
        encoder->setRenderPipelineState(pipeline.get());
        for (int index = 0; index < kDrawsPerThread; ++index) {
            encoder->setVertexBuffer(buffers[index % 2].get(), 0, 0);
            encoder->drawPrimitives(NYQPrimitiveType::Triangle, 0, 3);
        }
        encoder->endEncoding();
    };

    auto commandBuffer = queue->commandBuffer();
    for (auto _ : state) {
        const auto parallel = commandBuffer->parallelRenderCommandEncoderWithDescriptor(pass);
        std::vector<std::jthread> threads;
        for (int64_t thread = 0; thread < state.range(); ++thread) {
            threads.emplace_back(draw, parallel->renderCommandEncoder());
        }
        threads.clear();
        parallel->endEncoding();

        state.PauseTiming();
        commandBuffer->commit();
        commandBuffer->waitUntilCompleted();
        commandBuffer = queue->commandBuffer();
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * state.range() * kDrawsPerThread);
}
BENCHMARK(parallelDraws)->Name("render/parallel_draws")->Arg(1)->Arg(2)->Arg(4)->UseRealTime();

}  // namespace
}  // namespace bench
