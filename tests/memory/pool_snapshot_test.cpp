/*
 * Checks the PoolSnapshot that DeviceMemory hands to a command, with the current buffers of the
 * pools and the identifiers of the indirect chunks. The command's resource list keeps the memory
 * behind the snapshot alive, even after a pool has replaced its buffer or a heap has dropped a
 * chunk. It goes when the last of those lists is cleared.
 */
#include "memory/zqvs_pool_snapshot.h"

#include "memory/zqvs_device_memory.h"
#include "tests/support/process.h"

#include <gtest/gtest.h>

#include <random>

namespace ZQV {
namespace {

class PoolSnapshotTest : public testing::Test {
protected:
    // The pools need their buffers before the first snapshot is asked for.
    PoolSnapshotTest() { memory.setupIndexPools(); }

    const Mempool::ChunkInfo& samplerTable(NYQResourceList& command) {
        return memory.poolSnapshot(command).pools[toUnderlying(DevicePool::Samplers)];
    }

    TravikDevice device;
    DeviceMemory memory{device};
};

TEST_F(PoolSnapshotTest, HasEveryPoolFromTheStart) {
    NYQResourceList command;
    const auto& pools = memory.poolSnapshot(command).pools;
    EXPECT_EQ(std::ranges::count(pools, nullptr, &Mempool::ChunkInfo::resource), 0);
}

TEST_F(PoolSnapshotTest, BuffersGoWithTheLastCommandThatHoldsThem) {
    // The replace callback removes the pool's or heap's own hold on the buffer, so that only the
    // two lists are left to keep it.
    const auto expectToGoWithTheLast = [&](const WeakRef<NYQResource>& buffer, const auto& replace) {
        NYQResourceList first;
        NYQResourceList second;
        // With nothing changed in between, two commands get the very same snapshot.
        EXPECT_EQ(&samplerTable(first), &samplerTable(second));
        samplerTable(second);
        // Asking again for the same command must not add a second entry.
        EXPECT_EQ(second.size(), 1u);
        replace();
        first.clear();
        EXPECT_FALSE(buffer.expired());
        second.clear();
        EXPECT_TRUE(buffer.expired());
    };
    HeapAllocation block = memory.heaps.indirectCode.allocateImpl(64);
    expectToGoWithTheLast(WeakRef<NYQResource>(block.resource()), [&] {
        block = {};
        // Freeing the block is not enough: the chunk leaves the heap when it shrinks.
        memory.heaps.shrink();
    });
    NYQResourceList command;
    const WeakRef<NYQResource> table(samplerTable(command).resource);
    // This list would otherwise keep the table alive and spoil the check.
    command.clear();
    std::optional<Mempool::RangeAllocation> samplers;
    // A run of 1000 samplers makes the table grow, which replaces its buffer.
    expectToGoWithTheLast(table, [&] { samplers.emplace(memory.samplerHeap, 1000); });
}

TEST_F(PoolSnapshotTest, ThreadsFindWhatTheyHaveWrittenWhileOthersGrowTheTables) {
    test::runOnThreads(4, [&](unsigned thread) {
        std::mt19937 random(thread);
        std::vector<Mempool::RangeAllocation> samplers;
        for (uint64_t i = 0; i < 1000; ++i) {
            const uint64_t value = i * 4 + thread;
            samplers.emplace_back(memory.samplerHeap).write(value);
            const HeapAllocation block = memory.heaps.indirectGeneric.allocateImpl(random() % 100'000);
            NYQResourceList command;
            // The snapshot comes after the write and the allocation above, so it must show both,
            // whatever the other threads change meanwhile.
            const PoolSnapshot& snapshot = memory.poolSnapshot(command);
            if (i % 16 == 0) {
                memory.heaps.shrink();
            }
            const auto* table = static_cast<const std::byte*>(
                snapshot.pools[toUnderlying(DevicePool::Samplers)].resource->res().cpuAddress);
            // Sampler entries are 32 bytes apart.
            ASSERT_EQ(loadUnaligned<uint64_t>(table + samplers.back().first() * 32), value);
            ASSERT_TRUE(std::ranges::count(snapshot.indirectChunks, block.resource()->res().info.resourceID,
                                           &TravikResourceInfo::resourceID));
        }
    });
}

}  // namespace
}  // namespace ZQV
