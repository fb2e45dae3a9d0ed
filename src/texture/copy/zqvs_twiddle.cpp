/*
 * Copies elements between linear rows and Morton order, with a kernel for each element size and
 * direction. A kernel cuts its region into a middle of whole 8 x 4 blocks, which are copied at
 * once, and a border that is copied element by element. The code down to HWY_AFTER_NAMESPACE is
 * compiled for each Highway target; the rest is compiled once and picks the variant for the
 * processor at run time. PVRTC levels take a path of their own, since both sides are in Morton
 * order there.
 */
#include "texture/copy/zqvs_twiddle.h"

#undef HWY_TARGET_INCLUDE
// The file named here is included again for each further target, so the path must follow this file
// if it moves.
#define HWY_TARGET_INCLUDE "texture/copy/zqvs_twiddle.cpp"
#include <hwy/foreach_target.h>

#include <hwy/cache_control.h>
#include <hwy/highway.h>

HWY_BEFORE_NAMESPACE();
namespace ZQV::HWY_NAMESPACE {
namespace {

namespace hn = hwy::HWY_NAMESPACE;

/// The block that is copied at once: 8 x 4 elements, which are contiguous in most texture layouts.
constexpr TileShape kBlock = InterchangeTiledMemory::kSubblock;
// From the lowest bit up, an index in a block takes its bits from x, y, x, y, x. So the mask of x
// is 10101 in binary, and that of y is 01010.
constexpr MortonOrder kBlockOrder(kBlock);
constexpr uint64_t kInBlock = kBlock.elements() - 1;

/// Streamed stores bypass the caches. Their addresses must be multiples of kVectorBytes.
enum class Stores { Cached, Streamed };
constexpr size_t kVectorBytes = 16;
constexpr size_t kCacheLine = 64;
/// The least size at which stores are streamed. Such a copy does not fit into the caches anyway.
constexpr uint64_t kLeastStreamedBytes = 8 * MiB;

template <CopyDirection direction, size_t size, Stores stores = Stores::Cached>
HWY_INLINE void move(std::byte* twiddled, std::byte* linear) {
    auto* to = reinterpret_cast<uint8_t*>(direction == CopyDirection::Write ? twiddled : linear);
    const auto* from = reinterpret_cast<const uint8_t*>(direction == CopyDirection::Write ? linear : twiddled);
    if constexpr (stores == Stores::Cached) {
        std::memcpy(to, from, size);
    } else {
        // The vector has at most 16 lanes, so size must be a multiple of 16. It is: one-byte
        // elements are not streamed, those of 2 and 4 bytes have their own Block, and a pair of
        // larger ones has at least 16 bytes.
        const hn::CappedTag<uint8_t, kVectorBytes> vector;
        for (size_t i = 0; i < size; i += hn::Lanes(vector)) {
            hn::Stream(hn::LoadU(vector, from + i), vector, to + i);
        }
    }
}

/// Copies 8 x 4 elements in pairs: two neighbours in a row are neighbours in Morton order, too.
template <CopyDirection direction, size_t size, Stores stores>
struct Block {
    template <uint32_t x = 0, uint32_t y = 0>
    static HWY_INLINE void copy(std::byte* twiddled, std::byte* linear, uint64_t pitch) {
        // The pair at x = 2, y = 1 has the index 4 + 2 = 6, so with 8-byte elements it lies at
        // byte 48.
        constexpr uint64_t kStored = kBlockOrder.index(x, y) * size;
        move<direction, 2 * size, stores>(twiddled + kStored, linear + y * pitch + x * size);
        if constexpr (x + 2 < kBlock.width()) {
            copy<x + 2, y>(twiddled, linear, pitch);
        } else if constexpr (y + 1 < kBlock.height()) {
            copy<0, y + 1>(twiddled, linear, pitch);
        }
    }
};

#if HWY_TARGET != HWY_SCALAR

// Fixed at 16 and 8 bytes, however wide the target's vectors are, because the shuffles below are
// laid out for these sizes.
constexpr hn::Full128<uint8_t> kVector;
constexpr hn::Full64<uint8_t> kHalfVector;
using Vector = hn::Vec128<uint8_t>;

struct Pair {
    Vector first;
    Vector second;
};

HWY_INLINE Pair load(const std::byte* bytes, uint64_t distance) {
    const auto* first = reinterpret_cast<const uint8_t*>(bytes);
    return {hn::LoadU(kVector, first), hn::LoadU(kVector, first + distance)};
}

template <Stores stores>
HWY_INLINE void store(Pair pair, std::byte* bytes, uint64_t distance) {
    auto* first = reinterpret_cast<uint8_t*>(bytes);
    if constexpr (stores == Stores::Cached) {
        hn::StoreU(pair.first, kVector, first);
        hn::StoreU(pair.second, kVector, first + distance);
    } else {
        hn::Stream(pair.first, kVector, first);
        hn::Stream(pair.second, kVector, first + distance);
    }
}

// Reads just 8 bytes, one row of a block, so that it does not go past the end of the linear rows.
// The upper half becomes zero.
HWY_INLINE Vector loadHalf(const std::byte* bytes) {
    return hn::ZeroExtendVector(kVector, hn::LoadU(kHalfVector, reinterpret_cast<const uint8_t*>(bytes)));
}

// Writes just 8 bytes, since what follows in the linear row may lie outside the region.
HWY_INLINE void storeHalf(hn::Vec128<uint8_t, 8> half, std::byte* bytes) {
    hn::StoreU(half, kHalfVector, reinterpret_cast<uint8_t*>(bytes));
}

/// Takes units from the pair's first and second vector alternately.
template <class Unit>
HWY_INLINE Pair interleave(Pair pair) {
    // Units a0 a1 a2 a3 and b0 b1 b2 b3 become a0 b0 a1 b1 and a2 b2 a3 b3.
    const hn::Full128<Unit> units;
    const auto a = hn::BitCast(units, pair.first);
    const auto b = hn::BitCast(units, pair.second);
    return {hn::BitCast(kVector, hn::InterleaveLower(units, a, b)),
            hn::BitCast(kVector, hn::InterleaveUpper(units, a, b))};
}

// Undoes interleave: the even units of both vectors form the first result, the odd units the
// second. ConcatEven and ConcatOdd take the source of the upper half first, hence b before a.
template <class Unit>
HWY_INLINE Pair deinterleave(Pair pair) {
    const hn::Full128<Unit> units;
    const auto a = hn::BitCast(units, pair.first);
    const auto b = hn::BitCast(units, pair.second);
    return {hn::BitCast(kVector, hn::ConcatEven(units, b, a)), hn::BitCast(kVector, hn::ConcatOdd(units, b, a))};
}

/// Morton order alternates between two rows every two elements, so this interleaves the rows in units of two elements.
template <CopyDirection direction, size_t size, Stores stores>
    requires(size == 2 || size == 4)
struct Block<direction, size, stores> {
    static constexpr uint32_t kColumns = sizeof(Vector) / size;

    template <uint32_t x, uint32_t y>
    static HWY_INLINE void copyRowPair(std::byte* twiddled, std::byte* linear, uint64_t pitch) {
        using Unit = hwy::UnsignedFromSize<2 * size>;
        constexpr uint64_t kStored = kBlockOrder.index(x, y) * size;
        // Interleaving gives the left half of the columns first, then the right half. With 2-byte
        // elements the right half starts at column 4, which is index 16 and byte 32; rows 2 and 3
        // fill the 16 bytes between.
        constexpr uint64_t kSecondHalf = kBlockOrder.index(kColumns / 2, 0) * size;
        std::byte* rows = linear + y * pitch + x * size;
        if constexpr (direction == CopyDirection::Write) {
            store<stores>(interleave<Unit>(load(rows, pitch)), twiddled + kStored, kSecondHalf);
        } else {
            store<stores>(deinterleave<Unit>(load(twiddled + kStored, kSecondHalf)), rows, pitch);
        }
        // Elements of 2 bytes are done after one step of 8 columns; those of 4 bytes need a second
        // step for columns 4 to 7.
        if constexpr (x + kColumns < kBlock.width()) {
            copyRowPair<x + kColumns, y>(twiddled, linear, pitch);
        }
    }

    static HWY_INLINE void copy(std::byte* twiddled, std::byte* linear, uint64_t pitch) {
        copyRowPair<0, 0>(twiddled, linear, pitch);
        copyRowPair<0, 2>(twiddled, linear, pitch);
    }
};

/// For elements of one byte: 8 x 4 of them fill two vectors of 16 bytes, and each row fills half a vector.
template <CopyDirection direction>
struct Block<direction, 1, Stores::Cached> {
    static HWY_INLINE void copy(std::byte* twiddled, std::byte* linear, uint64_t pitch) {
        if constexpr (direction == CopyDirection::Write) {
            const Vector upper = interleave<uint16_t>({loadHalf(linear), loadHalf(linear + pitch)}).first;
            const Vector lower =
                interleave<uint16_t>({loadHalf(linear + 2 * pitch), loadHalf(linear + 3 * pitch)}).first;
            // The texture has columns 0 to 3 of all four rows first, then columns 4 to 7. So the
            // low halves of upper (rows 0 and 1) and lower (rows 2 and 3) go into the first 16
            // bytes, the high halves into the next.
            store<Stores::Cached>(interleave<uint64_t>({upper, lower}), twiddled, sizeof(Vector));
        } else {
            // The inner step puts rows 0 and 1 into one vector, rows 2 and 3 into the other. The
            // outer step then leaves rows 0 and 2 in even, rows 1 and 3 in odd.
            const auto [even, odd] = deinterleave<uint16_t>(deinterleave<uint64_t>(load(twiddled, sizeof(Vector))));
            storeHalf(hn::LowerHalf(kHalfVector, even), linear);
            storeHalf(hn::LowerHalf(kHalfVector, odd), linear + pitch);
            storeHalf(hn::UpperHalf(kHalfVector, even), linear + 2 * pitch);
            storeHalf(hn::UpperHalf(kHalfVector, odd), linear + 3 * pitch);
        }
    }

    /// Copies two blocks that lie side by side, so that a row of both fills a whole vector.
    static HWY_INLINE void copyTwo(std::byte* left, std::byte* right, std::byte* linear, uint64_t pitch) {
        if constexpr (direction == CopyDirection::Write) {
            // The first vector gets columns 0 to 7 of both rows, for the left block; the second
            // gets columns 8 to 15, for the right block.
            const Pair upper = interleave<uint16_t>(load(linear, pitch));
            const Pair lower = interleave<uint16_t>(load(linear + 2 * pitch, pitch));
            store<Stores::Cached>(interleave<uint64_t>({upper.first, lower.first}), left, sizeof(Vector));
            store<Stores::Cached>(interleave<uint64_t>({upper.second, lower.second}), right, sizeof(Vector));
        } else {
            const Pair first = deinterleave<uint64_t>(load(left, sizeof(Vector)));
            const Pair second = deinterleave<uint64_t>(load(right, sizeof(Vector)));
            // Joins rows 0 and 1 of the left block with those of the right block, which gives two
            // whole rows of 16 bytes.
            store<Stores::Cached>(deinterleave<uint16_t>({first.first, second.first}), linear, pitch);
            store<Stores::Cached>(deinterleave<uint16_t>({first.second, second.second}), linear + 2 * pitch, pitch);
        }
    }
};

#endif

// Works for any masks and any region. The row's index is computed once per row, and next() then
// steps through the columns without depositing the bits of x again.
template <CopyDirection direction, size_t size>
HWY_NOINLINE void copyElements(std::byte* twiddled, const TwiddledAddressing& addressing, LinearRows linear,
                               Rect region) {
    if (region.width == 0) {
        return;
    }
    const uint64_t xMask = addressing.xMask;
    const uint64_t firstColumn = addressing.columnIndex(region.x);
    for (uint32_t y = 0; y < region.height; ++y) {
        std::byte* stored = twiddled + addressing.rowIndex(region.y + y) * size;
        std::byte* row = linear.first + y * linear.pitch;
        uint64_t column = firstColumn;
        for (uint32_t x = 0; x < region.width; ++x, column = MortonOrder::next(column, xMask)) {
            move<direction, size>(stored + column * size, row + x * size);
        }
    }
}

template <size_t bytes>
HWY_INLINE void announce(const std::byte* first) {
    for (size_t line = 0; line < bytes; line += kCacheLine) {
        hwy::Prefetch(first + line);
    }
}

/// Prefetches the texture's blocks ahead of the copy. If streamed stores write the blocks, prefetches the linear rows
/// instead, which is faster than leaving that to the processor.
template <CopyDirection direction, size_t size, Stores stores>
void copyBlocks(std::byte* twiddled, const TwiddledAddressing& addressing, LinearRows linear, Rect region) {
    using Copy = Block<direction, size, stores>;
    constexpr size_t kBlockBytes = kBlock.elements() * size;
    constexpr size_t kPrefetchBytes = 4 * KiB;
    // With 4-byte elements a block has 128 bytes, so the distance is 32 blocks or 256 columns. It
    // is at least one block.
    constexpr uint32_t kColumnsAhead = std::max<uint32_t>(kPrefetchBytes / kBlockBytes, 1) * kBlock.width();
    // Without the five bits inside a block, next() advances by a whole block of 8 columns. This
    // needs region.x to be a multiple of 8, as zqvsTwiddleAddressCommon passes it.
    const uint64_t xMask = addressing.xMask & ~kInBlock;
    const uint64_t firstColumn = addressing.columnIndex(region.x);
    const uint64_t firstAhead = addressing.columnIndex(region.x + kColumnsAhead);
    for (uint32_t y = 0; y < region.height; y += kBlock.height()) {
        std::byte* stored = twiddled + addressing.rowIndex(region.y + y) * size;
        std::byte* rows = linear.first + y * linear.pitch;
        uint64_t column = firstColumn;
        uint64_t ahead = firstAhead;
        const auto announceAhead = [&](uint32_t x) {
            if (x + kColumnsAhead < region.width) {
                if constexpr (direction == CopyDirection::Write && stores == Stores::Streamed) {
                    for (uint32_t row = 0; row < kBlock.height(); ++row) {
                        announce<kBlock.width() * size>(rows + row * linear.pitch + (x + kColumnsAhead) * size);
                    }
                } else {
                    announce<kBlockBytes>(stored + ahead * size);
                }
            }
            // Advances even if nothing was prefetched, to keep its distance from the copy.
            ahead = MortonOrder::next(ahead, xMask);
        };
        uint32_t x = 0;
        // Only the vector code for one-byte elements has copyTwo. A width of 40 takes two steps of
        // 16 columns here, and the loop below copies the last 8.
        if constexpr (requires { &Copy::copyTwo; }) {
            for (; x + 2 * kBlock.width() <= region.width; x += 2 * kBlock.width()) {
                announceAhead(x);
                announceAhead(x + kBlock.width());
                const uint64_t right = MortonOrder::next(column, xMask);
                Copy::copyTwo(stored + column * size, stored + right * size, rows + x * size, linear.pitch);
                column = MortonOrder::next(right, xMask);
            }
        }
        for (; x < region.width; x += kBlock.width()) {
            announceAhead(x);
            Copy::copy(stored + column * size, rows + x * size, linear.pitch);
            column = MortonOrder::next(column, xMask);
        }
    }
    // Streamed stores are weakly ordered. The flush puts them before later stores, such as one
    // that tells another thread that the copy is done.
    if constexpr (stores == Stores::Streamed) {
        hwy::FlushStream();
    }
}

/// Bypasses the caches for large copies if alignment and element size allow it.
template <CopyDirection direction, size_t size>
void copyWholeBlocks(std::byte* twiddled, const TwiddledAddressing& addressing, LinearRows linear, Rect region) {
    if constexpr (HWY_TARGET != HWY_SCALAR && kBlock.elements() * size >= kCacheLine) {
        // A write streams to the texture, a read to the linear rows. Blocks lie at multiples of 64
        // bytes from the texture's start, so aligning the start is enough. Each linear row starts
        // one pitch further, so the pitch must be aligned too.
        const bool isAligned = direction == CopyDirection::Write
                                   ? reinterpret_cast<uintptr_t>(twiddled) % kCacheLine == 0
                                   : (reinterpret_cast<uintptr_t>(linear.first) | linear.pitch) % kVectorBytes == 0;
        // For example, 2048 x 1024 elements of 4 bytes are exactly 8 MiB and are streamed.
        if (isAligned && size * region.width * region.height >= kLeastStreamedBytes) {
            return copyBlocks<direction, size, Stores::Streamed>(twiddled, addressing, linear, region);
        }
    }
    copyBlocks<direction, size, Stores::Cached>(twiddled, addressing, linear, region);
}

template <CopyDirection direction, size_t size>
void zqvsTwiddleAddressCommon(std::byte* twiddled, const TwiddledAddressing& addressing, LinearRows linear,
                              Rect region) {
    if (!twiddled || !linear.first) {
        return;
    }
    const uint32_t right = region.x + region.width;
    const uint32_t bottom = region.y + region.height;
    // Columns 5 to 34 give x0 = 8 and x1 = 32: three columns on each side are copied singly, and
    // 24 as blocks.
    const uint32_t x0 = alignUp(region.x, kBlock.width());
    const uint32_t y0 = alignUp(region.y, kBlock.height());
    const uint32_t x1 = alignDown(right, kBlock.width());
    const uint32_t y1 = alignDown(bottom, kBlock.height());
    // Block copies rely on the low five bits of an index alternating as in an 8 x 4 block. A level
    // narrower or lower than a block has other masks, and is copied by element.
    const bool hasBlocks =
        (addressing.xMask & kInBlock) == kBlockOrder.xMask() && (addressing.yMask & kInBlock) == kBlockOrder.yMask();
    // A small region can have x0 above x1: columns 9 to 14 give 16 and 8. The unsigned x1 - x0
    // would wrap around below, so such regions must leave here.
    if (!hasBlocks || x0 >= x1 || y0 >= y1) {
        return copyElements<direction, size>(twiddled, addressing, linear, region);
    }

    const auto copyPart = [&](TwiddleFunc copy, Rect part) {
        // A part has the level's coordinates, but linear.first is the region's first element. So
        // the linear pointer moves by the part's distance from the region's corner.
        std::byte* first = linear.first + (part.y - region.y) * linear.pitch + (part.x - region.x) * size;
        copy(twiddled, addressing, {first, linear.pitch}, part);
    };
    // The strips above and below have the full width, and those at the sides only the rows of the
    // blocks, so each element is copied once. Strips may be empty.
    copyPart(copyElements<direction, size>, {region.x, region.y, region.width, y0 - region.y});
    copyPart(copyElements<direction, size>, {region.x, y0, x0 - region.x, y1 - y0});
    copyPart(copyWholeBlocks<direction, size>, {x0, y0, x1 - x0, y1 - y0});
    copyPart(copyElements<direction, size>, {x1, y0, right - x1, y1 - y0});
    copyPart(copyElements<direction, size>, {region.x, y1, region.width, bottom - y1});
}

// Compares with 1, 2, 4 and so on up to 128. A size such as 12 matches none and ends with null.
template <CopyDirection direction, size_t size = 1>
TwiddleFunc kernelOfSize(uint32_t elementBytes) {
    if constexpr (size > kMaxElementBytes) {
        return nullptr;
    } else {
        return elementBytes == size ? zqvsTwiddleAddressCommon<direction, size>
                                    : kernelOfSize<direction, 2 * size>(elementBytes);
    }
}

TwiddleFunc chooseKernel(CopyDirection direction, uint32_t elementBytes) {
    return direction == CopyDirection::Write ? kernelOfSize<CopyDirection::Write>(elementBytes)
                                             : kernelOfSize<CopyDirection::Read>(elementBytes);
}

}  // namespace
}  // namespace ZQV::HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE
namespace ZQV {
namespace {

// Makes a table of every target's chooseKernel, from which HWY_DYNAMIC_DISPATCH takes the one for
// the running processor.
HWY_EXPORT(chooseKernel);

// Starts at the level's first block: only the width and height of the rectangle are used, and the
// pitch is ignored.
template <CopyDirection direction>
void zqvsTwiddleAddressPVRTC(std::byte* twiddled, const TwiddledAddressing& addressing, LinearRows linear, Rect level) {
    constexpr size_t kBlockBytes = 8;
    if (!twiddled || !linear.first) {
        return;
    }
    // With y in bit 0, index 1 is the block below the first one, and index 2 is the block to its
    // right, if the level has two rows or more.
    const MortonOrder clientOrder(TileShape::covering(level.width, level.height), MortonOrder::kRowFirst);
    for (uint32_t y = 0; y < level.height; ++y) {
        uint64_t storedColumn = 0;
        uint64_t clientColumn = 0;
        std::byte* stored = twiddled + addressing.rowIndex(y) * kBlockBytes;
        std::byte* client = linear.first + clientOrder.spreadY(y) * kBlockBytes;
        for (uint32_t x = 0; x < level.width; ++x) {
            std::byte* storedBlock = stored + storedColumn * kBlockBytes;
            std::byte* clientBlock = client + clientColumn * kBlockBytes;
            direction == CopyDirection::Write ? std::memcpy(storedBlock, clientBlock, kBlockBytes)
                                              : std::memcpy(clientBlock, storedBlock, kBlockBytes);
            storedColumn = MortonOrder::next(storedColumn, addressing.xMask);
            clientColumn = MortonOrder::next(clientColumn, clientOrder.xMask());
        }
    }
}

}  // namespace

// The target is chosen here and not in each copy, so a caller can keep the function and call it
// directly.
TwiddleFunc getTwiddleFunc(uint32_t elementBytes) {
    return HWY_DYNAMIC_DISPATCH(chooseKernel)(CopyDirection::Write, elementBytes);
}

TwiddleFunc getDetwiddleFunc(uint32_t elementBytes) {
    return HWY_DYNAMIC_DISPATCH(chooseKernel)(CopyDirection::Read, elementBytes);
}

TwiddleFunc getPVRTCFunc(CopyDirection direction) {
    return direction == CopyDirection::Write ? zqvsTwiddleAddressPVRTC<CopyDirection::Write>
                                             : zqvsTwiddleAddressPVRTC<CopyDirection::Read>;
}

}  // namespace ZQV
#endif
