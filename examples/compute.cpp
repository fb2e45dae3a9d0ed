// Makes a pipeline for a kernel that reads one buffer and writes another, and dispatches it once.
#include <nyxel/buffer.h>
#include <nyxel/command_queue.h>
#include <nyxel/compute_encoder.h>
#include <nyxel/compute_pipeline.h>
#include <nyxel/device.h>
#include <nyxel/error.h>
#include <nyxel/library.h>
#include <nyxel/pipeline_descriptor.h>

#include <cstdio>

using namespace nyxel;

// Prints the error and returns false if the library or the pipeline can't be made. Otherwise the
// result is how the command buffer ended; the contents of the output buffer play no part in it.
bool compute(NYQDevice& device) {
    Ref<NYQError> error;
    // The slots declared here are the indices used by setBuffer below: input goes to 0 and output
    // to 1. A change on one side needs the same change on the other.
    const Ref<NYQLibrary> library =
        device.newLibraryWithSource(R"({functions: [{name: "scale", buffers: [0], written_buffers: [1]}]})", &error);
    if (!library) {
        std::printf("%s\n", error->localizedDescription().c_str());
        return false;
    }
    NYQComputePipelineDescriptor descriptor;
    descriptor.computeFunction = library->newFunctionWithName("scale");
    const Ref<NYQComputePipelineState> pipeline = device.newComputePipelineStateWithDescriptor(descriptor, &error);
    if (!pipeline) {
        std::printf("%s\n", error->localizedDescription().c_str());
        return false;
    }

    const Ref<NYQBuffer> input = device.newBufferWithLength(1 << 20);
    const Ref<NYQBuffer> output = device.newBufferWithLength(1 << 20);
    std::printf("4 x 2 threadgroups of 8 x 8 threads read 0x%lx and write 0x%lx.\n", input->gpuAddress(),
                output->gpuAddress());

    const Ref<NYQCommandBuffer> commandBuffer = device.newCommandQueue()->commandBuffer();
    const Ref<NYQComputeCommandEncoder> encoder = commandBuffer->computeCommandEncoder();
    encoder->setLabel("scale");
    encoder->setComputePipelineState(pipeline.get());
    encoder->setBuffer(input.get(), 0, 0);
    encoder->setBuffer(output.get(), 0, 1);
    // The grid holds 4 * 2 = 8 groups of 8 * 8 = 64 threads, so 512 threads run.
    encoder->dispatchThreadgroups({4, 2, 1}, {8, 8, 1});
    encoder->endEncoding();
    commandBuffer->commit();
    // Committing doesn't wait for the GPU, so the status is final only after this.
    commandBuffer->waitUntilCompleted();
    return commandBuffer->status() == NYQCommandBufferStatus::Completed;
}
