/*
 * Times the way of command buffers through a queue: an empty one from creation to completion, the
 * delay until a completion handler runs, and a stream of small frames. The frames overlap, with at
 * most three in flight, while the other two benchmarks wait for each command buffer before they
 * create the next.
 */
#include "bench/loaded_device.h"
#include "bench/yardstick.h"

#include <nyxel/nyxel.h>

#include <chrono>
#include <semaphore>

namespace bench {
namespace {

using nyxel::NYQCommandBuffer;
using nyxel::Ref;

/// Creates, commits and completes a command buffer without encoders.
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

/// Measures the time from the call of commit() to the start of the completion handler, which runs on another thread.
void commitToHandler(benchmark::State& state) {
    using Clock = std::chrono::steady_clock;
    const auto queue = loadDevice()->newCommandQueue();
    for (auto _ : state) {
        const auto commandBuffer = queue->commandBuffer();
        Clock::time_point called;
        // The handler writes to a local variable of this iteration, so it must have run before
        // waitUntilCompleted() returns and `called` is read.
        commandBuffer->addCompletedHandler([&](NYQCommandBuffer&) { called = Clock::now(); });
        const Clock::time_point start = Clock::now();
        commandBuffer->commit();
        commandBuffer->waitUntilCompleted();
        state.SetIterationTime(std::chrono::duration<double>(called - start).count());
    }
}
// Only the time passed to SetIterationTime() counts, which leaves out creating the command buffer
// and waking the waiting thread.
BENCHMARK(commitToHandler)->Name("submission/commit_to_handler")->UseManualTime();

/// Commits small frames, of which up to three are in flight.
template <bool kHasHandler>
void frame(benchmark::State& state) {
    const auto device = loadDevice();
    const auto queue = device->newCommandQueue();
    const auto buffer = device->newBufferWithLength(4096);
    // Counts the free places for frames if there is a handler. The fourth acquire() blocks until
    // the handler of an earlier frame has released a place.
    std::counting_semaphore underWay(3);
    std::array<Ref<NYQCommandBuffer>, 3> frames;
    size_t next = 0;
    for (auto _ : state) {
        // Without a handler, the slots limit the frames: frame 3 takes slot 0 again and first
        // waits for frame 0.
        Ref<NYQCommandBuffer>& commandBuffer = frames[next++ % frames.size()];
        if (kHasHandler) {
            underWay.acquire();
        } else if (commandBuffer) {
            commandBuffer->waitUntilCompleted();
        }
        commandBuffer = queue->commandBuffer();
        const auto encoder = commandBuffer->blitCommandEncoder();
        encoder->fillBuffer(buffer.get(), {0, 4096}, 0);
        encoder->endEncoding();
        if (kHasHandler) {
            commandBuffer->addCompletedHandler([&](NYQCommandBuffer&) { underWay.release(); });
        }
        commandBuffer->commit();
    }
    // The handlers refer to `underWay` on this stack, so no frame may be pending on return. A slot
    // is null if fewer than three iterations ran.
    std::ranges::for_each(frames, [](const auto& each) { each ? each->waitUntilCompleted() : void(); });
}
BENCHMARK(frame<false>)->Name("submission/frame");
BENCHMARK(frame<true>)->Name("submission/frame_with_handler");

}  // namespace
}  // namespace bench
