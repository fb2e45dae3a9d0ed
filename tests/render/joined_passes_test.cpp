// Passes that are encoded in parts, by sub-encoders or over several command buffers, and the newer and sampled
// encoders.
#include "platform/system/recorder.h"
#include "platform/travik/commands/sync.h"
#include "programs/function_tables/zqva_intersection_function_table.h"
#include "tests/indirect/command_fixture.h"
#include "tests/render/pass_parts_fixture.h"

#include <gmock/gmock.h>
#include <nyxel/argument_table.h>
#include <nyxel/indirect_command.h>
#include <nyxel/residency_set.h>

#include <set>
#include <thread>

namespace ZQV {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

// Both ways to encode a pass in parts

class JoinedPasses : public PassPartsTest, public testing::WithParamInterface<std::string> {
public:
    // The body is a generic lambda because the two ways hand it different encoder types. Every
    // parameter other than "Merged" goes to the parallel encoder, so a new way needs its own
    // branch here.
    Commands encodeParts(uint32_t count, auto body) {
        return GetParam() == "Merged" ? encodeMerged(count, body) : encodeParallel(count, body);
    }

    // Neighbouring numbers never share a rectangle, because x changes with every step. The first
    // 10000 numbers are all distinct: 5003 gives x = 1 + 3 = 4 and y = 1 + 50 = 51.
    static NYQScissorRect scissorNumber(uint32_t number) { return {1 + number % 100, 1 + number / 100 % 100, 7, 7}; }

    /// Each draw takes a scissor entry.
    void drawScissored(auto& encoder, uint32_t first, uint32_t count) {
        // The scissor is set before every draw and differs from the previous one, so no draw can
        // reuse its neighbour's entry. That makes the number of draws a measure of the table's
        // size.
        for (uint32_t number = first; number < first + count; ++number) {
            encoder.setScissorRect(scissorNumber(number));
            drawNumber(encoder, number);
        }
    }
};
// The parameter doubles as the test's name suffix and as the string that encodeParts compares, so
// the spelling matters in both places.
INSTANTIATE_TEST_SUITE_P(, JoinedPasses, testing::Values("Parallel", "Merged"),
                         [](const auto& info) { return info.param; });

// All three parts wait for the same fence, but each updates one of its own. The joined command has
// to merge these lists without repeating the shared wait.
TEST_P(JoinedPasses, ThreePartsBecomeOneCommandWithAllTheirFences) {
    const std::array fences{device->newFence(), device->newFence(), device->newFence()};
    const Commands commands = encodeParts(3, [&](auto& encoder, uint32_t part) {
        encoder.waitForFence(fences[0].get(), NYQRenderStageVertex);
        drawNumber(encoder, 10 * part);
        drawNumber(encoder, 10 * part + 1);
        encoder.updateFence(fences[part].get(), NYQRenderStageFragment);
    });
    ASSERT_THAT(drawNumbersOf(commands), ElementsAre(ElementsAre(0, 1, 10, 11, 20, 21)));
    EXPECT_TRUE(recordOf(commands[0]).render.loadsAndStores);
    // Equality, not a bit test: joining must leave no flag on the command besides the one for the
    // first command.
    EXPECT_EQ(commands[0].head().flags, ZQVStreamHardwareCommandRec::kFirstCommand);

    const auto id = [&](size_t index) { return TravikFenceIndex(*fences[index]); };
    // The first list holds vertex waits and the last fragment updates. Fence 0 is waited for three
    // times but is listed once, while the three different updates all survive.
    EXPECT_THAT(commands[0].fences(),
                ElementsAre(ElementsAre(id(0)), IsEmpty(), IsEmpty(), UnorderedElementsAre(id(0), id(1), id(2))));
}

// Each part numbers its own table entries from its own start, so joined draws are right only if
// their indices lead to the proper entries of the joined tables. The test follows the indices to
// the values instead of comparing the indices.
TEST_P(JoinedPasses, EveryDrawKeepsItsScissorAndDepthBias) {
    // Part n draws the numbers from kFirsts[n] up to, but not including, kFirsts[n + 1]: 3, 5000
    // and 3 draws. The large middle part pushes the last part's entries far into the tables.
    constexpr uint32_t kFirsts[] = {0, 3, 5003, 5006};
    const Commands commands = encodeParts(3, [&](auto& encoder, uint32_t part) {
        encoder.setDepthBias(float(part + 1), 0, 0);
        drawScissored(encoder, kFirsts[part], kFirsts[part + 1] - kFirsts[part]);
    });
    ASSERT_EQ(commands.size(), 1u);
    const GpuAddress biases = recordOf(commands[0]).render.common.depthBiasTable;
    uint32_t number = 0;
    for (const RenderStep& draw : test::drawsOf(commands[0])) {
        // The draws must come in encoding order, because the running number stands for both the
        // position and the expected scissor.
        const ScissorBits scissor = scissorOf(commands[0], draw);
        ASSERT_EQ(ScissorBits::kMin.get(scissor.x), scissorNumber(number).x) << number;
        ASSERT_EQ(ScissorBits::kMin.get(scissor.y), scissorNumber(number).y) << number;
        // The draw's state holds an index, not an address, so the entry lies that many records
        // after the start of the joined command's table.
        const GpuAddress bias = biases + draw.state->record<TableIndexRecord>().depthBias * sizeof(DepthBiasBits);
        // The constant is the part's number plus one, rebuilt from the draw number: draw 2 expects
        // 1, draw 3 expects 2 and draw 5003 expects 3.
        ASSERT_EQ(commands[0].read<DepthBiasBits>(bias).constant, 1 + (number >= 3) + (number >= 5003)) << number;
        ++number;
    }
    // The loop would also succeed on a stream that ends early, so the total is checked on its own.
    EXPECT_EQ(number, 5006u);
}

TEST_P(JoinedPasses, TheScissorTableTakes65535Entries) {
    // Each part also has the entry of the whole target.
    for (const uint32_t total : {65535u, 65536u}) {
        // With a total of 65535 the parts need 30000 + 1 and 35533 + 1 entries, which just fit one
        // table. One more draw makes 65536, and the second part must start another command.
        // Rectangles repeat after 10000 draws, but neighbours still differ, so every draw keeps
        // its entry.
        const Commands commands = encodeParts(
            2, [&](auto& encoder, uint32_t part) { drawScissored(encoder, 0, part == 0 ? 30000 : total - 30002); });
        EXPECT_EQ(commands.size(), total == 65535 ? 1u : 2u);
    }
}

// When a pass is cut between parts, the first group has to save its samples unresolved for the
// next group to load. The store actions of the pass, including a DontCare or a resolve, belong to
// the last group alone.
TEST_P(JoinedPasses, ACutStoresEverythingAndOnlyTheLastGroupTakesTheStoreActions) {
    for (const NYQStoreAction depthAction : {NYQStoreAction::DontCare, NYQStoreAction::MultisampleResolve}) {
        pass = passWith(0, {.samples = 4}, NYQLoadAction::Clear, NYQStoreAction::MultisampleResolve);
        attach(pass, kDepthAttachment, {NYQPixelFormat::D16, 4}, NYQLoadAction::Clear, depthAction);
        // Depth is written by every part, so the depth attachment carries contents across the cut.
        const auto writesDepth = device->newDepthStencilStateWithDescriptor({.depthWriteEnabled = true});
        const Commands commands = encodeParts(3, [&](auto& encoder, uint32_t part) {
            encoder.setDepthStencilState(writesDepth.get());
            drawNumber(encoder, part);
            if (part == 0) {
                // Joining part 1 is the first merge and succeeds; joining part 2 is the second and
                // fails. Parts 0 and 1 therefore share a command and part 2 gets its own.
                travikControl().fault(TravikFailure::ResidencySetMerge).failNth(2);
            }
        });
        ASSERT_THAT(drawNumbersOf(commands), ElementsAre(ElementsAre(0, 1), ElementsAre(2)));

        const ZQV3DCommandRec cut = recordOf(commands[0]).render;
        const ZQV3DCommandRec last = recordOf(commands[1]).render;
        // Aspect 0 is depth; its store bit is one among others in the control word, so it is
        // masked out before the test.
        const auto storesDepth = [](const ZQV3DCommandRec& record) {
            return bool(record.common.depthStencil.control & kDepthStencilAspects[0].store);
        };
        const DepthStencilWords::Aspect& cutDepth = cut.common.depthStencil.aspects[0];
        // The cut group stores depth in both rounds, even when the pass says DontCare, since the
        // last group still needs it.
        EXPECT_TRUE(cut.hasClears && cut.common.isContinued && storesDepth(cut));
        // The samples go back to where they are loaded from, so the next group finds them there
        // and not in a resolve target.
        EXPECT_EQ(cutDepth.store.address, cutDepth.load.address);
        // At a cut, the end of a tile does the same as a partial render: it stores what is there
        // and resolves nothing. The last group must differ, because it runs the colour resolve.
        EXPECT_EQ(cut.common.endOfTile.program.program, cut.partialEndOfTile.program.program);
        // A second clear would wipe out what the cut group stored.
        EXPECT_TRUE(!last.hasClears && !last.common.isContinued);
        EXPECT_NE(last.common.endOfTile.program.program, last.partialEndOfTile.program.program);
        EXPECT_EQ(storesDepth(last), depthAction != NYQStoreAction::DontCare);
    }
}

// A part that is split while being encoded has several commands. Its first does not join the
// previous part, but the next part may still join its last one: part 1 leaves 1 and 11 in separate
// commands, and part 2 follows 11.
TEST_P(JoinedPasses, ASplitPartBeginsAGroup) {
    const Commands commands = encodeParts(3, [&](auto& encoder, uint32_t part) {
        drawNumber(encoder, part);
        if (part == 1) {
            contextOf(encoder).splitIfPossible();
            drawNumber(encoder, 11);
        }
    });
    EXPECT_THAT(drawNumbersOf(commands), ElementsAre(ElementsAre(0), ElementsAre(1), ElementsAre(11, 2)));
}

// The parts' streams are linked into one, and an indirect execution leaves that stream for a
// while. The order of the numbers proves that control comes back to part 1 and then goes on to
// part 3's draw.
TEST_P(JoinedPasses, AnIndirectExecutionInTheMiddleIsFollowedAndReturns) {
    NYQRenderPipelineDescriptor descriptor;
    // The pipeline is inherited by the indirect commands, so it has to be one that supports them.
    // It replaces the fixture's before anything is encoded.
    descriptor.supportIndirectCommandBuffers = true;
    plain = pipeline("", "", descriptor);
    const auto indirect = device->newIndirectCommandBufferWithDescriptor(
        {.commandTypes = NYQIndirectCommandTypeDraw, .inheritPipelineState = true, .inheritBuffers = true}, 1);
    // The vertex start serves as the draw's number, so 77 shows up among the numbers of the
    // ordinary draws.
    indirect->indirectRenderCommandAtIndex(0)->drawPrimitives(NYQPrimitiveType::Triangle, 77, 3, 1, 0);
    const Commands commands = encodeParts(3, [&](auto& encoder, uint32_t part) {
        // Numbers start at 1 because 0 marks draws of the driver, which are taken out before the
        // comparison.
        drawNumber(encoder, part + 1);
        if (part == 1) {
            encoder.executeCommandsInBuffer(*indirect, NYQRange{0, 1});
        }
    });
    ASSERT_EQ(commands.size(), 1u);
    Words numbers = drawNumbersOf(commands)[0];
    std::erase(numbers, 0);  // The driver's own draws.
    EXPECT_THAT(numbers, ElementsAre(1, 2, 77, 3));
}

// An integer resolve is done by a draw of the driver at the end of the pass. In a joined pass it
// has to come once, after the last part, even though it was the first part that set the store
// action.
TEST_P(JoinedPasses, TheSoftwareEndOfTileFollowsTheLastPartOnly) {
    // The hardware cannot resolve integers.
    attach(pass = passWith(0, {.samples = 4}), 7, {NYQPixelFormat::RGBA8UI, 4}, NYQLoadAction::Clear,
           NYQStoreAction::Unknown);
    // The pipeline is made from the pass, so it has to wait until attachment 7 has been added.
    multisampled = pipelineFor(pass);
    const Commands commands = encodeParts(3, [&](auto& encoder, uint32_t part) {
        drawNumber(encoder, part + 1);
        if (part == 0) {
            encoder.setColorStoreAction(NYQStoreAction::MultisampleResolve, 7);
        }
    });
    // The final 0 is the resolving draw; the parts count from 1 so that it cannot be mistaken for
    // one of theirs.
    EXPECT_THAT(drawNumbersOf(commands), ElementsAre(ElementsAre(1, 2, 3, 0)));
}

// A command is skipped as a whole, so skipping part 1 takes the draw of part 0 with it once both
// share a command.
TEST_P(JoinedPasses, ASkippedPartSkipsItsGroup) {
    const Commands commands = encodeParts(2, [&](auto& encoder, uint32_t part) {
        drawNumber(encoder, part);
        if (part == 1) {
            contextOf(encoder).skipCommand();
        }
    });
    ASSERT_EQ(commands.size(), 1u);
    EXPECT_TRUE(commands[0].head().skip);
}

/// A scene whose every draw sets all of its state, so that it does not matter where the pass is cut.
class Scenes : public PassPartsTest {
public:
    // The number of draws is also the number of commands when a scene is cut after every draw, and
    // the number of parts when it is joined from single draws.
    static constexpr uint32_t kDraws = 6;

    /// What the GPU makes of a draw, whichever tables and commands it comes from.
    struct Drawn {
        // The draw's vertex start, which drawStep's numbering makes unique within a scene.
        uint32_t number;
        // State records by header, without those that seenIn removes. Indices into tables are
        // among the removed ones, as they may differ between equal scenes.
        std::map<uint32_t, Words> records;
        ScissorBits scissor;
        DepthBiasBits depthBias;
        // The address in the first buffer slot of the vertex program, which is 16 bytes further on
        // for each draw of a scene.
        GpuAddress buffer;
        // Counted from the start of the whole scene and not of the command, so that a cut does not
        // reset it.
        uint32_t barriersBefore;

        bool operator==(const Drawn&) const = default;
    };
    // What must be equal for two encodings of one scene. Starts are gathered over all commands and
    // ends are kept from the last command only, so a cut that starts sampling twice, or ends it
    // too early, shows up as a difference.
    struct Seen {
        std::vector<Drawn> draws;
        std::vector<uint16_t> clearedResults;
        // Sets, because every command of a cut scene may repeat the same fences.
        std::set<uint16_t> waits, updates;
        std::vector<uint32_t> startSamples, lastEndSamples;
        std::vector<uint32_t> startTimestamps, lastEndTimestamps;

        void expect(const Seen& expected) const {
            // Everything but the draws is compared through this tuple of references. A field added
            // to Seen has to be added here too, or its differences go unnoticed.
            const auto rest = [](const Seen& seen) {
                return std::tie(seen.clearedResults, seen.waits, seen.updates, seen.startSamples, seen.lastEndSamples,
                                seen.startTimestamps, seen.lastEndTimestamps);
            };
            EXPECT_TRUE(draws == expected.draws);
            EXPECT_EQ(rest(*this), rest(expected));
        }
    };

    // The members below are already initialised when this body runs, so their buffers can go into
    // the residency set. The newer encoder is given only addresses, hence it is the set that makes
    // these buffers resident for it.
    Scenes() {
        pass.visibilityResultBuffer = newBuffer();
        plain = pipeline("buffers: [0]");
        resident->addAllocation(vertices.get());
        resident->addAllocation(pass.visibilityResultBuffer.get());
        resident->commit();
    }

    // Encodes one draw with all of its state through either kind of encoder. Both branches must
    // lead to the same draw, since the test compares classic scenes with newer ones.
    void drawStep(auto& encoder, uint32_t number) {
        // The parameter is a reference, and is_base_of_v is false for reference types, so the
        // reference is removed first.
        constexpr bool kClassic =
            std::is_base_of_v<NYQRenderCommandEncoder, std::remove_reference_t<decltype(encoder)>>;
        encoder.setScissorRect({1 + number, 2, 30, 40});
        encoder.setDepthBias(float(number + 1), 0, 0);
        encoder.setCullMode(number % 2 ? NYQCullMode::Front : NYQCullMode::Back);
        encoder.setStencilReferenceValue(number);
        // Offsets alternate between 8 and 16, so each result is used by several draws that can
        // land in different commands. It must still be cleared just once.
        encoder.setVisibilityResultMode(NYQVisibilityResultMode::Counting, 8 * (number % 2 + 1));
        // Each step waits for one fence and updates another, so every command of a cut scene has
        // both, and their sets stay the same.
        encoder.waitForFence(waited.get(), NYQRenderStageVertex);
        if constexpr (kClassic) {
            encoder.setVertexBuffer(vertices.get(), 16 * number, 0);
            encoder.memoryBarrierWithScope(NYQBarrierScopeBuffers, NYQRenderStageVertex, NYQRenderStageVertex);
        } else {
            // The starting timestamps come before the first draw: entry 0 for the vertex stage and
            // entry 2 for the fragment stage. The last step adds 1 and 3 after its draw.
            if (number == 0) {
                encoder.writeTimestampWithGranularity({}, NYQRenderStageVertex, *heap, 0);
                encoder.writeTimestampWithGranularity({}, NYQRenderStageFragment, *heap, 2);
            }
            // The same table is changed for every draw, at the same 16-byte steps as the classic
            // branch's buffer offsets, so both give equal addresses.
            table->setAddress(vertices->gpuAddress() + 16 * number, 0);
            encoder.setArgumentTable(table.get(), NYQRenderStageVertex);
            encoder.barrierAfterEncoderStages(NYQStageVertex, NYQStageVertex, 0);
        }
        drawNumber(encoder, number);
        encoder.updateFence(updated.get(), NYQRenderStageFragment);
        if constexpr (!kClassic) {
            if (number + 1 == kDraws) {
                encoder.writeTimestampWithGranularity({}, NYQRenderStageVertex, *heap, 1);
                encoder.writeTimestampWithGranularity({}, NYQRenderStageFragment, *heap, 3);
            }
        }
    }

    // Rebuilds the scene from the finished commands: it walks each stream, resolves each draw's
    // table indices through that command's own tables, and gathers fences, samples and timestamps
    // by the rules of Seen.
    static Seen seenIn(const Commands& commands) {
        Seen seen;
        // Declared outside the loop so that the count runs on from one command to the next.
        uint32_t barriers = 0;
        for (const KernelCommand& command : commands) {
            const auto [tiling, render] = recordOf(command);
            for (const RenderStep& step : test::walkRenderStream(command)) {
                barriers += step.kind == RenderStep::Kind::Barrier;
                // Barriers are counted before this test, because the step that is skipped here may
                // be one. Draws that clear visibility results are left out too; clearedResultsOf
                // covers them.
                if (!step.isDraw() || clearsVisibility(step)) {
                    continue;
                }
                // A copy, taken before the record is erased below. The values it points to are
                // compared in its place.
                const auto indices = step.state->record<TableIndexRecord>();
                Drawn drawn{.number = step.as<VDM::Draw>().vertexStart,
                            .records = step.state->records,
                            .scissor = scissorOf(command, step),
                            .depthBias = command.read<DepthBiasBits>(render.common.depthBiasTable +
                                                                     indices.depthBias * sizeof(DepthBiasBits)),
                            .buffer = registersAt(command, step.state->vertexProgram()).pointer(0),
                            .barriersBefore = barriers};
                // Index 3 in one command can be index 0 in another for the same scissor, so the
                // raw indices would make equal scenes look different.
                drawn.records.erase(TableIndexRecord::kHeader);
                drawn.records.erase(FragmentStateWords::kHeader);
                seen.draws.push_back(std::move(drawn));
            }
            std::ranges::copy(clearedResultsOf(command), std::back_inserter(seen.clearedResults));
            const auto fences = command.fences();
            // List 0 has the vertex waits and list 3 the fragment updates, the two that drawStep
            // makes use of.
            seen.waits.insert(fences[0].begin(), fences[0].end());
            seen.updates.insert(fences[3].begin(), fences[3].end());
            // Cleared for each command, so that only the last command's ends remain after the
            // loop.
            seen.lastEndSamples.clear();
            for (const CounterSampleRec& samples : {tiling.counters, render.common.counters}) {
                // A command that starts no samples is passed over, but an end is recorded even if
                // it is none. A last command that fails to end the samples is thus seen.
                samples.startIndex != CounterSampleRec::kNone ? seen.startSamples.push_back(samples.startIndex)
                                                              : void();
                seen.lastEndSamples.push_back(samples.endIndex);
            }
            seen.lastEndTimestamps.clear();
            const auto timestamps = command.timestamps();
            // The lists are vertex start, vertex end, fragment start and fragment end. Taking them
            // in this order gives starts of 0 and 2 and ends of 1 and 3 for a whole scene.
            for (const auto& [list, indices] :
                 {std::pair(0, &seen.startTimestamps), std::pair(1, &seen.lastEndTimestamps),
                  std::pair(2, &seen.startTimestamps), std::pair(3, &seen.lastEndTimestamps)}) {
                std::ranges::transform(timestamps[list], std::back_inserter(*indices),
                                       &TimestampRecord::Entry::sampleIndex);
            }
        }
        // A list of one result is drawn as two.
        const auto repeated = std::ranges::unique(seen.clearedResults);
        // Only neighbours are collapsed: 2, 2, 4, 4 becomes 2, 4, while 2, 4, 2, 4 stays as it is
        // and reveals a result that was cleared a second time.
        seen.clearedResults.erase(repeated.begin(), repeated.end());
        return seen;
    }

    const Ref<NYQBuffer> vertices = newBuffer();
    const Ref<NYQFence> waited = device->newFence();
    const Ref<NYQFence> updated = device->newFence();
    const Ref<NYQ4CounterHeap> heap = device->newCounterHeapWithDescriptor({NYQ4CounterHeapType::Timestamp, 4});
    const Ref<NYQ4ArgumentTable> table = device->newArgumentTableWithDescriptor({.maxBufferBindCount = 1}, nullptr);
    const Ref<NYQResidencySet> resident = device->newResidencySetWithDescriptor({});
};

// One scene is encoded whole, cut after every draw and joined from single draws, by both kinds of
// encoder. The whole one is checked against fixed values and then serves as the measure for the
// rest.
TEST_F(Scenes, LookTheSameWholeAndCutAndJoined) {
    newerQueue->addResidencySet(resident.get());
    const auto encodeNewer = [&](bool splits) {
        return encodeMerged(1, [&](auto& encoder, uint32_t) {
            for (uint32_t number = 0; number < kDraws; ++number) {
                drawStep(encoder, number);
                // The fragment barrier cannot be met inside a hardware pass, so it cuts there.
                // None follows the last draw, as that would leave an empty command behind and
                // break the count.
                if (splits && number + 1 != kDraws) {
                    encoder.barrierAfterEncoderStages(NYQStageFragment, NYQStageFragment, 0);
                }
            }
        });
    };
    const Seen whole = seenIn(encodeNewer(false));
    EXPECT_THAT(whole.startTimestamps, ElementsAre(0, 2));
    EXPECT_THAT(whole.lastEndTimestamps, ElementsAre(1, 3));
    const Commands cut = encodeNewer(true);
    EXPECT_EQ(cut.size(), kDraws);
    seenIn(cut).expect(whole);
    const auto merged = encodeMerged(kDraws, [&](auto& encoder, uint32_t number) { drawStep(encoder, number); });
    EXPECT_EQ(merged.size(), 1u);
    seenIn(merged).expect(whole);

    // The classic encoder also samples counters.
    const auto samples = device->newCounterSampleBufferWithLength(32, "", nullptr);
    // Set only now, after the newer encodings. Indices 0 and 1 are the start and end of the vertex
    // stage, 2 and 3 those of the fragment stage.
    pass.sampleBufferAttachments[0] = {samples, 0, 1, 2, 3};
    const auto encodeOne = [&](bool splits) {
        return encode(pass, [&](Encoder& encoder) {
            for (uint32_t number = 0; number < kDraws; ++number) {
                drawStep(encoder, number);
                if (splits && number + 1 != kDraws) {
                    encoder.insertSplit();
                }
            }
        });
    };
    const Seen expected = seenIn(encodeOne(false));
    // Only the draws are compared across the two kinds of encoder: one scene has timestamps and
    // the other has counter samples.
    EXPECT_TRUE(expected.draws == whole.draws);
    // The byte offsets 8 and 16 are reported as results 2 and 4, in units of four bytes.
    EXPECT_THAT(expected.clearedResults, ElementsAre(2, 4));
    EXPECT_THAT(expected.startSamples, ElementsAre(0, 2));
    EXPECT_THAT(expected.lastEndSamples, ElementsAre(1, 3));

    const Commands split = encodeOne(true);
    EXPECT_EQ(split.size(), kDraws);
    seenIn(split).expect(expected);

    for (const bool isCut : {false, true}) {
        const Commands joined = encodeParallel(kDraws, [&](Encoder& encoder, uint32_t number) {
            drawStep(encoder, number);
            if (isCut && number == 0) {  // The first to join is the second part.
                travikControl().fault(TravikFailure::ResidencySetMerge).failNth(2);
            }
        });
        // The fault spoils a single merge. The parts after it join each other again, so six parts
        // make two commands and not more.
        EXPECT_EQ(joined.size(), isCut ? 2u : 1u);
        seenIn(joined).expect(expected);
    }
}

// The parallel encoder

using ParallelEncoder = PassPartsTest;

// Sample locations belong to a hardware pass, so a member that brings its own has to begin one.
// The next member has none and can still join it.
TEST_F(ParallelEncoder, AMemberWithSamplesOfItsOwnIsAHardwarePassOfItsOwn) {
    const auto samples = device->newCounterSampleBufferWithLength(64, "", nullptr);
    const Commands commands = encodeParallel(3, [&](Encoder& encoder, uint32_t part) {
        drawNumber(encoder, part);
        if (part == 1) {
            EXPECT_TRUE(encoder.setNYQCounterSampleLocationWithBuffer(samples.get(), 4, 5, 6, 7));
        }
    });
    ASSERT_THAT(drawNumbersOf(commands), ElementsAre(ElementsAre(0), ElementsAre(1, 2)));
    EXPECT_EQ(recordOf(commands[1]).tiling.counters.startIndex, 4u);
}

// Each member writes a different buffer, so a joined command that kept only one member's writes
// would lack two addresses. The group set on the command buffer must appear once, not once per
// member.
TEST_F(ParallelEncoder, ItsCommandReportsTheWritesAndGroupsOfAllMembers) {
    const std::array buffers{newBuffer(), newBuffer(), newBuffer()};
    for (const bool isGrouped : {false, true}) {
        Ref<NYQResourceGroup> group;
        if (isGrouped) {
            group = device->newResourceGroupFromResources(
                std::array<NYQResource*, 3>{buffers[0].get(), buffers[1].get(), buffers[2].get()});
            commandBuffer->setResourceGroups(std::array{group.get()});
        }
        const KernelCommand command = encodeParallel(3, [&](Encoder& encoder, uint32_t part) {
            encoder.useResource(buffers[part].get(), NYQResourceUsageWrite, NYQRenderStageVertex);
            drawNumber(encoder, part);
        })[0];
        std::set<GpuAddress> written;
        for (const ZQVResourceGroupWriteRange& range : command.writeRanges()) {
            written.insert(range.address);
        }
        for (const Ref<NYQBuffer>& buffer : buffers) {
            EXPECT_TRUE(written.contains(buffer->gpuAddress())) << isGrouped;
        }
        EXPECT_EQ(command.resourceGroups().size(), size_t{isGrouped});
    }
}

// The report names only the first of the two joined encoders, yet both shared the hardware pass
// and must both count as faulted. The third has a pass of its own and keeps its own state.
TEST_F(ParallelEncoder, AFaultReachesAllEncodersOfItsPass) {
    using State = NYQCommandEncoderErrorState;
    // The report has to be in place before the completion is handled, so completions are held
    // until it has been written.
    travikControl().holdCompletions();
    commandBuffer =
        queue->commandBufferWithDescriptor({.errorOptions = NYQCommandBufferErrorOptionEncoderExecutionStatus});
    const auto parallel = commandBuffer->parallelRenderCommandEncoderWithDescriptor(pass);
    std::vector<uint64_t> identifiers;
    for (uint32_t part = 0; part < 3; ++part) {
        const auto encoder = parallel->renderCommandEncoder();
        drawNumber(*encoder, part);
        if (part == 2) {
            contextOf(*encoder).splitIfPossible();  // So it is no part of the others' pass.
        }
        identifiers.push_back(encoder->getDriverUniqueID());
        encoder->endEncoding();
    }
    parallel->endEncoding();
    commandBuffer->commit();

    const std::span<uint8_t> report = static_cast<ZQVQ7TFamilyCommandBuffer&>(*commandBuffer).getDebugBuffer();
    ASSERT_GE(report.size(), 24u);
    // The report starts with its number of entries, here 2, followed by one word each with the
    // identifier in the low bits and the state from bit 57 up. State 3 is read back as Faulted and
    // 1 as Affected. The three 8-byte words explain the minimum size of 24.
    storeUnaligned(report.data(),
                   std::array{uint64_t{2}, identifiers[0] | uint64_t{3} << 57, identifiers[2] | uint64_t{1} << 57});
    travikControl().releaseCompletions();
    std::vector<State> states;
    for (const NYQCommandBufferEncoderInfo& info : commandBuffer->encoderInfos()) {
        states.push_back(info.errorState);
    }
    // Parts 0 and 1 come first, then part 2, and the entry after the three sub-encoders is faulted
    // along with them.
    EXPECT_THAT(states, ElementsAre(State::Faulted, State::Faulted, State::Affected, State::Faulted));
}

// A pass without sub-encoders still has its load and store actions, so ending it must produce a
// command, though one without draws.
TEST_F(ParallelEncoder, ItsPassRunsWithoutSubEncodersAndTakesLateStoreActions) {
    pass.colorAttachments[0].storeAction = NYQStoreAction::Unknown;
    const auto parallel = commandBuffer->parallelRenderCommandEncoderWithDescriptor(pass);
    parallel->setColorStoreAction(NYQStoreAction::Store, 0);
    const sys::Recorder reports;
    // Attachments are numbered 0 to 7, so 8 is reported. The second failure comes from the
    // descriptor without attachments below, which yields no encoder.
    parallel->setColorStoreAction(NYQStoreAction::DontCare, 8);
    parallel->endEncoding();
    EXPECT_FALSE(commandBuffer->parallelRenderCommandEncoderWithDescriptor({}));
    EXPECT_EQ(reports.failures().size(), 2u);

    const Commands commands = submit();
    ASSERT_THAT(drawNumbersOf(commands), ElementsAre(IsEmpty()));
    // The value has one bit per colour attachment, so 1 means that attachment 0 is stored as asked
    // for after the pass had begun.
    EXPECT_EQ(AttachmentActionsWord::kStored.get(recordOf(commands[0]).render.common.attachmentActions), 1u);
}

// A joined command is put together behind a command that is already in the buffer. It must take
// neither the earlier command's fences nor its mark as the first one.
TEST_F(ParallelEncoder, ItsCommandsFollowEarlierOnesWithTheirOwnFences) {
    travikControl().growTightly = true;
    // Starting at 8 bytes, the buffers have to grow while commands are being added, which moves
    // what was written before. The command buffer is made afterwards so that it begins with these
    // sizes.
    travikControl().kernelCommandBufferSize = travikControl().sidebandBufferSize = 8;
    commandBuffer = queue->commandBuffer();
    const std::array fences{device->newFence(), device->newFence()};
    const auto earlier = commandBuffer->renderCommandEncoderWithDescriptor(pass);
    drawNumber(*earlier, 7);
    earlier->updateFence(fences[0].get(), NYQRenderStageVertex);
    earlier->endEncoding();

    const Commands commands = encodeParallel(2, [&](Encoder& encoder, uint32_t part) {
        drawNumber(encoder, part);
        encoder.updateFence(fences[1].get(), NYQRenderStageVertex);
    });
    ASSERT_THAT(drawNumbersOf(commands), ElementsAre(ElementsAre(7), ElementsAre(0, 1)));
    // Both parts update fence 1, so it appears once in the list of vertex updates, and fence 0
    // stays with the earlier pass.
    EXPECT_THAT(commands[1].fences()[2], ElementsAre(TravikFenceIndex(*fences[1])));
    EXPECT_EQ(commands[1].head().flags, 0u);
}

// A sub-encoder that could not be made must leave no gap in the order. Otherwise the pass would
// wait for a part that never ends, or lose the clear that its first part carries.
TEST_F(ParallelEncoder, AFailedSubEncoderTakesNoPlace) {
    const auto parallel = commandBuffer->parallelRenderCommandEncoderWithDescriptor(pass);
    for (uint32_t part = 0; part < 2; ++part) {
        for (const uint64_t failingInitialiser : {1, 2}) {  // The command buffer's, then the encoder's.
            travikControl().fault(TravikFailure::BaseInit).failNth(failingInitialiser);
            EXPECT_FALSE(parallel->renderCommandEncoder());
        }
        const auto encoder = parallel->renderCommandEncoder();
        drawNumber(*encoder, part);
        encoder->endEncoding();
    }
    parallel->endEncoding();
    const Commands commands = submit();
    ASSERT_THAT(drawNumbersOf(commands), ElementsAre(ElementsAre(0, 1)));
    EXPECT_TRUE(recordOf(commands[0]).render.hasClears);

    const auto empty = commandBuffer->parallelRenderCommandEncoderWithDescriptor(pass);
    empty->setColorStoreAction(NYQStoreAction::Store, 0);
    // Ending a pass without sub-encoders has to create what runs its clears. If that fails, there
    // is no command at all.
    travikControl().fault(TravikFailure::BaseInit).failNth(1);
    empty->endEncoding();
    EXPECT_TRUE(submit().empty());
}

// The encoder exists and accepts calls, but its draws are dropped. The parts around it keep their
// order, and the clear survives even if the failing part is the first.
TEST_F(ParallelEncoder, ASubEncoderThatFindsNoMemoryCostsThePassOnlyItsOwnWork) {
    for (const uint32_t failing : {0, 1, 2}) {
        commandBuffer = queue->commandBuffer();
        const sys::Recorder reports;
        const Commands commands = encodeParallel(3, [&](Encoder& encoder, uint32_t part) {
            if (part == failing) {
                // Shrinking the pool leaves the sub-encoder no spare context, so it has to ask the
                // host, and that single allocation fails.
                core.blocks.contexts.shrink(1);
                sys::systemFaults().hostAllocation.failNth(1);
            }
            encoder.setRenderPipelineState(plain.get());
            encoder.drawPrimitives(NYQPrimitiveType::Triangle, part, 3);
        });
        Words others{0, 1, 2};
        std::erase(others, failing);
        EXPECT_THAT(drawNumbersOf(commands), ElementsAre(others));
        EXPECT_TRUE(recordOf(commands.at(0)).render.hasClears);
        // The trouble is logged once and not reported as a failure, as the application did nothing
        // wrong.
        EXPECT_THAT(reports.messages(), ElementsAre(testing::HasSubstr("no memory for a sub-encoder")));
        EXPECT_THAT(reports.failures(), IsEmpty());
    }
}

// Private data and the skip flag are taken from the command buffer when the sub-encoder is made.
// The first private data is set after the parallel encoder exists, and the later changes must not
// reach the sub-encoder.
TEST_F(ParallelEncoder, SubEncodersHaveWhatHeldWhenTheyWereMade) {
    const std::array data{newBuffer(), newBuffer()};
    const auto parallel = commandBuffer->parallelRenderCommandEncoderWithDescriptor(pass);
    commandBuffer->setPrivateData(data[0].get(), 16);
    const auto encoder = parallel->renderCommandEncoder();
    const uint64_t identifier = encoder->getDriverUniqueID();
    commandBuffer->setPrivateData(data[1].get(), 32);
    commandBuffer->setSkipRender(true);
    EXPECT_FALSE(encoder->skipRender());
    drawNumber(*encoder, 0);
    EXPECT_EQ(encoder->getDriverUniqueID(), identifier);
    EXPECT_EQ(contextOf(*encoder).storage.privateData.buffer, data[0].get());
    encoder->endEncoding();
    parallel->endEncoding();
    const KernelCommand command = submit().at(0);
    EXPECT_EQ(recordOf(command).render.common.skipRender, 0u);
    // The private data held by the sub-encoder must also be resident for the joined command, even
    // though the command buffer has moved on to another buffer.
    EXPECT_TRUE(command.canReach(data[0]->gpuAddress()));
}

// Sub-encoders are made, filled and ended at the same time on several threads. Their order is
// open, but the draws of one must stay together and in sequence.
TEST_F(ParallelEncoder, EightThreadsKeepTheirDrawsTogether) {
    constexpr uint32_t kThreads = 8;
    constexpr uint32_t kDraws = 500;
    const auto parallel = commandBuffer->parallelRenderCommandEncoderWithDescriptor(pass);
    const auto vertices = newBuffer();
    plain = pipeline("buffers: [0]");
    {
        // The threads are joined at the end of this scope. All sub-encoders have therefore ended
        // before the parallel encoder does.
        std::vector<std::jthread> threads;
        for (uint32_t thread = 0; thread < kThreads; ++thread) {
            threads.emplace_back([&, thread] {
                const auto encoder = parallel->renderCommandEncoder();
                for (uint32_t draw = 0; draw < kDraws; ++draw) {
                    // A new offset for every draw forces new bindings each time, so the threads
                    // keep asking for memory side by side.
                    encoder->setVertexBuffer(vertices.get(), 16 * draw, 0);
                    drawNumber(*encoder, thread * kDraws + draw);
                }
                encoder->endEncoding();
            });
        }
    }
    parallel->endEncoding();

    const std::vector<Words> passes = drawNumbersOf(submit());
    ASSERT_EQ(passes.size(), 1u);
    ASSERT_EQ(passes[0].size(), kThreads * kDraws);
    for (uint32_t index = 0; index < passes[0].size(); ++index) {
        // Each block of 500 is compared with its own first draw: index 750 must hold the number at
        // index 500 plus 250. Which thread owns the block does not matter.
        ASSERT_EQ(passes[0][index], passes[0][index - index % kDraws] + index % kDraws);
    }
}

// The newer encoder and its merge

using NewerEncoder = PassPartsTest;

// The argument table is set once and changed between two draws. Each draw must keep the contents
// of its own moment, so the two get different vertex programs.
TEST_F(NewerEncoder, DrawsTakeTheArgumentTableAsItThenIs) {
    plain = pipeline("buffers: [0]");
    const auto indices = newBuffer();
    const auto resident = device->newResidencySetWithDescriptor({});
    resident->addAllocation(indices.get());
    resident->commit();
    const auto table = device->newArgumentTableWithDescriptor({.maxBufferBindCount = 1}, nullptr);
    addBuffer([&](NYQ4CommandBuffer& buffer) {
        const sys::Recorder reports;
        // A descriptor without attachments is refused and reported, and it does not block the
        // encoder that follows on the same command buffer.
        EXPECT_FALSE(buffer.renderCommandEncoderWithDescriptor({}));
        EXPECT_EQ(reports.failures().size(), 1u);
        const auto encoder = buffer.renderCommandEncoderWithDescriptor(pass);
        encoder->setArgumentTable(table.get(), NYQRenderStageVertex | NYQRenderStageFragment);
        for (const uint32_t address : {0x1234500, 0x6789A00}) {
            table->setAddress(address, 0);
            drawNumber(*encoder, 0);
        }
        encoder->drawIndexedPrimitives(NYQPrimitiveType::TriangleStrip, 6, NYQIndexType::UInt16,
                                       indices->gpuAddress() + 8, 992);
        // The index buffer is known to the encoder only by its address, so the set makes it
        // resident. This may still be done after the draw that reads it.
        buffer.useResidencySet(resident.get());
        encoder->endEncoding();
    });
    const Commands commands = commitPending();
    const test::RenderSteps draws = test::drawsOf(commands.at(0));
    ASSERT_EQ(draws.size(), 3u);
    EXPECT_NE(draws[0].state->vertexProgram(), draws[1].state->vertexProgram());
    // The first word carries the upper half of the index address in its low bits, and the second
    // word the lower half.
    EXPECT_THAT(draws[2].words, ElementsAre(0x61F30900 | indices->gpuAddress() >> 32,
                                            uint32_t(indices->gpuAddress() + 8), 6, 1, 0, 0xF7, 0));
}

// Every case encodes the same barrier twice. The expected words show whether the repeat stays in
// the stream, cuts the pass or adds nothing.
TEST_F(NewerEncoder, AliasBarriersHaveWordsOfTheirOwn) {
    constexpr NYQ4VisibilityOptions kAlias = NYQ4VisibilityOptionResourceAlias;
    const struct {
        void (NYQ4RenderCommandEncoder::*barrier)(NYQStages, NYQStages, NYQ4VisibilityOptions);
        NYQStages stages;
        NYQ4VisibilityOptions options;
        // One inner list per hardware pass. A single empty list means one pass without barriers,
        // whereas the tile case has three passes, because both barriers cut and the last pass is
        // left empty. The queue barrier appears once although it is called twice.
        std::vector<Words> wordsOfPasses;
    } cases[] = {
        {&NYQ4RenderCommandEncoder::barrierAfterEncoderStages, NYQStageVertex, 0, {{0x21000960, 0x21000960}}},
        {&NYQ4RenderCommandEncoder::barrierAfterEncoderStages, NYQStageVertex, kAlias, {{0x2100097E, 0x2100097E}}},
        {&NYQ4RenderCommandEncoder::barrierAfterEncoderStages, NYQStageTile, kAlias, {{0x2100097E}, {0x2100097E}, {}}},
        {&NYQ4RenderCommandEncoder::barrierAfterEncoderStages, NYQStageBlit, kAlias, {Words{}}},
        {&NYQ4RenderCommandEncoder::barrierAfterQueueStages, NYQStageVertex, kAlias, {{0x2100017E}}},
        {&NYQ4RenderCommandEncoder::barrierAfterQueueStages, NYQStageVertex, 0, {Words{}}},
    };
    for (const auto& [barrier, stages, options, wordsOfPasses] : cases) {
        std::vector<Words> passes;
        for (const KernelCommand& command : encodeMerged(1, [&](NYQ4RenderCommandEncoder& encoder, uint32_t) {
                 (encoder.*barrier)(stages, stages, options);
                 (encoder.*barrier)(stages, stages, options);
             })) {
            // Added for every command, even one without barriers, so that the number of passes is
            // compared as well.
            Words& words = passes.emplace_back();
            for (const auto& step : test::stepsOfKind(test::walkRenderStream(command), RenderStep::Kind::Barrier)) {
                words.push_back(step.words[0]);
            }
        }
        EXPECT_EQ(passes, wordsOfPasses) << stages << ' ' << options;
    }
}

TEST_F(NewerEncoder, AnAliasBarrierBeforeLaterWorkAddsAComputePass) {
    addBuffer([&](NYQ4CommandBuffer& buffer) {
        const auto encoder = buffer.renderCommandEncoderWithDescriptor(pass);
        drawNumber(*encoder, 0);
        encoder->barrierAfterStages(NYQStageFragment, NYQStageDispatch, NYQ4VisibilityOptionResourceAlias);
        encoder->endEncoding();
    });
    const Commands commands = commitPending();
    ASSERT_EQ(commands.size(), 2u);
    // The added pass waits for the fragment stage and holds back later dispatches. Its two
    // barriers thus link work that the render pass cannot order by itself.
    EXPECT_EQ(commands[1].head().kind, SegmentKind::Compute);
    EXPECT_EQ(commands[1].head().backFacingBarrier.source, kStageFragment);
    EXPECT_EQ(commands[1].head().frontFacingBarrier.destination, kStageDispatch);

    // No pass can come between the parts of another, so its commands themselves order the later work.
    const Commands merged = encodeMerged(2, [&](NYQ4RenderCommandEncoder& encoder, uint32_t part) {
        drawNumber(encoder, part);
        encoder.barrierAfterStages(part == 0 ? NYQStageVertex : NYQStageFragment, NYQStageDispatch,
                                   NYQ4VisibilityOptionResourceAlias);
        if (part == 0) {
            // Vertex work cannot wait for fragments inside a hardware pass, so this cuts the
            // merged pass into the two commands checked below.
            encoder.barrierAfterEncoderStages(NYQStageFragment, NYQStageVertex, 0);
        }
    });
    ASSERT_EQ(merged.size(), 2u);
    EXPECT_EQ(merged[0].head().frontFacingBarrier, (StageBarrier{kStageVertex, kStageDispatch}));
    // The stages add up along the pass: the first command knows only the vertex barrier of part 0,
    // the second has that one and the fragment barrier of part 1.
    EXPECT_EQ(merged[1].head().frontFacingBarrier, (StageBarrier{kStageVertex | kStageFragment, kStageDispatch}));
}

// A store action set by an early part holds until a later part sets another. Attachment 0 is set
// by part 0 only; attachment 1 goes from DontCare to Store in the last part.
TEST_F(NewerEncoder, TheMergeTakesTheLastStoreActionsAndEachTimestampOnce) {
    pass = passWith(0, {}, NYQLoadAction::Clear, NYQStoreAction::Unknown);
    attach(pass, 1, {}, NYQLoadAction::Clear, NYQStoreAction::Unknown);
    plain = pipelineFor(pass);
    const auto heap = device->newCounterHeapWithDescriptor({NYQ4CounterHeapType::Timestamp, 4});
    const Commands commands = encodeMerged(3, [&](NYQ4RenderCommandEncoder& encoder, uint32_t part) {
        drawNumber(encoder, part);
        // The parts write entries 0 and 1, 0 and 2, and 0 and 3. Six writes leave four entries, as
        // entry 0 is kept once.
        for (const uint32_t index : {0u, part + 1}) {
            encoder.writeTimestampWithGranularity({}, NYQRenderStageFragment, *heap, index);
        }
        if (part == 0) {
            encoder.setColorStoreAction(NYQStoreAction::Store, 0);
        }
        encoder.setColorStoreAction(part == 2 ? NYQStoreAction::Store : NYQStoreAction::DontCare, 1);
    });
    ASSERT_EQ(commands.size(), 1u);
    // The value 3 has the bits of attachments 0 and 1, so both are stored.
    EXPECT_EQ(AttachmentActionsWord::kStored.get(recordOf(commands[0]).render.common.attachmentActions), 3u);
    EXPECT_EQ(commands[0].timestamps()[3].size(), 4u);
}

TEST_F(NewerEncoder, APassWhoseFirstPartHasNoVisibilityBufferCountsNothing) {
    for (const auto options : {kSuspending, kResuming}) {
        addBuffer([&](NYQ4CommandBuffer& buffer) {
            const auto encoder = buffer.renderCommandEncoderWithDescriptor(pass, options);
            if (options == kResuming) {
                encoder->setVisibilityResultMode(NYQVisibilityResultMode::Boolean, 0);
            }
            drawNumber(*encoder, 0);
            encoder->endEncoding();
        });
        // Assigned after the first part has been encoded, so only the resuming part has a buffer.
        // The hardware pass takes its buffer from the first part and therefore has none.
        pass.visibilityResultBuffer = newBuffer();
    }
    EXPECT_EQ(recordOf(commitPending().at(0)).render.visibilityBuffer, 0u);
}

// The part without options lies between two suspended pairs and must neither join them nor change
// places. Running it twice shows that a reset allocator serves the same work without growing.
TEST_F(NewerEncoder, OtherCommandBuffersKeepTheirPlaceAndStateBlocksAreReused) {
    uint64_t sizeAfterFirstRound = 0;
    for (int round = 0; round < 2; ++round) {
        addPart(kSuspending, 1);
        addPart(kResuming, 2);
        addPart(0, 3);
        addPart(kSuspending, 4);
        addPart(kResuming, 5);
        EXPECT_THAT(drawNumbersOf(commitPending()), ElementsAre(ElementsAre(1, 2), ElementsAre(3), ElementsAre(4, 5)));
        allocator->reset();
        // The first round stores the size and compares it with itself, so it cannot fail. The
        // second round is the real check.
        EXPECT_EQ(allocator->allocatedSize(),
                  round == 0 ? sizeAfterFirstRound = allocator->allocatedSize() : sizeAfterFirstRound);
    }
}

// A commit does not wait for a resuming part that may never come: what is open is finished as it
// stands. In the second half, part 5 is not a resuming one, so part 4 stays alone.
TEST_F(NewerEncoder, PartsWhosePassIsStillOpenAreAHardwarePassOfTheirOwn) {
    addPart(0, 1);
    addPart(kSuspending, 2);
    addPart(kSuspending | kResuming, 3);
    EXPECT_THAT(drawNumbersOf(commitPending()), ElementsAre(ElementsAre(1), ElementsAre(2, 3)));
    addPart(kSuspending, 4);
    addPart(0, 5);
    EXPECT_THAT(drawNumbersOf(commitPending()), ElementsAre(ElementsAre(4), ElementsAre(5)));
}

// Refused calls must return nothing and leave the open encoder usable, so its draw still arrives.
TEST_F(NewerEncoder, ASecondEncoderIsRefusedUntilTheFirstHasEnded) {
    const sys::Recorder log;
    addBuffer([&](NYQ4CommandBuffer& buffer) {
        const auto encoder = buffer.renderCommandEncoderWithDescriptor(pass, kSuspending);
        EXPECT_FALSE(buffer.renderCommandEncoderWithDescriptor(pass, kSuspending));
        EXPECT_FALSE(buffer.computeCommandEncoder());
        EXPECT_FALSE(buffer.machineLearningCommandEncoder());
        drawNumber(*encoder, 1);
        encoder->endEncoding();
    });
    addBuffer([&](NYQ4CommandBuffer& buffer) {
        const auto encoder = buffer.renderCommandEncoderWithDescriptor(pass);
        const auto heap = device->newCounterHeapWithDescriptor({NYQ4CounterHeapType::Timestamp, 2});
        buffer.writeTimestampIntoHeap(heap.get(), 0);
        buffer.resolveCounterHeap(heap.get(), {0, 2}, newBuffer().get(), 0, nullptr, nullptr);
        drawNumber(*encoder, 2);
        encoder->endEncoding();
    });
    EXPECT_THAT(log.failures(), testing::Each("A command encoder is already encoding to this command buffer"));
    // Three refused encoders on the first command buffer, and the timestamp and the resolve on the
    // second, make five.
    EXPECT_EQ(log.failures().size(), 5u);
    EXPECT_THAT(drawNumbersOf(commitPending()), ElementsAre(ElementsAre(1), ElementsAre(2)));
}

// A suspending or resuming part that finds no partner still follows its options: a resuming part
// does not clear, since an earlier part would have done so, and a suspending part is marked as
// continued.
TEST_F(NewerEncoder, APartThatIsCommittedAloneIsAHardwarePassOfItsOwn) {
    for (const NYQ4RenderEncoderOptions options : {kSuspending, kSuspending | kResuming, kResuming}) {
        addBuffer([&](NYQ4CommandBuffer& buffer) {
            drawPart(buffer, 0, 1);
            drawPart(buffer, options, 2);
        });
        const Commands commands = commitPending();
        ASSERT_THAT(drawNumbersOf(commands), ElementsAre(ElementsAre(1), ElementsAre(2)));
        EXPECT_EQ(recordOf(commands[1]).render.hasClears, !(options & kResuming));
        EXPECT_EQ(recordOf(commands[1]).render.common.isContinued, bool(options & kSuspending));
    }
}

// Sampled encoders

class SampledEncoder : public PassPartsTest {
public:
    // Mapped for the lifetime of each test, because the sampled encoders are made inside it, and
    // unmapped again by the destructor.
    SampledEncoder() { device->mapShaderSampleBufferWithBuffer({}); }
    ~SampledEncoder() override { device->unmapShaderSampleBuffer(); }

    // Reads the ring in slot order, which is not the order of writing once it has wrapped.
    Words tags() const {
        Words result;
        for (const ProgramInfoRecord& record : ring) {
            result.push_back(ProgramInfoRecord::kTag.get(record.word));
        }
        return result;
    }

    static std::vector<std::string> typesOf(const NYQMappedBinaries& mappings) {
        std::vector<std::string> types;
        std::ranges::transform(mappings, std::back_inserter(types), &_NYQProgramAddressTableMappedBinary::type);
        return types;
    }

    /// Every program whose code the table holds lies, byte for byte, where the table says.
    static void expectCodeMatches(const _NYQProgramAddressTable& table, const KernelCommand& command) {
        // A copy, to which the programs of all draws are added, since a binary may be mapped for
        // the encoder or for a single draw.
        NYQMappedBinaries mappings = table.encoderMappings;
        for (const NYQMappedBinaries& invocation : table.perInvocationMappings) {
            mappings.insert(mappings.end(), invocation.begin(), invocation.end());
        }
        for (const auto& [type, binaries] : table.internalMappings) {
            for (const _NYQPipelineStateBinary& binary : binaries) {
                const auto mapping = std::ranges::find(mappings, binary.uniqueIdentifier,
                                                       &_NYQProgramAddressTableMappedBinary::binaryUniqueId);
                // ASSERT leaves only this helper, so the calling test goes on after a failure. It
                // is needed here because the iterator is dereferenced next.
                ASSERT_NE(mapping, mappings.end()) << type;
                // The comparison also fails if the lengths differ, so the mapped size is checked
                // along with the bytes.
                EXPECT_TRUE(
                    std::ranges::equal(*binary.binary, command.memory(mapping->mappedAddress, mapping->mappedSize)))
                    << type;
            }
        }
    }

    // Starts as zeros, so that a slot nobody wrote shows the tag 0.
    std::array<ProgramInfoRecord, 4> ring{};
};

// The ring has room for the encoder's two entries and one draw with two. The second draw
// overwrites the oldest two slots, while the table, which does not wrap, keeps both draws.
TEST_F(SampledEncoder, TheRingWrapsAndEachDrawIsCaptured) {
    commandBuffer = queue->commandBufferWithDescriptor(
        {.captureProgramAddressTable = true, .cloneIntersectionFunctionTablesPerDispatch = true});
    const auto encoder = commandBuffer->sampledRenderCommandEncoderWithDescriptor(pass, ring.data(), 4);
    drawNumber(*encoder, 0);
    EXPECT_THAT(tags(), ElementsAre('d', 'e', 1, 2));
    drawNumber(*encoder, 1);
    EXPECT_THAT(tags(), ElementsAre(1, 2, 1, 2));
    uint32_t token = 0;
    EXPECT_FALSE(encoder->commandBatchIdRangeMin(&token, &token));
    const auto table = encoder->endEncodingAndRetrieveProgramAddressTable();
    const KernelCommand command = submit().at(0);

    // Slot 0 now belongs to the second draw, and its other half ties it to the trace of the
    // command that was submitted.
    EXPECT_EQ(ring[0].word, 1u << 8 | 1);
    EXPECT_EQ(ring[0].second, recordOf(command).render.trace.encoderTraceId);
    EXPECT_THAT(typesOf(table->encoderMappings),
                testing::IsSupersetOf({"bgo", "eot", "bgo-sl", "eot-sl", "usc-profile-ctl-sl"}));
    ASSERT_EQ(table->perInvocationMappings.size(), 2u);
    EXPECT_THAT(typesOf(table->perInvocationMappings[1]),
                UnorderedElementsAre("vertex", "fragment", "vertex-sl", "fragment-sl"));
    expectCodeMatches(*table, command);
}

// With cloning on, each draw gets its own copy of the pool of intersection tables. The second draw
// also has to find its copy when it moves to a new command.
TEST_F(SampledEncoder, ADrawFindsItsOwnIntersectionTablesAlsoWhenItSplitsThePass) {
    plain = pipeline("", "buffers: [57]");
    const auto table = staticRefCast<ZQVQ7TFamilyUserIntersectionFunctionTable>(
        plain->newIntersectionFunctionTableWithDescriptor({{1}}, NYQRenderStageFragment));
    // A small list fills up after a few resources. It is set before the command buffer is made,
    // and the loop below fills the list, so the next draw has to split the pass.
    travikControl().resourceListCapacity = 64;
    commandBuffer = queue->commandBufferWithDescriptor(
        {.captureProgramAddressTable = true, .cloneIntersectionFunctionTablesPerDispatch = true});
    const auto encoder = commandBuffer->sampledRenderCommandEncoderWithDescriptor(pass, nullptr, 0);
    drawNumber(*encoder, 0);
    while (!contextOf(*encoder).resourceList.isFull()) {
        encoder->useResource(newBuffer().get(), NYQResourceUsageRead);
    }
    drawNumber(*encoder, 1);
    encoder->endEncoding();

    const Commands commands = submit();
    ASSERT_THAT(drawNumbersOf(commands), ElementsAre(ElementsAre(0), ElementsAre(1)));
    // Holds the original identifier and 0 from the start, so an insertion succeeds only for an
    // entry that is filled, is a clone and is not shared with the other draw.
    std::set<uint64_t> entries{table->uniqueIdentifier(), 0};
    for (const KernelCommand& command : commands) {
        const GpuAddress pool = registersAt(command, test::drawsOf(command)[0].state->fragmentProgram()).pointer(0);
        // Pool entries are 8 bytes long, so the table's resource index picks out its entry.
        EXPECT_TRUE(entries.insert(command.read<uint64_t>(pool + 8 * table->resourceIndex())).second);
        EXPECT_TRUE(command.canReach(table->bufferBlock().gpuAddress()));
    }
}

// Commands that are executed indirectly inherit the device's pool, even if the draw before them
// used a clone. The pool they see must therefore be the same with cloning off and on.
TEST_F(SampledEncoder, CommandsFindTheDevicesIntersectionTablesBehindADrawThatClonesItsOwn) {
    plain = pipeline("", "buffers: [57]");
    const auto table = plain->newIntersectionFunctionTableWithDescriptor({{1}}, NYQRenderStageFragment);
    const auto commands = newCommands(*device, NYQIndirectCommandTypeDraw);
    std::vector<GpuAddress> pools;
    for (const bool clones : {false, true}) {
        commandBuffer = queue->commandBufferWithDescriptor(
            {.captureProgramAddressTable = true, .cloneIntersectionFunctionTablesPerDispatch = clones});
        const auto encoder = commandBuffer->sampledRenderCommandEncoderWithDescriptor(pass, nullptr, 0);
        drawNumber(*encoder, 0);
        encoder->executeCommandsInBuffer(*commands, {0, 1});
        encoder->endEncoding();

        const KernelCommand command = submit().at(0);
        for (const RenderStep& step : test::walkRenderStream(command)) {
            // Among the state records, the inherited fragment state is recognised by its header;
            // the prologue it names holds the bindings that the commands inherit.
            if (!step.record.empty() && step.record[0] == IndirectInheritedPipelineState::Fragment{}.header) {
                const auto prologue = test::fromWords<IndirectInheritedPipelineState::Fragment>(step.record).program;
                const GpuAddress inherited = registersAt(command, prologue.address()).abiBuffers.at(4);
                // Slot 57 lies 22 entries of 8 bytes, or 176 bytes, into the inherited list.
                pools.push_back(command.read<GpuAddress>(inherited + 8 * (57 - 35)));
            }
        }
    }
    // One record per command buffer, so the two pools can be compared by position.
    ASSERT_EQ(pools.size(), 2u);
    EXPECT_EQ(pools[0], pools[1]);
    EXPECT_NE(pools[0], 0u);
}

// A compressed attachment is cleared by programs of the driver. These have to appear in the ring
// and in the table although the application draws nothing.
TEST_F(SampledEncoder, AFastClearReportsItsPrograms) {
    commandBuffer = queue->commandBufferWithDescriptor({.captureProgramAddressTable = true});
    const auto table =
        commandBuffer->sampledRenderCommandEncoderWithDescriptor(passWith(0, {.compressed = true}), ring.data(), 4)
            ->endEncodingAndRetrieveProgramAddressTable();
    EXPECT_THAT(tags(), ElementsAre('d', 'e', 'f', 'f'));
    EXPECT_EQ(table->internalMappings.at("blit-vertex-fast-clear").size(), 2u);
    expectCodeMatches(*table, submit().at(0));
}

TEST_F(SampledEncoder, ASubEncoderWithoutCaptureOnlyFillsItsRing) {
    const auto parallel = commandBuffer->parallelRenderCommandEncoderWithDescriptor(pass);
    // The capacity of 0 has to come first, while the ring still holds zeros, to show that nothing
    // was written.
    for (const uint32_t capacity : {0, 4}) {
        const auto encoder = parallel->sampledRenderCommandEncoderWithProgramInfoBuffer(ring.data(), capacity);
        drawNumber(*encoder, capacity);
        EXPECT_THAT(encoder->endEncodingAndRetrieveProgramAddressTable()->perInvocationMappings, IsEmpty());
        // The parentheses matter: Words(4) is four zeros, whereas braces would give one element
        // with the value 4.
        EXPECT_EQ(tags(), capacity == 0 ? Words(4) : (Words{'d', 'e', 1, 2}));
    }
    parallel->endEncoding();
    EXPECT_THAT(drawNumbersOf(submit()), ElementsAre(ElementsAre(0, 4)));
}

// The table is handed out when the sub-encoder ends, but the programs for the end of the tile are
// settled only with the whole pass. It is filled in later, so it must not be read before the
// parallel encoder has ended.
TEST_F(SampledEncoder, TheTableOfASubEncoderIsCompleteOnceThePassHasEnded) {
    commandBuffer = queue->commandBufferWithDescriptor({.captureProgramAddressTable = true});
    const auto parallel = commandBuffer->parallelRenderCommandEncoderWithDescriptor(pass);
    const auto encoder = parallel->sampledRenderCommandEncoderWithProgramInfoBuffer(ring.data(), 4);
    drawNumber(*encoder, 0);
    const auto table = encoder->endEncodingAndRetrieveProgramAddressTable();
    parallel->endEncoding();
    EXPECT_THAT(typesOf(table->encoderMappings), testing::Contains("eot-sl"));
    expectCodeMatches(*table, submit().at(0));
}

// No capture option is set anywhere here, unlike for the classic encoder, and the draw is still in
// the table.
TEST_F(SampledEncoder, TheNewerOneAlwaysCaptures) {
    Ref<_NYQProgramAddressTable> table;
    addBuffer([&](NYQ4CommandBuffer& buffer) {
        const auto encoder = buffer.sampledRenderCommandEncoderWithDescriptor(pass);
        drawNumber(*encoder, 0);
        table = encoder->endEncodingAndRetrieveProgramAddressTable();
    });
    EXPECT_EQ(table->perInvocationMappings.size(), 1u);
    expectCodeMatches(*table, commitPending().at(0));
}

}  // namespace
}  // namespace ZQV
