// Mistakes in what a call is given: indices, null objects, sizes, and places outside a buffer or a texture.
#include "tests/bundle/mistakes.h"

namespace ZQV {
namespace {

using Reports = std::vector<std::string>;

// Words the report for a single index that is too high. The index may be the count itself, the
// first one past the end: `noSuch("setBuffer", 35, 35, "buffer slots")` gives "setBuffer at index
// 35 has no effect: there are 35 buffer slots". Reports about ranges read "of 2 from index 34"
// instead and are spelled out where they are expected.
std::string noSuch(const std::string& call, uint64_t index, uint64_t count, const std::string& things) {
    return call + " at index " + std::to_string(index) + " has no effect: there are " + std::to_string(count) + " " +
           things;
}

// The role is the word that the report uses for the argument, so two null arguments of one call
// can be told apart: `null("copyFromBuffer", "source")` against `null("copyFromBuffer",
// "destination")`.
std::string null(const std::string& call, const std::string& role) {
    return call + " with a null " + role + " has no effect";
}

// The caller passes the sizes ready-made because they differ in form: bytes from an offset for
// buffers, a region and its origin for textures, slices and levels for copies of whole levels.
std::string outside(const std::string& call, const std::string& role, const std::string& sizes) {
    return call + " outside its " + role + " has no effect: " + sizes;
}

// Here `call` may also be a phrase such as "An indirect patch draw", since some reports name the
// kind of draw and not the method.
std::string unmadeFor(const std::string& call) {
    return call + " has no effect: the buffer was made for other commandTypes";
}

// Makes a buffer of two commands, so index 2 and the range {1, 2} are the nearest ones that miss.
// Kernel and vertex buffers get one slot each. The count for fragment buffers is left at its
// default, and a test below relies on that being 0. Changing these numbers changes expected
// reports further down.
Ref<NYQIndirectCommandBuffer> newCommands(const Application& app, NYQIndirectCommandType type) {
    return app.device->newIndirectCommandBufferWithDescriptor(
        {.commandTypes = type, .maxKernelBufferBindCount = 1, .maxVertexBufferBindCount = 1}, 2, 0);
}

/// Takes an encoder of either interface. Only the last blit takes place.
void blitWrongly(Application& app, auto& encoder) {
    // The calls below are matched one by one with kWrongBlits: 27 of them are refused, in the
    // order of that list, and the last one works. A call that is added, removed or moved needs the
    // same change in the list, and it has to compile for both kinds of encoder.
    NYQBuffer* const buffer = app.buffer.get();
    NYQTexture* const texture = app.pass.colorAttachments[0].texture.get();
    // These nulls have types because copyFromTexture takes a buffer or a texture in the same
    // position. The type of the pointer chooses the overload, which a bare nullptr would leave
    // open.
    NYQBuffer* const noBuffer = nullptr;
    NYQTexture* const noTexture = nullptr;
    // Holds two render commands. It serves below as a source whose range fits while the
    // destination's does not, and as a source for a buffer of another kind.
    const auto commands = newCommands(app, NYQIndirectCommandTypeDraw);
    // Has a valid size and format, so its storage mode is what the reports are about, once as the
    // source of a copy and once for its mipmaps.
    const auto memoryless = app.device->newTextureWithDescriptor({.width = 64,
                                                                  .height = 64,
                                                                  .resourceOptions = NYQResourceStorageModeMemoryless,
                                                                  .usage = NYQTextureUsageRenderTarget});

    encoder.copyFromBuffer(noBuffer, 0, buffer, 0, 64);
    encoder.copyFromBuffer(buffer, 0, noBuffer, 0, 64);
    encoder.copyFromBuffer(buffer, 0, 256, 0, {8, 8, 1}, noTexture, 0, 0, {});
    encoder.copyFromTexture(texture, 0, 0, {}, {8, 8, 1}, noBuffer, 0, 256, 0);
    encoder.copyFromTexture(noTexture, 0, 0, {}, {8, 8, 1}, texture, 0, 0, {});
    encoder.fillBuffer(nullptr, {0, 64}, 0);
    encoder.generateMipmapsForTexture(nullptr);
    encoder.optimizeContentsForGPUAccess(nullptr);
    encoder.resetCommandsInBuffer(nullptr, {0, 1});

    encoder.copyFromTexture(memoryless.get(), 0, 0, {}, {8, 8, 1}, buffer, 0, 256, 0);
    // The length alone would fit the buffer of 4096 bytes, but 64 + 4096 = 4160 does not. The
    // destination at offset 0 is fine, so the report names the source.
    encoder.copyFromBuffer(buffer, 64, buffer, 0, 4096);
    // The end of this range wraps around: UINT64_MAX + 2 is 1 in 64 bits. A check that compares
    // the sum with 4096 would let it pass, so the check has to hold without that addition.
    encoder.fillBuffer(buffer, {UINT64_MAX, 2}, 0);
    // The region is wrong for the texture, and the rows are too short as well: 128 pixels of 4
    // bytes need 512 bytes, not 256. One report is expected, about the destination, so the region
    // has to be checked before the layout of the buffer.
    encoder.copyFromBuffer(buffer, 0, 256, 0, {128, 128, 1}, texture, 0, 0, {32, 32, 0});
    // The whole texture is a valid source, but 64 rows of 256 bytes make 16384, four times the
    // size of the buffer.
    encoder.copyFromTexture(texture, 0, 0, {}, {64, 64, 1}, buffer, 0, 256, 0);
    // Eight rows cannot share a stride of 0. Compare the texture buffer below, where a single row
    // makes 0 acceptable.
    encoder.copyFromTexture(texture, 0, 0, {}, {8, 8, 1}, buffer, 0, 0, 0);
    // 28 is a multiple of the pixel size, 4, but less than the 8 x 4 = 32 bytes of a row. The next
    // call is the reverse: 34 is long enough and no multiple of 4. Together they test the two
    // rules separately.
    encoder.copyFromTexture(texture, 0, 0, {}, {8, 8, 1}, buffer, 0, 28, 0);
    encoder.copyFromBuffer(buffer, 0, 34, 0, {8, 8, 1}, texture, 0, 0, {});
    // This overload counts slices and levels. One slice from slice 1 would need a second slice,
    // and the texture has one slice and one level.
    encoder.copyFromTexture(texture, 1, 0, texture, 0, 0, 1, 1);
    // Two commands from index 0 fit the source, but from index 1 they would end at 3 in a buffer
    // of 2. The report gives the destination's index.
    encoder.copyIndirectCommandBuffer(commands.get(), {0, 2}, commands.get(), 1);
    // Source and destination both have room, so what remains is the difference in kind: draws
    // cannot go into a buffer of dispatches. The report describes the destination.
    encoder.copyIndirectCommandBuffer(commands.get(), {0, 1},
                                      newCommands(app, NYQIndirectCommandTypeConcurrentDispatch).get(), 0);

    // One byte per element against four in RGBA8. The texture is used in both directions because
    // the report names the source's format first.
    const auto bytes =
        app.device->newTextureWithDescriptor({.pixelFormat = NYQPixelFormat::R8, .width = 64, .height = 64});
    // This texture and the next have three levels, so there would be levels to fill. That leaves
    // the pixel format as the reason for the refusal.
    const auto blocks = app.device->newTextureWithDescriptor(
        {.pixelFormat = NYQPixelFormat::BC1_RGBA_UNORM, .width = 64, .height = 64, .mipmapLevelCount = 3});
    const auto depth = app.device->newTextureWithDescriptor(
        {.pixelFormat = NYQPixelFormat::D32, .width = 64, .height = 64, .mipmapLevelCount = 3});
    encoder.copyFromTexture(bytes.get(), 0, 0, {}, {8, 8, 1}, texture, 0, 0, {});
    encoder.copyFromTexture(texture, 0, 0, bytes.get(), 0, 0, 1, 1);
    encoder.generateMipmapsForTexture(blocks.get());
    encoder.generateMipmapsForTexture(depth.get());
    encoder.generateMipmapsForTexture(memoryless.get());

    // A texture buffer has one dimension. Its regions are given below with a height of 0, which
    // the checks must take as one row and not as an empty region.
    const auto texels =
        app.device->newTextureWithDescriptor({.textureType = NYQTextureType::TextureBuffer, .width = 64});
    // 65 texels are one more than the width. The report repeats the height of 0 as it was passed,
    // and gives the texture's own size as 64 x 1 x 1.
    encoder.copyFromTexture(texels.get(), 0, 0, {}, {65, 0, 1}, buffer, 0, 0, 0);
    // The region fits the texture exactly. With the height counted as one row, 64 texels of 4
    // bytes are 256 bytes, and 4000 + 256 = 4256 lies beyond 4096. The 0 bytes per row are no
    // mistake here, as there is no second row.
    encoder.copyFromBuffer(buffer, 4000, 0, 0, {64, 0, 1}, texels.get(), 0, 0, {});

    // The one valid call, right at both limits: 60 + 4 = 64 reaches the texture's edge, and 4 rows
    // of 16 bytes from offset 4032 end at 4096. A check that is off by one would refuse it.
    encoder.copyFromTexture(texture, 0, 0, {60, 60, 0}, {4, 4, 1}, buffer, 4096 - 64, 16, 0);
}

// Shared by the tests of both interfaces, so the two must word their reports alike. The order is
// that of the calls in blitWrongly. The definition has to stay above kArgumentMistakes, whose
// initializer reads it: variables of one source file are initialized in the order of their
// definitions.
const Reports kWrongBlits{
    null("copyFromBuffer", "source"),
    null("copyFromBuffer", "destination"),
    null("copyFromBuffer", "destination"),
    null("copyFromTexture", "destination"),
    null("copyFromTexture", "source"),
    null("fillBuffer", "buffer"),
    null("generateMipmapsForTexture", "texture"),
    null("optimizeContentsForGPUAccess", "texture"),
    null("resetCommandsInBuffer", "command buffer"),
    "copyFromTexture with a memoryless source has no effect",
    outside("copyFromBuffer", "source", "4096 bytes from offset 64 of 4096"),
    outside("fillBuffer", "buffer", "2 bytes from offset 18446744073709551615 of 4096"),
    outside("copyFromBuffer", "destination", "128 x 128 x 1 at (32, 32, 0) of 64 x 64 x 1"),
    outside("copyFromTexture", "destination", "16384 bytes from offset 0 of 4096"),
    "copyFromTexture has no effect: bytesPerRow is 0 for rows of 8 x 4 bytes",
    "copyFromTexture has no effect: bytesPerRow is 28 for rows of 8 x 4 bytes",
    "copyFromBuffer has no effect: bytesPerRow is 34, but rows are whole pixels of 4 bytes",
    outside("copyFromTexture", "source", "up to slice 1 and level 0, but there are 1 and 1"),
    "copyIndirectCommandBuffer of 2 from index 1 has no effect: there are 2 commands",
    "copyIndirectCommandBuffer has no effect: the buffer holds compute commands",
    "copyFromTexture has no effect: pixel format R8 has other elements than RGBA8",
    "copyFromTexture has no effect: pixel format RGBA8 has other elements than R8",
    "generateMipmapsForTexture has no effect: the GPU makes none of pixel format BC1_RGBA_UNORM",
    "generateMipmapsForTexture has no effect: the GPU makes none of pixel format D32",
    "generateMipmapsForTexture with a memoryless texture has no effect",
    outside("copyFromTexture", "source", "65 x 0 x 1 at (0, 0, 0) of 64 x 1 x 1"),
    outside("copyFromBuffer", "source", "256 bytes from offset 4000 of 4096"),
};

// The largest size that setBytes accepts. The expected reports contain 32752 and 32753 as plain
// text, so they have to be edited along with this constant.
constexpr uint64_t kMostBytes = 32'752;

// Each row holds a name, the calls to make and the reports they should cause, in the order of the
// calls. Rows tend to pair a value that just misses a limit with one that just meets it, and the
// latter must appear in no report.
const Mistake kArgumentMistakes[] = {
    {"SlotsOfAKernel",
     [](Application& app) {
         const auto encoder = app.commandBuffer->computeCommandEncoder();
         // Null entries are enough here, since the reports are about slots. Two entries from the
         // last slot reach one slot too far, for example 34 + 2 = 36 of 35, and the call as a
         // whole is then without effect, including the entry that would have fitted.
         NYQBuffer* const buffers[2]{};
         NYQTexture* const textures[2]{};
         NYQSamplerState* const samplers[2]{};
         const uint64_t offsets[2]{};
         // One byte longer than the limit, so that the same storage serves both the refused size
         // and the largest accepted one.
         const std::vector<std::byte> bytes(kMostBytes + 1);
         encoder->setBuffer(app.buffer.get(), 0, 35);
         // In this overload the 16 is a stride and the last argument is the index, as the expected
         // report for 100'000 shows.
         encoder->setBuffer(app.buffer.get(), 0, 16, 100'000);
         // The offset comes first and the index second, so it is the 100 that is out of range.
         encoder->setBufferOffset(0, 100);
         encoder->setBuffers(buffers, offsets, 34);
         encoder->setBytes(bytes.data(), 4, 35);
         encoder->setBytes(bytes.data(), bytes.size(), 0);
         // In this call and those like it the object is null too, but the expected report is about
         // the slot. A null object by itself is no mistake when binding: setTexture with null at
         // slot 127 below brings no report.
         encoder->setAccelerationStructure(nullptr, 35);
         encoder->setVisibleFunctionTable(nullptr, 35);
         encoder->setIntersectionFunctionTable(nullptr, 35);
         encoder->setTexture(nullptr, 4'000);
         encoder->setTextures(textures, 127);
         encoder->setSamplerState(nullptr, 16);
         encoder->setSamplerStates(samplers, 15);
         encoder->setThreadgroupMemoryLength(16, 35);

         // These four calls use the highest slots, 34, 127, 15 and 34, and the full 32752 bytes.
         // They must be accepted silently, which fixes the limits from the other side.
         encoder->setBytes(bytes.data(), kMostBytes, 34);
         encoder->setTexture(nullptr, 127);
         encoder->setSamplerState(nullptr, 15);
         encoder->setThreadgroupMemoryLength(16, 34);
         app.dispatch(*encoder);
         encoder->endEncoding();
         app.commandBuffer->commit();
     },
     {noSuch("setBuffer", 35, 35, "buffer slots"), noSuch("setBuffer", 100'000, 35, "buffer slots"),
      noSuch("setBufferOffset", 100, 35, "buffer slots"),
      "setBuffers of 2 from index 34 has no effect: there are 35 buffer slots",
      noSuch("setBytes", 35, 35, "buffer slots"), "setBytes of 32753 bytes has no effect: the limit is 32752",
      noSuch("setAccelerationStructure", 35, 35, "buffer slots"),
      noSuch("setVisibleFunctionTable", 35, 35, "buffer slots"),
      noSuch("setIntersectionFunctionTable", 35, 35, "buffer slots"), noSuch("setTexture", 4'000, 128, "texture slots"),
      "setTextures of 2 from index 127 has no effect: there are 128 texture slots",
      noSuch("setSamplerState", 16, 16, "sampler slots"),
      "setSamplerStates of 2 from index 15 has no effect: there are 16 sampler slots",
      noSuch("setThreadgroupMemoryLength", 35, 35, "threadgroup memory slots")},
     1},
    {"SlotsOfADraw",
     [](Application& app) {
         // The setters of a render encoder name the stage, but the reports do not:
         // setVertexBuffer, setMeshBuffer and setFragmentBuffer are all expected as setBuffer.
         // Textures and samplers are expected under the plural names setTextures and
         // setSamplerStates, even when one object is set.
         const auto encoder = app.commandBuffer->renderCommandEncoderWithDescriptor(app.pass);
         const std::vector<std::byte> bytes(kMostBytes + 1);
         // Exactly the limit of 32752 bytes, a view of the vector that is one byte longer. It has
         // to be used while that vector lives.
         const std::span most(bytes.data(), kMostBytes);
         encoder->setVertexBuffer(app.buffer.get(), 0, 35);
         encoder->setMeshBuffer(app.buffer.get(), 0, 20'000);
         // Cut to 32 bits this index would be 0, a valid slot. The report must show 4294967296, so
         // the index has to be checked and printed at its full width.
         encoder->setFragmentBuffer(app.buffer.get(), 0, uint64_t{1} << 32);
         encoder->setVertexBufferOffset(0, 35);
         encoder->setVertexBytes(bytes, 0);
         encoder->setMeshTexture(nullptr, 20'000);
         encoder->setFragmentSamplerState(nullptr, 16);
         encoder->setObjectThreadgroupMemoryLength(16, 4'000);
         // The arguments are length, offset and index, so 35 is the slot. The setter for object
         // threadgroups above has no offset.
         encoder->setThreadgroupMemoryLength(16, 0, 35);

         // Both calls are valid: the largest size in the last slot, and the same size for another
         // stage.
         encoder->setVertexBytes(most, 34);
         encoder->setFragmentBytes(most, 0);
         app.draw(*encoder);
         encoder->endEncoding();
         app.commandBuffer->commit();
     },
     {noSuch("setBuffer", 35, 35, "buffer slots"), noSuch("setBuffer", 20'000, 35, "buffer slots"),
      noSuch("setBuffer", uint64_t{1} << 32, 35, "buffer slots"), noSuch("setBufferOffset", 35, 35, "buffer slots"),
      "setBytes of 32753 bytes has no effect: the limit is 32752", noSuch("setTextures", 20'000, 128, "texture slots"),
      noSuch("setSamplerStates", 16, 16, "sampler slots"),
      noSuch("setObjectThreadgroupMemoryLength", 4'000, 35, "threadgroup memory slots"),
      noSuch("setThreadgroupMemoryLength", 35, 35, "threadgroup memory slots")},
     0,
     1},
    {"StoreActionsOfASettledPass",
     [](Application& app) {
         // Generic, since it is used on three types of encoder. Each use should bring two reports:
         // attachment 8 does not exist, as they run from 0 to 7, and attachment 0 has an action
         // that was settled when the pass began. The third call repeats that settled action and so
         // brings none.
         const auto setActions = [](auto& encoder) {
             encoder.setColorStoreAction(NYQStoreAction::Store, 8);
             encoder.setColorStoreAction(NYQStoreAction::Store, 0);
             encoder.setColorStoreAction(NYQStoreAction::DontCare, 0);  // As the pass was begun.
         };
         // Takes the owning reference and not the encoder itself, so that the temporary passed in
         // lives until the pass has ended.
         const auto draw = [&](const auto& encoder) {
             setActions(*encoder);
             app.draw(*encoder);
             encoder->endEncoding();
         };
         draw(app.commandBuffer->renderCommandEncoderWithDescriptor(app.pass));
         const auto parallel = app.commandBuffer->parallelRenderCommandEncoderWithDescriptor(app.pass);
         // The actions are set on the parallel encoder, which stands for the whole pass, and not
         // on the part that draws. The part has to end before its parent does.
         setActions(*parallel);
         const auto part = parallel->renderCommandEncoder();
         app.draw(*part);
         part->endEncoding();
         parallel->endEncoding();
         app.commandBuffer->commit();
         draw(app.commandBuffer4->renderCommandEncoderWithDescriptor(app.pass));
         app.commit4();
     },
     [] {
         // The list is built by a lambda that is called on the spot, because the same two reports
         // are due three times: from the render encoder, the parallel one and the one of the newer
         // interface.
         const std::string noAttachment = noSuch("setColorStoreAction", 8, 8, "color attachments");
         const std::string settled =
             "Setting the store action of the pass's color attachment 0 has no effect: it was not begun with Unknown";
         return Reports{noAttachment, settled, noAttachment, settled, noAttachment, settled};
     }(),
     0, 3},
    {"NullObjectsInEncoders",
     [](Application& app) {
         // The expected reports follow the encoders in the order in which they are used here, and
         // several texts recur. Moving a block therefore means moving its group of reports: six
         // for this encoder, two for the blit encoder, three for the render encoder, then two, six
         // and two for the newer interface.
         const auto compute = app.commandBuffer->computeCommandEncoder();
         compute->updateFence(nullptr);
         compute->waitForFence(nullptr);
         compute->executeCommandsInBuffer(nullptr, {0, 1});
         // The kind of commands is right and the range is not: it would end at 1 + 2 = 3 in a
         // buffer of 2. In the next call it is the other way round.
         compute->executeCommandsInBuffer(newCommands(app, NYQIndirectCommandTypeConcurrentDispatch).get(), {1, 2});
         compute->executeCommandsInBuffer(newCommands(app, NYQIndirectCommandTypeDraw).get(), {0, 1});
         compute->dispatchThreadgroupsWithIndirectBuffer(nullptr, 0, {32, 1, 1});
         app.dispatch(*compute);
         compute->endEncoding();
         const auto blit = app.commandBuffer->blitCommandEncoder();
         blit->updateFence(nullptr);
         blit->resolveCounters(nullptr, {0, 1}, app.buffer.get(), 0);
         blit->endEncoding();
         const auto render = app.commandBuffer->renderCommandEncoderWithDescriptor(app.pass);
         render->updateFence(nullptr, NYQRenderStageVertex);
         render->waitForFence(nullptr, NYQRenderStageFragment);
         // This method takes a reference, so there is no null to test, and the wrong kind of
         // command remains. The temporary buffer lives until the call has returned.
         render->executeCommandsInBuffer(*newCommands(app, NYQIndirectCommandTypeConcurrentDispatch), {0, 1});
         app.draw(*render);
         render->endEncoding();
         app.commandBuffer->commit();
         const auto newerRender = app.commandBuffer4->renderCommandEncoderWithDescriptor(app.pass);
         newerRender->updateFence(nullptr, NYQStageVertex);
         newerRender->waitForFence(nullptr, NYQStageFragment);
         app.draw(*newerRender);
         newerRender->endEncoding();
         const auto newer = app.commandBuffer4->computeCommandEncoder();
         newer->updateFence(nullptr, NYQStageDispatch);
         newer->waitForFence(nullptr, NYQStageDispatch);
         newer->executeCommandsInBuffer(nullptr, NYQRange{0, 1});
         newer->writeTimestampWithGranularity(NYQ4TimestampGranularity::Precise, nullptr, 0);
         // Both textures are null but one report is expected, about the source. The first null
         // argument ends the check.
         newer->copyFromTexture(nullptr, nullptr);
         newer->fillTextureWithColor(nullptr, 0, 0, {}, {});
         app.dispatch(*newer);
         newer->endEncoding();
         app.commandBuffer4->writeTimestampIntoHeap(nullptr, 0);
         // Only the null heap should be reported. The two nulls at the end of the call bring no
         // report of their own.
         app.commandBuffer4->resolveCounterHeap(nullptr, {0, 1}, app.buffer.get(), 0, nullptr, nullptr);
         app.commit4();
     },
     {null("updateFence", "fence"),
      null("waitForFence", "fence"),
      null("executeCommandsInBuffer", "command buffer"),
      "executeCommandsInBuffer of 2 from index 1 has no effect: there are 2 commands",
      "executeCommandsInBuffer has no effect: the buffer holds render commands",
      null("dispatchThreadgroupsWithIndirectBuffer", "buffer"),
      null("updateFence", "fence"),
      null("resolveCounters", "sample buffer"),
      null("updateFence", "fence"),
      null("waitForFence", "fence"),
      "executeCommandsInBuffer has no effect: the buffer holds compute commands",
      null("updateFence", "fence"),
      null("waitForFence", "fence"),
      null("updateFence", "fence"),
      null("waitForFence", "fence"),
      null("executeCommandsInBuffer", "command buffer"),
      null("writeTimestampWithGranularity", "heap"),
      null("copyFromTexture", "source"),
      null("fillTextureWithColor", "texture"),
      null("writeTimestampIntoHeap", "heap"),
      null("resolveCounterHeap", "heap")},
     2,
     2},
    {"PlacesOfTimestamps",
     [](Application& app) {
         using enum NYQ4TimestampGranularity;
         NYQBuffer* const buffer = app.buffer.get();
         // Eight entries, so index 8 is the first that misses. Resolved timestamps take 8 bytes
         // each, which makes 64 bytes for the whole heap.
         const auto heap = app.device->newCounterHeapWithDescriptor({.entryCount = 8});
         NYQ4CommandBuffer& commandBuffer = *app.commandBuffer4;
         commandBuffer.writeTimestampIntoHeap(heap.get(), 8);
         // The destination has room for 56 bytes, seven timestamps: 4040 + 64 = 4104, which is 8
         // bytes past the end.
         commandBuffer.resolveCounterHeap(heap.get(), {0, 8}, buffer, 4096 - 56, nullptr, nullptr);
         // The destination is now an address with a length of 56. Eight timestamps need 64 bytes.
         // For 2^61 of them the product 2^61 x 8 is 2^64, which wraps to 0 in 64 bits and would
         // seem to fit. The expected report shows the largest 64-bit number, so the size has to
         // saturate instead.
         for (const uint64_t count : {uint64_t{8}, uint64_t{1} << 61}) {
             commandBuffer.resolveCounterHeap(heap.get(), {0, count}, {buffer->gpuAddress(), 56}, nullptr, nullptr);
         }
         const auto compute = commandBuffer.computeCommandEncoder();
         compute->writeTimestampWithGranularity(Relaxed, heap.get(), 8);
         app.dispatch(*compute);
         compute->endEncoding();
         // The option matters for what follows this encoder: once a pass is suspended, the command
         // buffer may not write or resolve timestamps after it. The calls made before this point
         // are therefore reported for other reasons.
         const auto render =
             commandBuffer.renderCommandEncoderWithDescriptor(app.pass, NYQ4RenderEncoderOptionSuspending);
         render->writeTimestampWithGranularity(Relaxed, NYQRenderStageVertex, *heap, 8);
         app.draw(*render);
         render->endEncoding();
         // Index 0 and offset 0 are valid in these two calls, so the suspended pass is the sole
         // reason for their reports. Moved above the render encoder, they would not bring them.
         commandBuffer.writeTimestampIntoHeap(heap.get(), 0);
         commandBuffer.resolveCounterHeap(heap.get(), {0, 8}, buffer, 0, nullptr, nullptr);
         app.commit4();

         // The older interface has sample buffers instead of heaps, but the arithmetic is the
         // same: 8 samples of 8 bytes do not fit behind offset 4040.
         const auto samples = app.device->newCounterSampleBufferWithDescriptor(
             {.counterSet = app.device->counterSets()[0], .sampleCount = 8});
         const auto blit = app.commandBuffer->blitCommandEncoder();
         blit->resolveCounters(samples.get(), {0, 8}, buffer, 4096 - 56);
         blit->endEncoding();
         app.commandBuffer->commit();
     },
     {noSuch("writeTimestampIntoHeap", 8, 8, "timestamps in the heap"),
      outside("resolveCounterHeap", "destination", "64 bytes from offset 4040 of 4096"),
      "resolveCounterHeap of 64 bytes has no effect: the limit is 56",
      "resolveCounterHeap of 18446744073709551615 bytes has no effect: the limit is 56",
      noSuch("writeTimestampWithGranularity", 8, 8, "timestamps in the heap"),
      noSuch("writeTimestampWithGranularity", 8, 8, "timestamps in the heap"),
      "writeTimestampIntoHeap has no effect behind an encoder that suspends a render pass",
      "resolveCounterHeap has no effect behind an encoder that suspends a render pass",
      outside("resolveCounters", "destination", "64 bytes from offset 4040 of 4096")},
     1,
     1},
    {"SizesThatAKernelCannotRun",
     [](Application& app) {
         const auto encoder = app.commandBuffer->computeCommandEncoder();
         encoder->setComputePipelineState(app.kernel.get());
         // One thread more than the 1024 that the pipeline allows in a threadgroup.
         encoder->dispatchThreadgroups({1, 1, 1}, {1025, 1, 1});
         // A side of 0 makes the threadgroup empty. The lower bound of 1 in the report covers this
         // case.
         encoder->dispatchThreads({64, 1, 1}, {32, 0, 1});
         // Here the threads are counted directly, and 2^32 along y is one more than 4294967295.
         // Cut to 32 bits it would be 0.
         encoder->dispatchThreads({1, uint64_t{1} << 32, 1}, {1, 32, 1});
         // Threadgroups are given here, so the threads have to be multiplied out: 2^26 x 64 =
         // 2^32, one too many. The next call has one group fewer, which gives 4294967232 threads
         // and is accepted.
         encoder->dispatchThreadgroups({1 << 26, 1, 1}, {64, 1, 1});
         encoder->dispatchThreadgroups({(1 << 26) - 1, 1, 1}, {64, 1, 1});
         // 48 threads lie within the 1 to 1024 of the earlier rule, so this pipeline is needed to
         // reach the other one: with any_threadgroup_size off, the size must be a multiple of 32.
         encoder->setComputePipelineState(app.newKernel("compute: {any_threadgroup_size: false}").get());
         encoder->dispatchThreads({64, 1, 1}, {48, 1, 1});
         encoder->endEncoding();
         app.commandBuffer->commit();
     },
     {"A dispatch with threadgroups of 1025 x 1 x 1 threads has no effect: the pipeline allows 1 to 1024",
      "A dispatch with threadgroups of 32 x 0 x 1 threads has no effect: the pipeline allows 1 to 1024",
      "A dispatch of more than 4294967295 threads along an axis has no effect",
      "A dispatch of more than 4294967295 threads along an axis has no effect",
      "A dispatch of this kernel has no effect unless its threadgroups are multiples of 32 threads"},
     1},
    {"NullObjectsInCommandBuffersAndQueues",
     [](Application& app) {
         app.queue->addResidencySet(nullptr);
         app.commandBuffer->useResidencySet(nullptr);
         // A null handler is no mistake and is missing from the expected reports. The commit that
         // follows has to cope with it.
         app.commandBuffer->addCompletedHandler(nullptr);
         app.commandBuffer->commit();
         app.queue4->addResidencySet(nullptr);
         app.commandBuffer4->useResidencySet(nullptr);
         // The same for the newer interface: the null in the options brings no report, even though
         // the options are passed to a commit, here one with an empty list of command buffers.
         const NYQ4CommitOptions options{{nullptr}};
         app.queue4->commit({}, &options);
     },
     {null("addResidencySet", "set"), null("useResidencySet", "set"), null("addResidencySet", "set"),
      null("useResidencySet", "set")}},
    {"ListsThatEndTooSoon",
     [](Application& app) {
         NYQBuffer* const buffers[]{app.buffer.get(), app.buffer.get()};
         const Ref sampler = app.device->newSamplerStateWithDescriptor({});
         NYQSamplerState* const samplers[]{sampler.get(), sampler.get()};
         // Zeros that serve as offsets and as strides. The full array matches the two buffers,
         // while the span `one` is a list that ends after the first.
         const uint64_t numbers[2]{};
         const float clamps[2]{};
         const std::span one(numbers, 1);
         const std::span oneClamp(clamps, 1);

         const auto compute = app.commandBuffer->computeCommandEncoder();
         // Four bytes from a null source are a mistake. The later setBytes with null and a length
         // of 0 reads nothing and is expected to pass.
         compute->setBytes(nullptr, 4, 0);
         compute->setBuffers(buffers, one, 0);
         // The offsets are complete and the strides are not, so the report must count the strides.
         // Checking the first list alone would not be enough.
         compute->setBuffers(buffers, numbers, one, 0);
         // Minimum and maximum clamps come in two lists, and the shorter one decides: 2 and 1 make
         // one pair. The render encoder below gets them the other way round, with the first list
         // short, and must report the same.
         compute->setSamplerStates(samplers, clamps, oneClamp, 0);
         compute->setBytes(nullptr, 0, 1);
         compute->setBuffers(buffers, numbers, 0);
         app.dispatch(*compute);
         compute->endEncoding();

         const auto render = app.commandBuffer->renderCommandEncoderWithDescriptor(app.pass);
         // The cast gives the null a type from which the span can be built together with a length
         // of 4.
         render->setVertexBytes({static_cast<const std::byte*>(nullptr), 4}, 0);
         // An empty list of offsets does not stand for offsets of 0. It is reported as 0 offsets
         // for 2 buffers.
         render->setFragmentBuffers(buffers, {}, 0);
         render->setVertexBuffers(buffers, numbers, one, 0);
         render->setTileSamplerStates(samplers, oneClamp, clamps, 0);
         render->setFragmentSamplerStates(samplers, clamps, clamps, 0);
         app.draw(*render);
         render->endEncoding();
         app.commandBuffer->commit();

         // The layout has no members at all, yet the expected report is about the missing offsets.
         // The lengths of the lists are thus compared before the members are looked up.
         const auto layout = app.device->newIndirectArgumentBufferLayoutWithStructType({});
         const NYQBuffer* const listed[]{app.buffer.get(), app.buffer.get()};
         app.device->newArgumentEncoderWithLayout(*layout)->setBuffers(listed, {}, 0);
         app.kernel->newVisibleFunctionTableWithDescriptor({{.functionCount = 1}})->setBuffers(listed, one, 0);
     },
     {null("setBytes", "source"), "setBuffers of 2 from index 0 has no effect: there are 1 offsets",
      "setBuffers of 2 from index 0 has no effect: there are 1 attribute strides",
      "setSamplerStates of 2 from index 0 has no effect: there are 1 pairs of clamps", null("setBytes", "source"),
      "setBuffers of 2 from index 0 has no effect: there are 0 offsets",
      "setBuffers of 2 from index 0 has no effect: there are 1 attribute strides",
      "setSamplerStates of 2 from index 0 has no effect: there are 1 pairs of clamps",
      "setBuffers of 2 from index 0 has no effect: there are 0 offsets",
      "setBuffers of 2 from index 0 has no effect: there are 1 offsets"},
     1,
     1},
    {"BlitsOfPackedPixels",
     [](Application& app) {
         const auto texture = app.device->newTextureWithDescriptor(
             {.pixelFormat = NYQPixelFormat::RGBA10UI_PACKED, .width = 64, .height = 64},
             *PaneoCreate({{{64, 64, 320}}}), 0);
         const auto blit = app.commandBuffer->blitCommandEncoder();
         // Both directions are expected to pass: the list of reports for this row is empty. The
         // buffer's rows are 64 bytes for 8 pixels.
         blit->copyFromTexture(texture.get(), 0, 0, {}, {8, 8, 1}, app.buffer.get(), 0, 64, 0);
         blit->copyFromBuffer(app.buffer.get(), 0, 64, 0, {8, 8, 1}, texture.get(), 0, 0, {});
         blit->endEncoding();
         app.commandBuffer->commit();
     },
     {}},
    {"MembersOfAnArgumentBuffer",
     [](Application& app) {
         // Two members, a compute pipeline with index 0 at offset 0 and a render pipeline with
         // index 1 at offset 8. Index 2 is therefore the first without a member.
         const auto layout = app.device->newIndirectArgumentBufferLayoutWithStructType(
             {{{0, 0, {NYQDataType::ComputePipeline}}, {1, 8, {NYQDataType::RenderPipeline}}}});
         const auto encoder = app.device->newArgumentEncoderWithLayout(*layout);
         encoder->setArgumentBuffer(app.buffer.get(), 0);
         // The member exists and has the right type. What is missing is
         // supportIndirectCommandBuffers in the pipeline, a choice made when it was created.
         encoder->setComputePipelineState(app.kernel.get(), 0);
         encoder->setRenderPipelineState(app.pipeline.get(), 1);
         encoder->setTexture(nullptr, 2);
         // Besides the report, the caller gets a null pointer, so code that writes constants
         // through the result has to test it.
         EXPECT_FALSE(encoder->constantDataAtIndex(3));
     },
     {"setComputePipelineState has no effect: the pipeline was created without supportIndirectCommandBuffers",
      "setRenderPipelineState has no effect: the pipeline was created without supportIndirectCommandBuffers",
      "An argument encoder has no member with index 2", "An argument encoder has no member with index 3"}},
    {"SlotsOfAnArgumentTable",
     [](Application& app) {
         // Two buffer slots, one texture slot, one sampler slot, and strides allowed. Setting an
         // address takes the index last, behind the stride if there is one.
         const auto table = app.device->newArgumentTableWithDescriptor({2, 1, 1, true});
         table->setAddress(1, 2);
         table->setAddress(1, 16, 255);
         const auto withoutStrides = app.device->newArgumentTableWithDescriptor({1});
         withoutStrides->setAddress(1, 0, 0);  // Programs read this stride, so nothing is wrong.
         // Differs from the call above in the stride of 16 alone. The report says that no stride
         // is set, not that the call has no effect.
         withoutStrides->setAddress(1, 16, 0);
         table->setTexture(0, 1);
         table->setSamplerState(0, 1);
         // No program reads as many slots as a table can have.
         const auto large = app.device->newArgumentTableWithDescriptor({255, 255, 255, true});
         // The table was asked for 255 slots of each kind, but the limits are 31, 128 and 16. Each
         // pair of calls takes the last usable index, which must be silent, and then the next one.
         // Encoders have 35 buffer slots, so the two counts are not interchangeable.
         large->setAddress(1, 30);
         large->setAddress(1, 31);
         large->setTexture(0, 127);
         large->setTexture(0, 128);
         large->setSamplerState(0, 15);
         large->setSamplerState(0, 16);
     },
     {noSuch("setAddress", 2, 2, "buffer slots"), noSuch("setAddress", 255, 2, "buffer slots"),
      "setAddress sets no stride: the table was created without supportAttributeStrides",
      noSuch("setTexture", 1, 1, "texture slots"), noSuch("setSamplerState", 1, 1, "sampler slots"),
      noSuch("setAddress", 31, 31, "buffer slots"), noSuch("setTexture", 128, 128, "texture slots"),
      noSuch("setSamplerState", 16, 16, "sampler slots")}},
    {"TextureMappingsOutsideAHeap",
     [](Application& app) {
         // 64 KiB are four pages of 16 KiB, with indices 0 to 3. The other heap has the same size,
         // so its type is what makes it unsuitable.
         const auto heap = app.device->newHeapWithDescriptor({.size = 64 * KiB, .type = NYQHeapType::Placement});
         const auto sparseHeap = app.device->newHeapWithDescriptor({.size = 64 * KiB, .type = NYQHeapType::Sparse});
         NYQTextureDescriptor descriptor{.pixelFormat = NYQPixelFormat::RGBA8,
                                         .width = 256,
                                         .height = 256,
                                         .resourceOptions = NYQResourceStorageModePrivate,
                                         .placementSparsePageSize = NYQSparsePageSize::Size16K};
         Ref<NYQTexture> texture;
         // Captures `texture` by reference and so maps into whichever texture the variable holds
         // at the time of the call. The operation covers level 0 and slice 0 from the origin, and
         // `page` is where its pages begin in the heap.
         const auto map = [&](NYQHeap* from, uint64_t page, NYQSize size) {
             const NYQ4UpdateSparseTextureMappingOperation operation{NYQSparseMappingMode::Map, {{}, size}, 0, 0, page};
             app.queue4->updateTextureMappings(texture.get(), from, {&operation, 1});
         };
         const NYQTextureUsage usages[] = {NYQTextureUsageShaderRead, NYQTextureUsageShaderWrite};
         for (const NYQTextureUsage usage :
              usages) {  // The GPU keeps the first one's page table, the kernel the other.
             descriptor.usage = usage;
             texture = app.device->newTextureWithDescriptor(descriptor);
             map(nullptr, 0, {1, 1, 1});
             // Two pages from index 3 would end at 5 of 4. From index 2, as below, they take the
             // last two pages of the heap and are accepted.
             map(heap.get(), 3, {2, 1, 1});
             // Becomes page 0 if the index is cut to 32 bits, which would map the wrong page
             // without a word.
             map(heap.get(), uint64_t{1} << 32, {1, 1, 1});
             map(heap.get(), 2, {2, 1, 1});
             map(sparseHeap.get(), 0, {1, 1, 1});
         }
         descriptor.textureType = NYQTextureType::Type3D;
         descriptor.depth = 8;
         descriptor.usage = NYQTextureUsageShaderRead;
         texture = app.device->newTextureWithDescriptor(descriptor);
         // The region is one tile wide and high but three deep, and each layer needs a page: 2 + 3
         // = 5 of 4. Counting width and height alone would miss this.
         map(heap.get(), 2, {1, 1, 3});
         descriptor.placementSparsePageSize = NYQSparsePageSize::Size64K;
         texture = app.device->newTextureWithDescriptor(descriptor);
         // Page 0 exists, so the report is about the page size: the texture now has pages of 64
         // KiB, larger than those of the heap.
         map(heap.get(), 0, {1, 1, 1});
         // These work: the kernel maps pages of 16 KiB, and larger pages of any heap suit a texture with smaller ones.
         descriptor.usage = NYQTextureUsageShaderWrite;
         texture = app.device->newTextureWithDescriptor(descriptor);
         map(heap.get(), 0, {1, 1, 1});
         descriptor.usage = NYQTextureUsageShaderRead;
         texture = app.device->newTextureWithDescriptor(descriptor);
         map(app.device->newHeapWithDescriptor({.size = 64 * KiB, .sparsePageSize = NYQSparsePageSize::Size256K}).get(),
             3, {1, 1, 1});
         app.queue4->signalEvent(app.device->newSharedEvent().get(), 1);
     },
     {"A texture mapping with a null heap has no effect",
      "A texture mapping of 2 from index 3 has no effect: there are 4 pages in the heap",
      noSuch("A texture mapping", uint64_t{1} << 32, 4, "pages in the heap"),
      "A texture mapping has no effect: it needs a Placement heap with a sparsePageSize of at least 16 KiB",
      "A texture mapping with a null heap has no effect",
      "A texture mapping of 2 from index 3 has no effect: there are 4 pages in the heap",
      noSuch("A texture mapping", uint64_t{1} << 32, 4, "pages in the heap"),
      "A texture mapping has no effect: it needs a Placement heap with a sparsePageSize of at least 16 KiB",
      "A texture mapping of 3 from index 2 has no effect: there are 4 pages in the heap",
      "A texture mapping has no effect: it needs a Placement heap with a sparsePageSize of at least 64 KiB"},
     2},
    {"MappingsOfOtherTextures",
     [](Application& app) {
         NYQTextureDescriptor descriptor{.pixelFormat = NYQPixelFormat::RGBA8,
                                         .width = 256,
                                         .height = 256,
                                         .resourceOptions = NYQResourceStorageModePrivate,
                                         .usage = NYQTextureUsageShaderRead,
                                         .placementSparsePageSize = NYQSparsePageSize::Size16K};
         // The two textures differ in usage alone. That is enough to make them sparse in different
         // ways, and mappings cannot be copied from one to the other.
         const auto read = app.device->newTextureWithDescriptor(descriptor);
         descriptor.usage = NYQTextureUsageShaderWrite;
         const auto written = app.device->newTextureWithDescriptor(descriptor);
         NYQTexture* const plain = app.pass.colorAttachments[0].texture.get();
         const NYQRegion region{{}, {1, 1, 1}};
         const NYQ4UpdateSparseTextureMappingOperation unmap{NYQSparseMappingMode::Unmap, region};
         const NYQ4CopySparseTextureMappingOperation copy{region};
         // Unmapping needs no heap, so the null is correct and the report is about the texture,
         // which was made without sparse pages.
         app.queue4->updateTextureMappings(plain, nullptr, {&unmap, 1});
         // Source and destination are the same texture here, so they cannot differ. The copy is
         // still refused, because neither is sparse.
         app.queue4->copyTextureMappingsFromTexture(plain, plain, {&copy, 1});
         app.queue4->copyTextureMappingsFromTexture(read.get(), written.get(), {&copy, 1});
         const auto encoder = app.commandBuffer->resourceStateCommandEncoder();
         // The older encoder changes mappings without naming a heap, so the texture must come from
         // a Sparse heap. This one is sparse through placementSparsePageSize instead, and both
         // unmapping and the mapping read from a buffer are refused.
         encoder->updateTextureMapping(read.get(), NYQSparseTextureMappingMode::Unmap, region, 0, 0);
         encoder->updateTextureMapping(read.get(), NYQSparseTextureMappingMode::Map, app.buffer.get(), 0);
         encoder->updateTextureMapping(nullptr, NYQSparseTextureMappingMode::Unmap, region, 0, 0, nullptr, 0);
         encoder->endEncoding();
         app.commandBuffer->commit();
     },
     {"updateTextureMappings has no effect: the texture is not sparse",
      "copyTextureMappingsFromTexture has no effect: the textures are not sparse in the same way",
      "copyTextureMappingsFromTexture has no effect: the textures are not sparse in the same way",
      "A texture mapping without a heap has no effect: the texture has no Sparse heap",
      "A texture mapping without a heap has no effect: the texture has no Sparse heap",
      null("updateTextureMapping", "texture")}},
    {"MappingsOutsideABufferOrAHeap",
     [](Application& app) {
         using Operation = NYQ4UpdateSparseBufferMappingOperation;
         // Four pages of 16 KiB in the heap against 128 / 16 = 8 in the sparse buffer. The counts
         // differ so that the reports show which of the two was exceeded.
         const auto heap = app.device->newHeapWithDescriptor({.size = 64 * KiB, .type = NYQHeapType::Placement});
         const auto sparse =
             app.device->newBufferWithLength(128 * KiB, NYQResourceStorageModePrivate, NYQSparsePageSize::Size16K);
         const auto update = [&](NYQBuffer* buffer, NYQHeap* from, Operation operation) {
             app.queue4->updateBufferMappings(buffer, from, {&operation, 1});
         };
         constexpr auto kMap = NYQSparseMappingMode::Map, kUnmap = NYQSparseMappingMode::Unmap;
         update(nullptr, heap.get(), {kMap, {0, 1}});
         // An ordinary buffer counts as having 0 sparse pages, so even index 0 misses and no
         // separate text is needed.
         update(app.buffer.get(), heap.get(), {kMap, {0, 1}});
         update(sparse.get(), nullptr, {kMap, {0, 1}});
         update(sparse.get(), heap.get(), {kMap, {7, 2}});
         // The end wraps around to 1, as with the fill in blitWrongly. This must be caught for
         // unmapping as well, where no page of the heap is involved.
         update(sparse.get(), heap.get(), {kUnmap, {UINT64_MAX, 2}});
         // Pages 0 and 1 exist in the buffer, but 3 + 2 = 5 exceeds the four pages of the heap.
         // The next call takes the last two pages of each and is accepted.
         update(sparse.get(), heap.get(), {kMap, {0, 2}, 3});
         update(sparse.get(), heap.get(), {kMap, {6, 2}, 2});
         // The heap may be null when unmapping. With the same null heap, the mapping above is a
         // mistake.
         update(sparse.get(), nullptr, {kUnmap, {7, 1}});
     },
     {null("updateBufferMappings", "buffer"), noSuch("updateBufferMappings", 0, 0, "sparse pages in the buffer"),
      null("updateBufferMappings", "heap"),
      "updateBufferMappings of 2 from index 7 has no effect: there are 8 sparse pages in the buffer",
      "updateBufferMappings of 2 from index 18446744073709551615 has no effect: there are 8 sparse pages in the buffer",
      "updateBufferMappings of 2 from index 3 has no effect: there are 4 pages in the heap"}},
    {"SlotsOfFunctionTables",
     [](Application& app) {
         NYQComputePipelineDescriptor descriptor;
         const auto library =
             app.device->newLibraryWithSource("{functions: [{name: \"main\"}, {name: \"f\", type: Visible}]}", nullptr);
         descriptor.computeFunction = library->newFunctionWithName("main");
         descriptor.linkedFunctions.functions = {library->newFunctionWithName("f")};
         const auto pipeline = app.device->newComputePipelineStateWithDescriptor(descriptor, nullptr);
         // Four entries, so index 4 misses, and so does the range of three from index 2, which
         // would end at 5. Function tables have 31 buffer slots, fewer than the 35 of an encoder.
         const auto visible = pipeline->newVisibleFunctionTableWithDescriptor({{4}});
         visible->setFunction(nullptr, 4);
         visible->setValue(0, NYQRange{2, 3});
         visible->setBuffer(app.buffer.get(), 0, 31);
         const auto intersection = pipeline->newIntersectionFunctionTableWithDescriptor({{2}});
         // The index is reported, not the null function.
         intersection->setFunction(nullptr, 100'000);
         intersection->setOpaqueTriangleIntersectionFunctionWithSignature(0, 2);
     },
     {noSuch("setFunction", 4, 4, "functions in the table"),
      "setValue of 3 from index 2 has no effect: there are 4 functions in the table",
      noSuch("setBuffer", 31, 31, "buffer slots"), noSuch("setFunction", 100'000, 2, "functions in the table"),
      noSuch("setOpaqueTriangleIntersectionFunctionWithSignature", 2, 2, "functions in the table")}},
    {"SlotsOfAViewPool",
     [](Application& app) {
         const auto pool = app.device->newTextureViewPoolWithDescriptor({4});
         // The result is 0 when nothing was stored. The index of 9 is beyond the four views of the
         // pool.
         EXPECT_EQ(pool->setTextureView(app.pass.colorAttachments[0].texture.get(), 9), 0u);
         // Copies the pool onto itself, shifted by one. The source range is the whole pool, but
         // the destination would end at 1 + 4 = 5 of 4.
         EXPECT_EQ(pool->copyResourceViewsFromPool(*pool, {0, 4}, 1), 0u);
     },
     {"1 views from index 9 do not lie in a texture view pool of 4",
      "4 views from index 1 do not lie in a texture view pool of 4"}},
    {"CommandsOfAnIndirectBuffer",
     [](Application& app) {
         const auto dispatches = newCommands(app, NYQIndirectCommandTypeConcurrentDispatch);
         const auto draws = newCommands(app, NYQIndirectCommandTypeDraw);
         // Asking for a command of the wrong kind gives null, even though index 0 exists. The
         // third call has the right kind and misses by its index.
         EXPECT_FALSE(draws->indirectComputeCommandAtIndex(0));
         EXPECT_FALSE(dispatches->indirectRenderCommandAtIndex(0));
         EXPECT_FALSE(dispatches->indirectComputeCommandAtIndex(2));
         draws->resetWithRange({1, 2});
         const auto dispatch = dispatches->indirectComputeCommandAtIndex(1);
         // The pipeline is refused, but the command stays usable: the setters after this one are
         // still checked and bring their own reports.
         dispatch->setComputePipelineState(*app.kernel);
         // An indirect command has 34 slots for threadgroup memory, one fewer than an encoder,
         // where index 34 is accepted.
         dispatch->setThreadgroupMemoryLength(16, 34);
         // newCommands allows one kernel buffer, so the second slot is already one too many.
         dispatch->setKernelBuffer(app.buffer.get(), 0, 1);
         const auto draw = draws->indirectRenderCommandAtIndex(1);
         draw->setRenderPipelineState(*app.pipeline);
         // No count for fragment buffers was given in newCommands, so there are 0 slots and index
         // 0 is out of range.
         draw->setFragmentBuffer(app.buffer.get(), 0, 0);
         draw->setMeshBuffer(app.buffer.get(), 0, 0);  // Its draws have no such stage, so this is no mistake.
     },
     {"indirectComputeCommandAtIndex gives nothing: the buffer holds render commands",
      "indirectRenderCommandAtIndex gives nothing: the buffer holds compute commands",
      noSuch("indirectComputeCommandAtIndex", 2, 2, "commands"),
      "resetWithRange of 2 from index 1 has no effect: there are 2 commands",
      "setComputePipelineState has no effect: the pipeline was created without supportIndirectCommandBuffers",
      noSuch("setThreadgroupMemoryLength", 34, 34, "threadgroup memory slots"),
      noSuch("setKernelBuffer", 1, 1, "buffer slots"),
      "setRenderPipelineState has no effect: the pipeline was created without supportIndirectCommandBuffers",
      noSuch("setFragmentBuffer", 0, 0, "buffer slots")}},
    {"CommandsForWhichAnIndirectBufferWasNotMade",
     [](Application& app) {
         NYQRenderPipelineDescriptor descriptor;
         descriptor.vertexFunction = app.newFunction("type: Vertex");
         // Without this, setting the pipeline could be refused for lack of support, as in the row
         // above, and the rule about commandTypes would not be reached.
         descriptor.supportIndirectCommandBuffers = true;
         const auto pipeline = app.device->newRenderPipelineStateWithDescriptor(descriptor, nullptr);
         // Made for mesh draws, so neither a pipeline with a vertex function nor a plain draw
         // belongs in it. The buffer for plain draws below in turn refuses indexed, patch and mesh
         // draws: each kind has to be asked for when the buffer is made.
         const auto mesh = newCommands(app, NYQIndirectCommandTypeDrawMeshThreads)->indirectRenderCommandAtIndex(0);
         mesh->setRenderPipelineState(*pipeline);
         mesh->drawPrimitives(NYQPrimitiveType::Triangle, 0, 3, 1, 0);
         const auto draw = newCommands(app, NYQIndirectCommandTypeDraw)->indirectRenderCommandAtIndex(0);
         draw->drawIndexedPrimitives(NYQPrimitiveType::Triangle, 3, NYQIndexType::UInt16, *app.buffer, 0, 1, 0, 0);
         draw->drawPatches({.tessellationFactorBuffer = app.buffer.get()});
         draw->drawMeshThreadgroups({1, 1, 1}, {1, 1, 1}, {32, 1, 1});

         // Commands made this way take pipeline and buffers from the encoder that executes them,
         // so setting either in the command is refused.
         const auto inheriting = [&](NYQIndirectCommandType type) {
             return app.device->newIndirectCommandBufferWithDescriptor(
                 {.commandTypes = type, .inheritPipelineState = true, .inheritBuffers = true}, 1, 0);
         };
         const auto heir = inheriting(NYQIndirectCommandTypeDraw)->indirectRenderCommandAtIndex(0);
         heir->setRenderPipelineState(*pipeline);
         heir->setVertexBuffer(app.buffer.get(), 0, 0);
         const auto kernel = inheriting(NYQIndirectCommandTypeConcurrentDispatch)->indirectComputeCommandAtIndex(0);
         // app.kernel also lacks supportIndirectCommandBuffers, yet one report is expected, about
         // inheritance. That check has to come first.
         kernel->setComputePipelineState(*app.kernel);
         kernel->setKernelBuffer(app.buffer.get(), 0, 0);
     },
     {unmadeFor("setRenderPipelineState"), unmadeFor("drawPrimitives"), unmadeFor("drawIndexedPrimitives"),
      unmadeFor("An indirect patch draw"), unmadeFor("An indirect mesh draw"),
      "setRenderPipelineState has no effect: the command inherits its pipeline",
      "setVertexBuffer has no effect: the command inherits its buffers",
      "setComputePipelineState has no effect: the command inherits its pipeline",
      "setKernelBuffer has no effect: the command inherits its buffers"}},
    {"NullObjects",
     [](Application& app) {
         app.commandBuffer->encodeSignalEvent(nullptr, 1);
         app.commandBuffer->encodeWaitForEvent(nullptr, 1);
         app.commandBuffer->encodeDashboardTagForResourceGroup(nullptr);
         app.commandBuffer->encodeDashboardFinalizeForResourceGroup(nullptr, 0, uint64_t{0}, 0);
         app.commandBuffer->commit();
         app.queue4->signalEvent(nullptr, 1);
         app.queue4->waitForEvent(nullptr, 1);
         NYQResource* const members[] = {app.buffer.get(), nullptr};
         // One null among the members is enough to get no group at all.
         EXPECT_FALSE(app.device->newResourceGroupFromResources(members));
         // The span stops after the first member, so this group is made. The single report comes
         // from asking it about null, and the answer is false.
         EXPECT_FALSE(app.device->newResourceGroupFromResources({members, 1})->containsResource(nullptr));
         app.device->newResidencySetWithDescriptor({})->addAllocation(nullptr);
     },
     {null("encodeSignalEvent", "event"), null("encodeWaitForEvent", "event"),
      null("encodeDashboardTagForResourceGroup", "group"), null("encodeDashboardFinalizeForResourceGroup", "group"),
      null("signalEvent", "event"), null("waitForEvent", "event"), null("newResourceGroupFromResources", "resource"),
      null("containsResource", "resource"), null("addAllocation", "allocation")}},
    {"FunctionsWithoutAHandle",
     [](Application& app) {
         const auto library =
             app.device->newLibraryWithSource("{functions: [{name: \"main\"}, {name: \"f\", type: Visible}]}", nullptr);
         NYQComputePipelineDescriptor descriptor;
         descriptor.computeFunction = library->newFunctionWithName("main");
         descriptor.linkedFunctions.functions = {library->newFunctionWithName("f")};
         const auto pipeline = app.device->newComputePipelineStateWithDescriptor(descriptor, nullptr);
         // A second object for the same function f. Handles are found by the object that was
         // linked, not by its name, so this one has none. The test relies on newFunctionWithName
         // returning a new object each time.
         const auto fetchedAgain = library->newFunctionWithName("f");
         EXPECT_FALSE(pipeline->functionHandleWithFunction(fetchedAgain.get()));
         EXPECT_FALSE(pipeline->functionHandleWithBinaryFunction(nullptr));
         EXPECT_FALSE(pipeline->functionHandleWithName("g"));
         // The stages are a set of bits, and 3 has two of them. A handle belongs to one stage, so
         // this is refused whatever the function is.
         EXPECT_FALSE(app.pipeline->functionHandleWithFunction(fetchedAgain.get(), 3));
         EXPECT_FALSE(app.device->functionHandleWithFunction(*fetchedAgain));
     },
     {"functionHandleWithFunction gives nothing: the pipeline was linked without f, with another object of it, or with "
      "it as a private function",
      null("functionHandleWithBinaryFunction", "function"),
      "functionHandleWithName gives nothing: g is not among the `functions` that the pipeline itself was linked with. "
      "Look for binary functions by object, and for inherited ones in the pipeline from which this one was made",
      "functionHandleWithFunction gives nothing: it takes a single stage",
      "The device gives no handle: f is not the compiled object of an intersection function that is described with "
      "`emulation: {}`"}},
    {"Blits",
     [](Application& app) {
         const auto encoder = app.commandBuffer->blitCommandEncoder();
         blitWrongly(app, *encoder);
         encoder->endEncoding();
         app.commandBuffer->commit();
     },
     kWrongBlits, 1},
    {"BlitsInTheNewerInterface",
     [](Application& app) {
         // The newer interface has no separate blit encoder: its compute encoder does the copies.
         // The same calls and the same list of reports are used.
         const auto encoder = app.commandBuffer4->computeCommandEncoder();
         blitWrongly(app, *encoder);
         encoder->endEncoding();
         app.commit4();
     },
     kWrongBlits, 1},
    {"TexturesWithoutACommonLevel",
     [](Application& app) {
         // One level of 32 x 32 against one level of 64 x 64. If the larger texture had a second
         // level, that would be 32 x 32 too and the copy would have something to do.
         const auto smaller = app.device->newTextureWithDescriptor({.width = 32, .height = 32});
         const auto encoder = app.commandBuffer4->computeCommandEncoder();
         encoder->copyFromTexture(app.pass.colorAttachments[0].texture.get(), smaller.get());
         encoder->endEncoding();
         app.commit4();
     },
     {"copyFromTexture has no effect: the textures have no level of the same size"}},
    {"BlitsWhoseEncodersAreFaulted",
     [](Application& app) {
         // This option asks for the state of each encoder, which is read from encoderInfos at the
         // end.
         const auto commandBuffer = app.queue->commandBufferWithDescriptor(
             {.errorOptions = NYQCommandBufferErrorOptionEncoderExecutionStatus});
         // Gives each piece of work an encoder of its own, so the states at the end correspond to
         // the calls of this lambda in order.
         const auto blit = [&](auto work) {
             const auto encoder = commandBuffer->blitCommandEncoder();
             work(*encoder);
             encoder->endEncoding();
         };
         const auto blocks = app.device->newTextureWithDescriptor(
             {.pixelFormat = NYQPixelFormat::BC1_RGBA_UNORM, .width = 64, .height = 64, .mipmapLevelCount = 3});
         blit([&](auto& encoder) {
             // Eight pixels of this format are two blocks of 8 bytes, 16 bytes a row. 20 is long
             // enough but no multiple of 8. The fill that follows is valid, and the encoder still
             // counts as faulted.
             encoder.copyFromTexture(blocks.get(), 0, 0, {}, {8, 8, 1}, app.buffer.get(), 0, 20, 0);
             encoder.fillBuffer(app.buffer.get(), {0, 64}, 0);
         });
         // A correct encoder between faulty ones. Its state must be Completed, so a mistake marks
         // its own encoder and not the others.
         blit([&](auto& encoder) { encoder.fillBuffer(app.buffer.get(), {0, 64}, 0); });
         blit([&](auto& encoder) { encoder.generateMipmapsForTexture(blocks.get()); });
         // Seven levels are the full chain from 64 x 64 down to 1 x 1, so the levels are there.
         // The refusal comes from the shared surface in which the texture lies.
         const auto shared = app.device->newTextureWithDescriptor(
             {.width = 64, .height = 64, .mipmapLevelCount = 7},
             *PaneoCreate(
                 {{{.width = 64, .height = 64, .addressFormat = PaneoAddressFormat::Tiled, .dataBytes = 64 * KiB}}}),
             0);
         blit([&](auto& encoder) { encoder.generateMipmapsForTexture(shared.get()); });
         commandBuffer->commit();
         // The states are final once the command buffer has completed, so the wait has to come
         // before they are read.
         commandBuffer->waitUntilCompleted();
         std::vector<NYQCommandEncoderErrorState> states;
         std::ranges::transform(commandBuffer->encoderInfos(), std::back_inserter(states),
                                &NYQCommandBufferEncoderInfo::errorState);
         using enum NYQCommandEncoderErrorState;
         EXPECT_THAT(states, testing::ElementsAre(Faulted, Completed, Faulted, Faulted));
     },
     {"copyFromTexture has no effect: bytesPerRow is 20, but rows are whole blocks of 8 bytes",
      "generateMipmapsForTexture has no effect: the GPU makes none of pixel format BC1_RGBA_UNORM",
      "generateMipmapsForTexture has no effect: the texture lies in a shared surface"},
     2},
};

// Turns each row into a test of its own. GoogleTest demands distinct names made of letters, digits
// and underscores for these, which the names in the table have to respect.
INSTANTIATE_TEST_SUITE_P(Arguments, Mistakes, testing::ValuesIn(kArgumentMistakes), nameOfMistake);

}  // namespace
}  // namespace ZQV
