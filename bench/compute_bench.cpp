/*
 * Times compute passes of 1000 dispatches, each of which follows a change of the buffer at index
 * 0. An iteration takes a new command buffer, records the pass, commits it and waits for it to
 * complete, so the time covers execution as well as encoding. The device, pipeline and buffers are
 * made once before the loop.
 */
#include "bench/loaded_device.h"
#include "bench/yardstick.h"

#include <nyxel/buffer.h>
#include <nyxel/command_queue.h>
#include <nyxel/compute_encoder.h>
#include <nyxel/compute_pipeline.h>
#include <nyxel/library.h>
#include <nyxel/pipeline_descriptor.h>

namespace bench {
namespace {

void bindAndDispatch(benchmark::State& state) {
    constexpr int kDispatchesPerPass = 1000;
    const auto device = loadDevice();
    nyxel::NYQComputePipelineDescriptor descriptor;
    descriptor.computeFunction =
        device->newLibraryWithSource(R"({functions: [{name: "kernel", buffers: [0]}]})", nullptr)
            ->newFunctionWithName("kernel");
    const auto pipeline = device->newComputePipelineStateWithDescriptor(descriptor, nullptr);
    const std::array buffers{device->newBufferWithLength(1 << 20), device->newBufferWithLength(1 << 20)};
    const auto queue = device->newCommandQueue();

    for (auto _ : state) {
        const auto commandBuffer = queue->commandBuffer();
        const auto encoder = commandBuffer->computeCommandEncoder();
        encoder->setComputePipelineState(pipeline.get());
        for (int index = 0; index < kDispatchesPerPass; ++index) {
            // The buffers take turns, so that each dispatch binds a different one from the
            // dispatch before it, and no call merely repeats a binding.
            encoder->setBuffer(buffers[index % 2].get(), 0, 0);
            encoder->dispatchThreadgroups({4, 2, 1}, {8, 8, 1});
        }
        encoder->endEncoding();
        commandBuffer->commit();
        commandBuffer->waitUntilCompleted();
    }
    reportCostInMemcpyBytes(state, kDispatchesPerPass);
}
BENCHMARK(bindAndDispatch)->Name("compute/bind_and_dispatch");

}  // namespace
}  // namespace bench
