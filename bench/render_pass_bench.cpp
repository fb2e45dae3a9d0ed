#include "bench/loaded_device.h"
#include "bench/yardstick.h"
#include "platform/system/work_queue.h"

#include <nyxel/command_queue.h>
#include <nyxel/render_encoder.h>
#include <nyxel/render_pass.h>

namespace bench {
namespace {

using namespace nyxel;

/// The texture is not compressed, because a fast clear would replace an empty pass that clears compressed textures.
NYQRenderPassAttachmentDescriptor clearedAttachment(NYQDevice& device, NYQPixelFormat format) {
    auto descriptor = NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(format, 1920, 1080, false);
    descriptor.usage = NYQTextureUsageRenderTarget;
    descriptor.allowGPUOptimizedContents = false;
    return {.texture = device.newTextureWithDescriptor(descriptor),
            .loadAction = NYQLoadAction::Clear,
            .storeAction = NYQStoreAction::Store};
}

/// Begins and ends passes with a colour and a depth attachment. Replacing command buffers is not timed.
void emptyPass(benchmark::State& state) {
    constexpr int kPassesPerBuffer = 64;
    const auto device = loadDevice();
    const auto queue = device->newCommandQueue();
    const NYQRenderPassDescriptor pass{.colorAttachments = {{{clearedAttachment(*device, NYQPixelFormat::RGBA8)}}},
                                       .depthAttachment = {clearedAttachment(*device, NYQPixelFormat::D16)}};
    auto commandBuffer = queue->commandBuffer();
    commandBuffer->renderCommandEncoderWithDescriptor(pass)->endEncoding();
    sys::waitUntilIdle();  // Waits until the pass's programs are compiled.

    for (auto _ : state) {
        state.PauseTiming();
        commandBuffer->commit();
        commandBuffer = queue->commandBuffer();
        state.ResumeTiming();
        for (int index = 0; index < kPassesPerBuffer; ++index) {
            commandBuffer->renderCommandEncoderWithDescriptor(pass)->endEncoding();
        }
    }
    reportCostInMemcpyBytes(state, kPassesPerBuffer);
}
BENCHMARK(emptyPass)->Name("render/empty_pass");

}  // namespace
}  // namespace bench
