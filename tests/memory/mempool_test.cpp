/*
 * Tests Mempool, which hands out runs of indices into a table that grows when it is full. A
 * RangeAllocation takes its run when constructed, tests false if there was none and returns the
 * run when destroyed. Index 0 stays with the pool as the null entry, so runs start at 1. Growth
 * puts new buffers in place of the old and changes the version, while a resource list filled by
 * addToResourceList() keeps the old ones alive.
 */
#include "memory/zqva_mempool.h"

#include "platform/nyxel/resource_list.h"
#include "platform/system/recorder.h"
#include "platform/travik/device.h"

#include "tests/support/process.h"

#include <gmock/gmock.h>

#include <random>

namespace ZQV {
namespace {

using Interval = FreeIntervalList::Interval;
using Range = Mempool::RangeAllocation;
using testing::ElementsAre;

// Each index has an entry of 32 bytes in one buffer and one of 8 bytes in another; the last
// argument of read() and write() chooses between them.
class MempoolTest : public testing::Test {
protected:
    TravikDevice device;
    AtomicVersion version;
    Mempool pool{device, version, {.initialCapacity = 16, .elementSizes = {32, 8}}};
};

TEST_F(MempoolTest, RandomRunsAgreeWithAPlainModel) {
    std::mt19937 random(1);
    std::vector<Range> live;
    // Starting with 0 in the model makes the insertion below fail if the pool ever hands out the
    // null index.
    std::set<uint32_t> taken{0};
    for (int step = 0; step < 3000; ++step) {
        if (live.empty() || random() % 3 != 0) {
            const Range& run = live.emplace_back(pool, 1 + random() % 20);
            for (uint32_t index = run.first(); index < run.first() + run.count(); ++index) {
                ASSERT_TRUE(taken.insert(index).second) << index;
                pool.write(index, uint64_t{index} * 3, index % 2);
            }
        } else {
            std::swap(live[random() % live.size()], live.back());
            // The index after the run may be free and so absent from the set, hence lower_bound
            // for the end.
            taken.erase(taken.find(live.back().first()), taken.lower_bound(live.back().first() + live.back().count()));
            live.pop_back();
        }
        ASSERT_GE(pool.highestIndex(), *taken.rbegin());  // Programs are told to look no further.
    }
    // This visits index 0 as well, whose entry must still be zero, and all values must have
    // survived the growth in between.
    for (const uint32_t index : taken) {
        ASSERT_EQ(pool.read<uint64_t>(index, index % 2), uint64_t{index} * 3);
    }
    live.clear();
    EXPECT_THAT(pool.freeIntervals(), ElementsAre(Interval{1, pool.capacity() - 1}));
}

TEST_F(MempoolTest, ReserveLeavesExactlyTheGapsFreeAndWorksOnce) {
    pool.growToInitialCapacity();
    // An index of 1 << 31 is out of reach, so the whole list is refused. Index 5 stays free and
    // the next call still counts as the first.
    pool.reserve(std::array<uint64_t, 2>{5, uint64_t{1} << 31});
    // Index 40 makes the pool grow to 64 entries; the zero and the repeated 3 do no harm.
    pool.reserve(std::array<uint64_t, 4>{40, 3, 0, 3});
    EXPECT_THAT(pool.freeIntervals(), ElementsAre(Interval{1, 2}, Interval{4, 36}, Interval{41, 23}));

    const sys::Recorder recorder;
    pool.reserve(std::array<uint64_t, 1>{7});
    EXPECT_THAT(recorder.messages(), ElementsAre(testing::HasSubstr("before any allocation takes place")));
    EXPECT_EQ(pool.freeIntervals().size(), 3u);
}

TEST_F(MempoolTest, ARequestedRunIsCoveredAndNeverGivenBack) {
    // The run at 100 and 101 is not free again after its owner has gone, and the pool has grown to
    // 128 entries to cover it.
    Range(pool, 2, 100).write(uint64_t{1});
    EXPECT_THAT(pool.freeIntervals(), ElementsAre(Interval{1, 99}, Interval{102, 26}));
    EXPECT_EQ(pool.highestIndex(), 101u);
    // Two entries from this index would pass the end of 32 bits.
    EXPECT_FALSE(Range(pool, 2, 0xFFFFFFFF));
}

TEST_F(MempoolTest, AnEncoderKeepsTheBuffersThatGrowthReplaces) {
    // These are indices 1 to 15, all that a capacity of 16 offers, so the next one forces growth.
    const Range first(pool, 15);
    first.write(uint32_t{7});
    NYQResourceList list;
    std::array<Mempool::ChunkInfo, 2> chunks;
    EXPECT_TRUE(pool.addToResourceList(chunks, list));
    // The buffers are the same as those already in chunks, so nothing is reported as changed.
    EXPECT_FALSE(pool.addToResourceList(chunks, list));
    const Mempool::ChunkInfo old = chunks[0];
    const uint32_t oldVersion = version.load();

    EXPECT_EQ(Range(pool).first(), 16u);
    EXPECT_NE(version.load(), oldVersion);
    EXPECT_TRUE(pool.addToResourceList(chunks, list));
    EXPECT_NE(chunks[0].gpuAddress, old.gpuAddress);
    // There are two buffers from before the growth and two from after it.
    EXPECT_EQ(list.size(), 4u);
    // Element 8 of uint32_t is byte 32, the start of entry 1, where the 7 was written.
    EXPECT_EQ(static_cast<uint32_t*>(old.resource->res().cpuAddress)[8], 7u);
}

TEST_F(MempoolTest, StaysConsistentWithoutMemory) {
    travikControl().fault(TravikFailure::Resource).failAlways();
    EXPECT_FALSE(pool.growToInitialCapacity());
    // No buffer exists yet, so the pool has to remember this value until one is made.
    pool.setNullEntry(uint64_t{9}, 1);
    EXPECT_FALSE(Range(pool));
    EXPECT_FALSE(Range(pool, 1, 5));

    travikControl().fault(TravikFailure::Resource).disarm();
    EXPECT_EQ(Range(pool).first(), 1u);
    EXPECT_EQ(pool.read<uint64_t>(0, 1), 9u);
}

TEST_F(MempoolTest, WithoutMemoryAThreadGetsWhatOthersHaveGivenBack) {
    const Range most(pool, 14);
    // The other thread takes the last index, 15, and ends. This thread must then find it without
    // growing the pool.
    test::runOnThreads(1, [&](unsigned) { const Range givenBack(pool); });
    travikControl().fault(TravikFailure::Resource).failAlways();
    EXPECT_EQ(Range(pool).first(), 15u);
    EXPECT_FALSE(Range(pool, 2));
}

TEST_F(MempoolTest, ThreadsLoseNoIndex) {
    pool.growToInitialCapacity();
    travikControl().fault(TravikFailure::Resource).failAlways();
    test::runOnThreads(8, [&](unsigned thread) {
        std::mt19937 random(thread);
        std::vector<Range> own;
        for (int i = 0; i < 5000; ++i) {
            if (random() % 2 == 0 && !own.empty()) {
                own.pop_back();
            } else {
                // With only 15 indices for 8 threads, some of these ranges are empty, and dropping
                // them must return nothing.
                own.emplace_back(pool);
            }
        }
    });
    // A run of 15 needs every index back, including those that threads kept for themselves.
    EXPECT_TRUE(Range(pool, 15));
}

TEST_F(MempoolTest, EntriesSurviveGrowthOnOtherThreads) {
    test::runOnThreads(4, [&](unsigned thread) {
        std::vector<Range> own;
        for (int i = 0; i < 300; ++i) {
            // The 1200 entries start from a capacity of 16, so writes coincide with growth on
            // other threads and must not be lost in the copying.
            own.emplace_back(pool).write(thread);
        }
        for (const Range& run : own) {
            EXPECT_EQ(pool.read<unsigned>(run.first()), thread);
        }
    });
}

}  // namespace
}  // namespace ZQV
