/*
 * Switches the device's texture index pool from plain memory to a sparse heap, and checks that
 * descriptors, growth, copies, reservations and failures come out right. The fixture passes the
 * switch a factory for the mapping queue and notes the size of each backing heap in heapTiles. The
 * tests then take ranges from the pool, which makes it map tiles, and read back through the pool
 * or at the address that the GPU would use. To find out whether a commit synchronises with the
 * mapping, an event wait is made to fail.
 */
#include "bundle/zqva_command_buffers.h"
#include "platform/nyxel/resource_list.h"
#include "platform/travik/commands/sync.h"
#include "platform/travik/memory/address_space.h"
#include "tests/support/device_fixture.h"

#include <nyxel/command_queue.h>

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using Range = Mempool::RangeAllocation;
using testing::ElementsAre;

constexpr uint32_t kTile = SparseHeap::kIndicesPerTile;
// This is 32'768 times 72, and 72 is the sum of the strides 32, 32 and 8 that seenByGpu uses for
// the three arrays.
constexpr uint64_t kTileBytes = 2'359'296;

class SparseHeapTest : public DeviceTest {
protected:
    /// Plain buffers stand in for the backing heaps, so that the test sees each one being made.
    bool switchToSparse() {
        return core.useSparseTextureHeap([this] {
            auto queue = makeRef<ZQVQ7TCommandQueue_nyqnext>();
            queue->initWithDevice(core, {}, /*isDriverInternal=*/true);
            return std::make_unique<InternalSparseQueue>(
                queue, makeRef<TravikNyxelEvent>(core.deviceRef), [this](uint64_t size) {
                    Ref<ZQVBuffer> heap =
                        ZQVBuffer::newTableBuffer(core.deviceRef, TravikResourceArgs::linear(size, 0));
                    // The counted insert appends one entry for a heap that was made and none for
                    // one that failed, so heapTiles lists successes only.
                    heapTiles.insert(heapTiles.end(), heap ? 1 : 0, size / kTileBytes);
                    return heap;
                });
        });
    }

    /// What the GPU reads at the start of that element.
    uint64_t seenByGpu(uint32_t index, TextureHeapArray array) {
        NYQResourceList list;
        std::array<Mempool::ChunkInfo, 3> chunks;
        EXPECT_TRUE(pool.addToResourceList(chunks, list) && pool.isSparse() && list.size() == 0);
        // The index is widened first, since a 32-bit product with 32 would overflow from index
        // 2^27 on.
        const GpuAddress address = chunks[array].gpuAddress + uint64_t{index} * (array == kTextureExtraWords ? 8 : 32);
        return loadUnaligned<uint64_t>(core.deviceRef.addressSpace().resolve(address).value().bytes);
    }

    void commit() { device->newCommandQueue()->commandBuffer()->commit(); }
    void commitNewer() {
        const auto commandBuffer = device->newCommandBuffer();
        commandBuffer->beginCommandBufferWithAllocator(device->newCommandAllocator().get());
        commandBuffer->endCommandBuffer();
        device->newNYQ4CommandQueue()->commit(std::array{commandBuffer.get()});
    }
    /// Whether a commit waits for an event. The wait fails, so the next commit waits again.
    static bool waits(sys::FunctionRef<void()> commit) {
        sys::FaultTrigger& wait = travikControl().fault(TravikFailure::EventWait);
        // If the trigger has gone off after the commit, the commit got as far as the wait. A
        // trigger that is still armed is cleared, or it would hit some later commit.
        wait.failNth(1);
        commit();
        const bool hasWaited = !wait.armed();
        wait.disarm();
        return hasWaited;
    }

    Mempool& pool = core.textureHeap;
    std::vector<uint64_t> heapTiles;
};

TEST_F(SparseHeapTest, DescriptorsSurviveTheSwitch) {
    const Range run(pool, 40'000);
    for (const auto array : {kTextureReadDescriptors, kTextureWriteDescriptors, kTextureExtraWords}) {
        pool.write(39'999, uint64_t{100} + array, array);
    }
    const uint32_t version = core.version.load();
    ASSERT_TRUE(switchToSparse());
    EXPECT_NE(core.version.load(), version);
    for (const auto array : {kTextureReadDescriptors, kTextureWriteDescriptors, kTextureExtraWords}) {
        EXPECT_EQ(pool.read<uint64_t>(39'999, array), 100 + array);
        EXPECT_EQ(seenByGpu(39'999, array), 100 + array);
    }
    EXPECT_EQ(seenByGpu(0, kTextureReadDescriptors), core.nullTexture.readDescriptor[0]);
}

TEST_F(SparseHeapTest, TilesAreMappedOnDemandAndTheNextCommitWaitsOnce) {
    ASSERT_TRUE(switchToSparse());
    // Ranges begin at index 1, so kTile indices end at index kTile, the first one of the second
    // tile. That takes heaps of one and two tiles and leaves one tile free.
    const Range run(pool, kTile);
    EXPECT_THAT(heapTiles, ElementsAre(1, 2));
    EXPECT_TRUE(waits([&] { commit(); }));
    // The wait above failed, so the newer queue still has to wait. The plain commit after it waits
    // successfully, and nothing is left for the last one.
    EXPECT_TRUE(waits([&] { commitNewer(); }));
    commit();
    EXPECT_FALSE(waits([&] { commit(); }));

    // The free tile is used up first. A large request gets a heap of its own, and the doubling goes on after it.
    for (const uint32_t tile : {2, 22, 23}) {
        // Three tiles exist, and tile 2 is the free one. Tile 22 needs tiles 3 to 22, hence the
        // heap of 20, and tile 23 brings the doubled heap of 4.
        Range(pool, 1, tile * kTile + 5).write(uint64_t{tile}, kTextureExtraWords);
        EXPECT_EQ(seenByGpu(tile * kTile + 5, kTextureExtraWords), tile);
    }
    EXPECT_THAT(heapTiles, ElementsAre(1, 2, 20, 4));
    EXPECT_FALSE(Range(pool, 1, 1 << 28));
}

TEST_F(SparseHeapTest, RunsAreCopiedAcrossTilesAsInPlainMemory) {
    ASSERT_TRUE(switchToSparse());
    const Range run(pool, 3 * kTile);
    std::vector<uint64_t> expected(3 * kTile);
    std::iota(expected.begin(), expected.end(), 1);
    const Mempool::Entries entries = pool.entries();
    const auto forEach = [&](auto visit) {
        for (uint32_t index = 0; index < expected.size(); ++index) {
            for (const auto array : {kTextureReadDescriptors, kTextureWriteDescriptors, kTextureExtraWords}) {
                visit(entries.element(run.first() + index, array), expected[index]);
            }
        }
    };
    // The value goes into the last eight bytes: bytes 24 to 31 of a descriptor, or the whole of an
    // extra word.
    forEach([](std::span<std::byte> element, uint64_t value) { storeUnaligned(&element.back() - 7, value); });
    std::minstd_rand random(1);
    for (int round = 0; round < 20; ++round) {
        // As count stays below 2 * kTile, room is above kTile and cannot be a zero divisor. Both
        // starts are below room, so neither run leaves the range. The runs may overlap, which is
        // why memmove is the model.
        const uint32_t count = random() % (2 * kTile), room = 3 * kTile - count;
        const uint32_t from = random() % room, to = random() % room;
        entries.copyRun(run.first() + from, run.first() + to, count);
        std::memmove(&expected[to], &expected[from], count * sizeof(uint64_t));
    }
    size_t wrong = 0;
    forEach([&](std::span<std::byte> element, uint64_t value) {
        wrong += loadUnaligned<uint64_t>(&element.back() - 7) != value;
    });
    EXPECT_EQ(wrong, 0u);
}

TEST_F(SparseHeapTest, ReservationBacksItsHighestIndex) {
    ASSERT_TRUE(switchToSparse());
    // Counted from 1, kTile reserved indices reach index kTile, which already lies in the second
    // tile.
    device->reserveResourceIndicesForResourceType(NYQResourceType::Texture, std::array<uint64_t, 1>{kTile});
    EXPECT_TRUE(pool.entries().contains(kTile));
}

TEST_F(SparseHeapTest, AFailureAnywhereLeavesThePoolUsable) {
    sys::FaultTrigger& resources = travikControl().fault(TravikFailure::Resource);
    // Failing the first resource and then the second stops the switch at two different points, and
    // the pool must stay plain after both.
    for (const uint64_t nth : {1, 2}) {
        resources.failNth(nth);
        EXPECT_FALSE(switchToSparse() || pool.isSparse());
        device->newCommandQueue()->commandBuffer()->commit();
    }
    ASSERT_TRUE(switchToSparse());
    for (sys::FaultTrigger* fault : {&resources, &travikControl().fault(TravikFailure::GroupUpdate)}) {
        fault->failNth(1);
        // The request reaches into a second tile, so it needs a new heap and a new mapping, and
        // either can fail.
        EXPECT_FALSE(Range(pool, kTile));
    }
    // Starting at 1 again shows that the failed requests have kept no indices.
    EXPECT_EQ(Range(pool, kTile).first(), 1u);
}

}  // namespace
}  // namespace ZQV
