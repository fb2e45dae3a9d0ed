/*
 * Times the creation of a compute pipeline whose program is already compiled. The variants differ
 * only in their thread limit, and all are created before the loop. A probe then checks that the
 * loop never reached the compiler, because compilation would swamp the cost of the lookup.
 */
#include "bench/loaded_device.h"
#include "bench/yardstick.h"
#include "platform/compiler_service/probe.h"

#include <nyxel/compute_pipeline.h>

namespace nyxel {
namespace {

/// Creates a compute pipeline whose compiled program is the oldest of `state.range()` variants in the cache.
void createCachedPipeline(benchmark::State& state) {
    const Ref<NYQDevice> device = bench::loadDevice();
    NYQComputePipelineDescriptor descriptor;
    descriptor.computeFunction = device->newLibraryWithSource(R"({functions: [{name: "f", buffers: [0, 1]}]})", nullptr)
                                     ->newFunctionWithName("f");
    for (int64_t threads = 1; threads <= state.range(); ++threads) {
        descriptor.maxTotalThreadsPerThreadgroup = static_cast<uint32_t>(threads);
        device->newComputePipelineStateWithDescriptor(descriptor, nullptr);
    }

    // Limit 1 was created first, so with the argument 1024 another 1023 variants have followed it.
    descriptor.maxTotalThreadsPerThreadgroup = 1;
    const CompilerProbe probe;
    for (auto _ : state) {
        benchmark::DoNotOptimize(device->newComputePipelineStateWithDescriptor(descriptor, nullptr));
    }
    if (!probe.requests().empty()) {
        state.SkipWithError("a cached variant was asked of the compiler");
    }
    bench::reportCostInMemcpyBytes(state);
}
BENCHMARK(createCachedPipeline)->Name("programs/pipeline_cache_hit")->Arg(1)->Arg(1024);

}  // namespace
}  // namespace nyxel
