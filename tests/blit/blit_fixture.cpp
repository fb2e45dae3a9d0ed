/*
 * Carries command buffers of the newer generation through one whole round, from allocator to
 * commit, and turns the submission into decoded blits. Decoding goes through `decode`, which also
 * checks the order of the blits it finds. `expectCommandsInOrder` does the like one level up, for
 * neighbouring commands of the last submission, by comparing the resources they list, so it has to
 * run before anything else is submitted.
 */
#include "tests/blit/blit_fixture.h"

#include "tests/support/blit_accesses.h"

namespace ZQV {

DecodedBlits BlitTest::newerCommands(sys::FunctionRef<void(NYQ4CommandBuffer&)> encode) {
    const Ref<NYQ4CommandAllocator> allocator = device->newCommandAllocator();
    const Ref<NYQ4CommandBuffer> commandBuffer = device->newCommandBuffer();
    commandBuffer->beginCommandBufferWithAllocator(allocator.get());
    // Takes in what tests have added to the set so far, before the command buffer uses it.
    residency->commit();
    commandBuffer->useResidencySet(residency.get());
    encode(*commandBuffer);
    commandBuffer->endCommandBuffer();
    newerQueue->commit(std::array{commandBuffer.get()});
    return decode(submissions.last(), /*withPlainMemory=*/false);
}

void BlitTest::expectCommandsInOrder() const {
    // The kernel lets commands overlap unless one writes what the other has listed, in stages that they have.
    const auto usageOf = [](const test::KernelCommand& command, uint32_t resourceID) {
        const SegmentKind kind = command.head().kind;
        return command.usageOf(resourceID).value_or(0) & (kind == SegmentKind::Compute      ? kUsageReadWrite
                                                          : kind == SegmentKind::FastRender ? kUsageFragmentReadWrite
                                                                                            : kUsageOrdersAll);
    };
    const auto areOrdered = [&](const test::KernelCommand& first, const test::KernelCommand& second) {
        return std::ranges::any_of(first.resources(), [&](const TravikResourceListEntry& entry) {
            // A resource counts only if both commands list it in stages that their kind has, and
            // one of them writes it; two reads order nothing.
            const uint32_t one = usageOf(first, entry.resourceID), other = usageOf(second, entry.resourceID);
            return one != 0 && other != 0 && ((one | other) & kUsageShaderWrites) != 0;
        });
    };
    const std::vector<test::KernelCommand> commands = segments();
    // Looks for a neighbouring pair that nothing orders. With fewer than two commands there is
    // none, and the check holds.
    EXPECT_TRUE(std::ranges::adjacent_find(commands, std::not_fn(areOrdered)) == commands.end())
        << "Nothing orders two commands of one encoder";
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
