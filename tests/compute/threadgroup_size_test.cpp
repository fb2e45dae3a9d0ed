/*
 * Runs a table of threadgroup sizes, grids and thread limits through directTGSizeOptimization and
 * compares the results with the expected sizes.
 */
#include "compute/zqvs_threadgroup_size.h"

#include <gtest/gtest.h>

namespace ZQV {
namespace {

TEST(ThreadgroupSize, GrowsToWholeSimdGroupsWithinGridAndLimit) {
    // A 3 by 3 group grows to 8 by 4, which is 32 threads, while 8 by 8 stays. A grid 5 wide stops
    // growth at 4, and a limit of 16 stops it at 16.
    const struct {
        CDM::Extent threadgroup, grid;
        uint16_t maxThreads;
        CDM::Extent expected;
    } cases[] = {
        {{1, 1, 1}, {1000, 1, 1}, 1024, {32, 1, 1}},  {{1, 1, 1}, {5, 1, 1}, 1024, {4, 1, 1}},
        {{1, 1, 1}, {100, 900, 1}, 1024, {1, 32, 1}}, {{1, 1, 1}, {1000, 1, 1}, 16, {16, 1, 1}},
        {{3, 3, 1}, {300, 300, 1}, 1024, {8, 4, 1}},  {{8, 8, 1}, {300, 300, 1}, 1024, {8, 8, 1}},
        {{1, 1, 1}, {65538, 1, 1}, 1024, {2, 1, 1}},  {{48, 1, 1}, {1000, 1, 1}, 1024, {64, 1, 1}},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(directTGSizeOptimization(c.threadgroup, c.grid, {c.maxThreads, 3072}), c.expected) << &c - cases;
    }
}

}  // namespace
}  // namespace ZQV
