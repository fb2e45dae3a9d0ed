/*
 * Creates buffers through the test device by various routes and compares the addresses, sizes,
 * options, tags and counters that they report, then does the same for resource groups. The
 * DeviceTest fixture supplies the device and, in core, the device reference and the telemetry.
 * Where a failure is wanted, a test arms a travikControl() fault just before the creation that is
 * to meet it, so those statements must keep their order. Lengths of 100 and 16384 recur because
 * the first shares an allocation and the second gets one of its own.
 */
#include "platform/paneo/paneo.h"
#include "platform/system/host.h"
#include "support/zqvs_math.h"
#include "tests/support/device_fixture.h"
#include "tests/support/dice.h"
#include "tests/support/process.h"
#include "tests/support/signpost_switch.h"

#include <nyxel/heap.h>
#include <nyxel/resource_group.h>

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using testing::HasSubstr;

using BufferTest = DeviceTest;

// At 2 TiB this is a multiple of 16384 and of 32768, so an offset added to it keeps the alignment
// of the offset itself.
constexpr GpuAddress kPinnedBase = uint64_t{1} << 41;

TEST_F(BufferTest, SmallBuffersShareAnAllocationWhereTheyMay) {
    const auto small = device->newBufferWithLength(100, NYQResourceCPUCacheModeWriteCombined);
    EXPECT_NE(small->parentGPUAddress(), 0u);
    EXPECT_EQ(small->gpuAddress() % 256, 0u);
    EXPECT_TRUE(small->contents());
    EXPECT_EQ(small->res().programAddress, small->gpuAddress());
    EXPECT_EQ(small->res().length, 100u);
    // A whole 16384 bytes does not share, and a parent size of 0 is how a buffer says that it has
    // no parent.
    EXPECT_EQ(device->newBufferWithLength(16384)->parentGPUSize(), 0u);
    for (const uint64_t length : {100, 16384}) {
        // The flags must come out the same for a short and a long internal buffer; the streamed
        // length tells which of the two failed.
        const auto internal =
            ZQVBuffer::newUntrackedInternalBuffer(core.deviceRef, length, 0, InternalBufferType::IndexPool);
        EXPECT_EQ(internal->resourceArgs().driverFlags, 0x1800000000u) << length;
    }

    // With its first suballocation refused, the 100-byte request must still succeed with an
    // allocation to itself, which shows as 100 rounded up to 16384. The options must survive that
    // detour.
    travikControl().fault(TravikFailure::SubAllocation).failNth(1);
    const auto fallback = device->newBufferWithLength(100, NYQResourceStorageModePrivate);
    EXPECT_EQ(fallback->allocatedSize(), 16384u);
    EXPECT_EQ(fallback->resourceOptions(), NYQResourceStorageModePrivate);
    // Rounding this length up to a page would wrap past zero, so creation must return null rather
    // than a tiny buffer.
    EXPECT_FALSE(device->newBufferWithLength(UINT64_MAX));
}

// The seed is fixed, so a failing step can be reproduced. Buffers are made and dropped at random
// while the survivors keep a pattern that an overlap would destroy.
TEST_F(BufferTest, EachIsZeroedAndAlignedAndHasItsMemoryToItself) {
    test::Dice dice(1);
    std::vector<Ref<NYQBuffer>> live;
    // The value is cut to a byte here, which lets callers pass a shifted address without masking
    // it first.
    const auto holds = [](const Ref<NYQBuffer>& buffer, uint64_t value) {
        const auto* bytes = static_cast<const uint8_t*>(buffer->contents());
        return std::all_of(bytes, bytes + buffer->length(), [&](uint8_t byte) { return byte == uint8_t(value); });
    };
    for (int step = 0; step < 1000; ++step) {
        const uint64_t length = dice.upTo(20000), alignment = bit(dice.below(15));
        const bool asksForAlignment = dice.flip();
        const auto buffer = asksForAlignment
                                ? device->newBufferWithDescriptor({.length = length, .alignment = alignment})
                                : device->newBufferWithLength(length);
        // Memory from a buffer dropped in an earlier step still carries its pattern unless it is
        // cleared, so the zero check covers reuse too. Without a requested alignment, 1 makes the
        // second check pass for every address.
        ASSERT_TRUE(holds(buffer, 0) && isAligned(buffer->gpuAddress(), asksForAlignment ? alignment : 1));
        // Bits 8 to 15 of the address give the byte, so 0x12300 is filled with 0x23 and buffers
        // 256 bytes apart get different patterns.
        std::memset(buffer->contents(), int(buffer->gpuAddress() >> 8 & 0xFF), length);
        live.push_back(buffer);
        if (dice.flip()) {
            // Moving the chosen buffer to the end makes its removal cheap. Its pattern is checked
            // just before it goes, when it has had the most time to be overwritten.
            std::swap(dice.pickFrom(live), live.back());
            ASSERT_TRUE(holds(live.back(), live.back()->gpuAddress() >> 8));
            live.pop_back();
        }
    }
}

TEST_F(BufferTest, AnswersTheOptionsThatItWasGiven) {
    constexpr NYQResourceOptions kPrivate = NYQResourceStorageModePrivate | NYQResourceHazardTrackingModeUntracked;
    for (const uint64_t length : {100, 16384}) {
        const auto buffer = device->newBufferWithLength(length, kPrivate);
        EXPECT_EQ(buffer->resourceOptions(), kPrivate);
        EXPECT_FALSE(buffer->contents());
        // Private memory has no CPU address, as the line above shows, so there is nowhere to copy
        // the initial bytes and creation fails.
        EXPECT_FALSE(device->newBufferWithBytes(std::vector<std::byte>(length), kPrivate));
    }
}

TEST_F(BufferTest, APinnedBufferLiesInItsParentOrOnItsOwn) {
    const auto pinnedAt = [&](GpuAddress address) {
        return device->newBufferWithDescriptor(
            {.length = 512, .pinnedGPUAddress = address, .parentGPUAddress = kPinnedBase, .parentGPUSize = 32768});
    };
    // The refused suballocation forces the buffer out of its parent. It must still land on the
    // pinned address, a multiple of 16384, and report no parent.
    travikControl().fault(TravikFailure::SubAllocation).failNth(1);
    auto buffer = pinnedAt(kPinnedBase + 16384);
    EXPECT_EQ(buffer->gpuAddress(), kPinnedBase + 16384);
    EXPECT_EQ(buffer->parentGPUAddress(), 0u);

    // The lone buffer lies inside the 32768 bytes that the parent will need, so it has to go
    // before the next request.
    buffer.reset();
    buffer = pinnedAt(kPinnedBase + 256);
    EXPECT_EQ(buffer->gpuAddress(), kPinnedBase + 256);
    EXPECT_EQ(buffer->parentGPUAddress(), kPinnedBase);
    // Both of these leave the parent's range: the first starts 256 bytes before it, and the
    // second, 512 bytes long, ends 256 bytes after it.
    EXPECT_FALSE(pinnedAt(kPinnedBase - 256));
    EXPECT_FALSE(pinnedAt(kPinnedBase + 32768 - 256));

    // With the last of its buffers the parent has gone too.
    buffer.reset();
    EXPECT_TRUE(device->newBufferWithDescriptor({.length = 32768, .pinnedGPUAddress = kPinnedBase}));
}

TEST_F(BufferTest, TakesItsMemoryFromWhereTheCallerSays) {
    // A buffer without a copy uses this array as its own memory, hence the page alignment and the
    // static lifetime.
    alignas(16384) static std::array<std::byte, 16384> bytes{std::byte{42}};
    bool released = false;
    auto borrowed = device->newBufferWithBytesNoCopy(bytes, 0, [&](void*, uint64_t) { released = true; });
    EXPECT_EQ(borrowed->contents(), bytes.data());
    const auto copy = device->newBufferWithBytes(bytes);
    EXPECT_EQ(*static_cast<std::byte*>(copy->contents()), std::byte{42});
    // The address range names memory that copy owns, so copy has to be alive here.
    EXPECT_TRUE(device->newBufferWithDescriptor({.length = 16384, .addressRanges = {{copy->gpuAddress(), 16384}}}));
    // One byte over a GiB begins page 65537. The pages then take GiB + 16384 bytes and their map
    // 65537 * 16 = MiB + 16, which add up to the resource size expected below.
    const auto sparse = device->newBufferWithLength(GiB + 1, 0, NYQSparsePageSize::Size16K);
    EXPECT_EQ(sparse->contents(), nullptr);
    EXPECT_EQ(sparse->allocatedSize(), GiB + 1);
    // Its residency map, 16 bytes for each page that it begins, has the addresses behind it.
    EXPECT_EQ(sparse->res().info.resourceSize, GiB + 16384 + MiB + 16);
    // This is the last reference, and dropping it must run the callback that was passed at
    // creation.
    borrowed.reset();
    EXPECT_TRUE(released);
}

TEST_F(BufferTest, KeepsItsPointerTagWhereverItsMemoryComesFrom) {
    alignas(16384) static std::array<std::byte, 16384> bytes;
    // The forms lead to four sources of memory: a shared allocation, one of its own, sparse pages
    // and the caller's array.
    const NYQBufferDescriptor forms[] = {
        {.length = 100, .pointerTag = 7},
        {.length = 16384, .pointerTag = 7},
        {.length = 16384, .pointerTag = 7, .placementSparsePageSize = NYQSparsePageSize::Size16K},
        {.length = 16384, .pointerTag = 7, .contents = bytes.data(), .noCopy = true},
    };
    for (const NYQBufferDescriptor& form : forms) {
        EXPECT_EQ(device->newBufferWithDescriptor(form)->res().gpuTag, 7u);
    }
    const auto heap = device->newHeapWithDescriptor({.size = 16384});
    const auto placement = device->newHeapWithDescriptor({.size = 16384, .type = NYQHeapType::Placement});
    // A plain heap finds the place itself, while the placement heap is told the offset. The tag
    // must come through both.
    EXPECT_EQ(heap->newBufferWithDescriptor(forms[0])->res().gpuTag, 7u);
    EXPECT_EQ(placement->newBufferWithDescriptor(forms[0], 0)->res().gpuTag, 7u);
}

TEST_F(BufferTest, ItsResourceInfoTellsToolsWhoseMemoryItHas) {
    alignas(16384) static std::array<std::byte, 16384> bytes;
    // The cast relies on the device making ZQVBuffer objects, since bufferResourceInfo() is
    // reached through that class.
    const auto infoOf = [](const Ref<NYQBuffer>& buffer) {
        return static_cast<ZQVBuffer&>(*buffer).bufferResourceInfo();
    };
    EXPECT_EQ(infoOf(device->newBufferWithBytes(bytes)), 0u);
    EXPECT_EQ(infoOf(device->newBufferWithBytesNoCopy(bytes, 0, nullptr)), 2u);
    EXPECT_EQ(infoOf(device->newBufferWithPaneo(*PaneoCreate({{{64, 64, 256}}}))), 4u);
}

TEST_F(BufferTest, TelemetryCountsByStorageMode) {
    // The buffer is dropped at once, yet it is still counted below, so the counters tell of
    // creations and not of live buffers.
    device->newBufferWithLength(1, NYQResourceStorageModePrivate | NYQResourceHazardTrackingModeUntracked);
    const auto managed = device->newBufferWithDescriptor({.length = 1, .storageMode = NYQStorageMode::Managed});
    EXPECT_EQ(managed->storageMode(), NYQStorageMode::Managed);
    // From here on each new resource fails, which lets the next two requests show how failures are
    // counted.
    travikControl().fault(TravikFailure::Resource).failAlways();
    EXPECT_FALSE(device->newBufferWithLength(1, NYQResourceStorageModeMemoryless));
    EXPECT_FALSE(device->newBufferWithBytes(std::array<std::byte, 4>{}));

    EXPECT_EQ(core.telemetry.value(Counter::StorageModePrivate), 1u);
    EXPECT_EQ(core.telemetry.value(Counter::StorageModeManaged), 1u);
    EXPECT_EQ(core.telemetry.value(Counter::StorageModeShared), 0u);
    // Two of the four requests succeed and the total is 3, so this is not a plain count of
    // successes.
    EXPECT_EQ(core.telemetry.value(Counter::NyxelAllocatedBuffer), 3u);
    EXPECT_TRUE(core.telemetry.usage().has(Usage::UntrackedResource));
}

TEST_F(BufferTest, AnInternalBufferGetsItsOwnEventNameOnlyAfterItsCreation) {
    SignpostRecorder recorder;
    // Drops whatever was recorded earlier, so that the indices below refer to this buffer alone.
    recorder.clear();
    // The result is discarded, so the buffer is created and destroyed within this statement and
    // leaves exactly two events.
    ZQVBuffer::newUntrackedInternalBuffer(core.deviceRef, 64, 0, InternalBufferType::IndexPool);
    const auto events = recorder.signposts();
    ASSERT_EQ(events.size(), 2u);
    EXPECT_EQ(events[0].name, "Nyxel Buffer Resource");
    EXPECT_THAT(events[0].message, AllOf(HasSubstr("Size=64 "), HasSubstr("Packed2=49 "), HasSubstr("Action=Create")));
    EXPECT_EQ(events[1].name, "ZQV Internal Buffer Resource");
    EXPECT_THAT(events[1].message, HasSubstr("Action=Destroy"));
}

TEST_F(BufferTest, AThreadMayAskForTheGroupsThatAnotherIsMaking) {
    for (int round = 0; round < 50; ++round) {
        // A new member for each round starts without groups, so the reader can meet the moment of
        // the first change.
        const auto member = device->newBufferWithLength(256);
        NYQResource* resource = member.get();
        test::runOnThreads(2, [&](unsigned thread) {
            if (thread == 0) {
                EXPECT_TRUE(device->newResourceGroupFromResources({&resource, 1})->containsResource(resource));
                return;
            }
            const TravikGroupSet groups = member->res().groupMembership.groups();
            // The reader may come before, during or after the life of the group, and must see
            // either no group or that one, with nothing in between.
            EXPECT_TRUE(groups == TravikGroupSet{} || groups == TravikGroupSet{1});
        });
    }
}

TEST_F(BufferTest, ResourceGroupsTakeTheLowestFreeIdentifier) {
    const auto member = device->newBufferWithLength(256);
    const auto outsider = device->newBufferWithLength(256);
    const auto newGroup = [&](NYQResource* resource) { return device->newResourceGroupFromResources({&resource, 1}); };
    EXPECT_FALSE(device->newResourceGroupFromResources({}));

    std::vector<Ref<NYQResourceGroup>> groups(256);
    std::ranges::generate(groups, [&] { return newGroup(member.get()); });
    // All 256 identifiers are in use, so one more group must fail.
    EXPECT_FALSE(newGroup(member.get()));
    EXPECT_TRUE(groups[200]->containsResource(member.get()));
    EXPECT_FALSE(groups[200]->containsResource(outsider.get()));

    // The old group has to go first: the assignment alone would build the new one while all
    // identifiers are still taken.
    groups[70].reset();
    groups[70] = newGroup(outsider.get());
    EXPECT_EQ(groups[70]->groupIndex(), 70);
    // The identifier is the old one, but the membership that went with it must not carry over.
    EXPECT_FALSE(groups[70]->containsResource(member.get()));

    // With the identifiers free again, only the boot argument can make the next creation fail.
    groups.clear();
    sys::host().bootArguments["disable_drop_hints"] = 1;
    EXPECT_FALSE(newGroup(member.get()));
}

}  // namespace
}  // namespace ZQV
