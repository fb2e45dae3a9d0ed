// Clears colour and depth, draws a textured and depth-tested triangle, and then an indexed quad under a scissor.
#include <nyxel/command_queue.h>
#include <nyxel/depth_stencil.h>
#include <nyxel/device.h>
#include <nyxel/error.h>
#include <nyxel/library.h>
#include <nyxel/pipeline_descriptor.h>
#include <nyxel/render_encoder.h>
#include <nyxel/render_pass.h>
#include <nyxel/render_pipeline.h>
#include <nyxel/sampler.h>

#include <cstdio>
#include <cstring>

using namespace nyxel;

namespace {

// Both stages declare the varying "uv" with two components, which is how the output of one meets
// the input of the other. Buffer, texture and sampler all use slot 0, matching the indices set on
// the encoder in render.
constexpr char kShaders[] = R"({functions: [
    {name: "place", type: Vertex, buffers: [0], varyings: [{name: "uv", components: 2}]},
    {name: "shade", type: Fragment, textures: [{slot: 0}], samplers: [0], varyings: [{name: "uv", components: 2}]}
]})";

// Returns null if either the library or the pipeline fails, with the error left for the caller to
// print. The two attachment formats have to match the textures that clearingPass makes.
Ref<NYQRenderPipelineState> newTexturedPipeline(NYQDevice& device, Ref<NYQError>* error) {
    const Ref<NYQLibrary> library = device.newLibraryWithSource(kShaders, error);
    if (!library) {
        return nullptr;
    }
    NYQRenderPipelineDescriptor descriptor;
    descriptor.vertexFunction = library->newFunctionWithName("place");
    descriptor.fragmentFunction = library->newFunctionWithName("shade");
    descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
    descriptor.depthAttachmentPixelFormat = NYQPixelFormat::D32;
    return device.newRenderPipelineStateWithDescriptor(descriptor, error);
}

// Makes a 256 x 256 texture without mipmaps, in private storage because the CPU doesn't touch its
// pixels.
Ref<NYQTexture> newSquareTexture(NYQDevice& device, NYQPixelFormat format, NYQTextureUsage usage) {
    auto descriptor = NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(format, 256, 256, false);
    descriptor.usage = usage;
    descriptor.resourceOptions = NYQResourceStorageModePrivate;
    return device.newTextureWithDescriptor(descriptor);
}

// Makes fresh targets on each call. Colour is stored because it is the result of the pass, while
// depth is cleared for the test and given no store action here.
NYQRenderPassDescriptor clearingPass(NYQDevice& device) {
    NYQRenderPassDescriptor pass;
    NYQRenderPassColorAttachmentDescriptor& color = pass.colorAttachments[0];
    color.texture = newSquareTexture(device, NYQPixelFormat::RGBA8, NYQTextureUsageRenderTarget);
    color.loadAction = NYQLoadAction::Clear;
    color.clearColor = {0.1, 0.2, 0.3, 1};
    color.storeAction = NYQStoreAction::Store;
    pass.depthAttachment.texture = newSquareTexture(device, NYQPixelFormat::D32, NYQTextureUsageRenderTarget);
    pass.depthAttachment.loadAction = NYQLoadAction::Clear;
    return pass;
}

}  // namespace

bool render(NYQDevice& device) {
    Ref<NYQError> error;
    const Ref<NYQRenderPipelineState> pipeline = newTexturedPipeline(device, &error);
    if (!pipeline) {
        std::printf("%s\n", error->localizedDescription().c_str());
        return false;
    }
    const Ref<NYQTexture> picture = newSquareTexture(device, NYQPixelFormat::RGBA8, NYQTextureUsageShaderRead);
    const Ref<NYQSamplerState> sampler = device.newSamplerStateWithDescriptor({});
    // A fragment passes if it is strictly nearer than what is stored, and then replaces that
    // depth. One at an equal depth is rejected.
    const Ref<NYQDepthStencilState> nearest = device.newDepthStencilStateWithDescriptor(
        {.depthCompareFunction = NYQCompareFunction::Less, .depthWriteEnabled = true});
    // Four corners of two floats, 32 bytes in all. Their order matters, because the indices below
    // refer to it.
    const float corners[] = {-1, -1, 1, -1, -1, 1, 1, 1};
    // Two triangles that share the edge between corners 1 and 2, and wind the same way. The six
    // indices take 12 bytes.
    const uint16_t quad[] = {0, 1, 2, 2, 1, 3};
    const Ref<NYQBuffer> indices = device.newBufferWithLength(sizeof quad);
    std::memcpy(indices->contents(), quad, sizeof quad);
    std::printf("A triangle, and a quad within 100 x 50 pixels, on a target of 256 x 256.\n");

    const Ref<NYQCommandBuffer> commandBuffer = device.newCommandQueue()->commandBuffer();
    const Ref<NYQRenderCommandEncoder> encoder =
        commandBuffer->renderCommandEncoderWithDescriptor(clearingPass(device));
    encoder->setLabel("scene");
    encoder->setRenderPipelineState(pipeline.get());
    encoder->setDepthStencilState(nearest.get());
    // The corners are handed over as bytes, without a buffer, in the slot that "place" reads.
    encoder->setVertexBytes(std::as_bytes(std::span(corners)), 0);
    encoder->setFragmentTexture(picture.get(), 0);
    encoder->setFragmentSamplerState(sampler.get(), 0);
    // Uses vertices 0 to 2, and comes before the scissor is set so that it isn't cut.
    encoder->drawPrimitives(NYQPrimitiveType::Triangle, 0, 3);
    // Limits what follows to columns 10 to 109 and rows 20 to 69. The pipeline, depth state,
    // texture and corners stay set for the next draw.
    encoder->setScissorRect({10, 20, 100, 50});
    // The index type must agree with the uint16_t elements of quad, whose size gives the count of
    // 6.
    encoder->drawIndexedPrimitives(NYQPrimitiveType::Triangle, std::size(quad), NYQIndexType::UInt16, *indices, 0);
    encoder->endEncoding();
    commandBuffer->commit();
    commandBuffer->waitUntilCompleted();
    return commandBuffer->status() == NYQCommandBufferStatus::Completed;
}
