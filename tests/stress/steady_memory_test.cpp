/*
 * Runs a workload until caches and pools have filled, notes the memory in use, then goes on with
 * the same work, mostly for much longer, and expects the figure to hold. Host memory may grow by
 * less than 256 KiB, which covers noise but not a small loss at each step. The device's allocated
 * size must come out exactly equal. Each test makes its own device, so no figure depends on the
 * test before it.
 */
#include "platform/system/clock.h"
#include "tests/support/allocation_counter.h"
#include "tests/support/device_fixture.h"
#include "tests/support/dice.h"
#include "tests/support/process.h"

#include <nyxel/nyxel.h>

#include <random>

namespace ZQV {
namespace {

/// Frames of an application that fades textures in and adapts itself to the GPU: each has a sampler clamp and a view
/// that none had before, signals an event of its own, and asks for the performance state.
TEST(SteadyMemory, FramesLeaveNothingBehind) {
    const Ref<ZQVDeviceBase> device = newTestDevice();
    const Ref<NYQCommandQueue> queue = device->newCommandQueue();
    const Ref<NYQSamplerState> sampler = device->newSamplerStateWithDescriptor({});
    const Ref<NYQTexture> texture = device->newTextureWithDescriptor({.width = 64, .height = 64});
    float clamp = 0;
    const auto showFrames = [&](uint32_t count) {
        for (uint32_t frame = 0; frame < count; ++frame) {
            const Ref<NYQCommandBuffer> commandBuffer = queue->commandBuffer();
            const Ref<NYQComputeCommandEncoder> encoder = commandBuffer->computeCommandEncoder();
            // `clamp` lives outside the lambda, so the second call goes on from the first and no
            // value repeats. After 22000 frames it is near 2.2, still far below the upper clamp of
            // 12.
            encoder->setSamplerState(sampler.get(), clamp += 0.0001f, 12, 0);
            encoder->setTexture(texture->newTextureViewWithPixelFormat(NYQPixelFormat::RGBA8UI).get(), 0);
            encoder->endEncoding();
            commandBuffer->encodeSignalEvent(device->newSharedEvent().get(), 1);
            commandBuffer->commit();
            // Each frame is finished before the next begins, so work in flight never counts as
            // memory left behind.
            commandBuffer->waitUntilCompleted();
            device->currentPerformanceState();
        }
        return test::allocatedBytes();
    };
    const size_t afterTheFirst = showFrames(2000);
    // Over 20000 frames the slack comes to about 13 bytes a frame, so even 16 bytes lost each time
    // would fail.
    EXPECT_LT(showFrames(20000), afterTheFirst + 256 * KiB);
}

// Nothing is committed here: this measures only what beginning, encoding and letting go of both
// objects cost. With 200 rounds, a lasting loss of some 1.3 KiB a round is enough to fail.
TEST(SteadyMemory, CommandAllocatorsLeaveNothingBehind) {
    const Ref<ZQVDeviceBase> device = newTestDevice();
    const auto useAllocators = [&](uint32_t count) {
        for (; count > 0; --count) {
            const Ref<NYQ4CommandAllocator> allocator = device->newCommandAllocator();
            const Ref<NYQ4CommandBuffer> commandBuffer = device->newCommandBuffer();
            commandBuffer->beginCommandBufferWithAllocator(allocator.get());
            commandBuffer->computeCommandEncoder()->endEncoding();
            commandBuffer->endCommandBuffer();
        }
        return test::allocatedBytes();
    };
    const size_t afterTheFirst = useAllocators(20);
    EXPECT_LT(useAllocators(200), afterTheFirst + 256 * KiB);
}

/// A job system hands its allocators to whichever thread comes next.
TEST(SteadyMemory, AnAllocatorNeedsNoMoreForEachThreadThatUsesIt) {
    const Ref<ZQVDeviceBase> device = newTestDevice();
    const Ref<NYQ4CommandAllocator> allocator = device->newCommandAllocator();
    const Ref<NYQ4CommandBuffer> commandBuffer = device->newCommandBuffer();
    const auto buffer = device->newBufferWithLength(4096);
    const auto encode = [&](unsigned) {
        commandBuffer->beginCommandBufferWithAllocator(allocator.get());
        const auto encoder = commandBuffer->computeCommandEncoder();
        encoder->fillBuffer(buffer.get(), {0, 4096}, 1);
        encoder->endEncoding();
        commandBuffer->endCommandBuffer();
        // No work was committed, so the GPU cannot be using the memory that is taken back here for
        // the next round.
        allocator->reset();
    };
    encode(0);
    const uint64_t gpuBytes = device->currentAllocatedSize();
    // One thread at a time, since the allocator and the command buffer are shared without a lock.
    for (int thread = 0; thread < 8; ++thread) {
        test::runOnThreads(1, encode);
    }
    EXPECT_EQ(device->currentAllocatedSize(), gpuBytes);
}

/// A game that streams its surroundings into one heap, beside what it keeps for good.
TEST(SteadyMemory, AHeapStaysWholeWhileItsResourcesAreReplacedAtRandom) {
    const sys::ManualClock stopped;  // An idle device would free memory.
    const Ref<ZQVDeviceBase> device = newTestDevice();
    const Ref<NYQHeap> heap = device->newHeapWithDescriptor({.size = 256 * MiB});
    test::Dice dice(1);
    std::vector<Ref<NYQResource>> resources(1000);
    const auto replace = [&](Ref<NYQResource>& resource) {
        // The old resource goes first, so that its room is free for the new one and the heap never
        // has to hold both.
        resource.reset();
        dice.choose([&] { resource = heap->newBufferWithLength(dice.upTo(MiB / 2), NYQResourceStorageModePrivate); },
                    [&] { resource = heap->newTextureWithDescriptor({.width = dice.upTo(512), .height = 256}); },
                    [&] { resource = heap->newAccelerationStructureWithSize(dice.upTo(MiB / 4)); });
        ASSERT_TRUE(resource);
    };
    const auto stream = [&](uint32_t count) {
        for (; count > 0; --count) {
            // The first 200 are never replaced. They stay scattered among the others, so free room
            // has to be joined again around them.
            replace(resources[dice.between(200, 999)]);
        }
        // Asks for half of the free room in one piece, which fails if that room has crumbled. With
        // 200 MiB used, that is a single buffer of 28 MiB. It is released at once and does not
        // disturb the next round.
        EXPECT_TRUE(heap->newBufferWithLength((heap->size() - heap->usedSize()) / 2, NYQResourceStorageModePrivate));
    };
    std::ranges::for_each(resources, replace);
    stream(20000);
    const uint64_t gpuBytes = device->currentAllocatedSize();
    const size_t hostBytes = test::allocatedBytes();
    for (int round = 0; round < 20; ++round) {
        stream(5000);
    }
    EXPECT_EQ(device->currentAllocatedSize(), gpuBytes);
    EXPECT_LT(test::allocatedBytes(), hostBytes + 256 * KiB);
}

/// A ring of frames: each is committed before the event for which the last one waits. The queue never runs empty.
TEST(SteadyMemory, AQueueThatAlwaysHasWorkKeepsNoneOfWhatIsDone) {
    const Ref<ZQVDeviceBase> device = newTestDevice();
    const Ref<NYQCommandQueue> queue = device->newCommandQueue();
    const Ref<NYQSharedEvent> event = device->newSharedEvent();
    uint64_t frame = 0;
    const auto showFrames = [&](uint32_t count) {
        for (const uint64_t end = frame + count; frame < end; ++frame) {
            const Ref<NYQCommandBuffer> commandBuffer = queue->commandBuffer();
            commandBuffer->encodeWaitForEvent(event.get(), frame + 1);
            commandBuffer->commit();
            // Lets the frame before this one go, not this one. Frame 1 waits for 2 and is
            // committed, and only then does the value 1 release frame 0. Signalling before the
            // commit would let the queue run empty.
            event->setSignaledValue(frame);
        }
        return test::allocatedBytes();
    };
    const size_t afterTheFirst = showFrames(2000);
    EXPECT_LT(showFrames(20000), afterTheFirst + 256 * KiB);
    // The last frame, 21999, waits for 22000, which is what `frame` now holds. Without this its
    // work would still be waiting when the test ends.
    event->setSignaledValue(frame);
}

/// A program that reloads its shaders while it has work open: of a hundred pipelines, another one is replaced each
/// time.
TEST(SteadyMemory, PipelinesReplacedAtRandomLeaveNothingBehind) {
    const Ref<ZQVDeviceBase> device = newTestDevice();
    const Ref<NYQCommandBuffer> openWork = device->newCommandQueue()->commandBuffer();
    std::mt19937 random(1);
    std::vector<Ref<NYQComputePipelineState>> pipelines(100);
    const auto replace = [&](uint32_t count) {
        for (; count > 0; --count) {
            std::string data = "common_bytes: " + std::to_string(1 + random() % 8000);
            data += random() % 2 ? R"(, data_symbols: [{name: "zeros", section: Common}], table_references: ["zeros"])"
                                 : "";
            const auto library = device->newLibraryWithSource("{functions: [{name: \"f\", " + data + "}]}", nullptr);
            NYQComputePipelineDescriptor descriptor;
            descriptor.computeFunction = library->newFunctionWithName("f");
            Ref<NYQComputePipelineState>& pipeline = pipelines[random() % pipelines.size()];
            // Releases the old pipeline before the new one is made, so that there are never more
            // than a hundred.
            pipeline = nullptr;
            pipeline = device->newComputePipelineStateWithDescriptor(descriptor, nullptr);
            ASSERT_TRUE(pipeline);
        }
    };
    replace(2000);
    const uint64_t gpuBytes = device->currentAllocatedSize();
    const size_t hostBytes = test::allocatedBytes();
    replace(10000);
    // The pipelines held now differ in size from those at the first measurement, so the total must
    // not follow the sizes that happen to be held.
    EXPECT_EQ(device->currentAllocatedSize(), gpuBytes);
    EXPECT_LT(test::allocatedBytes(), hostBytes + 256 * KiB);
}

/// Each has a place of its own in the table through which code finds data.
TEST(SteadyMemory, KernelsThatReachDataByAddressTakeWhatTheyNeed) {
    constexpr uint32_t kKernels = 4000;
    const sys::ManualClock stopped;  // An idle device would free memory.
    const Ref<ZQVDeviceBase> device = newTestDevice();
    std::string source = "{functions: [";
    for (uint32_t index = 0; index < kKernels; ++index) {
        source += "{name: \"" + std::to_string(index) +
                  R"(", constant_data: [1], data_symbols: [{name: "one"}], table_references: ["one"]},)";
    }
    // Turns the comma after the last entry into the bracket that closes the list. The closing
    // brace follows when the library is made. This needs at least one kernel, or it would
    // overwrite the opening bracket.
    source.back() = ']';
    const auto makeKernels = [&] {
        const Ref<NYQLibrary> library = device->newLibraryWithSource(source + "}", nullptr);
        std::vector<Ref<NYQComputePipelineState>> kernels(kKernels);
        for (uint32_t index = 0; index < kKernels; ++index) {
            NYQComputePipelineDescriptor descriptor;
            descriptor.computeFunction = library->newFunctionWithName(std::to_string(index));
            kernels[index] = device->newComputePipelineStateWithDescriptor(descriptor, nullptr);
        }
        return kernels;
    };
    const uint64_t before = device->currentAllocatedSize();
    // All 4000 kernels exist together inside the call, and the returned vector is dropped at once.
    // What is measured next is what the device keeps after they are gone.
    makeKernels();
    const uint64_t afterTheFirst = device->currentAllocatedSize();
    EXPECT_LT(afterTheFirst, before + kKernels * 4 * KiB);
    for (int round = 0; round < 4; ++round) {
        makeKernels();
    }
    // Another 16000 kernels have come and gone by now, so places in the table must have been used
    // again.
    EXPECT_EQ(device->currentAllocatedSize(), afterTheFirst);
}

}  // namespace
}  // namespace ZQV
