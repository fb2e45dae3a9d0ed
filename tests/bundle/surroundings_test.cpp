// Applications that fork, and hosts that give the driver no thread.
#include "platform/kernex/kernex.h"
#include "platform/nyxel/bundle.h"
#include "platform/system/fault.h"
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
        std::latch compiled(1);
        device->newLibraryWithSource(R"({functions: [{name: "main"}]})", [&](auto library, auto) {
            descriptor.computeFunction = library->newFunctionWithName("main");
            std::latch linked(1);
            device->newComputePipelineStateWithDescriptor(descriptor, [&](auto result, auto) {
                pipeline = std::move(result);
                linked.count_down();
            });
            linked.wait();
            compiled.count_down();
        });
        compiled.wait();
    }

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
    const Ref<NYQBuffer> buffer = device->newBufferWithLength(4096);
    NYQComputePipelineDescriptor descriptor;
    Ref<NYQComputePipelineState> pipeline;
};

TEST(Surroundings, WithoutThreadsEveryRequestIsAnswered) {
    test::runInChildProcess([] {
        sys::systemFaults().threadCreation.failAlways();
        Application application;
        application.start();
        ASSERT_TRUE(application.pipeline);

        const Ref<NYQDevice>& device = application.device;
        const auto compiler = device->newCompilerWithDescriptor({}, nullptr);
        NYQ4ComputePipelineDescriptor descriptor;
        descriptor.computeFunctionDescriptor = std::make_shared<NYQ4LibraryFunctionDescriptor>(
            device->newLibraryWithSource(R"({functions: [{name: "main"}]})", nullptr), "main");
        int answers = 0;
        const auto request = [&](const auto& handler) {
            std::latch answered(1);
            compiler->newComputePipelineStateWithDescriptor(descriptor, nullptr, {}, [&](auto pipeline, auto) {
                answers += pipeline != nullptr;
                handler();
                answered.count_down();
            });
            answered.wait();
        };
        request([&] { request([] {}); });
        EXPECT_EQ(answers, 2);

        // A signal sets off two queues. The handler of one waits for the other and for the signaller, whose handler
        // waits for a third.
        const std::array queues{device->newCommandQueue(), device->newCommandQueue(), device->newCommandQueue()};
        const auto event = device->newSharedEvent();
        int completed = 0;
        const auto count = [&](NYQCommandBuffer&) { ++completed; };
        Ref<NYQCommandBuffer> signaller;
        const auto first = application.dispatch(*queues[0], count);
        const auto second = application.dispatch(*queues[1], [&](NYQCommandBuffer&) {
            first->waitUntilCompleted();
            signaller->waitUntilCompleted();
            ++completed;
        });
        signaller = application.dispatch(*queues[2], [&](NYQCommandBuffer&) {
            std::latch done(1);
            application.dispatch(*queues[0], [&](NYQCommandBuffer&) { done.count_down(); })->commit();
            done.wait();
            ++completed;
        });
        first->encodeWaitForEvent(event.get(), 1);
        second->encodeWaitForEvent(event.get(), 1);
        signaller->encodeSignalEvent(event.get(), 1);
        for (const auto& commandBuffer : {first, second, signaller}) {
            commandBuffer->commit();
        }
        EXPECT_EQ(completed, 3);

        // The same with the application's own signal.
        const auto awaited = application.dispatch(*queues[0], count);
        const auto waiter = application.dispatch(*queues[1], [&](NYQCommandBuffer&) {
            awaited->waitUntilCompleted();
            ++completed;
        });
        for (const auto& commandBuffer : {awaited, waiter}) {
            commandBuffer->encodeWaitForEvent(event.get(), 2);
            commandBuffer->commit();
        }
        event->setSignaledValue(2);
        EXPECT_EQ(completed, 5);

        // Work behind a handler can only be done after it, so whatever runs within the handler waits in vain.
        const sys::Recorder recorder;
        const auto outer = application.dispatch(*queues[0], [&](NYQCommandBuffer&) {
            const auto inner = application.dispatch(*queues[1], [&](NYQCommandBuffer&) {
                const auto behind = application.dispatch(*queues[0], count);
                behind->commit();
                behind->waitUntilCompleted();
            });
            inner->commit();
        });
        outer->commit();
        EXPECT_THAT(recorder.failures(), testing::ElementsAre(testing::HasSubstr("would never return")));
        EXPECT_EQ(completed, 6);
    });
}

#ifndef NYXEL_SANITIZED  // A forked process may find the sanitizers' own locks taken.
TEST(Surroundings, AForkedProcessMakesADeviceWhateverItsParentsThreadsDo) {
    std::atomic<bool> isDone = false;
    std::vector<std::jthread> threads(3);
    for (std::jthread& thread : threads) {
        thread = std::jthread([&] {
            while (!isDone) {
                const NYQBundle* driver = NYQBundle::open(NYQBundle::systemDriverPath());
                Application(driver->newDevice(kKernexAcceleratorPort, nullptr)).start();
            }
        });
    }
    const Application parents;
    threads.emplace_back([&] {
        while (!isDone) {
            parents.newResourceGroup();
        }
    });
    for (int i = 0; i < 20 && !HasFailure(); ++i) {
        test::runInForkedProcess([&] {
            Application application;
            EXPECT_NE(application.device, parents.device);
            application.start();
            EXPECT_TRUE(application.pipeline);
            EXPECT_TRUE(application.newResourceGroup());
        });
    }
    isDone = true;
}
#endif

}  // namespace
}  // namespace nyxel
