/*
 * Checks that FenceList keeps 16-bit fence numbers sorted and without duplicates, and that groups
 * returned to a FenceGroupPool are reused clean. A list refers to its pool, so the pool is
 * declared first and outlives it.
 */
#include "memory/zqvs_fence_list.h"

#include "tests/support/allocation_counter.h"

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using testing::ElementsAre;

// copyFences() writes through a bare pointer, so the room is sized from count() beforehand.
std::vector<uint16_t> fencesOf(const FenceList& list) {
    std::vector<uint16_t> fences(list.count());
    list.copyFences(fences.data());
    return fences;
}

TEST(FenceList, IsASortedSetThatMergesAndClears) {
    FenceGroupPool pool;
    FenceList list(pool);
    FenceList other(pool);
    for (const uint16_t fence : {1100, 3, 65535, 3, 8 * 1024}) {
        list.insertFence(fence);
    }
    for (const uint16_t fence : {40 * 1024, 3, 4}) {
        other.insertFence(fence);
    }
    list.merge(other);
    // The second merge brings nothing new and must leave the list as it is.
    list.merge(other);
    EXPECT_THAT(fencesOf(list), ElementsAre(3, 4, 1100, 8192, 40960, 65535));
    EXPECT_THAT(fencesOf(other), ElementsAre(3, 4, 40960));

    list.clear();
    list.insertFence(4);
    EXPECT_THAT(fencesOf(list), ElementsAre(4));
}

TEST(FenceList, RecycledGroupsComeBackEmptyWithoutAllocating) {
    FenceGroupPool pool;
    const auto fillNineGroups = [&](uint16_t offset) {
        FenceList list(pool);
        for (uint16_t group = 0; group < 9; ++group) {
            list.insertFence(group * 1024 + offset);
        }
        std::array<uint16_t, 32> fences{};
        list.copyFences(fences.data());
        // Nine groups give nine fences, all above zero, so 23 of the 32 places stay zero. A bit
        // left from the first round would lower that number.
        return std::ranges::count(fences, 0);
    };
    fillNineGroups(1);
    const test::AllocationCounter allocations;
    EXPECT_EQ(fillNineGroups(2), 32 - 9);
    EXPECT_EQ(allocations.count(), 0u);
}

}  // namespace
}  // namespace ZQV
