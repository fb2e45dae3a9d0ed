// Morton (twiddled) addressing, and the shapes of the tiles into which large levels are cut.
#pragma once

#include "support/zqvs_bits.h"
#include "support/zqvs_math.h"

#include <algorithm>

namespace ZQV {

/// A power-of-two rectangle of elements: a tile, or a level padded to powers of two.
struct TileShape {
    uint32_t widthLog2 = 0;
    uint32_t heightLog2 = 0;

    /// The smallest one that holds the given extent.
    static constexpr TileShape covering(uint32_t width, uint32_t height) { return {ceilLog2(width), ceilLog2(height)}; }

    constexpr uint32_t width() const { return 1u << widthLog2; }
    constexpr uint32_t height() const { return 1u << heightLog2; }
    constexpr uint64_t elements() const { return uint64_t{1} << (widthLog2 + heightLog2); }

    /// Both extents halved `level` times, neither below 1.
    constexpr TileShape atLevel(uint32_t level) const {
        return {widthLog2 - std::min(widthLog2, level), heightLog2 - std::min(heightLog2, level)};
    }
    constexpr TileShape clampedTo(TileShape other) const {
        return {std::min(widthLog2, other.widthLog2), std::min(heightLog2, other.heightLog2)};
    }
    constexpr bool contains(TileShape other) const { return clampedTo(other) == other; }
    constexpr bool operator==(const TileShape&) const = default;
};

/// The bits of x and y interleaved from bit 0 up; what the longer axis has left over follows on top.
class MortonOrder {
public:
    enum First : uint8_t { kColumnFirst, kRowFirst };

    constexpr explicit MortonOrder(TileShape shape, First first = kColumnFirst)
        : pairs_(std::min(shape.widthLog2, shape.heightLog2)), xShift_(first == kRowFirst) {
        const uint64_t paired = lowBits(2 * pairs_);
        const uint64_t rest = lowBits(shape.widthLog2 + shape.heightLog2) & ~paired;
        xMask_ = (kEvenBits << xShift_ & paired) | (shape.widthLog2 > pairs_ ? rest : 0);
        yMask_ = (paired | rest) & ~xMask_;
    }

    /// The index bits that each axis owns.
    constexpr uint64_t xMask() const { return xMask_; }
    constexpr uint64_t yMask() const { return yMask_; }

    /// A coordinate's share of the index. Coordinates wrap at the shape's extent.
    constexpr uint64_t spreadX(uint32_t x) const { return spread(x, xShift_) & xMask_; }
    constexpr uint64_t spreadY(uint32_t y) const { return spread(y, xShift_ ^ 1) & yMask_; }
    constexpr uint64_t index(uint32_t x, uint32_t y) const { return spreadX(x) | spreadY(y); }

    /// The spread value that follows `value` along the axis that owns `mask`.
    static constexpr uint64_t next(uint64_t value, uint64_t mask) { return (value - mask) & mask; }

    static constexpr uint64_t kEvenBits = 0x5555555555555555;

private:
    constexpr uint64_t spread(uint64_t value, uint32_t shift) const {
        uint64_t low = value & lowBits(pairs_);
        low = (low | low << 16) & 0x0000FFFF0000FFFF;
        low = (low | low << 8) & 0x00FF00FF00FF00FF;
        low = (low | low << 4) & 0x0F0F0F0F0F0F0F0F;
        low = (low | low << 2) & 0x3333333333333333;
        low = (low | low << 1) & kEvenBits;
        return low << shift | value >> pairs_ << 2 * pairs_;
    }

    uint32_t pairs_;
    uint32_t xShift_;
    uint64_t xMask_ = 0;
    uint64_t yMask_ = 0;
};

/// The size of a tile of the tiled order, and of a hardware sparse page.
constexpr uint32_t kTileBytes = 16 * KiB;

/// Every level in Morton order starts at a multiple of this.
constexpr uint32_t kLevelAlignment = 128;

/// The tile that holds so many elements: square, or twice as wide as tall.
constexpr TileShape standardTile(uint32_t elements) {
    const uint32_t log2 = ceilLog2(elements);
    return {log2 - log2 / 2, log2 / 2};
}

/// The sparse tile of a page; a single element where the element is larger than the page, or has no size.
constexpr TileShape sparseTile(uint32_t pageSize, uint32_t elementBytes) {
    return standardTile(elementBytes != 0 ? pageSize / elementBytes : 0);
}

/// The 16 KiB tile for an element of 4 to 1,024 bits, a power of two. Other elements are never tiled.
constexpr std::optional<TileShape> tileForElementBits(uint32_t bits) {
    if (!std::has_single_bit(bits) || bits < 4 || bits > 1024) {
        return std::nullopt;
    }
    return standardTile(8 * kTileBytes / bits);
}

/// A level that is thinner than the tile one way and longer the other gets a tile of its own thickness.
constexpr TileShape reshapeTile(TileShape tile, TileShape level) {
    const uint32_t log2 = tile.widthLog2 + tile.heightLog2;
    if (level.widthLog2 < tile.widthLog2 && level.heightLog2 > tile.heightLog2) {
        return {level.widthLog2, log2 - level.widthLog2};
    }
    if (level.widthLog2 > tile.widthLog2 && level.heightLog2 < tile.heightLog2) {
        return {log2 - level.heightLog2, level.heightLog2};
    }
    return tile;
}

/// A level as rows of equal tiles, with Morton order inside each.
struct TileGrid {
    TileShape tile{};
    uint32_t tilesPerRow = 1;
    uint32_t tileRows = 1;
    uint64_t tileBytes = 0;
};

/// One plane of the packed layout, in which a twiddled texture whose extents are not powers of two is backed by
/// page-sized tiles instead of padded levels.
struct zqvsTwiddledBlockInfo {
    uint32_t width = 0;  ///< Of level 0, in pixels.
    uint32_t height = 0;
    uint32_t pageSize = 0;
    uint32_t levelCount = 0;
    uint32_t pagesPerTile = 0;
    TileShape padded{};  ///< Level 0, in elements.
    TileShape tile{};
    uint32_t bytesPerPixel = 0;     ///< Of an element with all its samples.
    uint32_t widthAlignLog2 = 0;    ///< A level at least this large both ways is rounded up to a multiple of it.
    bool paddedAddressing = false;  ///< A level's Morton extent is `padded` halved, not its own extent padded.
    uint32_t blockWidth = 1;
    uint32_t blockHeight = 1;

    /// The tiles of a level of this extent in elements, whose Morton extent is `addressing`.
    constexpr TileGrid grid(uint32_t levelWidth, uint32_t levelHeight, TileShape addressing) const {
        const uint32_t alignment = 1u << widthAlignLog2;
        if (levelWidth >= alignment && levelHeight >= alignment) {
            levelWidth = alignUp(levelWidth, alignment);
            levelHeight = alignUp(levelHeight, alignment);
        }
        const TileShape shape = reshapeTile(tile, addressing);
        return {shape, divideRoundingUp(levelWidth, shape.width()), divideRoundingUp(levelHeight, shape.height()),
                uint64_t{pageSize} * pagesPerTile};
    }
};

/// An extent at a mip level. Any level is accepted.
constexpr uint32_t levelExtent(uint32_t extent, uint32_t level) {
    return level < 32 ? std::max(extent >> level, 1u) : 1;
}

/// The same in blocks of `block` pixels.
constexpr uint32_t levelExtentInBlocks(uint32_t extent, uint32_t level, uint32_t block) {
    return divideRoundingUp(levelExtent(extent, level), block);
}

/// A rectangle of a level.
struct Rect {
    uint32_t x = 0;
    uint32_t y = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    constexpr bool operator==(const Rect&) const = default;
};

}  // namespace ZQV
