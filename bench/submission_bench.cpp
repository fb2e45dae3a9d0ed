#include "bench/loaded_device.h"
#include "bench/yardstick.h"

#include <nyxel/command_queue.h>

namespace bench {
namespace {

/// Creates, commits and completes a classic command buffer without encoders.
void emptyCommit(benchmark::State& state) {
    const auto queue = loadDevice()->newCommandQueue();
    for (auto _ : state) {
        const auto commandBuffer = queue->commandBuffer();
        commandBuffer->commit();
        commandBuffer->waitUntilCompleted();
    }
    reportCostInMemcpyBytes(state);
}
BENCHMARK(emptyCommit)->Name("submission/empty_commit");

}  // namespace
}  // namespace bench
