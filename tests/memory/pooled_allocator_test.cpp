/*
 * Checks how many returned blocks a PooledAllocator keeps, what shrink() takes away and which
 * requests a kept block may serve.
 */
#include "memory/zqvs_pooled_allocator.h"

#include "platform/system/fault.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace ZQV {
namespace {

// All blocks are taken before the first is given back, so their addresses differ and the list is
// in the order of return.
std::vector<void*> cache(PooledAllocator& allocator, size_t count) {
    std::vector<void*> blocks(count);
    std::ranges::generate(blocks, [&] { return allocator.take(64); });
    std::ranges::for_each(blocks, [&](void* block) { allocator.giveBack(block); });
    return blocks;
}

TEST(PooledAllocator, ShrinksByAFractionRoundedDown) {
    const struct {
        uint32_t depth, given;
        float fraction;
        // Half of 5 is 2.5, so 2 go and 3 stay; a tenth of 9 rounds down to none. A negative
        // fraction or NAN empties the cache.
        uint32_t left;
    } cases[] = {{8, 9, 0, 8}, {8, 5, 0.5f, 3}, {16, 9, 0.1f, 9}, {8, 5, -1, 0}, {8, 5, NAN, 0}};
    for (const auto& c : cases) {
        PooledAllocator allocator(c.depth);
        const auto blocks = cache(allocator, c.given);
        allocator.shrink(c.fraction);
        ASSERT_EQ(allocator.cachedCount(), c.left);
        EXPECT_EQ(allocator.allocatedBytes(), c.left * 64);
        if (c.left != 0) {
            const Pooled<int> newest = allocator.make<int>();
            // Of 9 blocks for a depth of 8 the last was not kept, so the newest is number 7.
            // Shrinking must take the older ones first.
            EXPECT_EQ(newest.get(), blocks[std::min(c.given, c.depth) - 1]);
        }
    }
}

TEST(PooledAllocator, ServesALargerClassAndReportsExhaustion) {
    using Large = std::array<char, 65>;
    PooledAllocator allocator;
    cache(allocator, 1);
    sys::systemFaults().hostAllocation.failNth(1);
    EXPECT_FALSE(allocator.make<Large>());  // The small cached block must not be handed out.
    allocator.make<Large>()->fill(1);
    // The large block adds nothing to the cache.
    EXPECT_EQ(allocator.cachedCount(), 1u);
}

}  // namespace
}  // namespace ZQV
