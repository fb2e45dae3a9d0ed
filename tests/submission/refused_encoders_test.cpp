// Making an encoder while the host refuses memory.
#include "tests/support/allocation_counter.h"
#include "tests/support/device_fixture.h"
#include "tests/support/submission_decoder.h"

#include <nyxel/nyxel.h>

#include <set>

#ifndef NYXEL_SANITIZED

namespace ZQV {
namespace {

using Encoder = Ref<NYQCommandEncoder>;

// No attachment is set, so the descriptor itself has to give the size and sample count.
NYQRenderPassDescriptor smallPass() {
    NYQRenderPassDescriptor pass;
    pass.renderTargetWidth = pass.renderTargetHeight = 64;
    pass.defaultRasterSampleCount = 1;
    return pass;
}

/// Refuses each allocation of `make` in turn, which makes an encoder behind other work. The next attempt must then give
/// what the first would have.
template <class Begin, class Make, class Commit>
void refuseEach(const char* kind, Begin begin, Make make, Commit commit) {
    SCOPED_TRACE(kind);
    // Holds the distinct command counts of all rounds. In the last round nothing is refused, so a
    // single value at the end means that the retried rounds match the undisturbed one.
    std::set<size_t> commandCounts;
    bool isRefused = true;
    // Steps by one up to 8, then by growing gaps: 10, 12, 14, 16, 19. Later allocations are
    // therefore sampled. The loop ends once number exceeds the allocations that make performs,
    // because then no refusal happens.
    for (uint64_t number = 1; isRefused; number += 1 + number / 8) {  // Most of many are the compiler's.
        // A new device per round keeps anything cached or half made in one round from reaching the
        // next.
        const Ref<NYQDevice> device = newTestDevice();
        const auto commandBuffer = begin(*device);
        Encoder encoder;
        try {
            // Lives only inside the try block, so the second attempt below is no longer refused. A
            // throw skips the assignment to isRefused, which then stays true and keeps the loop
            // going.
            const test::RefusedAllocation refused(number);
            encoder = make(*commandBuffer);
            isRefused = refused.hasHappened();
        } catch (const std::bad_alloc&) {
        }
        // Covers both a throw and a null result. An encoder that was made in spite of the refusal
        // is kept and not made again.
        if (!encoder) {
            encoder = make(*commandBuffer);
        }
        ASSERT_TRUE(encoder) << number;
        encoder->endEncoding();
        const test::SubmissionRecorder recorder;
        commit(*device, *commandBuffer);
        // Only the number of commands is compared, not their contents.
        commandCounts.insert(test::commandsOf(recorder.last()).size());
    }
    EXPECT_EQ(commandCounts.size(), 1u);
}

TEST(RefusedEncoders, LeaveAClassicCommandBufferAsItWas) {
    const auto begin = [](NYQDevice& device) {
        const auto commandBuffer = device.newCommandQueue()->commandBuffer();
        // This ended encoder is the earlier work that a refused attempt must leave intact.
        commandBuffer->blitCommandEncoder()->endEncoding();
        return commandBuffer;
    };
    const auto commit = [](NYQDevice&, NYQCommandBuffer& commandBuffer) {
        commandBuffer.commit();
        commandBuffer.waitUntilCompleted();
        EXPECT_EQ(commandBuffer.status(), NYQCommandBufferStatus::Completed);
    };
    using To = NYQCommandBuffer;
    // A lambda without captures converts to this pointer type only if its return type is exactly
    // Encoder, hence the explicit return types.
    const std::pair<const char*, Encoder (*)(To&)> kinds[] = {
        {"compute", [](To& to) -> Encoder { return to.computeCommandEncoder(); }},
        {"blit", [](To& to) -> Encoder { return to.blitCommandEncoder(); }},
        {"resource state", [](To& to) -> Encoder { return to.resourceStateCommandEncoder(); }},
        {"acceleration structure", [](To& to) -> Encoder { return to.accelerationStructureCommandEncoder(); }},
        {"render", [](To& to) -> Encoder { return to.renderCommandEncoderWithDescriptor(smallPass()); }},
        {"parallel", [](To& to) -> Encoder { return to.parallelRenderCommandEncoderWithDescriptor(smallPass()); }},
    };
    for (const auto& [kind, make] : kinds) {
        refuseEach(kind, begin, make, commit);
    }
}

TEST(RefusedEncoders, LeaveANewerCommandBufferAsItWas) {
    const auto begin = [](NYQDevice& device) {
        const auto commandBuffer = device.newCommandBuffer();
        commandBuffer->beginCommandBufferWithAllocator(device.newCommandAllocator().get());
        // The earlier work here is a render pass ended with the suspending option, so each encoder
        // under test follows a suspended pass.
        commandBuffer->renderCommandEncoderWithDescriptor(smallPass(), NYQ4RenderEncoderOptionSuspending)
            ->endEncoding();
        return commandBuffer;
    };
    const auto commit = [](NYQDevice& device, NYQ4CommandBuffer& commandBuffer) {
        commandBuffer.endCommandBuffer();
        // Unlike the classic case, nothing waits for completion or checks a status; only the
        // recorded commands count.
        device.newNYQ4CommandQueue()->commit(std::array{&commandBuffer}, nullptr);
    };
    using To = NYQ4CommandBuffer;
    const std::pair<const char*, Encoder (*)(To&)> kinds[] = {
        {"compute", [](To& to) -> Encoder { return to.computeCommandEncoder(); }},
        {"machine learning", [](To& to) -> Encoder { return to.machineLearningCommandEncoder(); }},
        {"render", [](To& to) -> Encoder { return to.renderCommandEncoderWithDescriptor(smallPass(), {}); }},
    };
    for (const auto& [kind, make] : kinds) {
        refuseEach(kind, begin, make, commit);
    }
}

}  // namespace
}  // namespace ZQV

#endif
