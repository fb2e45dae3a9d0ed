/*
 * Tests how a render pass executes indirect command buffers. A test encodes a pass, walks the
 * recorded stream of draws, barriers, state and calls, and follows the addresses in it into memory
 * to compare what lies there. An execution shows in the stream as a range draw if its range lies
 * in a buffer, then a patch-up draw that prepares the commands, then a call into them, with a
 * barrier between one part and the next. Executions that share a batch have their driver draws
 * together in front of their calls. The fixture condenses a stream to a short outline, finds the
 * programs behind a draw, and compares a direct draw with the same draw made by a command.
 */
#include "hardware/indirect/zqvs_indirect_render_execution.h"
#include "platform/system/recorder.h"
#include "programs/driver/zqvs_emulation_table.h"
#include "programs/pipelines/render/zqva_render_pipeline.h"
#include "tests/indirect/command_fixture.h"
#include "tests/render/random_draws.h"
#include "tests/render/render_fixture.h"
#include "tests/support/command_registers.h"

#include <nyxel/argument_table.h>
#include <nyxel/command_queue4.h>
#include <nyxel/render_encoder4.h>

namespace ZQV {
namespace {

using test::RenderSteps;
using testing::ElementsAre;

// Builds pipelines and command buffers for the tests, and reads an encoded pass back. The static
// helpers work on a finished KernelCommand and keep no state, so a test may call them in any
// order.
class IndirectExecution : public RenderTest {
public:
    // A call in the stream holds the address of its target less this 2^36. Add it to a target to
    // get an address that can be read, or take it from an address to get the expected target.
    static constexpr GpuAddress kAperture = GpuAddress{1} << 36;

    // A template because render and mesh render pipelines have descriptors of different types that
    // share this flag.
    template <class Descriptor>
    static Descriptor forCommands() {
        Descriptor descriptor;
        descriptor.supportIndirectCommandBuffers = true;
        return descriptor;
    }
    // Makes a pipeline like pipeline() does, but with the flag for indirect command buffers set.
    // Both stages default to empty fields.
    Pipeline commandPipeline(Fields vertex = "", Fields fragment = "") {
        return pipeline(vertex, fragment, forCommands<NYQRenderPipelineDescriptor>());
    }

    /// Command i draws a triangle from vertex 10 i.
    ZQV::Commands triangles(uint32_t shape, NYQIndirectCommandType types = NYQIndirectCommandTypeDraw) {
        // The shape tells newCommands what the commands inherit. The pipeline is set on every
        // command here, so a shape with kInheritPipeline does not belong in this helper; the tests
        // of inherited pipelines call newCommands themselves.
        const ZQV::Commands commands = newCommands(*device, types, shape);
        for (uint32_t index = 0; index < commands->commandCount(); ++index) {
            const auto command = commands->indirectRenderCommandAtIndex(index);
            command->setRenderPipelineState(*state);
            // The starts 0, 10, 20 and so on tell the commands apart.
            command->drawPrimitives(NYQPrimitiveType::Triangle, 10 * index, 3, 1, 0);
        }
        return commands;
    }

    /// The steps outside the commands: r a range draw or p a patch-up draw, d the application's, | a barrier, c a call.
    static std::string outlineOf(const KernelCommand& command) {
        // For example "dpp|cdc" is an application's draw, two patch-ups, a barrier, and two calls
        // with another of the application's draws between them.
        std::string outline;
        // True between a call and its return. The walk follows calls, so the draws and barriers of
        // the commands themselves turn up as steps too, and this keeps them out of the outline.
        bool called = false;
        for (const RenderStep& step : test::walkRenderStream(command)) {
            using enum RenderStep::Kind;
            // Both kinds update the flag, but a return adds no letter.
            if (step.kind == Call || step.kind == Return) {
                called = step.kind == Call;
                outline += called ? "c" : "";
            } else if (!called && step.kind == Barrier) {
                outline += '|';
            } else if (!called && step.isDraw()) {
                // The driver's own draws have zero in the primitive field of their first word. The
                // application's draws in these tests have another value there.
                const bool isDrivers = VDM::DrawWord::kPrimitive.get(step.words[0]) == 0;
                // A patch-up draw has its parameters in buffer 1. A range draw has just its
                // records in buffer 0, so a null buffer 1 marks it.
                outline += !isDrivers ? 'd' : argumentOf(command, step, 1) ? 'p' : 'r';
            }
        }
        return outline;
    }
    // Traces what the draw's vertex program loads into registers. An address fills two 32-bit
    // registers, so buffer 1 starts at register 2.
    static GpuAddress argumentOf(const KernelCommand& command, const RenderStep& draw, uint32_t buffer) {
        return registersAt(command, draw.state->vertexProgram()).pointer(2 * buffer);
    }
    static RenderSteps stepsOf(const KernelCommand& command, RenderStep::Kind kind) {
        return test::stepsOfKind(test::walkRenderStream(command), kind);
    }
    /// What stands between the last state record of the flush and the first call.
    static RenderSteps stepsBeforeCall(const KernelCommand& command) {
        // Cuts from both ends: first the call and what follows it, then the front up to and
        // including the record with the table index header. The stream must hold such a record
        // ahead of its first call, as the loop looks at the first step without asking whether one
        // is left.
        RenderSteps steps = test::walkRenderStream(command);
        steps.erase(std::ranges::find(steps, RenderStep::Kind::Call, &RenderStep::kind), steps.end());
        // A step that is no state record has an empty record, so that is asked before its first
        // word is read.
        while (steps[0].record.empty() || steps[0].record[0] != TableIndexRecord::kHeader) {
            steps.erase(steps.begin());
        }
        steps.erase(steps.begin());
        return steps;
    }

    /// The program that loads a stage's registers, and for an indirect command the prologue in front of it.
    static std::pair<GpuAddress, GpuAddress> programsOf(const test::RenderStreamState& state, RenderStage stage) {
        // Joins two neighbouring state words into an address. One mesh item holds two programs,
        // the object prologue at word 0 and the mesh prologue at word 2.
        const auto prologue = [&](VDM::StateItem item, size_t word) -> GpuAddress {
            const auto words = state.items.find(item);
            return words != state.items.end()
                       ? StageProgramWords{words->second[word], words->second[word + 1]}.address()
                       : 0;
        };
        switch (stage) {
            using enum RenderStage;
            case Vertex: return {state.vertexProgram(), prologue(VDM::kVertexProgramAddress, 0)};
            case Object: return {state.objectProgram(), prologue(VDM::kMeshProgramAddresses, 0)};
            case Mesh: return {state.meshProgram(), prologue(VDM::kMeshProgramAddresses, 2)};
            default: break;
        }
        using Inherited = IndirectInheritedPipelineState::Fragment;
        // The fragment stage ends up here. Its prologue stands in a state record and not in an
        // item, and a default-made Inherited supplies the header to look for.
        const auto record = state.records.find(Inherited{}.header);
        return {state.fragmentProgram(),
                record != state.records.end() ? test::fromWords<Inherited>(record->second).program.address() : 0};
    }

    /// Draws once directly, and once by a command that has the same pipeline and buffers.
    void expectSameFindings(Programs programs, const auto& draw) {
        for (auto& [stage, program] : programs) {
            // Added last, so this pointer follows the records that the caller asked for and comes
            // right before the link tables.
            program.records.push_back(kRenderSlotScsConfigTable);
        }
        // Each stage is linked, and so finds three tables behind its buffers.
        constexpr uint32_t kLinkTables = 3;
        // The fields common to the stages link the program, and so make the three tables appear.
        // The caller's own fields follow them.
        const auto fieldsOf = [&](RenderStage stage) {
            return "constant_data: [1], data_symbols: [{name: \"t\"}], table_references: [\"t\"], global_buffers: "
                   "[1], linker: {constructor_bytes: 8}, " +
                   programs.at(stage).fields();
        };
        const Pipeline drawn =
            programs.contains(RenderStage::Mesh)
                ? meshPipeline(fieldsOf(RenderStage::Object).c_str(), fieldsOf(RenderStage::Mesh).c_str(),
                               forCommands<NYQMeshRenderPipelineDescriptor>())
                : commandPipeline(fieldsOf(RenderStage::Vertex).c_str(), fieldsOf(RenderStage::Fragment).c_str());
        // One command buffer that allows every draw type and dynamic strides serves all callers,
        // whatever their draw is.
        NYQIndirectCommandBufferDescriptor descriptor = commandsOf(kEveryDrawType, kDynamicStrides);
        // Two buffers are bound to these stages below, at slots 0 and 1.
        descriptor.maxFragmentBufferBindCount = descriptor.maxMeshBufferBindCount = 2;
        const auto commands = device->newIndirectCommandBufferWithDescriptor(descriptor, 1);
        const Ref<NYQBuffer> buffers[] = {newBuffer(), newBuffer()};
        // Runs on the encoder and on the command, which have setters of the same names. The
        // offsets 16, 32, 48 and 64 differ by stage, so a buffer taken from the wrong stage shows
        // as a wrong address.
        const auto drawWithBuffers = [&](auto& target) {
            for (uint32_t slot = 0; slot < 2; ++slot) {
                target.setVertexBuffer(buffers[slot].get(), 16, 12, slot);
                target.setObjectBuffer(buffers[slot].get(), 32, slot);
                target.setMeshBuffer(buffers[slot].get(), 48, slot);
                target.setFragmentBuffer(buffers[slot].get(), 64, slot);
            }
            target.setObjectThreadgroupMemoryLength(160, 0);
            draw(target);
        };
        // The direct draw must come first and the execution last, since the checks below take the
        // front and the back of the list of draws. Between them stands the patch-up draw, which is
        // not compared.
        const KernelCommand pass = encode(drawn, [&](Encoder& encoder) {
                                       encoder.setBlendColor(1, 2, 3, 4);
                                       encoder.setVertexAmplificationCount(1, nullptr);
                                       drawWithBuffers(encoder);
                                       const auto command = commands->indirectRenderCommandAtIndex(0);
                                       command->setRenderPipelineState(*drawn);
                                       drawWithBuffers(*command);
                                       encoder.executeCommandsInBuffer(*commands, {0, 1});
                                   }).at(0);

        const RenderSteps draws = test::drawsOf(pass);
        // A copy, as the mesh case changes its first word before the comparison.
        Words words = draws.front().words;
        if (programs.contains(RenderStage::Mesh)) {
            VDM::DrawWord::kPrimitive.set(words[0], 0);  // The GPU adds it from the pipeline.
        }
        EXPECT_EQ(draws.back().words, words);
        for (const auto& [stage, program] : programs) {
            SCOPED_TRACE(testing::Message() << "stage " << toUnderlying(stage));
            // The direct draw has one program that loads everything. For the command, the trace of
            // the prologue is the starting point, and the command's own program is traced on top
            // of it, so the registers found are what both leave behind together.
            const GpuAddress direct = programsOf(*draws.front().state, stage).first;
            const auto [own, prologue] = programsOf(*draws.back().state, stage);
            const test::StateLoadTrace expected = registersAt(pass, direct),
                                       found = test::registersBehind(registersAt(pass, prologue), pass, own);
            // Leaves out the record that was added above, which both draws share.
            const uint32_t ownRecords = narrow<uint32_t>(program.records.size()) - 1;
            // The buffers come first, then the caller's records, the added record and the link
            // tables. With four records from the caller, that makes firstRecord() + 4 + 1 + 3
            // pointers.
            const uint32_t pointers = program.firstRecord() + ownRecords + 1 + kLinkTables;
            // For an index below firstRecord() the unsigned subtraction wraps to a huge number, so
            // the buffers do not count as the command's own and must have equal addresses in both
            // draws.
            for (uint32_t index = 0; index < pointers; ++index) {
                // A command has records of its own, and its own table of global bindings, which comes last.
                const bool isOwn = index + 1 == pointers || index - program.firstRecord() < ownRecords;
                const GpuAddress one = expected.pointer(2 * index), other = found.pointer(2 * index);
                const auto wordsBehind = [&](GpuAddress address) {
                    return test::readArrayAt<uint32_t>(pass.memoryFrom(address), 0,
                                                       stage == RenderStage::Object ? 3 : 1);
                };
                // Where a command has a copy of its own the addresses may differ, and then the
                // words behind them must agree.
                EXPECT_TRUE(one == other || (isOwn && wordsBehind(one) == wordsBehind(other))) << "buffer " << index;
                // Just the last four pointers, the added record and the three link tables, must
                // not be null. With 12 pointers those are indexes 8 to 11. An earlier one may be
                // null, as long as it is so in both draws.
                EXPECT_TRUE(one != 0 || index + 1 + kLinkTables < pointers) << "no table " << index;
            }
            // The constants follow the pointers, which take two words each.
            uint32_t word = 2 * pointers;
            for (const auto& [kind, slot, words] : program.constants) {
                // The word carries on from one constant to the next, so the constants must be
                // listed in the order in which the program loads them.
                for (const uint32_t end = word + words; word < end; ++word) {
                    EXPECT_EQ(found.word(word), expected.word(word)) << "constant " << kind;
                }
            }
            // Both loads must have set their local memory, as the values are read without asking.
            EXPECT_EQ(found.localMemory->encode(), expected.localMemory->encode());
        }
    }

    // The pipeline that triangles() gives its commands and that many tests bind. It is made with
    // each fixture, before a test body runs, so it counts among the device's pipelines in every
    // test here.
    const Pipeline state = commandPipeline("buffers: [0]", "buffers: [0]");
    // Holds the ranges that executions take from a buffer, 8 bytes each. Some draws also use it
    // for indices and tessellation factors.
    const Ref<NYQBuffer> range = newBuffer();
};

TEST_F(IndirectExecution, DirectRangesShareOneBatchUntilABarrier) {
    const auto commands = triangles(kOwnState);
    // The empty range leaves no step behind: the outline starts with the triangle drawn after it.
    const KernelCommand command = encode(state, [&](Encoder& encoder) {
                                      encoder.executeCommandsInBuffer(*commands, {0, 0});
                                      drawTriangle(encoder);
                                      encoder.executeCommandsInBuffer(*commands, {0, 3});
                                      drawTriangle(encoder);
                                      encoder.executeCommandsInBuffer(*commands, {1, 2});
                                      // Ends the batch. The last execution therefore gets a
                                      // patch-up, a barrier and a call of its own.
                                      encoder.memoryBarrierWithScope({}, NYQRenderStageVertex, NYQRenderStageVertex);
                                      encoder.executeCommandsInBuffer(*commands, {2, 1});
                                  }).at(0);

    // The second patch-up stands in front of the first call, although the application drew a
    // triangle between the two executions. Of the three barriers, two separate patch-ups from
    // calls and one separates the batches.
    EXPECT_EQ(outlineOf(command), "dpp|cdc|p|c");
    EXPECT_EQ(recordOf(command).tiling.barrierCount, 3);
    EXPECT_EQ(command.usageOf(commands->buffer()), 0x244);
    const RenderSteps calls = stepsOf(command, RenderStep::Kind::Call);
    // The range {1, 2} starts at command 1, so its call enters one stride behind the entry of
    // command 0.
    EXPECT_EQ(calls[1].target, commands->programAddress() - kAperture + 380 + commands->renderLayout().entries.stride);

    // Draw 0 is the application's triangle and draw 1 the patch-up of the first range, so this is
    // the patch-up of {1, 2}.
    const RenderStep patchUp = test::drawsOf(command)[2];
    // The second word is the vertex count, one for each command in the range: 2 for {1, 2}.
    EXPECT_THAT(patchUp.words, ElementsAre(0x61C40000, 2, 1, 0));
    EXPECT_THAT(patchUp.state->recordWords(0x02000048), ElementsAre(0x02000048, 0x00200200, 0x17E00000, 0x17E00000, 0));
    // Buffer 0 is the memory of the commands that the draw prepares, and buffer 1 its parameters.
    EXPECT_EQ(argumentOf(command, patchUp, 0), commands->programAddress());
    const auto parameters = command.read<RenderPatchUpParameters>(argumentOf(command, patchUp, 1));
    EXPECT_EQ(parameters.isDirectRange, 1);
    // The start is in the low half and the length in the high half, here 1 and 2.
    EXPECT_EQ(parameters.range, 0x2'00000001);
    EXPECT_EQ(toUnderlying(parameters.pipeline), 2);
}

TEST_F(IndirectExecution, ABatchPreparesACommandForOneExecution) {
    const auto own = triangles(kOwnState), other = triangles(kOwnState);
    const auto inheriting = newCommands(*device, NYQIndirectCommandTypeDraw, kInheritPipeline);
    const Pipeline second = commandPipeline();
    // Encodes with the fixture's pipeline bound and returns the outline of the first pass.
    const auto outlineWith = [&](auto&& execute) { return outlineOf(encode(state, execute).at(0)); };
    // Each case runs after an execution of {0, 2} from the same commands, which prepares commands
    // 0 and 1. Another command buffer, or {2, 1} with just command 2, joins the batch. The ranges
    // {1, 2} and {0, 1} meet a command that is already prepared, so a new batch starts. A range in
    // a buffer is not known while encoding, so it also starts a new one, with a range draw behind
    // the barrier.
    const std::pair<const char*, std::function<void(Encoder&)>> cases[] = {
        {"pp|cc", [&](Encoder& encoder) { encoder.executeCommandsInBuffer(*other, {0, 3}); }},
        {"pp|cc", [&](Encoder& encoder) { encoder.executeCommandsInBuffer(*own, {2, 1}); }},
        {"p|c|p|c", [&](Encoder& encoder) { encoder.executeCommandsInBuffer(*own, {1, 2}); }},
        {"p|c|p|c", [&](Encoder& encoder) { encoder.executeCommandsInBuffer(*own, {0, 1}); }},
        {"p|c|r|p|c", [&](Encoder& encoder) { encoder.executeCommandsInBuffer(*own, *range, 0); }},
        {"p|c|p|c",
         [&](Encoder& encoder) {
             encoder.setBlendColor(1, 0, 0, 0);
             encoder.executeCommandsInBuffer(*own, {0, 2});
         }},
    };
    for (const auto& [outline, execute] : cases) {
        // The first execution is part of every case, so each expected outline includes its
        // patch-up and call.
        EXPECT_EQ(outlineWith([&](Encoder& encoder) {
                      encoder.executeCommandsInBuffer(*own, {0, 2});
                      execute(encoder);
                  }),
                  outline);
    }
    // Commands that inherit their pipeline share a batch while the state stays the same, even when
    // command 0 runs twice. A new pipeline or a new fill mode changes what they inherit, and each
    // starts another batch.
    EXPECT_EQ(outlineWith([&](Encoder& encoder) {
                  encoder.executeCommandsInBuffer(*inheriting, {0, 1});
                  encoder.executeCommandsInBuffer(*inheriting, {0, 1});
                  encoder.setRenderPipelineState(second.get());
                  encoder.executeCommandsInBuffer(*inheriting, {0, 1});
                  encoder.setTriangleFillMode(NYQTriangleFillMode::Lines);
                  encoder.executeCommandsInBuffer(*inheriting, {0, 1});
              }),
              "pp|cc|p|c|p|c");
}

TEST_F(IndirectExecution, ARangeInABufferAddsTheRangeStream) {
    const auto direct = triangles(kOwnState), other = triangles(kOwnState), commands = triangles(kOwnState);
    // One direct range and two ranges from a buffer, at offsets 8 and 16, so that the two ranges
    // can be told apart by address.
    const KernelCommand command = encode(plainPass(), [&](Encoder& encoder) {
                                      encoder.executeCommandsInBuffer(*direct, {0, 3});
                                      encoder.executeCommandsInBuffer(*other, *range, 8);
                                      encoder.executeCommandsInBuffer(*commands, *range, 16);
                                  }).at(0);

    // One range draw serves both ranges in the buffer. It stands in front of the patch-ups, and
    // the first barrier separates them, because it supplies what the patch-ups draw with.
    EXPECT_EQ(outlineOf(command), "r|ppp|ccc");
    EXPECT_EQ(recordOf(command).tiling.barrierCount, 2);
    const RenderSteps barriers = stepsOf(command, RenderStep::Kind::Barrier);
    EXPECT_THAT((Words{barriers[0].words[0], barriers[1].words[0]}), ElementsAre(0x21000160, 0x21000960));
    EXPECT_EQ(command.usageOf(*range), 0x41);

    const RenderSteps draws = test::drawsOf(command);
    // The count is 2, one vertex for each range record.
    EXPECT_THAT(draws[0].words, ElementsAre(0x61C40000, 2, 1, 0));
    // The second record, which belongs to the last execution.
    const auto record = command.read<RenderRangeRecord>(argumentOf(command, draws[0], 0) + sizeof(RenderRangeRecord));
    EXPECT_EQ(record.commands, commands->programAddress());
    EXPECT_EQ(record.range, range->gpuAddress() + 16);
    // The third call does not go to the commands directly but to a slot in memory, and the record
    // names that slot. The target lacks the aperture, so it is added back.
    EXPECT_EQ(record.callSlot, stepsOf(command, RenderStep::Kind::Call)[2].target + kAperture);
    EXPECT_EQ(command.read<uint32_t>(record.callSlot), 0x28000000);
    // Draw 0 is the range draw and draw 1 the patch-up of the direct range, so draw 3 is the
    // patch-up of the last execution. It reads its arguments from memory at the address that the
    // record names.
    EXPECT_EQ(record.patchUpDrawArguments, draws[3].as<VDM::IndirectDraw>().arguments.address());
    // The vertex count is 0 after encoding, with one instance, so the patch-up draws nothing until
    // the count is filled in.
    EXPECT_THAT((command.read<std::array<uint32_t, 4>>(record.patchUpDrawArguments)), ElementsAre(0, 1, 0, 0));
}

TEST_F(IndirectExecution, EachBufferOfRangeRecordsHasItsOwnDraw) {
    // A record has at least the four addresses that the test above reads, 32 bytes. For 200
    // records that is 6400 bytes or more, which does not fit in a pool buffer of 4096.
    constexpr uint32_t kExecutions = 200;
    for (const Pool pool : {Pool::IndirectRender, Pool::IndirectDrawStream, Pool::IndirectDrawSideStream}) {
        // Must be set before the pass is encoded, as that is when the records and streams are
        // written.
        travikControl().poolBufferSize[toUnderlying(pool)] = 4096;
    }
    std::vector<ZQV::Commands> commands(kExecutions);
    // Separate command buffers for the executions, so that no command is prepared twice and they
    // can stay in one batch.
    std::ranges::generate(commands, [&] { return triangles(kOwnState); });
    const KernelCommand command = encode(plainPass(), [&](Encoder& encoder) {
                                      for (uint32_t index = 0; index < kExecutions; ++index) {
                                          encoder.executeCommandsInBuffer(*commands[index], *range, 8 * index);
                                      }
                                  }).at(0);

    // The outline begins with the range draws, so the place of the first barrier is also their
    // number.
    const size_t rangeDraws = outlineOf(command).find('|');
    EXPECT_GT(rangeDraws, 1);
    // Walks along the ranges in the order of execution, 8 bytes at a time and across the borders
    // between record buffers. A record that is lost, doubled or out of order breaks the sequence.
    GpuAddress next = range->gpuAddress();
    const RenderSteps draws = test::drawsOf(command);
    for (const RenderStep& draw : std::span(draws).first(rangeDraws)) {
        const auto records = command.memoryFrom(argumentOf(command, draw, 0));
        // The draw's vertex count tells how many records lie in its buffer.
        for (const auto& record : test::readArrayAt<RenderRangeRecord>(records, 0, draw.words[1])) {
            ASSERT_EQ(record.range, std::exchange(next, next + 8));
        }
    }
    // Without this, a missing tail would go unnoticed: the walk must end 1600 bytes behind the
    // start.
    EXPECT_EQ(next, range->gpuAddress() + 8 * kExecutions);
}

TEST_F(IndirectExecution, ProloguesOfOwnPipelinesLoadWhatIsInherited) {
    // The commands have pipelines of their own but inherit buffers, and may be any type of draw.
    // So the pass has to set prologues for the vertex stage as well as for object and mesh.
    const auto commands = triangles(kInheritBuffers, kEveryDrawType);
    const Ref<NYQBuffer> vertices = newBuffer(), meshlets = newBuffer();
    const KernelCommand command = encode(plainPass(), [&](Encoder& encoder) {
                                      // Slot 30 gets an offset and a stride, which must both
                                      // arrive in the tables that the prologue loads.
                                      encoder.setVertexBuffer(vertices.get(), 16, 12, 30);
                                      encoder.setVertexBuffer(vertices.get(), 0, UINT64_MAX, 29);  // No own stride.
                                      encoder.setMeshBuffer(meshlets.get(), 0, 1);
                                      encoder.setVertexAmplificationCount(2, nullptr);
                                      encoder.executeCommandsInBuffer(*commands, *range, 0);
                                  }).at(0);
    EXPECT_EQ(command.usageOf(*vertices), 5);
    EXPECT_EQ(command.usageOf(*meshlets), 5);
    EXPECT_EQ(command.head().stages.work, kStageVertex | kStageObject | kStageMesh);

    // Steps 1 to 3 set the prologues: vertex, then object and mesh, then the fragment record.
    const RenderSteps steps = stepsBeforeCall(command);
    ASSERT_EQ(steps.size(), 5);
    EXPECT_THAT(steps[0].words, ElementsAre(0x40000020, 1));
    EXPECT_THAT((Words{steps[1].words[0], steps[2].words[0], steps[3].record[0]}),
                ElementsAre(0x40000040, 0x40000200, 0x00100000));
    EXPECT_THAT(steps[4].record, ElementsAre(0x04000000, 1));

    const auto vertex = registersAt(command, steps[1].as<VDM::VertexProgramAddressState>().program.address());
    // The prologue ends with a return, so the program of the command's own pipeline can load its
    // registers after it.
    EXPECT_EQ(vertex.ending, test::StateLoadTrace::Ending::Return);
    // ABI buffer 6 is the table of buffer addresses with 8 bytes a slot, and ABI buffer 14 the
    // table of strides with 4 bytes a slot. The address includes the offset of 16.
    EXPECT_EQ(command.read<GpuAddress>(vertex.abiBuffers.at(6) + 8 * 30), vertices->gpuAddress() + 16);
    EXPECT_EQ(command.read<uint32_t>(vertex.abiBuffers.at(14) + 4 * 30), 12);
    // The 64-bit marker for no own stride is shortened to the 32-bit one.
    EXPECT_EQ(command.read<uint32_t>(vertex.abiBuffers.at(14) + 4 * 29), UINT32_MAX);
    // ABI buffer 8 would hold the link tables of an inherited pipeline. These commands bring their
    // own pipelines, so the prologue loads none.
    EXPECT_FALSE(vertex.abiBuffers.contains(8));
    // The snapshot starts at buffer 35, and the whole table follows. Buffer 52 is the samplers' heap.
    const GpuAddress samplers = recordOf(command).render.common.samplerHeap;
    EXPECT_TRUE(command.canReach(samplers));
    // Entry 52 - 35 = 17 of the snapshot, which is byte 136.
    EXPECT_EQ(command.read<GpuAddress>(vertex.abiBuffers.at(4) + 8 * (52 - 35)), samplers);
    // The whole table starts at byte 280, behind 35 entries of 8 bytes. The heap appears in it a
    // second time, at byte 280 + 208 = 488.
    EXPECT_EQ(command.read<GpuAddress>(vertex.abiBuffers.at(4) + 280 + 8 * 26), samplers);

    const auto mesh = registersAt(command, steps[2].as<VDM::MeshProgramAddressState>().mesh.address());
    // The mesh buffer was bound at slot 1, so its address is 8 bytes into the table.
    EXPECT_EQ(command.read<GpuAddress>(mesh.abiBuffers.at(6) + 8), meshlets->gpuAddress());
    const auto fragment = test::fromWords<IndirectInheritedPipelineState::Fragment>(steps[3].record);
    EXPECT_TRUE(registersAt(command, fragment.program.address()).localMemory.value().hasImageBlock);
}

/// Here nothing shares an allocation, so a command reaches only what it lists.
struct SeparateAllocations {
    // Stays in force for the whole test, so that one listed allocation cannot make others
    // reachable by chance.
    SeparateAllocations() { travikControl().fault(TravikFailure::SubAllocation).failAlways(); }
};
// The order of the bases matters. They are constructed from left to right, so the fault is in
// force before the fixture makes its pipeline and its buffer.
class IndirectResidency : SeparateAllocations, public IndirectExecution {};

TEST_F(IndirectResidency, CommandsReachEachPoolAlsoBehindADrawThatReadsNone) {
    const auto commands = triangles(kOwnState);
    // A mesh draw, as the first use of its stages would list the pools.
    const KernelCommand command = encode(meshPipeline(), [&](Encoder& encoder) {
                                      encoder.drawMeshThreadgroups({1, 1, 1}, {1, 1, 1}, {32, 1, 1});
                                      encoder.executeCommandsInBuffer(*commands, {0, 1});
                                  }).at(0);
    // The last draw is the command's. Its vertex state has the prologue, whose ABI buffer 4 is the
    // table of the driver's slots, starting at slot 35.
    const GpuAddress prologue = programsOf(*test::drawsOf(command).back().state, RenderStage::Vertex).second;
    const GpuAddress table = registersAt(command, prologue).abiBuffers.at(4);
    for (const RenderSlot pool :
         {kRenderSlotTextureReadDescriptors, kRenderSlotTextureWriteDescriptors, kRenderSlotTextureExtraWords,
          kRenderSlotSamplerHeap, kRenderSlotAccelerationStructures, kRenderSlotVisibleFunctionTables,
          kRenderSlotIntersectionFunctionTables, kRenderSlotTensors}) {
        const auto address = command.read<GpuAddress>(table + sizeof(GpuAddress) * (toUnderlying(pool) - 35));
        // A null entry passes. Any other address must be reachable through the resources that the
        // pass lists.
        EXPECT_TRUE(address == 0 || command.canReach(address)) << pool;
    }
}

TEST_F(IndirectExecution, AnInheritedPipelineGivesTheWordsOfItsOwnRecord) {
    constexpr Fields kWithMemory = "threadgroup: {memory_words: 24}";
    const auto descriptor = forCommands<NYQMeshRenderPipelineDescriptor>();
    // The first pipeline has an object stage with memory of its own. The second has none, so its
    // object stage must be marked as passing through.
    const Pipeline withObjects = meshPipeline("threadgroup: {memory_words: 8}", kWithMemory, descriptor);
    const Pipeline meshesAlone = meshPipeline(nullptr, kWithMemory, descriptor);
    // The one pipeline here with a linked fragment stage, which gives it separate link tables.
    const Pipeline linked = commandPipeline("", R"(constant_data: [1], data_symbols: [{name: "t"}],
        table_references: ["t"], linker: {constructor_bytes: 8})");
    const auto commands = newCommands(*device, kEveryDrawType, kInheritPipeline);
    for (const Pipeline& bound : {state, linked, withObjects, meshesAlone}) {
        // Whatever is not one of the two vertex pipelines is a mesh pipeline. A pipeline added to
        // the list must fit this rule, as it decides how the steps below are read.
        const bool isMesh = bound != state && bound != linked;
        const auto& pipeline = ZQVQ7TFamilyRenderPipeline::implOf(*bound);
        const auto& expected = pipeline.executeIndirectRecord();
        const KernelCommand command = encode(bound, [&](Encoder& encoder) {
                                          encoder.setBlendColor(1, 2, 3, 4);
                                          encoder.executeCommandsInBuffer(*commands, {0, 1});
                                      }).at(0);
        const RenderSteps steps = stepsBeforeCall(command);
        // With the pipeline inherited, one step for the geometry stages and one for the fragment
        // stage are left, where the test of own pipelines finds five.
        ASSERT_EQ(steps.size(), 2);

        const StageProgramWords program =
            isMesh ? steps[0].as<VDM::GeometryState>().meshProgram : steps[0].as<VertexShaderWords>().program;
        // The program of the pass has an address, and the one in the pipeline's record has zero
        // there. So the address is cleared before the words are compared.
        EXPECT_EQ(test::wordsIn(program.withAddress(0)),
                  test::wordsIn(isMesh ? expected.mesh.meshProgram : expected.vertex.program));
        const auto& branch = isMesh ? expected.meshBranch : expected.vertexBranch;
        // The pipeline's branch must occur somewhere in the 156 bytes from the start of the
        // program; its exact place is not fixed here.
        EXPECT_FALSE(std::ranges::search(command.memory(program.address(), 156), branch).empty());

        auto fragment = test::fromWords<FragmentStateWords>(steps[1].record);
        const auto prologue =
            test::traceStateLoad(command.memoryFrom(fragment.program.address()), {.mayBeUnfinished = true});
        const auto& tables = pipeline.stage(RenderStage::Fragment).loader_runtime_state;
        // For an inherited pipeline the prologue does load ABI buffer 8, with the two link table
        // addresses side by side.
        EXPECT_THAT((command.read<std::array<GpuAddress, 2>>(prologue.abiBuffers.at(8))),
                    ElementsAre(tables.gotAddress(), tables.constructorsAddress()));
        // The two addresses differ for the linked pipeline and are the same for the others.
        EXPECT_EQ(tables.gotAddress() != tables.constructorsAddress(), bound == linked);
        fragment.program = fragment.program.withAddress(0);
        EXPECT_EQ(test::wordsIn(fragment), test::wordsIn(expected.fragment));
        // Draw 0 is the patch-up, since the application draws nothing itself.
        const auto parameters =
            command.read<RenderPatchUpParameters>(argumentOf(command, test::drawsOf(command)[0], 1));
        // The patch-up gets the same fragment words and branch as the pipeline's record, so that
        // it can write them for the commands.
        EXPECT_EQ(test::wordsIn(parameters.inherited.fragment), test::wordsIn(expected.fragment));
        EXPECT_THAT(parameters.inherited.fragmentBranch, testing::ElementsAreArray(expected.fragmentBranch));
        EXPECT_THAT(parameters.blendColor, ElementsAre(1, 2, 3, 4));
        // Takes either the patch-up parameters or the pipeline's record, two types whose members
        // have the same names.
        const auto meshMembersOf = [](const auto& record) {
            return Words{record.meshThreadgroupBytes, record.meshPrimitiveType, record.meshObjectType,
                         record.objectIsPassThrough, record.objectThreadgroupBytes};
        };
        if (isMesh) {
            EXPECT_EQ(meshMembersOf(parameters), meshMembersOf(expected));
            const MeshStageWords& stage = pipeline.mesh_variant()->mesh_load_record;
            EXPECT_EQ((std::array{parameters.meshPrimitives, parameters.meshPrimitiveWords, parameters.meshMemory}),
                      (std::array{stage.primitives, stage.primitiveWords, stage.memory}));
            EXPECT_EQ(parameters.objectIsPassThrough, bound == meshesAlone);
            // The object stage asks for 8 words of memory, which are 32 bytes. Without an object
            // stage there is none.
            EXPECT_EQ(parameters.objectThreadgroupBytes, bound == withObjects ? 32 : 0);
        }
    }
}

TEST_F(IndirectExecution, AnInheritedPipelineMayDiscardItsPrimitives) {
    const auto commands = newCommands(*device, NYQIndirectCommandTypeDraw, kInheritPipeline);
    // Both values are tried, so a bit that is stuck at either one fails.
    for (const bool rasterizes : {true, false}) {
        auto descriptor = forCommands<NYQRenderPipelineDescriptor>();
        descriptor.isRasterizationEnabled = rasterizes;
        const KernelCommand command = encode(pipeline("", "", descriptor), [&](Encoder& encoder) {
                                          encoder.executeCommandsInBuffer(*commands, {0, 1});
                                      }).at(0);
        const auto parameters =
            command.read<RenderPatchUpParameters>(argumentOf(command, test::drawsOf(command)[0], 1));
        // The bit that discards output must be clear exactly when the pipeline rasterizes.
        EXPECT_EQ(VertexShaderWords::kDiscardsOutput.get(parameters.inherited.vertex.control) == 0, rasterizes);
    }
}

TEST_F(IndirectExecution, ACommandFindsViewMappingsThoughTheEncoderHasSetNone) {
    auto descriptor = forCommands<NYQRenderPipelineDescriptor>();
    descriptor.maxVertexAmplificationCount = 2;
    // The view mappings are this program's one record, so their address is the pointer at
    // firstRecord().
    const Program vertex{.records = {kRenderSlotViewMappings}};
    const Pipeline amplified = pipeline(vertex.fields().c_str(), "", descriptor);
    const auto commands = newCommands(*device, NYQIndirectCommandTypeDraw);
    commands->indirectRenderCommandAtIndex(0)->setRenderPipelineState(*amplified);
    commands->indirectRenderCommandAtIndex(0)->drawPrimitives(NYQPrimitiveType::Triangle, 0, 3, 1, 0);
    // The bound pipeline does not ask for view mappings and the encoder sets no amplification
    // count, so nothing but the execution can bring them into the pass.
    const KernelCommand pass =
        encode(state, [&](Encoder& encoder) { encoder.executeCommandsInBuffer(*commands, {0, 1}); }).at(0);
    const auto [own, prologue] = programsOf(*test::drawsOf(pass).back().state, RenderStage::Vertex);
    // The mappings come either from the prologue or from the command's own program, so the
    // registers of both are looked at together.
    const test::StateLoadTrace found = test::registersBehind(registersAt(pass, prologue), pass, own);
    EXPECT_TRUE(pass.canReach(found.pointer(2 * vertex.firstRecord())));
}

TEST_F(IndirectExecution, ADrawOfACommandFindsWhatADirectOneFinds) {
    using enum RenderStage;
    using enum NYQPrimitiveType;
    // Numbers 1 to 64 fill the first 256 bytes, which takes in every offset used below.
    auto* const words = static_cast<uint32_t*>(range->contents());
    std::iota(words, words + 64, 1);  // So that no two places in it look alike.
    const Program fragment{.constants = {{27, 0, 4}}};
    const Programs vertices{{Vertex,
                             {.records = {kRenderSlotBaseVertex, kRenderSlotBaseInstance, kRenderSlotBaseInstanceValue,
                                          kRenderSlotViewMappings},
                              .constants = {{84, 0, 1}, {131, 1, 1}}}},
                            {Fragment, fragment}};
    // Start 7, count 6, two instances and base instance 5 are all different, so arguments that
    // change places cannot go unnoticed.
    expectSameFindings(vertices, [](auto& target) { target.drawPrimitives(LineStrip, 7, 6, 2, 5); });
    // The base vertex is negative, so its sign has to survive both ways.
    expectSameFindings(vertices, [this](auto& target) {
        target.drawIndexedPrimitives(LineStrip, 6, NYQIndexType::UInt16, *range, 0, 2, -3, 5);
    });

    const Programs patches{
        {Vertex,
         {.records = {kRenderSlotPatchIndices, kRenderSlotControlPointIndices, kRenderSlotBaseInstance},
          .constants = {{60, 3, 1}, {60, 5, 1}},
          .more = "tessellation: {post_tessellation: 2}"}},
        {Fragment, fragment}};
    // The encoder and a command take tessellation factors differently: a separate call for one,
    // members of the argument for the other. The target's type chooses at compile time, as neither
    // branch would compile for the other type. Both describe the same draw, with patch indices at
    // byte 8 and control point indices at byte 16.
    expectSameFindings(patches, [this](auto& target) {
        if constexpr (std::is_same_v<decltype(target), Encoder&>) {
            target.setTessellationFactorBuffer(range.get(), 0, 48);
            target.drawIndexedPatches(4, 1, 2, range.get(), 8, range.get(), 16, 3, 4);
        } else {
            target.drawIndexedPatches({4, 1, 2, range.get(), 8, 3, 4, range.get(), 0, 48}, range.get(), 16);
        }
    });

    // No fragment program is listed, so only the object and mesh stages are compared.
    const Programs meshes{{Object,
                           {.records = {kRenderSlotMeshGrid, kRenderSlotMeshGridScale},
                            .constants = {{43, 0, 1}, {43, 1, 1}},
                            .more = "threadgroup: {memory_words: 8}"}},
                          {Mesh, {.constants = {{43, 0, 1}}, .more = "threadgroup: {memory_words: 24}"}}};
    expectSameFindings(meshes, [](auto& target) { target.drawMeshThreadgroups({2, 3, 4}, {4, 2, 1}, {32, 1, 1}); });
    // The grid is given in threads here, and its 3 is not a multiple of the 2 below it.
    expectSameFindings(meshes, [](auto& target) { target.drawMeshThreads({64, 3, 4}, {4, 2, 1}, {32, 1, 1}); });
}

/// An execution does not know which pipelines its commands bring along.
TEST_F(IndirectExecution, APassIsMarkedForTheCommandsPipelinesAsIfTheyWereBound) {
    // Gathers what pipelines mark in a pass as plain numbers, so that two passes compare in one
    // step.
    const auto marksOf = [](const Commands& passes) {
        const auto [tiling, render] = recordOf(passes.at(0));
        const ZQV3DCommandCommonRec& common = render.common;
        return std::to_array<uint64_t>({tiling.firstProgramFlag, tiling.cannotSplit, common.firstProgramFlag,
                                        common.memoryFlag, common.fragmentFlag, toUnderlying(common.fragmentFeature),
                                        common.splitControl, common.spill.minimumPoolBytes,
                                        TileProgramWords::kPassControlMask.get(common.background.program.control)});
    };
    // A row changes one property, and the rest keep their defaults, so a failure points to that
    // property.
    const struct {
        Fields vertex = "", fragment = "";
        uint64_t visibilityGroup = UINT32_MAX;
    } cases[] = {
        {.vertex = "program: {sets_command_flag: true}"},
        {.fragment = "program: {sets_command_flag: true}"},
        {.fragment = "program: {sets_fragment_flag: true}"},
        {.fragment = "program: {accesses_memory: true}"},
        {.fragment = "written_buffers: [1]"},
        {.fragment = "program: {base_spill_bytes: 4096, spill_bytes: 4096}"},
        {.fragment = "arch: {fragment: {explicit_lib: {slot_elements: [1]}}}"},
        {.visibilityGroup = 3},
    };
    for (const auto& [vertex, fragment, visibilityGroup] : cases) {
        // Every row gets a device of its own. The marks follow from the pipelines made on the
        // device, so one from an earlier row would mark the later passes too and hide a missing
        // mark.
        struct : RenderTest {
            using RenderTest::device;
            void TestBody() override {}
        } fresh;
        auto descriptor = forCommands<NYQRenderPipelineDescriptor>();
        descriptor.explicitVisibilityGroupID = visibilityGroup;
        // Must exist before either pass is encoded. The commands never refer to it; having been
        // made for indirect commands on this device is what counts.
        const Pipeline own = fresh.pipeline(vertex, fragment, descriptor);
        const Pipeline unused = fresh.pipeline();
        const auto commands = newCommands(*fresh.device, NYQIndirectCommandTypeDraw);
        const auto execute = [&](Encoder& encoder) { encoder.executeCommandsInBuffer(*commands, {0, 1}); };
        // Binds and draws with the pipeline under test, so its marks come in the ordinary way. The
        // other pass binds the unused pipeline and must end up with the same marks through the
        // execution alone.
        const auto drawAndExecute = [&](Encoder& encoder) {
            drawTriangle(encoder);
            execute(encoder);
        };
        EXPECT_EQ(marksOf(fresh.encode(unused, execute)), marksOf(fresh.encode(own, drawAndExecute)))
            << vertex << fragment;
    }
}

/// The GPU shades only after it has prepared the commands for both executions.
TEST_F(IndirectExecution, EachExecutionShadesWithThePipelineThatItInherits) {
    const auto commands = newCommands(*device, NYQIndirectCommandTypeDraw, kInheritPipeline);
    // Uses buffer 1 where the fixture's pipeline uses buffer 0, so that the two have different
    // words to tell apart.
    const Pipeline other = commandPipeline("buffers: [1]", "buffers: [1]");
    const KernelCommand command = encode(state, [&](Encoder& encoder) {
                                      encoder.executeCommandsInBuffer(*commands, {0, 3});
                                      encoder.setRenderPipelineState(other.get());
                                      encoder.executeCommandsInBuffer(*commands, {0, 3});
                                  }).at(0);
    EXPECT_EQ(outlineOf(command), "p|c|p|c");
    // The commands have no place for a fragment branch. With one place for both executions, the
    // second patch-up would replace the first one's branch before anything is shaded.
    EXPECT_EQ(commands->renderLayout().fragmentBranchOffset, kAbsentInLayout);

    const RenderSteps patchUps = test::drawsOf(command);
    std::vector<FragmentStateWords> shading;
    // Collects the fragment records in stream order, which is the order of the executions.
    for (const RenderStep& step : test::walkRenderStream(command)) {
        if (!step.record.empty() && step.record[0] == FragmentStateWords::kHeader) {
            shading.push_back(test::fromWords<FragmentStateWords>(step.record));
        }
    }
    ASSERT_EQ(patchUps.size(), 2u);
    ASSERT_EQ(shading.size(), 2u);
    const Pipeline inherited[] = {state, other};
    for (size_t execution = 0; execution < 2; ++execution) {
        const auto& expected = ZQVQ7TFamilyRenderPipeline::implOf(*inherited[execution]);
        const auto parameters = command.read<RenderPatchUpParameters>(argumentOf(command, patchUps[execution], 1));
        EXPECT_EQ(test::wordsIn(parameters.inherited.fragment),
                  test::wordsIn(expected.executeIndirectRecord().fragment));
        // The branch of each execution leads to the fragment program of the pipeline that was
        // bound when it was encoded.
        EXPECT_EQ(registersAt(command, shading[execution].program.address()).branchTarget,
                  expected.fragment_variant()->esl_state.indirectProgramAddress());
    }
}

TEST_F(IndirectExecution, InheritedBuffersAreListedAsWrittenWhereAProgramMayWriteThem) {
    constexpr Fields kReads = "buffers: [0, 1]", kWrites = "buffers: [0], written_buffers: [1]";
    const Pipeline reader = commandPipeline(kReads, kReads);
    // Ordered by the stage that writes: vertex first, then fragment. The index !inVertexStage
    // below depends on this order.
    const Pipeline writers[] = {commandPipeline(kWrites, kReads), commandPipeline(kReads, kWrites)};
    const auto inheriting = newCommands(*device, NYQIndirectCommandTypeDraw, kInheritPipeline | kInheritBuffers);
    // Commands with pipelines of their own, where the encoder cannot tell which of the device's
    // pipelines will run.
    const auto ownPipelines = newCommands(*device, NYQIndirectCommandTypeDraw, kInheritBuffers);
    const std::array buffers{newBuffer(), newBuffer()};
    const auto usagesWith = [&](const Pipeline& bound, const ZQV::Commands& executed, bool inVertexStage) {
        const KernelCommand command = encode(bound, [&](Encoder& encoder) {
            for (uint32_t index = 0; index < 2; ++index) {
                inVertexStage ? encoder.setVertexBuffer(buffers[index].get(), 0, index)
                              : encoder.setFragmentBuffer(buffers[index].get(), 0, index);
            }
            encoder.executeCommandsInBuffer(*executed, {0, 1});
        })[0];
        // Asking for the value also checks that both buffers are listed, as a missing usage
        // throws.
        return std::pair(command.usageOf(*buffers[0]).value(), command.usageOf(*buffers[1]).value());
    };
    for (const bool inVertexStage : {false, true}) {
        // The stage that may write adds its bit to the 5 of a buffer that is read: 5 | 2 = 7 for
        // vertex, 5 | 8 = 13 for fragment.
        const uint32_t written = 5 | (inVertexStage ? 2 : 8);
        EXPECT_EQ(usagesWith(reader, inheriting, inVertexStage), std::pair(5u, 5u));
        EXPECT_EQ(usagesWith(writers[!inVertexStage], inheriting, inVertexStage), std::pair(5u, written));
        // The bound pipeline just reads, but the writers exist on the device and a command could
        // bring one along. Buffer 0 stays at 5, since no pipeline here writes it: the slots are
        // judged one by one.
        EXPECT_EQ(usagesWith(reader, ownPipelines, inVertexStage), std::pair(5u, written));
    }
}

TEST_F(IndirectExecution, OwnPipelinesGetTheSpillMemoryOfTheLargest) {
    const auto commands = triangles(kOwnState);
    // Encodes a new pass at every call, as the size is settled while encoding.
    const auto spillPages = [&] {
        const auto record = recordOf(
            encode(plainPass(), [&](Encoder& encoder) { encoder.executeCommandsInBuffer(*commands, {0, 1}); }).at(0));
        return std::pair(record.tiling.spill.idealPagesRequired, record.render.common.spill.idealPagesRequired);
    };
    const auto before = spillPages();
    constexpr char kSpills[] = "program: {base_spill_bytes: 4096, spill_bytes: 4096}";
    // The result is dropped at once. Having made the pipeline is enough to raise the spill memory
    // of later passes, in both parts of the record.
    commandPipeline(kSpills, kSpills);
    const auto after = spillPages();
    EXPECT_GT(after.first, before.first);
    EXPECT_GT(after.second, before.second);
}

TEST_F(IndirectExecution, OwnPipelinesThatMayTraceRaysGetStacksAndTheEmulationTable) {
    const Pipeline tracing =
        commandPipeline("",
                        "buffers: [69, 64, 65], program: {traces_rays: true}, linker: {ray_driver_payload_bytes: 64, "
                        "ray_user_payload_bytes: 16, ray_user_payload_alignment: 4, ifb_payload_variants: 1}");
    auto& emulation = getOrCreateIFBEmulationIFTable(core);
    const KernelCommand direct = encode(tracing, [](Encoder& encoder) { drawTriangle(encoder); }).at(0);
    // A direct draw gets the table for the one payload variant that its pipeline names.
    EXPECT_EQ(registersAt(direct, test::drawsOf(direct).at(0).state->fragmentProgram()).pointer(0),
              intersectionTableHandle(emulation.tableFor(1)->buffer->gpuAddress()));

    // An execution cannot know the variants its commands need, so it is expected to list the table
    // for all groups.
    const ZQVBuffer& table = *emulation.tableFor(RaytracingConstantsCommon::kAllEmulatedGroups)->buffer;
    // The tracing pipeline exists in both rounds. Without support for ray tracing in the
    // descriptor, the pass must get neither stacks nor the table.
    for (const bool tracesRays : {false, true}) {
        NYQIndirectCommandBufferDescriptor descriptor = commandsOf(NYQIndirectCommandTypeDraw);
        descriptor.supportRayTracing = tracesRays;
        const auto commands = device->newIndirectCommandBufferWithDescriptor(descriptor, 1);
        const KernelCommand command =
            encode(plainPass(), [&](Encoder& encoder) { encoder.executeCommandsInBuffer(*commands, {0, 1}); }).at(0);
        EXPECT_EQ(recordOf(command).render.common.rayTracing.cliqueCount,
                  tracesRays ? recordOf(direct).render.common.rayTracing.cliqueCount : 0);
        EXPECT_EQ(command.usageOf(table).has_value(), tracesRays);
    }
}

TEST_F(IndirectExecution, StartsOverInANewPassWhereverTheListRefuses) {
    const auto commands = triangles(kInheritBuffers);
    const Ref<NYQBuffer> vertices = newBuffer();
    sys::FaultTrigger& refusal = travikControl().fault(TravikFailure::ResourceListAdd);
    // Refuses the first addition to the resource list, then the second, and so on, until an
    // execution makes fewer additions than that and nothing is refused.
    for (uint64_t nth = 1;; ++nth) {
        bool refused = false;
        const Commands passes = encode(state, [&](Encoder& encoder) {
            encoder.setVertexBuffer(vertices.get(), 0, 5);
            // Armed after the buffer is bound and disarmed right after the execution, so that no
            // other addition of the pass can fail.
            refusal.failNth(nth);
            encoder.executeCommandsInBuffer(*commands, {0, 3});
            // The trigger disarms itself when it fires, so one that is still armed was not
            // reached.
            refused = !refusal.armed();
            refusal.disarm();
        });
        if (!refused) {
            // At least three additions were refused in turn before the loop ended, so the checks
            // below have really run.
            EXPECT_GT(nth, 3);
            break;
        }
        ASSERT_EQ(passes.size(), 2) << nth;
        // The first pass keeps nothing of the refused execution, and the second has it whole.
        EXPECT_EQ(outlineOf(passes[0]), "") << nth;
        EXPECT_EQ(outlineOf(passes[1]), "p|c") << nth;
        // The buffer was bound in the first pass, so it must be carried over and listed again.
        EXPECT_EQ(passes[1].usageOf(*vertices), 5) << nth;
    }
}

TEST_F(IndirectExecution, AListTooSmallForThePipelineAndTheCommandsIsNamed) {
    const auto commands = triangles(kOwnState);
    const NYQRenderPassDescriptor pass = plainPass();
    const auto execute = [&](Encoder& encoder) {
        encoder.setRenderPipelineState(state.get());
        encoder.executeCommandsInBuffer(*commands, *range, 0);
    };
    // Measured with the usual capacity, before the loop limits it.
    const auto needed = static_cast<uint32_t>(encode(pass, execute).at(0).resources().size());
    // Tries every capacity from half of what is needed up to one too few.
    for (uint32_t capacity = needed / 2; capacity < needed; ++capacity) {
        travikControl().resourceListCapacity = capacity;
        commandBuffer = queue->commandBuffer();
        // Must exist before the pass is encoded, to catch the report. Exactly one message is
        // expected.
        const sys::Recorder reports;
        EXPECT_TRUE(encode(pass, execute).back().head().skip) << capacity << " of " << needed;
        EXPECT_THAT(reports.messages(), ElementsAre(testing::HasSubstr("resources that its list can hold")));
    }
}

TEST_F(IndirectExecution, TheNewerEncoderTakesAddressesAndTheBuffersThatCommandsCanInherit) {
    const auto commands = triangles(kInheritBuffers);
    const auto allocator = device->newCommandAllocator();
    const auto newer = device->newCommandBuffer();
    const auto queue = device->newNYQ4CommandQueue();
    const NYQRenderPassDescriptor pass = plainPass();
    // Each execution finds memory that the one before has written.
    for (const bool hasStrides : {true, false}) {
        // 255 slots are more than commands can inherit and 2 are fewer, so both the upper limit
        // and the unbound rest are covered.
        for (const uint8_t slots : {255, 2}) {
            SCOPED_TRACE(testing::Message() << uint32_t{slots} << " slots, strides: " << hasStrides);
            const auto table = device->newArgumentTableWithDescriptor(
                {.maxBufferBindCount = slots, .supportAttributeStrides = hasStrides}, nullptr);
            for (uint32_t index = 0; index < std::min<uint32_t>(slots, kUserTableBuffers); ++index) {
                hasStrides ? table->setAddress(0x1234'0000 + index, 100 + index, index)
                           : table->setAddress(0x1234'0000 + index, index);
            }
            newer->beginCommandBufferWithAllocator(allocator.get());
            const auto encoder = newer->renderCommandEncoderWithDescriptor(pass);
            encoder->setArgumentTable(table.get(), NYQRenderStageVertex);
            // The range is a bare address here, so the encoder has no buffer to list, and the
            // check of its usage below expects none.
            encoder->executeCommandsInBuffer(*commands, range->gpuAddress());
            encoder->endEncoding();
            newer->endCommandBuffer();
            NYQ4CommandBuffer* const buffers[] = {newer.get()};
            queue->commit(buffers);

            const KernelCommand command = test::segmentsOf(recorder.last()).at(0);
            EXPECT_EQ(outlineOf(command), "r|p|c");
            EXPECT_FALSE(command.usageOf(*range));
            const auto prologue = stepsBeforeCall(command).at(1).as<VDM::VertexProgramAddressState>().program.address();
            const auto abiBuffers = registersAt(command, prologue).abiBuffers;
            // Slot 1 is bound in every round, slot 30 just with 255 slots. With 2 slots its
            // address and stride must read 0, even though an earlier round may have left values in
            // that memory.
            for (const uint32_t index : {1, 30}) {
                const bool isBound = index < slots;
                EXPECT_EQ(command.read<GpuAddress>(abiBuffers.at(6) + 8 * index), isBound ? 0x1234'0000 + index : 0);
                EXPECT_EQ(command.read<uint32_t>(abiBuffers.at(14) + 4 * index),
                          isBound && hasStrides ? 100 + index : 0);
            }
            // Comes after the checks, as they read memory that the next round may write again.
            allocator->reset();
        }
    }
}

using IndirectExecutionDeathTest = IndirectExecution;

// googletest runs suites whose names end in DeathTest ahead of the others, hence the alias.
TEST_F(IndirectExecutionDeathTest, TheFirstBufferOfRangeRecordsMustBeListed) {
    const auto commands = triangles(kOwnState);
    const auto refuseIt = [&](Encoder& encoder) {
        // Lists the range buffer early, and the direct execution does the same for the commands.
        // The next addition to the list, which is made to fail, is then the buffer of range
        // records.
        encoder.useResource(range.get(), NYQResourceUsageRead);
        encoder.executeCommandsInBuffer(*commands, {0, 1});
        travikControl().fault(TravikFailure::ResourceListAdd).failNth(1);
        encoder.executeCommandsInBuffer(*commands, *range, 0);
    };
    // The statement runs in a child process, so the armed fault does not outlast it here.
    EXPECT_DEATH(encode(plainPass(), refuseIt), "pool 17");
}

TEST(IndirectExecutionPrograms, ASecondDeviceWorksAfterTheFirstHasGone) {
    // The fixture is made and destroyed within a round, so the second device starts after the
    // first has gone. What the first left behind in the process must not reach into the second.
    for (int round = 0; round < 2; ++round) {
        // A plain object, so googletest calls no SetUp for it: the constructors have to prepare
        // everything that is used below.
        struct : IndirectExecution {
            void TestBody() override {}
        } fixture;
        const auto commands = fixture.triangles(kOwnState);
        const auto passes = fixture.encode(fixture.plainPass(), [&](NYQRenderCommandEncoder& encoder) {
            encoder.executeCommandsInBuffer(*commands, *fixture.range, 0);
        });
        EXPECT_EQ(fixture.outlineOf(passes.at(0)), "r|p|c");
    }
}

}  // namespace
}  // namespace ZQV
