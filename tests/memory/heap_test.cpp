/*
 * Sends random and hand-picked requests to the heaps of a HeapSet and watches the chunks behind
 * them. A HeapAllocation gives its block back when it is destroyed or overwritten, so the tests
 * free memory by clearing vectors, assigning {} or ignoring a result. Freed neighbours join again,
 * and shrink() lets go of chunks without live blocks. The heaps differ: code has a guard around
 * its blocks, and function tables mostly have chunks to themselves. The last test covers
 * DeviceInternalBuffer, which swaps its buffer for a larger one on demand.
 */
#include "memory/zqvs_heap.h"

#include "memory/zqvs_device_internal_buffer.h"
#include "platform/travik/device.h"
#include "platform/travik/memory/address_space.h"
#include "tests/support/allocation_counter.h"
#include "tests/support/process.h"

#include <gmock/gmock.h>

#include <random>
#include <thread>

namespace ZQV {
namespace {

using testing::ElementsAre;

// HeapSet keeps using the device and the version, so both are declared before it and destroyed
// after it.
class HeapTest : public testing::Test {
protected:
    static std::vector<uint64_t> chunkSizes(Heap& heap) {
        std::vector<uint64_t> sizes;
        heap.forEachChunk([&](TravikNyxelResource& chunk) { sizes.push_back(chunk.allocatedSize()); });
        return sizes;
    }

    TravikDevice device;
    AtomicVersion version;
    HeapSet heaps{device, version};
};

TEST_F(HeapTest, RandomBlocksNeverOverlapAndShrinkFreesEverything) {
    for (Heap* heap : {&heaps.generic, &heaps.indirectCode, &heaps.intersectionFunctionTables}) {
        std::mt19937 random(2);
        std::vector<HeapAllocation> live;
        // Neighbouring blocks get different bytes, as the value moves on every 64 bytes of address
        // and repeats only after 16 KiB.
        const auto pattern = [](const HeapAllocation& block) { return std::byte(block.gpuAddress() / 64); };
        for (int step = 0; step < 2000; ++step) {
            if (live.empty() || random() % 3 != 0) {
                // Each eighth step may ask for up to 5999 bytes and the others for up to 299. Zero
                // can come up too and must yield a proper block.
                const auto& block = live.emplace_back(heap->allocateImpl(random() % (step % 8 ? 300 : 6000)));
                const _TravikNyxelResource& chunk = block.resource()->res();
                // Code blocks must leave 64 bytes between their end and the end of the chunk.
                const uint64_t guard = heap == &heaps.indirectCode ? 64 : 0;
                ASSERT_LE(block.gpuAddress() + block.size() + guard, chunk.hardwareAddress + chunk.allocatedSize);
                // A block has to lie at the same offset in the GPU and the CPU view of its chunk.
                ASSERT_EQ(block.gpuAddress() - chunk.hardwareAddress,
                          uint64_t(block.cpuAddress() - static_cast<std::byte*>(chunk.virtualAddress)));
                std::ranges::fill(block.bytes(), pattern(block));
            } else {
                std::swap(live[random() % live.size()], live.back());
                live.pop_back();
            }
        }
        // Shrinking with blocks still live must leave them and their contents alone, which the
        // count and the patterns confirm.
        heap->shrink();
        EXPECT_EQ(heap->liveBlockCount(), live.size());
        for (const HeapAllocation& block : live) {
            ASSERT_EQ(uint64_t(std::ranges::count(block.bytes(), pattern(block))), block.size());
        }
        live.clear();
        // Nothing of a chunk is left in pieces.
        const std::vector<uint64_t> chunks = chunkSizes(*heap);
        // A request for 15/16 of a chunk, 61440 bytes of 64 KiB for example, fits only if all the
        // free pieces have joined again. Otherwise a further chunk would appear in the comparison
        // below.
        for (const uint64_t size : chunks) {
            live.push_back(heap->allocateImpl(size / 16 * 15));
        }
        EXPECT_EQ(chunkSizes(*heap), chunks);
        live.clear();
        heap->shrink();
        EXPECT_THAT(chunkSizes(*heap), ElementsAre());
    }
}

TEST_F(HeapTest, ChunksGrowToALimitAndLargeRequestsGetTheirOwn) {
    const HeapAllocation large = heaps.code.allocateImpl(100'000);
    // The 100,000 bytes and their guard are rounded up to 7 pages of 16 KiB, which is 114,688.
    EXPECT_THAT(chunkSizes(heaps.code), ElementsAre(114'688));
    EXPECT_EQ(large.resource()->label(), "ZQVHeap with guard (large)");
    EXPECT_EQ(large.gpuAddress(), large.resource()->res().hardwareAddress + 64);
    // A chunk of the code heap leaves the version alone, whereas each of the 7 indirect chunks
    // below raises it by one.
    EXPECT_EQ(version.load(), 0u);

    std::vector<HeapAllocation> live;
    while (chunkSizes(heaps.indirectGeneric).size() < 7) {
        live.push_back(heaps.indirectGeneric.allocateImpl(60'000));
    }
    EXPECT_EQ(version.load(), 7u);
    // Chunks grow fourfold up to 4 MiB, then double up to 16 MiB and stay there.
    EXPECT_THAT(chunkSizes(heaps.indirectGeneric),
                ElementsAre(64 * KiB, 256 * KiB, 1 * MiB, 4 * MiB, 8 * MiB, 16 * MiB, 16 * MiB));
}

TEST_F(HeapTest, AVastRequestPassesOverAVastChunkThatIsTooSmall) {
    // The block is freed at once but its chunk remains, so the next request finds a large empty
    // chunk that is still too small for it.
    heaps.generic.allocateImpl(33 * MiB);
    heaps.generic.allocateImpl(40 * MiB);
    EXPECT_EQ(chunkSizes(heaps.generic).size(), 2u);
}

TEST_F(HeapTest, FreedBlocksThatTouchServeALargerRequest) {
    std::vector<HeapAllocation> blocks;
    for (int i = 0; i < 4; ++i) {
        blocks.push_back(heaps.generic.allocateImpl(32));
    }
    const GpuAddress start = blocks[0].gpuAddress();
    EXPECT_EQ(start % 64, 32u);

    const test::AllocationCounter allocations;
    blocks[0] = {};
    blocks[2] = {};
    // The holes at 0 and 2 take 32 bytes each, so 33 bytes go behind the fourth block, at 4 * 64.
    EXPECT_EQ(heaps.generic.allocateImpl(33).gpuAddress(), start + 4 * 64);
    // Both holes fit, and the one freed last is used.
    EXPECT_EQ(heaps.generic.allocateImpl(32).gpuAddress(), start + 2 * 64);
    blocks[1] = {};
    // Three joined places of 64 bytes, less the 32 that lie ahead of the next block, leave 160
    // bytes.
    EXPECT_EQ(heaps.generic.allocateImpl(3 * 64 - 32).gpuAddress(), start);
    EXPECT_EQ(allocations.count(), 0u);
}

/// An application may reload its shaders for days.
TEST_F(HeapTest, ReplacingBlocksAtRandomTakesNoMoreChunks) {
    for (Heap* heap : {&heaps.generic, &heaps.code, &heaps.intersectionFunctionTables}) {
        std::mt19937 random(1);
        std::vector<HeapAllocation> live(300);
        const auto replace = [&](int count) {
            for (; count > 0; --count) {
                HeapAllocation& block = live[random() % live.size()];
                // The old block goes first, so that the new one can take its room.
                block = {};
                block = heap->allocateImpl(random() % 8000);
            }
            const std::vector<uint64_t> chunks = chunkSizes(*heap);
            return std::accumulate(chunks.begin(), chunks.end(), uint64_t{0});
        };
        // The first 20,000 replacements bring the heap to its working size. The next 280,000 may
        // add at most an eighth to that.
        const uint64_t afterTheFirst = replace(20'000);
        EXPECT_LE(replace(280'000), afterTheFirst * 9 / 8);
    }
}

TEST_F(HeapTest, FunctionTablesTakeTheirChunksAlongButForASmallOne) {
    Heap& heap = heaps.intersectionFunctionTables;
    std::vector<HeapAllocation> tables(100);
    // Two tables of 10,000 bytes do not fit into 16 KiB, so each takes a new chunk.
    std::ranges::generate(tables, [&] { return heap.allocateImpl(10'000); });
    tables.push_back(heap.allocateImpl(100'000));
    EXPECT_EQ(chunkSizes(heap).size(), 101u);
    tables.clear();
    // Nobody called shrink(): the chunks went with their tables, apart from one of 16 KiB that is
    // kept for the next request.
    EXPECT_THAT(chunkSizes(heap), ElementsAre(16 * KiB));
}

TEST_F(HeapTest, TheFunctionTableHeapNeverWritesToItsChunks) {
    const HeapAllocation table = heaps.intersectionFunctionTables.allocateImpl(100);
    heaps.intersectionFunctionTables.allocateImpl(100);
    // The first table starts 128 bytes into its chunk, so the span covers the chunk from its
    // beginning. All of it must still be zero after another block has come and gone.
    EXPECT_THAT(std::span(table.cpuAddress() - 128, 16 * KiB), testing::Each(std::byte{0}));
}

TEST_F(HeapTest, ExhaustionEndsTheProcess) {
    const HeapAllocation first = heaps.generic.allocateImpl(1);
    travikControl().fault(TravikFailure::Resource).failAlways();
    // This must fit beside the first block, since a new chunk cannot be had any more.
    const HeapAllocation second = heaps.generic.allocateImpl(60'000);
    // The 64 KiB do not fit into what is left, and the chunk wanted for them is 65536 + 4096 =
    // 69632 bytes.
    EXPECT_DEATH(heaps.generic.allocateImpl(64 * KiB),
                 "heap of size 69632, reason: failed to create TravikResourceRef");
}

TEST_F(HeapTest, ServesSeveralThreads) {
    for (Heap* heap : {&heaps.generic, &heaps.intersectionFunctionTables}) {
        test::runOnThreads(4, [&](unsigned thread) {
            for (int i = 0; i < 200; ++i) {
                // Sizes run from 4 to 9954 bytes, so there is room for the thread number even in
                // the first.
                const HeapAllocation block = heap->allocateImpl(i * 50 + 4);
                const HeapAllocation another = heap->allocateImpl(10'000);
                *block.cpuAddress<unsigned>() = thread;
                // Other threads hold blocks at this moment, and their chunks must stay.
                heap->shrink();
                EXPECT_EQ(*block.cpuAddress<unsigned>(), thread);
            }
        });
    }
}

TEST_F(HeapTest, AnInternalBufferOnlyGrowsAndTriesAgainAfterAFailure) {
    DeviceInternalBuffer internal(device);
    const Ref<ZQVBuffer> first = internal.getBufferInfo(4096);
    EXPECT_EQ(internal.getBufferInfo(1024), first);
    travikControl().fault(TravikFailure::Resource).failNth(1);
    // The failed growth returns null but is not remembered, so the same request succeeds on the
    // next line.
    EXPECT_FALSE(internal.getBufferInfo(8192));
    EXPECT_EQ(internal.getBufferInfo(8192)->res().length, 8192u);
}

}  // namespace
}  // namespace ZQV
