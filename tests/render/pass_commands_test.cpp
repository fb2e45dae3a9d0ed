// What the kernel receives of a pass as a whole: its load and store programs, and its tile dispatches.
#include "device/objects/zqva_rasterization_rate_map.h"
#include "platform/compiler_service/probe.h"
#include "platform/system/clock.h"
#include "platform/system/recorder.h"
#include "platform/system/work_queue.h"
#include "platform/travik/control.h"
#include "programs/profiling/zqvs_program_info_ring.h"
#include "programs/variants/zqvs_driver_variants.h"
#include "tests/render/render_fixture.h"
#include "tests/render/small_tables.h"
#include "tests/support/allocation_counter.h"

#include <nyxel/argument_table.h>
#include <nyxel/command_queue4.h>
#include <nyxel/function_table.h>
#include <nyxel/render_encoder.h>
#include <nyxel/render_encoder4.h>
#include <nyxel/render_pipeline.h>

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using test::RenderSteps;
using testing::ElementsAre;
using Format = NYQPixelFormat;
using Load = NYQLoadAction;
using Action = NYQStoreAction;
using Encoder = RenderTest::Encoder;

// First of the four words that a tile dispatch leaves in the command. The words after it are the
// vertex count, the instance count and a zero, so {kTileDraw, 24, 1, 0} is eight triangles drawn
// once, and {kTileDraw, 3, 2, 0} is one triangle drawn for two layers.
constexpr uint32_t kTileDraw = 0x61C40D00;

// Encodes a small pass, then takes apart the commands that reach the kernel. The tests follow a
// program address from the command's record or from a draw's state, replay the register loads at
// that address with registersAt, and compare the resulting words. A split pass gives several
// commands, so a test has to pick the right one: at(0) is where the pass begins and back() is
// where it ends.
class PassCommands : public RenderTest {
public:
    // The fields are pasted into the function's textual description, so they must be
    // comma-separated entries of that syntax; an empty string leaves just the name and a trailing
    // comma. The format describes color attachment 0 only, and the tests pass Format::Invalid
    // where the program should not be tied to one.
    Ref<NYQRenderPipelineState> tilePipeline(const std::string& fields = "", NYQPixelFormat format = Format::RGBA8,
                                             uint32_t samples = 1) {
        NYQTileRenderPipelineDescriptor descriptor;
        descriptor.tileFunction = test::newFunction("{name: \"tile\", " + fields + "}", device.get());
        descriptor.colorAttachments[0].pixelFormat = format;
        descriptor.rasterSampleCount = samples;
        return device->newRenderPipelineStateWithTileDescriptor(descriptor, nullptr);
    }

    // Does for the NYQ4 interface what encode does for the classic one, and returns the same kind
    // of commands, so that a test can compare both. The body must leave the encoder open, since
    // endEncoding is called here. The result is whatever the recorder saw last, so nothing else
    // may be submitted between the commit and the read.
    Commands encodeNewer(const NYQRenderPassDescriptor& pass, sys::FunctionRef<void(NYQ4RenderCommandEncoder&)> body) {
        const auto allocator = device->newCommandAllocator();
        const auto buffer = device->newCommandBuffer();
        buffer->beginCommandBufferWithAllocator(allocator.get());
        const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass, 0);
        body(*encoder);
        encoder->endEncoding();
        buffer->endCommandBuffer();
        device->newNYQ4CommandQueue()->commit(std::array{buffer.get()});
        return test::segmentsOf(recorder.last());
    }

    /// What a program has in its registers when it starts.
    static std::vector<uint32_t> uniformsOf(const KernelCommand& command, GpuAddress program) {
        // Only the values are kept, in register order. An index into the result equals the
        // register number only while the program's registers start at 0 and have no gaps, which
        // the fixed positions used below depend on.
        std::vector<uint32_t> words;
        for (const auto& [uniform, word] : registersAt(command, program).uniforms) {
            words.push_back(word.value);
        }
        return words;
    }
    static std::vector<uint32_t> uniformsOf(const KernelCommand& command, TileProgramWords words) {
        // The field is masked but not shifted down: it holds the address divided by 64 at bit 6,
        // so the bits left in place already form the byte address.
        return uniformsOf(command, words.program & TileProgramWords::kAddressDiv64.mask);
    }
    /// The one that follows the back-end state and the pixel's offset among the end-of-tile program's constants.
    static uint32_t storeMaskOf(const KernelCommand& command, GpuAddress program) {
        // Counted in 32-bit words from the first register. The lookup uses at(), so a program that
        // was given fewer than 23 words throws here and does not yield a stray value.
        constexpr size_t kStoreMaskRegister = 22;
        return uniformsOf(command, program & TileProgramWords::kAddressDiv64.mask).at(kStoreMaskRegister);
    }
    /// The extents and the tile counts of both regions, as the draw's vertex program gets them.
    static std::pair<std::array<float, 4>, std::array<uint32_t, 4>> regionsOf(const KernelCommand& command,
                                                                              const test::RenderStep& draw) {
        // Word 0 is skipped. Words 1 to 4 are the extents and words 5 to 8 the tile counts, each
        // ordered as x of region 0, x of region 1, y of region 0, y of region 1. Tile counts of
        // {3, 2, 1, 1} therefore mean 3 by 1 tiles and 2 by 1 tiles.
        const std::vector<uint32_t> words = uniformsOf(command, draw.state->vertexProgram());
        return {loadUnaligned<std::array<float, 4>>(&words.at(1)),
                loadUnaligned<std::array<uint32_t, 4>>(&words.at(5))};
    }
};

// Looks for the words of the value as one unbroken run at any position, so a test need not know
// the register where a constant starts. A value without words counts as not found, because the
// search then returns an empty range.
template <class Words>
bool holdsRun(const std::vector<uint32_t>& uniforms, const Words& value) {
    return !std::ranges::search(uniforms, test::wordsIn(value)).empty();
}

// Follows two attachments through a pass that is split before the store action of the first is
// known. Slot 0 is cleared and decided late, while slot 2 is loaded and then discarded, so the two
// commands need different programs at their beginnings and ends.
TEST_F(PassCommands, ProgramsFindTheAttachmentsAndALateStoreDecision) {
    NYQRenderPassDescriptor pass = passWith(0, {.samples = 4}, Load::Clear, Action::Unknown);
    attach(pass, 2, {Format::RGBA16F, 4}, Load::Load, Action::DontCare);
    pass.colorAttachments[0].clearColor = {0.25, 0.5, 0.75, 1};
    const TextureWords backEnd =
        framebufferOf(pass)->endOfTileArguments(Framebuffer::PassProgram::Main).backEndStates[0];
    // The surface words keep the address in units of 16 bytes, hence the multiplication.
    EXPECT_EQ(SurfaceWords::kAddress.get(backEnd[1]) * 16, impl(pass.colorAttachments[0].texture).gpuAddress());

    // The order matters: the split closes the first command while slot 0's action is still
    // unknown, and only the second command can act on the resolve that is set afterwards.
    const auto commands = encode(pass, [](Encoder& encoder) {
        encoder.insertSplit();
        encoder.setColorStoreAction(Action::MultisampleResolve, 0);
    });
    ASSERT_EQ(commands.size(), 2u);
    const ZQV3DCommandRec first = commands[0].record<ZQVRenderCommandRec>().render;
    const ZQV3DCommandRec last = commands[1].record<ZQVRenderCommandRec>().render;
    EXPECT_TRUE(
        holdsRun(uniformsOf(commands[0], first.common.background.program), std::array{0.25f, 0.5f, 0.75f, 1.0f}));
    EXPECT_TRUE(holdsRun(uniformsOf(commands[1], last.common.endOfTile.program), backEnd));
    // The first command begins by clearing slot 0, but after a partial render it has to reload
    // what was already drawn, so its two background programs must differ.
    EXPECT_NE(first.common.background.program.program, first.partialBackground.program.program);
    // The second command continues a pass that has begun, so it loads everything either way and
    // one program serves both cases.
    EXPECT_EQ(last.common.background.program.program, last.partialBackground.program.program);

    // Bits 0 and 2 stand for the two attachments. Slot 2 is stored here in spite of its DontCare,
    // because the second command still needs its contents.
    EXPECT_EQ(storeMaskOf(commands[0], first.common.endOfTile.program.program), 0b101u);
    EXPECT_THAT((std::array{first.needsResolve, last.needsResolve}), ElementsAre(0, 1));
    EXPECT_EQ(storeMaskOf(commands[1], last.partialEndOfTile.programCopy.program), 0b101u);
    // The real end of the pass writes no samples, so the low bits are clear: slot 0 is only
    // resolved, which shows as bit 8, and slot 2 is dropped. A partial render in the same command
    // still has to keep both, hence 0b101 just above.
    EXPECT_EQ(storeMaskOf(commands[1], last.common.endOfTile.programCopy.program), 0x100u);
    EXPECT_EQ(last.common.tileWord, 0x40010u);
    // The sample size is 4 bytes of RGBA8 plus 8 of RGBA16F, 12 in all, which becomes 16. The
    // other arguments are 4 samples, a tile of 32 by 16 and no threadgroup memory.
    EXPECT_EQ(registersAt(commands[1], last.common.endOfTile.program.program).localMemory->encode(),
              LdShdrTransformFragment(16, 4, 32, 16, 0).specLM);
}

// With nothing to clear and nothing to discard, a partial render has to do exactly what the
// ordinary start and end of the pass do. The comparison covers all the words of each record, not
// just the program addresses.
TEST_F(PassCommands, APassThatLoadsAndStoresEverythingHasOnePairOfPrograms) {
    const auto record = encode(passWith(0, {}, Load::Load), [](Encoder&) {}).at(0).record<ZQVRenderCommandRec>().render;
    EXPECT_EQ(test::wordsIn(record.common.background), test::wordsIn(record.partialBackground));
    EXPECT_EQ(test::wordsIn(record.common.endOfTile), test::wordsIn(record.partialEndOfTile));
}

TEST(DepthSnapshot, AllOfDepthGoesToTheBounceBufferAndComesBack) {
    // The option has to be in force when the fixture is set up, so this is a plain TEST that runs
    // the fixture through runWithOptions and reaches its members through t.
    runWithOptions<PassCommands>(bit(DeviceOption::depthSnapshot), [](PassCommands& t) {
        // With one sample, the depth must end up back in its own texture. With four, the copy also
        // has to resolve, so it writes to the resolve texture instead.
        for (const auto& [samples, action] : {std::pair{1u, Action::Store}, {4, Action::MultisampleResolve}}) {
            const auto pass = t.passWith(kDepthAttachment, {Format::D32, samples}, Load::Load, action);
            const auto state = t.pipelineFor(pass, "", "textures: [{slot: 0}]");
            const auto& depth = pass.depthAttachment;
            // Of its sub-encoders, only the last reads what the pass is drawing.
            const auto parallel = t.commandBuffer->parallelRenderCommandEncoderWithDescriptor(pass);
            // The first sub-encoder ends without drawing. The snapshot must be noticed even though
            // the read comes from a later one.
            parallel->renderCommandEncoder()->endEncoding();
            const auto encoder = parallel->renderCommandEncoder();
            encoder->setRenderPipelineState(state.get());
            encoder->setFragmentTexture(depth.texture.get(), 0);
            RenderTest::drawTriangle(*encoder);
            encoder->endEncoding();
            parallel->endEncoding();
            const auto commands = t.submit();
            // The first command draws and stores its depth to the bounce buffer; the second is a
            // separate copy, with a record of the fast kind, that loads from there.
            ASSERT_EQ(commands.size(), 2u);
            const auto addressOf = [](const auto& texture) {
                return ZQVQ7TFamilyTexture::implOf(*texture).gpuAddress();
            };
            const GpuAddress bounce = Device::of(*state->device()).depthBounceBuffer.getBufferInfo(1)->gpuAddress();
            const DepthStencilWords drawn = recordOf(commands[0]).render.common.depthStencil;
            const DepthStencilWords copied = commands[1].record<ZQVFastRenderCommandRec>().common.depthStencil;
            EXPECT_EQ(drawn.control, bit(19) | bit(15));
            EXPECT_EQ(drawn.aspects[0].load.address, addressOf(depth.texture));
            EXPECT_EQ(std::pair(drawn.aspects[0].store.address, copied.aspects[0].load.address),
                      std::pair(bounce, bounce));
            // Bit 58 is expected only for the multisampled case. The comparison is widened to 64
            // bits before the shift, because shifting an int that far would be undefined.
            EXPECT_EQ(copied.control, uint64_t{samples > 1} << 58 | bit(19) | bit(15));
            EXPECT_EQ(copied.aspects[0].store.address, addressOf(samples > 1 ? depth.resolveTexture : depth.texture));
        }
    });
}

TEST_F(PassCommands, ALayeredResolveHasABitForEachLayerInTheCommandThatResolves) {
    // A mask is 32 words of 64 bits, one bit for each layer. A null address means that the command
    // has no mask, which is returned as all zeros so that a missing mask fails the comparison and
    // memory at address 0 is not read.
    const auto layersOf = [](const KernelCommand& command, GpuAddress mask) {
        return mask ? command.read<std::array<uint64_t, 32>>(mask) : std::array<uint64_t, 32>{};
    };
    NYQRenderPassDescriptor pass = passWith(0, {.samples = 2, .layers = 70}, Load::Clear, Action::MultisampleResolve);
    pass.renderTargetArrayLength = 70;
    const KernelCommand color = encode(pass, [](Encoder&) {}).at(0);
    // 70 layers fill the first word and leave 6 bits for the second, and 2^6 - 1 is 63.
    EXPECT_EQ(layersOf(color, recordOf(color).render.common.layerMask), (std::array<uint64_t, 32>{UINT64_MAX, 63}));

    for (const Action action : {Action::MultisampleResolve, Action::StoreAndMultisampleResolve}) {
        pass = passWith(kDepthAttachment, {.format = Format::D32, .samples = 4, .layers = 3}, Load::Clear, action);
        pass.renderTargetArrayLength = 3;
        const Commands commands = encode(pass, [](Encoder&) {});
        // A depth resolve alone fits in the command that draws. Storing the samples as well takes
        // a second command, and the mask must then be in that one, whose record has another type.
        ASSERT_EQ(commands.size(), action == Action::MultisampleResolve ? 1 : 2);
        const auto& last = commands.back();
        const GpuAddress mask = commands.size() == 1 ? recordOf(last).render.common.layerMask
                                                     : last.record<ZQVFastRenderCommandRec>().common.layerMask;
        EXPECT_EQ(layersOf(last, mask), (std::array<uint64_t, 32>{7}));
    }
}

// The control mask of the clearing background program depends on the fragment programs of the
// pass. A pipeline without a fragment function must not settle it: drawing with it first has to
// give the same mask as not drawing with it at all.
TEST_F(PassCommands, ADepthOnlyDrawLeavesTheClearsMaskToTheFirstFragmentProgram) {
    const auto depthOnly = pipeline("", nullptr);
    const auto withImageBlock = pipeline("", "arch: {fragment: {explicit_lib: {slot_elements: [1]}}}");
    const auto maskOf = [&](std::initializer_list<Pipeline> states) {
        const KernelCommand command = encode(passWith(0, {}), [&](Encoder& encoder) {
                                          for (const Pipeline& state : states) {
                                              encoder.setRenderPipelineState(state.get());
                                              drawTriangle(encoder);
                                          }
                                      }).at(0);
        return TileProgramWords::kPassControlMask.get(recordOf(command).render.common.background.program.control);
    };
    EXPECT_EQ(maskOf({depthOnly, withImageBlock}), maskOf({withImageBlock}));
    // Shows that the check above can fail: if both pipelines led to the same mask, that equality
    // would prove nothing.
    EXPECT_NE(maskOf({depthOnly}), maskOf({withImageBlock}));
}

TEST_F(PassCommands, APassSaysWhichSideMayWriteACompressedTextureThroughAHandle) {
    NYQTextureDescriptor descriptor = plainTexture(Format::RGBA8, 512, 512);
    descriptor.allowGPUOptimizedContents = true;
    descriptor.usage |= NYQTextureUsageShaderWrite | NYQTextureUsageCompressedWrite;
    const auto texture = device->newTextureWithDescriptor(descriptor);
    constexpr const char* kFields[] = {"", "program: {has_texture_stores: true}"};
    // Each number serves twice, as the index into kFields that gives a stage its texture stores
    // and as the flag expected for that stage. The pair {1, 0} makes only the vertex program
    // write, so only the tiling half may be marked.
    for (const auto& [vertex, fragment] : {std::pair(0, 0), {1, 0}, {0, 1}}) {
        const auto state = pipeline(kFields[vertex], kFields[fragment]);
        const auto classic = encode(state, [&](Encoder& encoder) {
            drawTriangle(encoder);
            // The declaration names both stages in every case, so the expected flags can come only
            // from what the programs do.
            encoder.useResource(texture.get(), NYQResourceUsageWrite, NYQRenderStageVertex | NYQRenderStageFragment);
            drawTriangle(encoder);
        });
        // The newer generation's applications declare nothing.
        const auto newer = encodeNewer(plainPass(), [&](NYQ4RenderCommandEncoder& encoder) {
            encoder.setRenderPipelineState(state.get());
            encoder.drawPrimitives(NYQPrimitiveType::Triangle, 0, 3);
        });
        for (const KernelCommand& command : {classic.at(0), newer.at(0)}) {
            const auto [tiling, render] = recordOf(command);
            EXPECT_EQ(std::pair(int(tiling.writesTextures), int(render.common.writesTextures)),
                      std::pair(vertex, fragment));
        }
    }
}

TEST_F(PassCommands, ATileDispatchIsOneDrawOverItsTiles) {
    // Slots 3 and 62 take two registers each for their addresses, 0 to 3, so the two constants
    // land in registers 4 and 5.
    const auto pipeline = tilePipeline("buffers: [3, 62], constants: [{kind: 56}, {kind: 57}]");
    const auto buffer = device->newBufferWithLength(65536, 0);
    const sys::Recorder log;
    const KernelCommand command = encode(passWith(0, {}), [&](Encoder& encoder) {
                                      encoder.setRenderPipelineState(pipeline.get());
                                      encoder.setTileBuffer(buffer.get(), 16, 3);
                                      encoder.setToolsDispatchBufferSPI(0x1234567800, 0, NYQRenderStageTile);
                                      encoder.dispatchThreadsPerTile({8, 8});
                                      encoder.dispatchThreadsPerTile({encoder.tileWidth(), encoder.tileHeight()});
                                      // The tile is 32 pixels wide, so 64 threads across are
                                      // refused. The call is logged as a failure and draws
                                      // nothing, which is why four dispatches leave three draws.
                                      encoder.dispatchThreadsPerTile({64, 32});  // Too many threads.
                                      encoder.dispatchThreadsPerTile({8, 4}, {{40, 31}, {8, 2}}, 0);
                                  }).at(0);
    EXPECT_EQ(log.failures().size(), 1u);
    const RenderSteps draws = test::drawsOf(command);
    ASSERT_EQ(draws.size(), 3u);
    // The target is 128 by 64 and a tile 32 by 32, so 4 by 2 tiles are covered with one triangle
    // of 3 vertices each.
    EXPECT_THAT(draws[0].words, ElementsAre(kTileDraw, 24, 1, 0));
    // When the threads fill the whole tile, the tiles join without gaps and a single triangle
    // covers the region. Its extents are 128 and 64, each less 1/256.
    EXPECT_THAT(draws[1].words, ElementsAre(kTileDraw, 3, 1, 0));
    // Pixels 40 to 47 lie in tile column 1, while rows 31 and 32 fall on either side of a tile
    // border. That makes 1 by 2 tiles, so 6 vertices.
    EXPECT_THAT(draws[2].words, ElementsAre(kTileDraw, 6, 1, 0));
    EXPECT_THAT(regionsOf(command, draws[1]).first, ElementsAre(127.99609375f, 0, 63.99609375f, 0));
    // With fewer threads than pixels, the extent is that of the threads in one tile, 8 by 4, again
    // less 1/256. The second region is unused and stays 0.
    EXPECT_THAT(regionsOf(command, draws[2]).first, ElementsAre(7.99609375f, 0, 3.99609375f, 0));
    EXPECT_THAT(regionsOf(command, draws[2]).second, ElementsAre(1, 0, 2, 0));
    EXPECT_EQ(scissorOf(command, draws[0]), (ScissorBits{128, 64, {0, 1}}));

    const test::StateLoadTrace tile = registersAt(command, draws[2].state->fragmentProgram());
    EXPECT_EQ(tile.pointer(0), buffer->gpuAddress() + 16);
    EXPECT_EQ(std::pair(tile.word(4), tile.word(5)), std::pair(1u, 2u));
    // What the tools buffer in slot 62 points to: the address 0x1234567800 as its low and high
    // words, then the 1 by 2 tiles, then the 8 by 4 threads.
    EXPECT_THAT((command.read<std::array<uint32_t, 6>>(tile.pointer(2))), ElementsAre(0x34567800, 0x12, 1, 2, 8, 4));
    EXPECT_EQ(command.usageOf(*buffer), kUsageFragmentRead);
}

// Tile and draw pipelines are bound through the same call but occupy separate places, so binding
// one must not evict the other. The split case adds that the binding and its buffer have to be set
// up again in the new command, which is the one that back() picks.
TEST_F(PassCommands, ATilePipelineStaysBoundWhileOthersDraw) {
    const auto tiles = tilePipeline("buffers: [3]");
    const auto buffer = newBuffer();
    const Pipeline draws = pipeline();
    for (const bool splits : {false, true}) {
        const KernelCommand command = encode(passWith(0, {}), [&](Encoder& encoder) {
                                          encoder.setRenderPipelineState(tiles.get());
                                          encoder.setTileBuffer(buffer.get(), 16, 3);
                                          encoder.setRenderPipelineState(draws.get());
                                          drawTriangle(encoder);
                                          if (splits) {
                                              encoder.insertSplit();
                                          }
                                          encoder.dispatchThreadsPerTile({8, 8});
                                      }).back();
        const test::RenderStep dispatch = test::drawsOf(command).back();
        ASSERT_EQ(dispatch.words.front(), kTileDraw) << splits;
        EXPECT_EQ(registersAt(command, dispatch.state->fragmentProgram()).pointer(0), buffer->gpuAddress() + 16);
    }
}

TEST_F(PassCommands, AProfilerLearnsWhichProgramATileDispatchRuns) {
    // The encoder gets a bare pointer to the ring, so the ring must outlive the encoding.
    std::array<ProgramInfoRecord, 5> ring{};
    const auto tiles = tilePipeline();
    const Pipeline draws = pipeline();
    device->mapShaderSampleBufferWithBuffer({});
    const auto encoder =
        commandBuffer->sampledRenderCommandEncoderWithDescriptor(plainPass(), ring.data(), ring.size());
    encoder->setRenderPipelineState(tiles.get());
    // The draw pipeline is bound last, so a record based on the latest binding would name the
    // wrong program for the dispatch.
    encoder->setRenderPipelineState(draws.get());
    drawTriangle(*encoder);
    encoder->dispatchThreadsPerTile({8, 8});
    encoder->endEncoding();
    device->unmapShaderSampleBuffer();
    EXPECT_EQ(ProgramInfoRecord::kTag.get(ring.back().word), 3u);
}

TEST_F(PassCommands, OnlyProgramsThatRunInTilesAreToldOfTheirMemory) {
    NYQRenderPassDescriptor pass = passWith(0, {.samples = 4});
    attach(pass, 7, {Format::RGBA8UI, 4}, Load::Clear, Action::MultisampleResolve);  // Takes a program of the driver's.
    pass.threadgroupMemoryLength = 1024;
    const auto tiles = tilePipeline("", Format::Invalid, 4);
    const Pipeline draws = pipelineFor(pass);
    const KernelCommand command = encode(pass, [&](Encoder& encoder) {
                                      encoder.setRenderPipelineState(draws.get());
                                      drawTriangle(encoder);
                                      encoder.setRenderPipelineState(tiles.get());
                                      encoder.dispatchThreadsPerTile({8, 8});
                                  }).at(0);
    const auto localMemoryOf = [&](GpuAddress program) {
        // A program that never sets its local memory counts as having the default, so both ways of
        // saying that there is none compare equal.
        return registersAt(command, program).localMemory.value_or(SpecLM()).encode();
    };
    const RenderSteps steps = test::drawsOf(command);
    // The triangle, the tile dispatch, and the driver's own draw that resolves the integer
    // attachment.
    ASSERT_EQ(steps.size(), 3u);
    for (const test::RenderStep& step : steps) {
        EXPECT_EQ(localMemoryOf(step.state->vertexProgram()), SpecLM().encode());
        // A sample takes 8 bytes, 4 for each of the two attachments, and the 1024 bytes of
        // threadgroup memory come on top. A tile dispatch runs its function as a fragment program,
        // so the same expectation holds for all of the draws.
        EXPECT_EQ(localMemoryOf(step.state->fragmentProgram()),
                  LdShdrTransformFragment(8, 4, framebufferOf(pass)->tileWidth, framebufferOf(pass)->tileHeight, 1024)
                      .specLM);
    }
}

TEST_F(PassCommands, ATileProgramFindsItsIntersectionFunctionTables) {
    // The table is made for the fragment stage and by an ordinary draw pipeline, yet a tile
    // program has to be able to use it.
    const auto table = pipeline()->newIntersectionFunctionTableWithDescriptor({{1}}, NYQRenderStageFragment);
    const auto tiles = tilePipeline("buffers: [4]");
    const KernelCommand command = encode(passWith(0, {}), [&](Encoder& encoder) {
                                      encoder.setRenderPipelineState(tiles.get());
                                      encoder.setTileIntersectionFunctionTable(table.get(), 4);
                                      encoder.dispatchThreadsPerTile({8, 8});
                                  }).at(0);
    // Without this, two zeros would satisfy the comparison that follows.
    EXPECT_NE(table->gpuHandle(), 0u);
    EXPECT_EQ(registersAt(command, test::drawsOf(command).at(0).state->fragmentProgram()).pointer(0),
              table->gpuHandle());
}

// The table is changed between two dispatches of one encoder, and each dispatch must keep the
// addresses of its own moment. Slot 0 is written only after the table is bound, so the binding may
// not take a copy either.
TEST_F(PassCommands, ATileDispatchTakesAnArgumentTableAsItIsThen) {
    const auto pipeline = tilePipeline("buffers: [2, 0]");
    const auto table = device->newArgumentTableWithDescriptor({.maxBufferBindCount = 3}, nullptr);
    const auto body = [&](NYQ4RenderCommandEncoder& encoder) {
        encoder.setRenderPipelineState(pipeline.get());
        encoder.setArgumentTable(table.get(), NYQRenderStageTile);
        table->setAddress(0x1000, 0);
        for (const GpuAddress address : {0x2000, 0x3000}) {
            table->setAddress(address, 2);
            encoder.dispatchThreadsPerTile({8, 8});
        }
    };
    const KernelCommand command = encodeNewer(passWith(0, {}), body).at(0);
    const RenderSteps draws = test::drawsOf(command);
    // The program lists slot 2 before slot 0, and the registers follow the program's order. An
    // address takes two words, the low one first.
    EXPECT_THAT(uniformsOf(command, draws.at(0).state->fragmentProgram()), ElementsAre(0x2000, 0, 0x1000, 0));
    EXPECT_THAT(uniformsOf(command, draws.at(1).state->fragmentProgram()), ElementsAre(0x3000, 0, 0x1000, 0));
}

TEST_F(PassCommands, EveryBindingArrivesWhereTheProgramWantsItFromBothKindsOfTable) {
    constexpr uint32_t kSlots = 6;
    // The slots are out of order and have gaps, so an implementation that copied a table from its
    // start, or sorted the slots, would put something in the wrong place.
    const auto pipeline = tilePipeline("buffers: [5, 0, 3], textures: [{slot: 4}, {slot: 1}], samplers: [2, 5]");
    const auto table = device->newArgumentTableWithDescriptor({kSlots, kSlots, kSlots}, nullptr);
    std::vector<Ref<NYQBuffer>> buffers;
    std::vector<Ref<NYQTexture>> textures;
    std::vector<Ref<NYQSamplerState>> samplers;
    for (uint32_t slot = 0; slot < kSlots; ++slot) {
        buffers.push_back(newBuffer());
        // Each texture has its own width, and each sampler below its own clamp, so the descriptors
        // of two slots cannot be mistaken for one another.
        textures.push_back(device->newTextureWithDescriptor(plainTexture(Format::R8, 8 + slot, 8)));
        samplers.push_back(
            device->newSamplerStateWithDescriptor({.lodMinClamp = float(slot), .supportArgumentBuffers = true}));
        table->setAddress(buffers[slot]->gpuAddress(), slot);
        table->setTexture(textures[slot]->gpuResourceID(), slot);
        table->setSamplerState(samplers[slot]->gpuResourceID(), slot);
    }
    const auto pass = passWith(0, {});
    const auto classic = encode(pass, [&](Encoder& encoder) {
        encoder.setRenderPipelineState(pipeline.get());
        for (uint32_t slot = 0; slot < kSlots; ++slot) {
            encoder.setTileBuffer(buffers[slot].get(), 0, slot);
            encoder.setTileTexture(textures[slot].get(), slot);
            encoder.setTileSamplerState(samplers[slot].get(), slot);
        }
        encoder.dispatchThreadsPerTile({8, 8});
    });
    const auto newer = encodeNewer(pass, [&](NYQ4RenderCommandEncoder& encoder) {
        encoder.setRenderPipelineState(pipeline.get());
        encoder.setArgumentTable(table.get(), NYQRenderStageTile);
        encoder.dispatchThreadsPerTile({8, 8});
    });

    for (const KernelCommand& command : {classic.at(0), newer.at(0)}) {
        const auto registers = registersAt(command, test::drawsOf(command).at(0).state->fragmentProgram());
        EXPECT_THAT((std::array{registers.pointer(0), registers.pointer(2), registers.pointer(4)}),
                    ElementsAre(buffers[5]->gpuAddress(), buffers[0]->gpuAddress(), buffers[3]->gpuAddress()));
        // The descriptors lie in the table, before the addresses.
        struct Descriptors {
            TextureWords textures[2];
            uint64_t samplers[2];
        };
        // The first register's value was loaded from the address table, so its source address
        // marks where that table begins. Stepping back by the size of the struct reaches the
        // textures, followed by the samplers.
        const auto found = command.read<Descriptors>(registers.uniforms.at(0).address - sizeof(Descriptors));
        const auto wordOf = [](const auto& sampler) { return ZQVQ7TFamilySampler::implOf(*sampler).word(); };
        EXPECT_THAT(found.textures, ElementsAre(impl(textures[4]).readDescriptor, impl(textures[1]).readDescriptor));
        EXPECT_THAT(found.samplers, ElementsAre(wordOf(samplers[2]), wordOf(samplers[5])));
    }
}

// The dispatch needs less spill memory than the draw before it. The command has to keep the larger
// need, so a dispatch that simply wrote its own would lower the pool size for the draw.
TEST_F(PassCommands, ATileDispatchKeepsTheSpillOfEarlierDraws) {
    NYQRenderPipelineDescriptor descriptor;
    descriptor.vertexFunction = test::newFunction(
        R"({name: "v", type: Vertex, program: {spill_bytes: 4096, base_spill_bytes: 4096}})", device.get());
    const auto drawPipeline = device->newRenderPipelineStateWithDescriptor(descriptor, nullptr);
    const auto pipeline = tilePipeline();
    const auto spillOf = [&](bool draws, bool dispatches) {
        const auto body = [&](Encoder& encoder) {
            if (draws) {
                encoder.setRenderPipelineState(drawPipeline.get());
                encoder.drawPrimitives(NYQPrimitiveType::Triangle, 0, 3);
            }
            if (dispatches) {
                encoder.setRenderPipelineState(pipeline.get());
                encoder.dispatchThreadsPerTile({8, 8});
            }
        };
        return encode(passWith(0, {}), body).at(0).record<ZQVRenderCommandRec>().tiling.spill.idealPoolBytes;
    };
    // Makes sure that the two needs really differ; otherwise the next check would pass whichever
    // of them won.
    EXPECT_GT(spillOf(true, false), spillOf(false, true));
    EXPECT_EQ(spillOf(true, true), spillOf(true, false));
}

TEST_F(PassCommands, AFullScissorTableSplitsTileDispatches) {
    constexpr uint32_t kDispatches = 5000;
    // Shrinks the tables of a pass so that 5000 dispatches overflow the scissor table, and do so
    // only once.
    useSmallPassTables();
    const auto pipeline = tilePipeline();
    const auto commands = encode(passWith(0, {}), [&](Encoder& encoder) {
        encoder.setRenderPipelineState(pipeline.get());
        for (uint32_t index = 0; index < kDispatches; ++index) {
            encoder.dispatchThreadsPerTile({32, 32});
        }
    });
    ASSERT_EQ(commands.size(), 2u);
    size_t total = 0;
    for (const KernelCommand& command : commands) {
        uint32_t index = 0;
        for (const test::RenderStep& draw : test::drawsOf(command)) {
            // Every dispatch takes a scissor entry of its own, and the count starts again at 1 in
            // each command. A stale index carried over the split would show here at the second
            // command's first draw.
            ASSERT_EQ(draw.state->record<TableIndexRecord>().scissor, ++index);
            ASSERT_EQ(scissorOf(command, draw).x, 128u);
        }
        total += index;
    }
    // No dispatch may be lost or repeated where the commands meet.
    EXPECT_EQ(total, kDispatches);
}

TEST_F(PassCommands, ARateMapMovesATileRegionOnTheCPUOrAsksTheGPUTo) {
    // Layer 0 has full rate both ways, while layer 1 has half the rate horizontally, so the same
    // region covers different tiles in each.
    NYQRasterizationRateMapDescriptor rates{.screenSize = {kWidth, kHeight}, .layers = {{{1}, {1}}, {{0.5f}, {1}}}};
    NYQRenderPassDescriptor pass = passWith(0, {.layers = 2});
    pass.renderTargetArrayLength = 2;
    const auto pipeline = tilePipeline();
    const auto body = [&](Encoder& encoder) {
        encoder.setRenderPipelineState(pipeline.get());
        encoder.dispatchThreadsPerTile({32, 32}, {{0, 0}, {65, 8}});
    };
    const CompilerProbe probe;

    pass.rasterizationRateMap = device->newRasterizationRateMapWithDescriptor(rates);
    KernelCommand command = encode(pass, body).at(0);
    EXPECT_THAT(test::drawsOf(command).back().words, ElementsAre(kTileDraw, 3, 2, 0));
    // 65 pixels reach into 3 tiles of 32 on layer 0. At half rate they shrink to about 33, which
    // is 2 tiles. The 8 rows stay within one tile on both layers.
    EXPECT_THAT(regionsOf(command, test::drawsOf(command).back()).second, ElementsAre(3, 2, 1, 1));
    const ZQVRenderCommandRec record = command.record<ZQVRenderCommandRec>();
    EXPECT_EQ(record.tiling.rateTables[1] + bit(36), record.render.rateTables[1]);
    EXPECT_TRUE(command.canReach(record.render.rateTables[0]));
    EXPECT_EQ(command.read<uint64_t>(record.tiling.rateData) & command.read<uint64_t>(record.render.rateData), 2u);

    command = encode(pass, [&](Encoder& encoder) {
                  encoder.setRenderPipelineState(pipeline.get());
                  encoder.dispatchThreadsPerTile({32, 32}, {{0, 0}, {65, 8}}, 1);
              }).at(0);
    // Naming layer 1 leaves a single region, so its counts move to the first place and the second
    // region is empty.
    EXPECT_THAT(regionsOf(command, test::drawsOf(command).back()).second, ElementsAre(2, 0, 1, 0));

    // A mutable map can still change after encoding, so the CPU may not work out the region
    // itself. An extra draw of one vertex comes before the dispatch and gets a record that tells
    // it what to work out.
    rates.mutability = NYQRasterizationRateMapMutability::Mutable;
    pass.rasterizationRateMap = device->newRasterizationRateMapWithDescriptor(rates);
    command = encode(pass, body).at(0);
    const RenderSteps draws = test::drawsOf(command);
    ASSERT_EQ(draws.size(), 2u);
    EXPECT_EQ(draws[0].words[1], 1u);
    const auto patch = command.read<VRRPatchRecord>(registersAt(command, draws[0].state->vertexProgram()).pointer(0));
    // The 32 by 32 threads and tile, the origin and size of the region as the application gave
    // them, and UINT32_MAX in place of a layer, since none was named.
    EXPECT_THAT(test::wordsIn(patch.dispatch), ElementsAre(32, 32, 32, 32, 0, 0, 65, 8, UINT32_MAX));
    EXPECT_EQ(std::pair(patch.kind, patch.layerCount), std::pair(VRRPatchRecord::Kind::TileDispatch, 2u));
    // Both draws have to agree on the block: the first is told to write it and the second reads
    // its region from it.
    EXPECT_EQ(registersAt(command, draws[1].state->vertexProgram()).pointer(1), patch.target);
    // As encoded, both layers have 3 tiles of 32 pixels, so the half rate of layer 1 is not yet
    // applied.
    EXPECT_THAT(command.read<TileRegionBlock>(patch.target).xExtent, ElementsAre(96, 96));

    // The driver's programs for two regions, for a layer, and for a region in memory.
    std::vector<uint32_t> keys;
    for (const CompilerRequestRecord& request : probe.requests()) {
        if (request.token() == _ZQKStreamToken::TileDispatchVertex) {
            keys.push_back(request.key.at(2));
        }
    }
    // In the order of the three encodings above. Each asks for its own variant.
    EXPECT_THAT(keys, ElementsAre(1, 4, 2));
}

TEST_F(PassCommands, OnlyAnIntegerResolveEndsWithTheSoftwareProgram) {
    // The columns are the format, the action in the descriptor, the action set while encoding, and
    // whether a software resolve is expected. The late action counts only where the descriptor
    // says Unknown, so the first row still resolves although Store comes later.
    const std::tuple<Format, Action, Action, bool> cases[] = {
        {Format::RGBA8UI, Action::MultisampleResolve, Action::Store, true},
        {Format::RGBA8UI, Action::Unknown, Action::MultisampleResolve, true},
        {Format::RGBA8UI, Action::Unknown, Action::Store, false},
        {Format::RGBA8UI, Action::Store, Action::Store, false},
        {Format::RGBA8, Action::MultisampleResolve, Action::Store, false},
    };
    const sys::Recorder log;  // Of actions that come too late.
    for (const auto& [format, action, late, isInSoftware] : cases) {
        const auto decide = [&](Encoder& encoder) { encoder.setColorStoreAction(late, 0); };
        const KernelCommand command = encode(passWith(0, {format, 4}, Load::Clear, action), decide).at(0);
        const RenderSteps draws = test::drawsOf(command);
        // The pass itself draws nothing, so the flag doubles as the number of draws: one for the
        // software resolve or none.
        ASSERT_EQ(draws.size(), isInSoftware);
        if (isInSoftware) {
            EXPECT_THAT(draws[0].words, ElementsAre(kTileDraw, 3, 1, 0));
            // The driver's program has already written the result, so the end-of-tile program must
            // not store anything.
            EXPECT_EQ(
                storeMaskOf(command, command.record<ZQVRenderCommandRec>().render.common.endOfTile.program.program),
                0u);
        }
    }
}

TEST(PassRefusals, AListThatFillsAnywhereSplitsOrSkips) {
    runWithOptions<PassCommands>(bit(DeviceOption::enableZLSStall), [](PassCommands& fixture) {
        constexpr size_t kDispatches = 400;
        // An integer attachment that is resolved adds the driver's own draw at the end, so the
        // list can also fill there and not only during a dispatch.
        const auto pipeline = fixture.tilePipeline("", Format::RGBA8UI, 4);
        const auto pass = fixture.passWith(0, {Format::RGBA8UI, 4}, Load::Clear, Action::MultisampleResolve);
        const auto body = [&](Encoder& encoder) {
            encoder.setRenderPipelineState(pipeline.get());
            for (size_t index = 0; index < kDispatches; ++index) {
                encoder.dispatchThreadsPerTile({8, 8});
            }
        };
        // Small pool buffers make a pass need many of them, and each one takes up room in the
        // resource list.
        travikControl().poolBufferSize.fill(16384);
        bool hasSplit = false;
        bool hasSkipped = false;
        // Below the number of pools that every command sets up, a refusal is fatal.
        for (uint32_t capacity = 48; capacity >= 16; --capacity) {
            travikControl().resourceListCapacity = capacity;
            const auto commands = fixture.encode(pass, body);
            size_t draws = 0;
            bool skips = false;
            for (const KernelCommand& command : commands) {
                skips |= command.head().skip != 0;
                // The draws of a skipped command are left out, because the kernel is told not to
                // run them.
                draws += command.head().skip ? 0 : test::drawsOf(command).size();
            }
            // Either the refusal is admitted by a skip, or everything is there: 400 dispatches and
            // the final resolve. A command that runs with draws missing is the one outcome that is
            // not allowed.
            EXPECT_TRUE(skips || draws == kDispatches + 1) << capacity;
            hasSplit |= !skips && commands.size() > 1;
            hasSkipped |= skips;
        }
        // The range of capacities has to meet both outcomes; otherwise one of the two paths was
        // not exercised.
        EXPECT_TRUE(hasSplit && hasSkipped);
    });
}

// There are no expectations here; the test passes if the threads get through without a crash or a
// hang, and it is most telling under a race detector.
TEST_F(PassCommands, ThreadsBuildPassesOnOneDevice) {
    // No format is given, since the attachments of the passes vary from round to round.
    const auto pipeline = tilePipeline("", Format::Invalid);
    test::runOnThreads(8, [&](unsigned thread) {
        for (uint32_t round = 0; round < 20; ++round) {
            NYQRenderPassDescriptor pass;
            // The second slot moves with the thread and the round, so in 20 rounds each thread
            // goes through all eight layouts and meets those that the others are creating. When
            // the sum is a multiple of 8, both slots are the same one and the pass has a single
            // attachment.
            pass.colorAttachments[0] = pass.colorAttachments[(thread + round) % 8] = {
                {.texture = device->newTextureWithDescriptor(plainTexture(Format::RGBA8, 64, 64)),
                 .loadAction = Load::Clear}};
            const auto buffer = queue->commandBuffer();
            const auto encoder = buffer->renderCommandEncoderWithDescriptor(pass);
            encoder->setRenderPipelineState(pipeline.get());
            encoder->dispatchThreadsPerTile({8, 8});
            encoder->endEncoding();
            buffer->commit();
        }
    });
}

TEST_F(PassCommands, AnEmptyPassNeedsNoCompileAndNoAllocation) {
    const sys::ManualClock stopped;               // Every ten seconds, a device frees what it did not need meanwhile.
    travikControl().submissionObservers.clear();  // What they keep cannot be used again.
    NYQRenderPassDescriptor pass = passWith(0, {});
    attach(pass, kDepthAttachment, {Format::D16});
    // Counts only what encoding 16 passes allocates: the counter starts after the command buffer
    // exists and is read before the commit. Waiting until the device is idle lets it take back the
    // memory of these passes before the next call needs it.
    const auto allocationsOfPasses = [&] {
        const auto buffer = queue->commandBuffer();
        const test::AllocationCounter allocations;
        for (int index = 0; index < 16; ++index) {
            buffer->renderCommandEncoderWithDescriptor(pass)->endEncoding();
        }
        const uint64_t count = allocations.count();
        buffer->commit();
        sys::waitUntilIdle();
        return count;
    };
    // The first calls may compile programs and fill the pools. The measured call must find
    // everything in place, so the probe is also created only after them.
    for (int warmUp = 0; warmUp < 3; ++warmUp) {
        allocationsOfPasses();
    }
    const CompilerProbe probe;
    EXPECT_EQ(allocationsOfPasses(), 0u);
    EXPECT_TRUE(probe.requests().empty());
}

}  // namespace
}  // namespace ZQV
