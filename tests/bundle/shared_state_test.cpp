// What calls on one object reach in another, which a second thread may be using: each such thing guards itself.
#include "platform/system/recorder.h"
#include "tests/support/device_fixture.h"
#include "tests/support/process.h"
#include "tests/support/submission_decoder.h"

#include <nyxel/nyxel.h>

#include <deque>

namespace ZQV {
namespace {

// Some of these tests expect nothing explicitly: they have to reach their end with both threads at
// work on the shared object.
class SharedStateRaces : public DeviceTest {
protected:
    // The description is pasted in after the name: "buffers: [1]" becomes {functions: [{name:
    // "main", buffers: [1]}]}. It has to be a list of fields without outer braces.
    Ref<NYQComputePipelineState> newKernel(const std::string& description) const {
        NYQComputePipelineDescriptor descriptor;
        descriptor.computeFunction =
            device->newLibraryWithSource("{functions: [{name: \"main\", " + description + "}]}", nullptr)
                ->newFunctionWithName("main");
        return device->newComputePipelineStateWithDescriptor(descriptor, nullptr);
    }
    /// The first thread dispatches again and again while the second calls `disturb`.
    void whileDispatching(const std::function<void(uint32_t round)>& dispatch,
                          const std::function<void(uint32_t round)>& disturb) const {
        std::atomic<bool> done = false;
        test::runOnThreads(2, [&](unsigned thread) {
            if (thread == 1) {
                // Goes on until the dispatches are done, so the number of rounds is open:
                // `disturb` may run far more than 100 times, or not at all. It must cope with any
                // round number.
                for (uint32_t round = 0; !done; ++round) {
                    disturb(round);
                }
                return;
            }
            for (uint32_t round = 0; round < 100; ++round) {
                dispatch(round);
            }
            done = true;
        });
    }
};

/// A commit gives the parts of a pass back to the allocator with which another thread encodes the next pass.
TEST_F(SharedStateRaces, ACommitAndTheAllocatorOfItsCommandBuffers) {
    using Parts = std::vector<Ref<NYQ4CommandBuffer>>;
    constexpr int kPasses = 25;
    constexpr size_t kParts = 4;
    NYQRenderPassDescriptor pass;
    pass.colorAttachments[0].texture = device->newTextureWithDescriptor(
        {.pixelFormat = NYQPixelFormat::RGBA8, .width = 64, .height = 64, .usage = NYQTextureUsageRenderTarget});
    const auto queue = device->newNYQ4CommandQueue();
    const auto allocator = device->newCommandAllocator();
    std::mutex lock;
    std::condition_variable encoded;
    std::deque<Parts> passes;
    test::runOnThreads(2, [&](unsigned thread) {
        for (int round = 0; round < kPasses; ++round) {
            if (thread == 0) {
                Parts parts;
                for (size_t part = 0; part < kParts; ++part) {
                    parts.push_back(device->newCommandBuffer());
                    // All parts of all passes use the one allocator, also while the other thread
                    // commits an earlier pass.
                    parts.back()->beginCommandBufferWithAllocator(allocator.get());
                    // The four parts form a chain: the first only suspends, the second and third
                    // resume and suspend, and the last only resumes.
                    const NYQ4RenderEncoderOptions options =
                        (part != 0 ? NYQ4RenderEncoderOptionResuming : 0) |
                        (part + 1 != kParts ? NYQ4RenderEncoderOptionSuspending : 0);
                    parts.back()->renderCommandEncoderWithDescriptor(pass, options)->endEncoding();
                    parts.back()->endCommandBuffer();
                }
                // The lock covers just the handover. Encoding happens outside it and can overlap
                // with a commit.
                const std::lock_guard guard(lock);
                passes.push_back(std::move(parts));
                encoded.notify_one();
                continue;
            }
            std::unique_lock guard(lock);
            // The condition is checked before waiting, so a pass that was queued earlier isn't
            // missed.
            encoded.wait(guard, [&] { return !passes.empty(); });
            const Parts parts = std::move(passes.front());
            passes.pop_front();
            // Has to come before the commit. With the lock held, the first thread would wait to
            // hand over its next pass, and the two would hardly overlap.
            guard.unlock();
            std::vector<NYQ4CommandBuffer*> committed;
            // Keeps the order of the parts, from the one that starts the pass to the one that ends
            // it. `parts` holds the references while the raw pointers are in use.
            std::ranges::transform(parts, std::back_inserter(committed), &Ref<NYQ4CommandBuffer>::get);
            queue->commit(committed);
        }
    });
}

/// Each takes the one at hand, and empties it when it is done.
TEST_F(SharedStateRaces, AnAllocatorThatThreadsShare) {
    const auto pipeline = newKernel("buffers: [1]");
    const auto queue = device->newNYQ4CommandQueue();
    const auto allocator = device->newCommandAllocator();
    const test::SubmissionRecorder kernel;
    // Each thread has its own command buffers and encoders; the allocator, the queue and the
    // pipeline are common to all four.
    test::runOnThreads(4, [&](unsigned) {
        for (int round = 0; round < 25; ++round) {
            const auto commandBuffer = device->newCommandBuffer();
            commandBuffer->beginCommandBufferWithAllocator(allocator.get());
            const auto encoder = commandBuffer->computeCommandEncoder();
            encoder->setComputePipelineState(pipeline.get());
            encoder->dispatchThreadgroups({1, 1, 1}, {32, 1, 1});
            encoder->endEncoding();
            commandBuffer->endCommandBuffer();
            NYQ4CommandBuffer* const committed[] = {commandBuffer.get()};
            queue->commit(committed);
            // Other threads may be encoding with the same allocator at this moment, and their
            // commands have to stay intact.
            allocator->reset();
        }
    });
    // 4 threads with 25 rounds each make 100 submissions. Each must hold one segment, so no
    // dispatch may be lost or end up in the submission of another thread.
    EXPECT_EQ(kernel.all().size(), 100u);
    for (const TravikSubmission& submission : kernel.all()) {
        EXPECT_EQ(test::segmentsOf(submission).size(), 1u);
    }
}

TEST_F(SharedStateRaces, ACommandBufferThatSeveralThreadsCommit) {
    const auto queue = device->newCommandQueue();
    const auto queue4 = device->newNYQ4CommandQueue();
    const auto allocator = device->newCommandAllocator();
    const test::SubmissionRecorder kernel;
    const sys::Recorder log;
    constexpr int kRounds = 10;
    for (int round = 0; round < kRounds; ++round) {
        // Made anew in each round, as a command buffer can be committed only once.
        const auto commandBuffer = queue->commandBuffer();
        commandBuffer->computeCommandEncoder()->endEncoding();
        const auto commandBuffer4 = device->newCommandBuffer();
        commandBuffer4->beginCommandBufferWithAllocator(allocator.get());
        commandBuffer4->computeCommandEncoder()->endEncoding();
        commandBuffer4->endCommandBuffer();
        // Three threads commit the same two command buffers, and for each of them one thread wins.
        test::runOnThreads(3, [&](unsigned) {
            commandBuffer->commit();
            NYQ4CommandBuffer* const committed[] = {commandBuffer4.get()};
            queue4->commit(committed);
        });
    }
    EXPECT_EQ(kernel.all().size(), 2u * kRounds);
    // Per round, two threads come too late for each of two command buffers: 2 * 2 failures, or 40
    // in ten rounds, next to 20 submissions.
    EXPECT_EQ(log.failures().size(), 2u * 2 * kRounds);
}

/// For a tool, each dispatch copies all tables of its pipeline.
TEST_F(SharedStateRaces, ASampledDispatchAndTheTablesOfItsPipeline) {
    // The buffer stays mapped for all the dispatches and is unmapped only after both threads have
    // finished.
    device->mapShaderSampleBufferWithBuffer({});
    const auto pipeline = newKernel("buffers: [1], program: {traces_rays: true}");
    const auto used = pipeline->newIntersectionFunctionTableWithDescriptor({{.functionCount = 2}});
    // Never set on an encoder. It belongs to the same pipeline, though, so a dispatch that copies
    // the pipeline's tables reads it while the other thread fills it.
    const auto filled = pipeline->newIntersectionFunctionTableWithDescriptor({{.functionCount = 2}});
    const auto queue = device->newCommandQueue();
    whileDispatching(
        [&](uint32_t) {
            const auto commandBuffer = queue->commandBufferWithDescriptor(
                {.captureProgramAddressTable = true, .cloneIntersectionFunctionTablesPerDispatch = true});
            const auto encoder = commandBuffer->sampledComputeCommandEncoderWithProgramInfoBuffer(nullptr, 0);
            encoder->setComputePipelineState(pipeline.get());
            encoder->setIntersectionFunctionTable(used.get(), 1);
            encoder->dispatchThreadgroups({1, 1, 1}, {32, 1, 1});
            encoder->endEncoding();
            commandBuffer->commit();
        },
        [&](uint32_t round) {
            // Alternates between entries 0 and 1, the two that the table has, and the range below
            // covers the same single entry.
            filled->setFunction(nullptr, round % 2);
            filled->setOpaqueTriangleIntersectionFunctionWithSignature(0, NYQRange{round % 2, 1});
        });
    device->unmapShaderSampleBuffer();
}

/// The kernel may have the device change its samplers at any time.
TEST_F(SharedStateRaces, ADispatchAndANotificationForItsConstantSamplers) {
    const auto pipeline = newKernel("constant_samplers: [{max_anisotropy: 1}, {}]");
    const auto queue = device->newCommandQueue();
    // The notifications alternate between 0 and 1, so the samplers keep changing back and forth
    // during the dispatches instead of settling after the first.
    whileDispatching(
        [&](uint32_t) {
            const auto commandBuffer = queue->commandBuffer();
            const auto encoder = commandBuffer->computeCommandEncoder();
            encoder->setComputePipelineState(pipeline.get());
            encoder->dispatchThreadgroups({1, 1, 1}, {32, 1, 1});
            encoder->endEncoding();
            commandBuffer->commit();
        },
        [&](uint32_t round) { core.samplers.applyNotification(round % 2); });
}

}  // namespace
}  // namespace ZQV
