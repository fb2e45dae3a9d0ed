// An argument buffer: the kernel finds a buffer, a texture and a number in memory that an argument encoder has written.
#include <nyxel/nyxel.h>

#include <cstdio>

using namespace nyxel;

// Compiles the kernel, describes its arguments, writes them into a buffer through an encoder, and
// dispatches with just that buffer bound. The result is true if the command buffer completes.
bool argument_buffers(NYQDevice& device) {
    Ref<NYQError> error;
    const auto library = device.newLibraryWithSource(R"({functions: [{name: "tint", argument_buffers: [{slot: 0,
        members: [{id: 0, kind: Buffer}, {id: 1, kind: Texture}, {id: 2, kind: Data}]}]}]})",
                                                     &error);
    if (!library) {
        std::printf("%s\n", error->localizedDescription().c_str());
        return false;
    }
    NYQComputePipelineDescriptor descriptor;
    descriptor.computeFunction = library->newFunctionWithName("tint");
    const auto pipeline = device.newComputePipelineStateWithDescriptor(descriptor, &error);
    if (!pipeline) {
        std::printf("%s\n", error->localizedDescription().c_str());
        return false;
    }

    // The members that the function lists, in its order and with its ids: eight bytes each.
    const NYQStructType members{{
        {0, 0, {NYQDataType::Pointer, {NYQArgumentType::Buffer}}},
        {1, 8, {NYQDataType::Texture, {NYQArgumentType::Texture}}},
        {2, 16, {NYQDataType::ULong, {NYQArgumentType::ConstantData, NYQDataType::ULong, 8, 8}}},
    }};
    // The layout and the encoder follow from `members`, so the offsets 0, 8 and 16 there have to
    // agree with what the kernel reads. The encoder also says how large the buffer must be.
    const auto layout = device.newIndirectArgumentBufferLayoutWithStructType(members);
    const auto arguments = device.newArgumentEncoderWithLayout(*layout);
    const auto argumentBuffer = device.newBufferWithLength(arguments->encodedLength());
    const auto colours = device.newBufferWithLength(4096);
    const auto picture = device.newTextureWithDescriptor({.width = 64, .height = 64});
    // Has to come first, because the calls after it write into this buffer. Their last arguments,
    // 0 and 1, and the 2 for the constant are the ids of the members.
    arguments->setArgumentBuffer(argumentBuffer.get(), 0);
    arguments->setBuffer(colours.get(), 0, 0);
    arguments->setTexture(picture.get(), 1);
    *static_cast<uint64_t*>(arguments->constantDataAtIndex(2)) = 42;
    std::printf("%lu bytes of arguments name the buffer at 0x%lx, a texture, and the number 42.\n",
                arguments->encodedLength(), colours->gpuAddress());

    const auto commandBuffer = device.newCommandQueue()->commandBuffer();
    const auto encoder = commandBuffer->computeCommandEncoder();
    encoder->setComputePipelineState(pipeline.get());
    encoder->setBuffer(argumentBuffer.get(), 0, 0);
    // The driver cannot see what the argument buffer names.
    encoder->useResource(colours.get(), NYQResourceUsageRead);
    encoder->useResource(picture.get(), NYQResourceUsageRead);
    // 8 by 8 groups of 8 by 8 threads make 64 by 64, one thread for each pixel of the picture.
    encoder->dispatchThreadgroups({8, 8, 1}, {8, 8, 1});
    encoder->endEncoding();
    commandBuffer->commit();
    // The status below is final only after this wait.
    commandBuffer->waitUntilCompleted();
    return commandBuffer->status() == NYQCommandBufferStatus::Completed;
}
