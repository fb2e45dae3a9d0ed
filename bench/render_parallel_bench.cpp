/*
 * Measures how encoding scales when one render pass is split over several threads. Starting and
 * joining the threads is timed, but committing and executing the commands is not.
 */
#include "bench/render_scene.h"

#include <benchmark/benchmark.h>

#include <thread>

namespace bench {
namespace {

using namespace nyxel;

/// Binds and draws with `state.range()` sub-encoders, each on its own thread, and merges their commands.
void parallelDraws(benchmark::State& state) {
    constexpr int kRounds = 3;
    const RenderScene scene;
    const auto draw = [&](const Ref<NYQRenderCommandEncoder>& encoder) {
        scene.bind(*encoder);
        for (int round = 0; round < kRounds; ++round) {
            scene.draw(*encoder, /*rebinds=*/true);
        }
        encoder->endEncoding();
    };

    auto commandBuffer = scene.queue->commandBuffer();
    for (auto _ : state) {
        const auto parallel = commandBuffer->parallelRenderCommandEncoderWithDescriptor(scene.pass);
        std::vector<std::jthread> threads;
        for (int64_t thread = 0; thread < state.range(); ++thread) {
            threads.emplace_back(draw, parallel->renderCommandEncoder());
        }
        // Destroying each jthread joins it, so every sub-encoder has ended before the parallel
        // encoder does.
        threads.clear();
        parallel->endEncoding();

        state.PauseTiming();
        commandBuffer->commit();
        commandBuffer->waitUntilCompleted();
        commandBuffer = scene.queue->commandBuffer();
        state.ResumeTiming();
    }
    // With four threads, an iteration counts 4 * 3 * 20,000 = 240,000 draws.
    state.SetItemsProcessed(state.iterations() * state.range() * kRounds * RenderScene::kDrawsPerPass);
}
// Uses real time, because the CPU time of the main thread leaves out the work of the others.
BENCHMARK(parallelDraws)->Name("render/parallel_draws")->Arg(1)->Arg(2)->Arg(4)->UseRealTime();

}  // namespace
}  // namespace bench
