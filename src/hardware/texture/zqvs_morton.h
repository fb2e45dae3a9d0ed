// Morton (twiddled) addressing, and the shapes of the tiles into which large mip levels are divided.
#pragma once

#include "support/zqvs_bits.h"
#include "support/zqvs_math.h"

#include <algorithm>

namespace ZQV {

/// A rectangle of elements whose sides are powers of two: a tile, or a mip level with its padding.
struct TileShape {
    uint32_t widthLog2 = 0;
    uint32_t heightLog2 = 0;

    static constexpr TileShape covering(uint32_t width, uint32_t height) { return {ceilLog2(width), ceilLog2(height)}; }

    constexpr uint32_t width() const { return 1u << widthLog2; }
    constexpr uint32_t height() const { return 1u << heightLog2; }
    constexpr uint64_t elements() const { return uint64_t{1} << (widthLog2 + heightLog2); }

    /// Halves both sides `level` times, but not below 1.
    constexpr TileShape atLevel(uint32_t level) const {
        return {widthLog2 - std::min(widthLog2, level), heightLog2 - std::min(heightLog2, level)};
    }
    constexpr TileShape clampedTo(TileShape other) const {
        return {std::min(widthLog2, other.widthLog2), std::min(heightLog2, other.heightLog2)};
    }
    constexpr bool contains(TileShape other) const { return clampedTo(other) == other; }
    constexpr bool operator==(const TileShape&) const = default;
};

/// Interleaves the bits of x and y from bit 0 up. The remaining bits of the longer axis follow on top.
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

    /// The bits of a Morton index that hold this coordinate.
    constexpr uint64_t xMask() const { return xMask_; }
    constexpr uint64_t yMask() const { return yMask_; }

    /// The coordinate's bits at their places in a Morton index. The coordinate wraps at the width or height.
    constexpr uint64_t spreadX(uint32_t x) const { return spread(x, xShift_) & xMask_; }
    constexpr uint64_t spreadY(uint32_t y) const { return spread(y, xShift_ ^ 1) & yMask_; }
    constexpr uint64_t index(uint32_t x, uint32_t y) const { return spreadX(x) | spreadY(y); }

    /// Adds 1 to one coordinate of a Morton index. `value` has only that coordinate's bits, which `mask` selects.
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

/// The size of a tile in ZQVHardwareTextureMemoryOrder::Tiled, and of the hardware's sparse pages.
constexpr uint32_t kTileBytes = 16 * KiB;

/// The alignment in bytes of each mip level that is stored in Morton order.
constexpr uint32_t kLevelAlignment = 128;

/// The tile with this number of elements. It is square, or twice as wide as high.
constexpr TileShape standardTile(uint32_t elements) {
    const uint32_t log2 = ceilLog2(elements);
    return {log2 - log2 / 2, log2 / 2};
}

/// The tile that fills a sparse page.
constexpr TileShape sparseTile(uint32_t pageSize, uint32_t elementBytes) {
    return standardTile(elementBytes != 0 ? pageSize / elementBytes : 0);
}

/// The 16 KiB tile for elements of this size. Only elements of 4, 8, 16 and so on up to 1,024 bits are ever tiled.
constexpr std::optional<TileShape> tileForElementBits(uint32_t bits) {
    if (!std::has_single_bit(bits) || bits < 4 || bits > 1024) {
        return std::nullopt;
    }
    return standardTile(8 * kTileBytes / bits);
}

/// Fits the tile to a mip level that is narrower but higher than the tile, or wider but lower. The tile gets the
/// level's width or height, whichever is smaller, and keeps its area.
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

/// A mip level as rows of equal tiles, each in Morton order.
struct TileGrid {
    TileShape tile{};
    uint32_t tilesPerRow = 1;
    uint32_t tileRows = 1;
    uint64_t tileBytes = 0;
};

/// One plane of a twiddled texture whose mip levels are divided into tiles instead of padded to powers of two.
struct zqvsTwiddledBlockInfo {
    uint32_t width = 0;  ///< The width of mip level 0 in pixels.
    uint32_t height = 0;
    uint32_t pageSize = 0;
    uint32_t levelCount = 0;
    uint32_t pagesPerTile = 0;
    TileShape padded{};  ///< The padded size of mip level 0 in elements.
    TileShape tile{};
    uint32_t bytesPerPixel = 0;  ///< The size of a pixel with all its samples, or of a compressed block.
    /// The log2 of the alignment of a mip level's width and height. A level that is narrower or lower than the
    /// alignment is not aligned at all.
    uint32_t widthAlignLog2 = 0;
    /// If set, a mip level's padded size is `padded`, halved once per level. If not, each level's own size is padded.
    bool paddedAddressing = false;
    uint32_t blockWidth = 1;
    uint32_t blockHeight = 1;

    /// `levelWidth` and `levelHeight` are in elements, and `addressing` is the level's padded size.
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

constexpr uint32_t levelExtent(uint32_t extent, uint32_t level) {
    return level < 32 ? std::max(extent >> level, 1u) : 1;
}

constexpr uint32_t levelExtentInBlocks(uint32_t extent, uint32_t level, uint32_t block) {
    return divideRoundingUp(levelExtent(extent, level), block);
}

struct Rect {
    uint32_t x = 0;
    uint32_t y = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    constexpr bool operator==(const Rect&) const = default;
};

}  // namespace ZQV
