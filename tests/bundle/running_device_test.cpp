/*
 * Exercises a device as it runs: what it does by itself when time passes, memory runs short, the
 * kernel notifies it or a trace starts. The tests move a manual clock, edit the kernel's replies
 * and post notifications and memory pressure by hand, then read the effects from the heaps, the
 * caches and the recorded signposts. Most of them look at the fixture's device through `core`;
 * those about lifetimes make further devices, which hear the same clock and notifications. The
 * last ones run such events on a second thread while resources or whole devices come and go.
 */
#include "platform/kernex/kernel.h"
#include "platform/system/clock.h"
#include "platform/system/host.h"
#include "platform/system/work_queue.h"
#include "support/zqvs_math.h"
#include "tests/support/device_fixture.h"
#include "tests/support/process.h"
#include "tests/support/signpost_switch.h"

#include <nyxel/command_queue.h>
#include <nyxel/heap.h>
#include <nyxel/render_encoder.h>
#include <nyxel/render_pass.h>
#include <nyxel/texture.h>

#include <gmock/gmock.h>

#include <sys/mman.h>
#include <unistd.h>

namespace ZQV {
namespace {

using namespace std::chrono_literals;
using Interval = FreeIntervalList::Interval;
using testing::ElementsAre;
using testing::HasSubstr;

/// The clock is taken over before the device's timers start.
struct OnManualClock {
    sys::ManualClock clock;
};

// Bases are constructed in the order they are listed and destroyed in reverse, so the manual clock
// is there before DeviceTest starts and is still there after it has gone. A clock that was a plain
// member of this class would come after DeviceTest.
class RunningDeviceTest : protected OnManualClock, public DeviceTest {
protected:
    // All `count` command buffers are held at once, so none of them can be made from what another
    // gave back. They are released together when the vector goes, which leaves `count` entries in
    // an empty cache.
    void cacheCommandBuffers(size_t count) {
        std::vector<Ref<NYQCommandBuffer>> live(count);
        std::ranges::generate(live, [&] { return queue->commandBuffer(); });
    }

    // The queue is a temporary that the test lets go of before the commit. The wait has to come
    // before the status is read, because a commit alone doesn't mean that the work is completed.
    static bool commits(NYQDevice& device) {
        const auto commandBuffer = device.newCommandQueue()->commandBuffer();
        commandBuffer->commit();
        commandBuffer->waitUntilCompleted();
        return commandBuffer->status() == NYQCommandBufferStatus::Completed;
    }

    // Returns a copy of the bytes and not a view, so that a result from before a notification can
    // still be compared after the device has rewritten its program.
    static std::vector<std::byte> profileProgram(NYQDevice& device) {
        const auto bytes = Device::of(device).profileControl().allocation().bytes();
        return {bytes.begin(), bytes.end()};
    }

    // Initialized after both bases, so `device` can be used here.
    Ref<NYQCommandQueue> queue = device->newCommandQueue();
};

TEST_F(RunningDeviceTest, TheDeferredSetupFillsTheNullEntriesAndLeavesRoomToReserve) {
    EXPECT_EQ(core.pipelineTable.read<uint64_t>(0), 0x1AB0300u);
    EXPECT_EQ(core.indirectCommandBufferTable.read<uint64_t>(0), 0x1AB0400u);
    // The second word holds the address of the null texture's buffer in units of 16 bytes, hence
    // the shift by 4.
    EXPECT_THAT(core.textureHeap.read<TextureDescriptorWords>(0, kTextureReadDescriptors),
                ElementsAre(0x200000000B6D0019, core.nullTexture.buffer->gpuAddress() >> 4, 0, 0));
    EXPECT_EQ(core.textureHeap.read<TextureDescriptorWords>(0, kTextureWriteDescriptors)[3], 0x100u);

    device->reserveResourceIndicesForResourceType(NYQResourceType::Sampler, std::array<uint64_t, 2>{9, 3});
    // An interval is a first index and a count. With 3 and 9 reserved, in whatever order they were
    // given, 1 to 2, 4 to 8 and 10 to 15 remain: {1, 2}, {4, 5} and {10, 6}. Index 0 isn't free
    // either.
    EXPECT_THAT(core.samplerHeap.freeIntervals(), ElementsAre(Interval{1, 2}, Interval{4, 5}, Interval{10, 6}));
    EXPECT_EQ(device->resourcePatchingTypeForResourceType(NYQResourceType::Heap), NYQResourcePatchingType::None);
}

TEST_F(RunningDeviceTest, ASecondDeviceOutlivesTheFirst) {
    auto first = newTestDevice();
    const auto second = newTestDevice();
    EXPECT_TRUE(commits(*first) && commits(*second));
    first.reset();
    EXPECT_TRUE(commits(*second));

    // The bytes are taken after the first device has gone, so the comparisons below concern
    // nothing but the notifications.
    const auto before = profileProgram(*second);
    // Changing the reply doesn't reach the device by itself. The notification that begins with 1
    // has to leave the program alone; the one that begins with 0 makes the device ask again. They
    // are posted in this order because the first check means something only while the new reply
    // hasn't been fetched.
    kernel::editReplies([](auto& replies) { replies.profileControl.settings = 0x0303; });
    kernel::postNotification(1, 1, 0);
    EXPECT_EQ(profileProgram(*second), before);
    kernel::postNotification(0, 1, 0);
    EXPECT_NE(profileProgram(*second), before);
}

TEST_F(RunningDeviceTest, NotificationsThatCannotBeFollowedAreReported) {
    kernel::failSelector(kKernelMethodProfileControl, kKernexError);
    const std::string reports = test::captureStandardError([] {
        // The second argument decides: 1 makes a device ask for its profile control, which fails
        // here and leads to the default, while 2 is none that it can follow. Both have to be told
        // of and survived.
        kernel::postNotification(0, 2, 0);
        kernel::postNotification(0, 1, 0);
    });
    EXPECT_THAT(reports, AllOf(HasSubstr("Invalid ZQV device notification"), HasSubstr("Falling back on default")));
}

TEST_F(RunningDeviceTest, AnIdleDeviceGivesItsMemoryBackStepByStep) {
    clock.advance(1s);
    cacheCommandBuffers(8);
    core.depthBounceBuffer.getBufferInfo(4096);
    clock.advance(2s);
    // The checks fall 2, 5, 8, 11 and 14 seconds after the command buffers were cached. The cache
    // shrinks slowly at first (8, 7, 6) and then by three at a time (3, 0), and the bounce buffer
    // keeps its 4096 bytes until the last step.
    for (const uint32_t left : {8, 7, 6, 3, 0}) {
        EXPECT_EQ(core.blocks.commandBuffers.cachedCount(), left);
        EXPECT_EQ(core.depthBounceBuffer.size(), left != 0 ? 4096u : 0u);
        clock.advance(3s);
    }
    // Once purged it rests until the next activity, and with a command buffer alive it is not idle.
    core.depthBounceBuffer.getBufferInfo(4096);
    // Using the bounce buffer alone doesn't count as activity, so this minute takes nothing away.
    // The command buffer made next does count, but it is held through the second minute.
    clock.advance(60s);
    auto alive = queue->commandBuffer();
    clock.advance(60s);
    EXPECT_EQ(core.depthBounceBuffer.size(), 4096u);
    alive.reset();
    // Releasing the command buffer starts the idle time, and 15 seconds cover the 14 after which
    // the loop above found everything gone.
    clock.advance(15s);
    EXPECT_EQ(core.depthBounceBuffer.size(), 0u);
}

TEST_F(RunningDeviceTest, BothClocksAreToldInNanoseconds) {
    uint64_t cpu = 0, gpu = 0, laterCPU = 0, laterGPU = 0;
    device->sampleTimestamps(cpu, gpu);
    clock.advance(3s);
    device->sampleTimestamps(laterCPU, laterGPU);
    // Differences are compared, since the two clocks need not start from the same value. The
    // manual clock moves by exactly three seconds, so the result can be exact.
    EXPECT_EQ(std::pair(laterCPU - cpu, laterGPU - gpu), std::pair(3'000'000'000ul, 3'000'000'000ul));
}

TEST_F(RunningDeviceTest, ABurstOfCommandBuffersLeavesNoMemoryBehind) {
    NYQRenderPassDescriptor pass;
    pass.colorAttachments[0].texture =
        device->newTextureWithDescriptor({.width = 32, .height = 32, .usage = NYQTextureUsageRenderTarget});
    // Keeps all its command buffers alive until the last is encoded, so the memory for `count`
    // passes is needed at the same time. None is committed; they are dropped on return.
    const auto encodeTogether = [&](size_t count) {
        std::vector<Ref<NYQCommandBuffer>> inFlight(count);
        for (Ref<NYQCommandBuffer>& commandBuffer : inFlight) {
            commandBuffer = queue->commandBuffer();
            commandBuffer->renderCommandEncoderWithDescriptor(pass)->endEncoding();
        }
    };
    encodeTogether(1);
    sys::waitUntilIdle();  // Programs that are still being compiled will take memory, too.
    const uint64_t steady = device->currentAllocatedSize();
    encodeTogether(50);
    // Makes sure that the burst took much more than the steady amount; otherwise the checks that
    // it was given back would prove nothing.
    EXPECT_GT(device->currentAllocatedSize(), 10 * steady);
    // One command buffer every second keeps the device in use, so the memory has to be given back
    // without a long idle time.
    for (int second = 0; second < 30; ++second) {
        encodeTogether(1);
        clock.advance(1s);
    }
    EXPECT_LE(device->currentAllocatedSize(), steady);

    // After a second burst the clock stands still: critical pressure has to bring the memory down
    // at once.
    encodeTogether(50);
    sys::postMemoryPressure(sys::MemoryPressure::Critical);
    EXPECT_LE(device->currentAllocatedSize(), steady);
}

TEST_F(RunningDeviceTest, OnlyCriticalMemoryPressurePurgesTheHeaps) {
    cacheCommandBuffers(8);
    // The allocation is a temporary and ends with this line, but the heap keeps its chunk. The
    // byte written next makes the page resident, without which the question to the host at the end
    // would be pointless.
    std::byte* const chunk = core.heaps.generic.allocateImpl(1 * MiB).bytes().data();
    *chunk = std::byte{1};
    const uint64_t held = device->currentAllocatedSize();
    sys::postMemoryPressure(sys::MemoryPressure::Warning);
    EXPECT_EQ(device->currentAllocatedSize(), held);
    sys::postMemoryPressure(sys::MemoryPressure::Critical);
    // More than the 1 MiB chunk has to go, because the memory of the eight cached command buffers
    // is purged with it.
    EXPECT_LT(device->currentAllocatedSize(), held - 1 * MiB);
    EXPECT_EQ(core.blocks.commandBuffers.cachedCount(), 0u);

    clock.advance(1s);
    // Starts at 0 because mincore fails without an answer if the page is no longer mapped. An
    // unmapped page and one that isn't resident therefore both count as given back.
    unsigned char isResident = 0;
    // mincore accepts only an address at the start of a page.
    const uint64_t page = alignDown<uint64_t>(reinterpret_cast<uintptr_t>(chunk), sysconf(_SC_PAGESIZE));
    mincore(reinterpret_cast<void*>(page), 1, &isResident);
    EXPECT_FALSE(isResident & 1) << "The host has the memory back, too.";
}

TEST_F(RunningDeviceTest, ShrinkingTheHeapsFreesTheirEmptyChunksAndNothingElse) {
    // Empty chunks from the set-up go first. Otherwise the second shrinking would free them too
    // and end below `held`.
    device->shrinkHeaps();
    cacheCommandBuffers(8);
    // Stays allocated to the end, so the code heap has a chunk in use next to the empty one that
    // it gets below.
    const HeapAllocation live = core.heaps.code.allocateImpl(1 * MiB);
    const uint64_t held = device->currentAllocatedSize();
    for (Heap* heap : {&core.heaps.generic, &core.heaps.code, &core.heaps.indirectGeneric, &core.heaps.indirectCode}) {
        // Each result is dropped at once, which leaves the heap with an empty chunk.
        heap->allocateImpl(1 * MiB);
    }
    EXPECT_GE(device->currentAllocatedSize(), held + 4 * MiB);
    device->shrinkHeaps();
    EXPECT_EQ(device->currentAllocatedSize(), held);
    EXPECT_EQ(core.blocks.commandBuffers.cachedCount(), 8u);
}

TEST_F(RunningDeviceTest, UberVariantsGoASecondAfterTheirLastUse) {
    int purges = 0;
    UberVariants& variants = core.decay.endOfTileVariants;
    variants.setPurge([&] { ++purges; });
    variants.addUse();
    variants.addUse();
    variants.removeUse();
    // The count went to 2 and back to 1, so two seconds pass without a purge: one use is left.
    clock.advance(2s);
    variants.removeUse();
    // The count reaches 0 and returns to 1 at the same instant of the clock. The new use has to
    // call off the purge that the last removal started.
    variants.addUse();
    clock.advance(2s);
    EXPECT_EQ(purges, 0);
    variants.removeUse();
    // Several times the one-second delay, so a purge that repeated itself would be counted more
    // than once.
    clock.advance(5s);
    EXPECT_EQ(purges, 1);
}

/// One of those that a device owns.
struct LastObject {
    // The call to `emplace` names no slot, only the type, which brings its slot along here.
    static constexpr auto kSlot = DeviceSlot::QtbTables;

    explicit LastObject(std::function<void()> whenItGoes) : whenItGoes(std::move(whenItGoes)) {}
    // Runs the test's checks in the middle of the device's destruction, when its objects are being
    // taken down.
    ~LastObject() { whenItGoes(); }

    const std::function<void()> whenItGoes;
};

TEST_F(RunningDeviceTest, NothingCallsBackIntoADeviceWhoseObjectsGo) {
    auto other = newTestDevice();
    // The command buffer is dropped at once and stays behind in the cache, which gives the idle
    // timer something to purge.
    other->newCommandQueue()->commandBuffer();
    Device& memory = Device::of(*other);
    int purges = 0;
    // Adding and removing a use leaves both purges a second away. The clock isn't moved before the
    // device goes, so they are still pending then.
    for (UberVariants* variants : {&memory.decay.backgroundObjectVariants, &memory.decay.endOfTileVariants}) {
        variants->setPurge([&] { ++purges; });
        variants->addUse();
        variants->removeUse();
    }
    memory.slots.emplace<LastObject>([&] {
        const uint32_t cached = memory.blocks.commandBuffers.cachedCount();
        EXPECT_NE(cached, 0u);
        const kernel::CallRecorder calls;
        kernel::postNotification(0, 1, 0);
        // Both devices would ask for their profile control, so a single call means that the one
        // being destroyed no longer listens.
        EXPECT_EQ(calls.calls(kKernelMethodProfileControl).size(), 1u) << "from the first device alone";
        // A minute is long enough for both the variants' one second and all the steps of an idle
        // device.
        clock.advance(60s);
        sys::postMemoryPressure(sys::MemoryPressure::Critical);
        EXPECT_EQ(memory.blocks.commandBuffers.cachedCount(), cached);
        EXPECT_EQ(purges, 0);
    });
    // The callback runs inside this call. Left to the end of the scope, `other` would go after
    // `purges`, which was declared later and which the callback reads.
    other.reset();
}

TEST_F(RunningDeviceTest, ALateTraceLearnsOfLabelledPipelinesAndLiveResources) {
    struct Pipeline : NYQDeviceObject, LabelAnnouncer {
        explicit Pipeline(std::string_view label) { setLabel(label); }
        void emitLabelSignpost() const override {
            sys::emitSignpost(kShaderTimelineLog, "Label", "%s", label().c_str());
        }
    };
    // Set before `internal` is made and after the fixture's device was. Both get the same
    // pipelines, but a single "kept" is expected, so only the device made under this setting may
    // announce labels.
    sys::host().internalBuild = true;
    const auto internal = newTestDevice();
    const std::array pipelines{makeRef<Pipeline>("kept"), makeRef<Pipeline>("")};
    for (const auto& pipeline : pipelines) {
        Device::of(*internal).pipelineStates.add(pipeline.get());
        core.pipelineStates.add(pipeline.get());
    }
    // The only reference ends with this line. The list of pipelines must neither keep the object
    // alive nor announce it later.
    Device::of(*internal).pipelineStates.add(makeRef<Pipeline>("released").get());
    const auto buffer = device->newBufferWithLength(64);
    buffer->setLabel("vertices");

    // Begins after all objects have their labels, so whatever it records was told again for the
    // trace.
    const SignpostRecorder recorder;
    const auto withMessage = [](auto matcher) { return testing::Field(&sys::SignpostEvent::message, matcher); };
    EXPECT_THAT(recorder.signposts("Label"), ElementsAre(withMessage("kept")));
    EXPECT_THAT(recorder.signposts("Nyxel Buffer Resource"),
                Contains(withMessage(AllOf(HasSubstr("Label=vertices"), HasSubstr("Action=Echo")))));
}

TEST_F(RunningDeviceTest, ATraceMayStartWhileResourcesComeAndGo) {
    const SignpostRecorder recorder;
    std::atomic<bool> done = false;
    // Thread 0 makes resources and then sets `done`. Thread 1 skips the loop, as its condition is
    // false from the start, and posts notifications until then.
    test::runOnThreads(2, [&](unsigned thread) {
        for (uint32_t round = 0; thread == 0 && round < 300; ++round) {
            const auto heap = device->newHeapWithDescriptor({.size = 65536});
            const auto texture = heap->newTextureWithDescriptor({.width = 16, .height = 16});
            const auto view = texture->newTextureViewWithPixelFormat(texture->pixelFormat());
            for (NYQDeviceObject* object : std::initializer_list<NYQDeviceObject*>{&*heap, &*texture, &*view}) {
                // The label grows from nothing to 299 letters, so its text is replaced again and
                // again while the other thread may have it read out.
                object->setLabel(std::string(round, 'a'));
            }
        }
        if (thread == 0) {
            done = true;
        }
        while (!done) {
            sys::postNotification(kSignpostEnablementNotification, 1);
        }
    });
    sys::waitUntilIdle();
    const auto textures = recorder.signposts("Nyxel Texture Resource");
    // Textures and views are all 16 x 16, so one number fits every message. The space after it
    // rules out a longer number with the same beginning.
    EXPECT_THAT(textures, testing::Each(testing::Field(&sys::SignpostEvent::message, HasSubstr("Dimension=983055 "))));
}

// Uses no fixture, so no device of its own stays open and the count of connections can come down
// to 0.
TEST(DeviceTeardown, RacesWithNotificationsPressureAndTraces) {
    std::atomic<bool> done = false;
    test::runOnThreads(2, [&](unsigned thread) {
        for (int round = 0; thread == 0 && round < 10; ++round) {
            // The device is a temporary: it is set up and destroyed within this statement, while
            // the other thread posts events to whatever exists.
            newTestDevice()->setupDeferred();
        }
        if (thread == 0) {
            done = true;
        }
        while (!done) {
            kernel::postNotification(0, 1, 0);
            sys::postMemoryPressure(sys::MemoryPressure::Critical);
            sys::postNotification(kSignpostEnablementNotification, 1);
            sys::postNotification(kSignpostEnablementNotification, 0);
        }
    });
    // Work that is still queued gets done before the connections are counted.
    sys::waitUntilIdle();
    EXPECT_EQ(kernel::openConnectionCount(), 0u);
}

}  // namespace
}  // namespace ZQV
