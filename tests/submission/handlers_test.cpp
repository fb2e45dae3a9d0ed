// What an application may do in the handlers that its work calls at its end.
#include "platform/kernex/kernel.h"
#include "platform/system/recorder.h"
#include "platform/system/work_queue.h"
#include "platform/travik/control.h"
#include "tests/support/allocation_counter.h"
#include "tests/support/device_fixture.h"
#include "tests/support/process.h"

#include <nyxel/nyxel.h>

#include <gmock/gmock.h>

#include <latch>

namespace ZQV {
namespace {

/// Uses the buffer, if there is one, lets go of it before the commit, and calls the handler.
void commitNewer(NYQDevice& device, NYQ4CommandQueue& queue, std::function<void()> handler,
                 Ref<NYQBuffer> used = nullptr) {
    // Recording starts with an allocator whose reference here is a temporary, and the command
    // buffer itself is a local. Once this function returns, nothing on the caller's side keeps
    // either of them, so the committed work must get by without help.
    const auto commandBuffer = device.newCommandBuffer();
    commandBuffer->beginCommandBufferWithAllocator(device.newCommandAllocator().get());
    if (used) {
        const auto encoder = commandBuffer->computeCommandEncoder();
        encoder->fillBuffer(used.get(), {0, 64}, 1);
        encoder->endEncoding();
    }
    commandBuffer->endCommandBuffer();
    // A caller that moved its reference in has none left after this, so from here on the buffer
    // lives only as long as the driver holds it. Tests that count deallocator calls depend on it.
    used.reset();
    // The options are a local that the commit gets by pointer. They die when this function
    // returns, usually before the handler has been called.
    const NYQ4CommitOptions options{{std::move(handler)}};
    queue.commit(std::array{commandBuffer.get()}, &options);
}

// The destructor body runs before the members are destroyed, so the device has to be reset by hand
// for the count to see its connection closed. Waiting for idle comes in between because work in
// flight, or a handler still running, may hold on to the device a little longer.
struct Handlers : testing::Test {
    ~Handlers() override {
        device.reset();
        sys::waitUntilIdle();
        EXPECT_EQ(kernel::openConnectionCount(), 0u);
    }

    /// A classic command buffer that calls the handler.
    Ref<NYQCommandBuffer> workFor(const Ref<NYQCommandQueue>& queue, std::function<void()> handler) const {
        // The command buffer is returned uncommitted, so that callers can still encode waits or
        // passes into it. The handler is moved into the lambda and shares its lifetime, along with
        // whatever it has captured.
        const auto commandBuffer = queue->commandBuffer();
        commandBuffer->addCompletedHandler([handler = std::move(handler)](NYQCommandBuffer&) { handler(); });
        return commandBuffer;
    }

    Ref<NYQDevice> device = newTestDevice();
};

/// A queue of either generation.
struct AnyQueue {
    // Exactly one of the two queues is set and the other stays null; the methods choose their path
    // by testing the newer one.
    AnyQueue(const Ref<NYQDevice>& device, bool isNewer)
        : device(device),
          classic(isNewer ? nullptr : device->newCommandQueue()),
          newer(isNewer ? device->newNYQ4CommandQueue() : nullptr) {}

    /// Work that uses the buffer and then signals the event, if there are such.
    void commit(std::function<void()> handler, NYQSharedEvent* event = nullptr, uint64_t value = 1,
                Ref<NYQBuffer> used = nullptr) const {
        // On the newer queue the signal is an operation of its own behind the commit. The classic
        // path has to encode it into the command buffer before committing. Either way the event
        // says that the fill is done, not that the handler has been called, and tests that block a
        // handler rely on that difference.
        if (newer) {
            commitNewer(*device, *newer, std::move(handler), std::move(used));
            return event ? newer->signalEvent(event, value) : void();
        }
        const auto commandBuffer = classic->commandBuffer();
        if (used) {
            const auto encoder = commandBuffer->blitCommandEncoder();
            encoder->fillBuffer(used.get(), {0, 64}, 1);
            encoder->endEncoding();
            // As in the newer path, the reference goes before the commit, so that the caller's
            // side no longer keeps the buffer while the GPU uses it.
            used.reset();
        }
        if (event) {
            commandBuffer->encodeSignalEvent(event, value);
        }
        commandBuffer->addCompletedHandler([handler = std::move(handler)](NYQCommandBuffer&) { handler(); });
        commandBuffer->commit();
    }
    void wait(NYQSharedEvent* event, uint64_t value) const {
        if (newer) {
            return newer->waitForEvent(event, value);
        }
        // A classic queue has no wait of its own here, so an otherwise empty command buffer
        // carries it and holds back what is committed to the queue later.
        const auto commandBuffer = classic->commandBuffer();
        commandBuffer->encodeWaitForEvent(event, value);
        commandBuffer->commit();
    }

    const Ref<NYQDevice> device;
    const Ref<NYQCommandQueue> classic;
    const Ref<NYQ4CommandQueue> newer;
};

struct HandlersOfEither : Handlers, testing::WithParamInterface<bool> {
    AnyQueue newQueue() const { return {device, GetParam()}; }
};
INSTANTIATE_TEST_SUITE_P(Generation, HandlersOfEither, testing::Bool(),
                         [](const auto& info) { return info.param ? "Newer" : "Classic"; });

/// Buffers come from a pool of the application's and go back to it, under a lock that it also holds while it commits,
/// signals and waits for the GPU.
TEST_P(HandlersOfEither, AndDeallocatorsTakeLocksThatTheCallerHolds) {
    // The size serves as the alignment too, since std::aligned_alloc expects a size that is a
    // multiple of the alignment.
    constexpr uint64_t kBytes = 16384, kFrames = 200;
    std::mutex lock;
    uint64_t handled = 0, returned = 0;
    // Both callbacks take the mutex that the loop below holds for a whole frame. It is not
    // recursive, so a driver that ran either of them on the calling thread, inside a commit, a
    // signal or a wait, would block on itself.
    const auto count = [&](uint64_t& counter) {
        const std::lock_guard guard(lock);
        ++counter;
    };
    const auto event = device->newSharedEvent(), start = device->newSharedEvent();
    const AnyQueue queue = newQueue();
    for (uint64_t frame = 1; frame <= kFrames; ++frame) {
        const std::lock_guard guard(lock);
        // Even frames are held back until start reaches their number, so they become runnable
        // inside setSignaledValue. Odd frames may run as soon as they are committed. Together they
        // try both calls as the place where work gets going.
        if (frame % 2 == 0) {
            queue.wait(start.get(), frame);
        }
        Ref<NYQBuffer> buffer = device->newBufferWithBytesNoCopy(
            {static_cast<std::byte*>(std::aligned_alloc(kBytes, kBytes)), kBytes}, 0, [&](void* bytes, uint64_t) {
                std::free(bytes);
                count(returned);
            });
        queue.commit([&] { count(handled); }, event.get(), frame, std::move(buffer));
        start->setSignaledValue(frame);
        // The lock is still held, so callbacks of this frame and of earlier ones may be stuck on
        // it. The event must be signalled all the same. There is no timeout, so a dependence on
        // the callbacks shows as a hang and not as a failed expectation.
        EXPECT_TRUE(event->waitUntilSignaledValue(frame, UINT64_MAX));
    }
    // The last guard is gone by now, so callbacks that were blocked can finish. After this the
    // counters can be read without the lock.
    sys::waitUntilIdle();
    EXPECT_EQ(handled, kFrames);
    EXPECT_EQ(returned, kFrames);
}

TEST_F(Handlers, AreCalledThoughTheyCameAfterTheCommit) {
    const auto start = device->newSharedEvent();
    const auto commandBuffer = device->newCommandQueue()->commandBuffer();
    // The wait keeps the command buffer from completing until start is signalled, so the handler
    // below is added after the commit but surely before completion.
    commandBuffer->encodeWaitForEvent(start.get(), 1);
    const auto encoder = commandBuffer->blitCommandEncoder();
    encoder->fillBuffer(device->newBufferWithLength(64).get(), {0, 64}, 1);
    encoder->endEncoding();
    commandBuffer->commit();
    std::atomic<int> handled = 0;
    {
        // The scope ends before the work is let go, so the recorder is there only for the late
        // addCompletedHandler.
        const sys::Recorder recorder;  // It is reported.
        commandBuffer->addCompletedHandler([&](NYQCommandBuffer&) { ++handled; });
    }
    start->setSignaledValue(1);
    sys::waitUntilIdle();
    EXPECT_EQ(handled, 1);
}

TEST_F(Handlers, AreNotNeededToWaitForADeallocator) {
    // The four buffers share this storage, which is static and so needs no freeing. The
    // deallocator serves only to observe when each buffer goes.
    alignas(16384) static std::array<std::byte, 16384> bytes;
    const std::array queues{device->newCommandQueue(), device->newCommandQueue()};
    const std::array inFlight{queues[0]->commandBuffer(), queues[0]->commandBuffer(), queues[1]->commandBuffer(),
                              queues[1]->commandBuffer()};
    std::atomic<int> returned = 0;
    // The deallocator waits for all four command buffers, including the one whose completion
    // released its buffer. That wait must return while the deallocator is still running, or it
    // would wait for itself.
    const auto giveBack = [&](void*, uint64_t) {
        for (const auto& each : inFlight) {
            each->waitUntilCompleted();  // To be sure that the GPU is done with it.
        }
        for (int i = 0; i < 1000; ++i) {
            std::this_thread::yield();  // Whoever does not wait for this one goes on meanwhile.
        }
        ++returned;
    };
    // Completions are held over the whole loop, so the four are committed before the first of them
    // is seen to complete.
    travikControl().holdCompletions();
    for (const auto& each : inFlight) {
        // The second command buffer keeps its buffer in a handler's capture, so the deallocator
        // runs when the handler is destroyed. The others keep theirs as private data. If that did
        // not hold a reference, the temporary would be the last one, and the deallocator would
        // wait here for work not yet committed.
        if (each == inFlight[1]) {
            each->addCompletedHandler([held = device->newBufferWithBytesNoCopy(bytes, 0, giveBack)](auto&) {});
        } else {
            each->setPrivateData(device->newBufferWithBytesNoCopy(bytes, 0, giveBack).get(), 0);
        }
        if (each == inFlight[3]) {
            each->addCompletedHandler([](auto&) {});  // Which might read it.
        }
        each->commit();
    }
    travikControl().releaseCompletions();
    for (const auto& each : inFlight) {
        each->waitUntilCompleted();
    }
    // There is no waitUntilIdle before this. The waits above must themselves outlast the
    // deallocators, although the same call made inside a deallocator must not; the yields give a
    // wait that returns too early time to be noticed.
    EXPECT_EQ(returned, 4);
}

TEST_F(Handlers, AndDeallocatorsUseTheQueueThatHeldTheMemory) {
    alignas(16384) static std::array<std::byte, 16384> bytes;
    const auto queue = device->newCommandQueue();
    auto set = device->newResidencySetWithDescriptor({});
    int returned = 0;
    // The deallocator commits to the queue that is just letting go of the set. If the queue held a
    // lock of its own while it dropped the reference, this would deadlock.
    const auto giveBack = [&](void*, uint64_t) {
        workFor(queue, [] {})->commit();
        ++returned;
    };
    set->addAllocation(device->newBufferWithBytesNoCopy(bytes, 0, giveBack).get());
    set->commit();
    queue->addResidencySet(set.get());
    // After the reset the queue has the last reference to the set, and the set the last one to the
    // buffer. The plain pointer stays valid until the queue gives the set up.
    NYQResidencySet* const held = set.get();
    set.reset();
    EXPECT_EQ(returned, 0);
    queue->removeResidencySet(held);
    // The counter is read at once and is not atomic: the deallocator must have run before
    // removeResidencySet returned.
    EXPECT_EQ(returned, 1);
}

/// The handler of the first work returns only when all that comes behind it is done.
TEST_P(HandlersOfEither, AreCalledOneByOneWhileTheGPUGoesOn) {
    constexpr uint64_t kFrames = 300;
    const auto event = device->newSharedEvent();
    const AnyQueue queue = newQueue();
    // The vector has no lock, because the handlers of one queue are expected not to overlap.
    std::vector<uint64_t> order;
    // This handler waits for a value that the last frame signals. If the GPU's progress, or the
    // signalling of events, depended on handlers returning, the test would never end.
    queue.commit([&] {
        EXPECT_TRUE(event->waitUntilSignaledValue(kFrames, UINT64_MAX));
        order.push_back(0);
    });
    const uint64_t before = device->currentAllocatedSize();
    for (uint64_t frame = 1; frame <= kFrames; ++frame) {
        queue.commit([&, frame] { order.push_back(frame); }, event.get(), frame, device->newBufferWithLength(64));
    }
    // Nothing has waited for idle yet, so handlers may still be queued behind the first one. The
    // limit allows about 55 KiB for each of the 300 frames; their buffers must not pile up until
    // the handlers are called.
    EXPECT_LT(device->currentAllocatedSize(), before + 16 * MiB) << "which the GPU is done with";
    sys::waitUntilIdle();
    EXPECT_EQ(order.size(), kFrames + 1);
    // Sorted order with 301 entries means 0, 1, 2 up to 300: frame 1 may not overtake the blocked
    // handler, which adds its 0 last thing.
    EXPECT_TRUE(std::ranges::is_sorted(order));
}

/// A build has requests of its own in GPU memory, and every command buffer its commands.
TEST_F(Handlers, HoldUpNoMemoryOfTheDriversOwn) {
    constexpr int kBuilds = 100;
    NYQPrimitiveAccelerationStructureDescriptor mesh;
    // With 400 geometries one build's requests are large enough that keeping those of 100 builds
    // would show against the limits below.
    mesh.geometryDescriptors.resize(400, NYQAccelerationStructureTriangleGeometryDescriptor());
    const auto structure = device->newAccelerationStructureWithSize(1 * MiB);
    const auto scratch = device->newBufferWithLength(1 * MiB);
    const auto queue = device->newCommandQueue();
    const auto build = [&](std::function<void()> handler) {
        const auto commandBuffer = workFor(queue, std::move(handler));
        const auto encoder = commandBuffer->accelerationStructureCommandEncoder();
        encoder->buildAccelerationStructure(*structure, mesh, *scratch, 0);
        encoder->endEncoding();
        commandBuffer->commit();
    };
    std::latch end(1);
    // The first handler blocks on the latch, so the handlers of the builds after it stay uncalled
    // while memory is measured. The starting values are taken after this commit, which leaves the
    // first build's own cost out.
    build([&] { end.wait(); });
    const uint64_t before = device->currentAllocatedSize(), bytesBefore = test::allocatedBytes();
    for (int i = 0; i < kBuilds; ++i) {
        build([] {});
    }
    // 1 MiB over 100 builds is about 10 KiB for each, in GPU memory and on the heap alike. These
    // are expectations and not assertions because an early return would skip the count_down and
    // destroy the latch under a waiting handler.
    EXPECT_LT(device->currentAllocatedSize(), before + 1 * MiB);
    EXPECT_LT(test::allocatedBytes(), bytesBefore + 1 * MiB);
    end.count_down();
    sys::waitUntilIdle();
}

/// The handlers wait by means of the application's own, of which the driver knows nothing.
TEST_P(HandlersOfEither, OfAnyNumberOfQueuesWaitForOneAnother) {
    // hardware_concurrency may return 0, hence the maximum. Four cores make 32 handlers, and none
    // returns before all 32 have been entered, so a pool with one thread per core would hang.
    const auto count = static_cast<int>(8 * std::max(std::thread::hardware_concurrency(), 1U));
    std::latch missing(count);
    for (int i = 0; i < count; ++i) {
        // The queue object is a temporary that is gone after this statement, so the work also has
        // to outlive its caller's reference to the queue.
        newQueue().commit([&] { missing.arrive_and_wait(); });
    }
    sys::waitUntilIdle();
    EXPECT_TRUE(missing.try_wait());
}

TEST_F(Handlers, LetGoOfTheLastReferences) {
    // Without the wait, the work may complete while commit is still running. With it, completion
    // can only follow setSignaledValue. The handler then empties the reference through which that
    // very call was made, so the driver must keep the object alive until the call is over.
    for (const bool waits : {false, true}) {
        Ref<NYQSharedEvent> event = device->newSharedEvent();
        int handled = 0;

        Ref<NYQCommandBuffer> commandBuffer = device->newCommandQueue()->commandBuffer();
        if (waits) {
            commandBuffer->encodeWaitForEvent(event.get(), 1);
        }
        commandBuffer->addCompletedHandler([&](NYQCommandBuffer&) {
            commandBuffer.reset();
            event.reset();
            ++handled;
        });
        commandBuffer->commit();
        if (waits) {
            event->setSignaledValue(1);
        }
        sys::waitUntilIdle();
        // Empty references prove that the handler ran, and that nothing but the test's own
        // variables was touched.
        EXPECT_FALSE(commandBuffer || event);

        event = device->newSharedEvent();
        Ref<NYQ4CommandQueue> queue = device->newNYQ4CommandQueue();
        if (waits) {
            queue->waitForEvent(event.get(), 1);
        }
        // Here it is the queue itself whose last outside reference goes inside a handler that the
        // queue's own work has triggered.
        commitNewer(*device, *queue, [&] {
            queue.reset();
            event.reset();
            ++handled;
        });
        if (waits) {
            event->setSignaledValue(1);
        }
        sys::waitUntilIdle();
        EXPECT_FALSE(queue || event);
        EXPECT_EQ(handled, 2);
    }
}

/// Two threads commit to one queue, and either may call the handlers of both.
TEST_F(Handlers, OfConcurrentCommitsLetGoOfTheLastReferences) {
    constexpr int kRounds = 5000;
    const auto run = [&](auto prepare, auto commit) {
        std::mutex mutex;
        std::condition_variable changed;
        int arrivals = 0;
        const auto arrive = [&] {
            const std::lock_guard guard(mutex);
            ++arrivals;
            changed.notify_all();
        };
        const auto waitFor = [&](int count) {
            std::unique_lock lock(mutex);
            changed.wait(lock, [&] { return arrivals >= count; });
        };
        const auto takePart = [&](size_t own) {
            // A round counts four arrivals: two threads that are ready, then two handlers that are
            // done. In the third round arrived is 8, so both threads commit once the count is 10
            // and go on at 12. Only the first thread prepares, and it does so before it arrives,
            // so the other never sees half-made objects.
            for (int arrived = 0; arrived < 4 * kRounds; arrived += 4) {
                if (own == 0) {
                    prepare();
                }
                arrive();
                waitFor(arrived + 2);
                commit(own, arrive);
                waitFor(arrived + 4);
            }
        };
        std::thread other(takePart, 1);
        takePart(0);
        other.join();
        // The last handler may still be inside arrive when the threads have seen its count.
        // Waiting here keeps the mutex and the condition variable alive until it has left.
        sys::waitUntilIdle();
    };

    std::array<Ref<NYQCommandBuffer>, 2> commandBuffers;
    run(
        [&] {
            const auto queue = device->newCommandQueue();
            std::ranges::generate(commandBuffers, [&] { return queue->commandBuffer(); });
        },
        [&](size_t own, auto done) {
            // The object is reached through a plain reference from here on, because the handler
            // may empty the array's entry while commit is still running.
            NYQCommandBuffer& commandBuffer = *commandBuffers[own];
            commandBuffer.addCompletedHandler([&, own, done](NYQCommandBuffer&) {
                commandBuffers[own].reset();
                done();
            });
            commandBuffer.commit();
        });

    std::array<Ref<NYQ4CommandQueue>, 2> queues;
    // Both entries refer to the same queue, so its last outside reference goes with whichever
    // handler comes second.
    run([&] { queues.fill(device->newNYQ4CommandQueue()); },
        [&](size_t own, auto done) {
            commitNewer(*device, *queues[own], [&, own, done] {
                queues[own].reset();
                done();
            });
        });
}

/// Each frame's handler commits the next, until the thread says stop that has committed the first.
TEST_F(Handlers, CommitTheNextFrameWithoutHoldingTheCaller) {
    std::atomic<bool> stops = false;
    std::atomic<int> frames = 0;
    const auto run = [&](const std::function<void(std::function<void()>)>& commit) {
        stops = false;
        frames = 0;
        // The function captures itself by reference, and each commit takes a copy as its handler.
        // Frame 1's handler thus commits frame 2 and so on. If a commit called handlers before
        // returning, the first call of next would not come back to set stops.
        const std::function<void()> next = [&] {
            if (!stops) {
                ++frames;
                commit(next);
            }
        };
        next();
        while (frames < 1000) {
            std::this_thread::yield();
        }
        stops = true;
        // Handlers in flight still refer to next and commit, so they must finish before these go
        // out of scope.
        sys::waitUntilIdle();
    };
    const auto queue = device->newCommandQueue();
    const auto newerQueue = device->newNYQ4CommandQueue();
    run([&](auto handler) { workFor(queue, handler)->commit(); });
    run([&](auto handler) { commitNewer(*device, *newerQueue, handler); });
    run([&](auto handler) { workFor(device->newCommandQueue(), handler)->commit(); });
}

/// Each frame is committed before the event for which the last one waits.
TEST_F(Handlers, OfAQueueThatNeverRunsEmptyLeaveNoMemoryBehind) {
    const auto queue = device->newCommandQueue();
    const auto event = device->newSharedEvent();
    uint64_t frame = 0;
    int handled = 0;
    const auto run = [&](int frames) {
        for (; frames > 0; --frames) {
            const auto commandBuffer = workFor(queue, [&] { ++handled; });
            // Frame n waits for n, and only after its commit is n - 1 signalled. Frame 5 is thus
            // queued before frame 4 may run, and the queue always has one frame left.
            // waitUntilIdle must return in spite of that blocked frame.
            commandBuffer->encodeWaitForEvent(event.get(), ++frame);
            commandBuffer->commit();
            event->setSignaledValue(frame - 1);
        }
        sys::waitUntilIdle();
        return test::allocatedBytes();
    };
    const uint64_t before = run(1000);
    // The first run lets caches and pools reach their usual size. The ten times longer second one
    // may then add less than 100,000 bytes, which is under 10 bytes a frame.
    EXPECT_LT(run(10000), before + 100'000);
    event->setSignaledValue(frame);
    sys::waitUntilIdle();
    EXPECT_EQ(handled, 11000);
}

/// An application waits with one last command buffer, and then lets go of what its frames' handlers use.
TEST_F(Handlers, HaveReturnedWhenLaterWorkHasBeenWaitedFor) {
    constexpr int kFrames = 100;
    const auto queue = device->newCommandQueue();
    int handled = 0;
    for (int i = 0; i < kFrames; ++i) {
        workFor(queue, [&] {
            // Yielding stretches the handler, so that a wait that returned too early would find
            // the count below 100. The counter is a plain int, as the wait below is meant to order
            // it too.
            std::this_thread::yield();
            ++handled;
        })->commit();
    }
    const auto last = queue->commandBuffer();
    last->commit();
    last->waitUntilCompleted();
    EXPECT_EQ(handled, kFrames);
}

TEST_F(Handlers, WaitForWorkOfOtherQueues) {
    const auto first = device->newCommandQueue(), second = device->newCommandQueue(), third = device->newCommandQueue();
    const auto start = device->newSharedEvent(), gate = device->newSharedEvent();
    std::atomic<int> waited = 0;
    const auto waiterFor = [&](const Ref<NYQCommandBuffer>& other) {
        // The handler holds its own reference to the command buffer it waits for.
        return [&waited, other] {
            other->waitUntilCompleted();
            ++waited;
        };
    };
    // The first queue opens the gate for the two others. Their handlers wait for what comes behind that on the first,
    // and for what comes behind such a handler.
    const auto opener = first->commandBuffer(), late = first->commandBuffer(), later = second->commandBuffer();
    opener->encodeWaitForEvent(start.get(), 1);
    opener->encodeSignalEvent(gate.get(), 1);
    const auto onSecond = workFor(second, waiterFor(late)), onThird = workFor(third, waiterFor(later));
    onSecond->encodeWaitForEvent(gate.get(), 1);
    onThird->encodeWaitForEvent(gate.get(), 1);
    for (const auto& commandBuffer : {opener, late, onSecond, later, onThird}) {
        commandBuffer->commit();
    }
    // Nothing can run before this, so all five are committed first. Then late completes, which
    // lets onSecond's handler return; only after that can later complete and onThird's handler
    // return. One thread for the handlers of all queues could get stuck here.
    start->setSignaledValue(1);
    onSecond->waitUntilCompleted();
    onThird->waitUntilCompleted();
    EXPECT_EQ(waited, 2);
}

TEST_F(Handlers, ThatThrowEndTheProcessWithTheirText) {
    const auto fail = [] { throw std::runtime_error("the frame is late"); };
    const std::function<void()> calls[] = {
        [&] { workFor(device->newCommandQueue(), fail)->commit(); },
        [&] { commitNewer(*device, *device->newNYQ4CommandQueue(), fail); },
        [&] {
            device->newComputePipelineStateWithDescriptor(NYQComputePipelineDescriptor(), [&](auto, auto) { fail(); });
        },
        [&] {
            // No one keeps the buffer, so its deallocator is due as soon as this statement ends.
            alignas(16384) static std::byte page[16384];
            device->newBufferWithBytesNoCopy(page, 0, [&](void*, uint64_t) { fail(); });
        },
    };
    for (const auto& call : calls) {
        // The callback may run on another thread, so the child process waits for idle to give it
        // time to end the process. The parentheses keep the comma from splitting the macro's
        // argument.
        EXPECT_DEATH((call(), sys::waitUntilIdle()), "the frame is late");
    }
}

/// Threads that map pages and commit to one queue, whose handlers signal on it. Any call may submit the mappings.
TEST_F(Handlers, SignalOnAQueueThatOtherThreadsMapOn) {
    NYQTextureDescriptor descriptor{.pixelFormat = NYQPixelFormat::RGBA8, .width = 256, .height = 128};
    descriptor.usage = NYQTextureUsageShaderWrite;
    descriptor.resourceOptions = NYQResourceStorageModePrivate;
    descriptor.placementSparsePageSize = NYQSparsePageSize::Size16K;
    const auto texture = device->newTextureWithDescriptor(descriptor);
    const auto queue = device->newNYQ4CommandQueue();
    const auto event = device->newSharedEvent();
    const NYQ4UpdateSparseTextureMappingOperation unmap[] = {{NYQSparseMappingMode::Unmap, {{}, {1, 1, 1}}}};
    std::atomic<uint64_t> handled = 0;
    test::runOnThreads(4, [&](unsigned) {
        for (int round = 0; round < 2000; ++round) {
            queue->updateTextureMappings(texture.get(), nullptr, unmap);
            // Four threads with 2000 rounds make 8000 handlers, and each signals the next number.
            // The value 8000 can therefore come only from the last handler to count, which is what
            // the wait below looks for.
            commitNewer(*device, *queue, [&] { queue->signalEvent(event.get(), ++handled); });
        }
    });
    EXPECT_TRUE(event->waitUntilSignaledValue(8000, 60000));
}

}  // namespace
}  // namespace ZQV
