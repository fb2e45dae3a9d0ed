// The cost of encoding a copy. It must not depend on the size, so each kind of copy runs at two sizes.
#include "bench/loaded_device.h"
#include "bench/yardstick.h"

#include <nyxel/buffer.h>
#include <nyxel/command_queue.h>
#include <nyxel/command_queue4.h>
#include <nyxel/compute_encoder4.h>
#include <nyxel/texture.h>

#include <ctime>

namespace bench {
namespace {

using namespace nyxel;

constexpr int kCopiesPerCommandBuffer = 256;

/// Reports the cost of a large copy divided by that of a small one, as the counter "over_small".
struct SizeRatio {
    void report(benchmark::State& state, std::clock_t start) {
        const double cost = static_cast<double>(std::clock() - start) / static_cast<double>(state.iterations());
        if (state.range(1) <= smallSize) {
            smallSize = state.range(1);
            smallCost = cost;
        } else {
            state.counters["over_small"] = cost / smallCost;
        }
    }

    int64_t smallSize = INT64_MAX;
    double smallCost = 0;
};

/// Encodes copies for an NYQCommandQueue, or with shaders for an NYQ4CommandQueue if `state.range(0)` is 1.
void measureCopies(benchmark::State& state, NYQDevice& device, auto copy) {
    // One ratio for each type of queue. Every kind of copy instantiates this function again, and so has its own ratios.
    static SizeRatio ratios[2];
    const std::clock_t start = std::clock();
    const auto encodeAll = [&](const auto& encoder) {
        for (int i = 0; i < kCopiesPerCommandBuffer; ++i) {
            copy(*encoder);
        }
        encoder->endEncoding();
    };
    if (state.range(0) == 0) {
        const auto queue = device.newCommandQueue();
        for (auto _ : state) {
            const auto commandBuffer = queue->commandBuffer();
            encodeAll(commandBuffer->blitCommandEncoder());
            commandBuffer->commit();
        }
    } else {
        const auto queue = device.newNYQ4CommandQueue();
        const auto allocator = device.newCommandAllocator();
        const auto commandBuffer = device.newCommandBuffer();
        for (auto _ : state) {
            commandBuffer->beginCommandBufferWithAllocator(allocator.get());
            encodeAll(commandBuffer->computeCommandEncoder());
            commandBuffer->endCommandBuffer();
            queue->commit(std::array{commandBuffer.get()});
            allocator->reset();
        }
    }
    ratios[state.range(0)].report(state, start);
    reportCostInMemcpyBytes(state, kCopiesPerCommandBuffer);
}

void copyBuffer(benchmark::State& state) {
    const auto device = loadDevice();
    const auto size = static_cast<uint64_t>(state.range(1));
    const auto from = device->newBufferWithLength(size, NYQResourceStorageModePrivate);
    const auto to = device->newBufferWithLength(size, NYQResourceStorageModePrivate);
    measureCopies(state, *device, [&](auto& encoder) { encoder.copyFromBuffer(from.get(), 0, to.get(), 0, size); });
}
BENCHMARK(copyBuffer)
    ->Name("blit/copy_buffer")
    ->ArgNames({"shader", "bytes"})
    ->ArgsProduct({{0, 1}, {4 << 10, 256 << 20}});

void copyTexture(benchmark::State& state) {
    const auto device = loadDevice();
    const auto side = static_cast<uint64_t>(state.range(1));
    auto descriptor =
        NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(NYQPixelFormat::RGBA8, side, side, false);
    descriptor.resourceOptions = NYQResourceStorageModePrivate;
    const auto from = device->newTextureWithDescriptor(descriptor);
    const auto to = device->newTextureWithDescriptor(descriptor);
    measureCopies(state, *device, [&](auto& encoder) {
        encoder.copyFromTexture(from.get(), 0, 0, {}, {side, side, 1}, to.get(), 0, 0, {});
    });
}
BENCHMARK(copyTexture)->Name("blit/copy_texture")->ArgNames({"shader", "side"})->ArgsProduct({{0, 1}, {64, 4096}});

}  // namespace
}  // namespace bench
