/*
 * Tests what a commit hands to the kernel interface, and how queues, command buffers, encoders and
 * allocators behave until the work completes. Most tests encode a little work, commit it and read
 * the recorded submission back through recorder.last(). travikControl() lets them hold completions
 * back, shrink the debug buffer or make a chosen step fail, so that the state in between can be
 * observed. The middle part covers when a new encoder may continue a parked one, and the last part
 * covers reuse of allocators and command buffers in the NYQ4 interface.
 */
#include "hardware/commands/zqvs_render_command.h"
#include "platform/system/host.h"
#include "platform/system/recorder.h"
#include "submission/zqva_submission_objects.h"
#include "submission/zqvs_encoder_status.h"
#include "tests/submission/submission_fixture.h"
#include "tests/support/allocation_counter.h"
#include "tests/support/process.h"

#include <nyxel/command_queue4.h>

namespace ZQV {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

using CommitTest = SubmissionTest;

TEST_F(CommitTest, QueuesAreCreatedWithTheirFlags) {
    // The low 32 bits follow the partition: 2 gives 1, 1 gives 0, and both 3 and no partition give
    // all ones. Read against the first row, the options add bits above them: waiting adds
    // 0x800000000, signalling 0x400000000 and the size lock 0x1000000000.
    const std::pair<NYQCommandQueueDescriptor, uint64_t> cases[] = {
        {{}, 0x1FFFFFFFF},
        {{.devicePartition = 2, .disableCrossQueueHazardTracking = true, .disableIOFencing = true}, 0x200000001},
        {{.devicePartition = 1, .enableLowLatencyWaitSharedEvent = true}, 0x900000000},
        {{.enableLowLatencySignalSharedEvent = true}, 0x5FFFFFFFF},
        {{.devicePartition = 3, .lockParameterBufferSizeToMax = true}, 0x11FFFFFFFF},
    };
    for (const auto& [descriptor, flags] : cases) {
        // The flags of a classic queue are read from its submission, so an empty command buffer
        // has to be committed first.
        device->newCommandQueueWithDescriptor(descriptor)->commandBuffer()->commit();
        EXPECT_EQ(recorder.last().queueFlags, flags);
    }
    const auto newNewerQueue = [&](bool locksSize) {
        return staticRefCast<TravikNyxel4CommandQueue>(
            device->newNYQ4CommandQueueWithDescriptor({.lockParameterBufferSizeToMax = locksSize}));
    };
    const auto newer = newNewerQueue(false);
    EXPECT_EQ(newer->channel().flags(), 0xEFFFFFFFFu);
    EXPECT_EQ(newNewerQueue(true)->channel().flags(), 0x1EFFFFFFFFu);

    travikControl().fault(TravikFailure::QueueCreation).failNth(1);
    EXPECT_FALSE(device->newCommandQueue());
    // The two are the fixture's queue and newer. The queues made in passing are gone, and the
    // failed creation must not be counted.
    EXPECT_EQ(core.telemetry.commandQueuesInFlight(), 2);
}

TEST_F(CommitTest, ACommandBufferHoldsItsResourcesUntilCompletionAndItsDeviceBeyond) {
    travikControl().holdCompletions();
    auto commandBuffer = newCommandBuffer();
    WeakRef<ZQVBuffer> used;
    bool handled = false;
    // Notes whether the buffer was still alive when the handler ran, so handled stays false if it
    // was released too early.
    commandBuffer->addCompletedHandler([&](NYQCommandBuffer&) { handled = !used.expired(); });
    submitCommand(
        [&](ContextCommon& context) {
            // A weak reference is enough here, because the fixture's buffers keep the new buffer
            // alive until they are cleared below.
            used = newBuffer(16);
            context.addResource(*used.lock(), kUsageRead);
        },
        commandBuffer);
    // From here on only the committed command buffer can keep the buffer, the queue and the device
    // alive.
    buffers.clear();
    queue.reset();
    device.reset();

    EXPECT_EQ(commandBuffer->status(), NYQCommandBufferStatus::Committed);
    EXPECT_FALSE(used.expired() || handled);
    travikControl().releaseCompletions();
    commandBuffer->waitUntilCompleted();
    EXPECT_TRUE(used.expired() && handled);
    // One activity remains while the test still has its command buffer, although the work is done
    // and the device handle was given up.
    EXPECT_EQ(core.decay.activityCount(), 1);
}

// Creation is made to fail at two points, first at the host allocation and then at the base
// initialisation. Each time the caller gets null and the activity count has to be back at zero.
TEST_F(CommitTest, AFailedCreationLeavesNoActivity) {
    sys::systemFaults().hostAllocation.failNth(1);
    EXPECT_FALSE(queue->commandBuffer());
    travikControl().fault(TravikFailure::BaseInit).failNth(1);
    EXPECT_FALSE(queue->commandBuffer());
    EXPECT_EQ(core.decay.activityCount(), 0);
}

TEST_F(CommitTest, AnEmptyCommitAllocatesOnlyTheCommandBufferObject) {
    // Observers could allocate for each submission and would spoil the count.
    travikControl().submissionObservers.clear();
    // One commit goes ahead uncounted, so that storage set up on first use is not charged to the
    // ten that are measured.
    queue->commandBuffer()->commit();
    const test::AllocationCounter allocations;
    for (int round = 0; round < 10; ++round) {
        queue->commandBuffer()->commit();
    }
    EXPECT_EQ(allocations.count(), 10u);
}

TEST_F(CommitTest, ThreadsCommitOnOneQueue) {
    std::atomic<int> completed = 0;
    test::runOnThreads(8, [&](unsigned) {
        for (int round = 0; round < 50; ++round) {
            const auto commandBuffer = queue->commandBuffer();
            commandBuffer->addCompletedHandler([&](NYQCommandBuffer&) { ++completed; });
            commandBuffer->commit();
            commandBuffer->waitUntilCompleted();
        }
    });
    // 8 threads times 50 rounds. The sum is exact only if each handler has run by the time
    // waitUntilCompleted returns.
    EXPECT_EQ(completed, 400);
}

TEST_F(CommitTest, EventsEndAParkedEncoderAndTakeEffectInOrder) {
    const auto late = device->newLateEvalEvent(), done = device->newSharedEvent();
    const auto commandBuffer = newCommandBuffer();
    const auto encoder = makeRef<ClassicEncoder>(*commandBuffer);
    encoder->begin();
    // Parks the encoder, so a later blit encoder could continue it. The wait below has to close it
    // first, or its work would end up on the wrong side of the event.
    commandBuffer->setPreviousBlitCommandEncoder(encoder.get());
    encoder->endEncoding();
    commandBuffer->encodeWaitForEvent(late.get(), 3, 50);
    commandBuffer->encodeSignalEvent(done.get(), 9);
    commandBuffer->commit();

    const auto commands = test::commandsOf(recorder.last());
    // The encoder's own segment, the wait and the signal, in the order of the calls.
    ASSERT_EQ(commands.size(), 3u);
    // The 24 is the size of the command, six words of 4 bytes. The 50 passed as last argument
    // comes before the awaited value 3, which takes two words, low word first.
    EXPECT_THAT(test::readArrayAt<uint32_t>(commands[1].bytes(), 0, 6),
                ElementsAre(0x10004, 24, testing::Ne(0), 50, 3, 0));
    // The signal is stuck behind the wait: it shows only after the awaited event reaches 3.
    EXPECT_EQ(done->signaledValue(), 0u);
    late->setSignaledValue(3);
    EXPECT_EQ(done->signaledValue(), 9u);
}

TEST_F(CommitTest, ADeadlineTravelsWithItsProfile) {
    const auto profile = staticRefCast<ZQVQ7TFamilyDeadlineProfile>(device->newProfileWithExecutionSize(4096));
    newCommandBuffer({.deadlineProfile = profile})->commitWithDeadline(123456);
    EXPECT_EQ(recorder.last().args.deadline, 123456u);
    EXPECT_EQ(recorder.last().args.deadlineNamespaceID, profile->identifier());
    // Without this the comparison above would also hold if both sides had been left at zero.
    EXPECT_NE(profile->identifier(), 0u);
}

TEST_F(CommitTest, MisuseAndAChangedPriorityAreReported) {
    const sys::Recorder log;
    const auto commandBuffer = newCommandBuffer();
    const auto encoder = commandBuffer->debugCommandEncoder();
    // The first encoder is still open, so the second request gives null and the first of the two
    // messages.
    EXPECT_FALSE(commandBuffer->debugCommandEncoder());
    encoder->endEncoding();
    encoder->endEncoding();
    EXPECT_THAT(log.failures(), ElementsAre("A command encoder is already encoding to this command buffer",
                                            "endEncoding has already been called"));

    // Set by hand in place of encoding real compute work. The priority then changes after the
    // fact, and the commit has to report it.
    commandBuffer->impl().computeEncoderCreated = true;
    queue->setGPUPriority(2);
    commandBuffer->commit();
    EXPECT_THAT(log.messages(),
                ElementsAre(HasSubstr("with priority 0, but NYQCommandQueue is currently set to priority 2")));
    // The message appears at the default level and nothing was logged at another. The commit still
    // goes through, without kernel commands.
    EXPECT_EQ(log.messages(sys::LogLevel::Default), log.messages());
    EXPECT_TRUE(recorder.last().kernelCommands.empty());
}

TEST_F(CommitTest, ConsecutiveRenderPassesOverTheSameAttachmentsAreChained) {
    using Word = AttachmentActionsWord;
    // The defaults describe a pass that chains with its like, so each case changes just one thing.
    // The before command is placed between this pass and the one ahead of it.
    struct Pass {
        SegmentKind kind = SegmentKind::Render;
        uint64_t attachments = Word::kStored(1) | Word::kResolved(3);
        uint8_t signature = 0;
        bool mayChain = true;
        std::variant<std::monostate, EventCommand, DropResourceGroupCommand, FinalizeDashboardCommand> before{};
    };
    const Pass plain;
    const auto after = [](KernelCommandType event) {
        return Pass{.before = EventCommand{{event, sizeof(EventCommand)}, {}}};
    };
    // Each render pass prints two digits: whether it continues the previous pass, and whether the
    // next continues it. Three equal passes give 01 11 10. A fast render segment prints nothing
    // but breaks the chain, while a machine learning one does not. Storing 3 may follow storing 1,
    // but not the other way round.
    const std::pair<std::vector<Pass>, std::string> cases[] = {
        {{plain, plain, plain}, "01 11 10 "},
        {{plain, {SegmentKind::FastRender}, plain, plain}, "00 01 10 "},
        {{plain, {SegmentKind::MachineLearning}, plain}, "01 10 "},
        {{plain, {.mayChain = false}, plain}, "00 00 00 "},
        {{plain, plain, after(KernelCommandType::WaitEvent)}, "01 10 00 "},
        {{plain, plain, after(KernelCommandType::WaitLateEvalEvent)}, "01 10 00 "},
        {{plain, plain, {.before = DropResourceGroupCommand()}}, "01 10 00 "},
        {{plain, plain, {.before = FinalizeDashboardCommand()}}, "01 10 00 "},
        {{plain, after(KernelCommandType::EndSparseMappings)}, "01 10 "},
        {{plain, {.signature = 1}, {.signature = 1}}, "00 01 10 "},
        {{plain, {.attachments = Word::kStored(3) | Word::kResolved(3)}, plain}, "01 10 00 "},
        {{plain, {.attachments = plain.attachments | Word::kDiscarded(4)}}, "00 00 "},
        {{plain, {.attachments = plain.attachments | Word::kCleared(2)}}, "00 00 "},
        {{{.attachments = Word::kResolved(256)}, {.attachments = Word::kDiscarded(256) | Word::kCleared(256)}},
         "01 10 "},
    };
    for (const auto& [passes, expected] : cases) {
        const auto segments = submit([&](ClassicEncoder& encoder, ContextCommon& context) {
            for (const Pass& pass : passes) {
                std::visit(
                    [&]<class Command>(const Command& command) {
                        if constexpr (!std::is_same_v<Command, std::monostate>) {
                            context.storage.appendKernelCommand(command);
                        }
                    },
                    pass.before);
                auto& record = context.newCommand<ZQVRenderCommandRec>(pass.kind);
                record.tiling.isFastClear = 1;  // It then needs no programs.
                record.tiling.mayChain = pass.mayChain;
                // Neither 0 nor 1, so a mark that the submission fails to overwrite would show up
                // as a 7.
                record.tiling.continuesPrevious = record.tiling.continuedByNext = 7;
                // Only the last element differs, so a comparison that stops short of the end of
                // the signature would be noticed.
                record.tiling.attachmentSignature.back() = pass.signature;
                record.render.common.attachmentActions = pass.attachments;
                encoder.end();
            }
        });
        std::string marks;
        for (const test::KernelCommand& segment : segments) {
            if (segment.isSegment() && segment.head().kind == SegmentKind::Render) {
                // These two bytes of the finished segment are the marks that were preset to 7
                // above.
                marks += sys::format("%u%u ", segment.bytes()[805], segment.bytes()[806]);
            }
        }
        EXPECT_EQ(marks, expected);
    }
}

TEST_F(CommitTest, TheDebugBufferBecomesEachEncodersState) {
    using State = NYQCommandEncoderErrorState;
    // Room for less than the six encoders need, growing by no more than is asked for, so the size
    // checked below is exact.
    travikControl().debugBufferSize = 16;
    travikControl().growTightly = true;
    travikControl().holdCompletions();
    const auto commandBuffer = newCommandBuffer({.errorOptions = NYQCommandBufferErrorOptionEncoderExecutionStatus});
    std::vector<uint64_t> identifiers;
    for (int index = 0; index < 6; ++index) {
        const auto encoder = makeRef<ClassicEncoder>(*commandBuffer);
        encoder->begin();
        encoder->end();
        encoder->endEncoding();
        identifiers.push_back(encoder->getDriverUniqueID());
    }
    // The last three ran as one kernel encoder, and the GPU got past the first of them.
    const uint8_t reached = 1, notReached = 0;
    // Each marker names an encoder and the kernel encoder it ran in, here the fourth encoder's
    // identifier for all three.
    commandBuffer->impl().progressMarkers = {{&reached, identifiers[3], identifiers[3]},
                                             {&notReached, identifiers[4], identifiers[3]},
                                             {&notReached, identifiers[5], identifiers[3]}};
    commandBuffer->commit();

    // Identifier in the low bits, status from bit 57 up, and bit 63 set on each entry. Status 3,
    // for instance, sets bits 57 and 58.
    const auto entry = [&](size_t encoder, uint64_t status) { return identifiers[encoder] | status << 57 | bit(63); };
    // The first word counts the entries. Two of them concern encoder 0, the third has none and
    // thus counts as completed, and the entry of encoder 3 speaks for the last three.
    const uint64_t words[] = {4, entry(0, 3), entry(0, 1), entry(1, 0), entry(3, 2)};
    // A count of 8 bytes and 16 bytes for each of the six encoders, 104 in all.
    ASSERT_EQ(commandBuffer->getDebugBuffer().size(), 16u * 6 + 8);
    // Plays the part of the GPU. It has to happen after the commit and before the completions are
    // released, as the states are worked out from these words.
    storeUnaligned(commandBuffer->getDebugBuffer().data(), std::to_array(words));
    travikControl().releaseCompletions();

    std::vector<State> states;
    for (const NYQCommandBufferEncoderInfo& info : commandBuffer->encoderInfos()) {
        states.push_back(info.errorState);
    }
    // Encoder 0 stays Faulted although a status 1 follows its 3. Status 2 makes encoders 4 and 5
    // Affected, but encoder 3, whose marker was reached, counts as Completed.
    EXPECT_THAT(states, ElementsAre(State::Faulted, State::Pending, State::Completed, State::Completed, State::Affected,
                                    State::Affected));

    submitCommand([](ContextCommon&) {});
    // Without an error option no debug buffer is sent along.
    EXPECT_TRUE(recorder.last().debugBuffer.empty());
}

TEST_F(CommitTest, ADebugBufferThatCannotGrowEndsTheProcess) {
    // Enough for the count but not for the 16 bytes of an encoder, so the buffer has to grow at
    // once, and each attempt fails.
    travikControl().debugBufferSize = 8;
    travikControl().growTightly = true;
    travikControl().fault(TravikFailure::DebugBufferGrowth).failAlways();
    EXPECT_DEATH(submitCommand([](ContextCommon&) {}, newCommandBuffer({.errorOptions = 1})),
                 "DebugBuffer Shmem's allocation \\(and grow\\) failed.");
}

// Coalescing

struct CoalescingAttempt {
    ZQVQ7TFamilyCommandBuffer& commandBuffer;
    ClassicEncoder& parked;
    // What the next encoder brings along. The defaults are a request that nothing stands in the
    // way of.
    EncoderCounterSamplingContext next{};
    // This and the flag below reach only the compute call. The blit call takes neither, so a case
    // that changes them still expects blit encoders to be continued.
    const std::type_info* nextClass = &typeid(ClassicEncoder);
    bool allowed = true;
};

/// Whether a compute and a blit encoder would continue the parked one.
std::pair<bool, bool> coalesces(NYQCommandQueue& queue, const std::function<void(CoalescingAttempt&)>& prepare) {
    // Each kind gets a command buffer and a parked encoder of its own. The encoder is parked and
    // ended first, then prepare changes one thing, and only then is coalescing tried. As prepare
    // runs once for each kind, it must bear being repeated.
    const auto attempt = [&](bool compute) {
        const auto commandBuffer = staticRefCast<ZQVQ7TFamilyCommandBuffer>(queue.commandBuffer());
        const auto encoder = makeRef<ClassicEncoder>(*commandBuffer);
        compute ? commandBuffer->setPreviousComputeCommandEncoder(encoder.get())
                : commandBuffer->setPreviousBlitCommandEncoder(encoder.get());
        encoder->endEncoding();
        CoalescingAttempt next{*commandBuffer, *encoder};
        prepare(next);
        // Copied after prepare, which may have set the parked encoder's samples itself.
        const EncoderCounterSamplingContext before = encoder->samples;
        const auto continued = compute ? commandBuffer->tryCoalescingPreviousComputeCommandEncoder(
                                             *next.nextClass, next.next, next.allowed)
                                       : commandBuffer->tryCoalescingPreviousBlitCommandEncoder(next.next);
        // A continued encoder takes over the end index of the request, and its sample storage only
        // if the request has one. After a refusal both must be as they were.
        EXPECT_EQ(encoder->samples.endIndex, continued ? next.next.endIndex : before.endIndex);
        EXPECT_EQ(encoder->samples.storage, continued && next.next.storage ? next.next.storage : before.storage);
        return continued == encoder;
    };
    return {attempt(true), attempt(false)};
}

TEST_F(CommitTest, EveryRefusalOfTheCoalescingRules) {
    const auto a = newBuffer(64), b = newBuffer(64);
    // Each row gives the expected answer for a compute and for a blit encoder. Rows with one true
    // and one false show rules that concern one kind only: error option 1, for example, stops blit
    // encoders and leaves compute encoders alone.
    const struct {
        const char* name;
        bool compute;
        bool blit;
        std::function<void(CoalescingAttempt&)> prepare;
    } cases[] = {
        {"nothing in the way", true, true, [](auto&) {}},
        {"another class", false, true, [](auto& it) { it.nextClass = &typeid(NewerEncoder); }},
        {"the pass forbids it", false, true, [](auto& it) { it.allowed = false; }},
        {"a fence or substreams", false, false, [](auto& it) { it.parked.continuable = false; }},
        {"encoder status", true, false, [](auto& it) { it.commandBuffer.setErrorOptions(1); }},
        {"an unsupported error option", true, true, [](auto& it) { it.commandBuffer.setErrorOptions(2); }},
        {"the compute switch", false, true, [&](auto&) { device->setDisableComputeEncoderCoalescing(true); }},
        {"the blit switch", true, false, [&](auto&) { device->setDisableBlitEncoderCoalescing(true); }},
        {"the common switch", false, false, [&](auto&) { device->setDisableEncoderCoalescing(true); }},
        {"a start sample", false, false, [](auto& it) { it.next.startIndex = 0; }},
        {"an earlier end sample", false, false, [](auto& it) { it.parked.samples.endIndex = 0; }},
        {"another sample buffer", false, false, [&](auto& it) { it.parked.samples.storage = a, it.next.storage = b; }},
        {"an earlier start sample", true, true,
         [&](auto& it) { it.parked.samples.storage = a, it.parked.samples.startIndex = 0; }},
        {"a later end sample", true, true, [&](auto& it) { it.next.storage = b, it.next.endIndex = 3; }},
    };
    for (const auto& [name, compute, blit, prepare] : cases) {
        EXPECT_EQ(coalesces(*queue, prepare), std::pair(compute, blit)) << name;
        // The switches belong to the device, which all rows share, so one left on would make the
        // following rows fail.
        device->setDisableComputeEncoderCoalescing(false);
        device->setDisableBlitEncoderCoalescing(false);
        device->setDisableEncoderCoalescing(false);
    }
}

TEST(CoalescingPreferenceTest, EachPreferenceStopsItsKind) {
    for (const auto& [preference, compute, blit] : {std::tuple("disableComputeEncoderCoalescing", false, true),
                                                    std::tuple("disableBlitEncoderCoalescing", true, false),
                                                    std::tuple("disableEncoderCoalescing", false, false)}) {
        // The preference is set before the device is made. The child process keeps it from
        // reaching the other tests.
        test::runInChildProcess([&] {
            sys::host().setPreference(preference, true);
            EXPECT_EQ(coalesces(*newTestDevice()->newCommandQueue(), [](auto&) {}), std::pair(compute, blit));
        });
    }
}

// The newer interface

TEST_F(CommitTest, AnAllocatorIsOneActivityUntilItsReset) {
    auto allocator = device->newCommandAllocator();
    // A reset without an earlier begin must not end an activity that was never started.
    allocator->reset();
    EXPECT_EQ(core.decay.activityCount(), 0);
    // The activity starts with the first command buffer begun on the allocator, and a second one
    // adds nothing to it.
    beginNewerCommandBuffer(allocator);
    beginNewerCommandBuffer(allocator);
    EXPECT_EQ(core.decay.activityCount(), 1);
    allocator->reset();
    EXPECT_EQ(core.decay.activityCount(), 0);
    beginNewerCommandBuffer(allocator);
    // Giving up the allocator ends the activity just as a reset does.
    allocator.reset();
    EXPECT_EQ(core.decay.activityCount(), 0);
}

// One hundred pointers make the block large enough to show in the allocated size, and the witness
// tells whether the block's contents were destroyed.
TEST_F(CommitTest, AMergeableEncodersBlockIsUsedAgainAndHoldsItsAllocator) {
    using State = std::array<std::shared_ptr<int>, 100>;
    const auto witness = std::make_shared<int>();
    auto allocator = staticRefCast<ZQVQ7TFamilyCommandAllocator_nyqnext>(device->newCommandAllocator());
    const auto commandBuffer = beginNewerCommandBuffer(allocator);
    const uint64_t emptySize = allocator->allocatedSize();

    for (int round = 0; round < 3; ++round) {
        // In the first round there is nothing to release yet. In the later ones the block is freed
        // and taken again, so the allocator grows by one block in total and not by three.
        commandBuffer->releaseMergeableRender();
        commandBuffer->keepMergeableRender(allocator->renderChunks.make<State>(State{witness}), nullptr);
        EXPECT_EQ(allocator->allocatedSize(), emptySize + sizeof(State));
        // The test's own reference and the one in the block; the other 99 pointers are empty.
        EXPECT_EQ(witness.use_count(), 2);
    }
    const WeakRef weak(allocator);
    allocator.reset();
    commandBuffer->resetCommandBuffer();
    // The kept block lies in the allocator's memory, so it must keep the allocator alive even
    // after the command buffer was reset, until the block itself is released.
    EXPECT_FALSE(weak.expired());
    commandBuffer->releaseMergeableRender();
    EXPECT_TRUE(weak.expired());
    EXPECT_EQ(witness.use_count(), 1);
}

TEST_F(CommitTest, ANewerCommandBufferIsUsedAgainWhileItsEarlierWorkIsInFlight) {
    travikControl().holdCompletions();
    const auto newerQueue = device->newNYQ4CommandQueue();
    const auto allocator = device->newDevicePoolAliasedCommandAllocator();
    const auto commandBuffer = staticRefCast<ZQVQ7TFamilyCommandBuffer_nyqnext>(device->newCommandBuffer());
    int feedbacks = 0;
    const NYQ4CommitOptions options{{[&] { ++feedbacks; }}};

    std::set<GpuAddress> records;
    for (int round = 0; round < 3; ++round) {
        // The work of the round before is still in flight, so the reset must not hand out its
        // memory again.
        allocator->reset();
        commandBuffer->beginCommandBufferWithAllocator(allocator.get());
        const auto encoder = makeRef<NewerEncoder>(*commandBuffer);
        encoder->begin();
        records.insert(encoder->context->pools.put(Pool::Arguments, round));
        encoder->end();
        encoder->endEncoding();
        commandBuffer->endCommandBuffer();
        newerQueue->commit(std::array<NYQ4CommandBuffer*, 1>{commandBuffer.get()}, &options);
    }
    // Three different addresses show that no round wrote over the arguments of an earlier one.
    EXPECT_EQ(records.size(), 3u);
    EXPECT_EQ(feedbacks, 0);
    travikControl().releaseCompletions();
    // Waits for the feedback handlers to finish before the plain counter is read.
    sys::waitUntilIdle();
    EXPECT_EQ(feedbacks, 3);
}

}  // namespace
}  // namespace ZQV
