/*
 * Times the creation and release of a render pipeline, with and without support for indirect
 * command buffers. Two checks after the loop guard the result: the compiler must not have been
 * asked for anything, and the device's allocated size must not have grown.
 */
#include "bench/loaded_device.h"
#include "bench/yardstick.h"
#include "platform/compiler_service/probe.h"

#include <nyxel/pixel_format.h>
#include <nyxel/render_pipeline.h>

namespace nyxel {
namespace {

/// Creates and releases a pipeline whose two program variants are cached.
void createRenderPipeline(benchmark::State& state) {
    const Ref<NYQDevice> device = bench::loadDevice();
    const Ref<NYQLibrary> library = device->newLibraryWithSource(R"({functions: [
        {name: "v", type: Vertex, buffers: [0, 1], varyings: [{name: "uv"}]},
        {name: "f", type: Fragment, buffers: [0], varyings: [{name: "uv"}]}]})",
                                                                 nullptr);
    NYQRenderPipelineDescriptor descriptor;
    descriptor.vertexFunction = library->newFunctionWithName("v");
    descriptor.fragmentFunction = library->newFunctionWithName("f");
    descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
    descriptor.supportIndirectCommandBuffers = state.range() != 0;
    // This first creation has the programs compiled before the loop and is the only one whose
    // error is examined. The pipeline itself is released at once.
    if (Ref<NYQError> error; !device->newRenderPipelineStateWithDescriptor(descriptor, &error)) {
        return state.SkipWithError(error->localizedDescription().c_str());
    }

    const CompilerProbe probe;
    // Read after the first creation, so that memory which stays allocated from it does not count
    // as growth in the loop.
    const uint64_t allocated = device->currentAllocatedSize();
    for (auto _ : state) {
        benchmark::DoNotOptimize(device->newRenderPipelineStateWithDescriptor(descriptor, nullptr));
    }
    if (!probe.requests().empty()) {
        state.SkipWithError("a cached variant was asked of the compiler");
    } else if (device->currentAllocatedSize() > allocated) {
        state.SkipWithError("the heaps grew");
    }
    bench::reportCostInMemcpyBytes(state);
}
BENCHMARK(createRenderPipeline)->Name("render/pipeline_create")->ArgName("indirect")->Arg(0)->Arg(1);

}  // namespace
}  // namespace nyxel
