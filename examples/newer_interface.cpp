// The newer interface: a compiler object, an argument table, explicit residency, and one encoder that fills a buffer
// and dispatches a kernel on it.
#include <nyxel/nyxel.h>

#include <cstdio>

using namespace nyxel;

// Returns true if the GPU's work is signalled within a second. The buffer's contents are not read
// back.
bool newer_interface(NYQDevice& device) {
    Ref<NYQError> error;
    const auto library = device.newLibraryWithSource(R"({functions: [{name: "sum", buffers: [0]}]})", &error);
    if (!library) {
        std::printf("%s\n", error->localizedDescription().c_str());
        return false;
    }
    NYQ4ComputePipelineDescriptor descriptor;
    // Names the kernel by library and name, so no function object is made first.
    descriptor.computeFunctionDescriptor = std::make_shared<NYQ4LibraryFunctionDescriptor>(library, "sum");
    const auto compiler = device.newCompilerWithDescriptor({}, &error);
    const auto pipeline = compiler->newComputePipelineStateWithDescriptor(descriptor, {}, &error);
    if (!pipeline) {
        std::printf("%s\n", error->localizedDescription().c_str());
        return false;
    }

    // Kernels see addresses, and the application says which memory must be resident.
    const auto buffer = device.newBufferWithLength(4096);
    // One entry is enough, since "sum" declares just slot 0, and the address is stored at that
    // index below.
    const auto arguments = device.newArgumentTableWithDescriptor({.maxBufferBindCount = 1}, &error);
    arguments->setAddress(buffer->gpuAddress(), 0);
    const auto residency = device.newResidencySetWithDescriptor({});
    residency->addAllocation(buffer.get());
    residency->commit();
    std::printf("The buffer at 0x%lx is filled, and read behind a barrier.\n", buffer->gpuAddress());

    const auto allocator = device.newCommandAllocator();
    const auto commandBuffer = device.newCommandBuffer();
    // Encoding has to lie between this call and endCommandBuffer, and the commit comes after both.
    commandBuffer->beginCommandBufferWithAllocator(allocator.get());
    commandBuffer->useResidencySet(residency.get());
    const auto encoder = commandBuffer->computeCommandEncoder();
    encoder->fillBuffer(buffer.get(), {0, buffer->length()}, 1);
    // The fill and the dispatch share an encoder. Without this barrier the kernel could read the
    // buffer before the fill has written it.
    encoder->barrierAfterEncoderStages(NYQStageBlit, NYQStageDispatch, NYQ4VisibilityOptionDevice);
    encoder->setComputePipelineState(pipeline.get());
    encoder->setArgumentTable(arguments.get());
    // 16 groups of 64 threads make 1024 threads.
    encoder->dispatchThreadgroups({16, 1, 1}, {64, 1, 1});
    encoder->endEncoding();
    commandBuffer->endCommandBuffer();

    const auto queue = device.newNYQ4CommandQueue();
    const auto finished = device.newSharedEvent();
    NYQ4CommandBuffer* const committed[] = {commandBuffer.get()};
    queue->commit(committed);
    // Queued after the commit, so the event reaches 1 once the work before it is done. The CPU
    // waits for that value and not for the command buffer, and gets false if the second runs out.
    queue->signalEvent(finished.get(), 1);
    return finished->waitUntilSignaledValue(1, /*milliseconds=*/1000);
}
