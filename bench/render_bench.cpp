/*
 * Times how fast a render encoder accepts draws: with unchanged state, with a buffer change before
 * each draw, and with mesh pipelines. All three go through timeDraws(), which runs the clock only
 * while the given callable encodes.
 */
#include "bench/render_scene.h"
#include "bench/yardstick.h"

namespace bench {
namespace {

/// Measures only `draw`, which must encode `kDrawsPerPass` draws in a pass that this function begins and ends.
template <class Draw>
void timeDraws(benchmark::State& state, const RenderScene& scene, Draw draw) {
    for (auto _ : state) {
        // Pausing has a cost of its own, which is spread over the 20,000 draws of an iteration.
        state.PauseTiming();
        const auto commandBuffer = scene.queue->commandBuffer();
        const auto encoder = commandBuffer->renderCommandEncoderWithDescriptor(scene.pass);
        scene.bind(*encoder);
        state.ResumeTiming();

        draw(*encoder);

        state.PauseTiming();
        encoder->endEncoding();
        commandBuffer->commit();
        // Waits so that no earlier pass is still executing while the next one is timed.
        commandBuffer->waitUntilCompleted();
        state.ResumeTiming();
    }
    reportCostInMemcpyBytes(state, RenderScene::kDrawsPerPass);
}

void encodeDraws(benchmark::State& state, bool rebinds) {
    const RenderScene scene;
    timeDraws(state, scene, [&](auto& encoder) { scene.draw(encoder, rebinds); });
}
BENCHMARK_CAPTURE(encodeDraws, unchanged, false)->Name("render/draw_unchanged");
BENCHMARK_CAPTURE(encodeDraws, rebinding, true)->Name("render/bind_and_draw");

void encodeMeshDraws(benchmark::State& state) {
    const RenderScene scene;
    const auto library = scene.device->newLibraryWithSource(
        R"({functions: [{name: "object", type: Object, buffers: [0]}, {name: "mesh", type: Mesh}]})", nullptr);
    nyxel::NYQMeshRenderPipelineDescriptor descriptor;
    descriptor.objectFunction = library->newFunctionWithName("object");
    descriptor.meshFunction = library->newFunctionWithName("mesh");
    // Must match the format of the target in `scene.pass`, because the mesh pipeline is used in
    // that pass.
    descriptor.colorAttachments[0].pixelFormat = nyxel::NYQPixelFormat::RGBA8;
    const auto pipeline = scene.device->newRenderPipelineStateWithMeshDescriptor(descriptor, nullptr);
    timeDraws(state, scene, [&](auto& encoder) {
        // Replaces the pipeline that scene.bind() set, so it must precede the first mesh draw. It
        // is timed, but only once per pass.
        encoder.setRenderPipelineState(pipeline.get());
        for (int index = 0; index < RenderScene::kDrawsPerPass; ++index) {
            encoder.drawMeshThreadgroups({4, 1, 1}, {32, 1, 1}, {64, 1, 1});
        }
    });
}
BENCHMARK(encodeMeshDraws)->Name("render/draw_mesh");

}  // namespace
}  // namespace bench
