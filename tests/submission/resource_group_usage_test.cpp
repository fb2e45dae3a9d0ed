/*
 * Checks what a submitted compute segment reports about the resources it wrote and the resource
 * groups it touched. Each test records uses on a bare encoder's context, commits, and compares the
 * decoded write ranges and group list with exact values. Without groups on the command buffer, the
 * largest written buffers are reported; with groups, membership and tags decide. Groups must be
 * set on the command buffer before the encoder is made from it, which is why tests prepare the
 * buffer first and then pass it to submitCommand. The last test skips encoders and checks the
 * commands that dropping and finalizing groups write.
 */
#include "tests/submission/submission_fixture.h"

#include <numeric>

namespace ZQV {
namespace {

using testing::ElementsAre;
using testing::FieldsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAreArray;

class ResourceGroupUsageTest : public SubmissionTest {
protected:
    // The fixture's buffer list keeps the result alive, so tests may use it as a temporary or
    // point to its res().
    Ref<ZQVBuffer> newMember(std::initializer_list<Ref<NumberedGroup>> groups, uint64_t length = 128) {
        const Ref<ZQVBuffer> buffer = newBuffer(length);
        for (const auto& group : groups) {
            group->add(*buffer);
        }
        return buffer;
    }

    static void write(ContextCommon& context, const Ref<ZQVBuffer>& buffer) {
        context.useResourceCommon(*buffer, kUsageReadWrite);
    }

    // Sizes are in whole units of 128 bytes, so a buffer of 128 * 25 bytes gives 25.
    static std::vector<uint32_t> sizesOf(const test::KernelCommand& segment) {
        std::vector<uint32_t> sizes;
        for (const ZQVResourceGroupWriteRange& range : segment.writeRanges()) {
            sizes.push_back(range.size);
        }
        return sizes;
    }

    // The indices are far apart and include 0, so an expected list shows both the order and that
    // index 0 counts as a real group.
    const Ref<NumberedGroup> low = makeRef<NumberedGroup>(0), middle = makeRef<NumberedGroup>(5),
                             high = makeRef<NumberedGroup>(200);
    const Ref<ZQVQ7TFamilyCommandBuffer> commandBuffer = newCommandBuffer();
};

// At most 16 ranges are reported. Of the buffers of 1 to 40 units, those of 25 to 40 remain.
TEST_F(ResourceGroupUsageTest, WithoutGroupsTheLargestWrittenResourcesAreReported) {
    std::vector<uint32_t> largest(16);
    std::iota(largest.begin(), largest.end(), 25);
    const auto segment = submitCommand([&](ContextCommon& context) {
        for (uint64_t units = 1; units <= 40; ++units) {
            write(context, newBuffer(128 * units));
        }
        // One unit below the smallest range kept, so it must displace nothing. The read of 99
        // units would be the largest of all, but reads are not reported here.
        write(context, newBuffer(128 * 24));
        context.useResourceCommon(*newBuffer(128 * 99), kUsageRead);
    });
    EXPECT_THAT(sizesOf(segment), UnorderedElementsAreArray(largest));
    // Stays 1 although many buffers were written, so it marks that there were such writes and does
    // not count them.
    EXPECT_EQ(segment.resourceGroupSection().ungroupedWrites, 1);
}

TEST_F(ResourceGroupUsageTest, SmallLatecomersDisplaceNoneOfTheLargest) {
    const auto segment = submitCommand([&](ContextCommon& context) {
        // Sizes 10 to 24 make 15 entries and leave one place free. The 1 takes it, and the 5 may
        // then push out only that 1. A stale notion of the smallest entry would cost the 10 its
        // place.
        for (uint64_t units = 10; units < 25; ++units) {
            write(context, newBuffer(128 * units));
        }
        write(context, newBuffer(128 * 1));
        write(context, newBuffer(128 * 5));
    });
    EXPECT_THAT(sizesOf(segment), testing::Contains(10));
}

TEST_F(ResourceGroupUsageTest, RangesGetSharesAndThoseThatTouchAreDropped) {
    const auto one = newBuffer(255), two = newBuffer(256), touching = newBuffer(1024), tiny = newBuffer(127);
    // Moves the buffer to begin exactly where two ends. Adjacency alone, without overlap, is
    // enough to drop it.
    touching->res().programAddress = two->gpuAddress() + 256;
    const auto segment = submitCommand([&](ContextCommon& context) {
        for (const auto& buffer : {one, two, touching, tiny}) {
            write(context, buffer);
        }
        // A second use of the same buffer adds to its entry: the plain write gives 3, and this
        // binding raises it to 11.
        context.resourceGroupUsage.bindResource(two->res(), ResourceGroupBindingType::FragmentBuffer, 3,
                                                kUsageFragmentWrite);
    });
    // 255 bytes round down to 1 unit, 256 bytes are 2, and 127 bytes are none, so tiny disappears.
    // Shares are percentages of the 3 reported units: 33 and 67. The dropped ranges do not count
    // towards the total.
    EXPECT_THAT(segment.writeRanges(), ElementsAre(FieldsAre(one->gpuAddress(), one->resourceID(), 1, 3, 33, 256),
                                                   FieldsAre(two->gpuAddress(), two->resourceID(), 2, 11, 67, 256)));
}

TEST_F(ResourceGroupUsageTest, TouchedGroupsAreListedFromTheHighest) {
    commandBuffer->setResourceGroups(std::array<NYQResourceGroup*, 3>{middle.get(), high.get(), low.get()});
    const auto segment = submitCommand(
        [&](ContextCommon& context) {
            // Neither the order of use nor the order of setting matches the expected one, so the
            // listing must sort. Reading a member is enough to list its group.
            for (const auto& group : {low, high, middle}) {
                context.useResourceCommon(*newMember({group}), kUsageRead);
            }
            // Belongs to no group, so with groups set it yields no range, however large it is.
            write(context, newBuffer(4096));
        },
        commandBuffer);
    EXPECT_THAT(segment.resourceGroups(), ElementsAre(200, 5, 0));
    EXPECT_THAT(segment.writeRanges(), IsEmpty());
    EXPECT_EQ(segment.bytes().size(), 208u + 24);
    // Three 16-bit indices.
    EXPECT_EQ(segment.head().resourceGroupBytes, 6u);
}

TEST_F(ResourceGroupUsageTest, TagsDecideWhatAWriteReportsAndSlotsRememberThem) {
    commandBuffer->setResourceGroups(std::array<NYQResourceGroup*, 2>{low.get(), middle.get()});
    // Gives high another tag than low and middle. The null entry in the array must be tolerated.
    commandBuffer->encodeCacheHintTag(NYQCacheHint::Keep, std::array<NYQResourceGroup*, 2>{nullptr, high.get()});
    const auto inTwo = newMember({low, middle}), otherTag = newMember({low, high}), unbound = newMember({low});
    const auto view = newBuffer(384);
    // The view has no membership of its own; it is reported under its parent's group, 5.
    view->res().parent = &newMember({middle})->res();
    const auto subCommandBuffer = newCommandBuffer();  // As a parallel encoder's.
    subCommandBuffer->takeResourceGroupsOf(*commandBuffer);

    const auto segment = submitCommand(
        [&](ContextCommon& context) {
            constexpr auto kType = ResourceGroupBindingType::MeshTexture;
            ResourceGroupUsage& usage = context.resourceGroupUsage;
            usage.setResource(inTwo.get(), kType, 127);
            usage.setResource(unbound.get(), kType, 63);
            // Clears the slot, so the later write through slot 63 finds nothing remembered and
            // unbound yields no range.
            usage.setResource(nullptr, kType, 63);
            usage.bindResource(inTwo->res(), kType, 127, kUsageRead);
            usage.bindResource(inTwo->res(), kType, 127, kUsagePipelineStateWrite);
            usage.bindResource(unbound->res(), kType, 63, kUsageWrite);
            write(context, otherTag);
            // The start, one byte in, is rounded up to offset 128, and 256 bytes give 2 units.
            usage.setAndBindRenderTarget(*view, view->gpuAddress() + 1, 256);
        },
        subCommandBuffer);
    EXPECT_THAT(segment.resourceGroups(), ElementsAre(5));
    EXPECT_EQ(segment.resourceGroupSection().ungroupedWrites, 1);
    // The last field is the group: the higher index, 5, when both groups share a tag, and 256 when
    // tags differ, as for otherTag. Shares come from 1, 1 and 2 units of 4: 25, 25 and 50.
    EXPECT_THAT(segment.writeRanges(),
                ElementsAre(FieldsAre(inTwo->gpuAddress(), inTwo->resourceID(), 1, 0x801, 25, 5),
                            FieldsAre(otherTag->gpuAddress(), otherTag->resourceID(), 1, 3, 25, 256),
                            FieldsAre(view->gpuAddress() + 128, view->resourceID(), 2, 0xC, 50, 5)));
}

TEST_F(ResourceGroupUsageTest, TheSeventeenthWriteIsDroppedWithItsGroup) {
    commandBuffer->setResourceGroups(std::array<NYQResourceGroup*, 2>{low.get(), high.get()});
    const auto segment = submitCommand(
        [&](ContextCommon& context) {
            // All writes have the same size, so only the order matters. The last is the only one
            // in high, and 200 must not be listed for a write that was not recorded.
            for (int index = 0; index < 17; ++index) {
                write(context, newMember({index < 16 ? low : high}));
            }
        },
        commandBuffer);
    EXPECT_EQ(segment.writeRanges().size(), 16u);
    EXPECT_THAT(segment.resourceGroups(), ElementsAre(0));
}

TEST_F(ResourceGroupUsageTest, DroppingAndFinalizingWriteTheirCommandsAndEndGroupedMode) {
    // A reference to the live state, so the checks below see each call's effect.
    const ResourceGroupUsage& usage = commandBuffer->impl().resourceGroupUsage;
    const std::array<NYQResourceGroup*, 1> dropped{high.get()}, kept{low.get()};
    commandBuffer->setResourceGroups(dropped);
    commandBuffer->encodeCacheHintTag(NYQCacheHint::Keep, kept);
    commandBuffer->encodeDashboardTagForResourceGroup(middle.get());

    commandBuffer->dropResourceGroups(dropped);
    commandBuffer->encodeDashboardFinalizeForResourceGroup(middle.get(), 0, 77, 0x10003);
    // The Keep hint on low is still open, so grouped mode lasts until its finalize, which itself
    // writes no command.
    EXPECT_TRUE(usage.groupsActive());
    commandBuffer->encodeCacheHintFinalize(NYQCacheHint::Keep, kept);
    EXPECT_FALSE(usage.groupsActive());
    commandBuffer->commit();

    const auto commands = test::commandsOf(recorder.last());
    ASSERT_EQ(commands.size(), 2u);
    // The second word is the command's length in bytes: 16 for these four words. Below, the upper
    // half of the first value is 0x30, or 48, for six 64-bit values.
    EXPECT_THAT(test::readArrayAt<uint32_t>(commands[0].bytes(), 0, 4), ElementsAre(0x10002, 16, 200, 0));
    // Only the low 16 bits of the argument 0x10003 reach the last value, as 0x0003; the bits above
    // them are all set.
    EXPECT_THAT(test::readArrayAt<uint64_t>(commands[1].bytes(), 0, 6),
                ElementsAre(0x3000010003, 77, 0, 0, 0, 0xFFFFFFFFFFFF0003));
    EXPECT_EQ(core.blocks.resourceGroupBindings.cachedCount(), 1u);
}

}  // namespace
}  // namespace ZQV
