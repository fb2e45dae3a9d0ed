/*
 * Runs seeded random walks on eight threads against one device, while a ninth thread moves a
 * manual clock and posts memory pressure until the last walk is done. Two more tests drive
 * asynchronous pipeline creation, one for the lifetime of the device and one for the number of
 * threads that call handlers. Results of handlers and the count of open connections are read only
 * after waitUntilIdle(), since both depend on work that goes on in other threads.
 */
#include "platform/compiler_service/probe.h"
#include "platform/kernex/kernel.h"
#include "platform/system/event_source.h"
#include "tests/stress/walk.h"
#include "tests/support/compiled_function.h"
#include "tests/support/device_fixture.h"
#include "tests/support/process.h"
#include "tests/support/walk_seeds.h"

#include <future>
#include <set>
#include <thread>

namespace nyxel::test {
namespace {

using namespace std::chrono_literals;

constexpr unsigned kThreadCount = 8;

/// The threads start from the same functions, pipelines, buffers and targets, and have a queue in common.
void walkOnThreads(uint64_t seed, uint64_t stepsEach) {
    sys::ManualClock clock;
    const Ref<NYQDevice> device = ZQV::newTestDevice();
    Walk first(*device, seed);
    // An odd seed takes stepsEach steps here first; an even one asks for 0, and run() returns at
    // once.
    first.run(seed % 2 * stepsEach);  // Or the threads race to set up all that the device makes on demand.

    // Starts at the full count, so that the ninth thread cannot read 0 before the walkers have
    // begun.
    std::atomic<unsigned> walking = kThreadCount;
    runOnThreads(kThreadCount + 1, [&](unsigned thread) {
        if (thread < kThreadCount) {
            // Seed 2 gives the walks the seeds 200 to 207, which no other seed of this test uses.
            Walk walk(*device, 100 * seed + thread);
            walk.share(first);
            // An exception is caught here and reported, so the count below still falls and the
            // ninth thread can leave its loop.
            EXPECT_NO_THROW(walk.run(stepsEach));
            --walking;
            return;
        }
        for (Dice dice(seed); walking != 0; std::this_thread::yield()) {
            clock.advance(4s);
            sys::postMemoryPressure(dice.pick({sys::MemoryPressure::Warning, sys::MemoryPressure::Critical}));
        }
    });
}

TEST(EightThreads, CreateEncodeAndCommitOnOneDeviceUnderDecayAndPressure) {
    for (const uint64_t seed : walkSeeds(1, 4)) {
        std::fprintf(stderr, "WALK_SEED=%lu\n", seed);
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        // Decoding takes a lock and keeps pool buffers from being used again, either of which could hide a race.
        if (seed % 4 == 3) {
            checkEverySubmission();
        }
        walkOnThreads(seed, 400);
        sys::waitUntilIdle();
        // All seeds run in one test body, so observers left in place would also see the
        // submissions of the next seed.
        travikControl().submissionObservers.clear();
        EXPECT_EQ(kernel::openConnectionCount(), 0u);
    }
}

TEST(CompilerThreads, ARequestMayBeTheLastToHoldItsDevice) {
    for (const bool draws : {false, true}) {
        CompilerProbe probe;
        probe.hold("main");
        {
            const Ref<NYQDevice> device = ZQV::newTestDevice();
            const auto function = [&](const std::string& type) {
                return newFunction("{name: \"main\", type: " + type + "}", device.get());
            };
            NYQComputePipelineDescriptor compute;
            compute.computeFunction = function("Kernel");
            NYQRenderPipelineDescriptor render;
            render.vertexFunction = function("Vertex");
            render.fragmentFunction = function("Fragment");
            const auto expectMade = [](auto pipeline, auto) { EXPECT_TRUE(pipeline); };
            draws ? device->newRenderPipelineStateWithDescriptor(render, expectMade)
                  : device->newComputePipelineStateWithDescriptor(compute, expectMade);
        }
        // The block above has dropped the test's own references to the device, the functions and
        // the descriptors before the probe lets go.
        probe.release();
        sys::waitUntilIdle();
        EXPECT_EQ(kernel::openConnectionCount(), 0u);
    }
}

TEST(CompilerThreads, AreFewForManyRequestsAndMoreForHandlersThatWait) {
    const Ref<NYQDevice> device = ZQV::newTestDevice();
    const auto request = [&](std::function<void()> handler) {
        NYQComputePipelineDescriptor descriptor;
        descriptor.computeFunction = newFunction("{name: \"main\"}", device.get());  // New to every cache.
        device->newComputePipelineStateWithDescriptor(descriptor, [handler = std::move(handler)](auto pipeline, auto) {
            EXPECT_TRUE(pipeline);
            handler();
        });
    };
    // Sized once, so that the handlers' references stay valid and each handler writes an element
    // of its own.
    std::vector<std::thread::id> threads(500);
    for (std::thread::id& thread : threads) {
        request([&thread] { thread = std::this_thread::get_id(); });
    }
    sys::waitUntilIdle();
    EXPECT_LE(std::set(threads.begin(), threads.end()).size(), 4 * std::thread::hardware_concurrency());

    std::atomic<int> served = 0;
    for (int i = 0; i < 60; ++i) {
        request([&] {
            // Shared, because the waiting handler may wake and drop its reference while
            // set_value() is still returning on another thread.
            const auto other = std::make_shared<std::promise<void>>();
            request([other] { other->set_value(); });
            // Keeps its thread blocked until another handler has run, so a fixed few threads could
            // all end up waiting here.
            other->get_future().wait();
            ++served;
        });
    }
    sys::waitUntilIdle();
    EXPECT_EQ(served, 60);
}

}  // namespace
}  // namespace nyxel::test
