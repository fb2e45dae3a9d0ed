// The classic encoder: bindings, direct and indirect dispatches, and the life of a pass.
#include "compute/encoder/zqva_compute_encoder.h"
#include "platform/system/fault.h"
#include "platform/system/recorder.h"
#include "platform/travik/commands/sync.h"
#include "programs/driver/zqvs_divide_table.h"
#include "tests/support/allocation_counter.h"
#include "tests/support/compute_fixture.h"
#include "tests/support/process.h"
#include "texture/zqva_family_texture.h"

#include <nyxel/acceleration_structure.h>

namespace ZQV {
namespace {

using testing::ElementsAre;
using Encoder = NYQComputeCommandEncoder;
using Dispatch = ComputeTest;

// Encodes short compute passes through the fixture and checks the commands that come out, down to
// single words. A lambda sets pipelines and bindings and dispatches; launchesIn and registersOf
// then show what a launch hands to its kernel, while record, head and usageOf show what
// accompanies the stream. Kernels are described by strings that name slots, constants and limits.
// Their buffers fill the registers first, two words to a pointer, and their constants follow in
// the order listed, so the index in a check depends on the order in the string. A pass is serial
// unless its descriptor, such as this one, says otherwise.
const NYQComputePassDescriptor kConcurrent{.dispatchType = NYQDispatchType::Concurrent};

// The kernel spills 320 bytes, 64 of them as its base, so a level of calls costs 320 - 64 = 256
// bytes. Depth 2 gives 64 + 2 * 256 = 576 and depth 8 gives 64 + 8 * 256 = 2112.
TEST_F(Dispatch, EachOfTwoPipelinesFromOneKernelLaunchesWithItsOwnStack) {
    NYQComputePipelineDescriptor descriptor;
    descriptor.computeFunction =
        test::newFunction("{name: \"kernel\", program: {base_spill_bytes: 64, spill_bytes: 320}}", device.get());
    const auto withDepth = [&](uint64_t depth) {
        descriptor.maxCallStackDepth = depth;
        return keep(device->newComputePipelineStateWithDescriptor(descriptor, nullptr));
    };
    const NYQComputePipelineState *shallow = withDepth(2), *deep = withDepth(8);
    const auto command = encode([&](Encoder& encoder) {
        // Going back to the shallow pipeline shows that the figure follows the pipeline in force
        // at a dispatch and does not stick at the largest seen.
        for (const NYQComputePipelineState* pipeline : {shallow, deep, shallow}) {
            encoder.setComputePipelineState(pipeline);
            encoder.dispatchThreadgroups(kOne, kSimdGroup);
        }
    })[0];
    std::vector<uint32_t> spillBytes;
    for (const test::ComputeStep& launch : launchesIn(command)) {
        spillBytes.push_back(4 * registersOf(command, launch).spillWords);
    }
    EXPECT_THAT(spillBytes, ElementsAre(64 + 2 * 256, 64 + 8 * 256, 64 + 2 * 256));
}

TEST_F(Dispatch, SerialStreamIsLaunchBarrierAndClosingWord) {
    NYQBuffer *input = newBuffer(), *output = newBuffer(), *unused = newBuffer();
    const auto commands = encode([&](Encoder& encoder) {
        encoder.setComputePipelineState(kernel("buffers: [0], written_buffers: [3]"));
        encoder.setBuffer(input, 256, 0);
        // The kernel declares just slots 0 and 3, so this buffer must stay out of the command's
        // resource list. That is the nullopt below.
        encoder.setBuffer(unused, 0, 1);
        encoder.setBuffer(output, 0, 3);
        encoder.dispatchThreadgroups({4, 2, 1}, {8, 8, 1});
    });
    ASSERT_EQ(commands.size(), 1u);
    const test::KernelCommand& command = commands[0];
    const Words words = wordsIn(command);
    ASSERT_EQ(words.size(), 12u);
    // The first three words are left out of the comparison. Then come the launch word, the grid in
    // threads (4 * 8 = 32, 2 * 8 = 16, 1), the threadgroup of 8 by 8 by 1, the barrier behind the
    // dispatch and the word that closes the stream.
    EXPECT_EQ(Words(words.begin() + 3, words.end()), (Words{0x40000001, 32, 16, 1, 8, 8, 1, 0x60000160, 0x40000000}));

    const auto registers = registersOf(command, launchesIn(command)[0]);
    EXPECT_EQ(registers.pointer(0), input->gpuAddress() + 256);
    // Slots that the kernel does not declare take no registers: slot 3 is its second buffer and so
    // starts at word 2.
    EXPECT_EQ(registers.pointer(2), output->gpuAddress());
    EXPECT_EQ(command.usageOf(*input), 1u);
    EXPECT_EQ(command.usageOf(*output), 3u);
    EXPECT_EQ(command.usageOf(*unused), std::nullopt);
    EXPECT_EQ(command.writeRanges().size(), 1u);

    const auto record = command.record<ZQVComputeCommandRec>();
    EXPECT_EQ(command.bytes().size() - command.resourceGroupSection().paddedSize(), 816u);
    EXPECT_EQ(command.head().stages.work, kStageDispatch);
    EXPECT_TRUE(command.canReach(record.contextSwitchArea) && command.canReach(record.contextSwitchSlots[3]));
    EXPECT_EQ(record.fixed164, 28u);
    EXPECT_EQ(record.counters.bufferId, UINT32_MAX);
    EXPECT_EQ(record.rayTracing.traversalDepth, 8u);
    EXPECT_NE(record.spill.minimumPoolBytes, 0u);
    EXPECT_TRUE(core.telemetry.usage().has(Usage::SequentialCompute));
}

TEST_F(Dispatch, KernelsSeeTheirSizesThreadgroupMemoryAndDriverBuffers) {
    // The five buffers take words 0 to 9 in the order listed, and the nine constants words 10 to
    // 18. The lambda binds none of these slots; the driver fills them.
    auto* pipeline = kernel(R"(buffers: [35, 36, 40, 67, 37], threadgroup: {memory_words: 8},
        constants: [{kind: 32}, {kind: 36}, {kind: 38}, {kind: 45}, {kind: 46}, {kind: 47}, {kind: 43, slot: 2},
                    {kind: 43, slot: 5}, {kind: 111}])");
    const auto command = encode([&](Encoder& encoder) {
        encoder.setComputePipelineState(pipeline);
        // Threadgroup memory is laid out behind the kernel's own 8 words: slot 2 starts at byte 32
        // and slot 5 at 32 + 100 = 132. The total is 132 + 60 = 192 bytes, or three granules of
        // 64.
        encoder.setThreadgroupMemoryLength(100, 2);
        encoder.setThreadgroupMemoryLength(60, 5);
        encoder.setStageInRegion({{1, 2, 3}, {4, 5, 6}});
        encoder.dispatchThreadgroups({2, 3, 4}, {16, 4, 1});
        encoder.dispatchThreads({100, 1, 1}, {64, 1, 1});
    })[0];
    using Sizes = std::array<uint32_t, 6>;
    const auto launches = launchesIn(command);
    const auto groups = registersOf(command, launches[0]);
    EXPECT_EQ(command.read<Sizes>(groups.pointer(0)), (Sizes{2, 3, 4, 16, 4, 1}));
    // Slot 36 points 12 bytes into the block of slot 35: the threadgroup counts take its first
    // three words and the threadgroup's size the next three.
    EXPECT_EQ(groups.pointer(2), groups.pointer(0) + 12);
    EXPECT_EQ(command.read<Sizes>(groups.pointer(4)), (Sizes{1, 2, 3, 4, 5, 6}));
    using Information = std::array<uint64_t, 4>;
    EXPECT_EQ(command.read<Information>(groups.pointer(6)),
              (Information{0, groups.pointer(0), groups.pointer(2), groups.pointer(4)}));
    EXPECT_EQ(groups.pointer(8), fastIntegerDivideBuffer(core)->gpuAddress());
    EXPECT_EQ(command.usageOf(*fastIntegerDivideBuffer(core)).value_or(0) & kUsageDriver, kUsageDriver);

    Words constants;
    for (uint32_t index = 10; index < 19; ++index) {
        constants.push_back(groups.word(index));
    }
    // The two constants of kind 43 carry byte offsets of threadgroup memory below a set top bit:
    // 0x80000020 is 32 and 0x80000084 is 132.
    EXPECT_EQ(constants,
              (Words{32, 4, 2, 64 << 16 | 64, 32767u << 16 | 5, 32767u << 16 | 3, 0x80000020, 0x80000084, 192}));
    EXPECT_EQ(groups.localMemory->localGranules, 3u);

    const auto threads = registersOf(command, launches[1]);
    // For a dispatch by threads the block holds the grid and then 1 by 1 by 1, not the 64 that the
    // caller asked for.
    EXPECT_EQ(command.read<Sizes>(threads.pointer(0)), (Sizes{100, 1, 1, 1, 1, 1}));
    EXPECT_EQ(threads.word(12), 0u);
}

TEST_F(Dispatch, AnOffsetCountsFromTheBytesThatReplacedABuffer) {
    const uint32_t values[] = {7, 8};
    const auto command = encode([&](Encoder& encoder) {
        encoder.setComputePipelineState(kernel("buffers: [0, 34]"));
        for (const uint32_t slot : {0, 34}) {
            // Bound first so that an offset still counted from this buffer would show. Counted
            // from the bytes, offset 4 skips the 7 and lands on the 8.
            encoder.setBuffer(newBuffer(), 0, slot);
            encoder.setBytes(values, sizeof values, slot);
            encoder.setBufferOffset(4, slot);
        }
        encoder.dispatchThreads(kOne, kOne);
    })[0];
    const auto registers = registersOf(command, launchesIn(command)[0]);
    EXPECT_EQ(command.read<uint32_t>(registers.pointer(0)), 8u);
    EXPECT_EQ(command.read<uint32_t>(registers.pointer(2)), 8u);
}

TEST_F(Dispatch, SlotsTakeBytesOffsetsHandlesAndNull) {
    NYQBuffer* buffer = newBuffer();
    auto* structure = keep(device->newAccelerationStructureWithSize(4096));
    const uint64_t value = 0x1122334455667788;
    const auto command = encode([&](Encoder& encoder) {
        encoder.setComputePipelineState(kernel(R"(buffers: [0, 1, 2, 3, 4, 31],
            constants: [{kind: 109, slot: 1}, {kind: 131, slot: 1}, {kind: 109, slot: 0}, {kind: 131, slot: 0}])"));
        encoder.setBytes(&value, sizeof value, 24, 0);
        encoder.setBuffers(std::array<NYQBuffer*, 2>{buffer, buffer}, std::array<uint64_t, 2>{8, 16}, 1);
        encoder.setBufferOffset(64, 48, 1);
        encoder.setBuffer(nullptr, 32, 2);
        encoder.setAccelerationStructure(structure, 3);
        encoder.setToolsDispatchBufferSPI(0x4000, -64);
        // The indices map to slots at a fixed distance of 68: -64 lands in slot 4 and -37 in slot
        // 31, the last two buffers that the kernel declares.
        encoder.setToolsDispatchBufferSPI(0x5000, -37);
        encoder.dispatchThreads(kOne, kOne);
    })[0];
    const auto registers = registersOf(command, launchesIn(command)[0]);
    EXPECT_EQ(command.read<uint64_t>(registers.pointer(0)), value);
    EXPECT_EQ(registers.pointer(2), buffer->gpuAddress() + 64);
    // A null buffer reads as address 0; the offset of 32 that came with it is not added.
    EXPECT_EQ(registers.pointer(4), 0u);
    EXPECT_EQ(registers.pointer(6), structure->gpuResourceID());
    EXPECT_TRUE(command.usageOf(structure->buffer()));
    EXPECT_EQ(registers.pointer(8), 0x4000u);
    EXPECT_EQ(registers.pointer(10), 0x5000u);
    // Six pointers come first, so the constants start at word 12. Kind 131 gives the number bound
    // beside the offset or length, 48 for slot 1 and 24 for slot 0. Kind 109 gives 8 for slot 0,
    // the size of the inline value.
    EXPECT_THAT((Words{registers.word(12), registers.word(13), registers.word(14), registers.word(15)}),
                ElementsAre(1 << 20, 48, 8, 24));
}

TEST_F(Dispatch, RangesOfBindingsAndAnIndirectRegionReachTheKernel) {
    NYQBuffer *buffer = newBuffer(), *region = newBuffer();
    // The texture is made from this sparse heap, so using the texture has to list the heap's
    // resources as well. The forEachResource check near the end looks for them.
    const auto pages = device->newHeapWithDescriptor({.size = 1 << 20, .type = NYQHeapType::Sparse});
    NYQTexture* texture = keep(pages->newTextureWithDescriptor({NYQTextureType::Type2D, NYQPixelFormat::R8, 48, 48}));
    NYQTexture* multisample = keep(device->newTextureWithDescriptor(
        {.textureType = NYQTextureType::Type2DMultisample, .width = 8, .height = 8, .sampleCount = 4}));
    NYQSamplerState* sampler = keep(device->newSamplerStateWithDescriptor({}));
    const auto command = encode([&](Encoder& encoder) {
        encoder.setComputePipelineState(
            kernel(R"(buffers: [3, 40], textures: [{slot: 5}, {slot: 6}], samplers: [1, 3, 4], constants:
            [{kind: 131, slot: 3}, {kind: 11, slot: 5}, {kind: 113, slot: 1}, {kind: 113, slot: 3},
             {kind: 113, slot: 4}, {kind: 16, slot: 6}, {kind: 17, slot: 6}])"));
        using Numbers = std::array<uint64_t, 2>;
        // Starts at slot 2, so the kernel's slot 3 takes the second of each list: offset 16 and
        // the number 20.
        encoder.setBuffers(std::array{buffer, buffer}, Numbers{8, 16}, Numbers{12, 20}, 2);
        encoder.setTextures(std::array<NYQTexture*, 3>{nullptr, texture, multisample}, 4);
        encoder.setSamplerStates(std::array{sampler, sampler}, 0);
        // Slots 2 and 3 get the clamps 0 to 1 and 1 to 2. Slot 3 thus asks for the same clamps as
        // slot 4 does in the next call, and the two must come out with one ID.
        encoder.setSamplerStates(std::array{sampler, sampler}, std::array{0.f, 1.f}, std::array{1.f, 2.f}, 2);
        encoder.setSamplerState(sampler, 1.f, 2.f, 4);
        encoder.setStageInRegionWithIndirectBuffer(region, 24);
        encoder.dispatchThreads(kOne, kOne);
    })[0];
    const auto registers = registersOf(command, launchesIn(command)[0]);
    EXPECT_EQ(registers.pointer(0), buffer->gpuAddress() + 16);
    EXPECT_EQ(registers.pointer(2), region->gpuAddress() + 24);
    EXPECT_EQ(command.usageOf(*region), kUsageRead);
    EXPECT_THAT((Words{registers.word(4), registers.word(5), registers.word(6)}),
                ElementsAre(20, 48, sampler->gpuResourceID()));
    EXPECT_THAT(registers.word(7), testing::Not(testing::AnyOf(0, sampler->gpuResourceID())));
    EXPECT_EQ(registers.word(7), registers.word(8)) << "one of a list is what it is alone";
    EXPECT_EQ(std::pair(registers.word(9), registers.word(10)), std::pair(1u, 4u)) << "levels and samples";
    pages->forEachResource([&](const NYQResource& resource) { EXPECT_EQ(command.usageOf(resource), kUsageRead); });
    EXPECT_TRUE(command.usageOf(*core.nullTexture.buffer)) << "what an empty texture slot reads";
}

TEST_F(Dispatch, EachCacheOperationIsOneWord) {
    const auto commands = encode(
        [&](Encoder& encoder) {
            encoder.setComputePipelineState(kernel());
            encoder.dispatchThreads(kOne, kOne);
            encoder.dispatchWaitFlush();
            encoder.dispatchFlushInvalidate();
            encoder.dispatchFlushOnly();
            encoder.dispatchInvalidateOnly();
            encoder.dispatchFenceOnly();
            encoder.insertCompressedTextureReinterpretationFlush();
            // An empty list of resources still gives a word, the same 0x60000160 that stands
            // behind a dispatch in a serial pass.
            encoder.memoryBarrierWithResources({});
        },
        kConcurrent);
    Words words;
    for (const test::ComputeStep& step : test::decodeComputeStream(commands.at(0))) {
        // Empty barrier words are passed over, since they belong to none of the seven calls. What
        // is left must match those calls one for one and in order.
        if (step.kind == test::ComputeStep::Kind::Barrier && step.words[0] != CDM::BarrierWord::kEmpty) {
            words.push_back(step.words[0]);
        }
    }
    EXPECT_THAT(words, ElementsAre(0x60000080, 0x60200060, 0x60000040, 0x60000020, 0x60000100, 0x6000017C, 0x60000160));
}

TEST_F(Dispatch, KernelsFindTheCommandBuffersPrivateData) {
    NYQBuffer* data = newBuffer();
    commandBuffer->setPrivateData(data, 128);
    const auto command = encode([&](Encoder& encoder) {
        encoder.setComputePipelineState(kernel("buffers: [49]"));
        encoder.dispatchThreads(kOne, kOne);
    })[0];
    const GpuAddress tables = registersOf(command, launchesIn(command)[0]).pointer(0);
    // Slot 49 leads to a table of the driver's. The address of the private data stands 80 bytes
    // into it, with the offset of 128 already added.
    EXPECT_EQ(command.read<uint64_t>(tables + 80), data->gpuAddress() + 128);
    EXPECT_EQ(command.usageOf(*data), kUsageDriver);
}

TEST_F(Dispatch, ResidencySetsBringTheirMembersAndNullsAreSkipped) {
    const auto first = device->newResidencySetWithDescriptor({}), second = device->newResidencySetWithDescriptor({});
    const auto held = newBuffer(), alsoHeld = newBuffer(), other = newBuffer();
    first->addAllocation(held);
    // Additions to a residency set take effect when it is committed.
    first->commit();
    second->addAllocation(alsoHeld);
    second->commit();
    const auto commands = encode([&](Encoder& encoder) {
        // The null stands between the two sets, so stopping at it would lose the second.
        encoder.useResidencySets(std::array<NYQResidencySet*, 3>{first.get(), nullptr, second.get()});
        encoder.setComputePipelineState(kernel());
        encoder.dispatchThreadgroups({1, 1, 1}, {1, 1, 1});
    });
    EXPECT_TRUE(commands.at(0).isResident(held->res().info.resourceID));
    EXPECT_TRUE(commands.at(0).isResident(alsoHeld->res().info.resourceID));
    // A buffer in neither set is the counterexample: without it, a helper that calls everything
    // resident would pass.
    EXPECT_FALSE(commands.at(0).isResident(other->res().info.resourceID));
}

TEST_F(Dispatch, ANewPipelineListsWhatWasBoundBeforeIt) {
    NYQBuffer *first = newBuffer(), *second = newBuffer();
    NYQTexture* texture =
        keep(device->newTextureWithDescriptor({NYQTextureType::Type2D, NYQPixelFormat::RGBA8, 512, 512}));
    const auto command = encode([&](Encoder& encoder) {
        // Nothing is bound again once a pipeline is set, so the resource list has to be built from
        // bindings that are already there, for the second pipeline as well as the first.
        encoder.setBuffer(first, 0, 0);
        encoder.setBuffer(second, 0, 1);
        encoder.setTexture(texture, 0);
        for (const char* fields : {"buffers: [0], textures: [{slot: 0}]",
                                   "written_buffers: [0], buffers: [1], textures: [{slot: 0, written: true}]"}) {
            encoder.setComputePipelineState(kernel(fields));
            encoder.dispatchThreads(kOne, kOne);
        }
    })[0];
    // Usages add up over the pass: one kernel reads this buffer and the other writes it, which
    // gives 3. The second buffer is just read and stays at 1.
    EXPECT_EQ(command.usageOf(*first), 3u);
    EXPECT_EQ(command.usageOf(*second), 1u);
    EXPECT_EQ(command.usageOf(*texture), 3u);
}

TEST_F(Dispatch, WritingACompressedTextureAsksForTheFlushingBarrier) {
    auto descriptor = NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(NYQPixelFormat::RGBA8, 512, 512, false);
    descriptor.usage |= NYQTextureUsageShaderWrite | NYQTextureUsageCompressedWrite;
    NYQTexture* texture = keep(device->newTextureWithDescriptor(descriptor));
    // The test rests on this. A texture without compression metadata would give the written case
    // nothing to flush.
    ASSERT_TRUE(ZQVQ7TFamilyTexture::implOf(*texture).hasMetadata());
    NYQSamplerState* sampler = keep(device->newSamplerStateWithDescriptor({}));

    for (const bool written : {false, true}) {
        const auto command = encode([&](Encoder& encoder) {
            encoder.setComputePipelineState(
                kernel(sys::format("textures: [{slot: 2, written: %s}], samplers: [1], "
                                   "constants: [{kind: 11, slot: 2}, {kind: 113, slot: 1}]",
                                   written ? "true" : "false")));
            encoder.setTexture(texture, 2);
            encoder.setSamplerState(sampler, 1);
            encoder.dispatchThreads(kOne, kOne);
            encoder.dispatchThreads(kOne, kOne);
        })[0];
        // The launch fills words 0 to 9: three leading words, the launch word and two sizes of
        // three words. Word 10 is therefore the barrier behind the first dispatch.
        EXPECT_EQ(wordsIn(command)[10], written ? 0x60001560u : 0x60000160u);
        EXPECT_EQ(command.record<ZQVComputeCommandRec>().needsFlush, written);
        EXPECT_EQ(std::ranges::count(wordsIn(command), 0x60001560u), written ? 2 : 0) << "of two dispatches";
        EXPECT_EQ(command.usageOf(*texture), written ? 3u : 1u);
        const auto registers = registersOf(command, launchesIn(command)[0]);
        EXPECT_EQ(registers.word(0), 512u);
        EXPECT_EQ(registers.word(1), sampler->gpuResourceID());
    }
}

TEST_F(Dispatch, ThreadgroupsThatTheKernelCannotRunAreDropped) {
    const sys::Recorder reports;
    auto* strict = kernel("compute: {any_threadgroup_size: false, max_threads_per_threadgroup: 64}");
    const auto command = encode([&](Encoder& encoder) {
        encoder.setComputePipelineState(strict);
        // Four ways to fail: 96 exceeds the limit of 64; one side is 0; 48 is below the limit but
        // no multiple of 32, and any_threadgroup_size is false; the last has 2^69 threads, a
        // product that wraps to 0 in 64 bits and would slip under the limit.
        for (const NYQSize size : {NYQSize{96, 1, 1}, {32, 0, 1}, {48, 1, 1}, {1ull << 32, 1ull << 32, 32}}) {
            encoder.dispatchThreadgroups(kOne, size);
            encoder.dispatchThreads(kOne, size);
            encoder.dispatchThreadgroupsWithIndirectBuffer(newBuffer(), 0, size);
        }
        uint32_t first = 0, last = 0;
        EXPECT_FALSE(encoder.commandBatchIdRangeMin(&first, &last));
    })[0];
    // Four sizes times three calls make 12 reports. With no launch left the command is skipped,
    // and its stream shrinks to the closing word.
    EXPECT_THAT(reports.failures(), testing::SizeIs(12));
    EXPECT_TRUE(command.head().skip);
    EXPECT_THAT(wordsIn(command), ElementsAre(0x40000000));

    // Here a kernel of the driver's comes first.
    encode(
        [&](Encoder& encoder) {
            // No pipeline is set, so the application has no launch to report. The driver's place
            // at the head of a concurrent pass must not be taken for one.
            encoder.dispatchThreads(kOne, kOne);
            uint32_t first = 0, last = 0;
            EXPECT_FALSE(encoder.commandBatchIdRangeMin(&first, &last)) << first << " to " << last;
        },
        kConcurrent);
}

TEST_F(Dispatch, SmallThreadgroupsGrowAndDistributionModesReachTheLaunch) {
    const auto launches = launchesIn(encode([&](Encoder& encoder) {
        encoder.setComputePipelineState(kernel(kResizableKernel));
        encoder.setThreadgroupDistributionModeWithClusterGroupIndex(2);
        // 1000 threadgroups of one thread become threadgroups of 32 over the same 1000 threads:
        // growing must leave the grid as it is.
        encoder.dispatchThreadgroups({1000, 1, 1}, kOne);
        // The raw value 3 brings back the plain launch word 0x40000001, so the choice made through
        // the cluster index does not outlast this call.
        encoder.setThreadgroupDistributionMode(NYQThreadgroupDistributionMode{3});
        encoder.dispatchThreads({5, 1, 1}, kOne);
        encoder.setThreadgroupDistributionMode(NYQThreadgroupDistributionMode::Second);
        encoder.dispatchThreads({5, 1, 1}, kOne);
    })[0]);
    EXPECT_THAT(launches[0].launch.threadsPerThreadgroup, ElementsAre(32, 1, 1));
    EXPECT_THAT(launches[0].launch.threadsPerGrid, ElementsAre(1000, 1, 1));
    EXPECT_EQ(launches[0].words[3], 0x40000036u);
    // With a grid of 5 threads the threadgroup grows to 4 and not to 32.
    EXPECT_THAT(launches[1].launch.threadsPerThreadgroup, ElementsAre(4, 1, 1));
    EXPECT_EQ(launches[1].words[3], 0x40000001u);
    EXPECT_EQ(launches[2].words[3], 0x40000031u);
}

TEST_F(Dispatch, TheSpillPoolFollowsALaterDispatchOfTheSameKernel) {
    auto* pipeline = kernel("program: {spill_bytes: 4096}, arch: {compute: {imageblock_bytes_per_thread: 64}}");
    const auto poolFor = [&](std::initializer_list<uint64_t> widths, uint32_t imageblockWidth = 0) {
        return encode([&](Encoder& encoder) {
                   encoder.setComputePipelineState(pipeline);
                   encoder.setImageblockWidth(imageblockWidth, imageblockWidth);
                   for (const uint64_t width : widths) {
                       encoder.dispatchThreadgroups(kOne, {width, 1, 1});
                   }
               })[0]
            .record<ZQVComputeCommandRec>()
            .spill.minimumPoolBytes;
    };
    EXPECT_LT(poolFor({32}), poolFor({1024}));
    // The pool is sized for the most demanding dispatch. The pipeline is set just once, so a size
    // fixed at that moment would miss the wider threadgroup that comes later.
    EXPECT_EQ(poolFor({32, 1024}), poolFor({1024}));
    // The same threadgroup needs a larger pool once the imageblock is 32 by 32, so its dimensions
    // count too.
    EXPECT_LT(poolFor({1024}), poolFor({1024}, 32));
}

TEST_F(Dispatch, TheSpillPoolHasRoomForLinkedIntersectionFunctions) {
    NYQComputePipelineDescriptor descriptor;
    descriptor.computeFunction = test::newFunction("{name: \"kernel\", program: {traces_rays: true}}", device.get());
    std::vector<uint32_t> pages;
    // Just the linked function's spilling changes, from 64 to 4096 bytes. Pages computed from the
    // kernel alone would come out equal.
    for (const char* bytes : {"64", "4096"}) {
        descriptor.linkedFunctions.functions = {
            test::newFunction(sys::format("{name: \"hit\", type: Intersection, program: {spill_bytes: %s}, "
                                          "intersection: {user_payload_bytes: 4, user_payload_alignment: 4}}",
                                          bytes),
                              device.get())};
        auto* pipeline = keep(device->newComputePipelineStateWithDescriptor(descriptor, nullptr));
        pages.push_back(encode([&](Encoder& encoder) {
                            encoder.setComputePipelineState(pipeline);
                            encoder.dispatchThreadgroups(kOne, kSimdGroup);
                        })[0]
                            .record<ZQVComputeCommandRec>()
                            .spill.rtPagesPerCore);
    }
    EXPECT_LT(pages[0], pages[1]);
}

TEST_F(Dispatch, ThePassHasRoomForTheRaysOfEachOfItsKernels) {
    std::array<NYQComputePipelineState*, 2> kernels{};
    // payload starts at 16 and becomes 1024 after the first round, so kernels[0] gets small rays
    // and kernels[1] large ones.
    for (uint32_t payload = 16; auto*& each : kernels) {
        each =
            kernel(sys::format("program: {traces_rays: true}, linker: {ray_driver_payload_bytes: 64, "
                               "ray_user_payload_bytes: %u, ray_user_payload_alignment: 4}",
                               payload));
        payload = 1024;
    }
    const auto pagesFor = [&](std::initializer_list<NYQComputePipelineState*> pipelines) {
        return encode([&](Encoder& encoder) {
                   for (const NYQComputePipelineState* pipeline : pipelines) {
                       encoder.setComputePipelineState(pipeline);
                       encoder.dispatchThreads(kOne, kOne);
                   }
               })[0]
            .record<ZQVComputeCommandRec>()
            .spill.rtPrimaryPages;
    };
    EXPECT_LT(pagesFor({kernels[0]}), pagesFor({kernels[1]}));
    // Both orders must give the figure of the larger kernel: a smaller one that comes later does
    // not lower it, and the payloads are not added up.
    EXPECT_EQ(pagesFor({kernels[1], kernels[0]}), pagesFor({kernels[1]}));
    EXPECT_EQ(pagesFor({kernels[0], kernels[1]}), pagesFor({kernels[1]}));
}

/// It finds them behind one more table, so no slot tells that it does.
TEST_F(Dispatch, AKernelThatEncodesIndirectCommandsReachesTheirPools) {
    const std::array pools{test::growPool(core.pipelineTable), test::growPool(core.indirectCommandBufferTable)};
    const auto* encoding = kernel("buffers: [49]");
    const auto work = [&](auto& encoder) {
        encoder.setComputePipelineState(encoding);
        encoder.dispatchThreads(kOne, kOne);
    };
    for (const test::KernelCommand& command : {encode(work)[0], encode4(work)[0]}) {
        // The application's launch is the last one in the stream, so back() finds it even if the
        // driver has put launches ahead of it.
        const auto tables = command.read<PassDeviceTables>(registersOf(command, launchesIn(command).back()).pointer(0));
        EXPECT_TRUE(command.canReach(tables.pipelines));
        EXPECT_TRUE(command.canReach(tables.indirectCommandBuffers));
    }
}

/// The table is listed with the next dispatch, which here never comes. So the one before it needs none.
TEST_F(Dispatch, ACommandWhoseListRefusesTheTableOfRaysRunsWithoutThem) {
    const NYQComputePipelineState *plain = kernel(),
                                  *tracing = kernel(
                                      "program: {traces_rays: true}, linker: {ray_driver_payload_bytes: "
                                      "64, ray_user_payload_bytes: 16, ray_user_payload_alignment: 4}");
    for (const bool isRefused : {false, true}) {
        const auto command = encode([&](Encoder& encoder) {
            encoder.setComputePipelineState(plain);
            encoder.dispatchThreads(kOne, kOne);
            encoder.setComputePipelineState(tracing);
            // Armed once the pipeline is set, so that it strikes the next addition to the resource
            // list and not an earlier one.
            isRefused ? travikControl().fault(TravikFailure::ResourceListAdd).failNth(1) : void();
        })[0];
        EXPECT_FALSE(command.head().skip);
        // Without the failure the depth is not idle, although no tracing kernel was dispatched;
        // with it the depth falls back to idle. The plain dispatch has to run in both rounds,
        // which is why skip stays false.
        EXPECT_EQ(command.record<ZQVComputeCommandRec>().rayTracing.traversalDepth ==
                      ZQVRayTracingStackRec::kIdleTraversalDepth,
                  isRefused);
    }
}

TEST_F(Dispatch, TelemetryLearnsWhatEachEncoderUsed) {
    using enum Usage;
    const auto fence = device->newFence();
    const auto reported = [&] {
        // This list sets the order of the answer: usages not yet seen are erased and the others
        // keep their places, on which ElementsAre relies.
        std::vector usages{Compute, SequentialCompute, ConcurrentCompute, ComputeSpill, ComputeImageBlock, Fences};
        std::erase_if(usages, [&](Usage usage) { return !core.telemetry.usage().has(usage); });
        return usages;
    };
    encode([](Encoder&) {});
    // Checked before the second pass because usages add up. An empty pass already counts as
    // compute and as sequential.
    EXPECT_THAT(reported(), ElementsAre(Compute, SequentialCompute));
    encode(
        [&](Encoder& encoder) {
            encoder.setComputePipelineState(kernel("program: {spill_bytes: 4096}"));
            encoder.setImageblockWidth(8, 8);
            encoder.waitForFence(fence.get());
            encoder.dispatchThreadgroups(kOne, kSimdGroup);
        },
        {NYQDispatchType::Concurrent});
    // SequentialCompute remains from the first pass, and the second adds the other four.
    EXPECT_THAT(reported(), testing::SizeIs(6));
}

TEST(DispatchOptions, TheRowSplitCutsGridsIntoSlicesOf64Rows) {
    // A fixture that can be constructed by hand inside the child process. It defines TestBody
    // itself because no TEST_F macro does it here.
    struct Slices : ComputeTest {
        void TestBody() override {
            const auto command = encode([&](Encoder& encoder) {
                encoder.setComputePipelineState(kernel("buffers: [55]"));
                // 130 rows of threadgroups are cut into 64, 64 and 2. At 4 threads to a
                // threadgroup's height, these are 256, 256 and 8 rows of threads, launched under
                // three consecutive IDs.
                encoder.dispatchThreadgroups({3, 130, 1}, {8, 4, 1});
                uint32_t first = 0, last = 0;
                EXPECT_TRUE(encoder.commandBatchIdRangeMin(&first, &last) && last - first == 2);
                // A dispatch by threads is not cut: it gives one launch with all 130 rows, and the
                // block behind slot 55 reads as zeros.
                encoder.dispatchThreads({3, 130, 1}, kOne);
            })[0];
            using Origin = std::array<uint32_t, 13>;
            std::vector<std::pair<uint32_t, Origin>> slices;
            for (const auto& step : launchesIn(command)) {
                slices.emplace_back(step.launch.threadsPerGrid[1],
                                    command.read<Origin>(registersOf(command, step).pointer(0)));
            }
            // A slice is told its origin in threadgroups, the whole grid of 3 by 130 by 1, its
            // origin in threads and the whole grid in threads, 3 * 8 = 24 by 130 * 4 = 520. For
            // row 64 the origin in threads is 4 * 64 = 256.
            const auto at = [](uint32_t row) { return Origin{0, row, 0, 3, 130, 1, 0, 4 * row, 0, 24, 520, 1, 1}; };
            using testing::Pair;
            EXPECT_THAT(slices,
                        ElementsAre(Pair(256, at(0)), Pair(256, at(64)), Pair(8, at(128)), Pair(130, Origin{})));
        }
    };
    test::runInChildProcess([] {
        // Set before Slices is constructed, so that whatever the fixture creates finds the option.
        // The child process keeps it away from the other tests.
        const test::ScopedEnvironment option("ZQV_COMPUTE_SPLIT_DISPATCH", "1");
        Slices().TestBody();
    });
}

// Indirect dispatches

TEST_F(Dispatch, IndirectSizesGoStraightToAKernelThatCannotBeResized) {
    NYQBuffer* sizes = newBuffer();
    const auto command = encode([&](Encoder& encoder) {
        encoder.setComputePipelineState(kernel("buffers: [35, 36]"));
        encoder.dispatchThreadgroupsWithIndirectBuffer(sizes, 16, {8, 4, 2});
        encoder.dispatchThreadsWithIndirectBuffer(sizes, 32);
    })[0];
    const auto launches = launchesIn(command);
    ASSERT_EQ(outlineOf(command), "IBIB");
    EXPECT_EQ(command.usageOf(*sizes), 1u);
    // A dispatch by threadgroups carries its size of 8 by 4 by 2 in the launch, which makes 9
    // words. One by threads carries none, which makes 6, and its kernel is told 1 by 1 by 1.
    for (const auto& [index, words, offset, group] :
         {std::tuple(0, 9u, 16, CDM::Extent{8, 4, 2}), std::tuple(1, 6u, 32, CDM::Extent{1, 1, 1})}) {
        const auto registers = registersOf(command, launches[index]);
        EXPECT_EQ(launches[index].words.size(), words);
        EXPECT_EQ(launches[index].launch.indirectAddress, sizes->gpuAddress() + offset);
        EXPECT_EQ(registers.pointer(0), sizes->gpuAddress() + offset);
        EXPECT_EQ(command.read<CDM::Extent>(registers.pointer(2)), group);
    }
}

TEST_F(Dispatch, AKernelThatSpillsGetsMemoryForEveryThreadgroupThatTheGPUMayChoose) {
    const auto launches = [&](const char* fields) {
        const auto command = encode([&](Encoder& encoder) {
            encoder.setComputePipelineState(kernel(fields));
            encoder.dispatchThreadgroupsWithIndirectBuffer(newBuffer(), 0, {64, 1, 1});
            // No threadgroup size is given here, so the memory has to suffice for the largest that
            // may be chosen, 1024 threads.
            encoder.dispatchThreadsWithIndirectBuffer(newBuffer(), 0);
        })[0];
        std::vector<uint32_t> granules;
        for (const test::ComputeStep& step : launchesIn(command)) {
            granules.push_back(registersOf(command, step).localMemory->localGranules);
        }
        return granules;
    };
    // A granule is 64 bytes. At 8 bytes a thread, 64 threads need 512 bytes or 8 granules, and
    // 1024 threads need 8192 bytes or 128.
    EXPECT_THAT(launches("program: {lm_spill_bytes: 8}"), ElementsAre(8, 128));
    // At 80 bytes a thread, 64 threads need 5120 bytes or 80 granules, but 1024 threads would need
    // 81920 bytes, more than the 65536 of a core.
    EXPECT_THAT(launches("program: {lm_spill_bytes: 80}"), ElementsAre(80, 0)) << "0 stands for all 64 KiB of a core";
}

// What one launch of the driver's optimiser was asked to do: the number of dispatches it handles
// and the first entry of their list.
struct OptimizerRun {
    uint16_t count;
    indirectTGOptParams first;
};

// Meaningful just for a launch of the optimiser, whose second pointer leads to the entries and
// whose third leads to a 16-bit count. Nothing here checks that, so callers pick the launch by its
// place in the stream.
OptimizerRun optimizerRunOf(const test::KernelCommand& command, const test::ComputeStep& step) {
    const auto registers = registersOf(command, step);
    return {command.read<uint16_t>(registers.pointer(4)), command.read<indirectTGOptParams>(registers.pointer(2))};
}

TEST_F(Dispatch, ASerialPassRunsTheOptimiserBeforeEachIndirectDispatch) {
    NYQBuffer* sizes = newBuffer();
    const auto command = encode([&](Encoder& encoder) {
        encoder.setComputePipelineState(kernel(kResizableKernel));
        encoder.dispatchThreadgroupsWithIndirectBuffer(sizes, 16, {8, 4, 2});
        encoder.dispatchThreadsWithIndirectBuffer(sizes, 32);
    })[0];
    ASSERT_EQ(outlineOf(command), "LBIBLBIB");
    const auto launches = launchesIn(command);
    EXPECT_THAT(launches[0].launch.threadsPerGrid, ElementsAre(96, 1, 1));
    EXPECT_EQ(launches[1].words.size(), 6u);

    const auto [count, entry] = optimizerRunOf(command, launches[0]);
    EXPECT_EQ(count, 1);
    EXPECT_EQ(entry.arguments, sizes->gpuAddress() + 16);
    // The optimiser writes to the very address from which the next launch takes its sizes. If the
    // two parted, the launch would read sizes that were not meant for it.
    EXPECT_EQ(entry.output, launches[1].launch.indirectAddress);
    EXPECT_THAT(entry.threadsPerThreadgroup, ElementsAre(8, 4, 2));
    // The figures fit together: 96 SIMD groups of 32 threads make the 3072 threads of a core, and
    // the total is 96 for each enabled core.
    EXPECT_THAT((Words{entry.maxThreadsPerThreadgroup, entry.threadsPerCore, entry.simdGroupsPerCore, entry.simdGroups,
                       entry.isThreadsDispatch}),
                ElementsAre(1024, 3072, 96, 96 * core.spillFigures.enabledCoreCount, 0));
    EXPECT_EQ(optimizerRunOf(command, launches[2]).first.isThreadsDispatch, 1);
}

TEST_F(Dispatch, NoThreadgroupGrowsBeyondWhatALinkedLibraryAllows) {
    const auto source = device->newLibraryWithSource(R"({install_name: "library", functions: [
        {name: "clamp", type: Visible, linker: {max_threads_per_threadgroup: 64}}]})",
                                                     nullptr);
    NYQComputePipelineDescriptor descriptor;
    descriptor.computeFunction =
        test::newFunction("{name: \"kernel\", calls: [\"clamp\"], " + kResizableKernel + "}", device.get());
    descriptor.preloadedLibraries = {device->newDynamicLibrary(*source, nullptr)};
    auto* pipeline = keep(device->newComputePipelineStateWithDescriptor(descriptor, nullptr));
    const auto command = encode([&](Encoder& encoder) {
        encoder.setComputePipelineState(pipeline);
        // 21 * 3 = 63 threads lie just below the library's limit of 64, so even doubling one side
        // would cross it.
        encoder.dispatchThreads({2000, 3, 1}, {21, 3, 1});
        encoder.dispatchThreadsWithIndirectBuffer(newBuffer(), 0);
    })[0];
    const auto launches = launchesIn(command);
    EXPECT_LE(volumeOf(launches[0].launch.threadsPerThreadgroup), 64u);
    // Launch 1 is the optimiser ahead of the indirect dispatch. It has to be told the same limit,
    // because it chooses the size on the GPU.
    EXPECT_EQ(optimizerRunOf(command, launches[1]).first.maxThreadsPerThreadgroup, 64);
}

TEST_F(Dispatch, ThePassOfAnUnorderedEncoderSharesEachRunAmong96Dispatches) {
    NYQBuffer* sizes = newBuffer();
    const auto command = encode(
        [&](Encoder& encoder) {
            encoder.setComputePipelineState(kernel(kResizableKernel));
            for (uint32_t index = 0; index < 97; ++index) {
                encoder.dispatchThreadsWithIndirectBuffer(sizes, 16 * index);
            }
            encoder.memoryBarrierWithScope(NYQBarrierScopeBuffers);
            encoder.dispatchThreads(kOne, kOne);
        },
        kConcurrent)[0];
    // One run serves up to 96 dispatches, so the 97th gets a run of its own. The memory barrier
    // ends that group, and the stream then holds a place for another run, which stays blank
    // because the last dispatch is direct.
    ASSERT_EQ(outlineOf(command), "LB" + std::string(96, 'I') + "BLBIB" + kBlankOptimizer + "L");
    const auto launches = launchesIn(command);
    EXPECT_EQ(optimizerRunOf(command, launches[0]).count, 96);
    // Launch 0 is the first run and 1 to 96 are its dispatches, so 97 is the second run, whose
    // first entry is the dispatch with index 96.
    EXPECT_EQ(optimizerRunOf(command, launches[97]).first.arguments, sizes->gpuAddress() + 16 * 96);
    EXPECT_GE(core.telemetry.value(Peak::ConcurrentComputeDispatchCount), 96u);
}

TEST_F(Dispatch, TheSizesOfADispatchAreReadBehindEachWordOfTheApplicationsThatOrdersIt) {
    NYQBuffer* sizes = newBuffer();
    NYQComputePipelineState* pipeline = kernel(kResizableKernel);
    // Work ahead of such a word may write the sizes that a dispatch behind it reads. If the second
    // dispatch joined the first run of the optimiser, its sizes would be read too early.
    for (const auto word :
         {&Encoder::dispatchWaitFlush, &Encoder::dispatchFlushInvalidate, &Encoder::dispatchInvalidateOnly,
          &Encoder::dispatchFenceOnly, &Encoder::insertCompressedTextureReinterpretationFlush}) {
        const auto command = encode(
            [&](Encoder& encoder) {
                encoder.setComputePipelineState(pipeline);
                encoder.dispatchThreadsWithIndirectBuffer(sizes, 0);
                (encoder.*word)();
                encoder.dispatchThreadsWithIndirectBuffer(sizes, 16);
            },
            kConcurrent)[0];
        // The second L, behind the word, is the new run. No barrier follows the last launch in a
        // concurrent pass, so the outline ends with I.
        EXPECT_EQ(outlineOf(command), "LBIBLBI");
    }
}

// The life of an encoder

TEST_F(Dispatch, AnEmptyPassRunsOnlyIfItOrdersOthers) {
    const auto fence = device->newFence();
    const auto empty = encode([](Encoder&) {})[0];
    EXPECT_TRUE(empty.head().skip);
    EXPECT_EQ(outlineOf(empty), "");

    const auto fenced = encode([&](Encoder& encoder) { encoder.updateFence(fence.get()); })[0];
    // Other work may wait for this fence, so the command runs even without a launch; its stream is
    // a barrier and the closing word.
    EXPECT_FALSE(fenced.head().skip);
    EXPECT_THAT(wordsIn(fenced), ElementsAre(0x60000160, 0x40000000));
    EXPECT_EQ(fenced.fences()[2].size(), 1u);
    EXPECT_TRUE(core.telemetry.usage().has(Usage::Fences));

    EXPECT_FALSE(encode([&](Encoder& encoder) { encoder.waitForFence(fence.get()); })[0].head().skip);

    const auto unordered = encode([](Encoder&) {}, kConcurrent)[0];
    // An empty concurrent pass is not skipped, and its stream is the blank place for the
    // optimiser.
    EXPECT_FALSE(unordered.head().skip);
    EXPECT_EQ(outlineOf(unordered), kBlankOptimizer);

    // Outweighs the fence update, which made the same pass run above.
    commandBuffer->setSkipRender(true);
    EXPECT_TRUE(encode([&](Encoder& encoder) { encoder.updateFence(fence.get()); })[0].head().skip);
}

TEST_F(Dispatch, AFenceLivesAsLongAsTheWorkThatNamesIt) {
    for (const auto name : {&Encoder::updateFence, &Encoder::waitForFence}) {
        encode([&](Encoder& encoder) {
            Ref<NYQFence> fence = device->newFence();
            const uint16_t index = TravikFenceIndex(*fence);
            (encoder.*name)(fence.get());
            fence = nullptr;
            // The application's reference is gone by now. Had the encoder not kept the fence, its
            // index would be free for the next one to take, so a different index shows that it is
            // still held.
            EXPECT_NE(TravikFenceIndex(*device->newFence()), index);
        });
    }
}

/// The application cannot hold it: it knows only the sampler that the clamps were added to.
TEST_F(Dispatch, ASamplerWithClampsLivesAsLongAsTheWork) {
    NYQSamplerState* sampler = keep(device->newSamplerStateWithDescriptor({.supportArgumentBuffers = true}));
    // This kind of command buffer does not retain what the application binds, so the sampler made
    // for the clamps has to be kept alive in another way.
    commandBuffer = queue->commandBufferWithUnretainedReferences();
    Ref<NYQSamplerState> next;
    const auto command = encode([&](Encoder& encoder) {
        encoder.setComputePipelineState(kernel("samplers: [0], constants: [{kind: 113}]"));
        encoder.setSamplerState(sampler, 1.f, 2.f, 0);
        // Created right after the clamped sampler was bound. Had that one been released, this one
        // could take over its ID, and the kernel would sample with the wrong state.
        next = device->newSamplerStateWithDescriptor({.lodBias = 0.5f, .supportArgumentBuffers = true});
        encoder.dispatchThreads(kOne, kOne);
    })[0];
    EXPECT_NE(registersOf(command, launchesIn(command)[0]).word(0), next->gpuResourceID());
}

TEST_F(Dispatch, StateBlocksAreRecycledAndTheirLackIsSurvived) {
    // Makes the next allocation of host memory fail, so no encoder can be had. The pass after it
    // must work as usual.
    sys::systemFaults().hostAllocation.failNth(1);
    EXPECT_FALSE(commandBuffer->computeCommandEncoder());
    EXPECT_EQ(encode([](Encoder&) {}).size(), 1u);

    // All nine encoders are ended before the first commit, hence the two loops: nine blocks are
    // then in use at once. Eight of them are kept for reuse.
    std::vector<Ref<NYQCommandBuffer>> parked(9);
    for (auto& each : parked) {
        each = queue->commandBuffer();
        each->computeCommandEncoder()->endEncoding();
    }
    for (const auto& each : parked) {
        each->commit();
    }
    EXPECT_EQ(core.blocks.contexts.cachedCount(), 8u);
}

TEST_F(Dispatch, MisuseIsReported) {
    const sys::Recorder reports;
    const auto encoder = commandBuffer->computeCommandEncoder();
    encoder->endEncoding();
    encoder->endEncoding();
    EXPECT_THAT(reports.failures(), ElementsAre("endEncoding has already been called"));
}

TEST_F(Dispatch, ALateSampleLocationNeedsOneValidIndex) {
    const auto samples = device->newCounterSampleBufferWithLength(64, "", 0);
    const sys::Recorder reports;
    const auto command = encode([&](Encoder& encoder) {
        encoder.setComputePipelineState(kernel());
        encoder.dispatchThreads(kOne, kOne);
        test::captureStandardError([&] {
            EXPECT_FALSE(encoder.setNYQCounterSampleLocationWithBuffer(nullptr, 0, 1));
            // 64 bytes hold eight samples, 0 to 7. UINT32_MAX stands for no sample and 8 is one
            // past the end, so neither index is valid.
            EXPECT_FALSE(encoder.setNYQCounterSampleLocationWithBuffer(samples.get(), UINT32_MAX, 8));
            // One valid index is enough: the start of 8 is recorded as UINT32_MAX and the end of 7
            // stays.
            EXPECT_TRUE(encoder.setNYQCounterSampleLocationWithBuffer(samples.get(), 8, 7));
        });
        // Gives the single report checked below, so the two refusals above do not reach the
        // recorder.
        encoder.sampleCountersInBuffer(samples.get(), 0, false);
    })[0];
    const auto record = command.record<ZQVComputeCommandRec>();
    EXPECT_THAT((Words{record.counters.startIndex, record.counters.endIndex}), ElementsAre(UINT32_MAX, 7));
    EXPECT_EQ(command.usageOf(record.counters.bufferId), 0x115u);
    EXPECT_THAT(reports.failures(), ElementsAre(testing::HasSubstr("not supported on this device")));
}

TEST_F(Dispatch, APassCanBeSampledAtItsEndAlone) {
    NYQComputePassDescriptor pass;
    pass.sampleBufferAttachments[0] = {device->newCounterSampleBufferWithLength(64, "", 0), NYQCounterDontSample, 2};
    const auto record = encode(
                            [&](Encoder& encoder) {
                                encoder.setComputePipelineState(kernel());
                                encoder.dispatchThreads(kOne, kOne);
                            },
                            pass)[0]
                            .record<ZQVComputeCommandRec>();
    EXPECT_THAT((Words{record.counters.startIndex, record.counters.endIndex}), ElementsAre(UINT32_MAX, 2));
}

TEST_F(Dispatch, APassThatEncodesNothingTakesItsSamples) {
    NYQComputePassDescriptor pass;
    pass.sampleBufferAttachments[0] = {device->newCounterSampleBufferWithLength(64, "", 0), 1, 2};
    auto* pipeline = kernel();
    const auto restart = [&](Encoder& encoder) {
        encoder.insertSplit();
        encoder.setComputePipelineState(pipeline);
        encoder.dispatchThreads(kOne, kOne);
    };
    for (const test::KernelCommand& first : {encode([](Encoder&) {}, pass).at(0), encode(restart, pass).at(0)}) {
        const auto record = first.record<ZQVComputeCommandRec>();
        // A pass without launches would be skipped, but then its two samples would not be written.
        // For restart this is the empty command ahead of the split.
        EXPECT_FALSE(first.head().skip);
        EXPECT_THAT((Words{record.counters.startIndex, record.counters.endIndex}), ElementsAre(1, 2));
    }
}

TEST_F(Dispatch, ARestartKeepsTheEndSampleAndLinksItsCommandsThroughTheStream) {
    const auto samples = device->newCounterSampleBufferWithLength(64, "", 0);
    NYQComputePassDescriptor pass;
    pass.sampleBufferAttachments[0] = {samples, 1, 2};
    std::vector<uint32_t> events;
    travikControl().onTraceEvent = [&](const TravikTraceEvent& event) { events.push_back(event.code); };
    auto* pipeline = kernel();
    const auto commands = encode(
        [&](Encoder& encoder) {
            encoder.setComputePipelineState(pipeline);
            encoder.dispatchThreads(kOne, kOne);
            // Tracing is on just for the split, so the three events come from it and not from the
            // dispatches around it.
            globalGPUCommPage.traceWord = 1;
            encoder.insertSplit();
            globalGPUCommPage.traceWord = 0;
            encoder.dispatchThreads(kOne, kOne);
        },
        pass);
    ASSERT_EQ(commands.size(), 2u);
    EXPECT_THAT(events, ElementsAre(0x41, 0x42, 0x40));
    const auto first = commands[0].record<ZQVComputeCommandRec>(), second = commands[1].record<ZQVComputeCommandRec>();
    // The start is sampled once, by the first command, while both carry the end index 2. The later
    // command thus writes the end last, and the index covers the whole pass.
    EXPECT_THAT((Words{first.counters.startIndex, first.counters.endIndex, second.counters.startIndex,
                       second.counters.endIndex}),
                ElementsAre(1, 2, UINT32_MAX, 2));
    EXPECT_EQ(commands[1].usageOf(second.counters.bufferId), 0x115u);

    // The kernel declares no buffers, so the entry with usage 3 is the one that links the
    // commands: the first writes it and the second reads it, which puts them in order.
    const auto proxy = std::ranges::find(commands[0].resources(), 3u, &TravikResourceListEntry::usage);
    ASSERT_NE(proxy, commands[0].resources().end());
    EXPECT_EQ(commands[1].usageOf(proxy->resourceID), 1u);
}

TEST_F(Dispatch, ARestartKeepsTheResourceGroupsOfWhatIsBound) {
    NYQBuffer* buffer = newBuffer();
    NYQTexture* texture =
        keep(device->newTextureWithDescriptor({NYQTextureType::Type2D, NYQPixelFormat::RGBA8, 512, 512}));
    const std::array<Ref<NYQResourceGroup>, 2> groups{
        device->newResourceGroupFromResources(std::array<NYQResource*, 1>{buffer}),
        device->newResourceGroupFromResources(std::array<NYQResource*, 1>{texture})};
    commandBuffer->setResourceGroups(std::array{groups[0].get(), groups[1].get()});
    const auto commands = encode([&](Encoder& encoder) {
        encoder.setComputePipelineState(kernel("buffers: [0], textures: [{slot: 0}]"));
        encoder.setBuffer(buffer, 0, 0);
        encoder.setTexture(texture, 0);
        encoder.dispatchThreads(kOne, kOne);
        encoder.insertSplit();
        // Nothing is bound again after the split, so the second command has to find both groups
        // through the bindings carried over.
        encoder.dispatchThreads(kOne, kOne);
    });
    ASSERT_EQ(commands.size(), 2u);
    for (const test::KernelCommand& command : commands) {
        EXPECT_THAT(command.resourceGroups(), testing::SizeIs(2));
    }
}

TEST_F(Dispatch, SteadyStateAllocatesNothing) {
    NYQBuffer* buffers[] = {newBuffer(), newBuffer()};
    auto* pipeline = kernel("written_buffers: [0]");
    for (const auto type : {NYQDispatchType::Serial, NYQDispatchType::Concurrent}) {
        encode(
            [&](Encoder& encoder) {
                encoder.setComputePipelineState(pipeline);
                std::optional<test::AllocationCounter> allocations;
                for (uint32_t index = 0; index < 32; ++index) {
                    // Counting starts with the third round. The first two bring in both buffers,
                    // and what a newly seen resource needs may be allocated then.
                    if (index == 2) {
                        allocations.emplace();
                    }
                    encoder.setBuffer(buffers[index % 2], 0, 0);
                    encoder.dispatchThreadgroups(kOne, kSimdGroup);
                }
                EXPECT_EQ(allocations->count(), 0u);
            },
            {.dispatchType = type});
    }
}

/// Bindless programs declare all that they have.
TEST_F(Dispatch, ADeclarationCostsNoMoreBehindAThousandOthers) {
    std::vector<Ref<NYQBuffer>> buffers(1000);
    std::ranges::generate(buffers, [&] { return device->newBufferWithLength(16); });
    encode([&](Encoder& encoder) {
        const test::AllocationCounter allocations;
        for (const Ref<NYQBuffer>& each : buffers) {
            encoder.useResource(each.get(), NYQResourceUsageRead);
        }
        // The bound is 10 * 1000 = 10000. If a declaration cost one allocation for each buffer
        // declared before it, the total would be 1000 * 999 / 2 = 499500.
        EXPECT_LT(allocations.count(), 10 * buffers.size());
    });
}

TEST_F(Dispatch, EightThreadsEncodeSideBySide) {
    auto* pipeline = kernel("buffers: [0], " + kResizableKernel);
    NYQBuffer* buffer = newBuffer();
    std::atomic<size_t> launches = 0;
    travikControl().submissionObservers.clear();
    test::checkEverySegment(SegmentKind::Compute, [&](const auto& command) { launches += launchesIn(command).size(); });
    test::runOnThreads(8, [&](unsigned) {
        for (int round = 0; round < 10; ++round) {
            const auto own = queue->commandBuffer();
            const auto encoder = own->computeCommandEncoderWithDispatchType(NYQDispatchType::Concurrent);
            encoder->setComputePipelineState(pipeline);
            encoder->setBuffer(buffer, 0, 0);
            encoder->dispatchThreadsWithIndirectBuffer(buffer, 0);
            encoder->endEncoding();
            own->commit();
            own->waitUntilCompleted();
        }
    });
    // Eight threads with ten rounds make 80 passes of two launches, the optimiser's and the
    // indirect one.
    EXPECT_EQ(launches, 160u);
}

// Sampled encoders

TEST_F(Dispatch, ASampledEncoderFillsItsRingAndCapturesEachDispatch) {
    device->mapShaderSampleBufferWithBuffer({});
    commandBuffer = queue->commandBufferWithDescriptor({.captureProgramAddressTable = true});
    auto* pipeline = kernel(kResizableKernel);
    std::array<std::array<uint32_t, 6>, 3> ring{};
    const auto encoder = commandBuffer->sampledComputeCommandEncoderWithProgramInfoBuffer(ring.data(), 3);
    encoder->setComputePipelineState(pipeline);
    {
        const sys::Recorder reports;
        // 2048 threads are too many for a threadgroup, so the dispatch is reported and dropped. It
        // must take neither a ring entry nor a place among the mappings, or the numbers below
        // would shift by one.
        encoder->dispatchThreads(kOne, {2048, 1, 1});
        EXPECT_THAT(reports.failures(), testing::SizeIs(1));
    }
    encoder->dispatchThreads(kOne, kOne);
    encoder->dispatchThreadgroups(kOne, kOne);
    encoder->dispatchThreads(kOne, kOne);
    encoder->dispatchThreadgroupsWithIndirectBuffer(newBuffer(), 0, kOne);
    encoder->dispatchThreadsWithIndirectBuffer(newBuffer(), 0);
    const auto table = encoder->endEncodingAndRetrieveProgramAddressTable();
    const auto command = commit()[0];
    device->unmapShaderSampleBuffer();

    // The number of the dispatch sits above the low byte. Five dispatches wrap around three
    // entries: 3 overwrites 0, 4 overwrites 1, and 2 stays.
    EXPECT_THAT((Words{ring[0][0], ring[1][0], ring[2][0]}), ElementsAre(3 << 8 | 3, 4 << 8 | 3, 2 << 8 | 3));
    EXPECT_EQ(ring[0][1], command.record<ZQVComputeCommandRec>().trace.encoderTraceId);
    // The address fills two 32-bit words of an array that guarantees just their alignment, hence
    // the unaligned load.
    EXPECT_EQ(loadUnaligned<uint64_t>(&ring[0][2]),
              ZQVQ7TFamilyComputePipeline::implOf(*pipeline).variant().program_address());

    using testing::Field;
    const auto typed = [](const char* type) { return Field(&_NYQProgramAddressTableMappedBinary::type, type); };
    EXPECT_THAT(table->encoderMappings, ElementsAre(typed("usc-profile-ctl-sl")));
    ASSERT_EQ(table->perInvocationMappings.size(), 5u);
    // The last dispatch is indirect, so the optimiser's two programs come ahead of the kernel's
    // own two.
    EXPECT_THAT(table->perInvocationMappings[4],
                ElementsAre(typed("driver-tg-opt"), typed("driver-tg-opt-sl"), typed("compute"), typed("compute-sl")));
    EXPECT_EQ(table->perInvocationMappings[0][1].mappedAddress, launchesIn(command)[0].launch.stateLoadProgram);
    // The five dispatches share one pipeline, whose code is listed once, while the state-load
    // programs are listed five times.
    EXPECT_EQ(table->internalMappings["compute"].size(), 1u);
    EXPECT_EQ(table->internalMappings["compute-sl"].size(), 5u);
}

}  // namespace
}  // namespace ZQV
