/*
 * Holds the default core configuration to its exact bytes, and checks that cores are counted from
 * the main mask, or from the alternate when the main one is empty.
 */
#include <gtest/gtest.h>

#include "hardware/commands/zqvs_kernel_methods.h"

namespace ZQV {
namespace {

TEST(CoreConfig, DefaultsAreOnesAtTheirOffsets) {
    std::array<uint8_t, sizeof(ZQVGPUCoreConfig)> expected{};
    for (const size_t offset : {72, 76, 80, 84, 88, 92, 100, 104, 108, 136, 142}) {
        expected[offset] = 1;
    }
    EXPECT_EQ(std::bit_cast<decltype(expected)>(ZQVGPUCoreConfig{}), expected);
}

TEST(CoreConfig, CountsCoresOfTheMaskInUse) {
    // In 0x31 with four cores a cluster, the low cluster has one core and the next has two, so
    // three are enabled and the most is two. With no clusters the total still counts the mask, but
    // the most is zero.
    const struct {
        CoreMask mask, alternate;
        uint32_t clusters, coresPerCluster, enabled, mostInCluster;
    } cases[] = {
        {{0xF7, 0}, {1, 0}, 2, 4, 7, 4},
        {{0, 0}, {0xFF, 0}, 2, 4, 8, 4},
        {{0x31, 0}, {}, 2, 4, 3, 2},
        {{uint64_t{3} << 62, 7}, {}, 40, 10, 5, 5},  // A cluster across both words, and clusters beyond them.
        {{0xFF, 0}, {}, 0, 4, 8, 0},
    };
    for (const auto& c : cases) {
        const ZQVGPUCoreConfig config{.coreMask = c.mask,
                                      .coreMaskAlternate = c.alternate,
                                      .clusterCount = c.clusters,
                                      .coresPerCluster = c.coresPerCluster};
        EXPECT_EQ(config.enabledCoreCount(), c.enabled);
        EXPECT_EQ(config.maxCoresInCluster(), c.mostInCluster);
    }
}

}  // namespace
}  // namespace ZQV
