// Asks for the GPU's clock at both ends of a pass.
#include <nyxel/nyxel.h>

#include <cstdio>
#include <cstring>

using namespace nyxel;

// Times a buffer fill by having the blit encoder record the GPU's clock as sample 0 when the pass
// starts and as sample 1 when it ends. The samples are resolved only after waitUntilCompleted(),
// as the pass may not have run before that. Returns false if there is no sample buffer, and
// otherwise whether the command buffer completed.
bool timestamps(NYQDevice& device) {
    Ref<NYQError> error;
    const auto samples =
        device.newCounterSampleBufferWithDescriptor({.counterSet = device.counterSets()[0], .sampleCount = 2}, &error);
    if (!samples) {
        std::printf("%s\n", error->localizedDescription().c_str());
        return false;
    }

    const auto buffer = device.newBufferWithLength(4096);
    const auto commandBuffer = device.newCommandQueue()->commandBuffer();
    const auto encoder = commandBuffer->blitCommandEncoderWithDescriptor(
        {{{{.sampleBuffer = samples, .startOfEncoderSampleIndex = 0, .endOfEncoderSampleIndex = 1}}}});
    encoder->fillBuffer(buffer.get(), {0, buffer->length()}, 1);
    encoder->endEncoding();
    commandBuffer->commit();
    commandBuffer->waitUntilCompleted();

    // Index 0 is the start and index 1 the end, matching the sample indices given to the encoder.
    uint64_t times[2];
    std::memcpy(times, samples->resolveCounterRange({0, 2})->data(), sizeof times);
    std::printf("The fill took %lu ns, as no GPU code runs here.\n", times[1] - times[0]);
    return commandBuffer->status() == NYQCommandBufferStatus::Completed;
}
