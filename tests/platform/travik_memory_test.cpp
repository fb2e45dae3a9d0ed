/*
 * Checks how GPU addresses are handed out, resolved to host bytes and taken back, and how the host
 * memory behind them is mapped, zeroed, reused and returned. Tests on the fixture go through a
 * device: they make a buffer, resolve its GPU address through the device's address space and
 * compare the result with what the buffer shows the CPU. The others call the range allocator, the
 * mapping functions or the page scan directly. Much hangs on lifetimes, because dropping the last
 * reference is what frees an address, so many tests let a temporary go at the end of its statement
 * on purpose.
 */
#include "platform/system/clock.h"
#include "platform/system/hold_counts.h"
#include "platform/travik/control.h"
#include "platform/travik/device.h"
#include "platform/travik/memory/address_space.h"
#include "platform/travik/memory/arena.h"
#include "platform/travik/memory/mapped_memory.h"
#include "platform/travik/memory/storage.h"
#include "platform/travik/memory/touched_pages.h"
#include "support/zqvs_math.h"
#include "tests/support/dice.h"
#include "tests/support/process.h"

#include <gmock/gmock.h>

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cstring>
#include <random>

namespace nyxel {
namespace {

using ZQV::GiB;

class TravikMemoryTest : public testing::Test {
protected:
    // Gives null when initialisation is refused, so a test can check a refusal with EXPECT_FALSE.
    // The buffer that failed goes with the local reference.
    Ref<TravikNyxelBuffer> newBuffer(const TravikMemoryRequest& request, const TravikResourceArgs& args = {}) {
        auto buffer = makeRef<TravikNyxelBuffer>();
        return buffer->initWithDevice(device, request.size, request, args) ? buffer : nullptr;
    }

    // Null means that the address space finds no range there, as behind a resource's end, after
    // its release or in an unmapped sparse page.
    void* bytesAt(uint64_t gpuAddress) const {
        const auto range = device.addressSpace().resolve(gpuAddress);
        return range ? range->bytes : nullptr;
    }

    static uint8_t* contents(const Ref<TravikNyxelBuffer>& buffer) { return static_cast<uint8_t*>(buffer->contents()); }

    TravikDevice device;
};

TEST_F(TravikMemoryTest, AnAddressResolvesExactlyWhileItsResourceLives) {
    for (const uint64_t size : {100u, 5'000'000u}) {
        auto buffer = newBuffer({.size = size});
        const uint64_t address = buffer->gpuAddress();
        EXPECT_THAT(address, testing::AllOf(testing::Ge(128 * GiB), testing::Lt(1024 * GiB)));
        // GPU and host address must have the same offset within a page, so that whole pages of one
        // can stand for whole pages of the other.
        EXPECT_EQ(address % kTravikPageSize, reinterpret_cast<uintptr_t>(buffer->contents()) % kTravikPageSize);
        // The end is exact to the byte: of 100 bytes, address + 99 resolves and address + 100 does
        // not, with no rounding up to a page.
        EXPECT_EQ(bytesAt(address + size - 1), contents(buffer) + size - 1);
        EXPECT_EQ(contents(buffer)[size - 1], 0);
        EXPECT_EQ(bytesAt(address + size), nullptr);
        buffer.reset();
        EXPECT_EQ(bytesAt(address), nullptr);
    }
}

TEST_F(TravikMemoryTest, PlacesAperturePinnedAndPrivateMemory) {
    const auto code = newBuffer({.size = 64}, {.placementFlags = TravikResourceArgs::kInAperture});
    EXPECT_LT(code->gpuAddress(), 4 * GiB);
    // Memory in the aperture can be reached by two addresses, its own below 4 GiB and one 64 GiB
    // higher, and both lead to the same bytes.
    EXPECT_EQ(bytesAt(code->gpuAddress() + 64 * GiB), code->contents());

    // 20000 bytes are 0x4E20, so the buffer reaches past 0x7000004000 and a second pin there must
    // fail. 0x7000008000 lies behind its last page and is free.
    const auto pinned = newBuffer({.size = 20000, .gpuAddress = 0x7000000000});
    EXPECT_EQ(pinned->gpuAddress(), 0x7000000000u);
    EXPECT_FALSE(newBuffer({.size = 1, .gpuAddress = 0x7000004000}));
    EXPECT_TRUE(newBuffer({.size = 1, .gpuAddress = 0x7000008000}));

    // Private memory has no pointer for the CPU unless the CPU-mapped option is given as well.
    EXPECT_EQ(newBuffer({.size = 64, .options = NYQResourceStorageModePrivate})->contents(), nullptr);
    EXPECT_NE(newBuffer({.size = 64, .options = NYQResourceStorageModePrivate | NYQResourceCPUMapped})->contents(),
              nullptr);
    // Rounded up to whole pages this size would wrap around to 0, so it has to be refused before
    // such a sum can pass for a small request.
    EXPECT_FALSE(newBuffer({.size = UINT64_MAX}));
}

// One thread pins and frees the same address in each round while the other frees unrelated
// aperture allocations. A pin fails if the address is not free again by the time the last
// reference has gone, whatever the other thread is doing.
TEST_F(TravikMemoryTest, AnAddressCanBePinnedAgainWhileAnotherThreadFreesOthers) {
    constexpr int kRounds = 10000;
    TravikAddressSpace& space = device.addressSpace();
    std::mutex lock;
    std::vector<Ref<TravikAllocation>> passedOn;
    std::atomic<int> round = 0;
    test::runOnThreads(2, [&](unsigned thread) {
        // The test of the thread number in the condition makes this loop the first thread's alone.
        // It also counts the rounds, which ends the other thread's loop.
        for (; thread == 0 && round < kRounds; ++round) {
            EXPECT_TRUE(space.allocate(1, nullptr, {.pinnedAddress = 0x7000000000}));
            const std::lock_guard guard(lock);
            passedOn.push_back(space.allocate(1, nullptr, {.inAperture = true}));
        }
        while (thread == 1 && round < kRounds) {
            // Declared before the guard and so destroyed after it: the allocations are freed with
            // the lock already released, at the same time as the first thread pins its address.
            std::vector<Ref<TravikAllocation>> taken;
            const std::lock_guard guard(lock);
            taken.swap(passedOn);
        }
    });
}

// Each allocation goes at the end of its loop pass, so its identifier could be given out again at
// once. 4 threads with 5000 allocations each must still see 20000 different ones.
TEST_F(TravikMemoryTest, ThreadsGetNewIdentifiers) {
    constexpr unsigned kThreads = 4;
    TravikAddressSpace& space = device.addressSpace();
    std::array<std::set<uint32_t>, kThreads> identifiers;
    test::runOnThreads(kThreads, [&](unsigned thread) {
        for (int i = 0; i < 5000; ++i) {
            const auto allocation = space.allocate(1, nullptr, {});
            identifiers[thread].insert(allocation->resourceID());
        }
    });
    // A merge leaves behind what the target already holds, so an identifier that two threads have
    // both seen makes the final count too small, as does one repeated within a thread.
    std::ranges::for_each(identifiers, [&](auto& each) { identifiers[0].merge(each); });
    EXPECT_EQ(identifiers[0].size(), kThreads * 5000u);
}

TEST_F(TravikMemoryTest, AnIdentifierComesBackOnlyAfterAWhile) {
    std::set<uint32_t> identifiers;
    for (int i = 0; i < 30'000; ++i) {
        identifiers.insert(device.addressSpace().allocate(1, nullptr, {})->resourceID());
    }
    EXPECT_EQ(identifiers.size(), 30'000u);
}

// The sizes run from 0 to 15 MiB and each allocation is freed at once. Afterwards a single piece
// of nearly the whole range from 128 GiB to 1024 GiB, which is 896 GiB, must fit, and that needs
// the freed parts to have joined again.
TEST_F(TravikMemoryTest, NoAddressIsLostNorTakenTwice) {
    TravikAddressSpace& space = device.addressSpace();
    for (uint64_t i = 0; i < 1000; ++i) {
        space.allocate(i % 16 * ZQV::MiB, nullptr, {});
    }
    const auto all = space.allocate(896 * GiB - kTravikPageSize, nullptr, {});
    EXPECT_TRUE(all);
    // With the large piece alive even one byte must be refused, or an address would be given out
    // twice.
    EXPECT_FALSE(space.allocate(1, nullptr, {}));
}

/// After days, small resources that have stayed lie all over the addresses.
TEST_F(TravikMemoryTest, ScatteredSmallAllocationsLeaveRoomForLargeOnes) {
    TravikAddressSpace& space = device.addressSpace();
    // Each case says how many rounds pass between small allocations that stay, and how large a
    // piece must still fit. A frequency of 12 keeps 6667 of them, a frequency of 1 all 80000.
    for (const auto& [isInAperture, frequency, most] :
         {std::tuple(false, 12, 64 * GiB), {false, 1, 64 * GiB}, {true, 12, 3 * GiB}}) {
        const TravikAddressSpace::Placement placement{.inAperture = isInAperture};
        std::vector<Ref<TravikAllocation>> small;
        for (int i = 0; i < 80'000; ++i) {
            // Freed at once, but it comes before each small one: 80000 times 15 MiB is about 1172
            // GiB, more than the 896 GiB there are. An allocator that just moved on would strew
            // the small ones over the whole range.
            space.allocate(15 * ZQV::MiB, nullptr, placement);
            if (i % frequency == 0) {
                small.push_back(space.allocate(100, nullptr, placement));
            }
        }
        EXPECT_TRUE(space.allocate(most, nullptr, placement)) << isInAperture << frequency;
    }
}

/// A plain map of what is taken tells where there must be room.
TEST(RangeAllocator, FindsRoomWhereverThereIsSome) {
    // The model has one flag for each of the places 1000 to 1599, with index 0 for place 1000.
    // Since 1000 is no multiple of 16 or 32, alignment has to be reckoned from the address and not
    // from the start of the range.
    constexpr uint64_t kStart = 1000, kSize = 600;
    using enum RangeAllocator::Packing;
    // Addresses, sizes and alignments are all multiplied by the unit, so one model of 600 places
    // serves ranges of different granularity. The spare is the number of places at the start that
    // are held back.
    for (const auto& [packing, spare, unit] :
         {std::tuple(Loose, 0, 1), {Loose, 200, 1}, {Tight, 0, 1}, {Tight, 0, 64}, {Loose, 0, 4096}}) {
        RangeAllocator range(kStart * unit, (kStart + kSize) * unit, packing, spare * unit);
        std::vector<bool> taken(kSize);
        // Each place must change its state, so an overlap or a piece freed twice fails here, and
        // at() throws for a place outside the range. A failed assertion leaves just this lambda,
        // not the test.
        const auto mark = [&](uint64_t start, uint64_t size, bool isTaken) {
            for (uint64_t place = start - kStart; place < start - kStart + size; ++place) {
                ASSERT_NE(taken.at(place), isTaken);
                taken[place] = isTaken;
            }
        };
        // Tries every aligned start and measures the free run from there. For alignment 16 the
        // first start is 1008, index 8, and in an empty range the answer is 592, not 600. A start
        // that is taken counts as 0.
        const auto largestPiece = [&](uint64_t alignment, uint64_t from) {
            uint64_t largest = 0;
            for (uint64_t first = ZQV::roundUp(kStart + from, alignment) - kStart; first < kSize; first += alignment) {
                const auto end = std::find(taken.begin() + first, taken.end(), true);
                largest = std::max<uint64_t>(largest, end - taken.begin() - first);
            }
            return largest;
        };
        test::Dice dice(1);
        std::vector<std::pair<uint64_t, uint64_t>> pieces;
        for (int step = 0; step < 20'000; ++step) {
            // The bound on the size changes every 500 steps, so larger pieces have to find room
            // among the gaps that smaller ones have left.
            const uint64_t size = dice.upTo(step % 1000 < 500 ? 10 : 60);
            const uint64_t alignment = uint64_t{1} << dice.below(6);
            const uint64_t largest = largestPiece(alignment, 0);
            // The largest piece that can be had without touching the spare; without a spare it is
            // the same as the largest of all.
            const uint64_t behindSpare = spare == 0 ? largest : largestPiece(alignment, spare);
            ASSERT_EQ(range.largestFreePiece(alignment * unit), largest * unit);
            const std::optional<uint64_t> address = range.allocate(size * unit, alignment * unit);
            // It must succeed exactly when the model has room, so a needless refusal is as much a
            // failure as an overlap.
            ASSERT_EQ(address.has_value(), size <= largest);
            if (address) {
                const uint64_t start = *address / unit;
                ASSERT_EQ(*address % (alignment * unit), 0u);
                // Two comparisons given to the macro as its two arguments: whether the piece
                // starts below kStart + spare, and whether its size exceeds behindSpare. With a
                // spare of 200, a start below 1200 is right just when nothing from 1200 on was
                // large enough.
                ASSERT_EQ(start<kStart + spare, size> behindSpare) << "The spare is for what fits nowhere else";
                mark(start, size, true);
                pieces.emplace_back(start, size);
            }
            while (!pieces.empty() && dice.below(2) == 0) {
                // The chosen piece is swapped to the back so that it can be popped without moving
                // the others.
                std::swap(dice.pickFrom(pieces), pieces.back());
                const auto [freed, freedSize] = pieces.back();
                range.free(freed * unit, freedSize * unit);
                mark(freed, freedSize, false);
                pieces.pop_back();
            }
        }
    }
}

// The pattern reaches the first byte, but the last one is still 0: writing all of it would make
// the host supply a whole GiB for memory that may hardly be used.
TEST_F(TravikMemoryTest, ThePatternDoesNotTouchAllOfAVastResource) {
    const auto vast = newBuffer({.size = 1 * GiB, .patterned = true});
    EXPECT_EQ(contents(vast)[0], kTravikFreshMemoryPattern);
    EXPECT_EQ(contents(vast)[1 * GiB - 1], 0);
}

TEST_F(TravikMemoryTest, LargeMemoryIsZeroedWhoeverHadItBefore) {
    travikControl().fillFreshMemory = false;
    for (const uint64_t size : {700'000, 3'000'000, 20'000'000}) {
        const std::vector<uint8_t> zeros(size);
        // The second pass may get the memory that the first has left dirty, and the third follows
        // a purge. All three must read as zeros.
        for (const bool purges : {false, true, false}) {
            auto buffer = newBuffer({.size = size});
            ASSERT_EQ(std::memcmp(contents(buffer), zeros.data(), size), 0);
            // Writes at steps of a fiftieth, 14000 bytes for the smallest size, leave dirty and
            // untouched pages side by side, and the last byte covers the end.
            for (uint64_t written = 0; written < size; written += size / 50) {
                contents(buffer)[written] = 1;
            }
            contents(buffer)[size - 1] = 1;
            buffer.reset();
            if (purges) {
                device.purge();
            }
        }
    }
}

/// Applications may make their render targets anew for each frame, or upload through new buffers.
TEST_F(TravikMemoryTest, LargeMemoryOfAboutTheSameSizeIsNotTakenFromTheHostAgain) {
    travikControl().fillFreshMemory = false;
    TravikMapMemory(uint64_t{1} << 60);  // The host may once have had none to give.
    // Counts the minor page faults of this thread while each byte is written, which shows how many
    // pages the kernel had to supply. The buffer is freed on return and is there for the next
    // call.
    const auto pagesTaken = [&](uint64_t size) {
        rusage before{};
        getrusage(RUSAGE_THREAD, &before);
        const auto buffer = newBuffer({.size = size});
        std::memset(contents(buffer), 1, size);
        rusage after{};
        getrusage(RUSAGE_THREAD, &after);
        return after.ru_minflt - before.ru_minflt;
    };
    for (const uint64_t size : {900'000, 1'900'000, 9'000'000, 35'000'000}) {
        pagesTaken(size);
        // The second buffer is 2% smaller, 882000 bytes after 900000, so reuse must not depend on
        // an equal size. In pages of 4 KiB fresh memory of that size would take some 216 faults.
        EXPECT_LT(pagesTaken(size - size / 50), 16) << size;
    }
}

/// Whether the first page has memory of the host's.
bool isResident(const TravikMapping& mapping) {
    unsigned char state = 0;
    // A mapping that is gone makes mincore fail and counts as not resident. That lets the tests
    // ask about memory they have already handed back, since the address is not read through.
    return mincore(mapping.memory, 1, &state) == 0 && (state & 1) != 0;
}

/// An application that has loaded a level goes on with a buffer now and then.
TEST(TravikMemoryLife, WhatABurstHasLeftGoesBackToTheHostThoughSomeOfItIsUsedAgain) {
    for (const uint64_t size : {16 * ZQV::KiB, ZQV::MiB}) {
        const auto use = [&](TravikMapping& mapping) {
            mapping = TravikMapMemory(size);
            static_cast<uint8_t*>(mapping.memory)[0] = 1;
        };
        std::array<TravikMapping, 8> burst;
        std::ranges::for_each(burst, use);
        std::ranges::for_each(burst, TravikUnmapMemory);
        for (int trim = 0; trim < 2; ++trim) {
            // One mapping is live at a time, so a single piece can serve all 20 uses, and the
            // other seven of the burst are what the trims must give back.
            for (int i = 0; i < 20; ++i) {
                TravikMapping again;
                use(again);
                TravikUnmapMemory(again);
            }
            TravikTrimMappedMemory(false);
        }
        // Exactly one stays: none would mean that memory in regular use is fetched anew, more
        // would mean that the burst is kept.
        EXPECT_EQ(std::ranges::count_if(burst, isResident), 1) << size;
    }
}

/// An application leaves a level with many textures.
TEST(TravikMemoryLife, OfMuchLargeMemoryMostGoesBackAtOnce) {
    constexpr uint64_t kSize = 4 * ZQV::MiB;
    std::array<TravikMapping, 24> textures;
    for (TravikMapping& texture : textures) {
        texture = TravikMapMemory(kSize);
        std::memset(texture.memory, 1, kSize);
    }
    std::ranges::for_each(textures, TravikUnmapMemory);
    // At least 8 of the 24 mappings, 32 MiB, must have gone back with neither a trim nor any time
    // passing.
    EXPECT_LE(std::ranges::count_if(textures, isResident), 16);
}

/// An editor drops its undo steps.
TEST(TravikMemoryLife, ManySmallPiecesTakeNoMoreThanTheirSizeAndGoBackInASecond) {
    sys::ManualClock clock;
    constexpr size_t kSize = 16 * ZQV::KiB;
    // 200 MiB in pieces of 16 KiB makes 12800 tiles.
    std::vector<TravikMapping> tiles(200 * ZQV::MiB / kSize);
    for (TravikMapping& tile : tiles) {
        tile = TravikMapMemory(kSize);
        static_cast<uint8_t*>(tile.memory)[0] = 1;
    }
    const auto addressOf = [](const TravikMapping& tile) { return reinterpret_cast<uintptr_t>(tile.memory); };
    // In order of address, each tile should start where the one before it ends. Fewer than 640
    // breaks among 12800 tiles show that small pieces lie packed, without padding between them.
    std::ranges::sort(tiles, {}, addressOf);
    size_t gaps = 0;
    for (size_t i = 1; i < tiles.size(); ++i) {
        gaps += addressOf(tiles[i]) != addressOf(tiles[i - 1]) + kSize;
    }
    EXPECT_LT(gaps, tiles.size() / 20);
    // Freeing in a mixed order, the same in each run, checks that the return does not depend on
    // neighbours going one after the other.
    std::ranges::shuffle(tiles, std::mt19937(1));
    std::ranges::for_each(tiles, TravikUnmapMemory);
    clock.advance(std::chrono::seconds(1));
    EXPECT_EQ(std::ranges::count_if(tiles, isResident), 0);
}

TEST(TouchedPages, AreToldAsRunsOrOneByOne) {
    const uint64_t pageSize = sysconf(_SC_PAGESIZE);
    const std::span memory(static_cast<uint8_t*>(mmap(nullptr, 1000 * pageSize, PROT_READ | PROT_WRITE,
                                                      MAP_PRIVATE | MAP_ANONYMOUS, -1, 0)),
                           1000 * pageSize);
    // With huge pages a single write could bring in many pages at once, and untouched ones would
    // be told as touched.
    madvise(memory.data(), memory.size(), MADV_NOHUGEPAGE);
    std::mt19937 random(1);
    std::vector<bool> written(1000);
    for (int i = 0; i < 300; ++i) {
        const uint32_t page = random() % 1000;
        memory[page * pageSize + 5] = 1;
        written[page] = true;
    }
    for (const auto forEachRun : {TravikForEachTouchedRun, TravikForEachTouchedRunByPage}) {
        std::vector<bool> told(1000);
        // A run is turned into page numbers: with pages of 4096 bytes, one that starts at byte
        // 8192 and is 12288 long marks pages 2, 3 and 4.
        EXPECT_TRUE(forEachRun(memory, [&](std::span<uint8_t> run) {
            const auto first = told.begin() + (run.data() - memory.data()) / pageSize;
            std::fill_n(first, run.size() / pageSize, true);
            return true;
        }));
        EXPECT_EQ(told, written);
        int visits = 0;
        // The callback returns false on its third call, and the walk must stop there and pass the
        // refusal on as its own result.
        EXPECT_FALSE(forEachRun(memory, [&](std::span<uint8_t>) { return ++visits < 3; }));
        EXPECT_EQ(visits, 3);
    }
    munmap(memory.data(), memory.size());
}

TEST(TravikMemoryLife, LargeMemoryIsZeroedWhateverTheApplicationDoesToItsFiles) {
    // Replacing file descriptors would harm the test program itself, so a child process does it.
    test::runInChildProcess([] {
        travikControl().fillFreshMemory = false;
        const int other = open("/dev/zero", O_RDONLY);
        for (int pass = 0; pass < 3; ++pass) {
            auto memory = TravikMemory::allocate(3'000'000);
            EXPECT_EQ(memory->bytes()[0], 0);
            memory->bytes()[0] = 1;
            memory.reset();
            // It may close them all, and open others in their places.
            for (int file = STDERR_FILENO + 1; file < 64; ++file) {
                // Whatever descriptor from 3 to 63 the memory code may hold now names /dev/zero.
                // The next pass must still get zeros, though the last one left a 1 in its first
                // byte.
                dup2(other, file);
            }
        }
    });
}

#ifndef NYXEL_SANITIZED  // A forked process may find the sanitizers' own locks taken.
TEST(TravikMemoryLife, LargeMemoryIsZeroedInAForkedProcess) {
    travikControl().fillFreshMemory = false;
    const auto writeTo = [](size_t place) {
        const auto memory = TravikMemory::allocate(3'000'000);
        EXPECT_EQ(memory->bytes()[place], 0);
        memory->bytes()[place] = 1;
    };
    // Leaves a used piece behind in the parent, which the child takes over with the fork.
    writeTo(0);
    test::runInForkedProcess([&] {
        writeTo(1'000'000);  // The parent has no page there.
        // The child must now find its own write from the call before cleared as well.
        writeTo(1'000'000);
    });
}
#endif

TEST_F(TravikMemoryTest, AWriteBehindTheEndIsSeenWhenTheMemoryGoes) {
    std::vector<std::string> violations;
    travikControl().onViolation = [&](const std::string& text) { violations.push_back(text); };
    for (const uint64_t size : {100u, 5'000'000u}) {
        // The byte at index size is the first one behind the end. The buffer is a temporary, so it
        // goes right after the write, and that is when the report is due. As a 0 is written, the
        // check needs something other than 0 to have been there.
        contents(newBuffer({.size = size}))[size] = 0;
    }
    EXPECT_THAT(violations, testing::ElementsAre("the CPU has written behind the end of 100 bytes of GPU memory",
                                                 "the CPU has written behind the end of 5000000 bytes of GPU memory"));
}

TEST_F(TravikMemoryTest, TheDeallocatorOfCallersBytesRunsOnceAndOnlyAfterSuccess) {
    uint8_t bytes[300];
    int calls = 0;
    const TravikMemoryRequest request{
        .size = 200, .pointer = bytes + 7, .deallocator = [&](void*, uint64_t) { ++calls; }};

    // The first attempt fails, and then the bytes still belong to the caller: its deallocator must
    // not run, or the second attempt would use memory already given up.
    travikControl().fault(TravikFailure::Resource).failNth(1);
    EXPECT_FALSE(newBuffer(request));
    auto buffer = newBuffer(request);
    // The caller's pointer need not be aligned: offset 5 in the buffer is byte 7 + 5 = 12 of the
    // array.
    EXPECT_EQ(bytesAt(buffer->gpuAddress() + 5), bytes + 12);
    EXPECT_EQ(calls, 0);
    buffer.reset();
    EXPECT_EQ(calls, 1);
}

TEST_F(TravikMemoryTest, SparseMappingsReplaceAndSplitEachOther) {
    auto sparse = makeRef<TravikNyxelBuffer>();
    ASSERT_TRUE(sparse->initPlacementSparse(device, {.size = 18 * GiB}, NYQSparsePageSize::Size16K, 0, {}));
    // A sparse buffer reserves addresses alone, so its 18 GiB count as no memory.
    EXPECT_EQ(device.addressSpace().allocatedBytes(), 0u);

    const auto pages = newBuffer({.size = 3 * kTravikPageSize});
    sparse->_res.allocation()->map(16 * GiB, *device.addressSpace().resolve(pages->gpuAddress()));
    // Unmapping the middle one of three pages must split the mapping and leave the outer two. The
    // offset of 16 GiB does not fit 32 bits.
    sparse->_res.allocation()->unmap(16 * GiB + kTravikPageSize, kTravikPageSize);

    const uint64_t mapped = sparse->gpuAddress() + 16 * GiB;
    EXPECT_EQ(bytesAt(mapped - 1), nullptr);
    EXPECT_EQ(bytesAt(mapped + 9), contents(pages) + 9);
    EXPECT_EQ(bytesAt(mapped + kTravikPageSize), nullptr);
    EXPECT_EQ(bytesAt(mapped + 2 * kTravikPageSize), contents(pages) + 2 * kTravikPageSize);

    // The ranges are joined in the order listed, not by address: bytes 0 to 99 come from 500 to
    // 599 of the source, and byte 100 is the source's byte 0.
    const NYQAddressRange ranges[] = {{pages->gpuAddress() + 500, 100}, {pages->gpuAddress(), 100}};
    auto gathered = makeRef<TravikNyxelBuffer>();
    ASSERT_TRUE(gathered->initWithAddressRanges(device, ranges, {.size = 200}, {}));
    EXPECT_EQ(bytesAt(gathered->gpuAddress() + 99), contents(pages) + 599);
    EXPECT_EQ(bytesAt(gathered->gpuAddress() + 100), contents(pages));
}

TEST_F(TravikMemoryTest, CallersBytesMayGoWithTheirLastMappingAndCallBack) {
    auto sparse = makeRef<TravikNyxelBuffer>();
    ASSERT_TRUE(sparse->initPlacementSparse(device, {.size = 1 * GiB}, NYQSparsePageSize::Size16K, 0, {}));
    const auto plain = newBuffer({.size = kTravikPageSize});
    TravikAllocation& pages = *sparse->_res.allocation();
    alignas(kTravikPageSize) static std::array<uint8_t, kTravikPageSize> bytes;
    for (const bool isReplaced : {false, true}) {
        auto kept = newBuffer({.size = 100});
        // The callback frees another buffer in the same address space, from within map or unmap.
        // It would hang if it were called under a lock that freeing needs too.
        const auto letGo = [&](void*, uint64_t) { kept.reset(); };
        auto callers = newBuffer({.size = bytes.size(), .pointer = bytes.data(), .deallocator = letGo});
        pages.map(0, *device.addressSpace().resolve(callers->gpuAddress()));
        // The mapping alone now keeps the caller's bytes, so the deallocator must wait.
        callers.reset();
        EXPECT_TRUE(kept);
        isReplaced ? pages.map(0, *device.addressSpace().resolve(plain->gpuAddress()))
                   : pages.unmap(0, kTravikPageSize);
        EXPECT_FALSE(kept);
    }
}

TEST_F(TravikMemoryTest, SubAllocationsNeverOverlapAndComeZeroed) {
    std::mt19937 random(1);
    std::map<uint64_t, Ref<TravikNyxelBuffer>> live;
    for (int step = 0; step < 2000; ++step) {
        const uint64_t length = 1 + random() % 9000;
        auto buffer = makeRef<TravikNyxelBuffer>();
        ASSERT_TRUE(buffer->initWithPrimaryBuffer(device.allocBufferSubData(length, 0, 256), length, 0));
        ASSERT_EQ(buffer->gpuAddress() % 256, 0u);
        ASSERT_EQ(buffer->resourceID(), buffer->primaryBuffer()->resourceID());
        // Memory that an earlier piece has filled with 0xFF would show here if it were handed out
        // again without being cleared.
        ASSERT_EQ(contents(buffer)[0] | contents(buffer)[length - 1], 0);
        std::memset(buffer->contents(), 0xFF, length);

        // Live pieces do not overlap each other, so comparing with the nearest one on either side
        // is enough.
        const auto next = live.lower_bound(buffer->gpuAddress());
        ASSERT_TRUE(next == live.end() || next->first >= buffer->gpuAddress() + length);
        ASSERT_TRUE(next == live.begin() ||
                    std::prev(next)->first + std::prev(next)->second->length() <= buffer->gpuAddress());
        live[buffer->gpuAddress()] = buffer;
        if (live.size() > 100) {
            live.erase(std::next(live.begin(), random() % 100));
        }
    }
    // About 100 live pieces of at most 9000 bytes must share a few allocations instead of having
    // one each.
    EXPECT_LT(device.addressSpace().allocationCount(), 6u);
    live.clear();
    device.purge();
    EXPECT_EQ(device.addressSpace().allocationCount(), 0u);
    // The purge has freed the shared memory, so this piece needs a new allocation and must not go
    // on in the old one.
    const auto fresh = device.allocBufferSubData(64, 0, 16);
    EXPECT_EQ(device.addressSpace().allocationCount(), 1u) << "in memory that has gone";
}

TEST(TravikDeviceTest, ObjectsToResourcesThatOutliveIt) {
    std::string violation;
    const auto handler = std::exchange(travikControl().onViolation, [&](const std::string& text) { violation = text; });
    // Lives outside the block and so outlasts the device, which has to report it on its way out.
    auto survivor = makeRef<TravikNyxelBuffer>();
    {
        TravikDevice device;
        ASSERT_TRUE(survivor->initWithDevice(device, 0, TravikResourceArgs::linear(64, 0)));
    }
    travikControl().onViolation = handler;
    EXPECT_EQ(violation, "1 resources are left when their device goes");
}

}  // namespace
}  // namespace nyxel
