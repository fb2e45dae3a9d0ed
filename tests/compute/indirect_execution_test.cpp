// Indirect command buffers and function tables in a compute pass.
#include "compute/zqvs_compute_arguments.h"

#include "indirect/zqva_indirect_command_buffer.h"
#include "platform/system/recorder.h"
#include "programs/driver/zqvs_driver_intersection_table.h"
#include "programs/driver/zqvs_driver_pipelines.h"
#include "programs/driver/zqvs_emulation_table.h"
#include "programs/function_tables/zqva_intersection_function_table.h"
#include "programs/pipelines/zqva_compute_pipeline.h"
#include "submission/zqva_context.h"
#include "tests/support/command_registers.h"
#include "tests/support/compute_fixture.h"

#include <nyxel/indirect_command.h>
#include <nyxel/texture.h>

#include <regex>

namespace ZQV {
namespace {

using testing::ElementsAre;
using Encoder = NYQComputeCommandEncoder;
using Kind = test::ComputeStep::Kind;

// Encodes executions of indirect commands and then decodes the committed stream. The helpers part
// what the encoder itself emitted from what stands in the command buffer it calls, so a test can
// check the two separately.
class IndirectExecution : public ComputeTest {
protected:
    // Makes room for 100 commands, so ranges in the tests must stay within 0 to 99. One flag
    // switches the inheriting of pipeline and buffers together; a test that wants only one of them
    // builds its own descriptor.
    NYQIndirectCommandBuffer* newCommands(bool inherits = false, NYQResourceOptions options = 0) {
        return keep(
            device->newIndirectCommandBufferWithDescriptor({.commandTypes = NYQIndirectCommandTypeConcurrentDispatch,
                                                            .inheritPipelineState = inherits,
                                                            .inheritBuffers = inherits},
                                                           100, options));
    }

    /// The steps outside the buffers' own commands.
    static test::ComputeSteps passSteps(const test::KernelCommand& command) {
        // A call is kept as a step, but everything after it up to and including its return is
        // dropped, and so are jumps. For example, launch, barrier, call, launch, return, barrier
        // comes out as launch, barrier, call, barrier. The flag is updated after the step is
        // judged, which is why the call itself gets in and the return does not.
        test::ComputeSteps steps;
        bool inCall = false;
        for (const test::ComputeStep& step : test::decodeComputeStream(command)) {
            if (!inCall && step.kind != Kind::Jump) {
                steps.push_back(step);
            }
            inCall = step.kind == Kind::Call || (inCall && step.kind != Kind::Return);
        }
        return steps;
    }

    static std::string passOutline(const test::KernelCommand& command) {
        return std::regex_replace(outlineOf(command), std::regex(R"(\(+[^)]*\))"), "c");
    }

    // The first pointer register of a range or patch kernel holds the address of its record. The
    // step passed in must therefore be the launch of such a kernel, not of a user's kernel.
    static ComputeExecutionRecord recordOf(const test::KernelCommand& command, const test::ComputeStep& kernel) {
        return command.read<ComputeExecutionRecord>(registersOf(command, kernel).pointer(0));
    }

    // Members are initialized in the order of their declaration, after the base fixture, so the
    // device exists here and the reference below finds a finished buffer. That reference stays
    // with this first buffer even when a test assigns another one to this pointer.
    NYQIndirectCommandBuffer* commands = newCommands();
    const ZQVQ7TFamilyIndirectCommandBuffer& impl = ZQVQ7TFamilyIndirectCommandBuffer::of(*commands);
};

// Of the four executions only the first and the last leave anything in the stream. The empty range
// {7, 0} is dropped silently, while the buffer made outside the aperture is dropped with a logged
// failure. Hence the outline shows "LBScB" just twice.
TEST_F(IndirectExecution, ARangeIsCutByItsKernelAndThenCalled) {
    const sys::Recorder log;
    const auto command = encode([&](Encoder& encoder) {
        encoder.executeCommandsInBuffer(commands, {5, 5});
        encoder.executeCommandsInBuffer(commands, {7, 0});
        encoder.executeCommandsInBuffer(newCommands(false, NYQResourceOutsideAperture), {0, 1});
        encoder.executeCommandsInBuffer(commands, {0, 100});
    })[0];
    EXPECT_THAT(log.failures(), ElementsAre("executeCommandsInBuffer has no effect: the buffer was made with "
                                            "NYQResourceOutsideAperture"));
    ASSERT_EQ(passOutline(command), "LBScBLBScB");
    const auto steps = passSteps(command);
    // The range kernel runs one thread for each command, here 5 in a single threadgroup. For the
    // 100 commands of the last execution the threadgroup stays at 32.
    EXPECT_THAT(steps[0].launch.threadsPerGrid, ElementsAre(5, 1, 1));
    EXPECT_THAT(steps[0].launch.threadsPerThreadgroup, ElementsAre(5, 1, 1));
    EXPECT_EQ(steps[1].words[0], 0x60000960u);
    // The call jumps straight to the first command of the range. Entries are 48 bytes apart, so
    // command 5 begins 5 * 48 = 240 bytes behind the start of the entries.
    EXPECT_EQ(steps[3].target, impl.programAddress() + impl.computeLayout().entries.offset + 5 * 48);
    EXPECT_THAT(steps[5].launch.threadsPerThreadgroup, ElementsAre(32, 1, 1));
    // The range kernel rewrites the commands, so their buffer is listed with 3, as written buffers
    // are, and not with the 1 of a buffer that is only read.
    EXPECT_EQ(command.usageOf(*commands), 3u);

    // The last command is inclusive: the range {5, 5} covers commands 5 to 9, as 5 + 5 - 1 = 9.
    const ComputeExecutionRecord record = recordOf(command, steps[0]);
    EXPECT_THAT((Words{record.firstCommand, record.lastCommand, record.maxRangeKernelThreads}),
                ElementsAre(5, 9, 1024));
    EXPECT_EQ(registersOf(command, steps[0]).pointer(2), impl.programAddress());
}

// When the range lies in GPU memory, the encoder knows neither the place to call nor the number of
// threads. A patch kernel, the first L, fills in both, and the range kernel becomes an indirect
// launch, the I. The barrier between the two makes the sizes visible before they are used.
TEST_F(IndirectExecution, ARangeInGpuMemoryIsReadByThePatchKernelFirst) {
    NYQBuffer* range = newBuffer();
    const auto command = encode([&](Encoder& encoder) { encoder.executeCommandsInBuffer(commands, range, 8); })[0];
    ASSERT_EQ(passOutline(command), "LBIBScB");
    const auto steps = passSteps(command);
    EXPECT_THAT((Words{steps[1].words[0], steps[3].words[0]}), ElementsAre(0x60000160, 0x60000960));

    const ComputeExecutionRecord record = recordOf(command, steps[0]);
    // The offset of 8 given to the encoder is already added to the address, so the kernel reads
    // the range right at this pointer.
    EXPECT_EQ(record.range, range->gpuAddress() + 8);
    // The call goes to a stub that the patch kernel can rewrite, and the range kernel takes its
    // launch sizes from memory that the same record names. If either address differed from the one
    // in the stream, the patch would go unseen.
    EXPECT_EQ(record.callStub, steps[5].target);
    EXPECT_EQ(record.rangeKernelSizes, steps[2].launch.indirectAddress);
    // These are the contents before the GPU has run. Both size triples start with 0, since the
    // number of commands is not known while encoding.
    EXPECT_THAT((command.read<std::array<uint32_t, 3>>(record.callStub)), ElementsAre(0x30000000, 0, 0x80000000));
    EXPECT_THAT((command.read<std::array<uint32_t, 6>>(record.rangeKernelSizes)), ElementsAre(0, 1, 1, 0, 1, 1));
    EXPECT_EQ(command.usageOf(*range), 1u);
}

// The first execution needs only a range kernel, the second a patch kernel as well. Between
// barriers the stream gathers them by stage: the patch kernel L, a barrier, both range kernels as
// LI, a barrier, and then the two calls. The execution behind the explicit barrier starts a stream
// of its own, "LBSc".
TEST_F(IndirectExecution, ExecutionsBetweenTwoBarriersShareTheSideStreams) {
    NYQBuffer* range = newBuffer();
    const auto command = encode4([&](NYQ4ComputeCommandEncoder& encoder) {
        encoder.executeCommandsInBuffer(commands, NYQRange{0, 1});
        // A second command buffer is used here because executions of the same commands with
        // different ranges would not be allowed to share a stream.
        encoder.executeCommandsInBuffer(newCommands(), range->gpuAddress());
        encoder.barrierAfterEncoderStages(NYQStageDispatch, NYQStageDispatch, NYQ4VisibilityOptionDevice);
        encoder.executeCommandsInBuffer(commands, NYQRange{0, 1});
    })[0];
    EXPECT_EQ(passOutline(command), kBlankOptimizer + "LBLIBScScB" + kBlankOptimizer + "LBSc");
}

// The kernels of all executions between two barriers run before the first call, and rewrite the commands in place.
TEST_F(IndirectExecution, TheSameCommandsAreNotMadeReadyForTwoExecutionsAtOnce) {
    NYQIndirectCommandBuffer* inheriting = newCommands(true);
    // The second argument is true for the pipelines that indirect commands run or inherit in these
    // tests.
    NYQComputePipelineState* pipelines[] = {kernel("", true), kernel("buffers: [1]", true)};
    NYQBuffer* range = newBuffer();
    const auto execute = [&](NYQRange commandRange) {
        // The returned function runs after this one has returned, so it must copy the range; a
        // reference to the parameter would dangle.
        return [=, this](Encoder& encoder) { encoder.executeCommandsInBuffer(commands, commandRange); };
    };
    const auto executeWith = [&](NYQComputePipelineState* pipeline) {
        return [=](Encoder& encoder) {
            encoder.setComputePipelineState(pipeline);
            encoder.executeCommandsInBuffer(inheriting, {0, 10});
        };
    };
    const auto executeFrom = [&](uint64_t offset) {
        return [=, this](Encoder& encoder) { encoder.executeCommandsInBuffer(commands, range, offset); };
    };
    // Two executions share one set of kernels, seen as one barrier before both calls, when their
    // ranges are equal or do not touch. {0, 10} with {0, 5} overlaps in part and gets a second set
    // behind a barrier. A range in GPU memory cannot be compared by value, so only the same offset
    // counts as equal, and it is taken to clash with a range given directly. Inheriting different
    // pipelines parts them too.
    const struct {
        std::function<void(Encoder&)> first, second;
        std::string outline;
    } cases[] = {
        {execute({0, 10}), execute({0, 10}), "LLBScSc"},
        {execute({0, 5}), execute({5, 5}), "LLBScSc"},
        {execute({0, 10}), execute({0, 5}), "LBScBLBSc"},
        {execute({0, 10}), executeFrom(0), "LBScBLBIBSc"},
        {executeFrom(8), executeFrom(8), "LLBIIBScSc"},
        {executeFrom(8), executeFrom(16), "LBIBScBLBIBSc"},
        {executeWith(pipelines[0]), executeWith(pipelines[0]), "LLBScSc"},
        {executeWith(pipelines[0]), executeWith(pipelines[1]), "LBScBLBSc"},
    };
    // In a serial encoder each execution ends with a barrier anyway, so only a concurrent one
    // shows whether the clash itself caused it.
    const NYQComputePassDescriptor concurrent{NYQDispatchType::Concurrent};
    for (const auto& [first, second, outline] : cases) {
        const auto command = encode([&](Encoder& encoder) { first(encoder), second(encoder); }, concurrent)[0];
        EXPECT_EQ(passOutline(command), kBlankOptimizer + outline);
    }

    // The same holds for two encoders that share a pass.
    for (const uint64_t count : {10, 5}) {
        // The ranges {0, 10} and {0, 5} now come from separate encoders. The outline is that of
        // the third case above, so what is already being made ready has to be remembered across
        // encoders of one pass.
        const auto encoder = commandBuffer->computeCommandEncoderWithDescriptor(concurrent);
        execute({0, count})(*encoder);
        encoder->endEncoding();
    }
    EXPECT_EQ(passOutline(commit()[0]), kBlankOptimizer + "LBScBLBSc");
}

// Encodes the same execution once with bound buffers and once with an argument table, and reads
// back the tables that the prologue hands to the inheriting commands.
TEST_F(IndirectExecution, CommandsInheritThePipelineAndTheBuffersInBothGenerations) {
    auto* pipeline = kernel("buffers: [2]", true);
    const ComputePipeline& bound = ZQVQ7TFamilyComputePipeline::implOf(*pipeline);
    NYQIndirectCommandBuffer* inheriting = newCommands(true);
    NYQBuffer* buffer = newBuffer();
    NYQ4ArgumentTable* table =
        newArgumentTable({.maxBufferBindCount = 3, .supportAttributeStrides = true, .initializeBindings = true});
    table->setAddress(buffer->gpuAddress() + 64, 12, 2);

    const auto classic = encode([&](Encoder& encoder) {
        encoder.setComputePipelineState(pipeline);
        encoder.setBuffer(buffer, 64, 12, 2);
        // Slot 34 is bound only in the classic encoder; the argument table below has 3 slots and
        // cannot reach it.
        encoder.setBuffer(buffer, 32, 34);
        encoder.executeCommandsInBuffer(inheriting, {0, 1});
    })[0];
    const auto newer = encode4([&](NYQ4ComputeCommandEncoder& encoder) {
        encoder.setComputePipelineState(pipeline);
        encoder.setArgumentTable(table);
        encoder.executeCommandsInBuffer(inheriting, NYQRange{0, 1});
    })[0];
    EXPECT_EQ(classic.usageOf(*buffer), 1u);
    // Takes the registers at the state load that stands right before the call. They are the state
    // the commands start from, whatever the range kernels had bound earlier.
    const auto prologueOf = [](const test::KernelCommand& command) {
        const auto steps = passSteps(command);
        return registersOf(command, *std::ranges::find(steps, Kind::StateLoadLaunch, &test::ComputeStep::kind));
    };

    // An argument table ends before the last of the slots.
    for (GpuAddress last = buffer->gpuAddress() + 32; const test::KernelCommand& command : {classic, newer}) {
        const auto prologue = prologueOf(command);
        EXPECT_EQ(prologue.branchTarget, bound.variant().esl_state.indirectProgramAddress());
        // Addresses take 8 bytes for each slot and strides 4, so slot 2 is found at 2 * 8 = 16 in
        // the one table and at 2 * 4 = 8 in the other.
        EXPECT_EQ(command.read<uint64_t>(prologue.abiBuffers.at(6) + 16), buffer->gpuAddress() + 64);
        EXPECT_EQ(command.read<uint32_t>(prologue.abiBuffers.at(14) + 8), 12u);
        // The exchange yields the address at offset 32 for the classic command, which comes first,
        // and leaves 0 for the newer one, where slot 34 must read as empty.
        EXPECT_EQ(command.read<uint64_t>(prologue.abiBuffers.at(6) + 34 * 8), std::exchange(last, 0));
        // The snapshot begins at slot 35; slot 42 is the texture heap, which any command may read.
        EXPECT_TRUE(command.canReach(command.read<uint64_t>(prologue.abiBuffers.at(4) + 8 * (42 - 35))));
        // The range kernel is the first launch of either command, and its record must name the
        // inherited pipeline.
        EXPECT_EQ(recordOf(command, test::launchesOf(passSteps(command))[0]).pipelineState,
                  bound.pipeline_state_gpu_address);
    }

    // What no table has, or this one lacks, reads as 0.
    for (NYQ4ArgumentTable* lacking : {static_cast<NYQ4ArgumentTable*>(nullptr), newArgumentTable({})}) {
        const auto command = encode4([&](NYQ4ComputeCommandEncoder& encoder) {
            encoder.setComputePipelineState(pipeline);
            encoder.setArgumentTable(lacking);
            encoder.executeCommandsInBuffer(inheriting, NYQRange{0, 1});
        })[0];
        const auto prologue = prologueOf(command);
        // Reading zeros proves that the entries are cleared. Stale memory here would give a
        // command an address that was never bound.
        EXPECT_EQ(command.read<uint64_t>(prologue.abiBuffers.at(6) + 16), 0u);
        EXPECT_EQ(command.read<uint32_t>(prologue.abiBuffers.at(14) + 8), 0u);
    }
}

// Encodes two dispatches directly and the same two as indirect commands, all in one pass, and then
// compares the registers that the kernels get in each way.
TEST_F(IndirectExecution, ACommandLoadsTheSizesAndTablesOfADirectDispatch) {
    std::string constants;
    uint32_t constantWords = 0;
    // Collects the constants that a compute kernel can ask for, so that a constant added to the
    // row is covered without a change here. The constant with its own address is left out, and the
    // words are counted for the comparison further down.
    for (const DriverConstant& constant : kComputeRow.constants) {
        if (constant.kind != ConstantKind::ConstantsSelfAddress) {
            constants += sys::format("{kind: %u, words: %u}, ", toUnderlying(constant.kind), constant.count);
            constantWords += constant.count;
        }
    }
    auto* pipeline = kernel(R"(buffers: [35, 36, 40, 62], linker: {constructor_bytes: 8},
        threadgroup: {memory_words: 8}, program: {lm_spill_bytes: 8, invariant_ipr_bytes: 64,
        invariant_spill_bytes: 32}, constant_data: [1], data_symbols: [{name: "t"}], table_references: ["t"],
        constants: [)" + constants +
                                "{kind: 43, slot: 1}]",
                            true);
    // Three buffers of the dispatch's own, and then four tables, of which only the last is empty.
    constexpr uint32_t kSizes = 3, kTables = 6, kPointerWords = 2 * (kTables + 1);
    // Works on an encoder and on an indirect command alike. The dispatch is passed in so that it
    // can come after the state, or be left empty where the dispatch was recorded earlier.
    const auto inOrder = [](auto& encoder, auto dispatch) {
        encoder.setThreadgroupMemoryLength(100, 0);
        encoder.setThreadgroupMemoryLength(60, 1);
        encoder.setStageInRegion({{1, 2, 3}, {4, 5, 6}});
        dispatch();
    };
    const auto command = encode([&](Encoder& encoder) {
        encoder.setComputePipelineState(pipeline);
        inOrder(encoder, [&] { encoder.dispatchThreadgroups({10, 2, 1}, {64, 2, 1}); });
        // The memory lengths and the stage-in region set for the first dispatch still hold for
        // this one, so its counterpart below has to set the same values.
        encoder.dispatchThreads({100, 3, 1}, {32, 1, 1});

        const auto byGroups = commands->indirectComputeCommandAtIndex(0);
        byGroups->setComputePipelineState(*pipeline);
        inOrder(*byGroups, [&] { byGroups->concurrentDispatchThreadgroups({10, 2, 1}, {64, 2, 1}); });
        const auto byThreads = commands->indirectComputeCommandAtIndex(1);
        // This command gets its dispatch first and its state and pipeline afterwards. Its
        // registers must still match, so the order of calls on a command may not matter.
        byThreads->concurrentDispatchThreads({100, 3, 1}, {32, 1, 1});
        inOrder(*byThreads, [] {});
        byThreads->setComputePipelineState(*pipeline);
        encoder.executeCommandsInBuffer(commands, {0, 2});
    })[0];

    // The whole stream is decoded here and not just passSteps, because the launches to be checked
    // lie inside the called commands.
    const auto steps = test::decodeComputeStream(command);
    const auto prologue =
        registersOf(command, *std::ranges::find(steps, Kind::StateLoadLaunch, &test::ComputeStep::kind));
    const test::ComputeSteps launches = test::launchesOf(steps);
    ASSERT_GE(launches.size(), 5u);  // The third would cut the range behind the fifth.
    for (const size_t index : {0, 1}) {
        // Launches 0 and 1 are the direct dispatches, 2 is the range kernel, and 3 and 4 are the
        // commands, hence the distance of 3.
        const test::ComputeStep& launch = launches[index + 3];
        // A command's registers are found in two stages: those of the prologue first, and then
        // what the launch's own state load program adds to them.
        const auto direct = registersOf(command, launches[index]),
                   indirect = test::registersBehind(prologue, command, launch.launch.stateLoadProgram);
        for (uint32_t buffer = 0; buffer < kTables; ++buffer) {
            // A pointer fills two registers, so buffer 4 is at word 8. The first three buffers
            // hold sizes stored separately for each dispatch, so their contents are compared; the
            // tables are shared, so their addresses must be equal and not null.
            const GpuAddress one = direct.pointer(2 * buffer), other = indirect.pointer(2 * buffer);
            EXPECT_TRUE(buffer < kSizes ? command.read<CDM::Extent>(one) == command.read<CDM::Extent>(other)
                                        : one != 0 && one == other)
                << "dispatch " << index << ", buffer " << buffer;
        }
        // The constants follow the seven pointers, from word 2 * 7 = 14 on. The bound is inclusive
        // to take in one word more than was counted, the constant of kind 43 that the pipeline
        // adds at the end.
        for (uint32_t word = kPointerWords; word <= kPointerWords + constantWords; ++word) {
            EXPECT_EQ(indirect.word(word), direct.word(word)) << "dispatch " << index << ", word " << word;
        }
        EXPECT_EQ(indirect.localMemory->localGranules, direct.localMemory->localGranules);
        const auto sizesOf = [](const test::ComputeStep& step) {
            return std::pair(CDM::LaunchHeaderWord::kInvariantIprWords.get(step.words[0]),
                             CDM::LaunchProgramWord::kInvariantSpillWords.get(step.words[1]));
        };
        EXPECT_EQ(sizesOf(launch), sizesOf(launches[index]));
        // Both sizes must be set, or two kernels without any would pass the comparison.
        EXPECT_TRUE(sizesOf(launch).first != 0 && sizesOf(launch).second != 0);
        // The last constant has to be nonzero, or its equality above would show nothing.
        EXPECT_NE(direct.word(kPointerWords + constantWords), 0u);
    }
}

/// An encoder does not know which kernels its commands run, unless they inherit its own.
TEST_F(IndirectExecution, TheKernelOfACommandHasWhatADispatchGivesIt) {
    // The order is that of the kernel's pointer registers: entry i is read from pointer 2 * i. The
    // first seven entries stand for the seven buffers in the pipeline's description below, so the
    // two lists must be changed together.
    constexpr ComputeSlot kSlots[] = {kComputeSlotFastDivide, kComputeSlotTextureReadDescriptors,
                                      kComputeSlotTextureWriteDescriptors, kComputeSlotTextureExtraWords,
                                      kComputeSlotIntersectionFunctionTables, kComputeSlotVisibleFunctionTables,
                                      kComputeSlotAccelerationStructures,
                                      // What linking adds comes last.
                                      kComputeSlotGlobalOffsetTable, kComputeSlotConstructorTable};
    // The pools are grown before anything is encoded, and the array holds on to what growPool
    // returns until the test ends.
    const std::array largePools{test::growPool(core.textureHeap), test::growPool(core.intersectionFunctionTables),
                                test::growPool(core.visibleFunctionTables),
                                test::growPool(core.accelerationStructureStateHeap)};
    auto* pipeline = kernel(R"(buffers: [37, 42, 43, 46, 50, 51, 59], program: {spill_bytes: 8192, lm_spill_bytes: 8,
        traces_rays: true}, arch: {compute: {imageblock_bytes_per_thread: 8}}, linker: {ray_driver_payload_bytes: 64,
        ray_user_payload_bytes: 16, ray_user_payload_alignment: 4, constructor_bytes: 8}, constant_data: [1],
        constants: [{kind: 43, slot: 0}], data_symbols: [{name: "t"}], table_references: ["t"])",
                            true);
    // Asks for the largest threadgroup memory, 1024 threads and an imageblock, so that the direct
    // dispatch sets a high mark for the execution to reach.
    const auto dispatch = [&](auto& encoder) {
        encoder.setComputePipelineState(pipeline);
        encoder.setImageblockWidth(32, 32);
        encoder.setThreadgroupMemoryLength(kMaxThreadgroupMemory, 0);
        encoder.dispatchThreadgroups(kOne, {1024, 1, 1});
    };
    // Gathers the four amounts in a fixed order, so that two commands can be compared entry by
    // entry.
    const auto memoryIn = [](const test::KernelCommand& command) {
        const auto& spill = command.record<ZQVComputeCommandRec>().spill;
        return std::vector<uint64_t>{spill.minimumPoolBytes, spill.idealPoolBytes, spill.rtPagesPerCore,
                                     spill.rtPrimaryPages};
    };
    // Without inheriting, the command carries the pipeline and the encoder has none; with it, the
    // encoder alone sets the pipeline. The kernel must find the same things either way.
    for (const bool inherits : {false, true}) {
        commands = keep(
            device->newIndirectCommandBufferWithDescriptor({.commandTypes = NYQIndirectCommandTypeConcurrentDispatch,
                                                            .inheritPipelineState = inherits,
                                                            .supportRayTracing = true},
                                                           1));
        const auto indirect = commands->indirectComputeCommandAtIndex(0);
        inherits ? void() : indirect->setComputePipelineState(*pipeline);
        indirect->setImageblockWidth(32, 32);
        indirect->setThreadgroupMemoryLength(kMaxThreadgroupMemory, 0);
        indirect->concurrentDispatchThreadgroups(kOne, {1024, 1, 1});
        const auto execute = [&](auto& encoder) {
            inherits ? encoder.setComputePipelineState(pipeline) : void();
            encoder.executeCommandsInBuffer(commands, NYQRange{0, 1});
        };
        // Each pair holds the direct dispatch and the execution from the same kind of encoder,
        // first the classic one and then the newer.
        for (const auto& [direct, executed] : {std::pair(encode(dispatch)[0], encode(execute)[0]),
                                               std::pair(encode4(dispatch)[0], encode4(execute)[0])}) {
            const auto steps = test::decodeComputeStream(executed);
            const auto call = std::ranges::find(steps, Kind::StateLoadLaunch, &test::ComputeStep::kind);
            // The state load is not itself counted as a launch, so the search that starts there
            // ends at the launch inside the called command.
            const auto launch = std::find_if(call, steps.end(), [](const auto& step) { return step.isLaunch(); });
            const auto given = registersOf(direct, launchesIn(direct).back());
            const auto found =
                test::registersBehind(registersOf(executed, *call), executed, launch->launch.stateLoadProgram);
            for (uint32_t index = 0; index < std::size(kSlots); ++index) {
                // Equal pointers are not enough: the memory behind them must also be listed for
                // each of the two commands, which the next checks cover.
                EXPECT_EQ(found.pointer(2 * index), given.pointer(2 * index)) << "slot " << kSlots[index];
                EXPECT_TRUE(executed.canReach(found.pointer(2 * index))) << "slot " << kSlots[index];
                EXPECT_TRUE(direct.canReach(given.pointer(2 * index))) << "slot " << kSlots[index];
            }
            EXPECT_EQ(executed.head().stages, direct.head().stages);
            // The execution may reserve more than the dispatch but not less in any of the four
            // amounts, since the encoder may have to provide for kernels it does not know.
            EXPECT_TRUE(std::ranges::equal(memoryIn(executed), memoryIn(direct), std::greater_equal()))
                << testing::PrintToString(memoryIn(executed)) << ", " << testing::PrintToString(memoryIn(direct));
        }
    }
}

// A usage of 1 stands for a buffer that is read and 3 for one that may be written as well.
TEST_F(IndirectExecution, InheritedBuffersAreListedAsWrittenWhereAKernelMayWriteThem) {
    NYQComputePipelineState* reader = kernel("buffers: [0, 1]", true);
    NYQComputePipelineState* writer = kernel("buffers: [0], written_buffers: [1]", true);
    // These commands inherit the buffers but bring their own pipelines, so the encoder's pipeline
    // says nothing about what they do to the buffers.
    NYQIndirectCommandBuffer* ownPipelines = keep(device->newIndirectCommandBufferWithDescriptor(
        {.commandTypes = NYQIndirectCommandTypeConcurrentDispatch, .inheritBuffers = true}, 1));
    const std::array buffers{newBuffer(), newBuffer()};
    const auto usagesWith = [&](NYQComputePipelineState* pipeline, NYQIndirectCommandBuffer* executed) {
        const auto command = encode([&](Encoder& encoder) {
            encoder.setComputePipelineState(pipeline);
            encoder.setBuffer(buffers[0], 0, 0);
            encoder.setBuffer(buffers[1], 0, 1);
            encoder.executeCommandsInBuffer(executed, {0, 1});
        })[0];
        // A buffer that is not listed at all makes value() throw, so the test cannot pass by
        // mistake.
        return std::array{command.usageOf(*buffers[0]).value(), command.usageOf(*buffers[1]).value()};
    };
    EXPECT_THAT(usagesWith(reader, newCommands(true)), ElementsAre(1, 1));
    EXPECT_THAT(usagesWith(writer, newCommands(true)), ElementsAre(1, 3));
    // The encoder's own kernel only reads slot 1, yet the buffer there is listed as written,
    // because a command may run another kernel, such as the writer. Slot 0, which neither kernel
    // writes, stays at 1.
    EXPECT_THAT(usagesWith(reader, ownPipelines), ElementsAre(1, 3));
}

// The flushing barrier depends on two things: whether the texture may be written and whether a
// kernel of the commands may do it.
TEST_F(IndirectExecution, CommandsThatMayWriteACompressedTextureEndWithTheFlushingBarrier) {
    auto descriptor = NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(NYQPixelFormat::RGBA8, 512, 512, false);
    descriptor.usage |= NYQTextureUsageShaderWrite | NYQTextureUsageCompressedWrite;
    NYQTexture* texture = keep(device->newTextureWithDescriptor(descriptor));
    NYQComputePipelineState* reader = kernel("", true);
    NYQComputePipelineState* writer = kernel("program: {has_texture_stores: true}", true);
    // Only the classic encoder declares a usage, so a declared read spares it the flush while the
    // newer one must still expect a write. An inherited pipeline settles it for both: the reader
    // never flushes, the writer does.
    const struct {
        NYQResourceUsage declared;
        NYQComputePipelineState* inherited;
        bool classic, newer;
    } cases[] = {
        {NYQResourceUsageRead, nullptr, false, true},
        {NYQResourceUsageWrite, nullptr, true, true},
        {NYQResourceUsageWrite, reader, false, false},
        {NYQResourceUsageWrite, writer, true, true},
    };
    for (const auto& [declared, inherited, classic, newer] : cases) {
        NYQIndirectCommandBuffer* executed = inherited ? newCommands(true) : commands;
        // Checks in passing that the record and the stream agree: needsFlush is set exactly when
        // the flushing barrier occurs once. Two such barriers would count as not flushed.
        const auto flushes = [](const test::KernelCommand& command) {
            const bool isFlushed = std::ranges::count(wordsIn(command), 0x60001560u) == 1;
            EXPECT_EQ(command.record<ZQVComputeCommandRec>().needsFlush, isFlushed);
            return isFlushed;
        };
        EXPECT_EQ(flushes(encode([&](Encoder& encoder) {
                      encoder.useResource(texture, declared);
                      inherited ? encoder.setComputePipelineState(inherited) : void();
                      encoder.executeCommandsInBuffer(executed, {0, 1});
                  })[0]),
                  classic);
        EXPECT_EQ(flushes(encode4([&](NYQ4ComputeCommandEncoder& encoder) {
                      inherited ? encoder.setComputePipelineState(inherited) : void();
                      encoder.executeCommandsInBuffer(executed, NYQRange{0, 1});
                      // In the newer encoder an execution does not end with a barrier by itself,
                      // so one is asked for here to give the flush a place.
                      encoder.barrierAfterEncoderStages(NYQStageDispatch, NYQStageDispatch, 0);
                  })[0]),
                  newer);
    }
}

// A full resource list forces the encoder to go on in a new command. That may happen between two
// executions but not within one, since its call relies on the kernels before it.
TEST_F(IndirectExecution, AFullResourceListNeverPartsTheKernelsFromTheCall) {
    std::vector<NYQBuffer*> ranges(20);
    std::ranges::generate(ranges, [this] { return newBuffer(); });
    // Trying eight capacities in a row shifts the point where the list fills up, so that it falls
    // on different resources of an execution.
    for (uint32_t capacity = 24; capacity < 32; ++capacity) {
        travikControl().resourceListCapacity = capacity;
        // Takes a new command buffer after the capacity was changed, so that the one used for
        // encoding is made under the new limit.
        commandBuffer = queue->commandBuffer();
        std::string outline;
        const auto all = encode([&](Encoder& encoder) {
            for (NYQBuffer* range : ranges) {
                encoder.executeCommandsInBuffer(commands, range, 0);
            }
        });
        for (const test::KernelCommand& command : all) {
            EXPECT_FALSE(command.head().skip);
            EXPECT_TRUE(command.canReach(recordOf(command, passSteps(command)[0]).range));
            // Each complete execution shrinks to an "x". One split across two commands would leave
            // loose letters, and the 20 ranges would not give 20 of them.
            outline += std::regex_replace(passOutline(command), std::regex("LBIBScB"), "x");
        }
        // Without this check the test would also pass if the list never filled up.
        EXPECT_GT(all.size(), 1u);
        EXPECT_EQ(outline, std::string(20, 'x'));
    }
}

// A plain test that builds the fixture twice itself, since TEST_F gives only one for each test.
// TestBody is called by hand, so SetUp does not run, and the fixture has to be ready once it is
// constructed.
TEST(IndirectExecutionKernels, BelongToEachDevice) {
    struct OnNewDevice : IndirectExecution {
        void TestBody() override {
            const auto command = encode([&](Encoder& encoder) {
                encoder.executeCommandsInBuffer(commands, {5, 5});
                encoder.executeCommandsInBuffer(commands, newBuffer(), 0);
            })[0];
            ASSERT_EQ(passOutline(command), "LBScBLBIBScB");
            // A kernel kept from the first round would have a program address that the second
            // round's command cannot reach.
            for (const ComputePipeline* kernel :
                 {&getComputeRangeExecutionShader(core), &getComputePatchExecutionShader(core)}) {
                EXPECT_TRUE(command.canReach(kernel->variant().program_address()));
            }
        }
    };
    // Each temporary is destroyed at the end of its statement, so the first fixture is gone before
    // the second is made.
    OnNewDevice().TestBody();
    OnNewDevice().TestBody();
}

// The table is never bound to a slot. Its function slots and its buffer block must be reachable
// all the same, as a kernel could get to them through the table alone.
TEST_F(IndirectExecution, AFunctionTableThatIsOnlyDeclaredBringsItsBufferSlotsAlong) {
    auto* pipeline = kernel();
    auto* table = static_cast<ZQVQ7TFamilyUserIntersectionFunctionTable*>(
        keep(pipeline->newIntersectionFunctionTableWithDescriptor({{.functionCount = 2}})));
    const auto dispatch = [&](auto& encoder) {
        encoder.setComputePipelineState(pipeline);
        encoder.dispatchThreads(kOne, kOne);
    };
    // The declaration comes before the split and the dispatch after it, so command 1 shows that
    // declared resources are carried over.
    const auto declared = encode([&](Encoder& encoder) {
        encoder.useResource(table, NYQResourceUsageRead);
        encoder.insertSplit();
        dispatch(encoder);
    })[1];
    // Added only now, so that the classic command above owes its reach to useResource and not to
    // the residency set.
    residency->addAllocation(table);
    for (const test::KernelCommand& command : {declared, encode4(dispatch)[0]}) {
        EXPECT_TRUE(command.canReach(table->slotsAddress()));
        EXPECT_TRUE(command.canReach(table->bufferBlock().gpuAddress()));
    }
}

// Follows the function tables from the binding to the registers, then checks the memory for ray
// tracing, and at last repeats the work with tables cloned for each dispatch.
TEST_F(IndirectExecution, ARayTracingKernelGetsItsTablesAndTheCommandItsStacks) {
    auto* pipeline = kernel(
        "buffers: [0, 1, 50, 61, 62], program: {traces_rays: true}, linker: {ray_driver_payload_bytes: 64, "
        "ray_user_payload_bytes: 16, ray_user_payload_alignment: 4}");
    auto* visible = keep(pipeline->newVisibleFunctionTableWithDescriptor({{.functionCount = 2}}));
    auto* intersection = keep(pipeline->newIntersectionFunctionTableWithDescriptor({{.functionCount = 2}}));
    // The split lies between the bindings and the dispatch, so the dispatch lands in command 1 and
    // finds its tables only if the bindings are carried over.
    const auto work = [&](Encoder& encoder) {
        encoder.setComputePipelineState(pipeline);
        encoder.setVisibleFunctionTables(std::array<NYQVisibleFunctionTable*, 2>{visible, nullptr}, 0);
        encoder.setIntersectionFunctionTables(std::array<NYQIntersectionFunctionTable*, 2>{intersection, nullptr}, 1);
        encoder.insertSplit();
        encoder.dispatchThreads(kOne, kOne);
    };
    // Pointers follow the order of the listed buffers 0, 1, 50, 61 and 62. Pointer 0 is the index
    // of the visible table, pointer 2 that of the intersection table, and pointer 4 the pool of
    // 8-byte entries that this index selects from.
    const auto tableOf = [&](const test::KernelCommand& command) {
        const auto registers = registersOf(command, launchesIn(command)[0]);
        EXPECT_EQ(registers.pointer(0), visible->resourceIndex());
        return command.read<uint64_t>(registers.pointer(4) + 8 * registers.pointer(2));
    };

    const auto command = encode(work)[1];
    EXPECT_EQ(tableOf(command), intersection->uniqueIdentifier());
    EXPECT_TRUE(command.usageOf(*visible) && command.usageOf(*intersection));
    EXPECT_TRUE(command.usageOf(static_cast<ZQVQ7TFamilyUserIntersectionFunctionTable*>(intersection)->bufferBlock()));
    const auto record = command.record<ZQVComputeCommandRec>();
    EXPECT_EQ(record.rayTracing.intersectionTable, setupDriverIntersectionTableIfNeeded(core).buffer().gpuAddress());
    EXPECT_TRUE(command.canReach(record.rayTracing.intersectionTable));
    EXPECT_EQ(record.rayTracing.intersectionTableControl, 0xC0000000u | 14336);
    EXPECT_GT(record.spill.rtPrimaryPages, 0u);
    const auto registers = registersOf(command, launchesIn(command)[0]);
    EXPECT_GT(command.read<ScsPerKickParameters>(registers.pointer(6)).traversalStacksEnd, 0u);
    EXPECT_TRUE(command.canReach(registers.pointer(8)));
    EXPECT_GT(record.spill.rtPagesPerCore, 0u) << "the driver's own intersection functions spill";

    device->mapShaderSampleBufferWithBuffer({});
    commandBuffer = queue->commandBufferWithDescriptor(
        {.captureProgramAddressTable = true, .cloneIntersectionFunctionTablesPerDispatch = true});
    const auto sampled = commandBuffer->sampledComputeCommandEncoderWithProgramInfoBuffer(nullptr, 0);
    work(*sampled);
    // This call also ends the encoding, so it has to come before the commit and takes the place of
    // endEncoding.
    EXPECT_GT(sampled->endEncodingAndRetrieveProgramAddressTable()->encoderMappings.size(), 200u);
    // With cloning on, the same lookup must lead to a copy, so the identifier found is no longer
    // that of the user's table.
    EXPECT_NE(tableOf(commit()[1]), intersection->uniqueIdentifier());
    device->unmapShaderSampleBuffer();
}

// A dispatch that clones the intersection tables must not change the pool that later commands in
// the pass see. The test encodes the same pass without and with cloning and compares the pool in
// the command's registers.
TEST_F(IndirectExecution, CommandsFindTheirIntersectionTablesBehindADispatchThatClonesItsOwn) {
    auto* pipeline = kernel("program: {traces_rays: true}");
    // The table is not bound anywhere; it exists so that there is one to clone.
    keep(pipeline->newIntersectionFunctionTableWithDescriptor({{.functionCount = 2}}));
    const auto command = commands->indirectComputeCommandAtIndex(0);
    // Buffer 50 is the only one this kernel asks for, so the pool ends up in pointer 0, where it
    // is read below.
    command->setComputePipelineState(*kernel("buffers: [50]", true));
    command->concurrentDispatchThreads(kOne, kOne);

    device->mapShaderSampleBufferWithBuffer({});
    std::vector<GpuAddress> pools;
    for (const bool clones : {false, true}) {
        commandBuffer = queue->commandBufferWithDescriptor(
            {.captureProgramAddressTable = true, .cloneIntersectionFunctionTablesPerDispatch = clones});
        const auto encoder = commandBuffer->sampledComputeCommandEncoderWithProgramInfoBuffer(nullptr, 0);
        encoder->setComputePipelineState(pipeline);
        encoder->dispatchThreads(kOne, kOne);
        encoder->executeCommandsInBuffer(commands, {0, 1});
        encoder->endEncoding();

        const auto pass = commit()[0];
        const auto steps = test::decodeComputeStream(pass);
        const auto start = std::ranges::find(steps, Kind::StateLoadLaunch, &test::ComputeStep::kind);
        const auto launch = std::find_if(start, steps.end(), [](const auto& step) { return step.isLaunch(); });
        pools.push_back(
            test::registersBehind(registersOf(pass, *start), pass, launch->launch.stateLoadProgram).pointer(0));
    }
    EXPECT_EQ(pools[0], pools[1]);
    // Two null pools would be equal as well, so the pool must also be present.
    EXPECT_NE(pools[0], 0u);
    device->unmapShaderSampleBuffer();
}

// The description asks for payload variant 1, and the table for that same variant is expected in
// the register and in the resource list.
TEST_F(IndirectExecution, AKernelWithIntersectionFunctionBuffersGetsTheEmulationTable) {
    auto* pipeline = kernel(
        "buffers: [66], program: {traces_rays: true}, linker: {ray_driver_payload_bytes: 64, "
        "ray_user_payload_bytes: 16, ray_user_payload_alignment: 4, ifb_payload_variants: 1}");
    const auto command = encode([&](Encoder& encoder) {
        encoder.setComputePipelineState(pipeline);
        encoder.insertSplit();
        encoder.dispatchThreads(kOne, kOne);
    })[1];
    const ZQVBuffer& table = *getOrCreateIFBEmulationIFTable(core).tableFor(1)->buffer;
    // The register holds the low 32 bits of the address in units of 128 bytes: 0x1080 would give
    // 0x21. The cast comes before the shift, so higher address bits do not enter.
    EXPECT_EQ(registersOf(command, launchesIn(command)[0]).pointer(0), static_cast<uint32_t>(table.gpuAddress()) >> 7);
    EXPECT_EQ(command.usageOf(table), kUsageDriver);
}

}  // namespace
}  // namespace ZQV
