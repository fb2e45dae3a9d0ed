// Applications that fork, and tests of applications.
#include "platform/kernex/kernex.h"
#include "platform/nyxel/bundle.h"
#include "platform/system/log.h"
#include "platform/system/recorder.h"
#include "tests/support/process.h"

#include <nyxel/nyxel.h>

#include <gmock/gmock.h>

#include <latch>
#include <thread>

namespace nyxel {
namespace {

struct Application {
    explicit Application(Ref<NYQDevice> ownDevice = NYQCreateSystemDefaultDevice()) : device(std::move(ownDevice)) {}

    /// What an application does first, and waits for by its own means.
    void start() {
        // Returns once the pipeline is there. The second latch is waited for inside the first
        // callback, so the pipeline's callback has to come on another thread: if it needed the one
        // that is blocked here, neither would go on.
        std::latch compiled(1);
        device->newLibraryWithSource(R"({functions: [{name: "main"}]})", [&](auto library, auto) {
            descriptor.computeFunction = library->newFunctionWithName("main");
            std::latch linked(1);
            device->newComputePipelineStateWithDescriptor(descriptor, [&](auto result, auto) {
                // Stored before the latch is counted down, so whoever has waited sees the
                // pipeline.
                pipeline = std::move(result);
                linked.count_down();
            });
            linked.wait();
            compiled.count_down();
        });
        compiled.wait();
    }

    // The caller has to commit the result. The handler is already attached by then, and `start`
    // must have made the pipeline.
    Ref<NYQCommandBuffer> dispatch(NYQCommandQueue& queue, NYQCommandBuffer::Handler handler) const {
        const auto commandBuffer = queue.commandBuffer();
        const auto encoder = commandBuffer->computeCommandEncoder();
        encoder->setComputePipelineState(pipeline.get());
        encoder->dispatchThreadgroups({1, 1, 1}, {32, 1, 1});
        encoder->endEncoding();
        commandBuffer->addCompletedHandler(std::move(handler));
        return commandBuffer;
    }

    Ref<NYQResourceGroup> newResourceGroup() const {
        NYQResource* const members[] = {buffer.get()};
        return device->newResourceGroupFromResources(members);
    }

    const Ref<NYQDevice> device;
    // Made from `device`, which therefore has to be declared before it.
    const Ref<NYQBuffer> buffer = device->newBufferWithLength(4096);
    NYQComputePipelineDescriptor descriptor;
    Ref<NYQComputePipelineState> pipeline;
};

/// Each of an application's tests may make a device, and the same mistake.
TEST(Surroundings, ANewDeviceTellsOfMistakesAnew) {
    // A process of its own keeps the reports of other tests out of the count.
    test::runInChildProcess([] {
        const auto makeMistakes = [] {
            const auto device = NYQCreateSystemDefaultDevice();
            return test::captureStandardError([] {
                for (int i = 0; i < 20; ++i) {
                    sys::printSparingly("No shadow\n");
                }
            });
        };
        const std::string first = makeMistakes();
        EXPECT_THAT(first, testing::HasSubstr("No shadow"));
        // If the count went on from one device to the next, the second text would be shorter than
        // the first.
        EXPECT_EQ(makeMistakes(), first);
    });
}

#ifndef NYXEL_SANITIZED  // A forked process may find the sanitizers' own locks taken.
TEST(Surroundings, AForkedProcessIsToldThatItsParentsQueueIsNotItsOwn) {
    const auto queue = NYQCreateSystemDefaultDevice()->newCommandQueue();
    // The parent commits first, so the child inherits a queue that has already worked.
    queue->commandBuffer()->commit();
    test::runInForkedProcess([&] {
        const sys::Recorder log;
        queue->commandBuffer()->commit();
        EXPECT_THAT(log.failures(), testing::ElementsAre(testing::HasSubstr("make a new device")));
    });
}

TEST(Surroundings, AForkedProcessMakesADeviceWhateverItsParentsThreadsDo) {
    const Application parents;
    std::atomic<bool> isDone = false;
    std::vector<std::jthread> threads(3);
    for (std::jthread& thread : threads) {
        thread = std::jthread([&] {
            while (!isDone) {
                // Each round makes a device and compiles, so a fork can come at any point of that
                // work. The child has a copy of whatever is locked then, but not the threads that
                // would unlock it.
                const NYQBundle* driver = NYQBundle::open(NYQBundle::systemDriverPath());
                Application(driver->newDevice(kKernexAcceleratorPort, nullptr)).start();
            }
        });
    }
    threads.emplace_back([&] {
        while (!isDone) {
            parents.newResourceGroup();
        }
    });
    for (int i = 0; i < 20 && !HasFailure(); ++i) {
        test::runInForkedProcess([&] {
            Application application;
            // The child must not be handed the default device that it inherited from its parent.
            EXPECT_NE(application.device, parents.device);
            application.start();
            EXPECT_TRUE(application.pipeline);
            EXPECT_TRUE(application.newResourceGroup());
        });
    }
    // The threads watch only this flag. Without it, their destructors, which join them, would wait
    // forever.
    isDone = true;
}
#endif

}  // namespace
}  // namespace nyxel
