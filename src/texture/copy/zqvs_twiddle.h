// Copies between a caller's rows and an uncompressed level in any order but the linear one. Nothing is checked or needs
// alignment. Coordinates count elements: blocks, or pixels with all their samples.
#pragma once

#include "hardware/texture/zqvs_interchange.h"
#include "hardware/texture/zqvs_morton.h"

namespace ZQV {

enum class CopyDirection : uint8_t { Read, Write };

/// The caller's rows. A write to the texture only reads them.
struct LinearRows {
    std::byte* first = nullptr;  ///< The region's first element.
    uint64_t pitch = 0;
};

/// Where the elements of a level lie. Every order consists of rows of tiles whose sides are powers of two. So each bit
/// of an index within a row of tiles comes from one coordinate.
struct TwiddledAddressing {
    uint64_t xMask = 0;
    uint64_t yMask = 0;
    uint64_t tileRowElements = 0;  ///< How many elements a row of tiles has; 0 if the level has a single tile.

    /// Morton order over the whole level.
    static TwiddledAddressing plain(TileShape level);
    /// Rows of tiles, with Morton order over as much of a tile as the level fills. Sizes are powers of two.
    static TwiddledAddressing tiled(const TileGrid& grid, TileShape level, uint32_t elementBytes);
    /// Interchange order. Nothing unless the tile's sides are powers of two, and the tile contains a whole subblock.
    static std::optional<TwiddledAddressing> interchange(InterchangeTiledMemory::MacroblockInfo tile,
                                                         uint32_t levelWidth);

    uint64_t columnIndex(uint32_t x) const { return deposit(x, xMask); }
    uint64_t rowIndex(uint32_t y) const {
        return deposit(y, yMask) + (uint64_t{y} >> std::popcount(yMask)) * tileRowElements;
    }
    uint64_t index(uint32_t x, uint32_t y) const { return columnIndex(x) + rowIndex(y); }

private:
    /// The low bits of `value`, each in the place of one bit of `mask`.
    static uint64_t deposit(uint32_t value, uint64_t mask) {
        uint64_t result = 0;
        for (; value != 0 && mask != 0; value >>= 1, mask &= mask - 1) {
            result |= (value & 1) != 0 ? mask & -mask : 0;
        }
        return result;
    }
};

/// Copies a region. Does nothing if either pointer is null.
using TwiddleFunc = void (*)(std::byte* twiddled, const TwiddledAddressing& addressing, LinearRows linear, Rect region);

constexpr uint32_t kMaxElementBytes = 128;

/// The functions that write and read elements of this size. Null unless it is a power of two up to 128 bytes.
TwiddleFunc getTwiddleFunc(uint32_t elementBytes);
TwiddleFunc getDetwiddleFunc(uint32_t elementBytes);

/// Copies a whole PVRTC level. The caller's blocks have no row pitch: they are in Morton order with the row bit first.
TwiddleFunc getPVRTCFunc(CopyDirection direction);

}  // namespace ZQV
