/*
 * Checks how the spill needs of shaders turn into pool sizes. The getSpillParams methods work out
 * figures without touching the object, while the checkSpillParams methods merge them into config,
 * whose fields are running maxima, and return whether anything grew. allocateUSCSpillBuffer then
 * writes the pool sizes from config into a descriptor, so it has to come after the checks. Since
 * config carries over from call to call, a test that wants figures for one shader alone starts
 * with a fresh SpillInfoGen3.
 */
#include "hardware/shader/zqvs_spill_info.h"

#include <gtest/gtest.h>

#include <random>

namespace ZQV {
namespace {

constexpr SpillCoreFigures kCores{.enabledCoreCount = 8, .maxCoresInCluster = 4, .clusterCount = 2, .corePairCount = 4};

// Gathers four page counts into one array so that a single comparison covers them and a failure
// prints them together.
std::array<int32_t, 4> figuresOf(const SpillConfigNonRT& config) {
    return {config.minPoolInfo.shaderPages, config.minPoolInfo.poolPages, config.idealPrivateMemoryPagesNonRT,
            config.idealPagesRequired};
}

TEST(SpillInfo, VertexWithoutNeedsGetsTheLeastPool) {
    const SpillConfigNonRT config = SpillInfoGen3(kCores).getSpillParamsForVertex({}).config;
    // The last figure, 508, is 96 * 5 + 14 * 2, the sum that also opens most rows of the occupancy
    // table below.
    EXPECT_EQ(figuresOf(config), (std::array{96, 3984, 6688, 508}));
    EXPECT_EQ(config.minPoolInfo.overrides, (ZQVUMASpillConfigMinOverridesRec{0x000B000600050004, 0xA000000C}));

    SpillCoreFigures oneCluster = kCores;
    oneCluster.clusterCount = 1;
    // With one cluster the overrides stay zero even when the shader asks for 4096 linked bytes.
    EXPECT_EQ(SpillInfoGen3(oneCluster).getSpillParamsForVertex({.linked = 4096}).config.minPoolInfo.overrides,
              ZQVUMASpillConfigMinOverridesRec{});
}

TEST(SpillInfo, ComputeNeedsReachTheDescriptorAndGrowOnlyOnce) {
    SpillInfoGen3 spill(kCores);
    const SpillThreadgroup group{.memoryBytes = 16384, .threads = 1024};
    EXPECT_TRUE(spill.checkSpillParamsForCompute({.linked = 256}, group));
    // The same 256 bytes under another field raise no maximum, so the call reports no growth.
    EXPECT_FALSE(spill.checkSpillParamsForCompute({.variant = 256}, group));
    EXPECT_EQ(figuresOf(spill.config), (std::array{258, 5820, 8368, 718}));

    ZQVUMADescRec descriptor{};
    spill.allocateUSCSpillBuffer(descriptor, false);
    // This is 5824 pages of 4096 bytes, four more than the 5820 pool pages in config; the ideal
    // size below is exactly 8368 pages.
    EXPECT_EQ(descriptor.minimumPoolBytes, 23'855'104u);
    EXPECT_EQ(descriptor.idealPoolBytes, 34'275'328u);
    EXPECT_EQ(descriptor.idealPagesRequired, 718);
}

TEST(SpillInfo, OccupancyOfEachStage) {
    using Check = bool (SpillInfoGen3::*)(const SpillBytes&, const SpillThreadgroup&);
    const struct {
        Check check;
        SpillThreadgroup group;
        bool preempt;
        // Left as sums to show the parts. A group with 90000 bytes of memory adds no typical
        // pages, so a fresh object stays at 0.
        int32_t typicalPages;
    } cases[] = {
        {&SpillInfoGen3::checkSpillParamsForCompute, {}, false, 96 * 5 + 14 * 2 + 96 + 8},
        {&SpillInfoGen3::checkSpillParamsForCompute, {.memoryBytes = 16384}, false, 96 * 5 + 14 * 2 + 5 * 5 + 5},
        {&SpillInfoGen3::checkSpillParamsForCompute, {.memoryBytes = 90000}, false, 0},
        {&SpillInfoGen3::checkSpillParamsForCompute,
         {.imageblockBytes = 4096, .threads = 64},
         true,
         97 * 5 + 14 * 2 + 49 * 3 + 8 * 2},
        {&SpillInfoGen3::checkSpillParamsForObject, {.threads = 128}, false, 96 * 5 + 14 * 2 + 24 + 8},
        {&SpillInfoGen3::checkSpillParamsForMesh, {.threads = 128}, false, 64 * 5 + 14 * 2 + 16 + 8},
        {&SpillInfoGen3::checkSpillParamsForMesh, {.memoryBytes = 90000}, false, 0},
    };
    for (const auto& c : cases) {
        SpillCoreFigures cores = kCores;
        cores.preemptFormula = c.preempt;
        // A new object for each row keeps the maxima of earlier rows from hiding a smaller result.
        SpillInfoGen3 spill(cores);
        (spill.*c.check)({}, c.group);
        // The pointer difference prints the index of the failing row.
        EXPECT_EQ(spill.config.idealPagesRequired, c.typicalPages) << &c - cases;
    }
}

TEST(SpillInfo, AThreadgroupOfEitherKindNeedsTheSameLeastPool) {
    for (const SpillThreadgroup& group :
         {SpillThreadgroup{}, {.memoryBytes = 70000, .threads = 40}, {.threads = 1024}}) {
        SpillInfoGen3 compute(kCores), object(kCores);
        compute.checkSpillParamsForCompute({.linked = 3000, .ipr = 208}, group);
        object.checkSpillParamsForObject({.linked = 3000, .ipr = 208}, group);
        // Only the least pool is compared, because the typical pages of the two stages follow
        // different sums.
        EXPECT_EQ(compute.config.minPoolInfo, object.config.minPoolInfo);
    }
}

TEST(SpillInfo, FragmentAndTileParameters) {
    const SpillInfoGen3 spill(kCores);
    const SpillBytes bytes{.linked = 1088, .ipr = 208};
    EXPECT_EQ(spill.getSpillParamsForFragment(bytes, 1), (SpillParamsFragment{1537, 17, 2, 6}));
    EXPECT_EQ(spill.getSpillParamsForTileProgram(bytes), (SpillParamsFragment{1468, 508, 28, 0}));
    EXPECT_EQ(spill.getSpillParamsForTileMemory(0, 0, 0), (SpillParamsTile{12, 2, 1}));

    SpillInfoGen3 pass(kCores);
    // These are the fragment and tile memory results from above, passed as literals; their first
    // fields add up to the ideal page count.
    EXPECT_TRUE(pass.checkSpillParamsForFragment({1537, 17, 2, 6}, {12, 2, 1}));
    EXPECT_EQ(pass.config.idealPagesRequired, 1537 + 12);
}

TEST(SpillInfo, RayTracingAddsPagesForEveryCoreInUse) {
    SpillInfoGen3 spill({.enabledCoreCount = 12, .maxCoresInCluster = 3, .clusterCount = 4, .corePairCount = 5});
    EXPECT_TRUE(spill.checkSpillParamsForIntersection({}, 0));
    EXPECT_EQ(spill.config.idealPrivateMemoryPagesRT, 12 * 988);
    for (const SpillBytes& more : {SpillBytes{.linked = 4096}, {.ipr = 4096}}) {
        // Each need is tried on a copy, so both grow from the same starting maxima and the
        // original keeps its config for the descriptor below.
        EXPECT_TRUE(SpillInfoGen3(spill).checkSpillParamsForIntersection(more, 0));
    }

    ZQVUMADescRec descriptor{};
    spill.allocateUSCSpillBuffer(descriptor, true);
    // Intersection needs alone leave this at zero, even with the ray tracing argument set; it
    // takes the need recorded by checkSpillParamsForScs to fill it.
    EXPECT_EQ(descriptor.rtPagesAllCores, 0u);

    EXPECT_TRUE(spill.checkSpillParamsForScs(257 * 4096));
    spill.allocateUSCSpillBuffer(descriptor, true);
    EXPECT_EQ(descriptor.rtPagesPerCore, 44u);
    // The 257 * 4096 bytes asked for are the 257 pages here, and 44 is the per-core count just
    // checked. The product, 303 * 8 = 2424, returns as the first term of the minimum pool.
    EXPECT_EQ(descriptor.rtPagesAllCores, (257u + 2 + 44) * 8);
    EXPECT_EQ(descriptor.minimumPoolBytes, (2424u + 22 * 4) * 4096);
}

TEST(SpillInfo, NoMaximumEverFalls) {
    std::mt19937 random(1);
    // Taking the remainder directly, with a fixed seed, gives the same sequence with every
    // standard library, which a distribution object would not promise.
    const auto upTo = [&](uint32_t limit) { return static_cast<uint32_t>(random() % limit); };
    SpillInfoGen3 spill(kCores);
    for (int step = 0; step < 500; ++step) {
        const SpillConfig before = spill.config;
        const SpillBytes bytes{upTo(8192), upTo(8192), upTo(2048)};
        const SpillThreadgroup group{upTo(32768), upTo(8192), upTo(1025)};
        const bool grew = step % 3 == 0 ? spill.checkSpillParamsForCompute(bytes, group)
                          : step % 3 == 1
                              ? spill.checkSpillParamsForMesh(bytes, group)
                              : spill.checkSpillParamsForFragment(spill.getSpillParamsForFragment(bytes), {});
        // The return value has to match a real change in config, in both directions.
        ASSERT_EQ(grew, spill.config != before);
        // Merging the older state back in must raise nothing, which proves that each maximum is at
        // least what it was before this step.
        ASSERT_FALSE(spill.config.mergeFrom(before));
    }
}

}  // namespace
}  // namespace ZQV
