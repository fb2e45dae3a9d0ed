// Scissors, depth ranges, depth biases and viewports, as the GPU reads them.
#pragma once

#include "support/zqvs_bits.h"

#include <array>

namespace ZQV {

constexpr uint32_t kMaxViewports = 16;
constexpr uint32_t kMaxTableEntries = UINT16_MAX;

/// A rectangle in pixels of `Surface`. The maxima are exclusive.
template <class Surface>
struct PixelRect {
    /// The largest width or height of a surface.
    static constexpr uint32_t kMaxPixel = 16384;

    uint32_t minX = 0;
    uint32_t maxX = 0;
    uint32_t minY = 0;
    uint32_t maxY = 0;

    bool operator==(const PixelRect&) const = default;
    constexpr bool empty() const { return minX == maxX || minY == maxY; }
};
using ClipRect = PixelRect<struct TargetSurface>;
/// A rectangle in a rasterization-rate map's screen coordinates. Only the map can convert it to physical pixels.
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

    /// For a 16-bit depth attachment, converts `constant` from depth steps to a depth value. Also moves it one step
    /// further from zero, as the hardware needs.
    constexpr DepthBiasBits forUnorm16Depth() const {
        constexpr float kStep = 1.0f / UINT16_MAX;
        return {constant * kStep + (std::bit_cast<int32_t>(constant) < 0 ? -kStep : kStep), slopeScale, clamp};
    }
};
static_assert(sizeof(ScissorBits) == 16 && sizeof(DepthBiasBits) == 12);

/// The tiles that a viewport may touch, in two words of a RasterToken.
struct TileClipWords {
    static constexpr uint32_t kTilePixels = 32;
    static constexpr BitField<0, 9> kLastTile{};
    static constexpr BitField<16, 9> kFirstTile{};
    static constexpr BitField<31> kEnable{};
    static_assert(ClipRect::kMaxPixel / kTilePixels - 1 == kLastTile.max);

    /// The low half has the range of tile columns that `region` touches, and the high half the range of tile rows.
    static constexpr uint64_t make(const ClipRect& region) {
        const auto span = [](uint32_t min, uint32_t max) {
            return kFirstTile(min / kTilePixels) | kLastTile((max - 1) / kTilePixels);
        };
        return region.empty()
                   ? kEnable(1)
                   : kEnable(1) | span(region.minX, region.maxX) | uint64_t{span(region.minY, region.maxY)} << 32;
    }
};

/// Read by fragment programs to clamp the depth that they write.
struct DepthRangesRecord {
    uint32_t viewportCount;
    /// `nearDepth` is the lower bound. All bits are set if the draw clips depth instead of clamping it.
    std::array<DepthRange, kMaxViewports> ranges;
};
static_assert(sizeof(DepthRangesRecord) == 132);

/// Makes the GPU convert a rectangle to physical pixels, as the rasterization-rate map may change until the pass runs.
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
        uint32_t layer;  ///< All bits set: every layer.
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
