// Encodes compute work through the interface, and decodes what the kernel-mode driver received.
#pragma once

#include "tests/support/compiled_function.h"
#include "tests/support/compute_stream_decoder.h"
#include "tests/support/device_fixture.h"
#include "tests/support/full_heap.h"
#include "tests/support/state_load_decoder.h"

#include <nyxel/command_queue.h>
#include <nyxel/command_queue4.h>
#include <nyxel/compute_encoder4.h>
#include <nyxel/compute_pipeline.h>
#include <nyxel/pipeline_descriptor.h>
#include <nyxel/residency_set.h>

#include <gmock/gmock.h>

namespace ZQV {

/// Function metadata that lets the driver choose the threadgroup size.
inline const std::string kResizableKernel = "arch: {compute: {allows_threadgroup_size_optimization: true}}";

/// The initial registers of a launch: its buffers' addresses, two registers each, then its constants.
inline test::StateLoadTrace registersOf(const test::KernelCommand& command, const test::ComputeStep& step) {
    return test::traceStateLoad(command.memoryFrom(step.launch.stateLoadProgram),
                                {.readMemory = [&](uint64_t address) { return command.read<uint32_t>(address); }});
}

/// Returns a character for each step of the control stream, such as `_` for a reserved word that stayed unused.
inline std::string outlineOf(const test::KernelCommand& command) {
    std::string outline;
    for (const test::ComputeStep& step : test::decodeComputeStream(command)) {
        switch (step.kind) {
            using enum test::ComputeStep::Kind;
            case Launch: outline += isIndirect(step.launch.kind) ? 'I' : 'L'; break;
            case StateLoadLaunch: outline += 'S'; break;
            case Barrier: outline += step.words[0] == CDM::BarrierWord::kEmpty ? '_' : 'B'; break;
            case Substream: outline += 's'; break;
            case ConditionalJump: outline += '?'; break;
            case Call: outline += '('; break;
            case Return: outline += ')'; break;
            default: break;
        }
    }
    return outline;
}

/// How outlineOf() shows the words reserved for a kernel that chooses threadgroup sizes, if they stay unused.
inline const std::string kBlankOptimizer(11, '_');

class ComputeTest : public DeviceTest {
protected:
    using Commands = std::vector<test::KernelCommand>;
    using Words = std::vector<uint32_t>;

    static constexpr NYQSize kOne{1, 1, 1};
    static constexpr NYQSize kSimdGroup{32, 1, 1};

    ~ComputeTest() override { sys::waitUntilIdle(); }

    /// `fields` are added to the JSON that describes the function. The pipeline lives as long as the test.
    NYQComputePipelineState* kernel(const std::string& fields = {}, bool supportsIndirectCommands = false) {
        NYQComputePipelineDescriptor descriptor;
        descriptor.computeFunction = test::newFunction("{name: \"kernel\", " + fields + "}", device.get());
        descriptor.supportIndirectCommandBuffers = supportsIndirectCommands;
        return keep(device->newComputePipelineStateWithDescriptor(descriptor, nullptr));
    }
    /// Creates a buffer that is too large to share its allocation, and adds it to `residency`.
    NYQBuffer* newBuffer() {
        NYQBuffer* buffer = keep(device->newBufferWithLength(1 << 20));
        residency->addAllocation(buffer);
        return buffer;
    }

    template <class Object>
    Object* keep(Ref<Object> object) {
        EXPECT_TRUE(object);
        kept.push_back(object);
        return object.get();
    }

    Commands commit() {
        std::exchange(commandBuffer, queue->commandBuffer())->commit();
        return test::segmentsOf(recorder.last());
    }

    Commands encode(const std::function<void(NYQComputeCommandEncoder&)>& work,
                    const NYQComputePassDescriptor& pass = {}) {
        const auto encoder = commandBuffer->computeCommandEncoderWithDescriptor(pass);
        work(*encoder);
        encoder->endEncoding();
        return commit();
    }

    Commands submit4(const std::function<void(NYQ4CommandBuffer&)>& work) {
        NYQ4CommandBuffer* newer = keep(device->newCommandBuffer());
        newer->beginCommandBufferWithAllocator(keep(device->newCommandAllocator()));
        work(*newer);
        residency->commit();
        newer->useResidencySet(residency.get());
        newer->endCommandBuffer();
        keep(device->newNYQ4CommandQueue())->commit({&newer, 1});
        return test::segmentsOf(recorder.last());
    }

    Commands encode4(const std::function<void(NYQ4ComputeCommandEncoder&)>& work) {
        return submit4([&](NYQ4CommandBuffer& newer) {
            const auto encoder = newer.computeCommandEncoder();
            work(*encoder);
            encoder->endEncoding();
        });
    }

    NYQ4ArgumentTable* newArgumentTable(const NYQ4ArgumentTableDescriptor& descriptor) {
        return keep(device->newArgumentTableWithDescriptor(descriptor, nullptr));
    }

    static test::ComputeSteps launchesIn(const test::KernelCommand& command) {
        return test::launchesOf(test::decodeComputeStream(command));
    }
    static Words wordsIn(const test::KernelCommand& command) {
        return test::wordsOf(test::decodeComputeStream(command));
    }

    /// Keeps programs out of the code heap's first chunk, which is resident even if a command fails to list it.
    test::FullHeap firstCode{core.heaps.code};
    test::SubmissionRecorder recorder;
    std::vector<Ref<NYQObject>> kept;
    Ref<NYQResidencySet> residency = device->newResidencySetWithDescriptor({});
    Ref<NYQCommandQueue> queue = device->newCommandQueue();
    Ref<NYQCommandBuffer> commandBuffer = queue->commandBuffer();
};

}  // namespace ZQV
