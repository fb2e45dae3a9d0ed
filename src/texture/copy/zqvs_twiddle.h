// Copies between linear rows and a texture level that has no compressed macroblocks. Arguments are not checked, and
// need no alignment. Coordinates count pixels with all their samples, or the blocks of a block-compressed format.
#pragma once

#include "hardware/texture/zqvs_interchange.h"
#include "hardware/texture/zqvs_morton.h"

namespace ZQV {

enum class CopyDirection : uint8_t { Read, Write };

/// The application's memory in a copy from or to a texture. Copies to the texture only read it.
struct LinearRows {
    std::byte* first = nullptr;  ///< The first element of the region that is copied.
    uint64_t pitch = 0;
};

/// Where a texture level's elements lie in memory. The level consists of rows of tiles whose sides are powers of two.
/// So each bit of an element's index within a row of tiles comes either from x or from y.
struct TwiddledAddressing {
    uint64_t xMask = 0;
    uint64_t yMask = 0;
    uint64_t tileRowElements = 0;  ///< How many elements a row of tiles has; 0 if the level has a single tile.

    /// Morton order over the whole level.
    static TwiddledAddressing plain(TileShape level);
    /// Rows of tiles, each in Morton order. `grid.tileBytes` and `elementBytes` must be powers of two.
    static TwiddledAddressing tiled(const TileGrid& grid, TileShape level, uint32_t elementBytes);
    /// For tiles that consist of rows of subblocks, each of 8 x 4 elements in Morton order. Empty unless the tile's
    /// sides are powers of two, and not shorter than a subblock's.
    static std::optional<TwiddledAddressing> interchange(InterchangeTiledMemory::MacroblockInfo tile,
                                                         uint32_t levelWidth);

    uint64_t columnIndex(uint32_t x) const { return deposit(x, xMask); }
    uint64_t rowIndex(uint32_t y) const {
        return deposit(y, yMask) + (uint64_t{y} >> std::popcount(yMask)) * tileRowElements;
    }
    uint64_t index(uint32_t x, uint32_t y) const { return columnIndex(x) + rowIndex(y); }

private:
    /// Moves the low bits of `value` to the places where `mask` has ones.
    static uint64_t deposit(uint32_t value, uint64_t mask) {
        uint64_t result = 0;
        for (; value != 0 && mask != 0; value >>= 1, mask &= mask - 1) {
            result |= (value & 1) != 0 ? mask & -mask : 0;
        }
        return result;
    }
};

/// Copies `region` of a texture level to or from `linear`. Does nothing if either pointer is null.
using TwiddleFunc = void (*)(std::byte* twiddled, const TwiddledAddressing& addressing, LinearRows linear, Rect region);

constexpr uint32_t kMaxElementBytes = 128;

/// Returns a function that copies to a texture. Null unless `elementBytes` is a power of two up to 128.
TwiddleFunc getTwiddleFunc(uint32_t elementBytes);
TwiddleFunc getDetwiddleFunc(uint32_t elementBytes);

/// For whole PVRTC levels. `linear` has no rows: its blocks are in Morton order, with y in bit 0 of their index.
TwiddleFunc getPVRTCFunc(CopyDirection direction);

}  // namespace ZQV
