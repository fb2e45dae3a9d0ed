// Draws, bindings and fixed-function state of the classic encoder.
#include "platform/system/clock.h"
#include "platform/system/recorder.h"
#include "tests/render/render_fixture.h"
#include "tests/support/allocation_counter.h"

#include <nyxel/command_queue4.h>
#include <nyxel/depth_stencil.h>
#include <nyxel/render_encoder4.h>
#include <nyxel/residency_set.h>
#include <nyxel/sampler.h>

namespace ZQV {
namespace {

using enum NYQPrimitiveType;
using test::drawsOf;
using test::wordsIn;
using RenderDraws = RenderTest;

// The streams carry a 64-bit address in two or more 32-bit words, so the expected words are put
// together from this half and the one from high().
uint32_t low(GpuAddress address) {
    return static_cast<uint32_t>(address);
}
// For an address of 0x12'3456'7800 this gives 0x12. Several draw forms split this half once more,
// with its lowest byte in the first word and the rest in the last.
uint32_t high(GpuAddress address) {
    return static_cast<uint32_t>(address >> 32);
}
// The restart index is not part of the draw's own words. It is looked up in the state that holds
// at the draw, so at least one step before it must have set the index.
uint32_t restartIndexOf(const RenderStep& draw) {
    return draw.state->items.at(VDM::kRestartIndex)[0];
}
/// The bytes of the stream between the end of one draw and the end of the next.
GpuAddress bytesBetween(const RenderStep& first, const RenderStep& second) {
    // Addresses count bytes and words have four, so a draw ends at its address plus four times its
    // word count. The result includes the second draw itself: a draw of 4 words that directly
    // follows another gives 16, and a larger number means that state was sent in between.
    return second.address + 4 * second.words.size() - first.address - 4 * first.words.size();
}

// Encodes the same six draws twice, with the classic encoder and with the newer command buffer,
// and compares both streams with one table. The classic calls name buffers and offsets, the newer
// ones GPU addresses and lengths, so a difference between the two paths shows up as a mismatch in
// one of the two loop rounds.
TEST_F(RenderDraws, EveryFormHasItsWords) {
    const auto indices = newBuffer(1000);
    const auto arguments = newBuffer();
    // The offset of 8 in a buffer of 1000 bytes leaves 992, which is the length that the newer
    // encoder is told below. The classic encoder must work out the same length from the buffer, or
    // the shared table would not fit both.
    const GpuAddress index = indices->gpuAddress() + 8;
    const GpuAddress indirect = arguments->gpuAddress() + 32;
    const auto state = pipeline();
    const Commands commands = encode(state, [&](Encoder& encoder) {
        encoder.drawPrimitives(Triangle, 5, 3, 2);
        encoder.drawPrimitives(Triangle, 5, 3, 2);
        encoder.drawIndexedPrimitives(TriangleStrip, 6, NYQIndexType::UInt16, *indices, 8);
        encoder.drawIndexedPrimitives(Line, 6, NYQIndexType::UInt32, *indices, 8, 4, -1, 9);
        encoder.drawPrimitives(Point, *arguments, 32);
        encoder.drawIndexedPrimitives(LineStrip, NYQIndexType::UInt32, *indices, 8, *arguments, 32);
        uint32_t first = 0;
        uint32_t last = 0;
        // Asking for the range also uses it up. After six draws the answer is 6 to 6, and a second
        // call with no draw in between has nothing to report and returns false.
        EXPECT_TRUE(encoder.commandBatchIdRangeMin(&first, &last));
        EXPECT_EQ(std::pair(first, last), std::pair(6u, 6u));
        EXPECT_FALSE(encoder.commandBatchIdRangeMin(&first, &last));
    });
    ASSERT_EQ(commands.size(), 1u);

    // The newer encoder receives bare addresses, which name no buffer object. The two buffers are
    // therefore handed over in a residency set, filled and committed before the command buffer
    // uses it.
    const auto resident = device->newResidencySetWithDescriptor({});
    resident->addAllocation(indices.get());
    resident->addAllocation(arguments.get());
    resident->commit();
    const auto allocator = device->newCommandAllocator();
    const auto newer = device->newCommandBuffer();
    const NYQRenderPassDescriptor pass = plainPass();
    newer->beginCommandBufferWithAllocator(allocator.get());
    newer->useResidencySet(resident.get());
    const auto encoder = newer->renderCommandEncoderWithDescriptor(pass);
    encoder->setRenderPipelineState(state.get());
    encoder->drawPrimitives(Triangle, 5, 3, 2);
    encoder->drawPrimitives(Triangle, 5, 3, 2);
    encoder->drawIndexedPrimitives(TriangleStrip, 6, NYQIndexType::UInt16, index, 992);
    encoder->drawIndexedPrimitives(Line, 6, NYQIndexType::UInt32, index, 992, 4, -1, 9);
    encoder->drawPrimitives(Point, indirect);
    encoder->drawIndexedPrimitives(LineStrip, NYQIndexType::UInt32, index, 992, indirect);
    encoder->endEncoding();
    newer->endCommandBuffer();
    device->newNYQ4CommandQueue()->commit(std::array{newer.get()});

    // Bits 32 to 39 of an index address share the first word with the opcode, and the bits above
    // follow in the last word. An indirect address instead takes two full words, high before low.
    // The base vertex of -1 appears as UINT32_MAX, and the first row holds 3 vertices, 2 instances
    // and the first vertex 5.
    const Words expected[] = {
        {0x61C40600, 3, 2, 5},
        {0x61C40600, 3, 2, 5},
        {0x61F30900 | (high(index) & 0xFF), low(index), 6, 1, 0, 0xF7, high(index) >> 8},
        {0x61F40100 | (high(index) & 0xFF), low(index), 6, 4, UINT32_MAX, 0xF7, high(index) >> 8},
        {0x64040000, high(indirect), low(indirect)},
        {0x64350300 | (high(index) & 0xFF), low(index), high(indirect), low(indirect), 0xF7, high(index) >> 8},
    };
    // The first element is the classic encoder's command, and the second is taken from the
    // recorder, whose last submission is the newer command buffer committed just above.
    for (const KernelCommand& command : {commands[0], test::segmentsOf(recorder.last()).at(0)}) {
        // The vertex program is sent again between draws with and without indices.
        std::vector<uint32_t> programs{0};
        // Each draw opens a new counter, so entry n counts the vertex programs sent between draw n
        // - 1 and draw n. Six draws leave seven entries, and the last one covers what follows the
        // final draw.
        for (const RenderStep& step : test::walkRenderStream(command)) {
            programs.back() += step.kind == RenderStep::Kind::State && (step.words[0] & VDM::kVertexProgram);
            if (step.isDraw()) {
                programs.push_back(0);
            }
        }
        // Draws 0 and 1 have no indices, 2 and 3 have them, 4 has none and 5 has them again. The
        // program is thus sent for draws 0, 2, 4 and 5, and a neighbour of the same kind reuses
        // it.
        EXPECT_THAT(programs, testing::ElementsAre(1, 0, 1, 0, 1, 1, 0));
        const auto draws = drawsOf(command);
        ASSERT_EQ(draws.size(), std::size(expected));
        for (size_t draw = 0; draw < draws.size(); ++draw) {
            EXPECT_EQ(draws[draw].words, expected[draw]) << draw;
        }
        EXPECT_EQ(restartIndexOf(draws[2]), 0xFFFFu);
        EXPECT_EQ(restartIndexOf(draws[3]), 0xFFFFFFFFu);
        // The second draw has 4 words, or 16 bytes, so an identical draw brings no state with it.
        EXPECT_EQ(bytesBetween(draws[0], draws[1]), 16u);
    }
    EXPECT_EQ(commands[0].usageOf(*arguments), kUsageIndirectArguments);

    const auto steps = test::walkRenderStream(commands[0]);
    EXPECT_EQ(steps[0].words.size(), 7u);
    EXPECT_EQ(steps[1].record[0], VaryingStateRecord{}.header);
    EXPECT_FALSE(recordOf(commands[0]).render.common.passFlags & PassFlagsWord::kLightPass);
}

// The limit is counted in primitives over the whole pass and not in draws or vertices: 12 vertices
// make 4 triangles and are light, 15 make 5 and are not.
TEST_F(RenderDraws, APassOfUpToFourPrimitivesIsLight) {
    const auto state = pipeline();
    // Encodes a pass with the given draws, in order, and reads the light flag from its command
    // record. The fold expression expands to one draw call for each pair of type and counts. The
    // pipeline is set inside because this form of encode() is given a pass and no pipeline.
    const auto isLight = [&](const NYQRenderPassDescriptor& pass, auto... draws) {
        const KernelCommand command = encode(pass, [&](Encoder& encoder) {
            encoder.setRenderPipelineState(state.get());
            (encoder.drawPrimitives(draws.first, 0, draws.second.first, draws.second.second), ...);
        })[0];
        return (recordOf(command).render.common.passFlags & PassFlagsWord::kLightPass) != 0;
    };
    using Counts = std::pair<uint64_t, uint64_t>;  // Of vertices and instances.
    const auto draw = [](NYQPrimitiveType type, Counts counts) { return std::pair(type, counts); };
    const NYQRenderPassDescriptor pass = plainPass();
    EXPECT_TRUE(isLight(pass, draw(Triangle, {12, 1})));
    EXPECT_FALSE(isLight(pass, draw(Triangle, {15, 1})));
    // A strip of 0 or 1 vertices holds no primitive. Its count comes from subtracting 1 or more
    // from the number of vertices, which must not wrap around below zero and push four triangles
    // over the limit. With 15 vertices the pass must stay over it, so the short strips may not
    // lower the sum either.
    for (const NYQPrimitiveType strip : {LineStrip, TriangleStrip, NYQPrimitiveType::QuadStrip}) {
        EXPECT_TRUE(isLight(pass, draw(Triangle, {12, 1}), draw(strip, {0, 1}), draw(strip, {1, 1})));
        EXPECT_FALSE(isLight(pass, draw(Triangle, {15, 1}), draw(strip, {0, 1}), draw(strip, {1, 1})));
    }
    // This makes 65,536 triangles in 65,536 instances, which is 2^32 primitives. Kept in 32 bits,
    // the product would be 0 and the largest pass here would count as light.
    EXPECT_FALSE(isLight(pass, draw(Triangle, {3 << 16, 1 << 16})));

    // The driver's own clear draws nothing.
    NYQRenderPassDescriptor counting = plainPass();
    // With a visibility buffer the same two limits must hold. If the clear were counted as a
    // primitive, the four triangles of the first check would already be too many.
    counting.visibilityResultBuffer = newBuffer();
    EXPECT_TRUE(isLight(counting, draw(Triangle, {12, 1})));
    EXPECT_FALSE(isLight(counting, draw(Triangle, {15, 1})));
}

// Reads the record by raw offsets instead of through its struct, so that a field which moves in
// the struct is noticed here even if the code that writes it moves along.
TEST_F(RenderDraws, TheCommandRecordDescribesThePass) {
    const KernelCommand command = encode(pipeline(), [](Encoder& encoder) { drawTriangle(encoder); })[0];
    // Offsets count from the end of the segment head. The second argument is there for its type
    // alone, which decides how many bytes are read: 0u reads four, 0ul eight and uint8_t{} one.
    const auto at = [&]<class T>(size_t offset, T) {
        return test::readAt<T>(command.bytes(), sizeof(SegmentHead) + offset);
    };
    EXPECT_EQ(at(0x0B8, 0ul), 0x003A0012006B0003u);
    EXPECT_EQ(at(0x238, 0u), 28u);
    EXPECT_EQ(at(0x808, 0u), 28u);
    EXPECT_EQ(at(0x24C, 0u), UINT32_MAX);
    EXPECT_EQ(at(0x2BC, 0u), 8u);
    EXPECT_EQ(at(0x490, 0ul), 0xC001u);
    EXPECT_EQ(at(0x498, 0ul), 0x010000000100u);
    EXPECT_EQ(at(0x4A0, 0ul), 0x100000u);
    EXPECT_EQ(at(0x8B0, uint8_t{}), 1);
    // The value at 0x228 is itself an address, which differs between runs. The test therefore asks
    // whether the command can reach it, and does not compare it with a number.
    EXPECT_TRUE(command.canReach(at(0x228, 0ul)));
    EXPECT_EQ(command.head().stages, (StageSummary{kStageVertex, kStageFragment}));
}

// Binds more than the pipeline declares. What it declares must arrive in the registers with its
// current offset and appear in the command's usage list, while a buffer bound solely to slots it
// does not read must stay off that list.
TEST_F(RenderDraws, ProgramsGetWhatIsBoundAndOnlyThatIsListed) {
    const auto first = newBuffer();
    const auto second = newBuffer();
    const auto written = newBuffer();
    const auto unused = newBuffer();
    const auto texture = device->newTextureWithDescriptor(plainTexture(NYQPixelFormat::RGBA8, 512, 512));
    const auto sampler = device->newSamplerStateWithDescriptor({});
    const auto state =
        pipeline("buffers: [0, 2]", "buffers: [1], written_buffers: [1], textures: [{slot: 3}], samplers: [0]");
    // Five bytes are no whole number of words, so the copy has to cope with an odd length. The
    // check below reads the first four in little-endian order, as 0x04030201.
    const uint8_t bytes[] = {1, 2, 3, 4, 5};

    const KernelCommand command = encode(state, [&](Encoder& encoder) {
        encoder.setVertexBuffer(first.get(), 256, 0);
        encoder.setVertexBuffer(unused.get(), 0, 7);
        encoder.setVertexBytes(std::as_bytes(std::span(bytes)), 2);
        encoder.setFragmentBuffer(written.get(), 16, 1);
        encoder.setFragmentTexture(texture.get(), 3);
        encoder.setFragmentSamplerState(sampler.get(), 0.5f, 2.0f, 0);
        drawTriangle(encoder);
        // Moves the buffer already bound to slot 0 without naming it again. The second draw must
        // see the first buffer at 64, counted from its start and not added to the earlier 256.
        encoder.setVertexBufferOffset(64, 0);
        drawTriangle(encoder);
        encoder.setVertexBuffer(second.get(), 0, 0);
        drawTriangle(encoder);
        // The pipeline reads neither vertex slot 8 nor a tile buffer. These calls must not cause
        // state to be sent, which is why the fourth draw follows the third after 16 bytes, the
        // size of the draw alone.
        encoder.setVertexBuffer(unused.get(), 0, 8);
        encoder.setTileBuffer(unused.get(), 0, 0);
        drawTriangle(encoder);
    })[0];

    const auto draws = drawsOf(command);
    const GpuAddress expected[] = {first->gpuAddress() + 256, first->gpuAddress() + 64, second->gpuAddress()};
    for (size_t draw = 0; draw < std::size(expected); ++draw) {
        // The argument of pointer() is a register number, and an address fills two registers. The
        // two declared buffers, 0 and 2, therefore lie at registers 0 and 2 by their order in the
        // declaration, and not by their slot numbers.
        const auto vertex = registersAt(command, draws[draw].state->vertexProgram());
        EXPECT_EQ(vertex.pointer(0), expected[draw]);
        EXPECT_EQ(command.read<uint32_t>(vertex.pointer(2)), 0x04030201u);
        // Changes of vertex bindings leave the fragment program where it was for the first draw,
        // since nothing that it reads has changed.
        EXPECT_EQ(draws[draw].state->fragmentProgram(), draws[0].state->fragmentProgram());
    }
    EXPECT_EQ(registersAt(command, draws[0].state->fragmentProgram()).pointer(0), written->gpuAddress() + 16);
    EXPECT_EQ(bytesBetween(draws[2], draws[3]), 16u);

    EXPECT_EQ(command.usageOf(*second), kUsageRead);
    EXPECT_EQ(command.usageOf(*written), kUsageFragmentReadWrite);
    EXPECT_EQ(command.usageOf(*texture), kUsageFragmentRead);
    // This buffer was bound to vertex slots 7 and 8 and to tile slot 0. No usage at all is
    // expected, which differs from an entry with a usage of zero.
    EXPECT_EQ(command.usageOf(*unused), std::nullopt);
    EXPECT_TRUE(recordOf(command).render.common.memoryFlag);
}

// The bytes take the place of the buffer in the same slot, so a later offset has to count from the
// copy. Offset 4 skips the 7 and reaches the 8. If the encoder still used the buffer's address as
// the base, the program would read the buffer instead.
TEST_F(RenderDraws, AnOffsetCountsFromTheBytesThatReplacedABuffer) {
    const auto buffer = newBuffer();
    const uint32_t values[] = {7, 8};
    const KernelCommand command = encode(pipeline("buffers: [0, 34]", ""), [&](Encoder& encoder) {
        for (const uint32_t index : {0, 34}) {
            encoder.setVertexBuffer(buffer.get(), 0, index);
            encoder.setVertexBytes(std::as_bytes(std::span(values)), index);
            encoder.setVertexBufferOffset(4, index);
        }
        drawTriangle(encoder);
    })[0];
    const auto vertex = registersAt(command, drawsOf(command)[0].state->vertexProgram());
    EXPECT_EQ(command.read<uint32_t>(vertex.pointer(0)), 8u);
    // Slot 34 is second in the declaration, so its address begins at register 2.
    EXPECT_EQ(command.read<uint32_t>(vertex.pointer(2)), 8u);
}

// Sets several slots in one call, then changes one value at a time before further draws. The
// vertex program declares two buffers and one constant, which puts the constant at word 4, behind
// two addresses of two words each.
TEST_F(RenderDraws, RangesOfBindingsAndSingleValuesReachThePrograms) {
    const auto first = newBuffer(), second = newBuffer();
    const auto texture = device->newTextureWithDescriptor(plainTexture(NYQPixelFormat::RGBA8, 48, 48));
    const auto sampler = device->newSamplerStateWithDescriptor({});
    const auto state = pipeline("buffers: [2, 3], constants: [{kind: 131, slot: 3}]",
                                "textures: [{slot: 4}], samplers: [1], constants: [{kind: 11, slot: 4}, "
                                "{kind: 113, slot: 1}, {kind: 43, slot: 2}, {kind: 25}]");
    const KernelCommand command = encode(state, [&](Encoder& encoder) {
        // The range starts at slot 2, so the first buffer goes there with offset 16 and stride 12,
        // and the second goes to slot 3 with offset 32 and stride 20.
        encoder.setVertexBuffers(std::array{first.get(), second.get()}, std::array<uint64_t, 2>{16, 32},
                                 std::array<uint64_t, 2>{12, 20}, 2);
        encoder.setFragmentTexture(texture.get(), 4, sampler.get(), 1);
        encoder.setThreadgroupMemoryLength(64, 128, 2);
        drawTriangle(encoder);
        encoder.setAlphaTestReferenceValue(0.5f);
        drawTriangle(encoder);
        // Between this call and the first one the length stays at 64 and the offset alone moves
        // from 128 to 256. The fragment program's word 2 must follow, from 0x80000080 to
        // 0x80000100.
        encoder.setThreadgroupMemoryLength(64, 256, 2);
        drawTriangle(encoder);
        encoder.setVertexBuffer(first.get(), 0, 24, 3);
        drawTriangle(encoder);
        encoder.setVertexBufferOffset(16, 28, 3);
        drawTriangle(encoder);
        encoder.setVertexBytes(std::as_bytes(std::span("bytes")), 36, 3);
        drawTriangle(encoder);
    })[0];
    EXPECT_EQ(registersAt(command, drawsOf(command).at(2).state->fragmentProgram()).word(2), 0x80000100u);
    // The word follows the stride of slot 3 through three kinds of calls: 20 from the range, 24
    // with a new buffer, 28 with an offset and 36 with bytes. Each must have the program's
    // registers sent again.
    for (const auto& [draw, stride] : {std::pair(2, 20u), {3, 24u}, {4, 28u}, {5, 36u}}) {
        EXPECT_EQ(registersAt(command, drawsOf(command).at(draw).state->vertexProgram()).word(4), stride);
    }
    const auto last = drawsOf(command).at(1).state;
    const auto vertex = registersAt(command, last->vertexProgram());
    EXPECT_EQ(std::tuple(vertex.pointer(0), vertex.pointer(2), vertex.word(4)),
              std::tuple(first->gpuAddress() + 16, second->gpuAddress() + 32, 20));
    const auto fragment = registersAt(command, last->fragmentProgram());
    // These belong to the second draw, after the alpha reference was set: the 48 pixels of the
    // texture's side, the sampler's identifier, the threadgroup offset of 128 with the top bit
    // set, and 0.5 as a float.
    EXPECT_EQ((Words{fragment.word(0), fragment.word(1), fragment.word(2), fragment.word(3)}),
              (Words{48, low(sampler->gpuResourceID()), 0x80000080, 0x3F000000}));
}

// Clamps given with the call need a sampler of their own, which takes a place in the device's
// heap. The place must be taken while the work is outstanding and given back afterwards, or
// repeated calls would use up the heap.
TEST_F(RenderDraws, ASamplerThatACallMakesForItsClampsStaysUntilTheWorkIsDone) {
    const auto sampler = device->newSamplerStateWithDescriptor({});
    // Taken after the caller's sampler exists, so that the difference seen below comes from the
    // encoder's call and not from that sampler.
    const auto free = core.samplerHeap.freeIntervals();
    const NYQRenderPassDescriptor pass = plainPass();
    // This command buffer does not retain what the caller binds. The sampler made by the call is
    // unknown to the caller, who cannot keep it alive, so its lifetime has to be handled even
    // here.
    commandBuffer = queue->commandBufferWithUnretainedReferences();
    const auto encoder = commandBuffer->renderCommandEncoderWithDescriptor(pass);
    encoder->setFragmentSamplerState(sampler.get(), 0.5f, 2.0f, 0);
    encoder->endEncoding();
    EXPECT_NE(core.samplerHeap.freeIntervals(), free);
    submit();
    EXPECT_EQ(core.samplerHeap.freeIntervals(), free);
}

// The size is passed in 32 bits and stops at the largest value. A length of 4 GiB cut to its lower
// bits would be 0, and 5 GiB would look like 1 GiB, so a program that checks its bounds would
// reject valid accesses.
TEST_F(RenderDraws, ProgramsAreToldTheSizesOfTheirBuffers) {
    const auto state = pipeline("buffers: [0], constants: [{kind: 109, slot: 0}]");
    for (const uint64_t length : {uint64_t{64}, 4 * GiB, 5 * GiB}) {
        const auto buffer = newBuffer(length);
        const KernelCommand command = encode(state, [&](Encoder& encoder) {
            encoder.setVertexBuffer(buffer.get(), 0, 0);
            drawTriangle(encoder);
        })[0];
        EXPECT_EQ(registersAt(command, drawsOf(command)[0].state->vertexProgram()).word(2),
                  std::min<uint64_t>(length, UINT32_MAX));
    }
}

// Both values belong to the pipeline and not to the encoder. The two pipelines share their
// functions and coverage and differ in the mask alone, so the switch between them must be enough
// to send the constants again.
TEST_F(RenderDraws, SampleCoverageAndMaskReachTheProgram) {
    NYQRenderPipelineDescriptor descriptor;
    descriptor.colorAttachments[0].pixelFormat = NYQPixelFormat::RGBA8;
    descriptor.sampleCoverage = 0.5f;
    descriptor.sampleMask = 5;
    descriptor.vertexFunction = function("Vertex", "");
    descriptor.fragmentFunction = function("Fragment", "constants: [{kind: 28, words: 2}]");
    const auto first = made(device->newRenderPipelineStateWithDescriptor(descriptor, &error));
    descriptor.sampleMask = 3;
    const auto second = made(device->newRenderPipelineStateWithDescriptor(descriptor, &error));
    const KernelCommand command = encode(first, [&](Encoder& encoder) {
        drawTriangle(encoder);
        encoder.setRenderPipelineState(second.get());
        drawTriangle(encoder);
        // Changes a value of the encoder that this program does not read. The third draw must keep
        // the mask of 3 from the second pipeline and not fall back to the first one's 5.
        encoder.setBlendColor(0.5f, 0.25f, 0, 1);
        drawTriangle(encoder);
    })[0];
    const auto draws = drawsOf(command);
    for (const auto& [draw, mask] : {std::pair(0, 5u), {1, 3u}, {2, 3u}}) {
        const auto fragment = registersAt(command, draws[draw].state->fragmentProgram());
        EXPECT_EQ((Words{fragment.word(0), fragment.word(1)}), (Words{0x3F000000, mask})) << draw;
    }
}

// The buffer is bound while a pipeline is set that does not read slot 4. Nothing has to be listed
// at that time, so the encoder must remember the binding and list it once the second pipeline asks
// for it, here with read and write usage.
TEST_F(RenderDraws, ALaterPipelineListsWhatWasBoundBeforeIt) {
    const auto buffer = newBuffer();
    const auto writer = pipeline("buffers: [4], written_buffers: [4]", nullptr);
    const KernelCommand command = encode(pipeline(), [&](Encoder& encoder) {
        encoder.setVertexBuffer(buffer.get(), 0, 4);
        drawTriangle(encoder);
        encoder.setRenderPipelineState(writer.get());
        drawTriangle(encoder);
    })[0];
    EXPECT_EQ(command.usageOf(*buffer), kUsageReadWrite);
    const auto draws = drawsOf(command);
    // The writer has no fragment function, unlike the first pipeline. The fragment record must
    // therefore change at the switch: it does not disable tag writes before, and afterwards has
    // the fixed contents below.
    EXPECT_FALSE(ISPControlWord::Tagwritedisable.get(draws[0].state->record<ISPFragmentRecord>().control));
    EXPECT_EQ(wordsIn(draws[1].state->record<ISPFragmentRecord>()),
              (Words{0x02000048, 0x00200200, 0x07E00000, 0x07E00000, 0}));
}

// Resources declared by useResource() and useHeap() are bound to no slot, so the command can learn
// of them from these calls alone. No draw is encoded, and still they must be listed.
TEST_F(RenderDraws, DeclaredResourcesAreListedForTheirStages) {
    constexpr NYQRenderStages kBoth = NYQRenderStageVertex | NYQRenderStageFragment;
    const std::tuple<NYQResourceUsage, NYQRenderStages, uint32_t> cases[] = {
        {NYQResourceUsageRead, kBoth, 5},
        {NYQResourceUsageWrite, kBoth, 13},
        {NYQResourceUsageWrite, NYQRenderStageMesh, 3},
        {NYQResourceUsageSample, NYQRenderStageTile, 4},
    };
    const auto buffer = newBuffer();
    const auto pages = device->newHeapWithDescriptor({.size = MiB, .type = NYQHeapType::Sparse});
    const auto texture = pages->newTextureWithDescriptor(plainTexture(NYQPixelFormat::RGBA8, 512, 512));
    const auto heap = device->newHeapWithDescriptor({MiB, NYQHeapType::Automatic, NYQResourceStorageModePrivate});
    const auto inHeap = heap->newBufferWithLength(4096, NYQResourceStorageModePrivate);
    for (const auto& [usage, stages, listed] : cases) {
        const KernelCommand command = encode(plainPass(), [&](Encoder& encoder) {
            encoder.useHeap(heap.get(), stages);
            encoder.useResource(buffer.get(), usage, stages);
            encoder.useResource(texture.get(), usage, stages);
        })[0];
        EXPECT_EQ(command.usageOf(*buffer), listed);
        // The texture lives in a sparse heap. The test goes through the resources which that heap
        // reports, instead of asking for the texture itself, and expects the declared usage on
        // each.
        pages->forEachResource([&](const NYQResource& resource) { EXPECT_EQ(command.usageOf(resource), listed); });
        // useHeap() takes stages but no usage, so what lies in the heap is listed for reading even
        // where the case declares a write. The mask keeps the read bits: 13 becomes 5 and 3
        // becomes 1.
        EXPECT_EQ(command.usageOf(*inHeap), listed & (kUsageRead | kUsageFragmentRead));
    }
    // The overload without stages must give the same 13 as a write declared for vertex and
    // fragment together.
    EXPECT_EQ(encode(plainPass(), [&](Encoder& e) { e.useResource(buffer.get(), NYQResourceUsageWrite); })[0].usageOf(
                  *buffer),
              13u);
}

// The null stands between two sets, so the test fails both if it is followed and if the loop ends
// there. The third buffer is in neither set and shows that isResident() does not say yes to
// everything.
TEST_F(RenderDraws, ResidencySetsBringTheirMembersAndNullsAreSkipped) {
    const auto first = device->newResidencySetWithDescriptor({}), second = device->newResidencySetWithDescriptor({});
    const auto held = newBuffer(), alsoHeld = newBuffer(), other = newBuffer();
    first->addAllocation(held.get());
    first->commit();
    second->addAllocation(alsoHeld.get());
    second->commit();
    const auto commands = encode(pipeline(), [&](Encoder& encoder) {
        encoder.useResidencySets(std::array<NYQResidencySet*, 3>{first.get(), nullptr, second.get()});
        drawTriangle(encoder);
    });
    EXPECT_TRUE(commands.at(0).isResident(held->res().info.resourceID));
    EXPECT_TRUE(commands.at(0).isResident(alsoHeld->res().info.resourceID));
    EXPECT_FALSE(commands.at(0).isResident(other->res().info.resourceID));
}

// Direct draws pass the values of their calls: 5 and 7, then the base vertex 11 and base instance
// 13. Indirect draws have to lead the program to the values in the arguments buffer instead, and
// their place depends on whether the draw has indices.
TEST_F(RenderDraws, VertexProgramsReadTheirDrawArguments) {
    const auto arguments = newBuffer();
    const KernelCommand command = encode(pipeline("buffers: [44, 45]"), [&](Encoder& encoder) {
        encoder.drawPrimitives(Triangle, 5, 3, 1, 7);
        encoder.drawIndexedPrimitives(Triangle, 3, NYQIndexType::UInt16, *arguments, 0, 1, 11, 13);
        encoder.drawPrimitives(Triangle, *arguments, 64);
        encoder.drawIndexedPrimitives(Triangle, NYQIndexType::UInt16, *arguments, 0, *arguments, 64);
    })[0];
    // Word 16 is byte 64, the offset of both indirect draws. The words are written after encoding,
    // so they are found below if the registers point into the buffer itself, and not if the
    // encoder made a copy.
    auto* words = static_cast<uint32_t*>(arguments->contents()) + 16;
    std::iota(words, words + 5, 100);

    Words values;
    for (const RenderStep& draw : drawsOf(command)) {
        const auto registers = registersAt(command, draw.state->vertexProgram());
        values.insert(values.end(),
                      {command.read<uint32_t>(registers.pointer(0)), command.read<uint32_t>(registers.pointer(2))});
    }
    // The words hold 100 to 104. Without indices the first vertex and base instance are words 2
    // and 3, giving 102 and 103. With indices the base vertex and base instance are words 3 and 4,
    // giving 103 and 104.
    EXPECT_EQ(values, (Words{5, 7, 11, 13, 102, 103, 103, 104}));
}

// Walks through the setters and compares four words after each of six draws. A row also shows what
// a setter must leave alone, since values set before the second draw have to survive the later
// ones.
TEST_F(RenderDraws, SettersChangeTheirRecords) {
    NYQDepthStencilDescriptor depth{.depthCompareFunction = NYQCompareFunction::Less, .depthWriteEnabled = true};
    const auto depthState = device->newDepthStencilStateWithDescriptor(depth);
    const auto draws = drawsOf(encode(pipeline(), [&](Encoder& encoder) {
        drawTriangle(encoder);
        encoder.setDepthStencilState(depthState.get());
        // The reference has eight bits in the face word. 300 is held at 255, so the word ends in
        // 0xFF, while dropping the upper bits would have left 0x2C.
        encoder.setStencilFrontReferenceValue(300, 2);
        encoder.setCullMode(NYQCullMode::Back);
        encoder.setFrontFacingWinding(NYQWinding::CounterClockwise);
        encoder.setDepthClipMode(NYQDepthClipMode::Clamp);
        encoder.setProvokingVertexMode(NYQProvokingVertexMode::Last);
        encoder.setDepthBias(1, 0, 0);
        drawTriangle(encoder);
        encoder.setLineWidth(2);
        // The change of primitive type is temporary. The triangle after this line must get back
        // the control word it had before, including its depth bias, although no setter is called
        // in between.
        encoder.drawPrimitives(Line, 0, 2);
        drawTriangle(encoder);
        // A clamp without a constant or slope moves no depth. The control word returns to
        // 0x00000200, the value it had before a bias was set.
        encoder.setDepthBias(0, 0, 5);
        drawTriangle(encoder);
        encoder.setDepthStencilState(nullptr);
        encoder.setTriangleFillMode(NYQTriangleFillMode::Lines);
        drawTriangle(encoder);
    })[0]);

    // The main record's control word and front face, the fragment record's front face, and the winding word.
    const Words expected[] = {
        {0x00000200, 0x07200F00, 0x07200000, 0x00000480}, {0x00020200, 0x01000FFF, 0x07200000, 0x00010902},
        {0x04000200, 0x01001FFF, 0x17200000, 0x00000902}, {0x00020200, 0x01001FFF, 0x07200000, 0x00010902},
        {0x00000200, 0x01001FFF, 0x07200000, 0x00010902}, {0x04000200, 0x07241FFF, 0x57240000, 0x00010902},
    };
    for (size_t draw = 0; draw < std::size(expected); ++draw) {
        const auto& state = *draws[draw].state;
        const auto main = state.record<ISPMainRecord>();
        // The table leaves this one field of the fragment face out of the comparison by setting it
        // to zero. The other bits of the word are compared as they are.
        const uint32_t face = ISPFaceWord::FsDepthDirQual.with(state.record<ISPFragmentRecord>().frontFace, 0);
        EXPECT_EQ((Words{main.control, main.frontFace, face, state.record<WindingRecord>().control}), expected[draw])
            << draw;
    }
}

// The point size has no effect while triangles are filled: the first draw keeps the width of 15
// although the size is 2. With point fill the same size gives 31. A size of 100 stops at 1022, and
// a negative one gives 0 instead of wrapping to a large width.
TEST_F(RenderDraws, PointFillTakesThePointSizeForTheLineWidth) {
    const auto draws = drawsOf(encode(pipeline(), [&](Encoder& encoder) {
        encoder.setPointSize(2);
        drawTriangle(encoder);
        encoder.setTriangleFillMode(NYQTriangleFillMode::Points);
        drawTriangle(encoder);
        for (const float size : {100.0f, -1.0f}) {
            encoder.setPointSize(size);
            drawTriangle(encoder);
        }
    })[0]);
    Words widths;
    for (const RenderStep& draw : draws) {
        // The shift binds more tightly than the mask, so this takes the ten bits from bit 8
        // upwards.
        widths.push_back(draw.state->record<ISPMainRecord>().frontFace >> 8 & 0x3FF);
    }
    EXPECT_EQ(widths, (Words{15, 31, 1022, 0}));
}

// In an ordinary pass the topology decides: restart is off for triangle lists although it was
// enabled, and on for the strip although it was disabled. With the compatibility mode the setter
// decides, which turns the three flags from 0, 0, 1 into 1, 1, 0.
TEST_F(RenderDraws, PrimitiveRestartFollowsTheTopologyUnlessThePassControlsIt) {
    const auto indices = newBuffer();
    const auto state = pipeline();
    for (const bool controlled : {false, true}) {
        NYQRenderPassDescriptor pass = plainPass();
        pass.compatibilityMode = controlled;
        const auto draws = drawsOf(encode(pass, [&](Encoder& encoder) {
            encoder.setRenderPipelineState(state.get());
            // 0x12345 needs more than 16 bits. The draw with 32-bit indices uses it, while the one
            // with 16-bit indices gets 0xFFFF and not the cut value 0x2345. Disabling restart
            // brings back 0xFFFFFFFF. The index is the same in both modes.
            encoder.setPrimitiveRestartEnabled(true, 0x12345);
            encoder.drawIndexedPrimitives(Triangle, 6, NYQIndexType::UInt32, *indices, 0);
            encoder.drawIndexedPrimitives(Triangle, 6, NYQIndexType::UInt16, *indices, 0);
            encoder.setPrimitiveRestartEnabled(false);
            encoder.drawIndexedPrimitives(TriangleStrip, 6, NYQIndexType::UInt32, *indices, 0);
        })[0]);
        Words enables, restartIndices;
        for (const RenderStep& draw : draws) {
            enables.push_back(draw.words[0] >> 16 & 1);
            restartIndices.push_back(restartIndexOf(draw));
        }
        EXPECT_EQ(enables, (controlled ? Words{1, 1, 0} : Words{0, 0, 1}));
        EXPECT_EQ(restartIndices, (Words{0x12345, 0xFFFF, 0xFFFFFFFF}));
    }
}

// The count can come from a call with mappings, from a number of views or from a mask of views. It
// has to reach the output record of the draws that follow, while the mappings stay as they were
// given.
TEST_F(RenderDraws, TheAmplificationCountReachesEveryDrawAfterIt) {
    NYQRenderPipelineDescriptor descriptor;
    descriptor.maxVertexAmplificationCount = 2;
    const NYQVertexAmplificationViewMapping mappings[] = {{1, 2}, {3, 4}};
    // Made before encoding so that it catches the one report, for the count of zero.
    const sys::Recorder log;
    const KernelCommand command = encode(pipeline("buffers: [58]", "", descriptor), [&](Encoder& encoder) {
        encoder.setVertexAmplificationCount(0, nullptr);  // Reported, and without effect.
        drawTriangle(encoder);
        encoder.setVertexAmplificationCount(2, mappings);
        drawTriangle(encoder);
        encoder.setVertexAmplificationMode(NYQVertexAmplificationMode::ViewCount, 1);
        drawTriangle(encoder);
        encoder.setVertexAmplificationMode(NYQVertexAmplificationMode::ViewMask, 0b1001);
        drawTriangle(encoder);
    })[0];
    const auto draws = drawsOf(command);
    const auto mappingsOf = [&](const RenderStep& draw) {
        return registersAt(command, draw.state->vertexProgram()).pointer(0);
    };
    EXPECT_EQ(log.failures().size(), 1u);
    EXPECT_EQ(command.read<uint64_t>(mappingsOf(draws[0])), 0u);
    // A mapping has two words, so byte 12 is the second word of the second mapping, which is 4.
    // The last draw must still find it there, after two changes of the mode.
    EXPECT_EQ(command.read<uint32_t>(mappingsOf(draws[1]) + 12), 4u);
    EXPECT_EQ(command.read<uint32_t>(mappingsOf(draws[3]) + 12), 4u);
    for (uint32_t draw = 0; draw < 4; ++draw) {
        // The record holds the count less one. The draws have 1, 2, 1 and 2 views, the last
        // because 0b1001 has two bits set, so the field alternates between 0 and 1.
        EXPECT_EQ(draws[draw].state->record<VertexOutputRecord>().amplification, draw % 2) << draw;
    }
}

// Each program here reads a single constant. If the encoder did not note that this very value
// changed, nothing else would cause the registers to be sent again and the draw would use the old
// one.
TEST_F(RenderDraws, AValueThatChangesAloneReachesTheProgramsThatReadNothingElse) {
    NYQRenderPipelineDescriptor descriptor;
    descriptor.maxVertexAmplificationCount = 2;
    const auto views = pipeline("constants: [{kind: 85}]", "constants: [{kind: 112}]", descriptor);
    const auto patches =
        pipeline("constants: [{kind: 60, slot: 5}], tessellation: {post_tessellation: 1, patch_type: 1}", "");
    const auto factors = newBuffer();
    const KernelCommand command = encode(views, [&](Encoder& encoder) {
        drawTriangle(encoder);
        encoder.setVertexAmplificationMode(NYQVertexAmplificationMode::ViewMask, 0b1001);
        drawTriangle(encoder);
        // This mask has two bits set like the one before, so the count of views stays at 2 and the
        // mask is the sole change that the vertex program can see.
        encoder.setVertexAmplificationMode(NYQVertexAmplificationMode::ViewMask, 0b0110);
        encoder.setProvokingVertexMode(NYQProvokingVertexMode::Last);
        drawTriangle(encoder);
        encoder.setRenderPipelineState(patches.get());
        encoder.setTessellationFactorBuffer(factors.get(), 0, 0);
        encoder.drawPatches(4, 0, 2, nullptr, 0, 1, 0);
        // Differs from the previous patch draw in the control points alone, 3 instead of 4, and
        // the vertex program must be told.
        encoder.drawPatches(3, 0, 2, nullptr, 0, 1, 0);
    })[0];
    const auto draws = drawsOf(command);
    Words vertexWords, provokingWords;
    for (const RenderStep& draw : draws) {
        vertexWords.push_back(registersAt(command, draw.state->vertexProgram()).word(0));
    }
    // The last two draws use the other pipeline, whose fragment function declares no constant, so
    // they have no such word to read.
    for (const size_t draw : {0, 1, 2}) {
        provokingWords.push_back(registersAt(command, draws.at(draw).state->fragmentProgram()).word(0));
    }
    EXPECT_EQ(vertexWords, (Words{1, 0b1001, 0b0110, 4, 3}));
    EXPECT_EQ(provokingWords, (Words{0, 0, 1}));
}

// The address is set while a pipeline is bound that does not ask for it. The encoder must keep it
// for the reader set later, and must also pass on a new address while the reader stays bound.
TEST_F(RenderDraws, AToolsBufferReachesTheFirstProgramThatAsksForIt) {
    constexpr GpuAddress kAddress = 0x12'3456'7800;
    const auto reader = pipeline("", "buffers: [62]");
    const KernelCommand command = encode(pipeline(), [&](Encoder& encoder) {
        encoder.setToolsDispatchBufferSPI(kAddress, 0, NYQRenderStageFragment);
        drawTriangle(encoder);
        encoder.setRenderPipelineState(reader.get());
        drawTriangle(encoder);
        encoder.setToolsDispatchBufferSPI(kAddress + 8, 0, NYQRenderStageFragment);
        drawTriangle(encoder);
    })[0];
    const auto draws = drawsOf(command);
    for (const size_t draw : {1, 2}) {
        // The register leads to memory that holds the address, so it takes one more read than an
        // ordinary buffer. Draw 1 expects the first address and draw 2 the one 8 bytes further.
        EXPECT_EQ(command.read<GpuAddress>(registersAt(command, draws[draw].state->fragmentProgram()).pointer(0)),
                  kAddress + 8 * (draw - 1));
    }
}

// Clipping

TEST_F(RenderDraws, ScissorsTakeTableEntriesOnlyWhereTilesDoNotSuffice) {
    // Clipping to whole tiles costs no table entry. This rectangle spans 32 to 96 and 64 to 96,
    // which are tiles 1 to 2 across and tile 2 down at 32 pixels each, so the clip words alone
    // describe it and the scissor test stays off.
    const KernelCommand command = encode(pipeline(), [&](Encoder& encoder) {
        encoder.setScissorRect({32, 64, 64, 32});
        drawTriangle(encoder);
        // Spans 10 to 110 and 20 to 70. The edges cut through tiles, so the clip words name tiles
        // 0 to 3 and 0 to 2, and a table entry holds the exact pixels.
        encoder.setScissorRect({10, 20, 100, 50});
        drawTriangle(encoder);
        // The one scissor serves all; a mirrored viewport covers the same pixels; one that is no number covers none.
        const NYQViewport viewports[] = {{0, 0, 50.5, 256}, {256, 256, -200, -200}, {NAN, 0, 10, 10}};
        encoder.setViewports(viewports);
        drawTriangle(encoder);
        encoder.setViewports(std::vector(4, NYQViewport{0, 0, 50, 50}));
        drawTriangle(encoder);
        // The second viewport is back, behind another first one.
        for (const size_t count : {1, 2}) {
            const NYQViewport next[] = {{0, 0, 40, 60}, {0, 0, 50, 50}};
            // The second viewport equals the one that the draw with four viewports had in this
            // place, but the round with one viewport lies in between. Both entries have to be
            // written anew for the last draw, and old contents must not be taken for current.
            encoder.setViewports(std::span(next, count));
            drawTriangle(encoder);
        }
    })[0];
    const auto draws = drawsOf(command);
    const auto testsScissor = [](const RenderStep& draw) {
        return ISPControlWord::Scenable.get(draw.state->record<ISPMainRecord>().control);
    };
    const auto clipWordsOf = [](const RenderStep& draw) {
        const Words& token = draw.state->recordWords(test::RenderStreamState::kRasterToken);
        return Words{token[1], token[2]};
    };
    EXPECT_FALSE(testsScissor(draws[0]));
    EXPECT_EQ(clipWordsOf(draws[0]), (Words{0x80010002, 0x00020002}));
    EXPECT_TRUE(testsScissor(draws[1]));
    EXPECT_EQ(draws[1].state->record<TableIndexRecord>().scissor, 1);
    EXPECT_EQ(wordsIn(scissorOf(command, draws[1])), (Words{0x000A006E, 0x00140046, 0, 0x3F800000}));
    EXPECT_EQ(clipWordsOf(draws[1]), (Words{0x80000003, 2}));
    // The viewport ends at 50.5, and the pixel that it covers in part is kept, so the edge is 51.
    // The scissor gives the other three sides.
    EXPECT_EQ(scissorOf(command, draws[2], 0), ScissorBits::make({10, 51, 20, 70}));
    // A width of -200 from 256 covers 56 to 256. Cut by the scissor this leaves 56 to 110 across
    // and 56 to 70 down.
    EXPECT_EQ(scissorOf(command, draws[2], 1), ScissorBits::make({56, 110, 56, 70}));
    // NAN compares false with everything, so a plain minimum or maximum could let the whole
    // scissor through. The expected entry is the empty one.
    EXPECT_EQ(scissorOf(command, draws[2], 2), ScissorBits::make({}));
    EXPECT_EQ(scissorOf(command, draws[3], 3), ScissorBits::make({10, 50, 20, 50}));
    EXPECT_EQ(scissorOf(command, draws[5], 0), ScissorBits::make({10, 40, 20, 60}));
    EXPECT_EQ(scissorOf(command, draws[5], 1), ScissorBits::make({10, 50, 20, 50}));
}

// The constant bias is given in steps of the depth format, and the table needs it as a depth
// value. The slope of 3 and the clamp of 4 pass through as floats, 0x40400000 and 0x40800000,
// while the first word depends on the format.
TEST_F(RenderDraws, ADepthBiasCountsStepsOfA16BitFormat) {
    const auto state = pipeline("", nullptr);
    const KernelCommand command = encode(passWith(kDepthAttachment, {NYQPixelFormat::D16}), [&](Encoder& encoder) {
        encoder.setRenderPipelineState(state.get());
        drawTriangle(encoder);
        encoder.setDepthBias(2, 3, 4);
        drawTriangle(encoder);
    })[0];
    EXPECT_EQ(recordOf(command).render.common.passFlags, 0x4C001u);
    // The draw refers to its bias by an index into the table, and the address read below is the
    // table's start plus one entry.
    EXPECT_EQ(drawsOf(command)[1].state->record<TableIndexRecord>().depthBias, 1);
    EXPECT_EQ(
        wordsIn(command.read<DepthBiasBits>(recordOf(command).render.common.depthBiasTable + sizeof(DepthBiasBits))),
        (Words{0x384000C0, 0x40400000, 0x40800000}));
}

TEST_F(RenderDraws, TablesThatOutgrowTheRestOfTheirBuffersMoveWithTheirEntries) {
    constexpr uint32_t kDraws = 1000;
    // A scissor entry has 16 bytes, so 1000 of them take about 16,000 of the 25,600 here and leave
    // less than a second pass needs. A bias has 12 bytes: about 12,000 of 21,504 are taken, and
    // the rest is again too small. A change of the entry sizes or of kDraws needs new sizes here.
    travikControl().poolBufferSize[toUnderlying(Pool::Scissor)] = 25 * KiB;
    travikControl().poolBufferSize[toUnderlying(Pool::DepthBias)] = 21 * KiB;
    commandBuffer = queue->commandBuffer();
    const auto state = pipeline("", nullptr);
    // The first pass leaves enough of both buffers for the second to begin in them, but not to end.
    for (int pass = 0; pass < 2; ++pass) {
        const auto encoder =
            commandBuffer->renderCommandEncoderWithDescriptor(passWith(kDepthAttachment, {NYQPixelFormat::D32}));
        encoder->setRenderPipelineState(state.get());
        for (uint32_t draw = 0; draw < kDraws; ++draw) {
            // The rectangles form a grid of 40 by 25 places, so no two draws share one. They are 9
            // pixels wide and cannot fill whole tiles, which means that each draw needs its own
            // entry.
            encoder->setScissorRect({1 + draw % 40, 1 + draw / 40, 9, 9});
            // The slope carries the number of the draw, so an entry that was lost or misplaced
            // when the table moved can be told from the right one.
            encoder->setDepthBias(1, float(draw), 0);
            drawTriangle(*encoder);
        }
        encoder->endEncoding();
    }
    const Commands commands = submit();
    ASSERT_EQ(commands.size(), 2u);
    // The second pass is the one whose tables move. Draws read their entries by index from one
    // table start for the whole command, so the entries written before the move must be found at
    // the same index in the new place.
    const auto draws = drawsOf(commands[1]);
    for (uint32_t draw = 0; draw < kDraws; ++draw) {
        const uint32_t x = 1 + draw % 40, y = 1 + draw / 40;
        ASSERT_EQ(scissorOf(commands[1], draws.at(draw)), ScissorBits::make({x, x + 9, y, y + 9}));
        const GpuAddress bias = recordOf(commands[1]).render.common.depthBiasTable +
                                draws[draw].state->record<TableIndexRecord>().depthBias * sizeof(DepthBiasBits);
        ASSERT_EQ(commands[1].read<float>(bias + sizeof(float)), float(draw));
    }
}

// The viewport changes while a pipeline is bound that does not read depth ranges. When the reader
// comes back it must get the new range and not the one it was last sent, although no viewport call
// follows its return.
TEST_F(RenderDraws, DepthRangesFollowAViewportThatAnotherProgramSawFirst) {
    const auto reader = pipeline("", "buffers: [35], fragment_link: {uses_depth_ranges: true}");
    const auto other = pipeline();
    const KernelCommand command = encode(reader, [&](Encoder& encoder) {
        drawTriangle(encoder);
        encoder.setRenderPipelineState(other.get());
        encoder.setDepthClipMode(NYQDepthClipMode::Clamp);
        encoder.setViewport({0, 0, kSize, kSize, 0.75, 0.25});
        drawTriangle(encoder);
        encoder.setRenderPipelineState(reader.get());
        drawTriangle(encoder);
        encoder.setViewport({0, 0, kSize, kSize, 0, 0.5});
        drawTriangle(encoder);
    })[0];
    const auto draws = drawsOf(command);
    const auto rangeOf = [&](const RenderStep& draw) {
        return command.read<DepthRangesRecord>(registersAt(command, draw.state->fragmentProgram()).pointer(0))
            .ranges[0];
    };
    EXPECT_EQ(wordsIn(rangeOf(draws[0])), (Words{UINT32_MAX, UINT32_MAX}));
    // The viewport runs from 0.75 to 0.25. The program receives the range in ascending order, as
    // 0.25 to 0.75, while the scissor entry checked below keeps the order of the call.
    EXPECT_EQ(rangeOf(draws[2]), (DepthRange{0.25, 0.75}));
    EXPECT_EQ(rangeOf(draws[3]), (DepthRange{0, 0.5}));
    EXPECT_EQ(scissorOf(command, draws[2]).depth, (DepthRange{0.75, 0.25}));
}

// Passes with a rasterization rate map, which renders parts of the screen at a lower rate. A map
// that cannot change lets the encoder compute clip rectangles itself, and one that can leaves this
// to records that the GPU works through.
class RenderRateMaps : public RenderTest {
public:
    // The map covers the whole target with a rate of one half in both directions. The caller
    // chooses the mutability, which decides the path that the encoder takes.
    NYQRenderPassDescriptor passWithMap(NYQRasterizationRateMapMutability mutability) {
        NYQRenderPassDescriptor pass = plainPass();
        pass.rasterizationRateMap = device->newRasterizationRateMapWithDescriptor(
            {.screenSize = {kSize, kSize, 1}, .layers = {{{0.5f}, {0.5f}}}, .mutability = mutability});
        return pass;
    }
};

TEST_F(RenderRateMaps, AFixedMapMovesScissorsToTheNearestPhysicalPixels) {
    const auto state = pipeline();
    const KernelCommand command =
        encode(passWithMap(NYQRasterizationRateMapMutability::Immutable), [&](Encoder& encoder) {
            encoder.setRenderPipelineState(state.get());
            encoder.setScissorRect({21, 10, 100, 50});
            drawTriangle(encoder);
        })[0];
    // The rectangle spans 21 to 121 and 10 to 60. Scaled, the edges are 10.67, 61.46, 5.08 and
    // 30.48, and each goes to the nearest whole pixel. Rounding outwards would have given 10 and
    // 62 across.
    EXPECT_EQ(scissorOf(command, drawsOf(command).back()), ScissorBits::make({11, 61, 5, 30}));  // At 32/63.
    // Nothing is left for the GPU to compute, and what no scissor clips is clipped to the pass.
    EXPECT_EQ(drawsOf(command).size(), 1u);
    EXPECT_EQ(recordOf(command).render.common.passFlags & 0xC000, 0xC000u);
    // Both halves of this word are 256, the width and the height of the pass.
    EXPECT_EQ(recordOf(command).render.common.renderArea, 0x100'00000100u);
}

// Without a scissor the clip must reach the map's full physical size. Scaling the screen's size
// and rounding could end a pixel short, so several sizes and uneven rates are tried.
TEST_F(RenderRateMaps, AFixedMapLeavesOutNoPixelIfThereIsNoScissor) {
    const auto state = pipeline();
    for (const uint64_t side : {720, 1080, 1440}) {
        NYQRenderPassDescriptor pass = plainPass();
        pass.rasterizationRateMap = device->newRasterizationRateMapWithDescriptor(
            {.screenSize = {side, side, 1}, .layers = {{{0.5f, 1, 0.5f}, {0.5f, 1, 0.5f}}}});
        const NYQSize size = pass.rasterizationRateMap->physicalSizeForLayer(0);
        // The target has to have the physical size and not the screen's, since that is what the
        // map renders to.
        NYQTextureDescriptor target = plainTexture(NYQPixelFormat::RGBA8, size.width, size.height);
        target.usage = NYQTextureUsageRenderTarget;
        attachmentOf(pass, 0).texture = device->newTextureWithDescriptor(target);
        const KernelCommand command = encode(pass, [&](Encoder& encoder) {
            encoder.setRenderPipelineState(state.get());
            drawTriangle(encoder);
        })[0];
        const auto width = static_cast<uint32_t>(size.width), height = static_cast<uint32_t>(size.height);
        EXPECT_EQ(scissorOf(command, drawsOf(command).back()), ScissorBits::make({0, width, 0, height})) << side;
    }
}

// When the map can change, the encoder does not know the final rectangles. It puts a draw of
// points in front, with one record per rectangle, and the test reads these records back. Twelve
// rounds with different scissors check that later records do not overwrite or shift earlier ones.
TEST_F(RenderRateMaps, AMutableMapGetsAPatchRecordForEveryRectangleInEveryPass) {
    constexpr uint32_t kRounds = 12;
    travikControl().poolBufferSize[toUnderlying(Pool::TileDispatch)] = 8256;
    const auto state = pipeline();
    const Commands commands = encode(passWithMap(NYQRasterizationRateMapMutability::Mutable), [&](Encoder& encoder) {
        encoder.setRenderPipelineState(state.get());
        for (uint32_t round = 0; round < kRounds; ++round) {
            encoder.setViewports(std::vector(kMaxViewports, NYQViewport{0, 0, kSize, kSize}));
            encoder.setScissorRect({1 + round, 1, 50, 50});
            drawTriangle(encoder);
        }
        encoder.insertSplit();
        // Nothing is set between the split and this draw. The new command must still get the
        // rectangles of the last round, because it cannot rely on records of the command before
        // it.
        drawTriangle(encoder);
        encoder.insertSplit();  // What follows has no rectangles.
    });
    ASSERT_EQ(commands.size(), 3u);

    for (const KernelCommand& command : commands) {
        uint32_t records = 0;
        for (const RenderStep& draw : drawsOf(command)) {
            const auto words = draw.as<VDM::Draw>();
            // The draws that work through the records are told apart by the header of a point
            // draw. What remains are the test's own triangles, and these must be rasterized.
            if (words.header != VDM::Draw::make(VDM::Primitive::Point, 0).header) {
                EXPECT_FALSE(
                    PipelineRasterRecord::RasterizerDiscard.get(draw.state->record<PipelineRasterRecord>().control));
                continue;
            }
            const GpuAddress first = registersAt(command, draw.state->vertexProgram()).pointer(0);
            for (uint32_t index = 0; index < words.vertexCount; ++index, ++records) {
                const auto patch = command.read<VRRPatchRecord>(first + index * sizeof(VRRPatchRecord));
                const auto& [minX, minY, maxX, maxY, viewport] = patch.rectangle;
                // In the first command each round adds two records per viewport, so the running
                // number gives the round. The later commands repeat the last round's rectangle.
                // Round 0 spans 1 to 51 in both directions, and each further round lies one pixel
                // to the right.
                const uint32_t round = &command == &commands[0] ? records / (2 * kMaxViewports) : kRounds - 1;
                EXPECT_EQ((Words{minX, minY, maxX, maxY, viewport}),
                          (Words{1 + round, 1, 51 + round, 51, index % kMaxViewports}));
            }
        }
        // The comparison turns into a number: the second command has the records of one draw, and
        // the third, which draws nothing, has none.
        const uint32_t draws = &command == &commands[0] ? kRounds : &command == &commands[1];
        EXPECT_EQ(records, draws * 2 * kMaxViewports);
        // Unlike a pass with a fixed map, this one has no render area.
        EXPECT_EQ(recordOf(command).render.common.passFlags & 0xC000, 0x4000u);
        EXPECT_EQ(recordOf(command).render.common.renderArea, 0u);
    }
}

// A mesh draw takes its viewport from state that must be moved as well. The records in front of
// the draw have to include exactly one of the viewport kind for the one viewport set here.
TEST_F(RenderRateMaps, AMutableMapMovesAMeshDrawsViewport) {
    const auto mesh = meshPipeline();
    const KernelCommand command =
        encode(passWithMap(NYQRasterizationRateMapMutability::Mutable), [&](Encoder& encoder) {
            encoder.setViewport({kSize, 0, kSize, kSize});
            encoder.setRenderPipelineState(mesh.get());
            encoder.drawMeshThreadgroups({1, 1, 1}, {1, 1, 1}, {32, 1, 1});
        })[0];
    // The first draw of the stream is the one that works through the records; the mesh draw itself
    // comes after it.
    const auto patches = drawsOf(command).at(0);
    const GpuAddress first = registersAt(command, patches.state->vertexProgram()).pointer(0);
    std::vector<VRRPatchRecord::Kind> kinds;
    for (uint32_t index = 0; index < patches.as<VDM::Draw>().vertexCount; ++index) {
        kinds.push_back(command.read<VRRPatchRecord>(first + index * sizeof(VRRPatchRecord)).kind);
    }
    EXPECT_EQ(std::ranges::count(kinds, VRRPatchRecord::Kind::Viewport), 1);
}

// Meshes and patches

TEST_F(RenderDraws, MeshDrawsPassTheirGridsToTheObjectProgram) {
    NYQMeshRenderPipelineDescriptor descriptor;
    // The first draw's object threadgroup has 8 x 4 x 2 = 64 threads, which is exactly the allowed
    // number, and the second one's 65 is the first that is not.
    descriptor.maxTotalThreadsPerObjectThreadgroup = descriptor.maxTotalThreadsPerMeshThreadgroup = 64;
    const auto arguments = newBuffer();
    const auto buffer = newBuffer();
    const sys::Recorder log;
    const KernelCommand command =
        encode(meshPipeline("buffers: [35, 36]", "buffers: [0]", descriptor), [&](Encoder& encoder) {
            encoder.setMeshBuffer(buffer.get(), 8, 0);
            encoder.drawMeshThreadgroups({2, 3, 5}, {8, 4, 2}, {32, 1, 1});
            encoder.drawMeshThreadgroups({1, 1, 1}, {65, 1, 1}, {32, 1, 1});
            // Each factor is 2^32, so the product is 2^64 and becomes 0 in 64 bits. The check must
            // not rely on a plain product.
            encoder.drawMeshThreadgroups({1, 1, 1}, {1, 1, 1}, {uint64_t{1} << 32, uint64_t{1} << 32, 1});
            encoder.drawMeshThreads({100, 1, 1}, {4, 1, 1}, {16, 2, 1});
            encoder.drawMeshThreadgroupsWithIndirectBuffer(*arguments, 16, {4, 1, 1}, {16, 2, 1});
            encoder.drawMeshThreadgroupsWithIndirectBuffer(*arguments, 16, {4, 0, 1}, {16, 2, 1});
        })[0];

    EXPECT_THAT(
        log.failures(),
        testing::ElementsAre("A mesh draw with object threadgroups of 65 x 1 x 1 threads has no effect: the pipeline "
                             "allows 1 to 64",
                             "A mesh draw with mesh threadgroups of 4294967296 x 4294967296 x 1 threads has no effect: "
                             "the pipeline allows 1 to 64",
                             "A mesh draw with object threadgroups of 4 x 0 x 1 threads has no effect: the pipeline "
                             "allows 1 to 64"));
    const auto draws = drawsOf(command);
    ASSERT_EQ(draws.size(), 3u);
    // The primitive bits are copied from the first draw, as this test is not about them. The other
    // two draws must have the same ones.
    const uint32_t primitive = draws[0].words[0] & 0xF00;
    const GpuAddress indirect = arguments->gpuAddress() + 16;
    // The draw counts threads and not threadgroups: 2 x 3 x 5 groups of 8 x 4 x 2 become 16, 12
    // and 10. A draw by threads passes its 100 as given, without rounding to groups of 4.
    EXPECT_EQ(draws[0].words, (Words{0x70000000 | primitive, 16, 12, 10, 8, 4, 2}));
    EXPECT_EQ(draws[1].words, (Words{0x70000000 | primitive, 100, 1, 1, 4, 1, 1}));
    EXPECT_EQ(draws[2].words, (Words{0x72000000 | primitive, high(indirect), low(indirect), 4, 1, 1}));

    const auto states = test::stepsOfKind(test::walkRenderStream(command), RenderStep::Kind::State);
    const auto objectRegisters = [&](size_t draw) {
        return registersAt(command, states[draw].as<VDM::GeometryState>().objectProgram.address());
    };
    EXPECT_EQ(command.read<VDM::Extent>(objectRegisters(0).pointer(0)), (VDM::Extent{2, 3, 5}));
    EXPECT_EQ(command.read<VDM::Extent>(objectRegisters(0).pointer(2)), (VDM::Extent{8, 4, 2}));
    EXPECT_EQ(command.read<VDM::Extent>(objectRegisters(1).pointer(2)), (VDM::Extent{1, 1, 1}));
    // For an indirect draw the grid is not known while encoding, so the program is given the
    // address in the arguments buffer instead of a copy.
    EXPECT_EQ(objectRegisters(2).pointer(0), indirect);
    const auto second = states[1].as<VDM::GeometryState>();
    // The mesh threadgroup of 16 x 2 x 1 is packed into one word, with the height from bit 11 and
    // the depth from bit 22.
    EXPECT_EQ(second.threads, 16u | 2 << 11 | 1 << 22);
    EXPECT_EQ(registersAt(command, second.meshProgram.address()).pointer(0), buffer->gpuAddress() + 8);
    EXPECT_EQ(command.usageOf(*buffer), kUsageRead);
}

// The depth of a mesh threadgroup begins at bit 22 of a 32-bit word, which leaves ten bits and a
// maximum of 1023. An object threadgroup is sent as three whole words and can have 1024.
TEST_F(RenderDraws, OnlyAMeshThreadgroupMayNotBe1024Deep) {
    const auto state = meshPipeline("object: {threads_per_threadgroup: {x: 1, y: 1, z: 1}}",
                                    "mesh: {threads_per_threadgroup: {x: 1, y: 1, z: 1024}}");
    const sys::Recorder log;
    const KernelCommand command = encode(state, [&](Encoder& encoder) {
        // Without sizes in the call, those declared by the functions apply. The mesh function's
        // depth of 1024 is therefore what gets this draw rejected, and the next call replaces it
        // with 1023.
        encoder.drawMeshThreadgroups({1, 1, 1});
        encoder.drawMeshThreadgroups({1, 1, 1}, {1, 1, 1024}, {1, 1, 1023});
    })[0];
    EXPECT_THAT(log.failures(), testing::ElementsAre("A mesh draw with mesh threadgroups of a depth of 1024 has no "
                                                     "effect: the limit is 1023"));
    const auto draws = drawsOf(command);
    ASSERT_EQ(draws.size(), 1u);
    EXPECT_EQ(draws[0].as<VDM::MeshDraw>().objectThreadgroupSize, (VDM::Extent{1, 1, 1024}));
    EXPECT_EQ(
        test::stepsOfKind(test::walkRenderStream(command), RenderStep::Kind::State)[0].as<VDM::GeometryState>().threads,
        1u | 1 << 11 | 1023u << 22);
}

// Each buffer starts where the one in the slot before it ends, and the third constant is the sum.
// A longer first buffer must therefore move the second one, although its own length does not
// change.
TEST_F(RenderDraws, TheObjectProgramsThreadgroupBuffersFollowOneAnother) {
    const auto state = meshPipeline("constants: [{kind: 43, slot: 1}, {kind: 43, slot: 4}, {kind: 111}]");
    const sys::Recorder log;
    const KernelCommand command = encode(state, [&](Encoder& encoder) {
        encoder.setObjectThreadgroupMemoryLength(48, 1);
        encoder.setObjectThreadgroupMemoryLength(16, 4);
        encoder.drawMeshThreadgroups({1, 1, 1}, {1, 1, 1}, {32, 1, 1});
        // The buffer in slot 4 keeps its 16 bytes. The sums are 16,400, then 65,536, which is just
        // allowed, and then 65,552, which is reported and draws nothing.
        for (const uint32_t length : {16'384, 65'520, 65'536}) {
            encoder.setObjectThreadgroupMemoryLength(length, 1);
            encoder.drawMeshThreadgroups({1, 1, 1}, {1, 1, 1}, {32, 1, 1});
        }
    })[0];
    EXPECT_THAT(log.failures(),
                testing::ElementsAre("A mesh draw with 65552 bytes of threadgroup memory has no effect: "
                                     "there are 65536"));
    // The first row places 48 bytes at 0 and 16 bytes at 48, or 0x30, for a total of 64.
    const Words expected[] = {
        {0x80000000, 0x80000030, 64}, {0x80000000, 0x80004000, 16'400}, {0x80000000, 0x8000FFF0, 65'536}};
    ASSERT_EQ(drawsOf(command).size(), std::size(expected));
    for (size_t draw = 0; draw < std::size(expected); ++draw) {
        const auto object = registersAt(command, drawsOf(command).at(draw).state->objectProgram());
        EXPECT_EQ((Words{object.word(0), object.word(1), object.word(2)}), expected[draw]);
    }
}

// The two cases trade memory per thread against threads. The plain products, 5000 x 512 and 28,000
// x 128, would make the second larger, yet the first needs the bigger pool, so the size cannot be
// checked by that product alone.
TEST_F(RenderDraws, AMeshProgramsOwnMemoryCountsForItsSpillPool) {
    const auto poolOf = [&](const Pipeline& state, uint32_t threads) {
        const KernelCommand command = encode(state, [&](Encoder& encoder) {
            encoder.drawMeshThreadgroups({1, 1, 1}, {1, 1, 1}, {1, 1, 1});
            encoder.drawMeshThreadgroups({1, 1, 1}, {1, 1, 1}, {threads, 1, 1});
            encoder.drawMeshThreadgroups({1, 1, 1}, {1, 1, 1}, {threads, 1, 1});
        })[0];
        return recordOf(command).tiling.spill.minimumPoolBytes;
    };
    EXPECT_EQ(poolOf(meshPipeline("", "mesh: {first_memory_bytes: 5000}"), 512), 36'601'856u);
    EXPECT_EQ(poolOf(meshPipeline("", "mesh: {first_memory_bytes: 28000}"), 128), 16'842'752u);
}

// The threadgroup counts come from a division that rounds down: 100 threads in groups of 32 make 3
// groups, and the other 4 threads are not drawn. Sizes for object threadgroups have no meaning
// here, so even 5000 threads must not be reported.
TEST_F(RenderDraws, WithoutAnObjectFunctionThreadsBecomeWholeMeshThreadgroups) {
    const auto vertex = pipeline();
    const auto arguments = newBuffer();
    const sys::Recorder log;
    const KernelCommand command = encode(meshPipeline(nullptr), [&](Encoder& encoder) {
        // A width of 0 would be the divisor. The draw must be reported and left out before the
        // division takes place.
        encoder.drawMeshThreads({100, 1, 1}, {}, {0, 1, 1});
        encoder.drawMeshThreads({100, 1, 1}, {5000, 1, 1}, {32, 1, 1});
        encoder.drawMeshThreadgroupsWithIndirectBuffer(*arguments, 16, {}, {32, 1, 1});
        encoder.setRenderPipelineState(vertex.get());
        // A mesh draw with a vertex pipeline bound is the second report. The triangle after it
        // must still be drawn, with a vertex program that the command can reach.
        encoder.drawMeshThreads({100, 1, 1}, {}, {32, 1, 1});
        drawTriangle(encoder);
    })[0];
    const auto steps = test::walkRenderStream(command);
    const auto draws = drawsOf(command);
    EXPECT_EQ(log.failures().size(), 2u);
    ASSERT_EQ(draws.size(), 3u);
    const auto draw = draws[0].as<VDM::MeshDraw>();
    // The stream holds a single object threadgroup: the total of threads equals the size of one
    // group.
    EXPECT_EQ(draw.objectThreads, draw.objectThreadgroupSize);
    const auto registers = registersAt(command, steps[0].as<VDM::GeometryState>().objectProgram.address());
    EXPECT_EQ(command.read<VDM::Extent>(registers.pointer(0)), (VDM::Extent{3, 1, 1}));
    EXPECT_EQ(draws[1].words, draws[0].words);  // The program reads the indirect counts itself.
    EXPECT_EQ(command.usageOf(*arguments), kUsageRead);
    EXPECT_TRUE(command.canReach(draws[2].state->vertexProgram()));
    EXPECT_TRUE(core.telemetry.usage().has(Usage::MeshDispatch));
    EXPECT_FALSE(core.telemetry.usage().has(Usage::ObjectDispatch));
}

// The tessellation words are costly to repeat and needed in each new command. The second draw
// changes nothing and sends none, the third has a new scale, and the draw after the split must
// send them although nothing was set again.
TEST_F(RenderDraws, TessellationWordsAreSentOnAChangeAndAfterASplit) {
    NYQRenderPipelineDescriptor descriptor;
    descriptor.tessellationPartitionMode = 2;
    descriptor.tessellationOutputWindingOrder = 1;
    descriptor.maxTessellationFactor = 64;
    descriptor.tessellationFactorStepFunction = 1;
    descriptor.isTessellationFactorScaleEnabled = true;
    const auto state = pipeline("buffers: [39], tessellation: {post_tessellation: 1, patch_type: 1}", "", descriptor);
    const auto factors = newBuffer();
    const auto arguments = newBuffer();
    const Commands commands = encode(state, [&](Encoder& encoder) {
        encoder.setTessellationFactorBuffer(factors.get(), 16, 48);
        encoder.setTessellationFactorScale(1);
        encoder.drawPatches(4, 1, 2, nullptr, 0, 3, 4);
        encoder.drawPatches(4, 1, 2, nullptr, 0, 3, 4);
        encoder.setTessellationFactorScale(0.5f);
        encoder.drawPatches(4, arguments.get(), 0, *arguments, 32);
        encoder.insertSplit();
        encoder.drawPatches(4, arguments.get(), 0, *arguments, 32);
    });

    const auto tessellationWords = [](const KernelCommand& command) {
        std::vector<Words> found;
        for (const RenderStep& step : test::walkRenderStream(command)) {
            if (step.words[0] == 0x40000090) {
                found.push_back(step.words);
            }
        }
        return found;
    };
    // The scale is sent as a half-precision float: 0x3C00 is 1 and 0x3800 is 0.5.
    EXPECT_EQ(tessellationWords(commands[0]),
              (std::vector<Words>{{0x40000090, 0xBF320000, 0x3C00}, {0x40000090, 0xBF320000, 0x3800}}));
    EXPECT_EQ(tessellationWords(commands[1]), (std::vector<Words>{{0x40000090, 0xBF320000, 0x3800}}));
    const GpuAddress address = factors->gpuAddress() + 16;
    const RenderStep draw = drawsOf(commands[0])[0];
    // The factor address includes the offset of 16, and its high half is split as for index
    // buffers. Then come 2 patches, 3 instances, the first patch 1 and the base instance 4. The
    // stride of 48 bytes appears as 12 words.
    EXPECT_EQ(draw.words, (Words{0xB2F00C00 | (high(address) & 0xFF), low(address), 2, 3, 1, 4, 12, (1 << 18) - 1,
                                 high(address) >> 8}));
    // The program that reads the factors gets the start of the buffer, without the offset of 16
    // that the draw's own words contain.
    EXPECT_EQ(registersAt(commands[0], draw.state->vertexProgram()).pointer(0), factors->gpuAddress());
    EXPECT_EQ(commands[1].usageOf(*factors), kUsageRead);
}

// The first draw leaves a usable vertex program in the encoder. The second pipeline has none for
// patches, and both forms of patch draw must notice this and be dropped, instead of running with
// what the earlier pipeline left.
TEST_F(RenderDraws, PatchesOfAFunctionInMeshFormAreNotDrawnWithAnEarlierVertexProgram) {
    const auto ordinary = pipeline();
    const auto meshForm = pipeline("buffers: [0], mesh: {}, tessellation: {post_tessellation: 1}");
    const auto buffer = newBuffer();
    const sys::Recorder log;
    const Commands commands = encode(ordinary, [&](Encoder& encoder) {
        drawTriangle(encoder);
        encoder.setRenderPipelineState(meshForm.get());
        encoder.setVertexBuffer(buffer.get(), 0, 0);
        encoder.setTessellationFactorBuffer(buffer.get(), 0, 0);
        encoder.drawPatches(3, 0, 2, nullptr, 0, 1, 0);
        encoder.drawPatches(3, nullptr, 0, *buffer, 32);
    });
    EXPECT_EQ(drawsOf(commands[0]).size(), 1u);
    EXPECT_EQ(log.failures(), std::vector<std::string>(2, "A draw without a pipeline for it has no effect"));
}

// A draw may not allocate once the encoder has warmed up, whether or not a binding changed before
// it. The counter exists during the draw loop alone, so creating the encoder and submitting the
// work are not part of the promise.
TEST_F(RenderDraws, SteadyDrawsAllocateNothing) {
    const sys::ManualClock stopped;  // Every ten seconds, a device frees what it did not need meanwhile.
    const std::array buffers{newBuffer(), newBuffer()};
    const auto state = pipeline("buffers: [0]");
    const auto pass = plainPass();
    travikControl().submissionObservers.clear();
    uint64_t allocations = 0;
    // The first rounds fill the device's caches of pool buffers and lists.
    for (int round = 0; round < 3; ++round) {
        const auto buffer = queue->commandBuffer();
        const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass);
        encoder->setRenderPipelineState(state.get());
        const test::AllocationCounter counter;
        for (uint32_t draw = 0; draw < 100'000; ++draw) {
            // Binds on every second draw and alternates between two buffers: draws 0, 2 and 4 take
            // buffers 0, 1 and 0. Half of the draws thus send new state and the other half send
            // none.
            if (draw % 2 == 0) {
                encoder->setVertexBuffer(buffers[draw / 2 % 2].get(), 0, 0);
            }
            drawTriangle(*encoder);
        }
        // Read before encoding ends, and overwritten in each round, so that the check at the end
        // concerns the last round, with the caches full.
        allocations = counter.count();
        encoder->endEncoding();
        buffer->commit();
        // Waiting lets the finished round return its pool buffers. Otherwise the next one could
        // find the caches empty and have to allocate.
        buffer->waitUntilCompleted();
    }
    EXPECT_EQ(allocations, 0u);
}

}  // namespace
}  // namespace ZQV
