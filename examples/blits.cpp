// Moves bytes within a buffer, fills it, uploads a picture and makes its mipmaps, then maps tiles of a sparse texture.
#include <nyxel/blit_encoder.h>
#include <nyxel/buffer.h>
#include <nyxel/command_queue.h>
#include <nyxel/device.h>
#include <nyxel/heap.h>
#include <nyxel/texture.h>

#include <cstdio>

using namespace nyxel;

bool blits(NYQDevice& device) {
    constexpr uint64_t kSide = 128;
    // Four bytes for each RGBA8 pixel: 512 bytes per row, and 65536 in the buffer for all 128
    // rows.
    constexpr uint64_t kBytesPerRow = 4 * kSide;
    const Ref<NYQCommandQueue> queue = device.newCommandQueue();
    bool completed = true;
    // Each step has its own command buffer and is waited for, so that the steps do not overlap. A
    // failed step clears `completed`, but the later ones still run.
    const auto run = [&](const char* title, auto encode) {
        std::printf("%s\n", title);
        const Ref<NYQCommandBuffer> commandBuffer = queue->commandBuffer();
        const Ref<NYQBlitCommandEncoder> encoder = commandBuffer->blitCommandEncoder();
        encode(*encoder);
        encoder->endEncoding();
        commandBuffer->commit();
        commandBuffer->waitUntilCompleted();
        completed &= commandBuffer->status() == NYQCommandBufferStatus::Completed;
    };

    const Ref<NYQBuffer> buffer = device.newBufferWithLength(kSide * kBytesPerRow);
    // Reads bytes 0 to 4095 and writes 16 to 4111, so all but 16 bytes are in both ranges.
    run("A copy that overlaps itself goes through the bounce area:",
        [&](NYQBlitCommandEncoder& blit) { blit.copyFromBuffer(buffer.get(), 0, buffer.get(), 16, 4096); });
    // The range is bytes 3 to 102: 13 single bytes up to 16, then 80 bytes up to 96, and 7 single
    // bytes at the end.
    run("A fill is single bytes up to a multiple of 16, whole elements, and single bytes again:",
        [&](NYQBlitCommandEncoder& blit) { blit.fillBuffer(buffer.get(), {3, 100}, 0xFF); });

    auto descriptor =
        NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(NYQPixelFormat::RGBA8, kSide, kSide, true);
    const Ref<NYQTexture> picture = device.newTextureWithDescriptor(descriptor);
    run("An upload is a kernel, and mipmaps are drawn:", [&](NYQBlitCommandEncoder& blit) {
        blit.copyFromBuffer(buffer.get(), 0, kBytesPerRow, 0, {kSide, kSide, 1}, picture.get(), 0, 0, {});
        blit.generateMipmapsForTexture(picture.get());
    });

    const Ref<NYQHeap> heap = device.newHeapWithDescriptor({.size = 1 << 20, .type = NYQHeapType::Sparse});
    // The same descriptor, mipmaps included, is reused with private storage, so the sparse texture
    // has the levels 0 and 1 that are mapped below.
    descriptor.resourceOptions = NYQResourceStorageModePrivate;
    const Ref<NYQTexture> sparse = heap->newTextureWithDescriptor(descriptor);
    // Both requests, one tile in each level, go through the same encoder.
    run("Two requests for tiles share a dispatch:", [&](NYQBlitCommandEncoder& blit) {
        for (const uint64_t level : {0, 1}) {
            blit.updateTextureMapping(sparse.get(), NYQSparseTextureMappingMode::Map, {{}, {1, 1, 1}}, level, 0);
        }
    });
    return completed;
}
