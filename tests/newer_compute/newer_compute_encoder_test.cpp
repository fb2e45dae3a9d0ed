// The newer interface's compute encoder as far as it dispatches and orders, and the machine-learning encoder.
#include "newer_compute/zqva_machine_learning_encoder.h"
#include "newer_compute/zqva_newer_compute_encoder.h"
#include "platform/system/recorder.h"
#include "tests/support/allocation_counter.h"
#include "tests/support/compute_fixture.h"

#include <nyxel/acceleration_structure.h>
#include <nyxel/indirect_command_buffer.h>
#include <nyxel/render_pass.h>
#include <nyxel/texture.h>

namespace ZQV {
namespace {

using testing::ElementsAre;
using Encoder = NYQ4ComputeCommandEncoder;
using NewerCompute = ComputeTest;

constexpr auto kAlias = NYQ4VisibilityOptionResourceAlias;

// The table is bound once and changed between the dispatches. Each launch must show the address
// that was set when its dispatch was encoded, untouched by later changes.
TEST_F(NewerCompute, EachDispatchTakesTheTableAsItIsThen) {
    NYQ4ArgumentTable* table = newArgumentTable({.maxBufferBindCount = 1});
    auto* pipeline = kernel("buffers: [0]");
    const uint64_t sizes = newBuffer()->gpuAddress();
    const auto command = encode4([&](Encoder& encoder) {
        encoder.setComputePipelineState(pipeline);
        encoder.setArgumentTable(table);
        table->setAddress(0x1000, 0);
        encoder.dispatchThreadgroups({4, 2, 1}, {8, 8, 1});

        // The counter starts after the first dispatch, so whatever that one allocates is not
        // counted. The calls from here on must do without any allocation.
        const test::AllocationCounter allocations;
        table->setAddress(0x2000, 0);
        encoder.dispatchThreadgroupsWithIndirectBuffer(sizes, kSimdGroup);
        // The table still holds 0x2000 here, yet the last dispatch is expected to find 0x3000 as
        // its first pointer.
        encoder.setToolsDispatchBufferSPI(0x3000, -68);
        encoder.dispatchThreadsWithIndirectBuffer(sizes + 16);
        EXPECT_EQ(allocations.count(), 0u);
        EXPECT_EQ(encoder.stages(), NYQStageDispatch);
    })[0];
    ASSERT_EQ(outlineOf(command), kBlankOptimizer + "LII");
    const Words words = wordsIn(command);
    // The size is written in threads, followed by the size of a group: 4 groups of 8 make 32, 2
    // groups of 8 make 16, and 1 of 1 makes 1.
    EXPECT_EQ(Words(words.begin() + 14, words.begin() + 21), (Words{0x40000001, 32, 16, 1, 8, 8, 1}));

    std::vector<uint64_t> addresses;
    for (const test::ComputeStep& step : launchesIn(command)) {
        // Each launch adds a pair, its first pointer and the address of its sizes. The direct
        // launch has 0 for the latter, the indirect ones have sizes and sizes + 16.
        addresses.insert(addresses.end(), {registersOf(command, step).pointer(0), step.launch.indirectAddress});
    }
    EXPECT_THAT(addresses, ElementsAre(0x1000, 0, 0x2000, sizes, 0x3000, sizes + 16));
}

TEST_F(NewerCompute, BarriersFlushAfterCompressedWritesAndCoverAliases) {
    auto descriptor = NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(NYQPixelFormat::RGBA8, 512, 512, false);
    descriptor.usage |= NYQTextureUsageShaderWrite | NYQTextureUsageCompressedWrite;
    const uint64_t texture = keep(device->newTextureWithDescriptor(descriptor))->gpuResourceID();
    NYQ4ArgumentTable* table = newArgumentTable({.maxTextureBindCount = 1, .initializeBindings = true});
    const auto command = encode4([&](Encoder& encoder) {
        encoder.setComputePipelineState(kernel("textures: [{slot: 0, written: true}]"));
        encoder.setArgumentTable(table);
        // The four rounds combine no texture and the compressed one with plain and alias barriers.
        // The expected words change with the option alone, not with what is bound.
        for (const auto& [identifier, options] :
             {std::pair(uint64_t{0}, 0u), {texture, 0u}, {0, kAlias}, {texture, kAlias}}) {
            table->setTexture(identifier, 0);
            encoder.dispatchThreads(kOne, kOne);
            encoder.barrierAfterEncoderStages(NYQStageDispatch, NYQStageDispatch, options);
        }
        // No acceleration structure work has been encoded, so this barrier must not add a fifth
        // word to those of the loop.
        encoder.barrierAfterEncoderStages(NYQStageAccelerationStructure, NYQStageDispatch, 0);
    })[0];
    Words barriers;
    for (const test::ComputeStep& step : test::decodeComputeStream(command)) {
        if (step.kind == test::ComputeStep::Kind::Barrier && step.words[0] != CDM::BarrierWord::kEmpty) {
            barriers.push_back(step.words[0]);
        }
    }
    // The kernel may write compressed textures through handles that the driver never sees.
    EXPECT_THAT(barriers, ElementsAre(0x60001560, 0x60001560, 0x600215FE, 0x600215FE));
}

TEST_F(NewerCompute, AliasBarriersAgainstTheQueueTakeOneWordOrAPassOfTheirOwn) {
    // The first two calls make the same stage wait, so they share one pass and their earlier
    // stages are merged into vertex and fragment. The third makes a later stage of the queue wait
    // for this encoder, and gets a second pass.
    const auto commands = encode4([&](Encoder& encoder) {
        encoder.barrierAfterQueueStages(NYQStageFragment, NYQStageDispatch, kAlias);
        encoder.barrierAfterQueueStages(NYQStageVertex, NYQStageDispatch, kAlias);
        encoder.barrierAfterStages(NYQStageDispatch, NYQStageTile, kAlias);
    });
    ASSERT_EQ(commands.size(), 2u);
    // Neither pass launches anything of the application's, so the single B is there for the alias
    // barrier alone.
    for (const test::KernelCommand& command : commands) {
        EXPECT_EQ(outlineOf(command), kBlankOptimizer + "B");
        EXPECT_EQ(wordsIn(command)[11], 0x600201FEu);
    }
    // In each pair the stages that are waited for come first and those that wait come second. Both
    // barrier fields of a command must hold the same pair.
    const StageBarrier before{kStageVertex | kStageFragment, kStageDispatch}, after{kStageDispatch, kStageTile};
    EXPECT_EQ(commands[0].head().backFacingBarrier, before);
    EXPECT_EQ(commands[0].head().frontFacingBarrier, before);
    EXPECT_EQ(commands[1].head().backFacingBarrier, after);
    EXPECT_EQ(commands[1].head().frontFacingBarrier, after);
    // Both order the stages that they name, though none of them has work there.
    EXPECT_EQ(commands[0].head().stages.work, kStageVertex | kStageFragment | kStageDispatch);
    EXPECT_EQ(commands[1].head().stages.work, kStageDispatch | kStageTile);
}

/// What the driver reads for a dispatch or an execution, it reads behind the barrier too.
TEST_F(NewerCompute, AnAliasBarrierAgainstTheQueueCoversTheArgumentsOfIndirectWork) {
    const uint64_t arguments = newBuffer()->gpuAddress();
    NYQComputePipelineState* pipeline = kernel(kResizableKernel);
    const auto commands = device->newIndirectCommandBufferWithDescriptor(
        {.commandTypes = NYQIndirectCommandTypeConcurrentDispatch, .inheritPipelineState = false}, 1);
    const auto command = encode4([&](Encoder& encoder) {
        encoder.setComputePipelineState(pipeline);
        for (int round = 0; round < 2; ++round) {
            encoder.dispatchThreadsWithIndirectBuffer(arguments);
            encoder.executeCommandsInBuffer(commands.get(), arguments);
            encoder.barrierAfterQueueStages(NYQStageDispatch, NYQStageDispatch, kAlias);
        }
    })[0];
    // A round begins with the driver's launch, a barrier and the indirect launch of the dispatch,
    // and the steps of the execution follow. The B between the rounds precedes the driver's launch
    // of the second round, so its read of the arguments waits as well. The barrier at the end of
    // the second round has no work behind it and adds no letter.
    const std::string round = "LBILBIBS(()";
    EXPECT_EQ(outlineOf(command), round + "B" + round);
}

TEST_F(NewerCompute, IndirectCommandsInheritZerosWhereTheTableHasNoSlot) {
    const auto commands = device->newIndirectCommandBufferWithDescriptor(
        {.commandTypes = NYQIndirectCommandTypeConcurrentDispatch, .inheritBuffers = true}, 1);
    // Of the two slots only slot 1 is set, to address 0x1000 with stride 16. Slot 0 is left unset
    // and the slots from 2 on are outside the table, and both cases must read as zero.
    NYQ4ArgumentTable* table = newArgumentTable({.maxBufferBindCount = 2, .supportAttributeStrides = true});
    table->setAddress(0x1000, 16, 1);
    const auto command = encode4([&](Encoder& encoder) {
        encoder.setArgumentTable(table);
        encoder.executeCommandsInBuffer(commands.get(), NYQRange{0, 1});
    })[0];
    const auto steps = test::decodeComputeStream(command);
    const auto call = std::ranges::find(steps, test::ComputeStep::Kind::StateLoadLaunch, &test::ComputeStep::kind);
    const auto prologue = registersOf(command, *call).abiBuffers;
    // Buffers 6 and 14 of the call point to arrays with one entry for each user slot, the first
    // with addresses and the second with strides.
    const auto addresses = command.read<std::array<uint64_t, kUserTableBuffers>>(prologue.at(6));
    const auto strides = command.read<std::array<uint32_t, kUserTableBuffers>>(prologue.at(14));
    for (uint32_t slot = 0; slot < kUserTableBuffers; ++slot) {
        EXPECT_EQ(addresses[slot], slot == 1 ? 0x1000 : 0);
        EXPECT_EQ(strides[slot], slot == 1 ? 16 : 0);
    }
}

TEST_F(NewerCompute, AnAliasBarrierHoldsThePassBackThoughItIsSplit) {
    NYQ4CounterHeap* heap = keep(device->newCounterHeapWithDescriptor({.entryCount = 1}, nullptr));
    const auto commands = encode4([&](Encoder& encoder) {
        encoder.barrierAfterQueueStages(NYQStageFragment, NYQStageDispatch, kAlias);
        encoder.setComputePipelineState(kernel());
        encoder.dispatchThreads(kOne, kOne);
        // This sample comes after work, so it ends the pass and makes two commands. The barrier
        // has to be on the first, where the dispatch is that must wait.
        encoder.writeTimestampWithGranularity(NYQ4TimestampGranularity::Precise, heap, 0);
    });
    ASSERT_EQ(commands.size(), 2u);
    EXPECT_EQ(commands[0].head().backFacingBarrier, (StageBarrier{kStageFragment, kStageDispatch}));
}

TEST_F(NewerCompute, TimestampsLieAtTheEndsOfPassesAndPreciseOnesSplitThem) {
    using enum NYQ4TimestampGranularity;
    NYQ4CounterHeap* heap = keep(device->newCounterHeapWithDescriptor({.entryCount = 8}, nullptr));
    const auto commands = submit4([&](NYQ4CommandBuffer& newer) {
        const auto encoder = newer.computeCommandEncoder();
        // Nothing has been encoded yet, so the sample can lie at the start of the first pass and
        // needs no split.
        encoder->writeTimestampWithGranularity(Precise, heap, 0);
        encoder->setComputePipelineState(kernel());
        encoder->dispatchThreads(kOne, kOne);
        // Now there is work before the sample. The first pass is closed with the sample at its
        // end, and a second pass begins.
        encoder->writeTimestampWithGranularity(Precise, heap, 1);
        // The relaxed sample causes no further split and lies at the end of the second pass.
        encoder->writeTimestampWithGranularity(Relaxed, heap, 2);
        encoder->endEncoding();
        // Written outside any encoder, this sample gets a third command of its own.
        newer.writeTimestampIntoHeap(heap, 3);
    });
    std::vector<std::array<Words, 2>> samples;
    for (const test::KernelCommand& command : commands) {
        auto& lists = samples.emplace_back();
        // List 0 holds the samples taken at the start of a command, list 1 those taken at its end.
        for (size_t list = 0; list < 2; ++list) {
            std::ranges::transform(command.timestamps()[list], std::back_inserter(lists[list]),
                                   &TimestampRecord::Entry::sampleIndex);
        }
    }
    using Lists = std::array<Words, 2>;
    ASSERT_THAT(samples, ElementsAre(Lists{Words{0}, Words{1}}, Lists{Words{}, Words{2}}, Lists{Words{}, Words{3}}));

    const auto proxy = std::ranges::find(commands[0].resources(), 3u, &TravikResourceListEntry::usage);
    EXPECT_EQ(commands[1].usageOf(proxy->resourceID), 1u);
    EXPECT_EQ(commands[2].label(), "DriverCmdBufLevelTimestampCounter");
    EXPECT_EQ(commands[2].record<ZQVComputeCommandRec>().hasTimestamps, 1);
    EXPECT_EQ(outlineOf(commands[2]), kBlankOptimizer + "BLB");
}

TEST_F(NewerCompute, ATextureBlitLeavesTheApplicationsImageBlockAlone) {
    NYQTexture* texture = keep(device->newTextureWithDescriptor(
        NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(NYQPixelFormat::RGBA8, 64, 64, false)));
    residency->addAllocation(texture);
    auto* pipeline = kernel("arch: {compute: {imageblock_bytes_per_thread: 8}}");
    const auto command = encode4([&](Encoder& encoder) {
        encoder.setComputePipelineState(pipeline);
        // The codes checked below are the binary logarithms of these sizes: 4 gives 2 and 8 gives
        // 3.
        encoder.setImageblockWidth(4, 8);
        // The copy goes from one quarter of the texture to the opposite one, so source and target
        // do not overlap. It becomes launch 0, ahead of the application's launch 1, which would
        // show any image block that the driver's kernel had left behind.
        encoder.copyFromTexture(texture, 0, 0, {}, {32, 32, 1}, texture, 0, 0, {32, 32, 0});
        encoder.dispatchThreads(kOne, kOne);
    })[0];
    const test::ComputeSteps launches = launchesIn(command);
    ASSERT_EQ(launches.size(), 2u);
    const ImageBlockData block = registersOf(command, launches[1]).localMemory.value().imageBlock;
    EXPECT_EQ(std::tuple(block.widthCode, block.heightCode, block.blockBytes), std::tuple(2u, 3u, 8u));
}

TEST_F(NewerCompute, ASampledEncoderGivesOneRecordForEachCall) {
    // The recorder must exist before the encoding starts, so that it catches the failure which the
    // second dispatch causes.
    const sys::Recorder reports;
    submit4([&](NYQ4CommandBuffer& newer) {
        const auto encoder = newer.sampledComputeCommandEncoder();
        encoder->setComputePipelineState(kernel());
        encoder->dispatchThreads(kOne, kOne);
        // A group of 2'048 threads is refused with one failure. The call still keeps its place
        // with an empty record, so records can be matched to calls by their index.
        encoder->dispatchThreads(kOne, {2048, 1, 1});
        const auto table = encoder->endEncodingAndRetrieveProgramAddressTable();
        EXPECT_THAT(table->perInvocationMappings, ElementsAre(testing::SizeIs(2), testing::IsEmpty()));
        EXPECT_EQ(table->encoderMappings.back().type, "driver-tg-opt-sl");
    });
    EXPECT_THAT(reports.failures(), testing::SizeIs(1));
}

TEST_F(NewerCompute, ASampledEncoderGivesEachOperationOfTheDriverOneRecordUnderItsLabel) {
    NYQBuffer *from = newBuffer(), *to = newBuffer();
    // The last argument asks for mipmaps, which gives generateMipmapsForTexture levels to fill.
    const auto descriptor =
        NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(NYQPixelFormat::RGBA8, 64, 64, true);
    NYQTexture* texture = keep(device->newTextureWithDescriptor(descriptor));
    NYQTexture* copy = keep(device->newTextureWithDescriptor(descriptor));
    // Four commands let the copy below take commands 0 and 1 to places 2 and 3 without overlap.
    NYQIndirectCommandBuffer* commands = keep(device->newIndirectCommandBufferWithDescriptor(
        {.commandTypes = NYQIndirectCommandTypeConcurrentDispatch}, 4, 0));
    NYQAccelerationStructure& structure = *keep(device->newAccelerationStructureWithSize(4096));
    const NYQ4BufferRange range{to->gpuAddress(), 4096};
    const NYQSize size{8, 8, 1};
    // The order of this list matters, because record i is compared with label i. The functions
    // refer to the locals above and must run while those exist. The row pitch of 32 in the texture
    // copies is 8 pixels of 4 bytes.
    const std::pair<std::string, std::function<void(Encoder&)>> operations[] = {
        {"copy-from-buffer-to-buffer", [&](Encoder& e) { e.copyFromBuffer(from, 1, to, 1, 1000); }},
        {"copy-from-buffer-to-texture", [&](Encoder& e) { e.copyFromBuffer(from, 0, 32, 0, size, copy, 0, 0, {}); }},
        {"copy-from-texture-to-buffer", [&](Encoder& e) { e.copyFromTexture(copy, 0, 0, {}, size, to, 0, 32, 0); }},
        {"copy-from-texture-to-texture", [&](Encoder& e) { e.copyFromTexture(texture, copy); }},
        {"fill-buffer", [&](Encoder& e) { e.fillBuffer(to, {0, 64}, 7); }},
        {"fill-texture", [&](Encoder& e) { e.fillTextureWithColor(texture, 0, 0, {{}, size}, {}); }},
        {"generate-mipmaps-for-texture", [&](Encoder& e) { e.generateMipmapsForTexture(texture); }},
        {"reset-commands-in-buffer", [&](Encoder& e) { e.resetCommandsInBuffer(commands, {0, 4}); }},
        {"copy-indirect-command-buffer",
         [&](Encoder& e) { e.copyIndirectCommandBuffer(commands, {0, 2}, commands, 2); }},
        {"serialize-primitive-acceleration-structure",
         [&](Encoder& e) { e.serializePrimitiveAccelerationStructure(structure, range); }},
        {"deserialize-primitive-acceleration-structure",
         [&](Encoder& e) { e.deserializePrimitiveAccelerationStructure(structure, range); }},
        {"write-serialized-acceleration-structure-size",
         [&](Encoder& e) { e.writeSerializedAccelerationStructureSize(structure, range); }},
        {"write-deserialized-acceleration-structure-size",
         [&](Encoder& e) { e.writeDeserializedAccelerationStructureSize(range, range); }},
        {"write-generic-bvh-structure-sizes-of-acceleration-structure",
         [&](Encoder& e) { e.writeAccelerationStructureSerializationData(structure, range); }},
    };
    std::vector<NYQMappedBinaries> records;
    submit4([&](NYQ4CommandBuffer& newer) {
        const auto encoder = newer.sampledComputeCommandEncoder();
        for (const auto& [label, operation] : operations) {
            operation(*encoder);
        }
        // This call stays out of the list because its record is expected to be empty. It has a
        // record nonetheless, which accounts for the + 1 below.
        encoder->optimizeIndirectCommandBuffer(commands, {0, 4});
        records = encoder->endEncodingAndRetrieveProgramAddressTable()->perInvocationMappings;
    });
    ASSERT_EQ(records.size(), std::size(operations) + 1);
    for (size_t index = 0; index < std::size(operations); ++index) {
        EXPECT_EQ(records[index].at(0).type, "driver-" + operations[index].first);
    }
    EXPECT_TRUE(records.back().empty());
}

TEST_F(NewerCompute, AMultisampledCopyRunsBetweenTheTwoHalvesOfThePass) {
    auto descriptor = NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(NYQPixelFormat::RGBA8, 64, 64, false);
    descriptor.textureType = NYQTextureType::Type2DMultisample;
    descriptor.sampleCount = 4;
    NYQTexture* from = keep(device->newTextureWithDescriptor(descriptor));
    NYQTexture* to = keep(device->newTextureWithDescriptor(descriptor));
    const auto commands = encode4([&](Encoder& encoder) {
        encoder.barrierAfterQueueStages(NYQStageFragment, NYQStageBlit, 0);
        encoder.setComputePipelineState(kernel());
        encoder.dispatchThreads(kOne, kOne);
        // This copy cannot be part of the compute pass, so the pass ends before it and another
        // begins after it. The pipeline is not set again, so the second half has to take it over
        // for its dispatch.
        encoder.copyFromTexture(from, to);
        encoder.dispatchThreads(kOne, kOne);
    });
    ASSERT_EQ(commands.size(), 3u);
    EXPECT_EQ(outlineOf(commands[0]), kBlankOptimizer + "L");
    EXPECT_EQ(outlineOf(commands[2]), kBlankOptimizer + "L");
    // The resource that the first half uses with 3 appears in all three commands. Its usage is
    // followed through them to see that the copy comes after the first half and the second half
    // after the copy.
    const auto proxy = std::ranges::find(commands[0].resources(), 3u, &TravikResourceListEntry::usage);
    ASSERT_NE(proxy, commands[0].resources().end());
    // The copy is drawn. What it does in the fragment stage is ordered only by the upper two bits.
    EXPECT_EQ(commands[1].usageOf(proxy->resourceID), 15u);
    EXPECT_EQ(commands[2].usageOf(proxy->resourceID), 1u);
    // The first command has no blit that could wait.
    EXPECT_EQ(commands[1].head().backFacingBarrier, (StageBarrier{kStageFragment, kStageBlit}));
    // The barrier names the blit stage alone and has been met by the copy, so the dispatch after
    // it has nothing in the queue to wait for.
    EXPECT_EQ(commands[2].head().backFacingBarrier, StageBarrier());
}

TEST_F(NewerCompute, ABarrierAfterTheBuildersWorkIsWrittenOnceAndOnlyForAStageThatItNames) {
    auto* structure = keep(device->newAccelerationStructureWithSize(4096));
    NYQBuffer* buffer = newBuffer();
    // With no fills, only a dispatch follows the barrier, and that is not a stage it names, so
    // nothing may be written. With two fills, the first one calls for the barrier and the second
    // finds it already there.
    for (const int fills : {0, 2}) {
        const auto command = encode4([&](Encoder& encoder) {
            encoder.writeCompactedAccelerationStructureSize(*structure, {buffer->gpuAddress(), 8});
            encoder.barrierAfterEncoderStages(NYQStageAccelerationStructure, NYQStageBlit, kAlias);
            encoder.setComputePipelineState(kernel());
            encoder.dispatchThreads(kOne, kOne);
            for (int fill = 0; fill < fills; ++fill) {
                encoder.fillBuffer(buffer, {0, 64}, 0);
            }
        })[0];
        // Compared with a count, the condition stands for 0 or 1: no such word without fills, and
        // exactly one for two fills.
        EXPECT_EQ(std::ranges::count(wordsIn(command), 0x600201FEu), fills != 0);
        // The last two launches are the fills, and the barrier must stand directly ahead of their
        // group. The dispatch stays in front of it.
        EXPECT_EQ(outlineOf(command).ends_with("B" + kBlankOptimizer + "LL"), fills != 0) << outlineOf(command);
    }
}

TEST_F(NewerCompute, ABarrierThatIsNotWrittenOrdersNoBlits) {
    auto* structure = keep(device->newAccelerationStructureWithSize(4096));
    NYQBuffer* buffer = newBuffer();
    NYQTexture* texture = keep(device->newTextureWithDescriptor(
        NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(NYQPixelFormat::RGBA8, 64, 64, false)));
    const auto command = encode4([&](Encoder& encoder) {
        encoder.writeCompactedAccelerationStructureSize(*structure, {buffer->gpuAddress(), 8});
        // The copies write pixels 0 to 7 and 8 to 15 of the same rows. They share no pixel, but
        // they need a barrier between them because of the shared macroblock.
        for (const uint64_t x : {0, 8}) {  // Both lie in one macroblock.
            encoder.copyFromBuffer(buffer, 0, 64, 0, {8, 8, 1}, texture, 0, 0, {x, 0, 0});
            encoder.barrierAfterEncoderStages(NYQStageAccelerationStructure, NYQStageDispatch, 0);
        }
    })[0];
    // The three launches are the size query and the two copies. No dispatch follows the
    // application's barriers, so they are not written. If the encoder took them as written, it
    // would leave out the B that the copies need between them.
    EXPECT_EQ(outlineOf(command), kBlankOptimizer + "LBLBLB");
}

TEST_F(NewerCompute, AMachineLearningCommandCarriesFencesBarriersAndEvents) {
    const std::array fences{device->newFence(), device->newFence(), device->newFence()};
    const auto signal = device->newSharedEvent(), wait = device->newSharedEvent();
    const auto commands = submit4([&](NYQ4CommandBuffer& newer) {
        const auto encoder = newer.machineLearningCommandEncoder();
        // Only 127 of these 200 characters are expected back, so a long label is cut and not
        // refused.
        encoder->setLabel(std::string(200, 'x'));
        // Two waits are given with an update between them. They must be sorted by kind, the waits
        // into list 0 and the update into list 2, while lists 1 and 3 stay empty.
        encoder->waitForFence(fences[0].get(), NYQStageAll);
        encoder->updateFence(fences[1].get(), NYQStageAll);
        encoder->waitForFence(fences[2].get(), NYQStageAll);
        encoder->barrierAfterQueueStages(NYQStageDispatch, NYQStageMachineLearning, kAlias);
        encoder->endEncoding();
        const auto second = newer.machineLearningCommandEncoder();
        second->barrierAfterStages(NYQStageMachineLearning, NYQStageBlit, kAlias);
        second->endEncodingWithSignalEvent(signal.get(), wait.get(), 7, 9);
    });
    using testing::SizeIs;
    // Size and kind are compared as plain numbers, so a change to the layout of the command shows
    // up here.
    EXPECT_EQ(commands[0].bytes().size(), 224u);
    EXPECT_EQ(toUnderlying(commands[0].head().kind), 6u);
    EXPECT_EQ(commands[0].label(), std::string(127, 'x'));
    EXPECT_THAT(commands[0].fences(), ElementsAre(SizeIs(2), SizeIs(0), SizeIs(1), SizeIs(0)));
    // This encoder waits for earlier work of the queue, which belongs in the back-facing field.
    // The second encoder holds later work back, so its barrier is looked up in the front-facing
    // one.
    EXPECT_EQ(commands[0].head().backFacingBarrier, (StageBarrier{kStageDispatch, kStageMachineLearning}));

    EXPECT_EQ(commands[1].head().frontFacingBarrier, (StageBarrier{kStageMachineLearning, kStageBlit}));
    const auto events = commands[1].record<ZQVMachineLearningCommandRec>();
    EXPECT_EQ(commands[1].head().stages, (StageSummary{512, 0}));
    // The signal event comes first in the record with its value 7 and the wait event second with
    // 9. That is why the second port is compared with the name of the wait event.
    EXPECT_THAT((std::array{events.firstValue, events.secondValue}), ElementsAre(7, 9));
    EXPECT_EQ(events.secondEventPort, static_cast<TravikNyxelEvent&>(*wait)._eventName);
}

}  // namespace
}  // namespace ZQV
