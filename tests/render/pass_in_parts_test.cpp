// What the parts of a pass decide together: whether it can be cut, and what it loads, stores, resolves and counts.
#include "platform/system/recorder.h"
#include "tests/render/pass_parts_fixture.h"

#include <gmock/gmock.h>
#include <nyxel/compute_encoder4.h>
#include <nyxel/residency_set.h>

#include <latch>
#include <thread>

namespace ZQV {
namespace {

using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using Load = NYQLoadAction;
using Store = NYQStoreAction;

constexpr uint32_t kResolvedDepth = kDepthAttachment;

// These tests divide one render pass in three ways: into suspended and resumed encoders, into
// sub-encoders of a parallel encoder, and through encodeMerged. They then read the resulting
// kernel commands to see which parts were joined, which were skipped, and what became of each
// attachment.
class PassInParts : public PassPartsTest {
public:
    static bool isSkipped(const KernelCommand& command) { return command.head().skip != 0; }

    /// S for stored, R for resolved, D for discarded.
    static std::string storesOf(const KernelCommand& command, uint32_t attachment) {
        using Word = AttachmentActionsWord;
        const uint64_t word = recordOf(command).render.common.attachmentActions;
        // Each test yields a count of 0 or 1, so a letter appears once or not at all, and in the
        // fixed order S, R, D. An attachment both stored and resolved gives "SR", one with no bit
        // set gives an empty string.
        return std::string(testBit(Word::kStored.get(word), attachment), 'S') +
               std::string(testBit(Word::kResolved.get(word), attachment), 'R') +
               std::string(testBit(Word::kDiscarded.get(word), attachment), 'D');
    }

    // An encoder without any dispatch is enough: it still becomes a command of its own, which the
    // expected command counts below include, and so it cuts a pass when it stands between two
    // parts.
    static void compute(NYQ4CommandBuffer& buffer) { buffer.computeCommandEncoder()->endEncoding(); }

    // Only the multisampled texture is memoryless. What the pass leaves behind is its resolve
    // texture, which attach creates in private storage.
    NYQRenderPassDescriptor memorylessPass() {
        return passWith(0, {.samples = 4, .memoryless = true}, Load::Clear, Store::MultisampleResolve);
    }
};

// Cuts

TEST_F(PassInParts, AResumedPartIsJoinedWhateverFollowsItInItsCommandBuffer) {
    // A memoryless pass makes joining mandatory, since a cut would have its parts skipped instead
    // of merely split into more commands.
    pass = memorylessPass();
    const auto heap = device->newCounterHeapWithDescriptor({NYQ4CounterHeapType::Timestamp, 1});
    const std::array named{newBuffer(), newBuffer()};
    // The test's own reference to the set ends with this lambda, while the buffers in it are
    // looked up only after the commit.
    const auto useSetOf = [&](NYQ4CommandBuffer& buffer, const auto& allocation) {
        const auto resident = device->newResidencySetWithDescriptor({});
        resident->addAllocation(allocation.get());
        resident->commit();
        buffer.useResidencySet(resident.get());
    };
    // Part 1 suspends here and part 2 resumes it in the next buffer, ahead of that buffer's
    // timestamp. Part 3 suspends after the timestamp and is resumed by part 4, while part 5 has no
    // options and is a pass of its own.
    addPart(kSuspending, 1);
    addBuffer([&](NYQ4CommandBuffer& buffer) {
        useSetOf(buffer, named[0]);
        drawPart(buffer, kResuming, 2);
        buffer.writeTimestampIntoHeap(heap.get(), 0);
        useSetOf(buffer, named[1]);
        drawPart(buffer, kSuspending, 3);
    });
    addBuffer([&](NYQ4CommandBuffer& buffer) {
        drawPart(buffer, kResuming, 4);
        drawPart(buffer, 0, 5);
    });
    const Commands commands = commitPending();
    // Five parts and a timestamp become four commands: 1 with 2, the timestamp without draws, 3
    // with 4, and 5 alone.
    EXPECT_THAT(drawNumbersOf(commands), ElementsAre(ElementsAre(1, 2), IsEmpty(), ElementsAre(3, 4), ElementsAre(5)));
    // Index 1 is left out because the timestamp's command holds no render pass.
    for (const size_t index : {0, 2, 3}) {
        EXPECT_FALSE(isSkipped(commands[index]));
        EXPECT_TRUE(recordOf(commands[index]).render.loadsAndStores);
    }
    for (const auto& buffer : named) {  // Whenever it was named, on both sides of the other work.
        // The first set is named before the resumed part and the second after the timestamp, yet
        // the joined pass and the timestamp's command must both reach the two buffers.
        EXPECT_TRUE(commands[0].canReach(buffer->gpuAddress()) && commands[1].canReach(buffer->gpuAddress()));
    }

    // A command buffer that begins again forgets what it never committed.
    const auto buffer = device->newCommandBuffer();
    // Each round leaves a suspended part followed by compute work. The first round is ended but
    // never committed, so the commit below must yield the 2 commands of the second round, not 4.
    for (int round = 0; round < 2; ++round) {
        buffer->beginCommandBufferWithAllocator(allocator.get());
        drawPart(*buffer, kSuspending, round);
        compute(*buffer);
        buffer->endCommandBuffer();
    }
    pending = {buffer};
    pass = plainPass();
    EXPECT_EQ(commitPending().size(), 2u);
}

TEST_F(PassInParts, WorkBetweenThePartsOfAMemorylessPassIsReported) {
    // Lives outside the loop, so the count at the end covers both rounds.
    const sys::Recorder log;
    for (const bool isBefore : {false, true}) {
        pass = memorylessPass();
        addBuffer([&](NYQ4CommandBuffer& buffer) {
            drawPart(buffer, kSuspending, 1);
            // The compute work ends the first buffer in one round and begins the second buffer in
            // the other. Either place lies between the two parts.
            isBefore ? void() : compute(buffer);
        });
        addBuffer([&](NYQ4CommandBuffer& buffer) {
            isBefore ? compute(buffer) : void();
            drawPart(buffer, kResuming, 2);
        });
        const Commands commands = commitPending();
        ASSERT_EQ(commands.size(), 3u);
        // The two halves of the pass are skipped, but the compute work between them still runs.
        EXPECT_TRUE(isSkipped(commands[0]) && !isSkipped(commands[1]) && isSkipped(commands[2]));
    }
    // Two rounds with two skipped parts each make 4 messages, one for each part.
    EXPECT_EQ(log.messages().size(), 4u);
    EXPECT_THAT(log.messages(), Each(HasSubstr("memoryless attachments cannot be cut")));
}

TEST_F(PassInParts, AMemorylessPassThatFillsItsTablesOrListIsReportedWhole) {
    // The x origin alternates between 1 and 2, so no draw can share the rectangle of the draw
    // before it. With two parts that is 66,000 changes of scissor in one pass.
    const auto fillScissors = [&](auto& encoder, uint32_t) {
        for (uint32_t number = 0; number < 33'000; ++number) {
            encoder.setScissorRect({1 + number % 2, 1, 7, 7});
            drawNumber(encoder, number);
        }
    };
    pass = memorylessPass();
    for (const bool isNewer : {false, true}) {
        const sys::Recorder log;
        const Commands commands = isNewer ? encodeMerged(2, fillScissors) : encodeParallel(2, fillScissors);
        // Every command has to be skipped, including those encoded before the tables were full,
        // because part of a memoryless pass would be of no use without the rest.
        EXPECT_TRUE(std::ranges::all_of(commands, isSkipped));
        EXPECT_THAT(log.messages(), Contains(HasSubstr("memoryless")));
    }

    attach(pass, kDepthAttachment, {NYQPixelFormat::D32, 4});
    // Takes the resolve texture out of the descriptor but keeps it alive, so that the encoder
    // first hears of it when its resource list is almost full.
    const auto target = std::exchange(pass.depthAttachment.resolveTexture, nullptr);
    travikControl().resourceListCapacity = 64;
    // The capacity is lowered first, so the buffer encoded into is one obtained under the new
    // limit.
    commandBuffer = queue->commandBuffer();
    const sys::Recorder log;
    const Commands commands = encode(pass, [&](Encoder& encoder) {
        // Stops with one place left. The late depth target then no longer fits, and the memoryless
        // colour attachment rules out going on in a second command with a fresh list.
        while (contextOf(encoder).resourceList.remaining() > 1) {
            encoder.useResource(newBuffer().get(), NYQResourceUsageRead);
        }
        encoder.setDepthResolveTexture(*target, 0, 0, 0);
    });
    ASSERT_EQ(commands.size(), 1u);
    EXPECT_TRUE(isSkipped(commands[0]));
    EXPECT_THAT(log.messages(), Contains(HasSubstr("A command needs more than the 64 resources")));
}

// Visibility

TEST_F(PassInParts, NoPartClearsWhatAnEarlierOneHasCounted) {
    pass.visibilityResultBuffer = newBuffer();
    // Result n is counted at byte offset 8 * n. The first part uses offset 8, the second uses
    // offsets 8 and 16, so they share one result.
    const auto count = [&](NYQ4CommandBuffer& buffer, NYQ4RenderEncoderOptions options, uint64_t results) {
        const auto encoder = buffer.renderCommandEncoderWithDescriptor(pass, options);
        for (uint64_t result = 1; result <= results; ++result) {
            encoder->setVisibilityResultMode(NYQVisibilityResultMode::Counting, 8 * result);
            drawNumber(*encoder, 1);
        }
        encoder->endEncoding();
    };
    for (const bool isCut : {false, true}) {
        addBuffer([&](NYQ4CommandBuffer& buffer) {
            count(buffer, kSuspending, 1);
            isCut ? compute(buffer) : void();
        });
        addBuffer([&](NYQ4CommandBuffer& buffer) {
            count(buffer, kResuming, 2);
            compute(buffer);
        });
        const Commands commands = commitPending();
        // Uncut, the joined pass and the final compute work make 2 commands. Cut, each part has
        // its own command followed by compute work, which puts the second part at index 2.
        ASSERT_EQ(commands.size(), isCut ? 4u : 2u);
        std::vector<uint16_t> cleared = clearedResultsOf(commands[0]);
        std::ranges::copy(isCut ? clearedResultsOf(commands[2]) : std::vector<uint16_t>(), std::back_inserter(cleared));
        // Offset 8 shows up as 2 and offset 16 as 4, each twice. A second pair of 2s would mean
        // that the resumed part wiped the count of the first part.
        EXPECT_THAT(cleared, ElementsAre(2, 2, 4, 4));
    }
}

// Stores

TEST_F(PassInParts, EachAttachmentTakesTheLastStoreActionOfAllParts) {
    // The action of the last part wins, even when it discards what an earlier part wanted stored.
    // Unknown is no decision, so in the third row from the top but one for Unknown the earlier
    // resolve stands.
    const struct {
        Store first, last;
        const char* stores;
    } cases[] = {
        {Store::DontCare, Store::Store, "S"},
        {Store::Store, Store::DontCare, "D"},
        {Store::MultisampleResolve, Store::Unknown, "R"},
        {Store::Unknown, Store::MultisampleResolve, "R"},
        {Store::MultisampleResolve, Store::DontCare, "D"},
        {Store::DontCare, Store::StoreAndMultisampleResolve, "SR"},
    };
    for (const auto& [first, last, stores] : cases) {
        for (const bool isCut : {false, true}) {
            SCOPED_TRACE(testing::Message() << &stores - &cases[0].stores << isCut);
            // Keeps the textures and resolve targets for both parts. The copies in pass differ in
            // their actions and, in one case, in the missing targets of the first part.
            NYQRenderPassDescriptor descriptor = passWith(0, {.samples = 4}, Load::Clear, first);
            attach(descriptor, kDepthAttachment, {NYQPixelFormat::D32, 4}, Load::Clear, first);
            pass = descriptor;
            if (first == Store::Unknown) {  // Then only the last part names the targets.
                pass.colorAttachments[0].resolveTexture = pass.depthAttachment.resolveTexture = nullptr;
            }
            addPart(kSuspending, 1);
            // Brings back resolve targets that may have been cleared for the first part, with the
            // same textures, so that the second part continues the same attachments.
            pass = descriptor;
            pass.colorAttachments[0].storeAction = pass.depthAttachment.storeAction = last;
            // Set for the last part alone, so finding Max in the command shows that the filter is
            // taken along with the deciding store action.
            pass.depthAttachment.depthResolveFilter = NYQMultisampleDepthResolveFilter::Max;
            addBuffer([&](NYQ4CommandBuffer& buffer) {
                isCut ? compute(buffer) : void();
                drawPart(buffer, kResuming, 2);
            });
            const Commands commands = commitPending();
            // The last command with a render pass does the storing: after a cut that is index 2,
            // behind the first part and the compute work, and otherwise the joined command at 0.
            const KernelCommand& storing = commands[isCut ? 2 : 0];
            EXPECT_EQ(storesOf(storing, 0), stores);
            EXPECT_EQ(storesOf(storing, kDepthAttachment), stores);
            if (stores == std::string("R")) {
                const DepthStencilWords& words = recordOf(storing).render.common.depthStencil;
                const Texture& target = impl(descriptor.depthAttachment.resolveTexture);
                // For a plain resolve, the depth store writes straight to the resolve texture, so
                // its address stands where that of the attachment would.
                EXPECT_EQ(words.aspects[0].store.address, target.gpuAddress());
                // The field holds the filter's value plus 1.
                EXPECT_EQ(DepthStencilWords::kDepthResolveFilter.get(words.control),
                          toUnderlying(NYQMultisampleDepthResolveFilter::Max) + 1);
                EXPECT_TRUE(storing.usageOf(*descriptor.colorAttachments[0].resolveTexture));
                EXPECT_TRUE(storing.usageOf(*descriptor.depthAttachment.resolveTexture));
            }
        }
    }
}

TEST_F(PassInParts, SubEncodersDecideInTheOrderOfTheirCreationAndTheParallelEncoderLast) {
    pass = passWith(0, {.samples = 4}, Load::Clear, Store::Unknown);
    attach(pass, 1, {.samples = 4}, Load::Clear, Store::Unknown);
    attach(pass, kDepthAttachment, {NYQPixelFormat::D32, 4}, Load::Clear, Store::Unknown);
    attach(pass, kStencilAttachment, {NYQPixelFormat::S8, 4}, Load::Clear, Store::Unknown);
    const auto parallel = commandBuffer->parallelRenderCommandEncoderWithDescriptor(pass);
    const std::array encoders{parallel->renderCommandEncoder(), parallel->renderCommandEncoder()};
    // The parallel encoder speaks first and encoder 1 before encoder 0, so going by the time of
    // the calls would give other results than going by rank.
    parallel->setColorStoreAction(Store::Store, 1);
    parallel->setDepthStoreAction(Store::Store);
    parallel->setStencilStoreAction(Store::DontCare);
    encoders[1]->setColorStoreAction(Store::Store, 0);
    encoders[0]->setColorStoreAction(Store::MultisampleResolve, 0);
    encoders[0]->setColorStoreAction(Store::MultisampleResolve, 1);
    encoders[1]->setDepthStoreAction(Store::MultisampleResolve);
    encoders[1]->setStencilStoreAction(Store::MultisampleResolve);
    for (const auto& encoder : encoders) {
        encoder->endEncoding();
    }
    parallel->endEncoding();
    const KernelCommand command = submit().at(0);
    // For colour 0, encoder 1 was created later and its Store beats the resolve that encoder 0
    // asked for afterwards. For colour 1, the parallel encoder's Store beats encoder 0.
    EXPECT_EQ(storesOf(command, 0) + storesOf(command, 1), "SS");
    // Both resolves of encoder 1 lose to the parallel encoder, whose Store and DontCare give "S"
    // for depth and "D" for stencil.
    EXPECT_EQ(storesOf(command, kDepthAttachment) + storesOf(command, kStencilAttachment), "SD");
}

// Four threads each decide one colour attachment through their own sub-encoder, while the main
// thread decides depth through the parallel encoder. A lost update shows as an attachment that
// does not end up stored.
TEST_F(PassInParts, ThreadsKeepEachOthersStoreActions) {
    constexpr uint32_t kThreads = 4;
    for (uint32_t index = 0; index < kThreads; ++index) {
        attach(pass, index, {}, Load::Clear, Store::Unknown);
    }
    attach(pass, kDepthAttachment, {NYQPixelFormat::D32}, Load::Load, Store::Unknown);
    // The draws need a pipeline that matches the four colour attachments and depth, and it is
    // built before any thread starts.
    plain = pipelineFor(pass);
    for (int round = 0; round < 20; ++round) {
        const auto parallel = commandBuffer->parallelRenderCommandEncoderWithDescriptor(pass);
        std::array<Ref<Encoder>, kThreads> encoders;
        std::ranges::generate(encoders, [&] { return parallel->renderCommandEncoder(); });
        {
            std::latch allRun(kThreads + 1);  // Else a thread that is quick would come before the next in every sense.
            std::vector<std::jthread> threads;
            for (uint32_t thread = 0; thread < kThreads; ++thread) {
                // The index is captured by value, since the loop variable has moved on by the time
                // the thread reads it.
                threads.emplace_back([&, thread] {
                    const auto& encoder = encoders[thread];
                    allRun.arrive_and_wait();
                    for (int repeat = 0; repeat < 20; ++repeat) {
                        // The repeats run from 0 to 19, so the last one is odd and leaves Store.
                        // If an earlier DontCare survived, the attachment would read "D".
                        encoder->setColorStoreAction(repeat % 2 ? Store::Store : Store::DontCare, thread);
                    }
                    encoder->setDepthCleared();
                    drawNumber(*encoder, thread);
                    encoder->insertSplit();
                    encoder->endEncoding();
                });
            }
            // The main thread is the fifth to arrive, so its depth calls overlap with the work of
            // the others. The threads are joined at the end of this scope, before the parallel
            // encoder ends.
            allRun.arrive_and_wait();
            for (int repeat = 0; repeat < 20; ++repeat) {
                parallel->setDepthStoreAction(Store::Store);
            }
        }
        parallel->endEncoding();
        const Commands commands = submit();
        // The splits spread a round over several commands, and the final one carries the store
        // actions of the whole pass.
        for (const uint32_t index : {0u, 1u, 2u, 3u, kDepthAttachment}) {
            ASSERT_EQ(storesOf(commands.back(), index), "S") << index;
        }
    }
}

TEST_F(PassInParts, ALateDontCareSparesTheSoftwareResolveAndTheFastClear) {
    // Both calls go to the same encoder, so the second replaces the first. The lambda draws
    // nothing itself, which means that any draw found later would belong to a resolve.
    const auto discard = [](auto& encoder, uint32_t = 0) {
        encoder.setColorStoreAction(Store::MultisampleResolve, 0);
        encoder.setColorStoreAction(Store::DontCare, 0);
    };
    for (const NYQPixelFormat format : {NYQPixelFormat::RGBA8UI, NYQPixelFormat::RGBA8}) {
        pass = passWith(0, {.format = format, .samples = 4, .compressed = true}, Load::Clear, Store::Unknown);
        // All three encodings are finished before the first check, because the list is built
        // before the loop runs.
        for (const Commands& commands : {encode(pass, [&](Encoder& encoder) { discard(encoder); }),
                                         encodeParallel(1, discard), encodeMerged(2, discard)}) {
            // A resolve done as separate work would show up as a second command or as a draw.
            ASSERT_EQ(commands.size(), 1u);
            EXPECT_FALSE(recordOf(commands[0]).tiling.isFastClear);
            EXPECT_THAT(test::drawsOf(commands[0]), IsEmpty());
        }
    }
}

TEST_F(PassInParts, ALateDontCareLeavesTheResolveTextureAlone) {
    pass = passWith(0, {.samples = 4}, Load::Clear, Store::Unknown);
    attach(pass, kDepthAttachment, {NYQPixelFormat::D32, 4}, Load::Clear, Store::Unknown);
    // Colour first asks for a resolve and then takes it back, while depth goes from undecided to
    // DontCare directly. Both have to end as "D", although a resolve texture is attached to each.
    const auto discard = [&](auto& encoder, uint32_t = 0) {
        drawNumber(encoder, 1);
        encoder.setColorStoreAction(Store::MultisampleResolve, 0);
        encoder.setColorStoreAction(Store::DontCare, 0);
        encoder.setDepthStoreAction(Store::DontCare);
    };
    for (const Commands& commands : {encode(pass, [&](Encoder& encoder) { discard(encoder); }),
                                     encodeParallel(1, discard), encodeMerged(1, discard), encodeMerged(2, discard)}) {
        ASSERT_EQ(commands.size(), 1u);  // Without the resolve of depth.
        EXPECT_EQ(storesOf(commands[0], 0) + storesOf(commands[0], kDepthAttachment), "DD");
    }
}

// Resolve targets

/// The same pass with its target in the descriptor, and with it set while the pass is open.
TEST_F(PassInParts, ALateResolveTargetIsDescribedInFull) {
    const sys::ManualClock stopped;  // Else programs that are not in use may be dropped.
    // Unknown and MultisampleResolve are both tried for colour, since a target may arrive before
    // anything has decided to resolve. Depth is tried with the resolve action only.
    for (const auto& [attachment, action] :
         {std::pair{0u, Store::Unknown}, {0, Store::MultisampleResolve}, {kResolvedDepth, Store::MultisampleResolve}}) {
        SCOPED_TRACE(testing::Message() << attachment << ' ' << int(action));
        const auto format = attachment == 0 ? NYQPixelFormat::RGBA8 : NYQPixelFormat::D32;
        pass = passWith(attachment, {format, 4, 3}, Load::Clear, action);
        multisampled = pipelineFor(pass);
        pass.renderTargetArrayLength = 3;
        NYQTextureDescriptor untracked = plainTexture(format, kWidth, kHeight);
        untracked.textureType = NYQTextureType::Type2DArray;
        untracked.arrayLength = 3;
        untracked.usage = NYQTextureUsageRenderTarget;
        // newTarget never asks for untracked hazards, so hasUntrackedAttachments on the late
        // command can only come from this target.
        untracked.resourceOptions = NYQResourceStorageModePrivate | NYQResourceHazardTrackingModeUntracked;
        const auto target = device->newTextureWithDescriptor(untracked);
        attachmentOf(pass, attachment).resolveTexture = target;
        pass.colorAttachments[0].yInvert = true;
        const auto expectedTable = framebufferOf(pass)->endOfTileArguments(Framebuffer::PassProgram::Main);
        sys::waitUntilIdle();  // Now its own store program is compiled.
        // Only the address is kept, as the framebuffer itself is gone after this statement. The
        // program has to outlive it for the comparison below, hence the stopped clock.
        const auto* program = &framebufferOf(pass)->getEOTProgramVariant(Framebuffer::PassProgram::Main);
        // A parallel encoder stores and resolves what stays undecided.
        const KernelCommand expected =
            encodeParallel(1, [&](Encoder& encoder, uint32_t) { drawNumber(encoder, 1); })[0];

        attachmentOf(pass, attachment).resolveTexture = nullptr;
        const auto framebuffer = framebufferOf(pass);
        // Compares addresses, not contents: without a resolve target, the framebuffer must already
        // use the very same program, so that setting the target later changes only its arguments.
        EXPECT_EQ(&framebuffer->getEOTProgramVariant(Framebuffer::PassProgram::Main), program);
        framebuffer->setResolveTarget(attachment, {AttachmentImage::of(*target, 0, 0, 0)});
        EXPECT_EQ(test::wordsIn(framebuffer->endOfTileArguments(Framebuffer::PassProgram::Main)),
                  test::wordsIn(expectedTable));
        const KernelCommand late = encodeParallel(1, [&](Encoder& encoder, uint32_t) {
            drawNumber(encoder, 1);
            attachment == 0 ? encoder.setColorResolveTexture(*target, 0, 0, 0, 0)
                            : encoder.setDepthResolveTexture(*target, 0, 0, 0);
        })[0];
        EXPECT_EQ(storesOf(late, attachment), storesOf(expected, attachment));
        EXPECT_TRUE(recordOf(late).tiling.hasUntrackedAttachments);
        // Three layers give one bit each, 0b111, although the target became known only after the
        // pass was opened.
        EXPECT_EQ(late.read<uint64_t>(recordOf(late).render.common.layerMask), 0b111u);
        // A target set late must be counted among the written ranges just like one from the
        // descriptor.
        EXPECT_EQ(late.writeRanges().size(), expected.writeRanges().size());
        EXPECT_EQ(test::wordsIn(recordOf(late).render.common.depthStencil),
                  test::wordsIn(recordOf(expected).render.common.depthStencil));
    }
}

TEST_F(PassInParts, TheCommandThatResolvesListsTheTargetOfAnyPart) {
    pass = passWith(0, {.samples = 4}, Load::Clear, Store::MultisampleResolve);
    const auto target = std::exchange(pass.colorAttachments[0].resolveTexture, nullptr);
    travikControl().resourceListCapacity = 64;
    commandBuffer = queue->commandBuffer();
    // With 64 the loop below adds nothing, as the list never has more room than its capacity. With
    // 1 it fills the list of the second encoder until a single place is left.
    for (const uint32_t room : {64, 1}) {
        const auto parallel = commandBuffer->parallelRenderCommandEncoderWithDescriptor(pass);
        const std::array encoders{parallel->renderCommandEncoder(), parallel->renderCommandEncoder()};
        drawNumber(*encoders[0], 1);
        drawNumber(*encoders[1], 2);
        // Separates draws 2 and 3, which are expected in different commands at the end.
        encoders[1]->textureBarrier();
        drawNumber(*encoders[1], 3);
        while (contextOf(*encoders[1]).resourceList.remaining() > room) {
            encoders[1]->useResource(newBuffer().get(), NYQResourceUsageRead);
        }
        // Set on the first encoder, although the resolve happens in the last command, whose list
        // belongs to the second encoder and may be nearly full by now.
        encoders[0]->setColorResolveTexture(*target, 0, 0, 0, 0);
        for (const auto& encoder : encoders) {
            encoder->endEncoding();
        }
        parallel->endEncoding();
        const Commands commands = submit();
        // The attachment is not memoryless here, so a full list may lead to another command and
        // nothing has to be skipped.
        EXPECT_TRUE(std::ranges::none_of(commands, isSkipped));
        EXPECT_EQ(storesOf(commands.back(), 0), "R");
        EXPECT_EQ(commands.back().usageOf(*target), kUsageFragmentReadWrite);
        std::vector<Words> numbers = drawNumbersOf(commands);
        // Commands without draws may appear among the others and are dropped, so that only the
        // order of the three draws counts.
        std::erase(numbers, Words{});
        EXPECT_THAT(numbers, ElementsAre(ElementsAre(1), ElementsAre(2), ElementsAre(3)));
    }
}

TEST_F(PassInParts, AResolveWithoutATextureIsReported) {
    // A default Target has one sample, so attach leaves the resolve texture null while the action
    // still asks for a resolve.
    pass = passWith(0, {}, Load::Clear, Store::MultisampleResolve);
    const auto draw = [&](auto& encoder, uint32_t = 0) { drawNumber(encoder, 1); };
    const sys::Recorder log;
    encode(pass, [&](Encoder& encoder) { draw(encoder); });
    encodeParallel(2, draw);
    encodeMerged(2, draw);
    // One failure for each of the three ways to encode, not one for each part.
    EXPECT_EQ(log.failures().size(), 3u);
    EXPECT_THAT(log.failures(), Each(HasSubstr("attachment 0, which has no resolve texture")));
}

// Loads

TEST_F(PassInParts, ALateClearSparesTheLoadUnlessAnEarlierPartNeedsIt) {
    attach(pass, kDepthAttachment, {NYQPixelFormat::D32}, Load::Load);
    const auto testsDepth = device->newDepthStencilStateWithDescriptor(
        {.depthCompareFunction = NYQCompareFunction::Less, .depthWriteEnabled = true});
    // When part 0 clears, nothing reads the old depth and the load can go. When part 1 clears,
    // part 0 has already tested against the loaded depth, so the load must stay.
    for (const uint32_t clearing : {0, 1}) {
        const Commands commands = encodeParallel(2, [&](Encoder& encoder, uint32_t part) {
            if (part == clearing) {
                encoder.setDepthCleared();
            }
            // Both parts compare with Less, so whichever runs before the clear really depends on
            // the stored depth.
            encoder.setDepthStencilState(testsDepth.get());
            drawNumber(encoder, part);
        });
        const uint64_t control = recordOf(commands.at(0)).render.common.depthStencil.control;
        EXPECT_EQ((control & kDepthStencilAspects[0].load) != 0, clearing == 1);
    }
}

}  // namespace
}  // namespace ZQV
