// How the classic encoder's hardware passes begin, split and end.
#include "hardware/texture/zqvs_fast_clear.h"
#include "platform/system/recorder.h"
#include "platform/travik/commands/sync.h"
#include "platform/travik/trace.h"
#include "tests/render/render_fixture.h"
#include "texture/zqva_family_texture.h"

#include <gmock/gmock.h>
#include <nyxel/blit_encoder.h>
#include <nyxel/indirect_command.h>

namespace ZQV {
namespace {

using test::drawsOf;
using RenderPassLife = RenderTest;
using Reasons = std::vector<NYQRenderSplitReasons>;

// The lambda keeps a reference to reasons, so the vector must outlive the encoding. A split
// appends one entry, which lets a test compare both the number of splits and their causes, in
// order.
void recordSplits(NYQRenderCommandEncoder& encoder, Reasons& reasons) {
    encoder.addSplitHandler([&](NYQRenderCommandEncoder&, NYQRenderSplitReasons reason) { reasons.push_back(reason); });
}

// Index 0 of the aspects is depth and index 1 is stencil. The masked bit converts to true if it is
// set, whatever its position in the word.
bool storesDepth(const KernelCommand& command) {
    return recordOf(command).render.common.depthStencil.control & kDepthStencilAspects[0].store;
}

// Splits

TEST_F(RenderPassLife, ASplitHandlerDrawsWhereThereIsRoomAndNeverCostsTheApplicationsDraws) {
    // The same scenario runs twice: with a split that the application asks for, and with one
    // forced by a full resource list. The handler's own draw starts at vertex 100, so that it can
    // be told from the application's draws 1 and 2.
    NYQRenderPipelineDescriptor descriptor;
    descriptor.supportIndirectCommandBuffers = true;
    const auto state = pipeline("buffers: [0]", "", descriptor);
    const auto indirect = device->newIndirectCommandBufferWithDescriptor(
        {.commandTypes = NYQIndirectCommandTypeDraw, .inheritPipelineState = true, .inheritBuffers = true}, 1);
    // The list cannot hold the 64 buffers declared below on top of what the first draw needs, so
    // the isFull run overflows. The capacity is set before the command buffers of both runs are
    // made.
    travikControl().resourceListCapacity = 64;
    for (const bool isFull : {false, true}) {
        commandBuffer = queue->commandBuffer();
        const sys::Recorder log;
        int calls = 0;
        const Commands commands = encode(state, [&](Encoder& encoder) {
            encoder.addSplitHandler([&](Encoder& given, NYQRenderSplitReasons) {
                ++calls;
                // A fresh buffer needs an entry of its own in the resource list. With a full list
                // there is none left, and then the handler's draw has to be given up instead of
                // the pass.
                given.setVertexBuffer(newBuffer().get(), 0, 0);
                drawTriangle(given, 100);
                // A split requested inside a handler must not call the handler again, or this
                // would recurse without end. That calls stays at 1 proves it.
                given.insertSplit();
                if (isFull) {
                    // Indirect commands need room as well. Asking for them with a full list must
                    // not spoil the pass either.
                    given.executeCommandsInBuffer(*indirect, NYQRange{0, 1});
                }
            });
            drawTriangle(encoder, 1);
            for (int declared = 0; isFull && declared < 64; ++declared) {
                encoder.useResource(newBuffer().get(), NYQResourceUsageRead);
            }
            // With a full list the split has to come by itself, so it is requested only in the
            // other run.
            isFull ? void() : encoder.insertSplit();
            encoder.setVertexBuffer(newBuffer().get(), 0, 0);
            drawTriangle(encoder, 2);
        });
        EXPECT_EQ(calls, 1);
        std::vector<uint32_t> starts;
        for (const KernelCommand& command : commands) {
            // An overflowing command is marked to be skipped, which would lose the application's
            // draws with it. The split must therefore come before the list overflows.
            EXPECT_FALSE(command.head().skip);
            for (const RenderStep& draw : drawsOf(command)) {
                starts.push_back(draw.as<VDM::Draw>().vertexStart);
            }
        }
        // A full list loses draw 100 and nothing else: the starts are 1, 2 instead of 1, 100, 2.
        // The loss is logged, while the run with room stays silent.
        EXPECT_EQ(starts, isFull ? (std::vector<uint32_t>{1, 2}) : (std::vector<uint32_t>{1, 100, 2}));
        EXPECT_EQ(log.messages().empty(), !isFull);
    }
}

// A draw takes one table entry for each viewport. With one viewport the first pass holds 65,534
// draws. With two a pass holds 32,767, so that two passes together hold 65,534 again. The last
// command thus starts at the same draw in both runs, after one split or after two.
TEST_F(RenderPassLife, AFullScissorTableSplitsThePass) {
    const auto state = pipeline();
    const auto buffer = newBuffer();
    for (const uint32_t viewports : {1, 2}) {
        Reasons reasons;
        const Commands commands = encode(state, [&](Encoder& encoder) {
            recordSplits(encoder, reasons);
            encoder.setMeshBuffer(buffer.get(), 0, 0);
            encoder.setViewports(std::vector(viewports, NYQViewport{0, 0, kSize, kSize}));
            for (uint32_t draw = 0; draw < 70'000; ++draw) {
                // Neighbouring draws differ in their left edge, 1 or 2, so a draw cannot reuse the
                // entry of the one before it.
                encoder.setScissorRect({1 + draw % 2, 1, 50, 50});
                drawTriangle(encoder, draw);
            }
        });
        // The parentheses choose the constructor that repeats a value: one reason for one
        // viewport, two for two.
        EXPECT_EQ(reasons, Reasons(viewports, NYQRenderSplitScissorTableFull));
        const RenderStep first = drawsOf(commands.back())[0];
        const uint32_t start = first.as<VDM::Draw>().vertexStart;
        EXPECT_EQ(start, 65'534u);
        // The new table hands out index 1 first. Indices 1 to 65,534 are then exactly the entries
        // that the passes before it could use.
        EXPECT_EQ(first.state->record<TableIndexRecord>().scissor, 1);
        // The rectangle is written again into the new table. Draw 65,534 is even, so its left edge
        // is 1, and 1 + 50 gives 51. The edges are given as left, right, top and bottom.
        EXPECT_EQ(scissorOf(commands.back(), first), ScissorBits::make({1, 51, 1, 51}));
    }
}

// The same indexed draw stands on both sides of a split. The bindings, the inline bytes, the cull
// mode and the scissor are set just once, so the second draw has them only if the encoder carries
// them over.
TEST_F(RenderPassLife, ASplitKeepsAllStateAndStoresForTheContinuation) {
    const auto buffer = newBuffer();
    const auto indices = newBuffer();
    const uint32_t bytes[] = {0x600D};
    std::string order;
    const Commands commands = encode(pipeline("buffers: [0]", "buffers: [1]"), [&](Encoder& encoder) {
        encoder.addSplitHandler(
            [&](Encoder&, NYQRenderSplitReasons reasons) { order += "first" + std::to_string(reasons); });
        // Comparing the addresses shows that the handler is given the application's own encoder,
        // which lives on into the second half.
        encoder.addSplitHandler(
            [&](Encoder& given, NYQRenderSplitReasons) { order += &given == &encoder ? "second " : "?"; });
        encoder.setVertexBuffer(buffer.get(), 4, 0);
        encoder.setFragmentBytes(std::as_bytes(std::span(bytes)), 1);
        encoder.setCullMode(NYQCullMode::Front);
        encoder.setScissorRect({3, 3, 9, 9});
        encoder.drawIndexedPrimitives(NYQPrimitiveType::Triangle, 3, NYQIndexType::UInt16, *indices, 0);
        encoder.insertSplit();
        encoder.drawIndexedPrimitives(NYQPrimitiveType::Triangle, 3, NYQIndexType::UInt16, *indices, 0);
    });
    // Handlers run from the last one added to the first. The 8 is the reason given for an explicit
    // request.
    EXPECT_EQ(order, "second first8");
    ASSERT_EQ(commands.size(), 2u);

    const RenderStep before = drawsOf(commands[0])[0];
    const RenderStep after = drawsOf(commands[1])[0];
    // The fragment state words may differ between the halves and are left out. What the fragment
    // program finds through its registers is checked below instead. The other records must match
    // word for word.
    for (const auto& [header, words] : before.state->records) {
        if (header != FragmentStateWords::kHeader) {
            EXPECT_EQ(after.state->recordWords(header), words);
        }
    }
    // The offset of 4 is part of the pointer, so the split has to keep it together with the
    // buffer.
    EXPECT_EQ(registersAt(commands[1], after.state->vertexProgram()).pointer(0), buffer->gpuAddress() + 4);
    // The application has no buffer behind these bytes, so the value is read through the second
    // command's own pointer, which shows that the copy is reachable there. The fragment program
    // names just slot 1, and that lands in pointer 0.
    EXPECT_EQ(commands[1].read<uint32_t>(registersAt(commands[1], after.state->fragmentProgram()).pointer(0)), 0x600Du);
    // The second command needs its own entry for the buffer, although nobody binds it again after
    // the split.
    EXPECT_EQ(commands[1].usageOf(*buffer), kUsageRead);
    // The vertex stage goes on only when the fragments before the split are done.
    EXPECT_TRUE(std::ranges::any_of(commands[1].resources(), [&](const TravikResourceListEntry& entry) {
        // One common resource is enough to order the two commands: the first writes it in its
        // fragment stage and the second reads it.
        return (entry.usage & kUsageRead) && (commands[0].usageOf(entry.resourceID).value_or(0) & kUsageFragmentWrite);
    }));

    const auto first = recordOf(commands[0]).render;
    const auto second = recordOf(commands[1]).render;
    // The first half ends in the same way as a partial render, with one program for both cases, so
    // that the second half finds the contents it goes on with.
    EXPECT_EQ(first.common.endOfTile.program.program, first.partialEndOfTile.program.program);
    // The clears belong to the first half alone. In the second they would wipe out what the first
    // has drawn.
    EXPECT_TRUE(first.common.isContinued && !first.loadsAndStores && first.hasClears);
    EXPECT_TRUE(!second.common.isContinued && second.common.memoryFlag && !second.hasClears);
}

TEST_F(RenderPassLife, ASplitListsWhatWasDeclared) {
    std::vector<Ref<NYQBuffer>> buffers(20);
    std::ranges::generate(buffers, [&] { return newBuffer(); });
    const auto heap = device->newHeapWithDescriptor({MiB, NYQHeapType::Automatic, NYQResourceStorageModePrivate});
    const auto inHeap = heap->newBufferWithLength(4096, NYQResourceStorageModePrivate);
    const auto state = pipeline();
    // Everything is declared once, before the first draw. The texture barrier then splits the
    // pass, so the second command has to list the twenty buffers and the heap without being told
    // again.
    const auto declareAndSplit = [&](Encoder& encoder) {
        encoder.useHeap(heap.get());
        for (const Ref<NYQBuffer>& buffer : buffers) {
            encoder.useResource(buffer.get(), NYQResourceUsageWrite, NYQRenderStageFragment);
        }
        drawTriangle(encoder);
        encoder.textureBarrier();
        drawTriangle(encoder);
    };
    const Commands commands = encode(state, declareAndSplit);
    ASSERT_EQ(commands.size(), 2u);
    for (const KernelCommand& command : commands) {
        EXPECT_TRUE(command.usageOf(*inHeap));
        for (const Ref<NYQBuffer>& buffer : buffers) {
            // The buffers are declared as written, but they are listed as both read and written by
            // the fragment stage.
            EXPECT_EQ(command.usageOf(*buffer), kUsageFragmentReadWrite);
        }
    }

    // With room for half of them, the others must wait for the second command, which still has room for its draws.
    travikControl().resourceListCapacity = static_cast<uint32_t>(commands[0].resources().size() - buffers.size() / 2);
    commandBuffer = queue->commandBuffer();
    size_t listings = 0;
    for (const KernelCommand& command : encode(state, declareAndSplit)) {
        ASSERT_FALSE(command.head().skip);
        // The sum is 0 only until the first command has been counted. So the first command must be
        // without draws and later ones must have some, and this check has to stand before the
        // counting loop.
        EXPECT_EQ(drawsOf(command).empty(), listings == 0);
        for (const Ref<NYQBuffer>& buffer : buffers) {
            listings += command.usageOf(*buffer).has_value();
        }
    }
    // The sum over the commands must exceed ten, the share of the buffers for which the shortened
    // list was sized.
    EXPECT_GT(listings, buffers.size() / 2);
}

// The resource list and five pools are all made small at once. A draw carries its number in its
// start vertex, its inline bytes, its buffer and its scissor, so one that is lost, repeated, moved
// or wrongly bound shows up.
TEST_F(RenderPassLife, TinyListsAndPoolsLoseNoDrawAndNoResource) {
    constexpr uint32_t kDraws = 600;
    std::vector<Ref<NYQBuffer>> buffers(40);
    std::ranges::generate(buffers, [&] { return newBuffer(); });
    const auto state = pipeline("buffers: [0, 1]");
    // A pass with a single draw tells how many entries a command of this kind needs. It has to be
    // measured before the capacity is lowered.
    const size_t leastEntries = encode(state, [](Encoder& encoder) { drawTriangle(encoder); })[0].resources().size();

    // Eight spare entries are far fewer than the 40 buffers, so the list fills again and again
    // while the draws walk through them.
    travikControl().resourceListCapacity = static_cast<uint32_t>(leastEntries + 8);
    for (const Pool pool : {Pool::DrawStream, Pool::Arguments, Pool::StateLoad, Pool::Scissor, Pool::TableIndices}) {
        travikControl().poolBufferSize[toUnderlying(pool)] = 16384;
    }
    commandBuffer = queue->commandBuffer();
    const Commands commands = encode(state, [&](Encoder& encoder) {
        for (uint32_t draw = 0; draw < kDraws; ++draw) {
            // 250 words are 1,000 bytes for a draw, so a buffer of 16,384 bytes holds at most 16
            // such blocks.
            const std::vector<uint32_t> bytes(250, draw);
            encoder.setVertexBytes(std::as_bytes(std::span(bytes)), 1);
            // Four draws share a buffer before the next one is bound: draws 0 to 3 use the first
            // buffer, and draw 160 comes back to it, as 160 / 4 = 40.
            encoder.setVertexBuffer(buffers[draw / 4 % buffers.size()].get(), 0, 0);
            encoder.setScissorRect({1 + draw % 20, 1, 5, 5});
            drawTriangle(encoder, draw);
        }
    });

    // Guards the test itself: with few splits the checks below would prove little.
    EXPECT_GT(commands.size(), 10u);
    // Counts on through all the commands, so that the order of the draws is checked across the
    // splits and not just within a command.
    uint32_t next = 0;
    for (const KernelCommand& command : commands) {
        ASSERT_FALSE(command.head().skip);
        for (const RenderStep& draw : drawsOf(command)) {
            const auto registers = registersAt(command, draw.state->vertexProgram());
            ASSERT_EQ(draw.as<VDM::Draw>().vertexStart, next);
            // The last of the 250 words lies at 249 * 4 = 996, so reading it shows that the block
            // was copied to its end. The second buffer of the vertex program is found at pointer
            // 2.
            ASSERT_EQ(command.read<uint32_t>(registers.pointer(2) + 996), next);
            ASSERT_EQ(command.usageOf(*buffers[next / 4 % buffers.size()]), kUsageRead);
            // Draw 25 has 25 % 20 = 5, which gives the edges 6 and 11 from left to right, and 1
            // and 6 from top to bottom.
            ASSERT_EQ(scissorOf(command, draw), ScissorBits::make({1 + next % 20, 6 + next % 20, 1, 6}));
            ++next;
        }
    }
    EXPECT_EQ(next, kDraws);
}

TEST_F(RenderPassLife, AListTooSmallForAnyPassGivesOnlySkippedCommands) {
    const auto state = pipeline("buffers: [0]");
    const auto pass = plainPass();
    encode(state, [](Encoder& encoder) { drawTriangle(encoder); });
    // A split is no help here, since the next command meets the same limit of four entries. The
    // capacity is lowered after a normal pass has run.
    travikControl().resourceListCapacity = 4;
    commandBuffer = queue->commandBuffer();
    const uint32_t bytes[] = {1};
    // Created after the normal pass, so it collects just the messages of the pass with the short
    // list.
    const sys::Recorder recorder;
    const Commands commands = encode(pass, [&](Encoder& encoder) {
        encoder.setRenderPipelineState(state.get());
        encoder.setVertexBytes(std::as_bytes(std::span(bytes)), 0);
        drawTriangle(encoder);
    });
    for (const KernelCommand& command : commands) {
        EXPECT_TRUE(command.head().skip);
    }
    // A single matcher demands exactly one message, however many commands are skipped.
    EXPECT_THAT(recorder.messages(), testing::ElementsAre(testing::HasSubstr("more than the 4 resources")));
}

TEST_F(RenderPassLife, AFullTableDropsAPassThatCannotBeSplit) {
    const auto state = pipeline();
    // Memoryless contents cannot be stored at a split and loaded again after it. A pass with such
    // an attachment has no way to go on once its table is full.
    const auto pass = passWith(0, {.memoryless = true}, NYQLoadAction::Clear, NYQStoreAction::DontCare);
    // A table of full size would take all 2,000 scissors. The small pool buffer makes it fill
    // within this pass.
    travikControl().poolBufferSize[toUnderlying(Pool::Scissor)] = 16384;
    commandBuffer = queue->commandBuffer();
    const sys::Recorder recorder;
    const Commands commands = encode(pass, [&](Encoder& encoder) {
        encoder.setRenderPipelineState(state.get());
        for (uint32_t draw = 0; draw < 2000; ++draw) {
            encoder.setScissorRect({1 + draw % 2, 1, 50, 50});
            drawTriangle(encoder, draw);
        }
    });
    // No second command may appear, and the one that remains is skipped as a whole. It does not
    // run with just the draws that still fitted.
    ASSERT_EQ(commands.size(), 1u);
    EXPECT_TRUE(commands[0].head().skip);
    EXPECT_THAT(recorder.messages(), testing::ElementsAre(testing::HasSubstr("has filled its scissor")));
}

TEST_F(RenderPassLife, ATraceTellsOfBothHalvesOfASplit) {
    const auto state = pipeline();
    const auto pass = plainPass();
    std::vector<uint32_t> codes;
    travikControl().onTraceEvent = [&](const TravikTraceEvent& event) {
        // Other events are filtered out, so that they cannot disturb the expected order.
        if (event.code <= 4 || event.code == 196) {
            codes.push_back(event.code);
        }
    };
    // Tracing depends on this global word, which outlives the test. It is set back to 0 right
    // after the pass, so that later work is not traced into the local vector.
    globalGPUCommPage.traceWord = 1;
    encode(pass, [&](Encoder& encoder) {
        encoder.setRenderPipelineState(state.get());
        encoder.insertSplit();
    });
    globalGPUCommPage.traceWord = 0;
    EXPECT_EQ(codes, (std::vector<uint32_t>{0, 196, 1, 2, 0, 4, 1}));
}

// The block draws nothing, yet the end of this pass needs a draw of its own. The declared buffers
// have already filled the list, so a split has to make room for it, and the two halves then store
// depth in different places.
TEST_F(RenderPassLife, ASplitForTheSoftwareEndOfTileKeepsDepthOutOfItsResolveTarget) {
    using enum NYQStoreAction;
    NYQRenderPassDescriptor pass = passWith(0, {NYQPixelFormat::RGBA8UI, 4}, NYQLoadAction::Clear, MultisampleResolve);
    attach(pass, kDepthAttachment, {NYQPixelFormat::D32, 4}, NYQLoadAction::Clear, MultisampleResolve);
    std::vector<Ref<NYQBuffer>> buffers(40);
    std::ranges::generate(buffers, [&] { return newBuffer(); });
    // The attachments need entries as well, so a list of 40 cannot hold the 40 buffers and the end
    // of the pass together.
    travikControl().resourceListCapacity = 40;
    commandBuffer = queue->commandBuffer();
    const Commands commands = encode(pass, [&](Encoder& encoder) {
        for (const Ref<NYQBuffer>& buffer : buffers) {
            encoder.useResource(buffer.get(), NYQResourceUsageRead);
        }
    });

    ASSERT_EQ(commands.size(), 2u);
    const auto depthStoreOf = [](const KernelCommand& command) {
        return recordOf(command).render.common.depthStencil.aspects[0].store.address;
    };
    const auto addressOf = [](const auto& texture) {
        return ZQVQ7TFamilyTexture::implOf(*texture).getGPUVirtualAddress();
    };
    EXPECT_TRUE(drawsOf(commands[0]).empty());
    // The second half goes on with all the samples, so depth is stored in the multisampled texture
    // itself. Storing it resolved here would lose them.
    EXPECT_EQ(depthStoreOf(commands[0]), addressOf(pass.depthAttachment.texture));
    // This draw comes from the encoder, as the block makes none. Only this last half writes the
    // resolve target.
    EXPECT_EQ(drawsOf(commands[1]).size(), 1u);
    EXPECT_EQ(depthStoreOf(commands[1]), addressOf(pass.depthAttachment.resolveTexture));
}

TEST_F(RenderPassLife, ALateDepthResolveTargetReplacesThatOfTheDescriptor) {
    const NYQRenderPassDescriptor pass =
        passWith(kDepthAttachment, {NYQPixelFormat::D32, 4}, NYQLoadAction::Clear, NYQStoreAction::MultisampleResolve);
    NYQTextureDescriptor descriptor = plainTexture(NYQPixelFormat::D32, kWidth, kHeight);
    descriptor.textureType = NYQTextureType::Type2DArray;
    descriptor.arrayLength = 2;
    descriptor.usage = NYQTextureUsageRenderTarget;
    const auto pages = device->newHeapWithDescriptor({.size = MiB, .type = NYQHeapType::Sparse});
    const auto late = pages->newTextureWithDescriptor(descriptor);
    const sys::Recorder reports;
    const KernelCommand command = encode(pass, [&](Encoder& encoder) {
                                      encoder.setDepthResolveTexture(*late, 1, 0, 0, true);
                                      // Slice 2 does not exist in an array of two. The call has to
                                      // be reported and must leave slice 1, set just before, in
                                      // place.
                                      encoder.setDepthResolveTexture(*late, 2, 0, 0, true);
                                  }).at(0);
    EXPECT_THAT(reports.failures(), testing::ElementsAre(testing::HasSubstr("slice 2")));

    const Texture& layers = ZQVQ7TFamilyTexture::implOf(*late);
    // The two slices are equally large, so slice 1 begins at half the size of the texture.
    EXPECT_EQ(recordOf(command).render.common.depthStencil.aspects[0].store.address,
              layers.getGPUVirtualAddress() + layers.gpuSize / 2);
    EXPECT_EQ(command.usageOf(*late), 12u);
    // The memory of a sparse texture belongs to its heap, so the command has to list the heap's
    // resources in addition to the texture.
    pages->forEachResource(
        [&](const NYQResource& resource) { EXPECT_TRUE(command.usageOf(resource).value_or(0) & kUsageFragmentRead); });
}

TEST_F(RenderPassLife, APassHoldsWhatItsDescriptorNames) {
    NYQRenderPassDescriptor pass =
        passWith(0, {.samples = 4}, NYQLoadAction::Clear, NYQStoreAction::MultisampleResolve);
    pass.depthAttachment.texture = newTarget({.format = NYQPixelFormat::D32, .samples = 4, .memoryless = true});
    pass.visibilityResultBuffer = newBuffer();
    pass.rasterizationRateMap =
        device->newRasterizationRateMapWithDescriptor({.screenSize = {kWidth, kHeight}, .layers = {{{1}, {1}}}});
    // Weak references keep nothing alive, so they tell whether anybody else still does. They are
    // taken while the descriptor still holds the objects.
    const std::vector<WeakRef<NYQObject>> named{
        pass.colorAttachments[0].texture.get(), pass.colorAttachments[0].resolveTexture.get(),
        pass.depthAttachment.texture.get(), pass.visibilityResultBuffer.get(), pass.rasterizationRateMap.get()};
    commandBuffer->renderCommandEncoderWithDescriptor(pass)->endEncoding();
    // Drops the strong references of the descriptor. From here on the objects live only if the
    // encoding has taken references of its own.
    pass = {};
    // Set before the commit, so that the command buffer cannot complete and let go of the objects
    // before they are checked. The completions have to be released before the wait at the end,
    // which would otherwise not return.
    travikControl().holdCompletions();
    commandBuffer->commit();
    EXPECT_THAT(named, testing::Each(testing::Property(&WeakRef<NYQObject>::expired, false)));
    travikControl().releaseCompletions();
    commandBuffer->waitUntilCompleted();
}

TEST_F(RenderPassLife, AStoreOfAMemorylessAttachmentIsReported) {
    const sys::Recorder log;
    // The store action is left at its default, which stores. A memoryless attachment has nowhere
    // to store to, so this has to be reported.
    encode(passWith(0, {.memoryless = true}), [](Encoder&) {});
    EXPECT_THAT(log.failures(), testing::ElementsAre(testing::HasSubstr("attachment 0, which is memoryless")));
}

// Ordering

TEST_F(RenderPassLife, ABarrierIsAWordOrASplitOrNothing) {
    // A case holds the stages that come first, the stages that wait for them, the barrier words
    // expected in the stream and the expected reasons for splits. The scope stands last because
    // most cases can leave it at its default.
    struct Case {
        NYQRenderStages after, before;
        Words words;
        Reasons splits;
        NYQBarrierScope scope = NYQBarrierScopeBuffers;
    };
    const Case cases[] = {
        {NYQRenderStageVertex, NYQRenderStageVertex, {}, {16}, NYQBarrierScopeRenderTargets},
        {NYQRenderStageVertex, NYQRenderStageMesh | NYQRenderStageFragment, {0x21000960}, {}},
        {NYQRenderStageObject, NYQRenderStageFragment, {}, {}},
        {NYQRenderStageTile | NYQRenderStageVertex, NYQRenderStageVertex, {}, {16}},
        {NYQRenderStageFragment, 32, {}, {}},
    };
    for (const Case& each : cases) {
        Reasons splits;
        // Only the first command is examined. Where the barrier splits the pass, this half must
        // contain no barrier word, since the split has taken its place.
        const KernelCommand command = encode(plainPass(), [&](Encoder& encoder) {
            recordSplits(encoder, splits);
            encoder.memoryBarrierWithScope(each.scope, each.after, each.before);
        })[0];
        Words words;
        for (const RenderStep& step : test::stepsOfKind(test::walkRenderStream(command), RenderStep::Kind::Barrier)) {
            words.push_back(step.words[0]);
        }
        EXPECT_EQ(words, each.words);
        // The record gives the number of barriers separately from the stream, and the two have to
        // agree.
        EXPECT_EQ(recordOf(command).tiling.barrierCount, words.size());
        EXPECT_EQ(splits, each.splits);
    }

    Reasons splits;
    encode(plainPass(), [&](Encoder& encoder) {
        recordSplits(encoder, splits);
        encoder.textureBarrier();
    });
    // A texture barrier gives the same reason, 16, as the memory barriers above that end in a
    // split.
    EXPECT_EQ(splits, Reasons{16});

    // A pass that cannot be split does without, but its geometry stages still wait for each other.
    const Commands memoryless =
        encode(passWith(0, {.memoryless = true}, NYQLoadAction::Clear, NYQStoreAction::DontCare), [](Encoder& encoder) {
            encoder.textureBarrier();
            encoder.insertSplit();
            encoder.memoryBarrierWithScope(NYQBarrierScopeBuffers, NYQRenderStageVertex | NYQRenderStageFragment,
                                           NYQRenderStageVertex);
        });
    ASSERT_EQ(memoryless.size(), 1u);
    EXPECT_FALSE(memoryless[0].head().skip);
    // Of the three requests a single barrier is left. The texture barrier and the requested split
    // leave neither a second command nor a word of their own.
    EXPECT_EQ(recordOf(memoryless[0]).tiling.barrierCount, 1u);
}

TEST_F(RenderPassLife, TheHintOfLinearTexturesCountsWhatIsStillBound) {
    NYQTextureDescriptor descriptor = plainTexture(NYQPixelFormat::RGBA8, 64, 64);
    Ref<NYQTexture> tiled = device->newTextureWithDescriptor(descriptor);
    // A row of 64 texels at 4 bytes each takes the 256 bytes given here.
    const auto linear = newBuffer()->newTextureWithDescriptor(descriptor, 0, 256);
    const auto state = pipeline();
    // This command buffer retains nothing, so it does not keep the tiled texture alive after the
    // reset below. The encoder has to rely on what it noted when the texture was bound and must
    // not look at the texture again.
    commandBuffer = queue->commandBufferWithUnretainedReferences();
    const Commands commands = encode(state, [&](Encoder& encoder) {
        encoder.setFragmentTexture(linear.get(), 0);
        encoder.setFragmentTexture(tiled.get(), 1);
        tiled.reset();  // No draw uses it.
        encoder.insertSplit();
        // One more linear texture changes nothing as long as slot 1, carried over the split, still
        // counts as tiled.
        encoder.setFragmentTexture(linear.get(), 2);
        encoder.insertSplit();
        // Emptying slot 1 removes the last texture that is not linear. The command in which this
        // happens began with the slot filled, so the hint first appears in the next one.
        encoder.setFragmentTexture(nullptr, 1);
        encoder.insertSplit();
    });
    std::vector<uint32_t> hints;
    for (const KernelCommand& command : commands) {
        hints.push_back(recordOf(command).render.textureOrders[0]);
    }
    EXPECT_EQ(hints, (std::vector<uint32_t>{0, 0, 0, ZQV3DCommandRec::kLinearTexturesOnly}));
}

TEST_F(RenderPassLife, ASeparateResolveTakesTheFragmentFencesAndTheEndSample) {
    const std::array fences{device->newFence(), device->newFence()};
    const std::vector<uint16_t> waited{TravikFenceIndex(*fences[0])};
    const std::vector<uint16_t> updated{TravikFenceIndex(*fences[1])};
    const auto samples = device->newCounterSampleBufferWithLength(32, "", nullptr);
    // Storing the samples and also resolving them takes a second command here. Whatever has to
    // come after the fragments of the pass must move to that command.
    const auto pass = passWith(kDepthAttachment, {NYQPixelFormat::D32, 4}, NYQLoadAction::Clear,
                               NYQStoreAction::StoreAndMultisampleResolve);
    const Commands commands = encode(pass, [&](Encoder& encoder) {
        encoder.waitForFence(fences[0].get(), NYQRenderStageTile);
        encoder.updateFence(fences[1].get(), NYQRenderStageVertex | NYQRenderStageFragment);
        // A call that asks for no sample at all is refused. In the next call ~0u just leaves out
        // the two vertex samples.
        EXPECT_FALSE(encoder.setNYQCounterSampleLocationWithBuffer(samples.get(), ~0u, ~0u, ~0u, ~0u));
        EXPECT_TRUE(encoder.setNYQCounterSampleLocationWithBuffer(samples.get(), ~0u, ~0u, 2, 3));
    });
    ASSERT_EQ(commands.size(), 2u);
    using Lists = std::array<std::vector<uint16_t>, 4>;
    // List 1 takes the wait of the tile stage, list 2 the update after the vertex stage and list 3
    // the update after the fragments. The last of these belongs to the resolve: from the first
    // command it would let others read the resolve target before it is written.
    EXPECT_EQ(commands[0].fences(), (Lists{{{}, waited, updated, {}}}));
    EXPECT_EQ(commands[1].fences(), (Lists{{{}, {}, {}, updated}}));
    EXPECT_EQ(recordOf(commands[0]).tiling.counters.bufferId, UINT32_MAX);
    EXPECT_EQ(recordOf(commands[0]).render.common.counters.startIndex, 2u);
    // The start sample stays with the pass and the end sample moves to the resolve, so the span
    // from sample 2 to sample 3 covers both commands.
    const CounterSampleRec resolve = commands[1].record<ZQVFastRenderCommandRec>().common.counters;
    EXPECT_EQ(std::pair(resolve.startIndex, resolve.endIndex), std::pair(UINT32_MAX, 3u));
}

// The end

TEST(RenderDeferredEnd, UndecidedDepthIsStoredOnlyForAPassThatUsesIt) {
    // In this mode the fate of a depth attachment that need not be stored is left open until it is
    // known what is encoded next.
    runWithOptions<RenderTest>(DeviceOptions::kLoadStorePatchMode(LoadStorePatch::kStoreIfUsedNext), [](RenderTest& t) {
        const auto pass =
            t.passWith(kDepthAttachment, {NYQPixelFormat::D32}, NYQLoadAction::Clear, NYQStoreAction::DontCare);
        const auto other = t.passWith(kDepthAttachment, {NYQPixelFormat::D32});
        // The same pass comes before and after the other one, so that a decision which sticks from
        // an earlier turn would be noticed.
        for (const auto* next : {&pass, &other, &pass}) {
            t.commandBuffer->renderCommandEncoderWithDescriptor(pass)->endEncoding();
            t.commandBuffer->renderCommandEncoderWithDescriptor(*next)->endEncoding();
            const auto commands = t.submit();
            // The first command stores depth only if the pass after it uses the same attachment,
            // even though that pass begins with a clear.
            EXPECT_EQ(storesDepth(commands[0]), next == &pass);
            // The other pass asks for its store itself. The first kind has no successor when it
            // comes last, and so stores nothing.
            EXPECT_EQ(storesDepth(commands[1]), next == &other);
        }
        t.commandBuffer->renderCommandEncoderWithDescriptor(pass)->endEncoding();
        // Only the very next encoder counts. The blit settles the question, although a pass with
        // the same depth attachment follows it.
        t.commandBuffer->blitCommandEncoder()->endEncoding();
        t.commandBuffer->renderCommandEncoderWithDescriptor(pass)->endEncoding();
        EXPECT_FALSE(storesDepth(t.submit()[0]));
    });
}

TEST_F(RenderPassLife, WhatIsDeclaredClearedIsNotLoadedUnlessADrawHasReadIt) {
    const NYQStencilDescriptor equal{.stencilCompareFunction = NYQCompareFunction::Equal};
    // Less and Equal both compare with stored values, so a draw with this state needs the contents
    // of depth and of stencil.
    const auto readsBoth = device->newDepthStencilStateWithDescriptor(
        {.depthCompareFunction = NYQCompareFunction::Less, .frontFaceStencil = equal, .backFaceStencil = equal});
    auto pass = passWith(kDepthAttachment, {NYQPixelFormat::D32}, NYQLoadAction::Load);
    attach(pass, kStencilAttachment, {NYQPixelFormat::S8}, NYQLoadAction::Load);
    const auto state = pipelineFor(pass);
    // Pairs the index of an aspect with the method that declares it cleared.
    for (const auto& [cleared, declare] : {std::pair(0, &Encoder::setDepthCleared), {1, &Encoder::setStencilCleared}}) {
        for (const bool isRead : {false, true}) {
            const KernelCommand command = encode(pass, [&](Encoder& encoder) {
                encoder.setRenderPipelineState(state.get());
                // Without a state the first draw reads neither aspect. With one it reads the old
                // contents before the declaration comes, and then the load cannot be dropped any
                // more.
                encoder.setDepthStencilState(isRead ? readsBoth.get() : nullptr);
                drawTriangle(encoder);
                (encoder.*declare)();
                encoder.setDepthStencilState(readsBoth.get());
                drawTriangle(encoder);
            })[0];
            for (const int aspect : {0, 1}) {
                const uint64_t load = kDepthStencilAspects[aspect].load;
                // With stencil declared cleared and nothing read before, depth keeps its load and
                // stencil loses it. If the first draw has read, both keep theirs.
                EXPECT_EQ((recordOf(command).render.common.depthStencil.control & load) != 0,
                          isRead || aspect != cleared);
            }
        }
    }
}

TEST_F(RenderPassLife, MisuseEndsNothingTwiceAndLeaksNoBlock) {
    // The committed command buffer is kept under a second name, because its encoder infos are
    // asked for after submit().
    sys::Recorder system;
    const auto committed = commandBuffer =
        queue->commandBufferWithDescriptor({.errorOptions = NYQCommandBufferErrorOptionEncoderExecutionStatus});
    // A descriptor without attachments and without a size yields no encoder, only a report.
    EXPECT_FALSE(commandBuffer->renderCommandEncoderWithDescriptor({}));
    const auto encoder = commandBuffer->renderCommandEncoderWithDescriptor(plainPass());
    encoder->endEncoding();
    encoder->endEncoding();
    EXPECT_EQ(submit().size(), 1u);
    // Neither the refused encoder nor the second endEncoding may add an entry.
    EXPECT_EQ(committed->encoderInfos().size(), 1u);
    EXPECT_THAT(system.failures(), testing::ElementsAre(testing::HasSubstr("needs an attachment or a size"),
                                                        "endEncoding has already been called"));
    // One block of each kind is back in its cache. None would mean that it leaked, and more than
    // one that it was returned twice or that the refused encoder had taken its own.
    EXPECT_EQ(core.blocks.contexts.cachedCount(), 1u);
    EXPECT_EQ(core.blocks.framebuffers.cachedCount(), 1u);
}

TEST_F(RenderPassLife, AnEmptyPassThatClearsCompressedTargetsBecomesAFastClear) {
    NYQRenderPassDescriptor pass = passWith(0, {.compressed = true});
    attach(pass, 1, {NYQPixelFormat::R8, 1, 1, true});
    pass.visibilityResultBuffer = newBuffer();
    // An empty block is the condition for the fast path: the targets can then be cleared in memory
    // by draws of the encoder's own.
    const Commands commands = encode(pass, [](Encoder&) {});
    EXPECT_TRUE(recordOf(commands[0]).tiling.isFastClear);
    EXPECT_EQ(recordOf(commands[0]).render.visibilityBuffer, 0u);  // Unused, and so not listed.

    // The headers of both attachments, and then their texels by ascending size.
    const auto draws = drawsOf(commands[0]);
    ASSERT_EQ(draws.size(), 4u);
    const Texture& first = ZQVQ7TFamilyTexture::implOf(*pass.colorAttachments[0].texture);
    const Texture& second = ZQVQ7TFamilyTexture::implOf(*pass.colorAttachments[1].texture);
    // The R8 target is the smaller one, so its texels come before those of attachment 0, although
    // its header comes second.
    const GpuAddress destinations[] = {first.getMetadataGPUAddress(), second.getMetadataGPUAddress(),
                                       second.getGPUVirtualAddress(), first.getGPUVirtualAddress()};
    for (size_t draw = 0; draw < draws.size(); ++draw) {
        EXPECT_EQ(registersAt(commands[0], draws[draw].state->vertexProgram()).pointer(2), destinations[draw]);
    }
    EXPECT_EQ(draws[0].words, (Words{0x61C40000, 8, 1, 0}));

    // A requested split is enough to rule out the fast path, even if nothing is drawn. Both halves
    // have to be ordinary passes.
    for (const KernelCommand& half : encode(pass, [](Encoder& encoder) { encoder.insertSplit(); })) {
        EXPECT_FALSE(recordOf(half).tiling.isFastClear);
    }

    // A vertex clears two macroblocks of this format, and the last of three needs one too.
    NYQTextureDescriptor odd{.width = 48, .height = 16};
    odd.usage = NYQTextureUsageRenderTarget;
    pass = passWith(0, {});
    pass.colorAttachments[0].texture = device->newTextureWithDescriptor(odd);
    // Draw 0 clears the header and draw 1 the texels. Word 1 of a draw is its number of vertices.
    EXPECT_EQ(drawsOf(encode(pass, [](Encoder&) {})[0]).at(1).words[1], 2u);
}

/// A fast clear has no fragment phase.
TEST_F(RenderPassLife, AClearIsOnlyFastIfNobodyAsksWhenItsFragmentsRan) {
    const auto samples = device->newCounterSampleBufferWithLength(64, "", 0);
    NYQRenderPassDescriptor pass = passWith(0, {.compressed = true});
    // Sample 0 is requested in both cases and does not prevent a fast clear. Just the last index
    // changes, the one for the end of the fragments.
    for (const auto& [fragmentEnd, isFast] : {std::pair(NYQCounterDontSample, true), {1, false}}) {
        pass.sampleBufferAttachments[0] = {samples, 0, NYQCounterDontSample, NYQCounterDontSample, fragmentEnd};
        EXPECT_EQ(recordOf(encode(pass, [](Encoder&) {}).at(0)).tiling.isFastClear, isFast);
    }
}

TEST_F(RenderPassLife, AResolveTargetInLargeTilesIsClearedAsItWouldBeAlone) {
    // A tile of 32 by 32 texels at 4 bytes each fills the 4,096 bytes given for its data.
    const auto surface = PaneoCreate({{{.width = kWidth,
                                        .height = kHeight,
                                        .addressFormat = PaneoAddressFormat::Interchange,
                                        .compressionType = PaneoCompressionType::Interchange,
                                        .tileWidth = 32,
                                        .tileHeight = 32,
                                        .bytesPerTileData = 4096,
                                        .headerBytes = 512}}});
    NYQTextureDescriptor descriptor{.width = kWidth, .height = kHeight};
    descriptor.usage = NYQTextureUsageRenderTarget;
    const Ref<NYQTexture> tiled = device->newTextureWithDescriptor(descriptor, *surface, 0);
    const Texture& impl = ZQVQ7TFamilyTexture::implOf(*tiled);
    ASSERT_TRUE(impl.hasLargeTiles());

    /// The program, the threads and the arguments of each draw that writes to the target.
    const auto clearsIn = [&](const NYQRenderPassDescriptor& pass) {
        const KernelCommand command = encode(pass, [](Encoder&) {}).at(0);
        EXPECT_TRUE(recordOf(command).tiling.isFastClear);
        std::vector<std::tuple<uint64_t, uint32_t, Words>> clears;
        for (const RenderStep& draw : drawsOf(command)) {
            const auto registers = registersAt(command, draw.state->vertexProgram());
            // Pointer 2 is the destination of a clear. The filter drops the clears of other
            // textures, such as the multisampled source, which would differ between the passes
            // compared here.
            if (registers.pointer(2) == impl.getGPUVirtualAddress() ||
                registers.pointer(2) == impl.getMetadataGPUAddress()) {
                // The arguments are compared by their words. Their address may change from one
                // command to the next and says nothing about the clear.
                clears.emplace_back(registers.shaderAddress.value(), draw.words[1],
                                    test::wordsIn(command.read<FastClearArguments>(registers.pointer(0))));
            }
        }
        return clears;
    };
    NYQRenderPassDescriptor alone = passWith(0, {.compressed = true});
    alone.colorAttachments[0].texture = tiled;
    const auto expected = clearsIn(alone);
    // One clear for the header and one for the texels. This also keeps the comparison below from
    // passing with two empty lists.
    EXPECT_EQ(expected.size(), 2u);
    for (const NYQStoreAction action :
         {NYQStoreAction::MultisampleResolve, NYQStoreAction::StoreAndMultisampleResolve}) {
        NYQRenderPassDescriptor pass = passWith(0, {.samples = 4, .compressed = true}, NYQLoadAction::Clear, action);
        pass.colorAttachments[0].resolveTexture = tiled;
        EXPECT_EQ(clearsIn(pass), expected);
    }
}

TEST_F(RenderPassLife, OnlyTheVisibilityResultsInUseAreCleared) {
    NYQRenderPassDescriptor pass = plainPass();
    pass.visibilityResultBuffer = newBuffer();
    const auto state = pipeline();

    const auto idle = commandBuffer->renderCommandEncoderWithDescriptor(pass);
    idle->endEncoding();
    const KernelCommand unused = submit()[0];
    // Without a draw that writes results there is nothing to clear, and the buffer stays out of
    // the record.
    EXPECT_TRUE(drawsOf(unused).empty());
    EXPECT_EQ(idle->commandBatchIdOffset(), 1u);
    EXPECT_EQ(recordOf(unused).render.visibilityBuffer, 0u);

    // Vertex programs clear the results. They wait for what may have read the last ones, and for nothing else.
    const struct {
        NYQResourceOptions storage;
        NYQStages awaited;
        bool isReader;
    } cases[] = {{NYQResourceStorageModePrivate, NYQStageBlit, true},
                 {NYQResourceStorageModePrivate, NYQStageFragment, false},
                 {NYQResourceStorageModeShared, NYQStageBlit, false}};
    for (const auto& [storage, awaited, isReader] : cases) {
        NYQRenderPassDescriptor waiting = pass;
        waiting.visibilityResultBuffer = device->newBufferWithLength(4 * KiB, storage);
        const KernelCommand command = encode(waiting, [&](Encoder& encoder) {
            // The application makes only its fragments wait. The results are cleared in the vertex
            // stage, so such a barrier may have to hold back the clearing draws too.
            encoder.barrierAfterQueueStages(awaited, NYQStageFragment);
            encoder.setRenderPipelineState(state.get());
            encoder.setVisibilityResultMode(NYQVisibilityResultMode::Boolean, 8);
            drawTriangle(encoder);
        })[0];
        // Private results are read by copying them, so an awaited blit may be their reader. The
        // fragment stage is not taken for one, and shared results need no blit to be read.
        EXPECT_EQ((command.head().stages.work & kStageFragment) != 0, isReader);
    }

    // More slots than one buffer of the pool holds need a second draw.
    travikControl().poolBufferSize[toUnderlying(Pool::Visibility)] = 8200;
    for (const uint32_t slots : {1, 5000}) {
        const KernelCommand command = encode(pass, [&](Encoder& encoder) {
            encoder.setRenderPipelineState(state.get());
            for (uint32_t slot = 0; slot < slots; ++slot) {
                // The offsets start at 24 and not at 0, so a clear that simply began at the start
                // of the buffer would be noticed. 5,000 slots reach from 24 to 40,016.
                encoder.setVisibilityResultMode(NYQVisibilityResultMode::Boolean, 8 * (slot + 3));
                drawTriangle(encoder);
            }
        })[0];
        const auto list = clearedResultsOf(command);
        const std::set<uint32_t> cleared(list.begin(), list.end());
        for (const RenderStep& draw : drawsOf(command)) {
            if (!clearsVisibility(draw)) {
                const auto main = draw.state->record<ISPMainRecord>();
                ASSERT_EQ(main.control, 0xC200u);
                // A draw counts in results of 8 bytes and the list of cleared results in units of
                // 4, hence the factor 2. Offset 24 is query 3 in the draw and 6 in the list.
                ASSERT_TRUE(cleared.contains(2 * ISPMainRecord::VisQueryIndex.get(main.visibility)));
            }
        }
        // The exact number shows that no slot is cleared which the pass does not use.
        EXPECT_EQ(cleared.size(), slots);
        EXPECT_EQ(recordOf(command).render.visibilityBuffer, pass.visibilityResultBuffer->gpuAddress());
        EXPECT_TRUE(command.usageOf(*pass.visibilityResultBuffer));
    }
}

TEST_F(RenderPassLife, AResultIsClearedOnceAndWithoutItsNeighbours) {
    NYQRenderPassDescriptor pass = plainPass();
    pass.visibilityResultBuffer = newBuffer();
    const auto state = pipeline();
    const Commands commands = encode(pass, [&](Encoder& encoder) {
        encoder.setRenderPipelineState(state.get());
        // Offset 40 is used on both sides of the first split. Clearing it again in the second
        // command would wipe out what the first has counted.
        for (const uint64_t offset : {40, 40, 48}) {
            encoder.setVisibilityResultMode(NYQVisibilityResultMode::Counting, offset);
            drawTriangle(encoder);
            encoder.insertSplit();
        }
        encoder.setVisibilityResultMode(NYQVisibilityResultMode::Disabled, 0);
        drawTriangle(encoder);
    });
    std::vector<std::vector<uint16_t>> cleared;
    std::ranges::transform(commands, std::back_inserter(cleared), clearedResultsOf);
    // The numbers are offsets divided by 4: 40 gives 10 and 48 gives 12. The same number fills
    // both places of a pair, so no neighbouring result is named. The second command repeats a
    // result already cleared, and the last one uses none.
    EXPECT_EQ(cleared, (decltype(cleared){{10, 10}, {}, {12, 12}, {}}));
}

TEST_F(RenderPassLife, AResultMustLieInTheVisibilityBuffer) {
    constexpr uint64_t kLimit = 262'144;
    // A result takes 8 bytes: in a buffer of 64 bytes, offset 56 still fits and 64 does not. Apart
    // from the buffer's length, offsets must stay below 262,144, so 262,136 is the last one
    // accepted.
    const std::tuple<Ref<NYQBuffer>, uint64_t, bool> cases[] = {{nullptr, 0, false},
                                                                {newBuffer(64), 56, true},
                                                                {newBuffer(64), 64, false},
                                                                {newBuffer(), kLimit - 8, true},
                                                                {newBuffer(), kLimit, false}};
    for (const auto& [buffer, offset, exists] : cases) {
        NYQRenderPassDescriptor pass = plainPass();
        pass.visibilityResultBuffer = buffer;
        const sys::Recorder reports;
        const KernelCommand command = encode(pass, [&](Encoder& encoder) {
                                          encoder.setVisibilityResultMode(NYQVisibilityResultMode::Counting, offset);
                                      }).at(0);
        // The bool converts to the expected count: one failure for a refused offset and none for
        // an accepted one.
        EXPECT_EQ(reports.failures().size(), !exists) << offset;
        // A refused mode leaves the pass as if it used no visibility results at all.
        EXPECT_EQ(recordOf(command).render.visibilityBuffer != 0, exists) << offset;
    }
}

TEST(RenderWorkarounds, SamplingTheDepthAttachmentStallsAndStoresThroughTheBounceBuffer) {
    runWithOptions<RenderTest>(bit(DeviceOption::enableZLSStall) | bit(DeviceOption::depthSnapshot), [](RenderTest& t) {
        const auto pass = t.passWith(kDepthAttachment, {NYQPixelFormat::D32}, NYQLoadAction::Load);
        const auto state = t.pipelineFor(pass, "", "textures: [{slot: 0}]");
        const auto fence = t.commandBuffer->device()->newFence();
        for (const bool samples : {false, true}) {
            const auto commands = t.encode(pass, [&](NYQRenderCommandEncoder& encoder) {
                encoder.setRenderPipelineState(state.get());
                // The pipeline reads slot 0 in both turns. Only binding the pass's own depth
                // attachment there may trigger the workaround, so the turn without a texture
                // serves as the comparison.
                encoder.setFragmentTexture(samples ? pass.depthAttachment.texture.get() : nullptr, 0);
                encoder.updateFence(fence.get(), NYQRenderStageFragment);
                RenderTest::drawTriangle(encoder);
            });
            const auto draws = drawsOf(commands[0]);
            EXPECT_EQ(draws.back().words[0], samples ? 0x61C40900 : 0x61C40600);
            // When depth is sampled, a draw with another fragment program comes before the
            // application's draw. Otherwise the first and the last draw use the same program.
            EXPECT_EQ(draws.back().state->fragmentProgram() != draws[0].state->fragmentProgram(), samples);
            // The store through the bounce buffer adds a command of its own at the end. Without it
            // the render command is the last one.
            EXPECT_EQ(commands.back().head().kind, samples ? SegmentKind::FastRender : SegmentKind::Render);
            // The fence has to be updated by the last command, or whoever waits for it could read
            // depth before it has reached the attachment.
            EXPECT_EQ(commands.back().fences()[3], std::vector{TravikFenceIndex(*fence)});
        }
    });
}

}  // namespace
}  // namespace ZQV
