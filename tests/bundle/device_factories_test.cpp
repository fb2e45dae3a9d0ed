// What holds across the device's factories, whichever family of object they make.
#include "hardware/commands/zqvs_compute_command.h"
#include "hardware/commands/zqvs_render_command.h"
#include "platform/compiler_service/probe.h"
#include "platform/kernex/kernel.h"
#include "platform/paneo/paneo.h"
#include "platform/system/event_source.h"
#include "platform/system/recorder.h"
#include "platform/travik/control.h"
#include "tests/support/compiled_function.h"
#include "tests/support/device_fixture.h"
#include "tests/support/submission_decoder.h"

#include <nyxel/nyxel.h>

#include <unistd.h>

#include <cstdio>

namespace ZQV {
namespace {

Ref<NYQTexture> newRenderTarget(NYQDevice& device) {
    NYQTextureDescriptor descriptor;
    descriptor.pixelFormat = NYQPixelFormat::RGBA8;
    descriptor.width = descriptor.height = 64;
    descriptor.usage = NYQTextureUsageRenderTarget | NYQTextureUsageShaderRead;
    return device.newTextureWithDescriptor(descriptor);
}

NYQComputePipelineDescriptor indirectKernel(NYQDevice& device) {
    NYQComputePipelineDescriptor descriptor;
    descriptor.computeFunction = test::newFunction(R"({name: "kernel"})", &device);
    descriptor.supportIndirectCommandBuffers = true;
    return descriptor;
}

Ref<NYQDynamicLibrary> compileDynamicLibrary(NYQDevice& device) {
    NYQDynamicLibraryDescriptor descriptor;
    descriptor.library =
        device.newLibraryWithSource(R"({install_name: "f", functions: [{name: "f", type: Visible}]})", nullptr);
    return device.newDynamicLibraryWithDescriptor(descriptor, nullptr);
}

Ref<NYQDynamicLibrary> reloadDynamicLibrary(NYQDevice& device) {
    const std::string path = testing::TempDir() + "device_factories_" + std::to_string(getpid());
    EXPECT_TRUE(compileDynamicLibrary(device)->serializeToURL(path, nullptr));
    auto library = device.newDynamicLibraryWithURL(path, 0, nullptr);
    std::remove(path.c_str());
    return library;
}

struct Factory {
    const char* name;
    bool runsDeferredSetup;
    /// The pool from which the object takes an index, if any.
    Mempool DeviceMemory::* pool;
    Ref<NYQObject> (*make)(NYQDevice&);
};

using Object = Ref<NYQObject>;

const Factory kFactories[] = {
    {"queue", true, nullptr, [](NYQDevice& d) -> Object { return d.newCommandQueue(); }},
    {"newer queue", true, nullptr, [](NYQDevice& d) -> Object { return d.newNYQ4CommandQueue(); }},
    {"command buffer", true, nullptr, [](NYQDevice& d) -> Object { return d.newCommandBuffer(); }},
    {"allocator", true, nullptr, [](NYQDevice& d) -> Object { return d.newCommandAllocator(); }},
    {"aliased allocator", false, nullptr,
     [](NYQDevice& d) -> Object { return d.newDevicePoolAliasedCommandAllocator(); }},
    {"buffer", false, nullptr, [](NYQDevice& d) -> Object { return d.newBufferWithLength(64); }},
    {"heap", false, nullptr, [](NYQDevice& d) -> Object { return d.newHeapWithDescriptor({.size = 1 * MiB}); }},
    {"event", false, nullptr, [](NYQDevice& d) -> Object { return d.newLateEvalEvent(); }},
    {"fence", false, nullptr, [](NYQDevice& d) -> Object { return d.newFence(); }},
    {"file queue", false, nullptr,
     [](NYQDevice& d) -> Object { return d.newIOCommandQueueWithDescriptor({}, nullptr); }},
    {"deadline profile", false, nullptr, [](NYQDevice& d) -> Object { return d.newProfileWithExecutionSize(1); }},
    {"residency set", false, nullptr,
     [](NYQDevice& d) -> Object { return d.newResidencySetWithDescriptor({}, nullptr); }},
    {"resource group", false, nullptr,
     [](NYQDevice& d) -> Object {
         return d.newResourceGroupFromResources(std::array<NYQResource*, 1>{d.newBufferWithLength(4096).get()});
     }},
    {"sample buffer", false, nullptr,
     [](NYQDevice& d) -> Object { return d.newCounterSampleBufferWithLength(8, "", nullptr); }},
    {"counter heap", false, nullptr,
     [](NYQDevice& d) -> Object { return d.newCounterHeapWithDescriptor({.entryCount = 1}, nullptr); }},
    {"rate map", false, nullptr,
     [](NYQDevice& d) -> Object {
         return d.newRasterizationRateMapWithDescriptor({.screenSize = {64, 64, 1}, .layers = {{{1.0f}, {1.0f}}}});
     }},
    {"argument table", true, nullptr,
     [](NYQDevice& d) -> Object { return d.newArgumentTableWithDescriptor({.maxBufferBindCount = 1}, nullptr); }},
    {"binary archive", false, nullptr,
     [](NYQDevice& d) -> Object { return d.newBinaryArchiveWithDescriptor({}, nullptr); }},
    {"compiler", false, nullptr, [](NYQDevice& d) -> Object { return d.newCompilerWithDescriptor({}, nullptr); }},
    {"dynamic library", false, nullptr, [](NYQDevice& d) -> Object { return compileDynamicLibrary(d); }},
    {"stored dynamic library", false, nullptr, [](NYQDevice& d) -> Object { return reloadDynamicLibrary(d); }},
    {"view pool", true, nullptr,
     [](NYQDevice& d) -> Object { return d.newTextureViewPoolWithDescriptor({.resourceViewCount = 4}); }},
    {"texture", true, &DeviceMemory::textureHeap, [](NYQDevice& d) -> Object { return newRenderTarget(d); }},
    {"texture in a heap", true, nullptr,
     [](NYQDevice& d) -> Object {
         return d.newHeapWithDescriptor({.size = 1 * MiB})->newTextureWithDescriptor({.width = 64, .height = 64});
     }},
    {"texture in a sparse heap", true, nullptr,
     [](NYQDevice& d) -> Object {
         return d.newHeapWithDescriptor({.size = 1 * MiB, .type = NYQHeapType::Sparse})
             ->newTextureWithDescriptor({.width = 64, .height = 64, .resourceOptions = NYQResourceStorageModePrivate});
     }},
    {"texture over a buffer", true, nullptr,
     [](NYQDevice& d) -> Object {
         return d.newBufferWithLength(4096)->newTextureWithDescriptor({.width = 16, .height = 16}, 0, 64);
     }},
    {"texture over a surface", true, nullptr,
     [](NYQDevice& d) -> Object {
         return d.newTextureWithDescriptor({.width = 64, .height = 64}, *PaneoCreate({{{64, 64, 256}}}), 0, 0);
     }},
    {"sampler", false, &DeviceMemory::samplerHeap,
     [](NYQDevice& d) -> Object { return d.newSamplerStateWithDescriptor({}); }},
    {"tensor", true, &DeviceMemory::tensorHeap, [](NYQDevice& d) -> Object { return d.newTensorWithDescriptor({}); }},
    {"tensor over a buffer", true, nullptr,
     [](NYQDevice& d) -> Object {
         return d.newBufferWithLength(64)->newTensorWithDescriptor({.strides = NYQTensorExtents()}, 0);
     }},
    {"acceleration structure", false, &DeviceMemory::accelerationStructureStateHeap,
     [](NYQDevice& d) -> Object { return d.newAccelerationStructureWithSize(1024); }},
    {"indirect command buffer", true, &DeviceMemory::indirectCommandBufferTable,
     [](NYQDevice& d) -> Object {
         return d.newIndirectCommandBufferWithDescriptor({.commandTypes = NYQIndirectCommandTypeDraw}, 4);
     }},
    {"compute pipeline", false, &DeviceMemory::pipelineTable,
     [](NYQDevice& d) -> Object { return d.newComputePipelineStateWithDescriptor(indirectKernel(d), nullptr); }},
};

TEST(DeviceFactories, EachObjectRunsTheDeferredSetupIfItMustAndTakesItsDeviceWithIt) {
    for (const Factory& factory : kFactories) {
        SCOPED_TRACE(factory.name);
        auto device = newTestDevice();
        Object object = factory.make(*device);
        ASSERT_TRUE(object);
        if (const auto* owned = dynamic_cast<const NYQDeviceObject*>(object.get())) {
            EXPECT_EQ(owned->device(), device.get());
        }
        EXPECT_EQ(bool(Device::of(*device).nullTexture.buffer), factory.runsDeferredSetup);
        device.reset();
        EXPECT_EQ(kernel::openConnectionCount(), 1u);
        object.reset();
        sys::waitUntilIdle();
        EXPECT_EQ(kernel::openConnectionCount(), 0u);
    }
}

TEST(DeviceFactories, APoolThatCannotGrowGivesNoObjectAndIsTriedAgain) {
    for (const Factory& factory : kFactories) {
        if (!factory.pool) {
            continue;
        }
        SCOPED_TRACE(factory.name);
        const auto device = newTestDevice();
        device->setupDeferred();
        // The first object leaves room in the heaps, whose exhaustion would end the process.
        ASSERT_TRUE(factory.make(*device));

        Mempool& pool = Device::of(*device).*factory.pool;
        std::vector<Mempool::RangeAllocation> taken;
        travikControl().fault(TravikFailure::SubAllocation).failAlways();
        travikControl().fault(TravikFailure::Resource).failAlways();
        while (taken.emplace_back(pool)) {
        }
        travikControl().reset();

        // Whichever of its resources is refused, the object is either not made or has a new index.
        const uint32_t highestTaken = pool.highestIndex();
        Object object;
        for (uint64_t nth = 1; !object && nth < 10; ++nth) {
            travikControl().fault(TravikFailure::SubAllocation).failAlways();
            travikControl().fault(TravikFailure::Resource).failNth(nth);
            object = factory.make(*device);
            travikControl().reset();
        }
        EXPECT_TRUE(object);
        EXPECT_GT(pool.highestIndex(), highestTaken);
    }
}

TEST(DeviceTeardown, ACompileOnAnotherThreadMayHoldTheLastReference) {
    uint32_t made = 0;
    const auto count = [&](auto object, Ref<NYQError>) { made += bool(object); };
    const auto compilerOf = [](NYQDevice& device) { return device.newCompilerWithDescriptor({}, nullptr); };
    const auto libraryOf = [](NYQDevice& device, const std::string& type) {
        return device.newLibraryWithSource(R"({functions: [{name: "kernel", type: )" + type + "}]}", nullptr);
    };
    const auto described = [&](NYQDevice& device, const std::string& type) {
        return std::make_shared<NYQ4LibraryFunctionDescriptor>(libraryOf(device, type), "kernel");
    };
    const std::function<void(NYQDevice&)> requests[] = {
        [&](NYQDevice& device) { device.newComputePipelineStateWithDescriptor(indirectKernel(device), count); },
        [&](NYQDevice& device) {
            NYQTileRenderPipelineDescriptor descriptor;
            descriptor.tileFunction = indirectKernel(device).computeFunction;
            descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
            device.newRenderPipelineStateWithTileDescriptor(descriptor, count);
        },
        [&](NYQDevice& device) {
            NYQRenderPipelineDescriptor descriptor;
            descriptor.vertexFunction = test::newFunction(R"({name: "kernel", type: Vertex})", &device);
            descriptor.fragmentFunction = test::newFunction(R"({name: "color", type: Fragment})", &device);
            descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
            device.newRenderPipelineStateWithDescriptor(descriptor, count);
        },
        [&](NYQDevice& device) {
            NYQMeshRenderPipelineDescriptor descriptor;
            descriptor.objectFunction = test::newFunction(R"({name: "kernel", type: Object})", &device);
            descriptor.meshFunction = test::newFunction(R"({name: "mesh", type: Mesh})", &device);
            descriptor.fragmentFunction = test::newFunction(R"({name: "color", type: Fragment})", &device);
            descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
            device.newRenderPipelineStateWithMeshDescriptor(descriptor, count);
        },
        [&](NYQDevice& device) {
            NYQ4ComputePipelineDescriptor descriptor;
            descriptor.computeFunctionDescriptor = described(device, "Kernel");
            compilerOf(device)->newComputePipelineStateWithDescriptor(descriptor, {}, count);
        },
        [&](NYQDevice& device) {
            NYQ4RenderPipelineDescriptor descriptor;
            descriptor.vertexFunctionDescriptor = described(device, "Vertex");
            descriptor.fragmentFunctionDescriptor = described(device, "Fragment");
            descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
            compilerOf(device)->newRenderPipelineStateWithDescriptor(descriptor, {}, count);
        },
        [&](NYQDevice& device) {
            compilerOf(device)->newBinaryFunctionWithDescriptor({.functionDescriptor = described(device, "Visible")},
                                                                {}, count);
        },
        [&](NYQDevice& device) {
            compilerOf(device)->newBinaryFunctionWithDescriptor(
                {.functionDescriptor = described(device, "Intersection")}, {}, count);
        },
        [&](NYQDevice& device) { compilerOf(device)->newDynamicLibrary(*libraryOf(device, "Visible"), count); },
    };
    for (const auto& request : requests) {
        CompilerProbe probe;
        auto device = newTestDevice();
        device->setupDeferred();
        probe.hold("kernel");
        request(*device);
        device.reset();
        probe.release();
        sys::waitUntilIdle();
        EXPECT_EQ(kernel::openConnectionCount(), 0u);
    }
    EXPECT_EQ(made, std::size(requests));
}

TEST(DeviceTeardown, WorkOfEveryEncoderSurvivesAPurgeAndMayHoldTheLastReference) {
    travikControl().holdCompletions();
    for (const bool commits : {true, false}) {
        const auto device = newTestDevice();
        const auto commandBuffer = device->newCommandQueue()->commandBuffer();
        const auto viewPool = device->newTextureViewPoolWithDescriptor({.resourceViewCount = 4});
        NYQRenderPassDescriptor pass;
        pass.colorAttachments[0].texture = newRenderTarget(*device);
        pass.colorAttachments[0].loadAction = NYQLoadAction::Load;
        pass.colorAttachments[0].storeAction = NYQStoreAction::Store;
        const auto finish = [&](const auto& encoder, const std::type_info& expectedClass) {
            const NYQObject& object = *encoder;
            EXPECT_EQ(typeid(object), expectedClass);
            encoder->endEncoding();
            device->_purgeDevice();
        };

        const auto blit = commandBuffer->blitCommandEncoder();
        blit->fillBuffer(device->newBufferWithLength(1 * MiB).get(), {0, 1 * MiB}, 1);
        finish(blit, device->blitContextClass());
        const auto compute = commandBuffer->computeCommandEncoder();
        compute->setComputePipelineState(
            device->newComputePipelineStateWithDescriptor(indirectKernel(*device), nullptr).get());
        compute->dispatchThreadgroups({1, 1, 1}, {32, 1, 1});
        finish(compute, device->computeContextClass());
        finish(commandBuffer->parallelRenderCommandEncoderWithDescriptor(pass), device->threadedRenderPassClass());
        finish(commandBuffer->renderCommandEncoderWithDescriptor(pass), device->renderContextClass());
        if (commits) {
            commandBuffer->commit();
        }
    }
    sys::waitUntilIdle();
    EXPECT_EQ(kernel::openConnectionCount(), 1u);
    travikControl().releaseCompletions();
    EXPECT_EQ(kernel::openConnectionCount(), 0u);
}

TEST(DeviceTeardown, NewerWorkSurvivesMemoryPressureAndMayHoldTheLastReference) {
    travikControl().holdCompletions();
    {
        const auto device = newTestDevice();
        const auto queue = device->newNYQ4CommandQueue();
        const auto commandBuffer = device->newCommandBuffer();
        const auto heap = device->newCounterHeapWithDescriptor({.entryCount = 2}, nullptr);
        const auto resolved = device->newBufferWithLength(16);
        const auto source = device->newAccelerationStructureWithSize(1024);
        const auto copy = device->newAccelerationStructureWithSize(1024);
        NYQRenderPassDescriptor pass;
        pass.colorAttachments[0].texture = newRenderTarget(*device);
        pass.colorAttachments[0].loadAction = NYQLoadAction::Load;
        pass.colorAttachments[0].storeAction = NYQStoreAction::Store;
        const auto finish = [](const auto& encoder) {
            encoder->endEncoding();
            sys::postMemoryPressure(sys::MemoryPressure::Critical);
        };

        commandBuffer->beginCommandBufferWithAllocator(device->newCommandAllocator().get());
        commandBuffer->writeTimestampIntoHeap(heap.get(), 1);
        finish(commandBuffer->renderCommandEncoderWithDescriptor(pass));
        finish(commandBuffer->machineLearningCommandEncoder());
        const auto compute = commandBuffer->computeCommandEncoder();
        compute->copyAccelerationStructure(*source, copy.get());
        compute->endEncoding();
        EXPECT_EQ(Device::of(*device).blocks.builders.cachedCount(), 1u);
        commandBuffer->resolveCounterHeap(heap.get(), {0, 2}, resolved.get(), 0, nullptr, nullptr);
        sys::postMemoryPressure(sys::MemoryPressure::Critical);
        EXPECT_EQ(Device::of(*device).blocks.builders.cachedCount(), 0u);
        commandBuffer->endCommandBuffer();
        queue->commit(std::array{commandBuffer.get()});
    }
    sys::waitUntilIdle();
    EXPECT_EQ(kernel::openConnectionCount(), 1u);
    travikControl().releaseCompletions();
    EXPECT_EQ(kernel::openConnectionCount(), 0u);
}

TEST(DeviceFactories, EveryEncoderFactoryReportsAnEncoderThatIsStillOpen) {
    const auto device = newTestDevice();
    NYQRenderPassDescriptor pass;
    pass.colorAttachments[0].texture = newRenderTarget(*device);
    using Encoder = Ref<NYQCommandEncoder>;
    const std::function<Encoder(NYQCommandBuffer&)> factories[] = {
        [](auto& buffer) -> Encoder { return buffer.blitCommandEncoder(); },
        [](auto& buffer) -> Encoder { return buffer.resourceStateCommandEncoder(); },
        [](auto& buffer) -> Encoder { return buffer.computeCommandEncoder(); },
        [](auto& buffer) -> Encoder { return buffer.accelerationStructureCommandEncoder(); },
        [&](auto& buffer) -> Encoder { return buffer.renderCommandEncoderWithDescriptor(pass); },
        [&](auto& buffer) -> Encoder { return buffer.parallelRenderCommandEncoderWithDescriptor(pass); },
    };
    for (const auto& factory : factories) {
        const sys::Recorder recorder;
        const auto commandBuffer = device->newCommandQueue()->commandBuffer();
        const auto open = commandBuffer->debugCommandEncoder();
        EXPECT_FALSE(factory(*commandBuffer));
        EXPECT_EQ(recorder.failures().size(), 1u) << &factory - factories;
    }
    sys::waitUntilIdle();
}

TEST(DeviceFactories, AnEncodersCounterFilterReachesItsOwnCommandOnly) {
    const auto device = newTestDevice();
    const test::SubmissionRecorder submissions;
    NYQRenderPassDescriptor pass;
    pass.colorAttachments[0].texture = newRenderTarget(*device);
    pass.colorAttachments[0].loadAction = NYQLoadAction::Clear;
    pass.colorAttachments[0].storeAction = NYQStoreAction::Store;
    const auto kernel = device->newComputePipelineStateWithDescriptor(indirectKernel(*device), nullptr);
    const auto rangeOf = [](const CommandTraceRec& record) {
        return std::pair(record.firstCounterBatch, record.lastCounterBatch);
    };

    // The second round's encoders get the memory of the first's.
    for (const bool filters : {true, false}) {
        const auto commandBuffer = device->newCommandQueue()->commandBuffer();
        const auto finish = [&](const auto& encoder) {
            if (filters) {
                encoder->filterCounterRangeWithFirstBatch(3, 7, 1);
            }
            encoder->endEncoding();
        };
        const auto blit = commandBuffer->blitCommandEncoder();
        blit->fillBuffer(device->newBufferWithLength(64).get(), {0, 64}, 1);
        finish(blit);
        finish(commandBuffer->renderCommandEncoderWithDescriptor(pass));
        const auto compute = commandBuffer->computeCommandEncoder();
        compute->setComputePipelineState(kernel.get());
        compute->dispatchThreadgroups({1, 1, 1}, {32, 1, 1});
        finish(compute);
        commandBuffer->commit();

        const auto commands = test::segmentsOf(submissions.last());
        ASSERT_EQ(commands.size(), 3u);
        const auto expected = filters ? std::pair(3u, 7u) : std::pair(0u, UINT32_MAX);
        EXPECT_EQ(rangeOf(commands[0].record<ZQVComputeCommandRec>().trace), expected);
        EXPECT_EQ(rangeOf(commands[1].record<ZQVRenderCommandRec>().render.trace), expected);
        EXPECT_EQ(rangeOf(commands[2].record<ZQVComputeCommandRec>().trace), expected);
    }
}

TEST(DeviceFactories, CompileTimesAreReadInTheServicesOrder) {
    const auto device = newTestDevice();
    const auto dictionary = makeRef<NYQStatistics>();
    const uint64_t times[] = {4, 3, 2, 1};
    device->deserializeCompileTimeStats(makeData(times, sizeof times - 1), *dictionary);
    EXPECT_TRUE(dictionary->entries().empty());
    device->deserializeCompileTimeStats(makeData(times, sizeof times), *dictionary);
    EXPECT_EQ(dictionary->entries(), (NYQStatistics::Entries{{NYQCompileTimeStatisticsKeyDriverTotal, times[0]},
                                                             {NYQCompileTimeStatisticsKeyCompilerTotal, times[1]},
                                                             {NYQCompileTimeStatisticsKeyTranslator, times[2]},
                                                             {NYQCompileTimeStatisticsKeyBackend, times[3]}}));
}

}  // namespace
}  // namespace ZQV
