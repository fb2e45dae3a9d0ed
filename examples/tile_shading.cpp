// A multisampled pass whose samples never leave the GPU's tiles: after the draw a tile function works on them in place,
// and only the resolved picture is written to memory.
#include <nyxel/nyxel.h>

#include <cstdio>

using namespace nyxel;

namespace {

// The tile textures and both pipelines take their sample count from here, because they have to
// agree within the pass.
constexpr uint32_t kSamples = 4;

// "light" is declared as a kernel, yet it serves as the tile function. Its buffer slot 0 is filled
// by setTileBuffer below.
constexpr char kShaders[] = R"({functions: [
    {name: "place", type: Vertex},
    {name: "shade", type: Fragment},
    {name: "light", type: Kernel, buffers: [0]}
]})";

/// Of a memoryless texture, only the tile that is being drawn exists.
Ref<NYQTexture> newTileTexture(NYQDevice& device, NYQPixelFormat format) {
    // Memoryless storage has no contents to load before the pass or keep after it. The pass
    // therefore clears these textures and doesn't store their samples.
    return device.newTextureWithDescriptor({.textureType = NYQTextureType::Type2DMultisample,
                                            .pixelFormat = format,
                                            .width = 256,
                                            .height = 256,
                                            .sampleCount = kSamples,
                                            .resourceOptions = NYQResourceStorageModeMemoryless,
                                            .usage = NYQTextureUsageRenderTarget});
}

}  // namespace

// Returns false after printing the error if the library or a pipeline fails, and otherwise whether
// the command buffer completed.
bool tile_shading(NYQDevice& device) {
    Ref<NYQError> error;
    const auto fail = [&] {
        std::printf("%s\n", error->localizedDescription().c_str());
        return false;
    };
    const auto library = device.newLibraryWithSource(kShaders, &error);
    if (!library) {
        return fail();
    }
    NYQRenderPipelineDescriptor drawing;
    drawing.vertexFunction = library->newFunctionWithName("place");
    drawing.fragmentFunction = library->newFunctionWithName("shade");
    drawing.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA16F;
    drawing.depthAttachmentPixelFormat = NYQPixelFormat::D32;
    drawing.rasterSampleCount = kSamples;
    const auto draw = device.newRenderPipelineStateWithDescriptor(drawing, &error);
    NYQTileRenderPipelineDescriptor lighting;
    lighting.tileFunction = library->newFunctionWithName("light");
    // The tile pipeline works on the same colour attachment as the draw, so its format and sample
    // count repeat those of the draw's pipeline.
    lighting.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA16F;
    lighting.rasterSampleCount = kSamples;
    // Skipped if the draw's pipeline failed, which keeps the first error in place and lets the
    // check of light cover both.
    const auto light = draw ? device.newRenderPipelineStateWithTileDescriptor(lighting, &error) : nullptr;
    if (!light) {
        return fail();
    }

    NYQRenderPassDescriptor pass;
    NYQRenderPassColorAttachmentDescriptor& color = pass.colorAttachments[0];
    color.texture = newTileTexture(device, NYQPixelFormat::RGBA16F);
    color.loadAction = NYQLoadAction::Clear;
    // At the end of the pass the four samples of a pixel are combined into one and written to
    // resolveTexture. The samples themselves are dropped.
    color.storeAction = NYQStoreAction::MultisampleResolve;
    // This texture has one sample per pixel and isn't memoryless, so the picture outlives the
    // pass.
    color.resolveTexture = device.newTextureWithDescriptor(
        {.pixelFormat = NYQPixelFormat::RGBA16F, .width = 256, .height = 256, .usage = NYQTextureUsageRenderTarget});
    pass.depthAttachment.texture = newTileTexture(device, NYQPixelFormat::D32);
    pass.depthAttachment.loadAction = NYQLoadAction::Clear;
    const auto lights = device.newBufferWithLength(4096);

    const auto commandBuffer = device.newCommandQueue()->commandBuffer();
    const auto encoder = commandBuffer->renderCommandEncoderWithDescriptor(pass);
    // The tile's size is asked of the encoder, so this can be printed only once the pass has
    // begun.
    std::printf("A tile has %lu x %lu pixels of %u samples. These take %lu bytes of memory, and the picture %lu.\n",
                encoder->tileWidth(), encoder->tileHeight(), kSamples, color.texture->allocatedSize(),
                color.resolveTexture->allocatedSize());
    encoder->setRenderPipelineState(draw.get());
    encoder->drawPrimitives(NYQPrimitiveType::Triangle, 0, 3);
    // Replaces the draw's pipeline within the same encoder. The samples exist only during this
    // pass, so the tile function has to run before endEncoding, and after the draw whose result it
    // works on.
    encoder->setRenderPipelineState(light.get());
    encoder->setTileBuffer(lights.get(), 0, 0);
    // One thread for each pixel of a tile, not for each sample: a tile of 32 x 32 would get 1024
    // threads.
    encoder->dispatchThreadsPerTile({encoder->tileWidth(), encoder->tileHeight()});
    encoder->endEncoding();
    commandBuffer->commit();
    commandBuffer->waitUntilCompleted();
    return commandBuffer->status() == NYQCommandBufferStatus::Completed;
}
