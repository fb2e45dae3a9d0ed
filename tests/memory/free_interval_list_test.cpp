/*
 * Checks how FreeIntervalList joins and splits runs of free indices. push() takes the first and
 * last index, while an Interval holds the first index and the length.
 */
#include "memory/zqvs_free_interval_list.h"

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using Interval = FreeIntervalList::Interval;
using testing::ElementsAre;

TEST(FreeIntervalList, MergesWithEitherNeighbourOrBoth) {
    FreeIntervalList list;
    for (const uint32_t index : {5, 7, 11, 10, 12, 6}) {
        list.push(index, index);
    }
    EXPECT_THAT(list.intervals(), ElementsAre(Interval{5, 3}, Interval{10, 3}));
    // The longest run has 3 indices, and 0 reports that none fits.
    EXPECT_EQ(list.pop(4), 0u);
    // Filling 8 to 9 joins 5-7 with 10-12 into one run of 8.
    list.push(8, 9);
    EXPECT_EQ(list.pop(8), 5u);
    EXPECT_THAT(list.intervals(), ElementsAre());
}

TEST(FreeIntervalList, TakesTheLowEndOfTheSmallestRunThatFits) {
    FreeIntervalList list;
    list.push(10, 12);
    list.push(30, 31);
    list.push(20, 21);
    EXPECT_EQ(list.pop(2), 20u);
    // The run left at 30-31 has 2 indices and the one at 10-12 has 3, so the shorter is split.
    EXPECT_EQ(list.pop(1), 30u);
    EXPECT_EQ(list.pop(2), 10u);
    EXPECT_THAT(list.intervals(), ElementsAre(Interval{12, 1}, Interval{31, 1}));
}

}  // namespace
}  // namespace ZQV
