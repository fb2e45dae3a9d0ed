// The encoder's life, the order of its commands, and those that work on finished structures.
#include "compute/encoder/zqva_compute_encoder.h"
#include "platform/system/recorder.h"
#include "platform/travik/control.h"
#include "raytracing/dispatch/zqvs_qtb_tables.h"
#include "raytracing/dispatch/zqvs_utility_passes.h"
#include "raytracing/zqvs_deferred_batch.h"
#include "tests/raytracing/builder_fixture.h"
#include "tests/support/memory_order.h"
#include "tests/support/process.h"

#include <nyxel/heap.h>

#include <random>

namespace ZQV {
namespace {

using testing::ElementsAre;
using BuilderCommands = BuilderTest;

/// Collects the builder's trace events while it lives: the code of each, and its four words.
struct BuilderTrace {
    using Events = std::vector<std::array<uint64_t, 5>>;

    // Keeps codes 0x300 to 0x3FF of class 0x80. The handler holds a pointer to this object, which
    // therefore has to stay where it is while tracing is on.
    BuilderTrace() {
        travikControl().onTraceEvent = [this](const TravikTraceEvent& event) {
            if (event.eventClass == 0x80 && event.code >> 8 == 3) {
                events.push_back({event.code, event.words[0], event.words[1], event.words[2], event.words[3]});
            }
        };
        // Tracing is switched on last, when the handler is already in place.
        globalGPUCommPage.traceWord = 1;
    }
    ~BuilderTrace() { globalGPUCommPage.traceWord = 0; }

    Events events;
};

TEST(BatchesOfMemory, AnswerLikeAPlainListOfTheirRanges) {
    // A fixed seed makes each run draw the same ranges, so a failure can be repeated.
    std::mt19937 random(2);
    for (int round = 0; round < 200; ++round) {
        BatchesOfMemory batches;
        std::vector<std::pair<CommandRange, size_t>> list;
        for (int step = 0; step < 20; ++step) {
            // Two buffers and offsets below 100 keep the ranges crowded, so that many of them
            // meet. The braces also fix the order in which the three numbers are drawn.
            const CommandRange range{random() % 2, random() % 100, 1 + random() % 12};
            // Stays zero if no earlier range stands in the way, and is otherwise one more than the
            // highest batch of those that do: batches 1 and 4 give 5.
            size_t expected = 0;
            for (const auto& [other, batch] : list) {
                if (other.buffer == range.buffer && range.offset < other.offset + other.size &&
                    range.offset + range.size >= other.offset) {
                    expected = std::max(expected, batch + 1);
                }
            }
            // The question comes before the range is noted, or the range would find itself.
            ASSERT_EQ(batches.firstBehind(range), expected);
            // Batches are noted in random order, so a later range may have a lower batch than an
            // earlier one in the same place, and the higher one must still count.
            const size_t batch = random() % 6;
            batches.note(range, batch);
            list.emplace_back(range, batch);
        }
    }
}

// Each build leaves a number of its own in its structure, which refits raise, and copies and size writes carry on. That
// of a scene comes from the structures in it. Commands that share memory must not run side by side, either.
TEST_F(BuilderCommands, GiveTheResultsOfTheOrderInWhichTheyWereIssued) {
    std::mt19937 random(3);
    // Five structures for 300 commands make sure that many commands depend on one another. The
    // scene has a structure of its own, so no scene is ever part of a scene.
    const std::array structures{&structure, &newStructure(), &newStructure(), &newStructure(), &newStructure()};
    NYQAccelerationStructure& scene = *keep(device->newAccelerationStructureWithSize(MiB));
    constexpr uint32_t kRefitStep = 1000;
    const auto sceneOf = [](uint32_t previous, uint32_t model) { return 31 * previous + model; };
    // Both maps go from an address to the number stored there. The first follows the order of the
    // calls, and the second is filled by playing the encoded launches.
    std::map<GpuAddress, uint32_t> expected, played;
    std::map<uint32_t, GpuAddress> scratchOf;
    const Pass pass = run([&](Encoder& encoder) {
        for (uint32_t command = 1; command <= 300; ++command) {
            const size_t pick = random() % 5;
            // The step of 1 to 4 modulo 5 cannot lead back to the same structure, so source and
            // target always differ.
            NYQAccelerationStructure &from = *structures[pick], &to = *structures[(pick + 1 + random() % 4) % 5];
            const uint32_t kind = random() % 5;
            if (random() % 16 == 0) {
                // The number of the command serves as its count of primitives or instances. The
                // count is in the record, and so the playback can tell which command a launch
                // belongs to.
                auto models = instances(command, kRefit);
                models.instancedAccelerationStructures.assign(structures.begin(), structures.end());
                if (kind % 2 == 0) {
                    encoder.buildAccelerationStructure(scene, models, scratch, 0);
                    scratchOf[command] = scratch.gpuAddress();
                } else {
                    encoder.refitAccelerationStructure(scene, models, nullptr, nullptr, 0);
                }
                // The reference stays valid while the loop looks up other structures, because a
                // map does not move its elements. Multiplying by 31 makes the result depend on the
                // order of the structures and not just on their values.
                uint32_t& value = expected[scene.gpuAddress()] = 0;
                for (const NYQAccelerationStructure* model : structures) {
                    value = sceneOf(value, expected[model->gpuAddress()]);
                }
            } else if (kind == 4) {
                const bool inPlace = random() % 2 != 0;
                encoder.refitAccelerationStructure(from, boxes(command), inPlace ? nullptr : &to, nullptr, 0);
                // A step of 1000 is more than the 300 commands, so a refitted number cannot be
                // taken for that of a build: build 42 refitted twice gives 2042.
                expected[(inPlace ? from : to).gpuAddress()] = expected[from.gpuAddress()] + kRefitStep;
            } else if (kind == 0) {
                // Four places in the scratch buffer for all builds, so that some of them collide
                // there although their structures differ.
                const uint64_t offset = random() % 4 * 65536;
                auto sized = boxes(command);
                if (random() % 2 != 0) {  // More than the shortest references to primitives can name.
                    // The 16 added geometries have no boxes, so the count in the record remains
                    // the number of the command.
                    sized.geometryDescriptors.resize(17, boxes(0).geometryDescriptors[0]);
                }
                encoder.buildAccelerationStructure(to, sized, scratch, offset);
                scratchOf[command] = scratch.gpuAddress() + offset;
                expected[to.gpuAddress()] = command;
            } else if (kind == 1) {
                // Each size goes to a place of its own, 8 bytes apart, and carries on the number
                // of the structure that it was asked of.
                encoder.writeCompactedAccelerationStructureSize(from, input, command * 8);
                expected[input.gpuAddress() + command * 8] = expected[from.gpuAddress()];
            } else {
                kind == 2 ? encoder.copyAccelerationStructure(from, &to)
                          : encoder.copyAndCompactAccelerationStructure(from, to);
                expected[to.gpuAddress()] = expected[from.gpuAddress()];
            }
        }
    });

    std::vector<test::MemoryAccess> accesses;
    // One byte represents a whole structure or scratch area, which is enough to tell whether two
    // launches touch the same one. The returned reference lets the caller read or write the number
    // as well.
    const auto access = [&](GpuAddress address, bool writes) -> uint32_t& {
        accesses.push_back({.range = {address, 1}, .writes = writes});
        return played[address];
    };
    // A record has its source at 0 and its destination at 16, both for copies and for written
    // sizes.
    const auto move = [&](GpuAddress record) {
        const uint32_t value = access(pass.pointerAt(record), false);
        access(pass.pointerAt(record + 16), true) = value;
    };
    const auto readScene = [&](GpuAddress models) {
        uint32_t value = 0;
        for (size_t index = 0; index < structures.size(); ++index) {
            value = sceneOf(value, access(pass.pointerAt(models + 8 * index), false));
        }
        return value;
    };
    test::MemoryOrder order;
    // The targets that were copied to since the last barrier that counts. A refit that finds its
    // target here leaves out a second write.
    std::set<GpuAddress> copied;
    const auto copy = [&](GpuAddress record) {
        move(record);
        EXPECT_EQ(pass.pointerAt(record + 32), pass.pointerAt(record + 16))
            << "a structure is known by its own address";
    };
    using Order = CDM::BarrierWord::Order;
    // The stream and the decoded launches are walked together: each launch in the stream takes the
    // next decoded one, so both must list the same launches.
    auto next = pass.launches.begin();
    for (const test::ComputeStep& step : test::decodeComputeStream(pass.command)) {
        if (step.kind == test::ComputeStep::Kind::Barrier &&
            CDM::BarrierWord::kOrder.get<Order>(step.words[0]) == Order::WaitForProgress) {
            order.barrier();  // The other substream waits, too.
            copied.clear();
        }
        if (!step.isLaunch()) {
            continue;
        }
        const Launch& launch = *next++;
        if (launch.kernel >= 69 && launch.kernel <= 74) {
            // Builds share a launch only if their references have the width that its kernel reads.
            const bool isShared = launch.kernel >= 72;
            // A shared launch is bound to a small record with the address of a list at 0 and the
            // number of builds at 8. The list holds the addresses of the builds' own records,
            // which a single build has in the slot directly.
            const uint32_t builds = isShared ? pass.at(launch.buffers[7] + 8) : 1;
            for (uint32_t i = 0; i < builds; ++i) {
                const GpuAddress list = pass.pointerAt(launch.buffers[7]);
                const GpuAddress params = isShared ? pass.pointerAt(list + 8 * i) : launch.buffers[7];
                // Kernels 69 to 71 take one build and 72 to 74 several, each for one of three
                // widths of reference. Kernel 73, for example, asks for (73 - 69) % 3 = 1.
                EXPECT_EQ(pass.at(params + 76), (launch.kernel - 69) % 3);
            }
        }
        // Kernel 76 closes a build, so the structure gets its number here. A scene has a list of
        // structures at 208 and computes the number from what they hold at this moment; without
        // that list it is the command's own.
        if (launch.kernel == 76) {
            const uint32_t command = pass.at(launch.buffers[7] + 20);
            const GpuAddress models = pass.pointerAt(launch.buffers[7] + 208);
            const uint32_t value = models != 0 ? readScene(models) : command;
            access(pass.pointerAt(launch.buffers[7] + 240), true) = value;
            // The scratch memory counts as written, so two builds that use the same part of it
            // without a barrier between them are noticed even if their structures differ.
            accesses.push_back({.range = {scratchOf.at(command), 1}, .writes = true});
        } else if (launch.kernel == 98) {
            const GpuAddress target = pass.pointerAt(launch.buffers[7]),
                             models = pass.pointerAt(launch.buffers[7] + 48);
            // Kernel 98 stands for a refit. A scene is computed anew from its structures, and any
            // other structure adds the step to what it already holds.
            const uint32_t value = models != 0 ? readScene(models) : played[target] + kRefitStep;
            // A refit into another structure begins with a copy, which has stood for it.
            (copied.contains(target) ? played[target] : access(target, true)) = value;
        } else if (launch.kernel == 123 || launch.kernel == 57) {
            copy(launch.buffers[12]);
            copied.insert(pass.pointerAt(launch.buffers[12] + 16));
            EXPECT_TRUE(launch.kernel == 123 || pass.at<uint8_t>(launch.buffers[12] + 96)) << "It compacts";
        }
        // A launch for a group of copies holds their number in slot 14 and a record of 40 bytes
        // for each. The loop does nothing for other kernels.
        for (uint32_t i = 0; launch.kernel == 124 && i < pass.at(launch.buffers[14]); ++i) {
            copy(launch.buffers[12] + 40 * i);
        }
        // Each thread of kernel 59 writes one size, and slot 0 holds the addresses of the
        // requests. The 4 is the number of bytes that are written.
        for (uint32_t i = 0; launch.kernel == 59 && i < launch.threads(); ++i) {
            const GpuAddress request = pass.pointerAt(launch.buffers[0] + 8 * i);
            EXPECT_THAT((std::array{pass.at(request + 24), pass.at(request + 40)}), ElementsAre(4, 1));
            move(request);
        }
        // The exchange hands over what this launch touched and leaves an empty list for the next
        // one.
        order.launch("kernel " + std::to_string(launch.kernel), std::exchange(accesses, {}));
    }
    EXPECT_EQ(played, expected);
    // Makes sure that the random commands did lead to grouped copies and to shared builds with
    // wider references. Otherwise the comparison above could hold without having tried them.
    EXPECT_FALSE(pass.all(124).empty() || pass.all(73).empty());
}

/// The kernel goes by these lists when it orders later work behind a command.
TEST_F(BuilderCommands, ListWhatTheyReadAndWhatTheyWrite) {
    NYQAccelerationStructure &from = newStructure(), &to = newStructure();
    NYQBuffer& memory = *newBuffer();
    const std::array primitives{&structure};
    // Each entry names one command and what it must list. A refit in place has its structure among
    // the written ones alone, since it is source and target at once.
    const struct {
        std::function<void(Encoder&)> encode;
        std::vector<const NYQResource*> read, written;
    } commands[] = {
        {[&](auto& e) { e.buildAccelerationStructure(to, triangles(10), memory, 0); }, {&input}, {&to, &memory}},
        {[&](auto& e) { e.refitAccelerationStructure(from, triangles(10, kRefit), &to, nullptr, 0); },
         {&input, &from},
         {&to}},
        {[&](auto& e) { e.refitAccelerationStructure(to, triangles(10, kRefit), nullptr, nullptr, 0); },
         {&input},
         {&to}},
        {[&](auto& e) { e.copyAccelerationStructure(from, &to); }, {&from}, {&to}},
        {[&](auto& e) { e.copyAndCompactAccelerationStructure(from, to); }, {&from}, {&to}},
        {[&](auto& e) { e.writeCompactedAccelerationStructureSize(from, memory, 0); }, {&from}, {&memory}},
        {[&](auto& e) { e.serializePrimitiveAccelerationStructure(from, memory, 0); }, {&from}, {&memory}},
        {[&](auto& e) { e.serializeInstanceAccelerationStructure(from, primitives, memory, 0); }, {&from}, {&memory}},
        {[&](auto& e) { e.deserializePrimitiveAccelerationStructure(to, memory, 0); }, {&memory}, {&to}},
        {[&](auto& e) { e.deserializeInstanceAccelerationStructure(to, primitives, memory, 0); }, {&memory}, {&to}},
        {[&](auto& e) { e.writeSerializedAccelerationStructureSize(from, memory, 0); }, {&from}, {&memory}},
        {[&](auto& e) { e.writeDeserializedAccelerationStructureSize(input, 0, memory, 0); }, {&input}, {&memory}},
        {[&](auto& e) { e.writeAccelerationStructureSerializationData(from, memory, 0); }, {&from}, {&memory}},
        {[&](auto& e) { e.writeAccelerationStructureTraversalDepth(from, memory, 0); }, {&from}, {&memory}},
    };
    for (const auto& c : commands) {
        SCOPED_TRACE(&c - commands);
        const test::KernelCommand command = run(c.encode).command;
        EXPECT_THAT(outlineOf(command), runsInOrder());
        for (const NYQResource* resource : c.read) {
            // The comparison is exact after masking, so a resource that is missing or also listed
            // for writing fails. What a command writes must be listed for reading as well.
            EXPECT_EQ(command.usageOf(*resource).value_or(0) & kUsageReadWrite, kUsageRead);
        }
        for (const NYQResource* resource : c.written) {
            EXPECT_EQ(command.usageOf(*resource).value_or(0) & kUsageReadWrite, kUsageReadWrite);
        }
    }
}

TEST_F(BuilderCommands, ListenToWhatAnyComputePassIsTold) {
    const auto waited = device->newFence(), updated = device->newFence();
    const std::array heaps{keep(device->newHeapWithDescriptor({.size = 1 << 20})),
                           keep(device->newHeapWithDescriptor({.size = 1 << 20}))};
    std::vector<GpuAddress> placed;
    // A buffer in each heap shows whether the heap's memory can be reached, once through useHeap
    // and once through useHeaps.
    for (NYQHeap* heap : heaps) {
        placed.push_back(keep(heap->newBufferWithLength(1024, 0))->gpuAddress());
    }
    const std::array used{newBuffer(), newBuffer()};
    const NYQPassSampleBufferAttachments samples{{{device->newCounterSampleBufferWithLength(64, "", 0), 1, 2}}};
    // Tells an encoder the same things whatever its kind, and returns what became of them in the
    // command. The compute encoder gives the expected result, and the builder's has to equal it.
    const auto finish = [&](const auto& encoder) {
        encoder->waitForFence(waited.get());
        encoder->useHeap(heaps[0]);
        encoder->useHeaps(std::array<const NYQHeap*, 1>{heaps[1]});
        encoder->useResource(used[0], NYQResourceUsageRead);
        encoder->useResources(std::array<const NYQResource*, 1>{used[1]}, NYQResourceUsageWrite);
        encoder->barrierAfterQueueStages(NYQStageFragment, NYQStageDispatch);
        encoder->updateFence(updated.get());
        encoder->endEncoding();
        const test::KernelCommand command = commit().at(0);
        const auto record = command.record<ZQVComputeCommandRec>();
        return std::tuple(command.fences(), command.head().backFacingBarrier, record.counters.startIndex,
                          record.counters.endIndex, command.usageOf(*used[0]), command.usageOf(*used[1]),
                          command.canReach(placed[0]), command.canReach(placed[1]));
    };
    const auto compute = commandBuffer->computeCommandEncoderWithDescriptor({.sampleBufferAttachments = samples});
    compute->setComputePipelineState(kernel());
    compute->dispatchThreads(kOne, kOne);
    const auto expected = finish(compute);
    const auto builder = commandBuffer->accelerationStructureCommandEncoderWithDescriptor({samples});
    builder->copyAccelerationStructure(structure, &newStructure());
    EXPECT_EQ(finish(builder), expected);
    // The last two checks look at the expected values themselves, because two encoders that
    // ignored everything would also agree.
    EXPECT_EQ(std::get<3>(expected), 2u);
    EXPECT_TRUE(std::get<7>(expected));
}

TEST_F(BuilderCommands, HaveTheirStageNamedEvenIfThereAreNone) {
    const auto fence = device->newFence();
    const auto encoder = commandBuffer->accelerationStructureCommandEncoder();
    // With a fence to update, the pass has an effect although it holds no launch, and its command
    // must still name the stage that later work waits for.
    encoder->updateFence(fence.get());
    encoder->endEncoding();
    EXPECT_EQ(commit().at(0).head().stages.work, kStageAccelerationStructure);
}

TEST_F(BuilderCommands, WaitForSharedScratchAndNeverCrossAnInstanceBuild) {
    // Reduces a pass to a few telling kernels, in their order, so that the test does not depend on
    // all the others.
    const auto only = [](Kernels kernels, std::set<uint32_t> kept) {
        std::erase_if(kernels, [&](uint32_t kernel) { return !kept.contains(kernel); });
        return kernels;
    };
    const Pass sameScratch = run([&](Encoder& encoder) {
        encoder.buildAccelerationStructure(structure, curves(), scratch, 0);
        encoder.buildAccelerationStructure(newStructure(), curves(), scratch, 0);
    });
    // If the two builds ran side by side, their kernels would alternate. The repeated sequence
    // shows that the second starts after the first has ended with 182.
    EXPECT_EQ(only(sameScratch.kernels(), {129, 152, 182}), (2 * Kernels{129, 152, 182}));

    const Pass aroundInstances = run([&](Encoder& encoder) {
        encoder.copyAccelerationStructure(newStructure(), &newStructure());
        encoder.buildAccelerationStructure(structure, instances(10), scratch, 0);
        encoder.copyAccelerationStructure(newStructure(), &newStructure());
    });
    // The two copies have nothing in common and could have formed a group. They stay apart because
    // one was issued before the instance build and the other after it.
    EXPECT_EQ(aroundInstances.kernels(), (Kernels{131, 123, 69, 76, 131, 123}));
}

TEST_F(BuilderCommands, CopyInGroups) {
    const Pass pass = run([&](Encoder& encoder) {
        for (int i = 0; i < 300; ++i) {
            encoder.copyAccelerationStructure(structure, &newStructure());
        }
        encoder.writeCompactedAccelerationStructureSize(structure, input, 0, NYQDataType::ULong);
    });
    std::vector<uint32_t> counts;
    for (const Launch& launch : pass.all(124)) {
        // A group takes at most 256 copies, so 300 of them leave 44 for a second launch. The check
        // accepts the two launches in either order.
        counts.push_back(pass.at(launch.buffers[14]));
        // The targets have 32 KiB, although the source is much larger. At 16 bytes for each
        // thread, that makes 64 groups of 32 threads for a copy.
        EXPECT_EQ(launch.threads(), counts.back() * 64 * 32);
        // These are the running sums of the groups: the first copy starts at group 0, the second
        // at 64 and the third at 128.
        EXPECT_THAT((pass.at<std::array<uint32_t, 3>>(launch.buffers[13])), ElementsAre(0, 64, 128));
    }
    EXPECT_THAT(counts, testing::UnorderedElementsAre(256, 44));
    // The size is asked for as a long integer, so 8 bytes are written instead of 4.
    EXPECT_EQ(pass.at(pass.pointerAt(pass.first(59).buffers[0]) + 24), 8u);
}

TEST_F(BuilderCommands, CopyToTheirDestinationInTheNewerGeneration) {
    const std::array targets{&newStructure(), &newStructure()};
    const Pass pass = decode(encode4([&](NYQ4ComputeCommandEncoder& encoder) {
        encoder.copyAccelerationStructure(structure, targets[0]);
        encoder.copyAndCompactAccelerationStructure(structure, *targets[1]);
    }));
    for (const auto& [kernel, target] : {std::pair(123, targets[0]), {57, targets[1]}}) {
        const GpuAddress record = pass.first(kernel).buffers[12];
        EXPECT_EQ(pass.pointerAt(record), structure.gpuAddress());
        EXPECT_EQ(pass.pointerAt(record + 16), target->gpuAddress());
    }
}

TEST_F(BuilderCommands, CopyMoreThanOneLaunchCanCount) {
    const auto newLarge = [&](uint64_t gibibytes) {
        return keep(device->newAccelerationStructureWithSize(gibibytes << 30));
    };
    // Structures of many gibibytes are created here, and filling them would take far too much time
    // and memory.
    travikControl().fillFreshMemory = false;
    NYQAccelerationStructure& source = *newLarge(64);
    const Pass pass = run([&](Encoder& encoder) {
        for (const uint64_t gibibytes : {32, 31, 1, 64}) {
            encoder.copyAccelerationStructure(source, newLarge(gibibytes));
        }
    });
    // 32 and 31 GiB go together, and the next one starts another launch. The copy of 64 GiB gets
    // none of the grouped launches and runs by itself.
    ASSERT_EQ(pass.kernels(), (Kernels{124, 124, 131, 123}));
    // A thread copies 16 bytes, so 63 GiB need 63 << 26 threads, which still fits into 32 bits.
    // One more gibibyte would make exactly 2^32.
    EXPECT_EQ(pass.launches[0].threads(), 63u << 26);
    EXPECT_EQ(pass.launches[1].threads(), 1u << 26);
    EXPECT_EQ(pass.at<uint64_t>(pass.launches[1].buffers[12] + 24), 1u << 30);
    // The sums start again at zero in each launch.
    EXPECT_EQ(pass.at(pass.launches[1].buffers[13]), 0u);
}

TEST_F(BuilderCommands, FindAllTheirMemoryResidentWhereverThePassSplits) {
    std::array<NYQBuffer*, 64> declared;
    std::ranges::generate(declared, [&] { return newBuffer(); });
    std::vector<NYQBuffer*> buffers;
    // Encodes a number of builds and then declares further buffers. It then looks at every command
    // that came of this: whatever a launch reaches through a record must be resident in the same
    // command.
    const auto check = [&](size_t builds, size_t declarations) {
        size_t used = 0;
        // Buffers are used again in the next call, as the counter starts at zero there. Within one
        // call each build gets new ones, so that it adds to the resource list.
        const auto nextBuffer = [&] {
            if (used == buffers.size()) {
                buffers.push_back(newBuffer());
            }
            return buffers[used++];
        };
        commandBuffer = queue->commandBuffer();
        const auto encoder = commandBuffer->accelerationStructureCommandEncoder();
        for (size_t index = 0; index < builds; ++index) {
            // The records of so many geometries have a buffer of their own.
            auto mesh = triangles(100);
            std::get<0>(mesh.geometryDescriptors[0]).vertexBuffer = {Ref(nextBuffer())};
            // Every eighth build has 30 geometries, and the others have one, so both places where
            // records may lie are tried in one pass.
            mesh.geometryDescriptors.resize(index % 8 == 0 ? 30 : 1, mesh.geometryDescriptors[0]);
            NYQAccelerationStructure& built = *keep(device->newAccelerationStructureWithSize(320 * KiB));
            encoder->buildAccelerationStructure(built, mesh, *nextBuffer(), 0);
            // Only the long run gets this far. It mixes in a serialization and an indirect scene
            // with four source buffers, whose records have pointers of their own to check.
            if (index == 5) {
                encoder->serializePrimitiveAccelerationStructure(built, *nextBuffer(), 0);
                NYQIndirectInstanceAccelerationStructureDescriptor scene;
                scene.instanceDescriptorType = NYQAccelerationStructureInstanceDescriptorType::IndirectMotion;
                scene.maxInstanceCount = scene.maxMotionTransformCount = 10;
                for (NYQBufferAndOffset* source : {&scene.instanceDescriptorBuffer, &scene.motionTransformBuffer,
                                                   &scene.instanceCountBuffer, &scene.motionTransformCountBuffer}) {
                    *source = {Ref(nextBuffer())};
                }
                encoder->buildAccelerationStructure(structure, scene, scratch, 0);
            }
        }
        for (size_t index = 0; index < declarations; ++index) {
            encoder->useResource(declared[index], NYQResourceUsageRead);
        }
        encoder->endEncoding();

        size_t finished = 0, scenes = 0;
        for (const test::KernelCommand& command : commit()) {
            const Pass pass = decode({command});
            // Looks at all launches of a kernel and follows one pointer in the record that is
            // bound to the given slot.
            const auto expectReach = [&](uint32_t kernel, uint32_t slot, uint32_t field) {
                for (const Launch& launch : pass.all(kernel)) {
                    EXPECT_TRUE(command.canReach(pass.pointerAt(launch.buffers[slot] + field)))
                        << kernel << ' ' << field;
                }
            };
            for (const TravikResourceListEntry& entry : command.resources()) {
                EXPECT_NE(entry.usage, 0u) << "Nothing would wait for it.";
            }
            expectReach(135, 5, 8);
            expectReach(177, 21, 8);
            for (const uint32_t field : {88, 144, 240, 648, 784}) {
                expectReach(76, 7, field);
            }
            for (const uint32_t field : {0, 24, 40}) {
                expectReach(20, 6, field);
            }
            for (const uint32_t field : {0, 8}) {
                expectReach(56, 16, field);
            }
            scenes += pass.all(20).size() + pass.all(56).size();
            // A command that is to be skipped finishes nothing, so its builds would be missing
            // from the sum below.
            finished += command.head().skip ? 0 : pass.all(76).size();
            EXPECT_TRUE(command.record<ZQVComputeCommandRec>().isBuilderPass);
        }
        EXPECT_EQ(finished, builds);
        // The scene accounts for one launch of kernel 20 and one of 56, and it is part of the run
        // only if there are more than five builds.
        EXPECT_EQ(scenes, builds > 5 ? 2 : 0);
    };

    travikControl().resourceListCapacity = 64;
    check(40, 0);
    // The application fills the list behind the builds, so that it is full at each point of their flush in turn.
    for (size_t declarations = 20; declarations <= 64; ++declarations) {
        SCOPED_TRACE(declarations);
        check(4, declarations);
    }
}

// Repeats three kinds of command far more often than a list of 200 resources allows at once. The
// pass has to go on in new commands, without skipping one and without any message.
TEST_F(BuilderCommands, OfTheNewerEncoderNeverOutgrowTheResourceList) {
    travikControl().resourceListCapacity = 200;
    const sys::Recorder recorder;
    const auto into = makeRef<NYQGenericBVHDescriptor>();
    into->version = 258;
    into->headerBuffer = into->innerNodeBuffer = into->leafNodeBuffer = {Ref(&input), 512};
    auto many = triangles<NYQ4Memory>(1);  // The records of so many geometries have a buffer of their own.
    many.geometryDescriptors.resize(40, many.geometryDescriptors[0]);
    const std::function<void(NYQ4ComputeCommandEncoder&)> commands[] = {
        [&](auto& encoder) { encoder.writeGenericBVHStructureOfAccelerationStructure(&structure, into.get()); },
        [&](auto& encoder) { encoder.serializePrimitiveAccelerationStructure(structure, {input.gpuAddress(), 4096}); },
        [&](auto& encoder) {
            encoder.buildAccelerationStructure(structure, many, {scratch.gpuAddress(), scratch.length()});
        }};
    // The kernel that closes each kind of command, and how often the command is issued. Since each
    // closes once, the launches of that kernel count the commands that were completed.
    constexpr std::pair<uint32_t, size_t> kLastKernels[] = {{53, 40}, {123, 300}, {76, 300}};
    for (size_t kind = 0; kind < std::size(commands); ++kind) {
        const auto [kernel, count] = kLastKernels[kind];
        size_t finished = 0;
        for (const test::KernelCommand& command : encode4([&](NYQ4ComputeCommandEncoder& encoder) {
                 for (size_t index = 0; index < count; ++index) {
                     commands[kind](encoder);
                 }
             })) {
            EXPECT_FALSE(command.head().skip);
            finished += decode({command}).all(kernel).size();
        }
        EXPECT_EQ(finished, count);
    }
    EXPECT_THAT(recorder.messages(), testing::IsEmpty());
}

TEST_F(BuilderCommands, OfManyKeyframesGoOnWhereTheListHasRoomForThem) {
    travikControl().resourceListCapacity = 100;
    commandBuffer = queue->commandBuffer();
    auto moving = motionTriangles(10);
    moving.motionKeyframeCount = 40;
    // Each of the 40 keyframes gets a buffer of its own, and the moving build needs all of them
    // resident together.
    auto& keyframes = std::get<3>(moving.geometryDescriptors[0]).vertexBuffers;
    keyframes.clear();
    std::generate_n(std::back_inserter(keyframes), 40, [&] { return NYQBufferAndOffset{Ref(newBuffer())}; });
    const sys::Recorder recorder;
    const auto encoder = commandBuffer->accelerationStructureCommandEncoder();
    for (int i = 0; i < 20; ++i) {
        // These builds wait, and each brings a structure and a scratch buffer: 40 resources that
        // already occupy the list of 100 when the moving build arrives.
        encoder->buildAccelerationStructure(newStructure(), boxes(10), *newBuffer(), 0);
    }
    encoder->buildAccelerationStructure(structure, moving, scratch, 0);
    encoder->endEncoding();
    for (const test::KernelCommand& command : commit()) {
        EXPECT_FALSE(command.head().skip);
    }
    EXPECT_THAT(recorder.messages(), testing::IsEmpty());
}

TEST_F(BuilderCommands, OverMoreStructuresThanAListHoldsAreReportedOnce) {
    travikControl().resourceListCapacity = 100;
    commandBuffer = queue->commandBuffer();
    auto scene = instances(150);
    for (int i = 0; i < 150; ++i) {
        scene.instancedAccelerationStructures.emplace_back(&newStructure());
    }
    const sys::Recorder recorder;
    const auto encoder = commandBuffer->accelerationStructureCommandEncoder();
    encoder->buildAccelerationStructure(structure, scene, scratch, 0);
    encoder->endEncoding();
    for (const test::KernelCommand& command : commit()) {
        // No split can help here, because one build needs all 150 structures at once and the list
        // holds 100. The command is skipped, and the message comes once instead of once for each
        // structure that finds no room.
        EXPECT_TRUE(command.head().skip);
    }
    EXPECT_THAT(recorder.messages(), ElementsAre(testing::HasSubstr("more than the 100 resources")));
}

TEST_F(BuilderCommands, RunOnTheSubstreamOfTheirKind) {
    const auto encoder = commandBuffer->accelerationStructureCommandEncoder();
    encoder->copyAccelerationStructure(structure, &newStructure());
    encoder->copyAndCompactAccelerationStructure(structure, newStructure());
    encoder->buildAccelerationStructure(newStructure(), boxes(10), scratch, 0);
    // The second scratch area starts 1 MiB further on, so that this build does not have to wait
    // for the one before it.
    encoder->buildAccelerationStructure(newStructure(), curves(), scratch, 1 << 20);
    encoder->useResource(&input, NYQResourceUsageRead);
    encoder->endEncoding();
    const auto commands = commit();
    ASSERT_EQ(commands.size(), 1u);
    EXPECT_TRUE(commands[0].record<ZQVComputeCommandRec>().isBuilderPass);

    const auto launches = test::decodeBuilderLaunches(*device, commands[0]);
    std::map<uint32_t, uint32_t> substreams;
    uint32_t selected = CDM::kNoSubstream;
    size_t next = 0;
    for (const test::ComputeStep& step : test::decodeComputeStream(commands[0])) {
        // A selection holds for the launches behind it until the next one. The map keeps the
        // substream of the last launch of each kernel.
        if (step.kind == test::ComputeStep::Kind::Substream) {
            selected = CDM::selectedSubstream(step.words[0]);
        } else if (step.isLaunch()) {
            substreams[launches[next++].kernel] = selected;
        }
    }
    using testing::Pair;
    // Plain copies and the curve build run on substream 1, compaction and the box build on
    // substream 0.
    EXPECT_THAT(substreams, testing::IsSupersetOf({Pair(123, 1), Pair(57, 0), Pair(69, 0), Pair(182, 1)}));
}

TEST_F(BuilderCommands, AreTraced) {
    BuilderTrace trace;
    run([&](Encoder& encoder) {
        encoder.buildAccelerationStructure(structure, triangles(20'000, kRefit | kFastTrace), scratch, 0);
        encoder.refitAccelerationStructure(structure, triangles(20'000, kRefit), nullptr, nullptr, 0);
        encoder.refitAccelerationStructure(structure, triangles(20'000, kRefit), nullptr, nullptr, 0, 0);
        encoder.buildAccelerationStructure(newStructure(), instances(10), scratch, 0);
        encoder.copyAccelerationStructure(structure, &newStructure());
        encoder.copyAndCompactAccelerationStructure(newStructure(), structure);
    });
    // Six commands leave five events, because the refit with options 0 has nothing to do and is
    // not traced. A copy is traced with the sizes of its source and its target, and words that are
    // not given here are zero.
    EXPECT_EQ(trace.events, (BuilderTrace::Events{{0x300, 2, 20'000, 1, 1},
                                                  {0x301, 20'000},
                                                  {0x300, 1, 10, 0, 0},
                                                  {0x302, 96 << 20, 32768},
                                                  {0x302, 32768, 96 << 20}}));
}

TEST_F(BuilderCommands, RefitBySubtreeOrByLevel) {
    // The options default to 3, the value with both bits set, which the tests below narrow down to
    // single bits and to none.
    const auto refit = [&](const Descriptor& descriptor, NYQAccelerationStructure* destination, uint64_t options = 3) {
        return run([&](Encoder& encoder) {
            encoder.refitAccelerationStructure(structure, descriptor, destination, nullptr, 0, options);
        });
    };
    const Pass small = refit(triangles(100, kRefit), nullptr);
    EXPECT_EQ(small.kernels(), (Kernels{96, 98, 100}));
    EXPECT_THAT((small.at<std::array<uint16_t, 3>>(small.first(96).buffers[8])), ElementsAre(64, 1, 32));
    EXPECT_THAT((small.at<std::array<uint32_t, 3>>(small.first(96).buffers[7] + 88)), ElementsAre(48, 64, 1));
    EXPECT_EQ(small.at(small.first(96).buffers[7] + 120), 0x0F040000u);

    // A refit into another structure copies first and then refits the copy. With options 0 the
    // copy alone remains, and in place nothing at all.
    EXPECT_EQ(refit(triangles(100, kRefit), &newStructure()).kernels(), (Kernels{131, 123, 96, 98, 100}));
    EXPECT_EQ(refit(triangles(100, kRefit), &newStructure(), 0).kernels(), (Kernels{131, 123}));
    EXPECT_EQ(refit(triangles(100, kRefit), nullptr, 0).kernels(), Kernels());
    // With the second option and data at the primitives, the refit ends with kernel 128, the one
    // that builds use for such data.
    EXPECT_EQ(refit(triangles(100'000, kRefit, 4), nullptr, 2).kernels(), (Kernels{96, 98, 98, 128}));
    // The newer encoder has to agree with the classic one for each combination of the two option
    // bits.
    for (const uint64_t options : {0, 1, 2, 3}) {
        const Pass newer = decode(encode4([&](NYQ4ComputeCommandEncoder& encoder) {
            encoder.refitAccelerationStructure(structure, triangles<NYQ4Memory>(100'000, kRefit, 4), nullptr, {},
                                               options);
        }));
        EXPECT_EQ(newer.kernels(), refit(triangles(100'000, kRefit, 4), nullptr, options).kernels());
    }

    // The number of levels that go through kernel 116 depends on how many cores the device has, so
    // the expected sequence is computed from it: 15 levels in all, the lower ones through 118.
    const size_t upperLevels = core.spillFigures.enabledCoreCount >= 31 ? 7 : 6;
    const Pass motion = refit(motionTriangles(1000, kRefit), nullptr);
    EXPECT_EQ(motion.kernels(),
              (Kernels{132} + (15 - upperLevels) * Kernels{118} + upperLevels * Kernels{116} + Kernels{120}));
    const GpuAddress firstLevel = motion.first(132).buffers[2];
    // The root has no record here, so the record of level 1 is the first, and each takes 40 bytes.
    // The last field changes from 8 to 1 where the upper levels end.
    for (uint64_t level = 1; level < 15; ++level) {
        EXPECT_THAT((motion.at<std::array<uint64_t, 3>>(firstLevel + 40 * (level - 1) + 16)),
                    ElementsAre(120, 128 + 4 * level, level < upperLevels ? 8 : 1));
    }
    // Launch 0 is the preparation by kernel 132. Launch 1 therefore handles level 14, and launch
    // 15 level 0.
    for (uint32_t launch = 1; launch <= 15; ++launch) {
        EXPECT_EQ(motion.at(motion.launches.at(launch).buffers[10]), 15 - launch) << "from the leaves up to the root";
    }
    EXPECT_FALSE(motion.first(116).alternative);

    // For a scene the options do not matter: even with 0 its instances are read again, beginning
    // with kernel 56.
    const Pass scene = refit(instances(10, kRefit, 2), nullptr, 0);
    EXPECT_EQ(scene.kernels().front(), 56u);
    EXPECT_TRUE(scene.first(116).alternative);
    EXPECT_EQ(scene.at<uint16_t>(scene.first(116).buffers[7] + 120), 12);
}

TEST_F(BuilderCommands, SerializeBehindAllThatWaits) {
    const std::array referenced{&newStructure(7), &newStructure(2), &newStructure(9)};
    // The list follows the calls below. The build and its closing kernel come first although they
    // were waiting, because the serialization behind them reads the finished structure.
    const Kernels expected{69, 76, 174, 131, 123, 177, 131, 122, 131, 121, 131, 28, 131, 121, 175, 176, 178, 55};
    const Pass pass = run([&](Encoder& encoder) {
        encoder.buildAccelerationStructure(structure, boxes(10), scratch, 0);
        encoder.serializeInstanceAccelerationStructure(structure, referenced, input, 64);
        encoder.deserializeInstanceAccelerationStructure(structure, referenced, input, 64);
        encoder.deserializePrimitiveAccelerationStructure(structure, input, 64);
        encoder.writeSerializedAccelerationStructureSize(structure, input, 8);
        encoder.writeDeserializedAccelerationStructureSize(input, 64, input, 16);
        encoder.writeAccelerationStructureSerializationData(structure, input, 24);
        encoder.writeAccelerationStructureTraversalDepth(structure, input, 32);
    });
    EXPECT_EQ(pass.kernels(), expected);
    const GpuAddress arguments = pass.first(122).buffers[21];
    const auto positions = pass.at<std::array<uint32_t, 10>>(pass.pointerAt(arguments + 16));
    // The table is indexed by resource index and gives the position in the list of structures. It
    // has 10 entries because the highest index is 9, and the indices 7, 2 and 9 lead to 0, 1 and
    // 2.
    EXPECT_THAT((std::array{positions[7], positions[2], positions[9]}), ElementsAre(0, 1, 2));
    EXPECT_TRUE(device->isCompatibleWithAccelerationStructure(pass.at<uint64_t>(arguments + 28)));
    // The structure's own bytes lie behind a header of 24 bytes, which is where the copy writes
    // them and where deserialization reads them again.
    EXPECT_EQ(pass.pointerAt(pass.first(123).buffers[12] + 16), input.gpuAddress() + 64 + 24);
    // This is the way back: deserialization needs the resource index for each position.
    EXPECT_THAT((pass.at<std::array<uint32_t, 3>>(pass.first(28).buffers[17])), ElementsAre(7, 2, 9));

    // What each command reads, and where it writes.
    const GpuAddress memory = input.gpuAddress(), stored = memory + 64, built = structure.gpuAddress();
    // Some kernels have their two addresses in slots 0 and 1, and others find them in a record in
    // slot 21. If slot 0 holds the expected source, the first form is taken.
    const auto expectRanges = [&](uint32_t kernel, GpuAddress source, GpuAddress destination) {
        const Launch launch = pass.first(kernel);
        const std::array<GpuAddress, 2> bound{launch.buffers[0], launch.buffers[1]};
        const auto found = bound[0] == source ? bound : pass.at<std::array<GpuAddress, 2>>(launch.buffers[21]);
        EXPECT_THAT(found, ElementsAre(source, destination)) << kernel;
    };
    expectRanges(174, built, stored);
    expectRanges(177, built, stored);
    expectRanges(122, built, stored);
    expectRanges(175, built + 64, memory + 8);
    expectRanges(176, stored, memory + 16);
    expectRanges(178, built, memory + 24);
    expectRanges(55, built, memory + 32);
    for (const Launch& launch : pass.all(121)) {
        EXPECT_EQ(launch.buffers[5], built);
        EXPECT_EQ(launch.buffers[12], stored + 24);
        EXPECT_EQ(pass.at<uint64_t>(launch.buffers[15]), structure.accelerationStructureUniqueIdentifier());
    }
    EXPECT_THAT((pass.at<std::array<GpuAddress, 3>>(pass.first(28).buffers[18])),
                ElementsAre(referenced[0]->gpuAddress(), referenced[1]->gpuAddress(), referenced[2]->gpuAddress()));

    const Pass newer = decode(encode4([&](NYQ4ComputeCommandEncoder& encoder) {
        const NYQ4BufferRange range{input.gpuAddress(), 4096};
        encoder.buildAccelerationStructure(structure, boxes<NYQ4Memory>(10), {scratch.gpuAddress(), 4096});
        encoder.serializeInstanceAccelerationStructure(structure, referenced, range);
        encoder.deserializeInstanceAccelerationStructure(structure, referenced, range);
        encoder.deserializePrimitiveAccelerationStructure(structure, range);
        encoder.writeSerializedAccelerationStructureSize(structure, range);
        encoder.writeDeserializedAccelerationStructureSize(range, range);
        encoder.writeAccelerationStructureSerializationData(structure, range);
        encoder.writeAccelerationStructureTraversalDepth(structure, range);
        encoder.writeGenericBVHStructureSizesOfAccelerationStructure(structure, range);
        encoder.writeCompactedAccelerationStructureSize(structure, range);
    }));
    // The same calls give the same kernels in the newer generation, and the two sizes that only
    // this encoder is asked for add 41 and 59.
    EXPECT_EQ(newer.kernels(), (expected + Kernels{41, 59}));
    EXPECT_THAT(outlineOf(newer.command), runsInOrder());
    EXPECT_EQ(newer.at(newer.pointerAt(newer.first(59).buffers[0]) + 24), 8u);
}

TEST_F(BuilderCommands, ThatEndBehindTheirMemoryAreReportedAndNotEncoded) {
    /// `encode` gives the kernels of a command that has so many bytes.
    const auto expectLeast = [](uint64_t bytes, const char* call, const std::function<Kernels(uint64_t)>& encode) {
        SCOPED_TRACE(call);
        const sys::Recorder recorder;
        EXPECT_THAT(encode(bytes), testing::Not(testing::IsEmpty()));
        EXPECT_THAT(recorder.failures(), testing::IsEmpty());
        EXPECT_THAT(encode(bytes - 1), testing::IsEmpty());
        EXPECT_THAT(recorder.failures(), ElementsAre(testing::HasSubstr(call)));
    };
    const auto classic = [&](uint64_t bytes, const char* call, auto command) {
        expectLeast(bytes, call, [&](uint64_t given) {
            // The offset is counted back from the end of the buffer, so that exactly the given
            // number of bytes is left behind it.
            return run([&](Encoder& encoder) { command(encoder, input.length() - given); }).kernels();
        });
    };
    const auto newer = [&](uint64_t bytes, const char* call, auto command) {
        expectLeast(bytes, call, [&](uint64_t given) {
            return decode(encode4([&](auto& encoder) { command(encoder, NYQ4BufferRange{input.gpuAddress(), given}); }))
                .kernels();
        });
    };
    NYQAccelerationStructure& s = structure;
    // A header of 24 bytes, and 160 bytes as the least that a structure has. The same 160 is the
    // limit for copies below.
    constexpr uint64_t kStored = 24 + 160;
    classic(4, "writeCompacted", [&](auto& e, auto at) { e.writeCompactedAccelerationStructureSize(s, input, at); });
    classic(8, "writeSerialized", [&](auto& e, auto at) { e.writeSerializedAccelerationStructureSize(s, input, at); });
    classic(8, "writeDeserialized",
            [&](auto& e, auto at) { e.writeDeserializedAccelerationStructureSize(input, 0, input, at); });
    // The command above moves the destination, which takes 8 bytes, and this one moves the source,
    // of which the header of 24 bytes is read.
    classic(24, "writeDeserialized",
            [&](auto& e, auto at) { e.writeDeserializedAccelerationStructureSize(input, at, input, 0); });
    classic(kStored, "serialize", [&](auto& e, auto at) { e.serializePrimitiveAccelerationStructure(s, input, at); });
    classic(kStored, "deserialize",
            [&](auto& e, auto at) { e.deserializeInstanceAccelerationStructure(s, {}, input, at); });
    classic(8, "SerializationData",
            [&](auto& e, auto at) { e.writeAccelerationStructureSerializationData(s, input, at); });
    classic(4, "TraversalDepth", [&](auto& e, auto at) { e.writeAccelerationStructureTraversalDepth(s, input, at); });

    newer(8, "writeCompacted", [&](auto& e, auto to) { e.writeCompactedAccelerationStructureSize(s, to); });
    newer(8, "writeSerialized", [&](auto& e, auto to) { e.writeSerializedAccelerationStructureSize(s, to); });
    // Source and destination are the same range here, so the larger of the two limits decides.
    newer(24, "writeDeserialized", [&](auto& e, auto to) { e.writeDeserializedAccelerationStructureSize(to, to); });
    newer(kStored, "serialize", [&](auto& e, auto to) { e.serializeInstanceAccelerationStructure(s, {}, to); });
    newer(kStored, "deserialize", [&](auto& e, auto from) { e.deserializePrimitiveAccelerationStructure(s, from); });
    newer(64, "writeGeneric", [&](auto& e, auto to) { e.writeGenericBVHStructureSizesOfAccelerationStructure(s, to); });

    // Structures and scratch memory. The size that programs are told has room for aligning their offset.
    const auto boxes1000 = boxes(1000);
    const NYQAccelerationStructureSizes sizes = device->accelerationStructureSizesWithDescriptor(boxes1000);
    const uint64_t scratchBytes = sizes.buildScratchBufferSize - 64;
    const auto ofSize = [&](uint64_t size) -> auto& { return *keep(device->newAccelerationStructureWithSize(size)); };
    expectLeast(sizes.accelerationStructureSize, "buildAccelerationStructure", [&](uint64_t size) {
        return run([&](Encoder& e) { e.buildAccelerationStructure(ofSize(size), boxes1000, scratch, 0); }).kernels();
    });
    expectLeast(scratchBytes, "buildAccelerationStructure", [&](uint64_t given) {
        return run([&](Encoder& e) { e.buildAccelerationStructure(s, boxes1000, scratch, scratch.length() - given); })
            .kernels();
    });
    expectLeast(scratchBytes, "buildAccelerationStructure", [&](uint64_t given) {
        return decode(encode4([&](auto& e) {
                   e.buildAccelerationStructure(s, boxes<NYQ4Memory>(1000), {scratch.gpuAddress(), given});
               }))
            .kernels();
    });
    expectLeast(160, "copyAccelerationStructure", [&](uint64_t size) {
        return run([&](Encoder& e) { e.copyAccelerationStructure(s, &ofSize(size)); }).kernels();
    });
    expectLeast(160, "copyAndCompact", [&](uint64_t size) {
        return run([&](Encoder& e) { e.copyAndCompactAccelerationStructure(s, ofSize(size)); }).kernels();
    });
    // The target needs room for the least structure and for the data of its primitives: 160 + 100
    // * 16 = 1760 bytes.
    expectLeast(160 + 100 * 16, "refitAccelerationStructure", [&](uint64_t size) {
        return run([&](Encoder& e) {
                   e.refitAccelerationStructure(s, triangles(100, kRefit, 16), &ofSize(size), nullptr, 0);
               })
            .kernels();
    });
}

TEST_F(BuilderCommands, WithAKeyframeCountThatNobodyHasSetClaimNoMemoryForIt) {
    auto moving = motionTriangles(1, kRefit);
    // A table with 16 bytes for each keyframe would take 16 TiB. The count has to be refused
    // before memory is claimed for it, although the descriptor lists only three buffers.
    moving.motionKeyframeCount = uint64_t{1} << 40;
    const sys::Recorder recorder;
    const Pass pass = run([&](Encoder& encoder) {
        encoder.buildAccelerationStructure(structure, moving, scratch, 0);
        encoder.refitAccelerationStructure(structure, moving, nullptr, nullptr, 0);
    });
    EXPECT_EQ(pass.kernels(), Kernels());
    EXPECT_THAT(recorder.failures(), ElementsAre(testing::HasSubstr("buildAccelerationStructure has no effect"),
                                                 testing::HasSubstr("refitAccelerationStructure has no effect")));
}

TEST_F(BuilderCommands, ExportKnownVersionsInFixedRounds) {
    const auto into = makeRef<NYQGenericBVHDescriptor>();
    into->headerBuffer = into->innerNodeBuffer = into->leafNodeBuffer = {Ref(&input), 512};
    const auto exportAs = [&](uint64_t version) {
        into->version = version;
        const auto write = [&](auto& encoder) {
            // The call tells its caller whether the version is known. Of those tried here, only
            // 258 is accepted, and the others must leave no kernel behind.
            EXPECT_EQ(encoder.writeGenericBVHStructureOfAccelerationStructure(&structure, into.get()), version == 258);
        };
        const Kernels newer = decode(encode4(write)).kernels();
        const Pass pass = run(write);
        EXPECT_EQ(pass.kernels(), newer);
        return pass;
    };
    // The number of rounds is fixed at 31, because the depth of the structure is known to the GPU
    // only and cannot shorten the encoded loop.
    const Kernels nodes = Kernels{32, 43, 44} + 31 * Kernels{131, 45, 42, 131, 52, 43, 44} + Kernels{131, 48, 131, 54};
    EXPECT_EQ(exportAs(258).kernels(), nodes + Kernels{53});
    EXPECT_EQ(exportAs(255).kernels() + exportAs(262).kernels(), Kernels());

    into->controlPointBuffer = {Ref(newBuffer()), 64};
    const Pass pass = exportAs(258);
    // Control points add two copies with kernel 131 between them: the first fetches their number,
    // and the second uses it.
    EXPECT_EQ(pass.kernels(), (nodes + Kernels{126, 131, 126, 53}));
    EXPECT_EQ(pass.first(53).buffers[11], input.gpuAddress() + 512);
    // The count comes from the geometry section, and the points from their own.
    const GpuAddress section = structure.gpuAddress(), count = pass.pointerAt(pass.first(126).buffers[12]);
    // The first copy brings one word of 4 bytes and the second elements of 16 bytes. The number of
    // the second still reads as zero, since no kernel has written it yet when the test looks.
    EXPECT_THAT(copiesOf(pass, structure),
                ElementsAre(Copy{count, 0, section + 8, section + 0x70, 1, 4, 4, 4},
                            Copy{into->controlPointBuffer.address(), 0, section, section + 0x98, 0, 16, 16, 16}));
    EXPECT_EQ(pass.pointerAt(pass.all(126)[1].buffers[12] + 32), count);
}

TEST_F(BuilderCommands, ReportExportSizesOnCompletion) {
    const auto into = makeRef<NYQGenericBVHDescriptor>();
    // Keeps hold of the command buffer that run() commits, since the test has to wait for it
    // afterwards.
    const auto running = commandBuffer;
    travikControl().holdCompletions();
    const Pass pass = run([&](Encoder& encoder) {
        EXPECT_TRUE(encoder.writeGenericBVHStructureSizesOfAccelerationStructure(&structure, into.get()));
    });
    // Writes the last of the eight sizes into the result memory as the kernel would have done.
    // Completions are held back, so this happens before anybody reads them.
    storeUnaligned(pass.command.memory(pass.first(41).buffers[1] + 56, 8).data(), uint64_t{640});
    // The descriptor must not change before the command buffer has completed, when the sizes are
    // copied into it.
    EXPECT_EQ(into->sizes.controlPointBufferSize, 0u);
    travikControl().releaseCompletions();
    running->waitUntilCompleted();
    EXPECT_EQ(into->sizes.controlPointBufferSize, 640u);
}

TEST_F(BuilderCommands, ScanInAsManyLevelsAsTheCountNeeds) {
    const auto scan = [&](uint32_t count) {
        return decode(encode([&](NYQComputeCommandEncoder& encoder) {
            BuilderDispatcher gpu(static_cast<ZQVQ7TFamilyComputeContext&>(encoder).context());
            encodePrefixSum(gpu, input.gpuAddress(), scratch.gpuAddress(), 0, count);
        }));
    };
    EXPECT_EQ(scan(4096).kernels(), Kernels{179});
    // One word more than 4096 * 4096 needs a third level: 4097 blocks, then 2, which a single
    // launch of 179 can add up. Kernel 180 goes up through the levels and 181 comes down again.
    const Pass pass = scan(4096 * 4096 + 1);
    EXPECT_EQ(pass.kernels(), (Kernels{180, 180, 179, 181, 181}));
    std::vector<std::array<uint64_t, 3>> sums;  // The words, the sums of their blocks, and how many there are.
    for (const Launch& launch : pass.launches) {
        sums.push_back({launch.buffers[9], launch.buffers[10], pass.at(launch.buffers[11])});
    }
    // The sums of the outer level lie right behind the 4097 sums of the first, which have 4 bytes
    // each.
    const GpuAddress words = input.gpuAddress(), blocks = scratch.gpuAddress(), outer = blocks + 4 * 4097;
    // The way down binds the same memory and the same counts as the way up, in reverse order. The
    // innermost launch works in place.
    EXPECT_THAT(sums, ElementsAre(std::array{words, blocks, 4096ul * 4096 + 1}, std::array{blocks, outer, 4097ul},
                                  std::array{outer, outer, 2ul}, std::array{blocks, outer, 4097ul},
                                  std::array{words, blocks, 4096ul * 4096 + 1}));
    EXPECT_EQ(pass.launches.back().threads(), 4096u * 1024);
}

TEST_F(BuilderCommands, AreEncodedWhenTheirEncoderIsReleasedBeforeItsEnd) {
    // The command buffer holds no references of its own, so the structure lives only as long as
    // the encoder needs it.
    commandBuffer = queue->commandBufferWithDescriptor({.retainedReferences = false});
    auto doomed = device->newAccelerationStructureWithSize(4 * KiB);
    const WeakRef<NYQAccelerationStructure> watch(doomed.get());
    auto encoder = commandBuffer->accelerationStructureCommandEncoder();
    BuilderTrace trace;
    encoder->buildAccelerationStructure(*doomed, boxes(10), scratch, 0);
    encoder->copyAccelerationStructure(*doomed, &structure);
    doomed.reset();
    // The copy is still waiting and keeps its source alive, although the application has let go of
    // it.
    EXPECT_TRUE(watch.lock());
    EXPECT_EQ(trace.events.size(), 1u) << "a build is traced when it is issued, and a copy when it is encoded";
    const sys::Recorder log;
    // Releasing the encoder without an end counts as a failure, but what was waiting is encoded
    // first, which shows in the second event. After that the structure is gone.
    encoder.reset();
    EXPECT_FALSE(watch.lock());
    EXPECT_EQ(trace.events.size(), 2u);
    EXPECT_EQ(log.failures().size(), 1u);
}

TEST_F(BuilderCommands, LeaveTheCommandBufferUsableWhenThereIsNoMemoryForThem) {
    sys::FaultTrigger& allocations = sys::systemFaults().hostAllocation;
    // Lets the first allocation fail, then the second, and so on. A trigger that is still armed
    // afterwards was not reached, so the encoder needs fewer allocations than that and the loop
    // ends.
    for (uint64_t n = 1; !allocations.armed(); ++n) {
        allocations.failNth(n);
        const auto encoder = commandBuffer->accelerationStructureCommandEncoder();
        // An encoder must be returned exactly when no allocation has failed.
        ASSERT_EQ(bool(encoder), allocations.armed());
        if (encoder) {
            encoder->endEncoding();
        }
    }
    allocations.disarm();
    const auto encoder = commandBuffer->accelerationStructureCommandEncoder();
    encoder->buildAccelerationStructure(structure, boxes(10), scratch, 0);
    encoder->endEncoding();
    // The encoders of the loop may have left commands of their own, so the build is looked for in
    // the last one.
    EXPECT_EQ(decode({commit().back()}).kernels(), (Kernels{69, 76}));
}

TEST_F(BuilderCommands, EndTheProcessWhenTheirRecordsFindNoBuffer) {
    auto many = boxes(1);
    // 4000 records of 144 bytes each make the 576,000 bytes that the message names.
    many.geometryDescriptors.resize(4000, many.geometryDescriptors[0]);
    EXPECT_DEATH(run([&](Encoder& encoder) {
                     // The fault is set inside the statement because it runs in a child process.
                     // The allocator of the test's own process stays as it was.
                     travikControl().fault(TravikFailure::Resource).failAlways();
                     encoder.buildAccelerationStructure(structure, many, scratch, 0);
                 }),
                 "Failed to allocate 576000 bytes");
}

TEST_F(BuilderCommands, OnManyThreadsShareOneSetOfTables) {
    std::array<Ref<NYQAccelerationStructure>, 4> structures;
    std::array<Ref<NYQCommandBuffer>, 4> buffers;
    // Each thread has a structure and a command buffer to itself, so what they contend for is the
    // tables and the numbering of structures.
    test::runOnThreads(4, [&](unsigned thread) {
        structures[thread] = device->newAccelerationStructureWithSize(16 * KiB);
        buffers[thread] = queue->commandBuffer();
        const auto encoder = buffers[thread]->accelerationStructureCommandEncoder();
        encoder->buildAccelerationStructure(*structures[thread], triangles(100), scratch, 0);
        encoder->endEncoding();
    });
    const NYQBuffer& tables = QtbTables::of(core);
    std::set<uint32_t> indices;
    for (unsigned thread = 0; thread < 4; ++thread) {
        // The buffers are committed one after another on this thread, through the member that
        // commit() uses.
        commandBuffer = buffers[thread];
        const Pass pass = decode(commit());
        // All four records must name the same tables. If each thread had made its own, the
        // addresses would differ.
        EXPECT_EQ(pass.pointerAt(pass.first(69).buffers[7] + 144), tables.gpuAddress());
        EXPECT_EQ(pass.at(tables.gpuAddress() + 33 * 4), 5468u);
        indices.insert(structures[thread]->resourceIndex());
    }
    // Structures that are created at the same time must not be given the same resource index, so a
    // set of the four has four members.
    EXPECT_EQ(indices.size(), 4u);
    EXPECT_EQ(tables.length(), 5480u);
}

}  // namespace
}  // namespace ZQV
