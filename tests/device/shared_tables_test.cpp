/*
 * Fills tables in which equal entries are shared, and checks index, address and refusal. Requests
 * carry the base address that getBuffer gave, and the answer tells in sameBuffer whether the table
 * still uses that buffer.
 */
#include "device/zqvs_shared_tables.h"

#include "platform/nyxel/resource_list.h"
#include "platform/travik/device.h"

#include <gtest/gtest.h>

#include <cmath>

namespace ZQV {
namespace {

class SharedTablesTest : public testing::Test {
protected:
    TravikDevice device;
    NYQResourceList list;
};

TEST_F(SharedTablesTest, EqualBiasesShareAnEntryUntilAReset) {
    DepthBiasTable table(device);
    const GpuAddress base = table.getBuffer(list, nullptr);
    const auto indexOf = [&](DepthBiasKey bias) { return table.findOrCreateDepthBiasIndex(bias, base).index; };
    EXPECT_EQ(indexOf({0, 1, 2}), 0u);
    // NaN equals nothing, itself included, so each such request takes a new entry, while -0.0
    // equals 0 and shares entry 0.
    EXPECT_EQ(indexOf({NAN, 1, 2}), 1u);
    EXPECT_EQ(indexOf({NAN, 1, 2}), 2u);
    EXPECT_EQ(indexOf({-0.0f, 1, 2}), 0u);
    const SharedTableEntry entry = table.findOrCreateDepthBiasIndex({3, 4, 5}, base);
    // Three entries of 12 bytes come before this one.
    EXPECT_EQ(entry.address, base + 36);
    EXPECT_EQ(loadUnaligned<DepthBiasKey>(entry.bytes), (DepthBiasKey{3, 4, 5}));

    table.reset();
    EXPECT_FALSE(table.findOrCreateDepthBiasIndex({}, base).sameBuffer);
}

TEST_F(SharedTablesTest, AFullTableStillFindsWhatItHolds) {
    ScissorTable table(device);
    const GpuAddress base = table.getBuffer(list, nullptr);
    const auto request = [&](uint32_t count, uint32_t corner) {
        return table.findOrCreateScissorIndex({count, {{{corner, 0, {}}}}}, base);
    };
    for (uint32_t set = 0; set < 4095; ++set) {
        ASSERT_EQ(request(16, set).index, 16 * set);
    }
    // 65520 entries are taken and 65535 is the most, so 16 more do not fit but 15 do. A refusal
    // for lack of room still reports the same buffer.
    const SharedTableEntry refused = request(16, 5000);
    EXPECT_TRUE(!refused.found() && refused.sameBuffer);
    EXPECT_EQ(request(15, 5000).index, 65520u);
    EXPECT_EQ(request(16, 7).address, base + 7 * 256);
}

}  // namespace
}  // namespace ZQV
