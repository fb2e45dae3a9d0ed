// Indirect commands: the CPU records a draw for each object once, a kernel drops those that nobody would see, and a
// render pass runs the rest.
#include <nyxel/nyxel.h>

#include <cstdio>

using namespace nyxel;

namespace {

// Sizes the object buffer, the command buffer, the culling dispatch and the range that is
// executed, so that the four stay in step.
constexpr uint32_t kObjectCount = 3;
// The stride between objects: object 2 starts at byte 128 of a buffer of 192 bytes.
constexpr uint64_t kObjectBytes = 64;

/// To the kernel, an indirect command buffer is data in an argument buffer.
constexpr char kShaders[] = R"({functions: [
    {name: "cull", buffers: [1], argument_buffers: [{slot: 0, members: [{id: 0, kind: Data}]}]},
    {name: "place", type: Vertex, buffers: [0]},
    {name: "shade", type: Fragment}
]})";

}  // namespace

// Returns false after printing the error if the library or either pipeline fails, and otherwise
// whether the command buffer completed.
bool indirect_commands(NYQDevice& device) {
    Ref<NYQError> error;
    // Captures the error by reference and dereferences it, so it may be called only after a call
    // that has just failed and stored one.
    const auto fail = [&] {
        std::printf("%s\n", error->localizedDescription().c_str());
        return false;
    };
    const auto library = device.newLibraryWithSource(kShaders, &error);
    if (!library) {
        return fail();
    }
    NYQComputePipelineDescriptor kernel;
    kernel.computeFunction = library->newFunctionWithName("cull");
    const auto cull = device.newComputePipelineStateWithDescriptor(kernel, &error);
    NYQRenderPipelineDescriptor drawing;
    drawing.vertexFunction = library->newFunctionWithName("place");
    drawing.fragmentFunction = library->newFunctionWithName("shade");
    drawing.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
    // The recorded commands set this pipeline themselves, so it has to be made for use in an
    // indirect command buffer.
    drawing.supportIndirectCommandBuffers = true;
    // If the kernel's pipeline failed, the second call is skipped. The stored error is then still
    // the one from the first failure, and a single check of draw covers both pipelines.
    const auto draw = cull ? device.newRenderPipelineStateWithDescriptor(drawing, &error) : nullptr;
    if (!draw) {
        return fail();
    }

    const auto objects = device.newBufferWithLength(kObjectCount * kObjectBytes);
    const auto commands = device.newIndirectCommandBufferWithDescriptor(
        {.commandTypes = NYQIndirectCommandTypeDraw, .maxVertexBufferBindCount = 1}, kObjectCount);
    // The object's number picks the command, the offset of its data and the last argument of the
    // draw. For object 2 that is command 2, offset 128 and 2. The 36 vertices make 12 triangles.
    for (uint32_t object = 0; object < kObjectCount; ++object) {
        const auto command = commands->indirectRenderCommandAtIndex(object);
        command->setRenderPipelineState(*draw);
        command->setVertexBuffer(objects.get(), object * kObjectBytes, 0);
        command->drawPrimitives(NYQPrimitiveType::Triangle, 0, 36, 1, object);
    }
    const auto layout = device.newIndirectArgumentBufferLayoutWithStructType(
        {{{0, 0, {NYQDataType::IndirectCommandBuffer, {NYQArgumentType::IndirectCommandBuffer}}}}});
    const auto arguments = device.newArgumentEncoderWithLayout(*layout);
    const auto argumentBuffer = device.newBufferWithLength(arguments->encodedLength());
    // Names the memory that the encoder writes into, so it has to come before the indirect command
    // buffer is set.
    arguments->setArgumentBuffer(argumentBuffer.get(), 0);
    arguments->setIndirectCommandBuffer(commands.get(), 0);
    std::printf("%u draws take %lu bytes, and a kernel chooses among them.\n", kObjectCount, commands->size());

    const auto commandBuffer = device.newCommandQueue()->commandBuffer();
    const auto culling = commandBuffer->computeCommandEncoder();
    culling->setComputePipelineState(cull.get());
    culling->setBuffer(argumentBuffer.get(), 0, 0);
    culling->setBuffer(objects.get(), 0, 1);
    // The kernel reaches the commands through the argument buffer and not through a slot of its
    // own, so their use is declared separately. It is a write because culling changes them.
    culling->useResource(commands.get(), NYQResourceUsageWrite);
    // One thread per object: 3 threads, which fit in one group of up to 32.
    culling->dispatchThreads({kObjectCount}, {32});
    culling->endEncoding();

    NYQRenderPassDescriptor pass;
    pass.colorAttachments[0].texture =
        device.newTextureWithDescriptor({.width = 256, .height = 256, .usage = NYQTextureUsageRenderTarget});
    pass.colorAttachments[0].loadAction = NYQLoadAction::Clear;
    pass.colorAttachments[0].storeAction = NYQStoreAction::Store;
    const auto encoder = commandBuffer->renderCommandEncoderWithDescriptor(pass);
    encoder->useResource(objects.get(), NYQResourceUsageRead);  // The commands name it, and hold nothing.
    // The range covers the commands of all three objects. No pipeline or vertex buffer is set on
    // this encoder, because the commands carry their own.
    encoder->executeCommandsInBuffer(*commands, {0, kObjectCount});
    encoder->endEncoding();
    commandBuffer->commit();
    commandBuffer->waitUntilCompleted();
    return commandBuffer->status() == NYQCommandBufferStatus::Completed;
}
