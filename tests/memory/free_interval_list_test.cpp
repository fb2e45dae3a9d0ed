#include "memory/zqvs_free_interval_list.h"

#include "tests/support/allocation_counter.h"

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using namespace nyxel;
using Interval = FreeIntervalList::Interval;
using testing::ElementsAre;

TEST(FreeIntervalList, MergesWithEitherNeighbourOrBoth) {
    FreeIntervalList list;
    for (const uint32_t index : {5, 7, 11, 10, 12, 6}) {
        list.push(index, index);
    }
    EXPECT_THAT(list.intervals(), ElementsAre(Interval{5, 3}, Interval{10, 3}));
    EXPECT_EQ(list.pop(4), 0u);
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
    EXPECT_EQ(list.pop(1), 30u);
    EXPECT_EQ(list.pop(2), 10u);
    EXPECT_THAT(list.intervals(), ElementsAre(Interval{12, 1}, Interval{31, 1}));
}

TEST(FreeIntervalList, PreparesToNoteIndicesWithoutMemory) {
    FreeIntervalList list;
    list.push(1, 1);
    list.preparePush();
    const test::AllocationCounter counter;
    list.push(3, 9);
    EXPECT_EQ(counter.count(), 0u);
    EXPECT_THAT(list.intervals(), ElementsAre(Interval{1, 1}, Interval{3, 7}));
}

}  // namespace
}  // namespace ZQV
