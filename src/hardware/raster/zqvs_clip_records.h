// What limits a draw to a part of the target and of the depth range: the entries of a pass's scissor and depth-bias
// tables, a viewport's tiles, and the records by which the GPU corrects them for a mutable rate map.
#pragma once

#include "support/zqvs_bits.h"

#include <array>

namespace ZQV {

constexpr uint32_t kMaxViewports = 16;
constexpr uint32_t kMaxTableEntries = UINT16_MAX;

/// In pixels of the surface; the maxima are exclusive.
template <class Surface>
struct PixelRect {
    /// No target reaches further, nor the screen of a rate map.
    static constexpr uint32_t kMaxPixel = 16384;

    uint32_t minX = 0;
    uint32_t maxX = 0;
    uint32_t minY = 0;
    uint32_t maxY = 0;

    bool operator==(const PixelRect&) const = default;
    constexpr bool empty() const { return minX == maxX || minY == maxY; }
};
/// Of the render target.
using ClipRect = PixelRect<struct TargetSurface>;
/// Of the screen that a rate map shrinks. Only the map leads from there to the target.
using ScreenRect = PixelRect<struct ScreenSurface>;

struct DepthRange {
    float nearDepth = 0;
    float farDepth = 1;

    bool operator==(const DepthRange&) const = default;
};

struct ScissorBits {
    static constexpr BitField<0, 16> kMax{};
    static constexpr BitField<16, 16> kMin{};

    uint32_t x = 0;
    uint32_t y = 0;
    DepthRange depth;

    bool operator==(const ScissorBits&) const = default;
    static constexpr ScissorBits make(const ClipRect& rect, DepthRange depth = {}) {
        return {kMin(rect.minX) | kMax(rect.maxX), kMin(rect.minY) | kMax(rect.maxY), depth};
    }
};

struct DepthBiasBits {
    float constant = 0;
    float slopeScale = 0;
    float clamp = 0;

    bool operator==(const DepthBiasBits&) const = default;

    /// The constant counts steps of the depth format, and is rounded away from zero by one of them.
    constexpr DepthBiasBits forUnorm16Depth() const {
        constexpr float kStep = 1.0f / UINT16_MAX;
        return {constant * kStep + (std::bit_cast<int32_t>(constant) < 0 ? -kStep : kStep), slopeScale, clamp};
    }
};
static_assert(sizeof(ScissorBits) == 16 && sizeof(DepthBiasBits) == 12);

/// A viewport's two words in the raster token: the tiles that it may touch.
struct TileClipWords {
    static constexpr uint32_t kTilePixels = 32;
    static constexpr BitField<0, 9> kLastTile{};
    static constexpr BitField<16, 9> kFirstTile{};
    static constexpr BitField<31> kEnable{};
    static_assert(ClipRect::kMaxPixel / kTilePixels - 1 == kLastTile.max);

    /// The columns are the low half.
    static constexpr uint64_t make(const ClipRect& region) {
        const auto span = [](uint32_t min, uint32_t max) {
            return kFirstTile(min / kTilePixels) | kLastTile((max - 1) / kTilePixels);
        };
        return region.empty()
                   ? kEnable(1)
                   : kEnable(1) | span(region.minX, region.maxX) | uint64_t{span(region.minY, region.maxY)} << 32;
    }
};

/// What a fragment program reads to clamp the depth that it writes.
struct DepthRangesRecord {
    uint32_t viewportCount;
    std::array<DepthRange, kMaxViewports> ranges;  ///< Ascending; all ones while depth is clipped.
};
static_assert(sizeof(DepthRangesRecord) == 132);

/// Asks the pass's patch draw to map a rectangle through the rate map, as that is when the pass runs.
struct VRRPatchRecord {
    enum class Kind : uint32_t { Scissor, Viewport, TileDispatch };

    struct Rectangle {
        uint32_t minX, minY, maxX, maxY;
        uint32_t viewport;
    };
    struct Dispatch {
        uint32_t threadsWidth, threadsHeight;
        uint32_t tileWidth, tileHeight;
        uint32_t x, y, width, height;
        uint32_t layer;  ///< All ones for every layer.
    };

    Kind kind;
    uint32_t layerCount;
    GpuAddress target;
    union {
        Dispatch dispatch;
        Rectangle rectangle;
    };

    static constexpr VRRPatchRecord forRectangle(Kind kind, uint32_t layerCount, GpuAddress target,
                                                 const ScreenRect& rect, uint32_t viewport) {
        return {.kind = kind,
                .layerCount = layerCount,
                .target = target,
                .rectangle = {rect.minX, rect.minY, rect.maxX, rect.maxY, viewport}};
    }
};
static_assert(sizeof(VRRPatchRecord) == 56 && offsetof(VRRPatchRecord, rectangle.viewport) == 32);

}  // namespace ZQV
