// What orders compute work: shared passes, restarts, control flow and substreams.
#include "compute/encoder/zqva_compute_encoder.h"
#include "platform/system/recorder.h"
#include "tests/support/compute_fixture.h"

#include <nyxel/blit_encoder.h>
#include <nyxel/heap.h>
#include <nyxel/resource_group.h>
#include <nyxel/texture.h>

namespace ZQV {
namespace {

using testing::ElementsAre;
using Encoder = NYQComputeCommandEncoder;
using enum NYQDispatchType;

// Fixture for tests that encode passes, commit them and read the resulting streams back.
// Dispatches carry a number as their width, so a test can tell which launch came out where and in
// what order.
class Ordering : public ComputeTest {
protected:
    /// A dispatch that the stream shows by its number.
    static void mark(Encoder& encoder, uint32_t number) { encoder.dispatchThreads({number, 1, 1}, kOne); }

    // Takes the width of each launch in stream order. Launches that the driver adds show up too,
    // such as the width 1 of a progress marker, so expected lists have to include them.
    static Words marksOf(const test::ComputeSteps& steps) {
        Words marks;
        for (const auto& step : test::launchesOf(steps)) {
            marks.push_back(step.launch.threadsPerGrid[0]);
        }
        return marks;
    }

    // Encodes one whole encoder and ends it without committing. Two calls in a row therefore put
    // two encoders next to each other in one command buffer, which is what lets them share a pass.
    void addEncoder(const NYQComputePassDescriptor& pass, const std::function<void(Encoder&)>& work) {
        const auto encoder = commandBuffer->computeCommandEncoderWithDescriptor(pass);
        work(*encoder);
        encoder->endEncoding();
    }

    // Both kernels use slot 0, but just the writer declares it as written. That is enough to make
    // two encoders conflict over the same buffer.
    NYQComputePipelineState* reader = kernel("buffers: [0]");
    NYQComputePipelineState* writer = kernel("written_buffers: [0]");
    NYQBuffer* buffer = newBuffer();
};

// Encoders that share a pass

TEST_F(Ordering, TheSeamBetweenEncodersStaysOnlyWhereItIsNeeded) {
    const auto fence = device->newFence();
    NYQBuffer* other = newBuffer();
    // The returned closure copies its pipeline and buffer, since it runs after the parameters of
    // this lambda are gone.
    const auto use = [](NYQComputePipelineState* pipeline, NYQBuffer* bound) {
        return [=](Encoder& encoder) {
            encoder.setComputePipelineState(pipeline);
            encoder.setBuffer(bound, 0, 0);
            mark(encoder, 1);
        };
    };
    using Work = std::function<void(Encoder&)>;
    const auto both = [](Work first, Work second) {
        return [=](Encoder& encoder) { first(encoder), second(encoder); };
    };
    const Work read = use(reader, buffer), write = use(writer, buffer);
    const Work declareWrite = [&](Encoder& encoder) { encoder.useResource(buffer, NYQResourceUsageWrite); };
    const Work waitForDispatches = [](Encoder& encoder) {
        encoder.barrierAfterQueueStages(NYQStageDispatch, NYQStageDispatch);
    };
    const Work update = [&](Encoder& encoder) { encoder.updateFence(fence.get()); };
    const Work filter = [](Encoder& encoder) { encoder.filterCounterRangeWithFirstBatch(1, 2, 0); };
    NYQHeap* heap = keep(device->newHeapWithDescriptor({.size = 1 << 20}));
    const Work useHeap = [&](Encoder& encoder) { encoder.useHeap(heap); };
    // The section is not ended here, so the end of the encoder has to close it. The expected
    // outline shows one more barrier than usual for this.
    const Work leaveOpen = [](Encoder& encoder) { encoder.beginVirtualSubstream(); };

    // One outline stands for one command: a single string means that the two encoders shared a
    // pass, two strings that the first pass was ended. Between the launches, B is a barrier that
    // stays and _ a seam that was blanked. A write and a read of the same buffer give LBL, while
    // writes to two buffers give L_L. The heap row conflicts though its buffers differ, because
    // the second encoder declares the whole heap that holds the first one's buffer.
    const struct {
        NYQComputePassDescriptor firstPass, secondPass;
        Work first, second;
        std::vector<std::string> outlines;
    } cases[] = {
        {{Serial}, {Serial}, write, read, {"LBLB"}},
        {{Serial}, {Concurrent}, write, read, {"LBL"}},
        {{Concurrent}, {Serial}, read, read, {kBlankOptimizer + "LBLB"}},
        {{Concurrent}, {Concurrent}, read, read, {kBlankOptimizer + "L_L"}},
        {{Concurrent}, {Concurrent}, write, use(writer, other), {kBlankOptimizer + "L_L"}},
        {{Concurrent}, {Concurrent}, write, read, {kBlankOptimizer + "LBL"}},
        {{Concurrent}, {Concurrent}, read, write, {kBlankOptimizer + "LBL"}},
        {{Concurrent},
         {Concurrent},
         use(writer, keep(heap->newBufferWithLength(64, 0))),
         both(useHeap, use(reader, other)),
         {kBlankOptimizer + "LBL"}},
        {{Concurrent}, {Concurrent}, read, both(declareWrite, use(reader, other)), {kBlankOptimizer + "LBL"}},
        {{Concurrent}, {Concurrent}, read, both(waitForDispatches, read), {kBlankOptimizer + "LBL"}},
        {{Serial}, {Serial}, both(read, update), read, {"LB", "LB"}},
        {{Serial}, {Serial}, both(read, filter), read, {"LB", "LB"}},
        {{Serial}, {Serial}, both(read, leaveOpen), read, {"LBB", "LB"}},
        {{Serial}, {.allowCommandEncoderCoalescing = false}, read, read, {"LB", "LB"}},
        {{.substreamCount = 2}, {Serial}, read, read, {"LBs", "LB"}},
        {{Serial}, {.substreamCount = 2}, read, read, {"LB", "LBs"}},
    };
    for (const auto& each : cases) {
        addEncoder(each.firstPass, each.first);
        addEncoder(each.secondPass, each.second);
        std::vector<std::string> outlines;
        std::ranges::transform(commit(), std::back_inserter(outlines), outlineOf);
        EXPECT_EQ(outlines, each.outlines) << "case " << &each - cases;
    }
}

TEST_F(Ordering, AContinuingEncoderStartsWithNothingBound) {
    NYQTexture* texture = keep(device->newTextureWithDescriptor({NYQTextureType::Type2D, NYQPixelFormat::R8, 48, 48}));
    // The kernel asks for the kinds of state that the second encoder below sets, so a leftover
    // binding would change the words that a later launch loads.
    auto* pipeline = kernel(R"(buffers: [0, 32, 40], textures: [{slot: 1}], samplers: [1], constants:
        [{kind: 11, slot: 1}, {kind: 113, slot: 1}, {kind: 43, slot: 0}, {kind: 43, slot: 1}, {kind: 72, words: 3},
         {kind: 131, slot: 0}, {kind: 109, slot: 0}])");
    const auto dispatch = [&](Encoder& encoder) {
        encoder.setComputePipelineState(pipeline);
        mark(encoder, 1);
    };
    // Commits, then reads what the last launch loaded. Words 4 and 5 hold an address (index / 2 is
    // 2 for these two), so they count as 0 and the first word behind the address is compared
    // instead.
    const auto wordsOfLast = [&] {
        const auto command = commit()[0];
        const auto registers = registersOf(command, launchesIn(command).back());
        Words words{command.read<uint32_t>(registers.pointer(4))};
        for (uint32_t index = 0; index < 15; ++index) {
            words.push_back(index / 2 == 2 ? 0 : registers.word(index));
        }
        return words;
    };
    addEncoder({}, dispatch);
    const Words fresh = wordsOfLast();

    // Binds much and dispatches, so that there is state which could leak into the encoders after
    // it.
    addEncoder({}, [&](Encoder& encoder) {
        encoder.setBuffer(buffer, 0, 12, 0);
        encoder.setBuffer(buffer, 0, 32);
        encoder.setTexture(texture, 1);
        encoder.setSamplerState(keep(device->newSamplerStateWithDescriptor({})), 1);
        encoder.setThreadgroupMemoryLength(64, 0);
        encoder.setStageInRegion({{1, 2, 3}, {4, 5, 6}});
        dispatch(encoder);
    });
    {
        const sys::Recorder log;
        addEncoder({}, [](Encoder& encoder) { mark(encoder, 2); });  // It has no pipeline yet.
        // The single failure shows that the pipeline of the encoder before is not inherited.
        EXPECT_EQ(log.failures().size(), 1u);
    }
    addEncoder({}, dispatch);
    EXPECT_EQ(wordsOfLast(), fresh);
}

TEST_F(Ordering, AContinuingEncoderReadsIndirectSizesBehindTheSeam) {
    // A concurrent first encoder leaves a blank place for the optimizer at the start of the pass.
    // It must stay blank here, because the first dispatch writes the sizes that the optimizer
    // reads. The optimizer's launch belongs behind the seam's barrier, as the L of LBI.
    for (const auto& [type, before] :
         {std::pair(Concurrent, kBlankOptimizer + "LB"), std::pair(Serial, std::string("LB"))}) {
        addEncoder({type}, [&](Encoder& encoder) {
            encoder.setComputePipelineState(writer);
            encoder.setBuffer(buffer, 0, 0);
            mark(encoder, 1);
        });
        addEncoder({Concurrent}, [&](Encoder& encoder) {
            encoder.setComputePipelineState(kernel(kResizableKernel));
            encoder.dispatchThreadsWithIndirectBuffer(buffer, 0);
        });
        EXPECT_EQ(outlineOf(commit()[0]), before + "LBI");
    }
}

TEST_F(Ordering, WhatTheCommandBufferIsToldBetweenTwoEncodersHoldsForTheSecond) {
    NYQBuffer* data = newBuffer();
    const auto dispatch = [&] {
        addEncoder({}, [&](Encoder& encoder) {
            encoder.setComputePipelineState(kernel("buffers: [49]"));
            mark(encoder, 1);
        });
    };
    const auto blit = [&] {
        const auto encoder = commandBuffer->blitCommandEncoder();
        encoder->fillBuffer(buffer, {0, 64}, 1);
        encoder->endEncoding();
    };
    // The same work is encoded before and after the setting, so the skip flags show where it took
    // effect. The first pass has to end before the change, or its work would be skipped as well.
    for (const std::function<void()>& encode : {std::function<void()>(dispatch), std::function<void()>(blit)}) {
        encode();
        commandBuffer->setSkipRender(true);
        encode();
        const auto commands = commit();
        ASSERT_EQ(commands.size(), 2u);
        EXPECT_FALSE(commands[0].head().skip);
        EXPECT_TRUE(commands[1].head().skip);
    }

    for (const std::function<void()>& encode : {std::function<void()>(dispatch), std::function<void()>(blit)}) {
        encode();
        commandBuffer->setProtectionOptions(1);
        encode();
        EXPECT_EQ(commit().size(), 2u);
    }

    dispatch();
    commandBuffer->setPrivateData(data, 128);
    dispatch();
    std::vector<GpuAddress> found;
    for (const test::KernelCommand& command : commit()) {
        // The private data address lies 80 bytes into the block behind the kernel's first pointer.
        // The first command must still read 0 there, since the address was set after its encoder
        // had ended.
        found.push_back(command.read<uint64_t>(registersOf(command, launchesIn(command)[0]).pointer(0) + 80));
    }
    EXPECT_THAT(found, ElementsAre(0, data->gpuAddress() + 128));
}

TEST_F(Ordering, ALongResourceListOrTheCommandBufferEndsThePassAtOnce) {
    commandBuffer->setDisableDeferredEndEncoding(true);
    // The first round ends its pass because of the flag above, as the capacity falls only after
    // the first encoder has ended. The second round begins with the capacity already at 64.
    for (int round = 0; round < 2; ++round) {
        addEncoder({}, [](Encoder&) {});
        travikControl().resourceListCapacity = 64;
        addEncoder({}, [](Encoder&) {});
        EXPECT_EQ(commit().size(), 2u);
    }
}

TEST_F(Ordering, EncodersThatShareAPassLeaveProgressMarkers) {
    commandBuffer =
        queue->commandBufferWithDescriptor({.errorOptions = NYQCommandBufferErrorOptionEncoderExecutionStatus});
    const auto driver = staticRefCast<ZQVQ7TFamilyCommandBuffer>(commandBuffer);
    std::vector<uint64_t> identifiers;
    for (uint32_t number : {5, 6}) {
        addEncoder({}, [&](Encoder& encoder) {
            encoder.setComputePipelineState(reader);
            mark(encoder, number);
            identifiers.push_back(encoder.getDriverUniqueID());
        });
    }
    // A launch of width 1, the marker, follows the dispatch of each encoder.
    EXPECT_THAT(marksOf(test::decodeComputeStream(commit()[0])), ElementsAre(5, 1, 6, 1));
    ASSERT_EQ(driver->impl().progressMarkers.size(), 2u);
    for (size_t index = 0; index < 2; ++index) {
        EXPECT_EQ(driver->impl().progressMarkers[index].encoderID, identifiers[index]);
        // The encoders share one pass, so both markers name the first encoder here, while
        // encoderID still tells them apart.
        EXPECT_EQ(driver->impl().progressMarkers[index].kernelEncoderID, identifiers[0]);
    }
}

TEST_F(Ordering, AProgressMarkerDoesNotLendItsKernelToTheNextEncoder) {
    commandBuffer =
        queue->commandBufferWithDescriptor({.errorOptions = NYQCommandBufferErrorOptionEncoderExecutionStatus});
    // Even an empty encoder leaves a marker, which is a launch with a kernel of its own.
    addEncoder({}, [](Encoder&) {});
    const sys::Recorder log;
    addEncoder({}, [](Encoder& encoder) { mark(encoder, 7); });
    EXPECT_EQ(log.failures().size(), 1u);
    // Two markers and no 7: the second encoder has set no pipeline, and its dispatch must fail
    // rather than run with the marker's kernel.
    EXPECT_THAT(marksOf(test::decodeComputeStream(commit()[0])), ElementsAre(1, 1));
}

// Restarts and links

class Restarts : public Ordering {
protected:
    /// What the application's launches were given, each checked to be in its command's list. Empty if one is skipped.
    std::vector<std::vector<uint64_t>> run() {
        commandBuffer = queue->commandBuffer();
        for (const NYQDispatchType type : {Concurrent, Serial, Concurrent}) {
            addEncoder({type}, [&](Encoder& encoder) { encodeMixedWork(encoder); });
        }
        const Commands commands = commit();
        commandCount = commands.size();

        std::vector<std::vector<uint64_t>> seen;
        for (const test::KernelCommand& command : commands) {
            const test::ComputeSteps steps = test::decodeComputeStream(command);
            // A skipped command with launches means that the limit was too small for something in
            // it. One without launches takes nothing away from the comparison.
            if (command.head().skip && !test::launchesOf(steps).empty()) {
                return {};
            }
            for (const test::ComputeStep& step : test::launchesOf(steps)) {
                const test::StateLoadTrace registers = registersOf(command, step);
                // The two kernels of this fixture load five pointers of two words, ten words in
                // all, and a launch with fewer is taken for an optimizer run. Runs are noted in
                // stream order, so an indirect launch that comes later can be traced back to the
                // application's arguments.
                if (registers.uniforms.size() >= 10) {
                    seen.push_back(describe(command, step, registers));
                } else {
                    noteOptimizerRun(command, registers);
                }
            }
        }
        return seen;
    }

    size_t commandCount = 0;

private:
    // Encodes 33 launches: two in each of 12 rounds, one more in round 6 and eight in round 10.
    // Barriers, a conditional block and a section of lanes lie between them, so a limit can strike
    // in many different states.
    void encodeMixedWork(Encoder& encoder) {
        for (uint32_t round = 0; round < 12; ++round) {
            // Rounds 0, 3, 6 and 9 use the fixed kernel. The others use the resizable one, whose
            // indirect dispatches go through the optimizer.
            encoder.setComputePipelineState(round % 3 != 0 ? resizable : fixed);
            encoder.setBuffer(buffers[round], 16 * round, 0);
            encoder.setBytes(&round, sizeof round, 1);
            encoder.dispatchThreadgroups({round + 1, 2, 1}, {32, 2, 1});
            // Buffers 12 to 23 serve as indirect arguments and 0 to 11 as bindings, so an address
            // in the result shows which use it came from.
            encoder.dispatchThreadgroupsWithIndirectBuffer(buffers[round + 12], 0, kSimdGroup);
            if (round % 4 == 1) {
                encoder.memoryBarrierWithScope(NYQBarrierScopeBuffers);
            } else if (round == 6) {
                encoder.encodeStartIf(buffer, 0, NYQCompareFunction::Equal, 0);
                mark(encoder, 7);
                encoder.encodeEndIf();
            } else if (round == 10) {
                encoder.beginVirtualSubstream();
                for (uint32_t lane = 0; lane < 8; ++lane) {
                    encoder.setBuffer(buffers[lane], 0, 0);
                    mark(encoder, lane + 1);
                    // The new lane waits for the one before it: the first call returns 1, and the
                    // wait is for lane 0. The lanes thus form a chain.
                    encoder.waitForVirtualSubstream(encoder.nextVirtualSubstream() - 1);
                }
                encoder.endVirtualSubstream();
            }
        }
    }

    void noteOptimizerRun(const test::KernelCommand& command, const test::StateLoadTrace& registers) {
        // The pointer at word 4 leads to a 16-bit count, and the entries lie 48 bytes apart. Each
        // output address is mapped back to the arguments it was made from, because the output's
        // place can change with the limits while the arguments stay in the application's buffer.
        for (uint16_t index = 0; index < command.read<uint16_t>(registers.pointer(4)); ++index) {
            const auto entry = command.read<indirectTGOptParams>(registers.pointer(2) + index * 48);
            EXPECT_TRUE(command.canReach(entry.arguments) && command.canReach(entry.output));
            optimized[entry.output] = entry.arguments;
        }
    }

    // Turns a launch into eight comparable values. Application addresses are kept as they are,
    // while data that the driver places, such as the bytes for slot 1, is read through its
    // pointer. An optimized launch gives the address of its original arguments, and the size word
    // of an indirect launch counts as 0.
    std::vector<uint64_t> describe(const test::KernelCommand& command, const test::ComputeStep& step,
                                   const test::StateLoadTrace& registers) {
        const GpuAddress indirect = step.launch.indirectAddress;
        // Equal values are not enough: the command's own list has to cover these addresses too, or
        // the launch could use memory that is not resident.
        EXPECT_TRUE(command.canReach(registers.pointer(0)) && command.canReach(registers.pointer(4)));
        EXPECT_TRUE(indirect == 0 || command.canReach(indirect));
        EXPECT_TRUE(command.canReach(registers.pointer(6)));
        return {step.launch.threadsPerGrid[0],
                step.launch.threadsPerThreadgroup[0],
                optimized.contains(indirect) ? optimized[indirect] : indirect,
                registers.pointer(0),
                command.read<uint32_t>(registers.pointer(2)),
                indirect != 0 ? 0 : command.read<uint32_t>(registers.pointer(4)),
                registers.pointer(6),
                command.read<uint64_t>(registers.pointer(8))};
    }

    NYQComputePipelineState* fixed = kernel("buffers: [0, 1, 35, 42, 40]");
    // Has the same bindings as the fixed kernel, so describe can read both at the same word
    // positions.
    NYQComputePipelineState* resizable = kernel("buffers: [0, 1, 35, 42, 40], " + kResizableKernel);
    std::array<NYQBuffer*, 24> buffers = [this] {
        std::array<NYQBuffer*, 24> each;
        std::ranges::generate(each, [this] { return newBuffer(); });
        return each;
    }();
    // Filled by noteOptimizerRun and read by describe. It is kept from run to run, and a later
    // entry for the same output replaces the older one.
    std::map<GpuAddress, GpuAddress> optimized;
};

TEST_F(Restarts, AFullResourceListChangesNothing) {
    const auto expected = run();
    // Guards the comparisons below: with an incomplete reference, runs that lose the same launches
    // would pass.
    ASSERT_EQ(expected.size(), 3u * 33);
    size_t mostCommands = 0;
    bool fits = false;
    for (uint32_t capacity = 16; capacity < 48; ++capacity) {
        travikControl().resourceListCapacity = capacity;
        const auto seen = run();
        // Very small capacities may not hold the largest block and give an empty result. Once a
        // capacity fits, the flag stays true, so an empty result for a larger one fails the
        // comparison.
        if ((fits |= !seen.empty())) {
            ASSERT_EQ(seen, expected) << "capacity " << capacity;
            mostCommands = std::max(mostCommands, commandCount);
        }
    }
    // Without this, the test would pass even if no capacity had fitted or the work had hardly been
    // split.
    EXPECT_GT(mostCommands, 20u);
}

TEST_F(Restarts, LinksBetweenStreamBuffersChangeNothing) {
    const auto expected = run();
    // The sizes run from 660 to 756 in steps of one 4-byte word, so the end of a pool buffer falls
    // at a different point of the encoded work in each run. The argument pool gets 4660 to 4756
    // bytes.
    for (uint64_t size = 660; size < 760; size += 4) {
        for (const Pool pool : {Pool::ComputeStream, Pool::StateLoad}) {
            travikControl().poolBufferSize[toUnderlying(pool)] = size;
        }
        travikControl().poolBufferSize[toUnderlying(Pool::Arguments)] = 4000 + size;
        ASSERT_EQ(run(), expected) << "size " << size;
    }
}

TEST_F(Ordering, DeclarationsHoldInEveryCommandOfTheirEncoderAndNoLonger) {
    NYQHeap* heap = keep(device->newHeapWithDescriptor({.size = 1 << 20}));
    addEncoder({}, [&](Encoder& encoder) {
        // A null entry must be passed over without losing the entry after it.
        encoder.useResources(std::array<const NYQResource*, 2>{nullptr, buffer}, NYQResourceUsageWrite);
        encoder.useHeaps(std::array<const NYQHeap*, 2>{nullptr, heap});
        encoder.setComputePipelineState(reader);
        mark(encoder, 1);
        // A block that starts after a launch goes into a new command, so the declarations have to
        // be repeated there. Dispatch 1 is in the first command and dispatch 2 in the second.
        encoder.encodeStartIf(newBuffer(), 0, NYQCompareFunction::Equal, 0);
        mark(encoder, 2);
        encoder.encodeEndIf();
    });
    addEncoder({}, [&](Encoder& encoder) {
        encoder.setComputePipelineState(reader);
        // Until this split the second encoder shares the command of the first. The third command
        // is begun by the second encoder, so the declarations of the first must be gone from it.
        encoder.insertSplit();
        mark(encoder, 3);
    });
    const auto commands = commit();
    ASSERT_EQ(commands.size(), 3u);
    // The write declaration shows as usage 3 and the heap as 1.
    EXPECT_EQ(commands[1].usageOf(*buffer), 3u);
    EXPECT_EQ(commands[1].usageOf(*heap->backingResource()), 1u);
    EXPECT_EQ(commands[1].writeRanges().size(), 1u);
    EXPECT_EQ(commands[2].usageOf(*buffer), std::nullopt);
}

TEST_F(Ordering, MoreDeclarationsThanAListHoldsStayResidentForEachDispatch) {
    std::vector<NYQBuffer*> declared(60);
    std::ranges::generate(declared, [this] { return newBuffer(); });
    const NYQHeapDescriptor pages{.size = 1 << 20, .type = NYQHeapType::Sparse};
    const std::array heaps{device->newHeapWithDescriptor(pages), device->newHeapWithDescriptor(pages)};
    // The first heap is reached through one of its textures and the second through useHeap, so
    // both ways of declaring sparse memory are covered.
    const NYQTexture* texture = keep(heaps[0]->newTextureWithDescriptor({.width = 48, .height = 48}));
    travikControl().resourceListCapacity = 32;
    commandBuffer = queue->commandBuffer();
    const auto commands = encode([&](Encoder& encoder) {
        encoder.setComputePipelineState(reader);
        encoder.useResource(texture, NYQResourceUsageRead);
        encoder.useHeap(heaps[1].get());
        for (uint32_t index = 0; index < declared.size(); ++index) {
            encoder.useResource(declared[index], NYQResourceUsageRead);
            // Dispatch n follows the declaration of buffer n - 1, so a command that holds dispatch
            // n needs buffers 0 to n - 1 resident. With 60 buffers and room for 32, one list
            // cannot name them all.
            mark(encoder, index + 1);
        }
    });
    EXPECT_GT(commands.size(), 2u);
    constexpr StageBarrier kEverything{kAllStages, kAllStages};
    for (const test::KernelCommand& command : commands) {
        EXPECT_FALSE(command.head().skip);
        // A command whose list leaves out the texture gives no usage to order it by, so it must
        // carry a barrier over all stages in both of its barrier fields instead.
        EXPECT_TRUE(command.usageOf(*texture) || command.head().backFacingBarrier == kEverything);
        EXPECT_TRUE(command.usageOf(*texture) || command.head().frontFacingBarrier == kEverything);
        for (const auto& heap : heaps) {
            heap->forEachResource(
                [&](const NYQResource& resource) { EXPECT_TRUE(command.isResident(resource.res().info.resourceID)); });
        }
        for (const uint32_t number : marksOf(test::decodeComputeStream(command))) {
            // The newest declaration has to be in the list with its usage. Older ones may have
            // been dropped from it, so residency is enough for them.
            EXPECT_EQ(command.usageOf(*declared[number - 1]), 1u);
            for (uint32_t earlier = 0; earlier < number; ++earlier) {
                EXPECT_TRUE(command.isResident(declared[earlier]->res().info.resourceID)) << earlier;
            }
        }
    }
}

// The list is full at each point of a dispatch in turn, also where a pool has to grow.
TEST_F(Ordering, ADispatchWithMoreBuffersThanFitGoesOnInANewCommand) {
    std::string fields = "buffers: [0";
    for (int slot = 1; slot < 30; ++slot) {
        fields += ", " + std::to_string(slot);
    }
    auto* pipeline = kernel(fields + "]");
    // Twenty dispatches of 30 slots make 600 bindings, so the 300 buffers come round twice. The
    // buffers within one dispatch differ, and a list with room for 200 is full after a few
    // dispatches.
    std::vector<NYQBuffer*> buffers(300);
    std::ranges::generate(buffers, [this] { return newBuffer(); });
    for (const Pool pool : {Pool::ComputeStream, Pool::StateLoad, Pool::Arguments}) {
        travikControl().poolBufferSize[toUnderlying(pool)] = 700;
    }
    travikControl().resourceListCapacity = 200;
    const sys::Recorder recorder;
    for (size_t offset = 0; offset < 64; ++offset) {
        commandBuffer = queue->commandBuffer();
        size_t dispatches = 0;
        for (const test::KernelCommand& command : encode([&](Encoder& encoder) {
                 encoder.setComputePipelineState(pipeline);
                 // These declarations hold for the whole encoder, so the list of a new command
                 // starts with up to 63 places taken. It therefore fills at another binding as the
                 // offset grows.
                 for (size_t index = 0; index < offset; ++index) {
                     encoder.useResource(buffers[index], NYQResourceUsageRead);
                 }
                 for (uint32_t dispatch = 0; dispatch < 20; ++dispatch) {
                     for (uint32_t slot = 0; slot < 30; ++slot) {
                         encoder.setBuffer(buffers[(dispatch * 30 + slot) % buffers.size()], 0, slot);
                     }
                     mark(encoder, 1);
                 }
             })) {
            // A skipped command counts for nothing, so a dispatch that is lost at a restart and
            // one that is encoded twice both give a total other than 20.
            dispatches += command.head().skip ? 0 : marksOf(test::decodeComputeStream(command)).size();
        }
        EXPECT_EQ(dispatches, 20u) << offset;
    }
    EXPECT_THAT(recorder.messages(), testing::IsEmpty());
}

TEST_F(Ordering, ABlockThatNeedsMoreThanAListHoldsIsLeftOutAndReported) {
    travikControl().resourceListCapacity = 100;
    travikControl().poolBufferSize[toUnderlying(Pool::StateLoad)] = 700;
    commandBuffer = queue->commandBuffer();
    const sys::Recorder recorder;
    const auto commands = encode([&](Encoder& encoder) {
        encoder.setComputePipelineState(reader);
        encoder.encodeStartIf(buffer, 0, NYQCompareFunction::Equal, 0);
        // A block has to stay in one command, so its 200 buffers cannot be spread over several
        // lists of 100.
        for (uint32_t index = 0; index < 200; ++index) {
            encoder.setBuffer(newBuffer(), 0, 0);
            mark(encoder, 1);
        }
        // The block is given up as a whole and the call answers no. The dispatch after it must
        // still run, in a command of its own.
        EXPECT_FALSE(encoder.encodeEndIf());
        mark(encoder, 2);
    });
    ASSERT_EQ(commands.size(), 2u);
    EXPECT_TRUE(commands[0].head().skip);
    EXPECT_FALSE(commands[1].head().skip);
    EXPECT_THAT(recorder.messages(), ElementsAre(testing::HasSubstr("more than the 100 resources")));
}

TEST_F(Ordering, AWriteToABoundMemberOfAGroupIsReportedAfterARestartToo) {
    NYQResource* member = buffer;
    // The buffer belongs to a group of the command buffer and is bound directly as well. The group
    // may not hide the write, so its range is expected in both commands, though the binding was
    // made before the split.
    NYQResourceGroup* group = keep(device->newResourceGroupFromResources({&member, 1}));
    commandBuffer->setResourceGroups({&group, 1});
    const auto commands = encode([&](Encoder& encoder) {
        encoder.setComputePipelineState(writer);
        encoder.setBuffer(buffer, 0, 0);
        mark(encoder, 1);
        encoder.insertSplit();
        mark(encoder, 2);
    });
    ASSERT_EQ(commands.size(), 2u);
    EXPECT_EQ(commands[0].writeRanges().size(), 1u);
    EXPECT_EQ(commands[1].writeRanges().size(), 1u);
}

// Control flow

TEST_F(Ordering, NestedBlocksRunAsTheSameProgramDoesOnTheCPU) {
    using enum NYQCompareFunction;
    auto* values = static_cast<uint32_t*>(buffer->contents());
    const auto commands = encode([&](Encoder& encoder) {
        encoder.setComputePipelineState(reader);
        mark(encoder, 9);
        // The loop follows a launch and so opens a second command. The first one holds dispatch 9,
        // which is why the expected order below does not list it.
        encoder.encodeStartWhile(buffer, 0, Less, 3);
        encoder.encodeStartIf(buffer, 0, Equal, 1);
        encoder.encodeStartDoWhile();
        mark(encoder, 2);
        EXPECT_TRUE(encoder.encodeEndDoWhile(buffer, 4, LessEqual, 1));
        encoder.encodeStartElse();
        mark(encoder, 3);
        EXPECT_TRUE(encoder.encodeEndIf());
        mark(encoder, 1);
        EXPECT_TRUE(encoder.encodeEndWhile());
        mark(encoder, 4);
    });
    ASSERT_EQ(commands.size(), 2u);
    EXPECT_EQ(commands[1].usageOf(*buffer), 1u);

    // Dispatch 1 counts the first value up, and dispatch 2 the second.
    const auto play = [&](uint32_t number) { values[number == 1 ? 0 : number == 2 ? 1 : 2]++; };
    // From {0, 0} the program runs 3, 1, 2, 2, 1, 3, 1, 4. From {1, 5} it runs 2, 1, 3, 1, 4, as
    // the body of a do-while runs once even if its condition is false. From {3, 0} the outer loop
    // is passed over and 4 alone runs.
    for (const auto& start : {std::array{0u, 0u}, {1u, 5u}, {3u, 0u}}) {
        Words expected;
        const auto run = [&](uint32_t number) { expected.push_back(number), play(number); };
        std::ranges::copy(start, values);
        while (values[0] < 3) {
            if (values[0] == 1) {
                do {
                    run(2);
                } while (values[1] <= 1);
            } else {
                run(3);
            }
            run(1);
        }
        run(4);

        // The CPU's run has changed the values, so they go back to the start. The callback then
        // updates them at each launch, and conditions met later in the stream see the counts that
        // the dispatches would have left.
        std::ranges::copy(start, values);
        const auto steps = test::decodeComputeStream(
            commands[1], [&](const test::ComputeStep& step) { play(step.launch.threadsPerGrid[0]); });
        EXPECT_EQ(marksOf(steps), expected);
        EXPECT_EQ(steps[0].words[0], 0x60000160u);
        EXPECT_EQ(steps[1].words[0], 0x2A000000 | steps[1].target >> 32);
    }
}

TEST_F(Ordering, BrokenControlFlowAnswersNoAndSkipsItsCommand) {
    using enum NYQCompareFunction;
    // The cases in turn: a null condition buffer, an end without a start, a do-while without a
    // condition buffer, an end of the wrong kind, and a block left open.
    const std::function<bool(Encoder&)> cases[] = {
        [&](Encoder& encoder) { return encoder.encodeStartIf(nullptr, 0, Less, 0), encoder.encodeEndIf(); },
        [&](Encoder& encoder) { return encoder.encodeEndWhile(); },
        [&](Encoder& encoder) { return encoder.encodeStartDoWhile(), encoder.encodeEndDoWhile(nullptr, 0, Less, 0); },
        [&](Encoder& encoder) {
            // The right-hand side runs because encodeEndWhile answers no. encodeEndIf must then
            // answer no as well, although it matches the start: a wrong end spoils the block for
            // good.
            return encoder.encodeStartIf(buffer, 0, Less, 0), encoder.encodeEndWhile() || encoder.encodeEndIf();
        },
        // A block that is never closed has a jump to nowhere.
        [&](Encoder& encoder) { return encoder.encodeStartIf(buffer, 0, Less, 0), false; },
    };
    for (const auto& broken : cases) {
        SCOPED_TRACE(&broken - cases);
        const sys::Recorder reports;
        addEncoder({}, [&](Encoder& encoder) {
            encoder.barrierAfterQueueStages(NYQStageAll, NYQStageAll);
            EXPECT_FALSE(broken(encoder));
        });
        const auto commands = encode([&](Encoder& next) {
            next.setComputePipelineState(reader);
            mark(next, 1);
        });
        // One report for a broken pass, whichever call in it went wrong.
        EXPECT_THAT(
            reports.failures(),
            ElementsAre("A compute pass has no effect: a control-flow block lacks its start, end or condition"));
        // The damage stays in one command, so the encoder that follows may not be merged into the
        // skipped one.
        EXPECT_TRUE(commands.front().head().skip);
        EXPECT_FALSE(commands.back().head().skip);
    }
}

TEST_F(Ordering, ASplitLeavesAnOpenBlockInOneCommand) {
    const auto commands = encode([&](Encoder& encoder) {
        encoder.setComputePipelineState(reader);
        encoder.encodeStartIf(buffer, 0, NYQCompareFunction::Equal, 0);
        mark(encoder, 1);
        // The block's jump and its target have to stay in the same command, so a split asked for
        // inside the block must not cut it.
        encoder.insertSplit();
        mark(encoder, 2);
        EXPECT_TRUE(encoder.encodeEndIf());
    });
    ASSERT_EQ(commands.size(), 1u);
    EXPECT_EQ(outlineOf(commands[0]), "B?LBLB");
}

TEST_F(Ordering, AComparisonOfTwoBuffersRunsThePredicateProgram) {
    const auto command = encode([&](Encoder& encoder) {
        // Goes below the public interface to the driver's own context, since the operands are a
        // bare constant and a raw address.
        ComputeContext& context = static_cast<ZQVQ7TFamilyComputeContext&>(encoder).context();
        using enum PredicateOperand::Kind;
        context.controlFlow.emitPredicate(CDM::eZQVCompareFunction::Less, {Immediate, 7}, {Buffer, 0x1000})
            .setTarget(0x2000);
    })[0];
    const GpuAddress start = command.record<ZQVComputeCommandRec>().controlStream;
    // These words are read by hand because the stream's way onward is not yet written: the
    // predicate program fills it in when it runs. The address of its state-load program starts at
    // word 2.
    const auto words = command.read<std::array<uint32_t, 16>>(start);
    const auto registers = registersOf(command, {.launch = {.stateLoadProgram = CDM::readProgramAddress(&words[2])}});
    // The constant 7 is stored in memory and passed by address, while the address of the buffer
    // operand is handed over as it is.
    EXPECT_EQ(command.read<uint32_t>(registers.pointer(0)), 7u);
    EXPECT_EQ(registers.pointer(2), 0x1000u);
    EXPECT_EQ(command.read<uint64_t>(registers.pointer(6)), 0x2000u);

    // Play the program: it points the stub at the continuation.
    CDM::patchLink(reinterpret_cast<uint32_t*>(command.memory(registers.pointer(8), 8).data()),
                   command.read<uint64_t>(registers.pointer(4)));
    // This has to come after the patch, since walking the stream follows the link.
    EXPECT_EQ(outlineOf(command), "BLB()");
}

// Substreams

TEST_F(Ordering, ASectionIsScheduledInRounds) {
    const auto command = encode(
        [&](Encoder& encoder) {
            encoder.setComputePipelineState(reader);
            encoder.beginVirtualSubstream();
            mark(encoder, 1);
            encoder.memoryBarrierWithScope(NYQBarrierScopeBuffers);
            mark(encoder, 2);
            EXPECT_EQ(encoder.nextVirtualSubstream(), 1u);
            mark(encoder, 3);
            EXPECT_EQ(encoder.nextVirtualSubstream(), 2u);
            encoder.waitForVirtualSubstream(0);
            mark(encoder, 4);
            encoder.dispatchFlushOnly();
            encoder.endVirtualSubstream();
            encoder.setComputePipelineState(kernel(kResizableKernel));
            encoder.dispatchThreadsWithIndirectBuffer(buffer, 0);
        },
        {Concurrent})[0];
    // Round one holds dispatches 1 and 3, round two holds 2, and 4 waits until lane 0 is done,
    // which gives LLBLBLB. The optimizer's launch stands after the section, next to the indirect
    // launch that needs it, and not at the start of the pass.
    EXPECT_EQ(outlineOf(command), kBlankOptimizer + "B" + "LLBLBLB" + "B" + "B" + "LBI");
    // The last two widths belong to the optimizer's launch (96) and to the indirect launch, whose
    // size is not in the stream and shows as 0.
    EXPECT_THAT(marksOf(test::decodeComputeStream(command)), ElementsAre(1, 3, 2, 4, 96, 0));
}

TEST_F(Ordering, SubstreamsWaitForEachOthersProgress) {
    const auto command = encode(
        [&](Encoder& encoder) {
            encoder.setSubstream(1);
            // The values 0 to 254 carry the counts 1 to 255, shifted left by 21 bits. The last one
            // gives 0x7FE00060, the word at index 255, because word 0 selects the substream.
            for (uint32_t value = 0; value < 255; ++value) {
                encoder.signalProgress(value);
            }
            // A substream that waits for itself needs no count, so this gives the plain
            // 0x60000100. For substream 0 the value 4 is the fifth signal, hence 5 << 21, or
            // 0xA00000, within 0x60A80200.
            encoder.waitForProgress(4);
            encoder.setSubstream(0);
            encoder.waitForProgress(4);
            encoder.setSubstream(1);
            // No count is left after 255, so the stream resets and this signal carries 1, as
            // 0x60200060. The wait after it adds no word, since the signal for 4 came before the
            // reset.
            encoder.signalProgress(255);
            encoder.waitForProgress(4);
        },
        {.dispatchType = Concurrent, .substreamCount = 2})[0];
    const Words words = wordsIn(command);
    EXPECT_EQ(command.record<ZQVComputeCommandRec>().usesSubstreams, 1);
    EXPECT_EQ(Words(words.begin() + 255, words.end()),
              (Words{0x7FE00060, 0x60000100, 0xA0000001, 0x60A80200, 0xA0000002, 0xA0000000, 0x60000300, 0xA0000002,
                     0x60200060, 0xA0000000, 0x40000000}));
}

TEST_F(Ordering, TheSubstreamStaysSelectedOnEveryWayThroughThePass) {
    // Decodes the same work with the condition value starting at 0 and at 1, so that both ways
    // through a block are taken. It returns the number of each launch with the substream that was
    // selected when the launch came up.
    const auto onSubstreams = [&](const std::function<void(Encoder&)>& work) {
        std::vector<std::pair<uint32_t, uint32_t>> seen;
        auto* value = static_cast<uint32_t*>(buffer->contents());
        for (const uint32_t start : {0, 1}) {
            const auto commands = encode(
                [&](Encoder& encoder) {
                    encoder.setComputePipelineState(kernel());
                    encoder.setSubstream(1);
                    work(encoder);
                },
                {.dispatchType = Concurrent, .substreamCount = 2});
            for (const test::KernelCommand& command : commands) {
                *value = start;
                // Starts unselected in each command, so a selection from an earlier command does
                // not count and a new command has to make its own.
                uint32_t selected = CDM::kNoSubstream;
                // Counting up at each launch lets a loop on the value come to an end.
                const auto steps = test::decodeComputeStream(command, [&](const test::ComputeStep&) { ++*value; });
                for (const test::ComputeStep& step : steps) {
                    if (step.kind == test::ComputeStep::Kind::Substream) {
                        selected = CDM::selectedSubstream(step.words[0]);
                    } else if (step.isLaunch()) {
                        seen.emplace_back(step.launch.threadsPerGrid[0], selected);
                    }
                }
            }
        }
        return seen;
    };
    using testing::Pair;
    using enum NYQCompareFunction;
    EXPECT_THAT(
        onSubstreams([](Encoder& encoder) {
            // This split comes right after the selection, and the one below falls inside a
            // section. After either, the launches must still be on substream 1.
            encoder.insertSplit();
            mark(encoder, 1);
            encoder.beginVirtualSubstream();
            encoder.setSubstream(1);
            mark(encoder, 2);
            encoder.insertSplit();
            mark(encoder, 3);
            encoder.endVirtualSubstream();
            mark(encoder, 4);
        }),
        ElementsAre(Pair(1, 1), Pair(2, 1), Pair(3, 1), Pair(4, 1), Pair(1, 1), Pair(2, 1), Pair(3, 1), Pair(4, 1)));
    // The while loop starts a new command, for which the value is set back. From 0 the launches
    // are 1, 3, then 4 four times and 5, which makes seven. From 1 they are 2, 3, then 4 three
    // times and 5, which makes six, so 13 together.
    EXPECT_THAT(onSubstreams([&](Encoder& encoder) {
                    encoder.encodeStartIf(buffer, 0, Equal, 0);
                    mark(encoder, 1);
                    encoder.encodeStartElse();
                    mark(encoder, 2);
                    encoder.encodeEndIf();
                    mark(encoder, 3);
                    encoder.encodeStartWhile(buffer, 0, Less, 4);
                    mark(encoder, 4);
                    encoder.encodeEndWhile();
                    mark(encoder, 5);
                }),
                testing::AllOf(testing::SizeIs(13), testing::Each(Pair(testing::_, 1))));
    // A way that is not taken selects nothing.
    EXPECT_THAT(onSubstreams([&](Encoder& encoder) {
                    encoder.encodeStartIf(buffer, 0, Equal, 0);
                    // From 1 the block is jumped over and this selection with it. Dispatch 1 must
                    // still land on substream 0, so the stream has to select it again after the
                    // block.
                    encoder.setSubstream(0);
                    encoder.encodeEndIf();
                    mark(encoder, 1);
                }),
                ElementsAre(Pair(1, 0), Pair(1, 0)));
}

TEST_F(Ordering, NoCommandWaitsForASignalOfTheOneBefore) {
    const auto commands = encode(
        [&](Encoder& encoder) {
            encoder.setSubstream(1);
            encoder.signalProgress(7);
            encoder.insertSplit();
            encoder.waitForProgress(7);
        },
        {.dispatchType = Concurrent, .substreamCount = 2});
    // The second command holds selections and its end but no word for a wait, because the signal
    // for 7 was made in the command before.
    EXPECT_THAT(wordsIn(commands.at(1)), ElementsAre(0xA0000002, 0xA0000000, 0x40000000));
}

}  // namespace
}  // namespace ZQV
