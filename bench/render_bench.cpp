#include "bench/render_scene.h"
#include "bench/yardstick.h"

namespace bench {
namespace {

/// Draws on a classic encoder. The growth of its pools is timed; the pass around them and its commit are not.
void encodeDraws(benchmark::State& state, bool rebinds) {
    const RenderScene scene;
    for (auto _ : state) {
        state.PauseTiming();
        const auto commandBuffer = scene.queue->commandBuffer();
        const auto encoder = commandBuffer->renderCommandEncoderWithDescriptor(scene.pass);
        scene.bind(*encoder);
        state.ResumeTiming();

        scene.draw(*encoder, rebinds);

        state.PauseTiming();
        encoder->endEncoding();
        commandBuffer->commit();
        commandBuffer->waitUntilCompleted();
        state.ResumeTiming();
    }
    reportCostInMemcpyBytes(state, RenderScene::kDrawsPerPass);
}
BENCHMARK_CAPTURE(encodeDraws, unchanged, false)->Name("render/draw_unchanged");
BENCHMARK_CAPTURE(encodeDraws, rebinding, true)->Name("render/bind_and_draw");

}  // namespace
}  // namespace bench
