// Queues of both generations do what a plain model of them does: work runs in its order, waits for its events, finds
// resident what its sets hold, and keeps its memory until it has completed. WALK_SEED and WALK_COUNT choose other
// rounds than the usual ones.
#include "hardware/commands/zqvs_compute_command.h"
#include "hardware/commands/zqvs_render_command.h"
#include "platform/system/work_queue.h"
#include "tests/support/device_fixture.h"
#include "tests/support/dice.h"
#include "tests/support/submission_decoder.h"
#include "tests/support/walk_seeds.h"

#include <nyxel/nyxel.h>

#include <gmock/gmock.h>

namespace ZQV {
namespace {

/// Large enough for an allocation of its own.
constexpr uint64_t kOwnAllocation = 1 << 16;

// Walks at random through calls on four queues and keeps a model beside them. Each step changes
// the driver's objects and the model alike, commits are compared with what was recorded, and
// settle then lets the model catch up and compares the state of both.
class QueueWalk {
public:
    explicit QueueWalk(uint64_t seed) : dice(seed) {
        for (size_t index = 0; index < kQueues; ++index) {
            // Queues 0 and 1 are classic, 2 and 3 newer. In each entry just one of the two
            // references is set, and the rest of the walk tells the generations apart by that.
            index < kClassicQueues ? void(queues[index].classic = device->newCommandQueue())
                                   : void(queues[index].newer = device->newNYQ4CommandQueue());
        }
        std::ranges::generate(events, [&] { return device->newSharedEvent(); });
        for (Set& set : sets) {
            set.object = device->newResidencySetWithDescriptor({});
        }
    }

    void run(int stepCount) {
        // After a failure the model and the driver may no longer agree, so further steps would
        // only report consequences of the first one.
        for (; stepCount > 0 && !testing::Test::HasFailure(); --stepCount) {
            step();
            settle();
        }
        for (size_t event = 0; event < events.size(); ++event) {
            // A step raises an event by 2 at most, so 250 steps stay within 500. A million
            // therefore meets every wait that is still pending, and the last settle can drain the
            // queues.
            events[event]->setSignaledValue(values[event] = 1'000'000);
        }
        settle();
    }

private:
    static constexpr size_t kClassicQueues = 2;
    static constexpr size_t kQueues = 4;
    // No index into the sets can have this value, so it can share a std::set with real indices.
    static constexpr size_t kDevicesSet = SIZE_MAX;

    /// What a command buffer or a queue is to do: wait for an event, signal it, or complete a commit.
    struct Operation {
        enum Kind { Wait, Signal, Complete } kind;
        size_t event = 0;
        uint64_t value = 0;
        uint32_t handlers = 0;
        std::vector<WeakRef<NYQObject>> held{};
        std::vector<Ref<NYQObject>> owned{};  ///< By the application, until completion.
    };

    // The operations in pending are in the order in which the queue must carry them out. Handlers
    // refer to their entry by address, which is sound because the array never moves, and the
    // counter is atomic because they may run on other threads.
    struct Queue {
        Ref<NYQCommandQueue> classic;
        Ref<NYQ4CommandQueue> newer;
        std::set<size_t> residencySets;
        std::deque<Operation> pending;
        uint64_t expectedCalls = 0;
        std::atomic<uint64_t> handled = 0;  ///< Calls of handlers.
    };

    // Additions and removals go to wanted and reach committed only when the set is committed.
    // Submissions are compared with committed alone.
    struct Set {
        Ref<NYQResidencySet> object;
        std::map<uint32_t, Ref<NYQAllocation>> wanted, committed;
    };

    Ref<NYQComputePipelineState> newKernel() {
        NYQComputePipelineDescriptor descriptor;
        // The function declares a buffer at index 0, which is where the compute pass of
        // commitClassic binds its own.
        descriptor.computeFunction =
            device->newLibraryWithSource("{functions: [{name: \"main\", buffers: [0]}]}", nullptr)
                ->newFunctionWithName("main");
        return device->newComputePipelineStateWithDescriptor(descriptor, nullptr);
    }

    Operation anyEvent(Operation::Kind kind) {
        const size_t event = dice.below(events.size());
        // The value lies 0 to 2 above the model's present one, so some waits are met at once and
        // others must wait for a later step. The comparison yields 1 for a signal and 0 for a
        // wait: at a value of 0, a signal gets at least 1.
        return {kind, event, std::max<uint64_t>(values[event] + dice.below(3), kind == Operation::Signal)};
    }

    // What one command buffer has been given, in its order.
    struct Part {
        // A part is a wait or signal, a dropped group, or else an encoder. An encoder without a
        // label is looked up by the resource that it uses, so a part needs one or the other.
        std::optional<Operation> event{};
        std::optional<uint16_t> droppedGroup{};
        uint32_t resourceID = 0;
        std::string label{};  ///< Where no encoder is joined with another.
        bool waitsForTiles = false;
        std::optional<uint32_t> startSample{};  ///< Of a pass that changes mappings.

        bool isEncoder() const { return !event && !droppedGroup; }
    };

    uint32_t lend(Operation& work, const Ref<NYQBuffer>& buffer) {
        // Only a weak reference is noted. Once the caller's own goes out of scope, the object
        // lives through the driver, or through owned where the command buffer does not retain.
        work.held.emplace_back(buffer.get());
        return buffer->res().info.resourceID;
    }

    /// Some residency sets for a command buffer that is being encoded, or through one of its encoders. The device's
    /// first view pool brings one more, for all that is open then or begins later.
    std::set<size_t> useAnySets(auto& user) {
        std::set<size_t> some;
        for (size_t index = 0; index < sets.size(); ++index) {
            if (dice.oneIn(3)) {
                some.insert(index);
                user.useResidencySet(sets[index].object.get());
            }
        }
        // The pool is made at most once in a walk and then kept, so from that point on the
        // device's set is expected in what follows.
        if (!viewPool && dice.oneIn(20)) {
            viewPool = device->newTextureViewPoolWithDescriptor({.resourceViewCount = 4});
        }
        if (viewPool) {
            some.insert(kDevicesSet);
        }
        return some;
    }

    /// An encoder of either interface may wait for stages of all that its queue has run before.
    void orderAnyhow(Part& part, auto& encoder, auto... options) {
        // The choice is noted so that expectSubmission can look for the tile stage among the
        // sources of the encoder's barrier. The newer interface takes visibility options in
        // addition, which the pack passes on.
        part.waitsForTiles = dice.oneIn(3);
        if (part.waitsForTiles) {
            encoder.barrierAfterQueueStages(NYQStageTile, NYQStageAll & ~NYQStageTile, options...);
        }
    }

    uint32_t anyProtection() { return dice.flip() ? 0 : dice.pick({1, 3, 7}); }

    static NYQRenderPassDescriptor emptyPass() {
        // There are no attachments to derive a size or a sample count from, so both are given.
        return {.renderTargetWidth = 32, .renderTargetHeight = 32, .defaultRasterSampleCount = 1};
    }

    void commitClassic(Queue& queue) {
        // One in four command buffers does not retain what it uses. The model then owns the
        // buffers and groups until it sees the work complete, as an application would have to.
        const bool retains = !dice.oneIn(4);
        const auto commandBuffer =
            retains ? queue.classic->commandBuffer() : queue.classic->commandBufferWithUnretainedReferences();
        const uint32_t protection = anyProtection();
        commandBuffer->setProtectionOptions(protection);
        const bool isSkipped = dice.oneIn(5);
        commandBuffer->setSkipRender(isSkipped);
        Operation work{Operation::Complete};
        std::vector<Part> parts(dice.below(6));
        std::set<size_t> ownSets;
        for (Part& part : parts) {
            const auto buffer = device->newBufferWithLength(kOwnAllocation);
            retains ? void() : work.owned.push_back(buffer);
            // Labels are unique over the whole walk. Calling this again replaces the part's label,
            // so the expected one is always the last that was set.
            const auto label = [&] { return part.label = std::to_string(nextLabel++); };
            dice.choose(
                [&] {
                    part.event = anyEvent(Operation::Wait);
                    commandBuffer->encodeWaitForEvent(events[part.event->event].get(), part.event->value);
                },
                [&] {
                    part.event = anyEvent(Operation::Signal);
                    commandBuffer->encodeSignalEvent(events[part.event->event].get(), part.event->value);
                },
                [&] {
                    const auto group = device->newResourceGroupFromResources(std::array<NYQResource*, 1>{buffer.get()});
                    work.held.emplace_back(group.get());
                    retains ? void() : work.owned.push_back(group);
                    // The index is read now because the group itself may be gone by the time the
                    // submission is checked.
                    part.droppedGroup = group->groupIndex();
                    commandBuffer->dropResourceGroups(std::array{group.get()});
                },
                [&] {
                    // This encoder gets no label, so it may be joined with another of its kind.
                    // Its buffer is what identifies it later.
                    part.resourceID = lend(work, buffer);
                    const auto encoder = commandBuffer->blitCommandEncoder();
                    orderAnyhow(part, *encoder);
                    encoder->fillBuffer(buffer.get(), {0, 64}, 1);
                    encoder->endEncoding();
                },
                [&] {
                    part.resourceID = lend(work, buffer);
                    const auto encoder = commandBuffer->computeCommandEncoder();
                    EXPECT_EQ(encoder->label(), "") << "It has that of an encoder before it.";
                    encoder->setLabel("compute");
                    orderAnyhow(part, *encoder);
                    encoder->setComputePipelineState(kernel.get());
                    encoder->setBuffer(buffer.get(), 0, 0);
                    encoder->dispatchThreadgroups({1, 1, 1}, {32, 1, 1});
                    encoder->endEncoding();
                },
                [&] {
                    part.startSample = dice.below(samples->sampleCount());
                    const auto encoder =
                        commandBuffer->resourceStateCommandEncoderWithDescriptor({{{{samples, *part.startSample}}}});
                    encoder->setLabel(label());
                    orderAnyhow(part, *encoder);
                    encoder->updateTextureMapping(sparse.get(), NYQSparseTextureMappingMode::Map, {{}, {1, 1, 1}}, 0,
                                                  0);
                    encoder->endEncoding();
                },
                [&] {
                    part.resourceID = lend(work, buffer);
                    const auto encoder = commandBuffer->accelerationStructureCommandEncoder();
                    orderAnyhow(part, *encoder);
                    encoder->writeCompactedAccelerationStructureSize(*structure, *buffer, 0);
                    encoder->endEncoding();
                },
                [&] {
                    const auto encoder = commandBuffer->renderCommandEncoderWithDescriptor(emptyPass());
                    encoder->setLabel(label());
                    orderAnyhow(part, *encoder);
                    encoder->endEncoding();
                },
                [&] {
                    const auto parallel = commandBuffer->parallelRenderCommandEncoderWithDescriptor(emptyPass());
                    const auto encoder = parallel->renderCommandEncoder();
                    // Sets used through an encoder inside the pass count for the whole command
                    // buffer, so they join the others.
                    ownSets.merge(useAnySets(*encoder));
                    parallel->setLabel(label());
                    // If the inner encoder is given a label too, it is that one which the segment
                    // must carry, not the parallel encoder's.
                    dice.flip() ? encoder->setLabel(label()) : void();
                    orderAnyhow(part, *encoder);
                    encoder->endEncoding();
                    parallel->endEncoding();
                });
            if (part.event) {
                // Events go into the queue's model as they are encoded and the completion follows
                // behind the loop, so an unmet wait holds the completion back as well.
                queue.pending.push_back(*part.event);
            }
        }
        // The sets are chosen after the passes have been encoded, and they must be resident for
        // those passes all the same.
        ownSets.merge(useAnySets(*commandBuffer));
        work.handlers = dice.below(3);
        for (uint32_t count = work.handlers; count != 0; --count) {
            commandBuffer->addCompletedHandler([&queue](NYQCommandBuffer&) { ++queue.handled; });
        }
        queue.pending.push_back(std::move(work));
        commandBuffer->commit();
        // The recorder was cleared at the start of the step, so this one submission is the whole
        // commit. A failed assertion leaves only this function; run then stops because of the
        // failure.
        ASSERT_EQ(recorder.all().size(), 1u);
        expectSubmission(recorder.last(), parts, queue, ownSets, protection, isSkipped);
    }

    void commitNewer(Queue& queue) {
        const auto allocator = device->newCommandAllocator();
        Operation work{Operation::Complete};
        // One commit takes one to three command buffers. Each becomes a submission with its own
        // sets and protection, but they share a single completion and its handlers.
        std::vector<std::vector<Part>> parts(dice.between(1, 3));
        std::vector<std::set<size_t>> ownSets;
        std::vector<uint32_t> protections;
        std::vector<Ref<NYQ4CommandBuffer>> commandBuffers;
        std::vector<NYQ4CommandBuffer*> batch;
        for (auto& own : parts) {
            // This reference is good only until the next emplace_back, which may move the vector's
            // elements. The batch therefore takes the plain pointer.
            const auto& commandBuffer = commandBuffers.emplace_back(device->newCommandBuffer());
            batch.push_back(commandBuffer.get());
            // The command buffer is ended and then begun again without having been committed.
            // Neither the suspended pass nor its protection is noted in the model, so a trace of
            // them in the submission would make the comparison fail.
            if (dice.oneIn(3)) {  // A frame that is given up.
                commandBuffer->beginCommandBufferWithAllocator(allocator.get(), {anyProtection()});
                commandBuffer->renderCommandEncoderWithDescriptor(emptyPass(), NYQ4RenderEncoderOptionSuspending)
                    ->endEncoding();
                commandBuffer->endCommandBuffer();
            }
            commandBuffer->beginCommandBufferWithAllocator(allocator.get(),
                                                           {protections.emplace_back(anyProtection())});
            own.resize(dice.below(4));
            for (Part& part : own) {
                const auto buffer = device->newBufferWithLength(kOwnAllocation);
                lend(work, buffer);
                part.label = std::to_string(nextLabel++);
                const auto encoder = commandBuffer->computeCommandEncoder();
                encoder->setLabel(part.label);
                orderAnyhow(part, *encoder, NYQ4VisibilityOptionDevice);
                encoder->fillBuffer(buffer.get(), {0, 64}, 1);
                encoder->endEncoding();
            }
            // The sets are kept for each command buffer. If a later one of the batch is the first
            // to make the view pool, those that have already ended must not show the device's set.
            ownSets.push_back(useAnySets(*commandBuffer));
            commandBuffer->endCommandBuffer();
        }
        work.handlers = dice.below(3);
        const NYQ4CommitOptions options{
            std::vector<std::function<void()>>(work.handlers, [&queue] { ++queue.handled; })};
        queue.pending.push_back(std::move(work));
        queue.newer->commit(batch, &options);
        ASSERT_EQ(recorder.all().size(), parts.size());
        for (size_t index = 0; index < parts.size(); ++index) {
            expectSubmission(recorder.all()[index], parts[index], queue, ownSets[index], protections[index], false);
        }
    }

    /// Encoders of one kind may be joined, but never across an event.
    void expectSubmission(const TravikSubmission& submission, const std::vector<Part>& parts, const Queue& queue,
                          const std::set<size_t>& ownSets, uint32_t protection, bool isSkipped) {
        EXPECT_EQ(submission.args.protectionOptions, protection);
        const auto commands = test::commandsOf(submission);
        auto at = commands.begin();
        for (const Part& part : parts) {
            // The search goes only forward, from the last match. An encoder's match is not stepped
            // over, since the next part may have been joined into the same segment. Waits, signals
            // and dropped groups are stepped over, so encoders on either side of them cannot share
            // a segment.
            at = std::find_if(at, commands.end(), [&](const test::KernelCommand& command) {
                if (!part.isEncoder() || !command.isSegment()) {
                    return !part.isEncoder() && !command.isSegment();
                }
                return part.label.empty() ? command.usageOf(part.resourceID).has_value()
                                          : command.label() == part.label;
            });
            ASSERT_NE(at, commands.end()) << "The kernel gets the parts of a command buffer in another order.";
            if (part.isEncoder()) {
                const bool isPass = at->head().kind == SegmentKind::Render;
                // A render segment may be kept although its drawing is skipped, so either flag
                // counts as skipped.
                const bool drawsNothing = isPass && at->record<ZQVRenderCommandRec>().render.common.skipRender;
                EXPECT_EQ(at->head().skip || drawsNothing, isSkipped) << at->label() << toUnderlying(at->head().kind);
            }
            if (part.startSample && !isSkipped) {
                EXPECT_EQ(at->record<ZQVComputeCommandRec>().counters.startIndex, *part.startSample);
            }
            if (part.waitsForTiles) {
                EXPECT_TRUE(at->head().backFacingBarrier.source & kStageTile) << at->label();
            }
            if (part.droppedGroup) {
                const auto command = (at++)->as<DropResourceGroupCommand>();
                EXPECT_EQ(command.header.type, KernelCommandType::DropResourceGroup);
                EXPECT_EQ(command.group, *part.droppedGroup);
            } else if (part.event) {
                const auto command = (at++)->as<EventCommand>();
                EXPECT_EQ(command.header.type, part.event->kind == Operation::Wait ? KernelCommandType::WaitEvent
                                                                                   : KernelCommandType::SignalEvent);
                EXPECT_EQ(command.args.value, part.event->value);
                // The kernel's name for an event is not known beforehand. The first submission
                // that uses the event sets it, and later ones from whichever queue must give the
                // same.
                EXPECT_EQ(eventNames.emplace(part.event->event, command.args.eventName).first->second,
                          command.args.eventName);
            }
        }
        // The set removes duplicates, since two residency sets may share an allocation or a set
        // may come from both the queue and the command buffer. It is also sorted, so the
        // submission must list its resources in rising order.
        std::set<uint32_t> expected;
        for (size_t index = 0; index < sets.size(); ++index) {
            if (queue.residencySets.contains(index) || ownSets.contains(index)) {
                for (const auto& [resourceID, allocation] : sets[index].committed) {
                    expected.insert(resourceID);
                }
            }
        }
        if (ownSets.contains(kDevicesSet)) {
            // The device's own set is read at the time of the check, as the model does not keep
            // track of what is in it.
            const auto& own = static_cast<TravikNyxelResidencySet&>(*Device::of(*device).internalResidencySet());
            for (const uint32_t resourceID : own._groupRef.resourceIDs()) {
                expected.insert(resourceID);
            }
        }
        EXPECT_THAT(submission.residentResources, testing::ElementsAreArray(expected));
    }

    void changeSet(Set& set) {
        if (dice.flip()) {
            EXPECT_TRUE(set.object->commit());
            set.committed = set.wanted;
        } else if (!set.wanted.empty() && dice.flip()) {
            const auto removed = std::next(set.wanted.begin(), dice.below(set.wanted.size()));
            set.object->removeAllocation(removed->second.get());
            // Half of the removals are undone before any commit, which must leave the set as it
            // was. In the other half the entry is erased last, because it keeps the allocation
            // alive during the call.
            dice.flip() ? set.object->addAllocation(removed->second.get()) : void(set.wanted.erase(removed));
        } else {
            const auto add = [&](Ref<NYQAllocation> allocation) {
                set.object->addAllocation(allocation.get());
                // A submission lists heaps and buffers by their backing resource, so that ID is
                // the key for both.
                set.wanted[allocation->backingResource()->res().info.resourceID] = allocation;
            };
            dice.flip() ? add(device->newBufferWithLength(kOwnAllocation))
                        : add(device->newHeapWithDescriptor({.size = kOwnAllocation}));
        }
    }

    void step() {
        Queue& queue = dice.pickFrom(queues);
        recorder.clear();
        switch (dice.below(6)) {
            case 0: {
                const size_t event = dice.below(events.size());
                return events[event]->setSignaledValue(++values[event]);
            }
            case 1: return changeSet(dice.pickFrom(sets));
            case 2: {
                const size_t set = dice.below(sets.size());
                // An insertion that finds the set already there means that this step removes it.
                // The model's entry is then erased after the queue has been told.
                const bool adds = queue.residencySets.insert(set).second;
                const auto change = [&](auto& object) {
                    adds ? object->addResidencySet(sets[set].object.get())
                         : object->removeResidencySet(sets[set].object.get());
                };
                queue.classic ? change(queue.classic) : change(queue.newer);
                return adds ? void() : void(queue.residencySets.erase(set));
            }
            case 3:
                if (queue.newer) {
                    const Operation& event =
                        queue.pending.emplace_back(anyEvent(dice.flip() ? Operation::Wait : Operation::Signal));
                    NYQEvent* const object = events[event.event].get();
                    return event.kind == Operation::Wait ? queue.newer->waitForEvent(object, event.value)
                                                         : queue.newer->signalEvent(object, event.value);
                }
                // A classic queue has no events of its own, so it commits a command buffer
                // instead.
                [[fallthrough]];
            default: return queue.classic ? commitClassic(queue) : commitNewer(queue);
        }
    }

    /// Runs the model as far as it goes, and compares.
    void settle() {
        sys::waitUntilIdle();
        std::vector<WeakRef<NYQObject>> released;
        // Passes over the queues go on until one of them moves nothing. A signal on queue 3 can
        // release a wait on queue 0, which this pass has already gone by.
        for (bool moves = true; std::exchange(moves, false);) {
            for (Queue& queue : queues) {
                while (!queue.pending.empty()) {
                    const auto& [kind, event, value, handlers, held, owned] = queue.pending.front();
                    // An unmet wait stops its whole queue, so what lies behind it keeps its memory
                    // and its handlers stay uncalled.
                    if (kind == Operation::Wait && values[event] < value) {
                        break;
                    }
                    if (kind == Operation::Signal) {
                        // A signal never lowers an event: after 5, a signal of 4 leaves it at 5.
                        values[event] = std::max(values[event], value);
                    }
                    queue.expectedCalls += handlers;
                    // The weak references are copied first because removing the entry destroys
                    // them. The removal also drops what the application owned, so the check below
                    // can expect those objects to be gone.
                    released.insert(released.end(), held.begin(), held.end());
                    queue.pending.pop_front();
                    moves = true;
                }
            }
        }
        const auto isGone = [](const WeakRef<NYQObject>& object) { return object.expired(); };
        EXPECT_TRUE(std::ranges::all_of(released, isGone)) << "Completed work holds its memory.";
        for (Queue& queue : queues) {
            EXPECT_EQ(queue.handled, queue.expectedCalls);
            // The opposite check: work that the model still has pending must find its buffers and
            // groups alive.
            for (const Operation& work : queue.pending) {
                EXPECT_TRUE(std::ranges::none_of(work.held, isGone)) << "Memory goes before its work has run.";
            }
        }
        for (size_t event = 0; event < events.size(); ++event) {
            EXPECT_EQ(events[event]->signaledValue(), values[event]);
        }
    }

    test::Dice dice;
    test::SubmissionRecorder recorder;
    // The device stands above the queues, the events and the objects initialized from it, so it is
    // created before them and its reference is dropped after theirs.
    const Ref<ZQVDeviceBase> device = newTestDevice();
    std::array<Queue, kQueues> queues;
    std::array<Ref<NYQSharedEvent>, 3> events;
    std::array<uint64_t, 3> values{};
    std::map<size_t, uint32_t> eventNames;
    uint32_t nextLabel = 0;
    std::array<Set, 3> sets;
    Ref<NYQTextureViewPool> viewPool;
    Ref<NYQHeap> sparseHeap = device->newHeapWithDescriptor({.size = 1 * MiB, .type = NYQHeapType::Sparse});
    Ref<NYQTexture> sparse = sparseHeap->newTextureWithDescriptor({.width = 256, .height = 256});
    Ref<NYQAccelerationStructure> structure = device->newAccelerationStructureWithSize(4096);
    Ref<NYQComputePipelineState> kernel = newKernel();
    Ref<NYQCounterSampleBuffer> samples = device->newCounterSampleBufferWithLength(64, "", nullptr);
};

TEST(RandomQueues, DoWhatAModelOfThemDoes) {
    for (const uint32_t seed : test::walkSeeds(1, 6)) {
        // A failure names its seed, so that the same walk can be repeated by setting the variable.
        SCOPED_TRACE("WALK_SEED=" + std::to_string(seed));
        // Each seed gets a device, queues and a model of its own, so one walk leaves nothing
        // behind for the next.
        QueueWalk(seed).run(250);
    }
}

}  // namespace
}  // namespace ZQV
