/*
 * Opens the default device, builds a pipeline for one kernel, binds a buffer to it and dispatches
 * it once. Library, function, descriptor and pipeline are made in that order, each from the one
 * before. If the device, library or pipeline can't be made, the stored error is printed and the
 * program exits with 1. After the commit the CPU blocks until the GPU is done, and the final
 * status decides the exit code.
 */
#include <nyxel/nyxel.h>

#include <iostream>

using namespace nyxel;

int main() {
    Ref<NYQError> error;
    const auto fail = [&] {
        std::cerr << error->localizedDescription() << '\n';
        return 1;
    };
    const Ref<NYQDevice> device = NYQCreateSystemDefaultDevice(&error);
    if (!device) {
        return fail();
    }

    // A function is described, not programmed: this kernel writes the buffer in slot 0.
    const auto library = device->newLibraryWithSource(R"({functions: [{name: "fill", written_buffers: [0]}]})", &error);
    if (!library) {
        return fail();
    }
    NYQComputePipelineDescriptor descriptor;
    descriptor.computeFunction = library->newFunctionWithName("fill");
    const auto pipeline = device->newComputePipelineStateWithDescriptor(descriptor, &error);
    if (!pipeline) {
        return fail();
    }
    const auto buffer = device->newBufferWithLength(4096);

    const auto commandBuffer = device->newCommandQueue()->commandBuffer();
    const auto encoder = commandBuffer->computeCommandEncoder();
    encoder->setComputePipelineState(pipeline.get());
    encoder->setBuffer(buffer.get(), /*offset=*/0, /*index=*/0);
    encoder->dispatchThreadgroups({16, 1, 1}, {64, 1, 1});
    encoder->endEncoding();
    commandBuffer->commit();
    commandBuffer->waitUntilCompleted();

    std::cout << "Dispatched 1024 threads on " << device->name() << '\n';
    return commandBuffer->status() == NYQCommandBufferStatus::Completed ? 0 : 1;
}
