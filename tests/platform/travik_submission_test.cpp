/*
 * Checks the way of recorded commands from a storage through a channel to their completion. A
 * storage is taken from the device and begun with its resource pools, segments are opened and
 * closed in it, and the channel takes it with a completion that raises a counter. Malformed or
 * ill-timed submissions are reported through travikControl().onViolation, which tests swap for a
 * collector and put back at the end. Further tests cover waits and signals on events, the reuse of
 * storages and pool buffers, the return of freed heap memory, and trace identifiers across
 * threads.
 */
#include "platform/system/clock.h"
#include "platform/system/event_source.h"
#include "platform/system/log.h"
#include "platform/system/recorder.h"
#include "platform/system/work_queue.h"
#include "platform/travik/commands/channel.h"
#include "platform/travik/commands/sync.h"
#include "platform/travik/device.h"
#include "platform/travik/trace.h"
#include "tests/support/process.h"
#include "tests/support/submission_decoder.h"

#include <gmock/gmock.h>
#include <malloc.h>

#include <barrier>

// Atomic because a trim may come from another thread. Tests compare it with an earlier reading, as
// it is not reset between them.
static std::atomic<int> mallocTrims = 0;

/// Stands in for the C library's function, and counts the calls.
int malloc_trim(size_t) noexcept {
    ++mallocTrims;
    // To the C library 0 means that no memory was given back, which is true here.
    return 0;
}

namespace nyxel {
namespace {

using namespace ZQV;
using testing::ElementsAre;
using Storage = TravikNyxelCommandBufferStorage;

// An NYQObject, so that it can be the target of a completion. The count is atomic because
// completions may run on other threads than the test's.
struct CompletionCount : NYQObject {
    std::atomic<int> value = 0;
};

class TravikSubmissionTest : public testing::Test {
protected:
    TravikSubmissionTest() {
        // Two pools are filled and the rest stay empty: pool 3 gives buffers of 4096 bytes, which
        // later tests reckon with, and pool 28 gives buffers of length 0.
        TravikResourcePools pools;
        pools[3] = makeRef<TravikNyxelResourcePool>(device, TravikResourceArgs::linear(4096, 0));
        pools[28] = makeRef<TravikNyxelResourcePool>(device, TravikResourceArgs::linear(0, 0));
        device.setHwResourcePool(pools);
    }

    // The storage may be one that was used before, so it has to be begun with the device's pools
    // before anything is recorded into it.
    Ref<Storage> newStorage() {
        Ref<Storage> storage = device.takeStorage();
        storage->begin(device.hwResourcePools(), true);
        return storage;
    }

    Ref<TravikNyxelBuffer> newBuffer() {
        auto buffer = makeRef<TravikNyxelBuffer>();
        // Tests rely on the 256 bytes: they read up to the very end and look for this size in a
        // message.
        EXPECT_TRUE(buffer->initWithDevice(device, 0, TravikResourceArgs::linear(256, 0)));
        return buffer;
    }

    // Builds the head in place and opens the segment around it. The size in the header must match
    // the space reserved, or the submission is refused. The reference points into the command
    // buffer and is stale once that buffer grows.
    static SegmentHead& beginSegment(Storage& storage, uint32_t size = sizeof(SegmentHead) + 24) {
        auto* segment =
            new (storage.reserveKernelCommandSpace(size)) SegmentHead{{KernelCommandType::Segment, size}, {}};
        TravikNyxelCommandBufferStorageBeginSegment(storage, segment);
        return *segment;
    }

    // Queues the storage with a completion that counts, then starts the channel. The caller must
    // keep the storage until its work has completed.
    void submit(Storage& storage) {
        const auto count = [](NYQObject& target, auto&) { ++static_cast<CompletionCount&>(target).value; };
        channel->add(storage, {}, {.target = completions, .run = count});
        channel->begin();
    }

    // Members are destroyed in reverse order, so the channel goes before the device.
    TravikDevice device;
    Ref<TravikChannel> channel = TravikChannel::create({});
    Ref<CompletionCount> completions = makeRef<CompletionCount>();
};

// Each case opens a valid segment, spoils one thing, closes the segment and submits. One fault
// must give exactly one complaint, so a check that sets off others fails too.
TEST_F(TravikSubmissionTest, RefusesEachMalformedSubmission) {
    // Writes the counts at the start of the sideband buffer and moves its end on by 32 bytes, so
    // that the records have something to be compared with.
    const auto sideband = [](Storage& storage, SidebandListCounts counts) {
        TravikNyxelCommandBufferStorageAllocSidebandBuffer(storage);
        storeUnaligned(storage.sideband.start, counts);
        storage.sideband.current += 32;
    };
    const auto end = TravikNyxelCommandBufferStorageEndSegment;
    struct Case {
        // Null stands for the case that is left whole and must pass.
        const char* complaint;
        std::function<void(Storage&, SegmentHead&)> spoil;
    };
    const Case cases[] = {
        {nullptr, [](auto&, auto&) {}},
        {"begins inside a segment", [](auto& storage, auto& head) { storage.beginBracket(&head, true); }},
        {"ends that never began", [&](auto& storage, auto&) { end(storage); }},
        {"brackets do not tile",
         [&](auto& storage, auto&) {
             // Closes the first segment, leaves 8 bytes that belong to none and opens another,
             // which the loop then closes.
             end(storage);
             storage.reserveKernelCommandSpace(8);
             beginSegment(storage);
         }},
        {"size words do not tile", [](auto&, auto& head) { head.header.size += 8; }},
        {"unknown command type", [](auto&, auto& head) { head.header.type = KernelCommandType{0x10001}; }},
        {"label does not end in NUL", [](auto&, auto& head) { std::ranges::fill(head.command.label, 'x'); }},
        {"fence record lies outside", [](auto&, auto& head) { head.command.fences = {16, 0}; }},
        {"fence record does not match",
         [&](auto& storage, auto& head) {
             sideband(storage, {{5, 0, 0, 0}});
             head.command.fences = {24, 0};
         }},
        {"timestamp record lies outside",
         [&](auto& storage, auto& head) {
             sideband(storage, {});
             head.command.timestamps = {16, 24};
         }},
        {"timestamp record does not match",
         [&](auto& storage, auto& head) {
             sideband(storage, {{0, 1, 0, 0}});
             head.command.timestamps = {32, 0};
         }},
        {"section lies outside", [](auto&, auto& head) { head.command.resourceGroupBytes = 10; }},
        {"section does not match", [](auto&, auto& head) { head.command.resourceGroupBytes = 2; }},
        {"does not fit 10 bits", [](auto&, auto& head) { head.command.frontFacingBarrier.destination = 1024; }},
        {"pool 3 lies outside its buffer",
         [](auto& storage, auto&) {
             // One past the end is the smallest overrun.
             TravikNyxelCommandBufferStorageAllocResourceAtIndex(storage, 3);
             storage.resourceInfo[3].current = storage.resourceInfo[3].end + 1;
         }},
        {"listed resource is not alive: \"Vertices\"",
         [&](auto& storage, auto&) {
             // The buffer goes when this lambda returns, before the submission, so the list then
             // names a resource that is dead. Its label must still be found for the message.
             const auto buffer = newBuffer();
             buffer->setLabel("Vertices");
             TravikResourceListAddResource(&storage.resourceList, buffer.get(), 1);
         }},
        {"committed twice", [](auto& storage, auto&) { storage.markSubmitted(); }},
    };

    std::vector<std::string> violations;
    // The collector refers to a local vector, so the former handler has to be back before the test
    // ends.
    const auto handler =
        std::exchange(travikControl().onViolation, [&](const std::string& text) { violations.push_back(text); });
    for (const auto& [complaint, spoil] : cases) {
        violations.clear();
        const Ref<Storage> storage = newStorage();
        spoil(*storage, beginSegment(*storage));
        end(*storage);
        submit(*storage);
        if (complaint) {
            EXPECT_THAT(violations, ElementsAre(testing::HasSubstr(complaint)));
        } else {
            EXPECT_THAT(violations, testing::IsEmpty());
            // The count is 1 because this case comes first in the table and nothing has completed
            // before it.
            EXPECT_EQ(completions->value, 1);
        }
    }

    // Outside the table, because the loop closes each segment and this one has to stay open.
    violations.clear();
    const Ref<Storage> unfinished = newStorage();
    beginSegment(*unfinished);
    submit(*unfinished);
    EXPECT_THAT(violations, ElementsAre(testing::HasSubstr("still open")));
    travikControl().onViolation = handler;
}

TEST_F(TravikSubmissionTest, GrowthMovesTheBufferAndKeepsTheOpenCommand) {
    travikControl().growTightly = true;
    // The buffer holds one head and no more, so the next reservation, however small, has to move
    // it.
    travikControl().kernelCommandBufferSize = sizeof(SegmentHead);
    const test::SubmissionRecorder recorder;
    const Ref<Storage> storage = newStorage();

    SegmentHead& head = beginSegment(*storage, sizeof(SegmentHead));
    std::strcpy(head.command.label, "kept");
    // This must come before the reservation: growth copies what is there, and a later write
    // through the reference would go to the old buffer. The 8 bytes added keep the header in step
    // with the space reserved next.
    head.header.size += 8;
    storage->reserveKernelCommandSpace(8);
    EXPECT_NE(static_cast<void*>(storage->kernelCommands.start), &head);
    TravikNyxelCommandBufferStorageEndSegment(*storage);
    submit(*storage);

    const test::KernelCommand segment = test::segmentsOf(recorder.last()).at(0);
    EXPECT_EQ(segment.label(), "kept");
    // The test has not written these bytes, so the value is what the reservation itself has put
    // there, and growth must not leave them undefined.
    EXPECT_EQ(segment.record<uint32_t>(), 0xCDCDCDCD);
}

TEST_F(TravikSubmissionTest, EachCommandHasItsOwnListAndReadsOnlyWhatThatHolds) {
    travikControl().resourceListCapacity = 2;
    const test::SubmissionRecorder recorder;
    const Ref<TravikNyxelBuffer> a = newBuffer(), b = newBuffer(), c = newBuffer();
    const Ref<Storage> storage = newStorage();
    const auto add = [&](const auto& buffer, uint32_t usage) {
        return TravikResourceListAddResource(&storage->resourceList, buffer.get(), usage);
    };

    beginSegment(*storage);
    // The list holds two entries, so the third resource is turned away. Adding the first once more
    // still works, as it needs no new entry: it gives index 0 again and joins the usages, 1 and 4
    // making 5.
    EXPECT_THAT((std::vector{add(a, 1), add(b, 1), add(c, 1), add(a, 4)}),
                ElementsAre(0, 1, kTravikResourceListFull, 0));
    EXPECT_TRUE(storage->resourceList.isFull());
    TravikNyxelCommandBufferStorageEndSegment(*storage);
    beginSegment(*storage);
    // A new segment starts with an empty list, so the resource refused before now gets index 0.
    EXPECT_EQ(add(c, 3), 0u);
    TravikNyxelCommandBufferStorageEndSegment(*storage);
    submit(*storage);

    const auto segments = test::segmentsOf(recorder.last());
    EXPECT_EQ(segments[0].usageOf(*a), 5u);
    EXPECT_EQ(segments[0].resources().size(), 2u);
    // Eight bytes from 248 end exactly at 256 and can be read; from 249 they would reach 257 and
    // are refused.
    EXPECT_EQ(segments[1].read<uint64_t>(c->gpuAddress() + 248), 0u);
    EXPECT_THROW(segments[1].read<uint64_t>(c->gpuAddress() + 249), test::DecodeError);
    // Listed for the first segment alone, so the second may not read it, though the buffer is
    // alive.
    EXPECT_THROW(segments[1].read<uint8_t>(a->gpuAddress()), test::DecodeError);
}

TEST_F(TravikSubmissionTest, AMergeIsAllOrNothingAndKeepsTheSourceUntilItHasRun) {
    travikControl().resourceListCapacity = 2;
    const Ref<TravikNyxelBuffer> shared = newBuffer();
    // Each storage made here has a buffer from pool 3 and lists it, so its list has one of two
    // entries taken.
    const auto storageWithPool = [&] {
        Ref<Storage> storage = newStorage();
        beginSegment(*storage);
        TravikNyxelCommandBufferStorageAllocResourceAtIndex(*storage, 3);
        TravikResourceListAddResource(&storage->resourceList, storage->resourceInfo[3].resource, 1);
        return storage;
    };
    const Ref<Storage> head = storageWithPool();
    Ref<Storage> member = storageWithPool();
    const Ref<Storage> tooMany = storageWithPool();
    TravikResourceListAddResource(&tooMany->resourceList, shared.get(), 1);

    // One entry and two more make three, over the capacity of 2. The refusal must leave the target
    // as it was, with one place still free, and not with half of the source.
    EXPECT_FALSE(TravikResourceListMergeLists(head->resourceList, tooMany->resourceList));
    EXPECT_EQ(head->resourceList.remaining(), 1u);

    TravikNyxelCommandBufferStorageEndSegment(*head);
    EXPECT_TRUE(TravikResourceListMergeLists(head->resourceList, member->resourceList));
    EXPECT_EQ(head->resourcesOf(head->segments()[0]).size(), 2u);

    // Plain pointers, kept to compare identities after the storages have been handed on.
    const Storage* membersStorage = member.get();
    const TravikNyxelBuffer* membersPool = member->resourceInfo[3].resource;
    const TravikNyxelBuffer* headsPool = head->resourceInfo[3].resource;
    device.recycleStorage(std::move(member));
    // The member is given back, but the head now lists its buffer and has yet to run. If the pool
    // handed that buffer out here, new work could overwrite what the head is going to read.
    EXPECT_NE(device.hwResourcePools()[3]->takeBuffer().get(), membersPool);
    submit(*head);

    // The next to do the same finds everything in its place.
    head->releaseResources();
    const Ref<Storage> next = newStorage();
    // With the head done and released, the member's storage comes round again, and the pool gives
    // the two buffers in a fixed order, the member's first.
    EXPECT_EQ(next.get(), membersStorage);
    for (const TravikNyxelBuffer* buffer : {membersPool, headsPool}) {
        next->allocResourceAtIndex(3);
        EXPECT_EQ(next->resourceInfo[3].resource, buffer);
    }
}

TEST_F(TravikSubmissionTest, OnlyStoragesThatNobodyNeedsGoWithTime) {
    sys::ManualClock clock;
    // The fixture's device is older than the manual clock; this one is made under it.
    TravikDevice idle;
    idle.setHwResourcePool({});
    const auto take = [&] {
        Ref<Storage> storage = idle.takeStorage();
        storage->begin(idle.hwResourcePools(), true);
        return storage;
    };
    Ref<Storage> first = take();
    Ref<Storage> second = take();
    // Weak references show whether a storage still exists without keeping it there.
    const WeakRef<Storage> unneeded(first);
    const WeakRef<Storage> needed(second);
    idle.recycleStorage(std::move(first));
    idle.recycleStorage(std::move(second));
    for (int round = 0; round < 3; ++round) {
        // Looks come at 0, 10 and 20 seconds. The storage that no round has needed is there for
        // the first two and gone by the third, while the one taken and returned in each round
        // stays.
        EXPECT_EQ(unneeded.lock() != nullptr, round < 2);
        idle.recycleStorage(take());
        clock.advance(std::chrono::seconds(10));
    }
    EXPECT_TRUE(needed.lock());
}

TEST_F(TravikSubmissionTest, FreedMemoryIsReturnedOnceForAllDevicesUnderPressure) {
    sys::ManualClock clock;
    std::array<TravikDevice, 3> devices;
    std::ranges::for_each(devices, [](TravikDevice& each) { each.setHwResourcePool({}); });
    // Lets whatever is due after the devices were made run before the count is read.
    clock.advance(std::chrono::seconds(1));
    const int before = mallocTrims;
    // Ten notices within 100 ms reach three devices here. If each device answered each notice by
    // itself, there would be at least 30 trims instead of one.
    for (int i = 0; i < 10; ++i) {
        sys::postMemoryPressure(sys::MemoryPressure::Critical);
        clock.advance(std::chrono::milliseconds(10));
    }
    clock.advance(std::chrono::seconds(1));
    EXPECT_EQ(mallocTrims, before + 1);
}

TEST_F(TravikSubmissionTest, WhatABurstOfResourcesHasLeftIsReturnedOnce) {
    sys::ManualClock clock;
    TravikDevice other;
    other.setHwResourcePool({});
    std::vector<Ref<TravikNyxelBuffer>> buffers(4500);
    for (auto& buffer : buffers) {
        buffer = makeRef<TravikNyxelBuffer>();
        ASSERT_TRUE(buffer->initWithDevice(other, 0, TravikResourceArgs::linear(64, 0)));
    }
    buffers.clear();
    const int before = mallocTrims;
    // Five looks over 50 seconds: the burst is worth one trim, and the later looks find nothing
    // new to return.
    for (int i = 0; i < 5; ++i) {
        clock.advance(std::chrono::seconds(10));
    }
    EXPECT_EQ(mallocTrims, before + 1);
}

TEST_F(TravikSubmissionTest, PoolBuffersComeBackPatternedAndFollowTheArguments) {
    const Ref<Storage> storage = newStorage();
    const auto take = [&](uint32_t pool) {
        TravikNyxelCommandBufferStorageAllocResourceAtIndex(*storage, pool);
        return storage->resourceInfo[pool];
    };
    const auto first = take(3);
    // Spoils one byte, so that the check below can tell a buffer filled anew from one handed out
    // as it was left.
    first.start[7] = 0;
    storage->releaseResources();
    EXPECT_EQ(take(3).gpuAddress, first.gpuAddress);
    EXPECT_EQ(first.start[7], kTravikFreshMemoryPattern);

    storage->releaseResources();
    // The old buffer of 4096 bytes is back in the pool by now, yet it must not be given out once
    // the arguments ask for 8192.
    storage->pool(3).setResourceArgs(TravikResourceArgs::linear(8192, 0));
    EXPECT_EQ(take(3).resource->length(), 8192u);
    EXPECT_EQ(take(28).resource->length(), 0u);
}

TEST_F(TravikSubmissionTest, WorkWaitsInOrderForEventsAndForHeldCompletions) {
    const auto gate = makeRef<TravikNyxelEvent>(device);
    const auto done = makeRef<TravikNyxelEvent>(device);
    const Ref<Storage> storage = newStorage();
    // The last value tells a wait (true) from a signal (false). This storage may start when the
    // gate has reached 2, so the signal of 1 below does not let it go.
    storage->eventOperations.push_back({gate, 2, true});
    travikControl().holdCompletions();
    submit(*storage);
    channel->add(TravikEventOperation{done, 1, false});
    channel->begin();

    gate->setSignaledValue(1);
    gate->setSignaledValue(2);
    gate->setSignaledValue(1);  // What signals late takes nothing back.
    EXPECT_EQ(gate->signaledValue(), 2);
    EXPECT_EQ(completions->value, 0);
    // With a timeout of 0 this merely looks. The signal was queued behind the storage, so it must
    // wait for the held completion too, even though the gate is open.
    EXPECT_FALSE(done->waitUntilSignaledValue(1, 0));
    travikControl().releaseCompletions();
    EXPECT_EQ(completions->value, 1);
    EXPECT_TRUE(done->waitUntilSignaledValue(1, 0));
}

/// An event may go once nothing waits for it.
TEST_F(TravikSubmissionTest, AQueueThatGoesOnIsNotToldAsWaiting) {
    sys::ManualClock clock;
    auto gate = makeRef<TravikNyxelEvent>(device);
    channel->add(TravikEventOperation{gate, 1, true});
    channel->begin();
    gate->setSignaledValue(1);
    // The wait has been met, so the channel must no longer need the event when it is looked at
    // later on.
    gate.reset();
    // Made after the wait is over, so it holds only what the later looks write.
    const sys::Recorder log;
    for (int look = 0; look < 3; ++look) {
        clock.advance(std::chrono::seconds(10));
    }
    EXPECT_THAT(log.messages(sys::LogLevel::Default), testing::IsEmpty());
}

// One signal sets 5000 queued operations free. If each started the next from within itself, the
// calls would nest as deep as the queue is long.
TEST_F(TravikSubmissionTest, VeryMuchWorkBehindAnEventAllRuns) {
    const auto gate = makeRef<TravikNyxelEvent>(device), done = makeRef<TravikNyxelEvent>(device);
    channel->add(TravikEventOperation{gate, 1, true});
    for (uint64_t value = 1; value <= 5000; ++value) {
        channel->add(TravikEventOperation{done, value, false});
    }
    channel->begin();
    gate->setSignaledValue(1);
    // The operations may still be running on another thread when the signal returns.
    sys::waitUntilIdle();
    EXPECT_EQ(done->signaledValue(), 5000u);
}

TEST_F(TravikSubmissionTest, ListedMemoryMustLiveUntilItsCommandHasRun) {
    std::vector<std::string> violations;
    const auto handler =
        std::exchange(travikControl().onViolation, [&](const std::string& text) { violations.push_back(text); });
    const auto gate = makeRef<TravikNyxelEvent>(device), done = makeRef<TravikNyxelEvent>(device);
    // The last number is the count of the storage's commands that come before the operation: 0
    // puts it ahead of the one segment, 1 behind it.
    const TravikEventOperation wait{gate, 1, true, 0}, signalBehindIt{done, 1, false, 1}, laterWait{gate, 1, true, 1};
    const std::vector<TravikEventOperation> operations[] = {{}, {signalBehindIt, laterWait}, {wait}};
    std::vector<Ref<Storage>> storages;
    for (const auto& each : operations) {
        Ref<TravikNyxelBuffer> listed = newBuffer();
        const Ref<Storage>& storage = storages.emplace_back(newStorage());
        beginSegment(*storage);
        TravikResourceListAddResource(&storage->resourceList, listed.get(), 1);
        TravikNyxelCommandBufferStorageEndSegment(*storage);
        storage->eventOperations = each;
        submit(*storage);
        // The buffer goes right after the submission. In the first two storages the segment has
        // run by then, as their operations, if any, stand behind it. In the third it still waits
        // for the gate.
        listed.reset();
        EXPECT_EQ(violations.size(), 0u);
    }
    // The third segment runs now and finds its buffer gone, so the one report comes here and not
    // when the buffer went.
    gate->setSignaledValue(1);
    EXPECT_THAT(violations, ElementsAre(testing::HasSubstr("has gone before its command has run: one of 256 bytes")));
    travikControl().onViolation = handler;
}

TEST(TravikTrace, ThreadsThatComeAndGoUseUpNoIdentifiers) {
    std::set<uint64_t> identifiers, thousands;
    for (int i = 0; i < 500; ++i) {
        // Each thread ends before the next begins, so what it had left must be passed on to the
        // next.
        test::runOnThreads(1, [&](unsigned) { identifiers.insert(TravikNextGlobalTraceObjectID()); });
    }
    EXPECT_EQ(identifiers.size(), 500u);
    // What earlier threads have left may lie far from the others.
    std::ranges::for_each(identifiers, [&](uint64_t identifier) { thousands.insert(identifier / 1000); });
    // If each new thread used up a block of 1000 and dropped the rest, 500 threads would touch
    // about 500 different thousands.
    EXPECT_LT(thousands.size(), 10u);
}

TEST(TravikTrace, AnyNumberOfThreadsGetIdentifiersOfTheirOwn) {
    // The thread numbers and identifiers used up here stay in the child process.
    test::runInChildProcess([] {
        constexpr unsigned kThreads = 200;
        std::mutex lock;
        std::set<uint64_t> identifiers;
        std::barrier allHaveNumbers(kThreads);
        test::runOnThreads(kThreads, [&](unsigned) {
            sys::threadNumber();
            // No thread goes on before all 200 have a number, so none can take over the number of
            // one that has ended, and 200 are in use at once.
            allHaveNumbers.arrive_and_wait();
            const std::lock_guard guard(lock);
            identifiers.insert(TravikNextGlobalTraceObjectID());
        });
        EXPECT_EQ(identifiers.size(), kThreads);
    });
}

TEST_F(TravikSubmissionTest, AStorageTellsItsSizeWhileItCompletesOnAnotherThread) {
    const Ref<Storage> storage = newStorage();
    const uint64_t idle = storage->allocatedSize();
    for (int round = 0; round < 100; ++round) {
        storage->allocResourceAtIndex(3);
        EXPECT_EQ(storage->allocatedSize(), idle + 4096);
        test::runOnThreads(2, [&](unsigned thread) {
            if (thread == 0) {
                storage->releaseResources();
            } else {
                // The release may be anywhere between start and end, so the size can have either
                // value, but it must not exceed the one from before.
                EXPECT_LE(storage->allocatedSize(), idle + 4096);
            }
        });
        EXPECT_EQ(storage->allocatedSize(), idle);
    }
}

// One thread raises the event from 1 to 200 while seven submit storages that wait for those same
// values, through one channel. A wait may be added before or after its value is signalled, and
// both ways must lead to its work being run.
TEST_F(TravikSubmissionTest, ThreadsSubmitAndSignalWithoutLosingWork) {
    const auto event = makeRef<TravikNyxelEvent>(device);
    std::array<std::vector<Ref<Storage>>, 8> storages;  // They must stay until the work has completed.
    test::runOnThreads(8, [&](unsigned thread) {
        for (uint64_t round = 1; round <= 200; ++round) {
            if (thread == 0) {
                event->setSignaledValue(round);
            } else {
                const Ref<Storage>& storage = storages[thread].emplace_back(newStorage());
                storage->eventOperations.push_back({event, round, true});
                submit(*storage);
            }
        }
    });
    // The last signal can come before the last submissions have run, so the count is read when
    // nothing is left to do: 7 threads times 200 rounds, 1400.
    sys::waitUntilIdle();
    EXPECT_EQ(completions->value, 7 * 200);
}

}  // namespace
}  // namespace nyxel
