#include "memory/zqva_family_heap.h"
#include "memory/zqva_family_sparse_heap.h"
#include "platform/travik/control.h"
#include "platform/travik/memory/address_space.h"
#include "tests/support/process.h"
#include "tests/support/signpost_switch.h"
#include "tests/support/texture_fixture.h"
#include "tests/support/walk_seeds.h"

#include <nyxel/acceleration_structure_descriptor.h>

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using Heaps = TextureTest;

const NYQTextureDescriptor kTexture{.width = 64, .height = 64};

TEST_F(Heaps, AutomaticHeapPlacesResourcesApartUntilItIsFull) {
    const NYQSizeAndAlign need = device->heapTextureSizeAndAlignWithDescriptor(kTexture);
    EXPECT_EQ(need, (NYQSizeAndAlign{16384 + 128, 128}));
    const auto heap = device->newHeapWithDescriptor({40000, NYQHeapType::Automatic, NYQResourceStorageModeShared});
    EXPECT_EQ(heap->size(), 49152u);
    const auto buffer = heap->newBufferWithDescriptor({.length = 100, .alignment = 1024});
    auto first = heap->newTextureWithDescriptor(kTexture), second = heap->newTextureWithDescriptor(kTexture);
    EXPECT_FALSE(heap->newTextureWithDescriptor(kTexture) || heap->newTextureWithDescriptor(kTexture, 0) ||
                 heap->newBufferWithLength(1, 0, 0));

    const PixelBytes pixels = fillLevel(first);
    std::memset(impl(second).cpuAddress(), 0, need.size);
    std::memset(buffer->contents(), 0, 100);
    EXPECT_EQ(readLevel(first), pixels);
    EXPECT_EQ(first->heap(), heap);
    second.reset();
    EXPECT_TRUE(heap->newTextureWithDescriptor(kTexture));
}

TEST_F(Heaps, PlacementHeapTakesTheCallersOffsets) {
    const SignpostRecorder signposts;
    auto heap = device->newHeapWithDescriptor({1, NYQHeapType::Placement, 0x1000222, NYQSparsePageSize::Size64K});
    const TravikResourceArgs& args = staticRefCast<ZQVQ7TFamilyHeap>(heap)->backing().resourceArgs();
    EXPECT_EQ(std::tuple(heap->resourceOptions(), args.cacheFlags, args.requestedSize, args.pageSize, args.size),
              std::tuple(0x1000221u, 1024u, 1u, 65536u, 65536u));
    EXPECT_EQ(impl(heap->newTextureWithDescriptor(kTexture, 256)).gpuAddress(),
              heap->newBufferWithLength(16, 0, 256)->gpuAddress());
    EXPECT_FALSE(heap->newTextureWithDescriptor(kTexture) || heap->newTextureWithDescriptor(kTexture, 64) ||
                 heap->newTextureWithDescriptor(kTexture, 49152));
    EXPECT_TRUE(core.telemetry.usage().has(Usage::PlacementHeaps) && core.telemetry.usage().has(Usage::TrackedHeaps));

    heap->backingResource()->emitResourceInfoTraceEvent();
    heap.reset();
    std::string actions;
    for (const auto& event : signposts.signposts("Nyxel Heap Resource")) {
        actions += event.message;
    }
    EXPECT_THAT(actions, testing::ContainsRegex("Size=65536.*Action=Create.*Action=Echo.*Action=Destroy"));
}

class RandomPlacement : public TextureTest {
protected:
    struct Piece {
        NYQSizeAndAlign need{};  ///< By the device's word. All 0 for what cannot be made.
        Ref<NYQResource> resource;
        uint64_t offset = 0;
    };

    /// Makes a resource of any kind, with or without an offset.
    Piece make(test::Dice& dice, NYQHeap& heap, auto... offset) {
        Piece piece;
        const uint64_t length = dice.upTo(20000);
        dice.choose(
            [&] {
                piece = {device->heapBufferSizeAndAlignWithLength(length, 0),
                         heap.newBufferWithLength(length, NYQResourceStorageModeShared, offset...)};
            },
            [&] {
                const uint64_t alignment = bit(dice.below(14));
                piece = {{length, std::max(alignment, ZQVBuffer::kMinimumAlignment)},
                         heap.newBufferWithDescriptor({.length = length, .alignment = alignment}, offset...)};
            },
            [&] {
                const NYQTextureDescriptor descriptor = randomTexture(dice);
                piece = {device->heapTextureSizeAndAlignWithDescriptor(descriptor),
                         heap.newTextureWithDescriptor(descriptor, offset...)};
            },
            [&] {
                const bool isPrivate = heap.storageMode() == NYQStorageMode::Private;
                const std::optional<uint64_t> place(offset...);
                NYQInstanceAccelerationStructureDescriptor instances;
                instances.instanceCount = dice.upTo(32);
                piece = dice.flip() ? Piece{device->heapAccelerationStructureSizeAndAlignWithSize(length),
                                            heap.newAccelerationStructureWithSize(length, place)}
                                    : Piece{device->heapAccelerationStructureSizeAndAlignWithDescriptor(instances),
                                            heap.newAccelerationStructureWithDescriptor(instances, place)};
                piece.need = isPrivate ? piece.need : NYQSizeAndAlign();
            });
        return piece;
    }

    static void write(test::Dice& dice, const Ref<NYQResource>& resource) {
        if (resource->res().kind == TravikResourceKind::Texture) {
            const auto texture = staticRefCast<NYQTexture>(resource);
            fillLevel(texture, dice.below(texture->mipmapLevelCount()), dice.below(texture->descriptor().sliceCount()));
        } else if (resource->res().kind == TravikResourceKind::Buffer) {
            const auto buffer = staticRefCast<NYQBuffer>(resource);
            std::memset(buffer->contents(), int(dice.below(256)), buffer->length());
        }
    }
};

TEST_F(RandomPlacement, GivesEachResourceItsOwnMemoryAndLeavesItAlone) {
    for (const uint32_t seed : test::walkSeeds(1, 12)) {
        SCOPED_TRACE(testing::Message() << "WALK_SEED=" << seed);
        test::Dice dice(seed);
        const bool isAutomatic = seed % 2 != 0;
        const auto heap = device->newHeapWithDescriptor(
            {256 * KiB, isAutomatic ? NYQHeapType::Automatic : NYQHeapType::Placement,
             seed % 4 < 2 ? NYQResourceStorageModeShared : NYQResourceStorageModePrivate});
        const TravikResourceRecord& record = TravikRecordOf(*heap->backingResource());
        const std::span memory(record.allocation()->memory()->bytes(), heap->size());
        std::vector<Piece> live;
        for (int step = 0; step < 60; ++step) {
            while (!live.empty() && dice.oneIn(3)) {
                std::swap(dice.pickFrom(live), live.back());
                live.pop_back();
            }
            uint64_t used = 0;
            std::ranges::for_each(live, [&](const Piece& piece) { used += piece.need.size; });
            ASSERT_EQ(heap->usedSize(), isAutomatic ? used : 0);
            const std::vector before(memory.begin(), memory.end());
            const auto isAsBefore = [&](uint64_t start, uint64_t end) {
                return std::equal(before.begin() + start, before.begin() + end, memory.begin() + start);
            };
            const uint64_t offset = dice.pick({64, 256, 16384}) * dice.below(64);
            std::array<uint64_t, 15> available;
            for (uint32_t log2 = 0; log2 < available.size(); ++log2) {
                available[log2] = heap->maxAvailableSizeWithAlignment(bit(log2));
            }
            Piece piece = isAutomatic ? make(dice, *heap) : make(dice, *heap, offset);
            const auto [size, align] = piece.need;
            const bool fits = isAutomatic ? size <= available[ceilLog2(align)]
                                          : offset % std::max(align, 1ul) == 0 && offset + size <= heap->size();
            // What the heap calls available has the alignment of a buffer.
            if (!isAutomatic || fits || align >= ZQVBuffer::kMinimumAlignment) {
                ASSERT_EQ(piece.resource != nullptr, size != 0 && fits) << size << " at " << offset;
            }
            ASSERT_TRUE(isAsBefore(0, heap->size()));
            if (!piece.resource) {
                continue;
            }
            piece.offset = piece.resource->res().hardwareAddress - record.hardwareAddress;
            ASSERT_TRUE(isAligned(piece.offset, align) && rangeFits(piece.offset, size, heap->size()));
            for (const Piece& other : live) {
                ASSERT_TRUE(!isAutomatic || piece.offset >= other.offset + other.need.size ||
                            other.offset >= piece.offset + size);
            }
            ASSERT_TRUE(isAutomatic || piece.offset == offset);
            if (heap->storageMode() == NYQStorageMode::Shared) {
                write(dice, piece.resource);
                ASSERT_TRUE(isAsBefore(0, piece.offset) && isAsBefore(piece.offset + size, heap->size()));
            }
            live.push_back(std::move(piece));
        }
    }
}

TEST_F(Heaps, HoldAllThatTheirSizeIsTheSumOf) {
    std::vector<Ref<NYQTexture>> textures(200);
    const uint64_t size = textures.size() * device->heapTextureSizeAndAlignWithDescriptor(kTexture).size;
    const auto heap = device->newHeapWithDescriptor({.size = size});
    std::ranges::generate(textures, [&] { return heap->newTextureWithDescriptor(kTexture); });
    EXPECT_TRUE(textures.back());
}

TEST_F(Heaps, GiveABufferOfTheSizeThatTheyCallAvailable) {
    const auto heap = device->newHeapWithDescriptor({.size = 65536, .type = NYQHeapType::Automatic});
    const auto first = heap->newBufferWithLength(100, NYQResourceStorageModePrivate);
    const uint64_t available = heap->maxAvailableSizeWithAlignment(1);
    EXPECT_EQ(available, 65536u - 256);
    EXPECT_TRUE(heap->newBufferWithLength(available, NYQResourceStorageModePrivate));
}

TEST_F(Heaps, AlignABufferThatCouldTakeThePlaceOfTheLast) {
    const auto heap = device->newHeapWithDescriptor({.size = 65536, .type = NYQHeapType::Automatic});
    const auto first = heap->newBufferWithLength(100, NYQResourceStorageModePrivate);
    for (const uint64_t alignment : {256, 4096, 16384}) {
        const auto buffer = heap->newBufferWithDescriptor({.length = 4096, .alignment = alignment});
        ASSERT_TRUE(buffer);
        EXPECT_EQ(buffer->gpuAddress() % alignment, 0u);
    }
}

TEST_F(Heaps, StayWholeWhileWhatFillsHalfOfThemIsReplacedAtRandom) {
    using Make = Ref<NYQResource> (*)(test::Dice&, NYQHeap&);
    const auto square = [](uint64_t side) { return plainTexture(NYQPixelFormat::RGBA8, side, side); };
    static const NYQTextureDescriptor kTile = square(512), kLarge = square(2048);
    const std::pair<const char*, Make> cases[] = {
        {"map tiles",
         [](test::Dice&, NYQHeap& heap) -> Ref<NYQResource> { return heap.newTextureWithDescriptor(kTile); }},
        {"mixed buffers",
         [](test::Dice& dice, NYQHeap& heap) -> Ref<NYQResource> {
             return heap.newBufferWithLength(dice.upTo(MiB), NYQResourceStorageModePrivate);
         }},
    };
    for (const auto& [name, newResource] : cases) {
        SCOPED_TRACE(name);
        test::Dice dice(1);
        const auto heap = device->newHeapWithDescriptor({.size = 256 * MiB});
        std::vector<Ref<NYQResource>> live;
        while (heap->usedSize() < 129 * MiB) {
            live.push_back(newResource(dice, *heap));
            ASSERT_TRUE(live.back());
        }
        for (int step = 0; step < 30000; ++step) {
            Ref<NYQResource>& replaced = dice.pickFrom(live);
            replaced.reset();
            replaced = newResource(dice, *heap);
            if (step % 300 == 0) {
                ASSERT_TRUE(heap->newTextureWithDescriptor(kLarge));
                ASSERT_GT(heap->maxAvailableSizeWithAlignment(1), (heap->size() - heap->usedSize()) / 2);
            }
        }
    }
}

TEST_F(Heaps, GrowWholeAgainAfterTheyWereFull) {
    const auto tiles = [](uint64_t count) { return plainTexture(NYQPixelFormat::RGBA8, 512 * count, 512 * count); };
    const auto heap = device->newHeapWithDescriptor({.size = 128 * MiB});
    test::Dice dice(1);
    std::vector<Ref<NYQTexture>> live;
    while (const Ref<NYQTexture> texture = heap->newTextureWithDescriptor(tiles(1))) {
        live.push_back(texture);
    }
    std::ranges::shuffle(live, std::mt19937(1));
    live.resize(live.size() / 2);
    EXPECT_FALSE(heap->newTextureWithDescriptor(tiles(4)));
    for (int step = 0; step < 10000; ++step) {
        Ref<NYQTexture>& replaced = dice.pickFrom(live);
        replaced.reset();
        replaced = heap->newTextureWithDescriptor(tiles(1));
    }
    EXPECT_TRUE(heap->newTextureWithDescriptor(tiles(4)));
}

/// A heap that is nearly full may refuse a thread while others free room, but none of the room is lost.
TEST_F(Heaps, ThreadsLoseNoRoom) {
    constexpr uint64_t kSize = 4096;
    const auto heap = device->newHeapWithDescriptor({.size = 64 * kSize});
    const auto newBuffer = [&] { return heap->newBufferWithLength(kSize, NYQResourceStorageModePrivate); };
    std::mutex lock;
    std::vector<Ref<NYQBuffer>> live;
    std::atomic<int> free = 64;
    test::runOnThreads(8, [&](unsigned) {
        for (int step = 0; step < 5000; ++step) {
            if (int room = free; room != 0 && free.compare_exchange_strong(room, room - 1)) {
                if (Ref<NYQBuffer> buffer = newBuffer()) {
                    const std::lock_guard guard(lock);
                    live.push_back(std::move(buffer));
                } else {
                    ++free;
                }
            } else if (std::unique_lock guard(lock); !live.empty()) {
                Ref<NYQBuffer> buffer = std::move(live.back());
                live.pop_back();
                guard.unlock();
                buffer.reset();
                ++free;
            }
        }
    });
    EXPECT_EQ(heap->usedSize(), live.size() * kSize);
    while (live.size() < 64) {
        live.push_back(newBuffer());
        ASSERT_TRUE(live.back());
    }
}

TEST_F(Heaps, ChangeTheirPurgeableStateAsResourcesDo) {
    const auto check = [](const auto& object) {
        using enum NYQPurgeableState;
        EXPECT_EQ(object->setPurgeableState(Volatile), NonVolatile);
        EXPECT_EQ(object->setPurgeableState(KeepCurrent), Volatile);
        EXPECT_EQ(object->setPurgeableState(NonVolatile), Volatile);
    };
    for (const auto type : {NYQHeapType::Automatic, NYQHeapType::Placement, NYQHeapType::Sparse}) {
        check(device->newHeapWithDescriptor({.size = 1 * MiB, .type = type}));
    }
    check(device->newBufferWithLength(100));
    check(device->newTextureWithDescriptor(kTexture));
}

TEST_F(Heaps, SparseHeapQueuesItsPages) {
    const auto heap = staticRefCast<ZQVQ7TFamilySparseHeap>(device->newHeapWithDescriptor(
        {500000, NYQHeapType::Sparse, NYQResourceStorageModePrivate, NYQSparsePageSize::Size64K}));
    auto* words = static_cast<uint32_t*>(heap->sparseQueueResource().contents());
    const auto first = static_cast<uint32_t>(alignUp(heap->sparsePagesResource().gpuAddress(), 65536) >> 14);
    // Eight pages do not fill the ring, or it would look empty.
    EXPECT_THAT(std::vector(words, words + 12),
                testing::ElementsAre(0, 8, 16, first, first + 4, first + 8, first + 12, first + 16, first + 20,
                                     first + 24, first + 28, 0));
    EXPECT_EQ(std::pair(heap->usedSize(), heap->currentAllocatedSize()), std::pair(0ul, 8 * 65536ul));
    words[0] = 14;
    words[1] = 4;
    EXPECT_EQ(heap->usedSize(), 131072u);

    for (const uint64_t buffer : {1, 2}) {
        travikControl().fault(TravikFailure::Resource).failNth(buffer);
        EXPECT_FALSE(device->newHeapWithDescriptor({MiB, NYQHeapType::Sparse}));
    }
    EXPECT_FALSE(device->newHeapWithDescriptor({bit(45), NYQHeapType::Sparse}));
}

TEST_F(Heaps, SparseHeapAndItsTexturesGoInEitherOrder) {
    auto heap = device->newHeapWithDescriptor({MiB, NYQHeapType::Sparse});
    const auto resourceCount = [&] {
        int count = 0;
        heap->forEachResource([&](NYQResource&) { ++count; });
        return count;
    };
    auto early = heap->newTextureWithDescriptor(kTexture);
    const auto view = heap->newTextureWithDescriptor(kTexture)->newTextureViewWithDescriptor({NYQPixelFormat::BGRA8});
    EXPECT_EQ(resourceCount(), 4);
    early.reset();
    EXPECT_EQ(resourceCount(), 3);
    EXPECT_EQ(view->heap(), heap);
    EXPECT_EQ(TextureResidency::of(*view)->auxiliaryResources[0], heap->backingResource());

    heap.reset();
    EXPECT_FALSE(view->heap());
    EXPECT_EQ(TextureResidency::of(*view)->auxiliaryResources[1], nullptr);
}

TEST_F(Heaps, SparseHeapNeverHandsOutATextureThatAnotherThreadIsReleasing) {
    const auto heap = device->newHeapWithDescriptor({MiB, NYQHeapType::Sparse});
    test::runOnThreads(4, [&](unsigned thread) {
        for (int round = 0; round < 500; ++round) {
            if (thread % 2 == 0) {
                EXPECT_TRUE(heap->newTextureWithDescriptor(kTexture));
            } else {
                std::vector<Ref<NYQResource>> held;
                heap->forEachResource([&](NYQResource& resource) { held.emplace_back(&resource); });
                EXPECT_GE(held.size(), 2u);
            }
        }
    });
}

}  // namespace
}  // namespace ZQV
