#include "tests/blit/blit_fixture.h"

#include "tests/support/blit_accesses.h"

namespace ZQV {

DecodedBlits BlitTest::newerCommands(sys::FunctionRef<void(NYQ4CommandBuffer&)> encode) {
    const Ref<NYQ4CommandAllocator> allocator = device->newCommandAllocator();
    const Ref<NYQ4CommandBuffer> commandBuffer = device->newCommandBuffer();
    commandBuffer->beginCommandBufferWithAllocator(allocator.get());
    residency->commit();
    commandBuffer->useResidencySet(residency.get());
    encode(*commandBuffer);
    commandBuffer->endCommandBuffer();
    newerQueue->commit(std::array{commandBuffer.get()});
    return decode(submissions.last(), /*withPlainMemory=*/false);
}

Ref<NYQTexture> BlitTest::newMultisampled(NYQPixelFormat format, uint64_t samples, bool compressed) {
    NYQTextureDescriptor descriptor = plainTexture(format, 64, 64);
    descriptor.textureType = NYQTextureType::Type2DMultisample;
    descriptor.sampleCount = samples;
    descriptor.allowGPUOptimizedContents = compressed;
    descriptor.resourceOptions = NYQResourceStorageModePrivate;
    return newTexture(descriptor);
}

DecodedBlits BlitTest::decode(const TravikSubmission& submission, bool withPlainMemory) {
    DecodedBlits blits = decoder_.decode(submission);
    checkOrder(*device, blits, withPlainMemory);
    return blits;
}

}  // namespace ZQV
