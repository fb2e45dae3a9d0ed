/*
 * Turns the application's viewports and scissors from screen coordinates into clip regions in
 * render-target pixels, with one entry per viewport and layer, the layers of a viewport side by
 * side. The setters store rectangles, and updateClipRegions() later intersects them, updates the
 * clip words in `rasterToken` and reports whether anything changed. Between screen and target lies
 * an optional rasterization rate map. If that map is mutable, the regions stay in screen
 * coordinates.
 */
#include "render/context/zqvs_clip_rects.h"

#include "render/pass/zqvs_render_dirty_bits.h"

#include <cmath>

namespace ZQV {
namespace {

// NaN and negative values fail the comparison and give 0. The limit is applied before the cast,
// because converting a double beyond the integer's range is undefined.
uint32_t toPixel(double coordinate) {
    return coordinate > 0 ? static_cast<uint32_t>(std::min<double>(coordinate, ClipRect::kMaxPixel)) : 0;
}

// A negative width or height puts the second edge before the first, so the edges are sorted and
// then rounded outward. An `originX` of 100.5 with a width of -50 gives 50 to 101.
ScreenRect rectOf(const NYQViewport& viewport) {
    const double right = viewport.originX + viewport.width;
    const double bottom = viewport.originY + viewport.height;
    if (std::isnan(right) || std::isnan(bottom)) {
        return {};
    }
    return {toPixel(std::min(viewport.originX, right)), toPixel(std::ceil(std::max(viewport.originX, right))),
            toPixel(std::min(viewport.originY, bottom)), toPixel(std::ceil(std::max(viewport.originY, bottom)))};
}

ScreenRect rectOf(const NYQScissorRect& scissor) {
    const auto toPixel = [](uint64_t pixel) { return std::min<uint64_t>(pixel, ScreenRect::kMaxPixel); };
    // Each value is limited before the addition, so that even the largest 64-bit inputs can't
    // overflow the sum.
    const auto [x, width] = std::pair(toPixel(scissor.x), toPixel(scissor.width));
    const auto [y, height] = std::pair(toPixel(scissor.y), toPixel(scissor.height));
    return {narrow<uint32_t>(x), narrow<uint32_t>(toPixel(x + width)), narrow<uint32_t>(y),
            narrow<uint32_t>(toPixel(y + height))};
}

/// If nothing is left, the result is an empty rectangle inside the viewport.
template <class Surface>
PixelRect<Surface> intersect(const PixelRect<Surface>& viewport, const PixelRect<Surface>& scissor) {
    const auto confine = [](uint32_t value, uint32_t min, uint32_t max) {
        return value < min ? min : std::min(value, max);
    };
    // The maxima are confined to no less than the new minima, so the result is never inverted. A
    // viewport from 100 to 200 and a scissor from 300 to 400 give 200 to 200.
    const uint32_t minX = confine(scissor.minX, viewport.minX, viewport.maxX);
    const uint32_t minY = confine(scissor.minY, viewport.minY, viewport.maxY);
    return {minX, confine(scissor.maxX, minX, viewport.maxX), minY, confine(scissor.maxY, minY, viewport.maxY)};
}

bool isTileAligned(const ClipRect& rect) {
    // One remainder can test all four edges only if the tile size is a power of two. With 32,
    // edges of 64 and 48 combine to 112, which leaves 16.
    return !rect.empty() && (rect.minX | rect.maxX | rect.minY | rect.maxY) % TileClipWords::kTilePixels == 0;
}

}  // namespace

ClipRectContextGen3::ClipRectContextGen3(uint32_t width, uint32_t height, NYQRasterizationRateMap* map)
    : renderTargetRect{0, width, 0, height},
      rateMap(static_cast<ZQVQ7TFamilyRasterizationRateMap*>(map)),
      rateMapImpl(rateMap ? &rateMap->getImpl() : nullptr),
      rateMapMutable(rateMapImpl && rateMapImpl->isMutable()),
      layerCount(rateMapImpl ? rateMapImpl->layerCount() : 1) {
    clipRegions_.fill(renderTargetRect);
    rasterToken.clipWords.fill(TileClipWords::make(renderTargetRect));
    const auto [screenWidth, screenHeight] = screenSize();
    const NYQViewport viewport{0, 0, screenWidth, screenHeight, 0, 1};
    // A rate map knows positions only to 1/256 pixel, so the screen's edge may seem to lie just before a whole pixel.
    const NYQScissorRect scissor{0, 0, toPixel(std::round(screenWidth)), toPixel(std::round(screenHeight))};
    setViewports({&viewport, 1}, false);
    setScissors({&scissor, 1});
}

NYQCoordinate2D ClipRectContextGen3::screenSize() const {
    const auto size = [](uint32_t width, uint32_t height) {
        return NYQCoordinate2D{static_cast<float>(width), static_cast<float>(height)};
    };
    if (!rateMapImpl) {
        return size(renderTargetRect.maxX, renderTargetRect.maxY);
    }
    if (rateMapMutable) {
        return size(rateMapImpl->horizontal(0).screenSize, rateMapImpl->vertical().screenSize);
    }
    // Finds the part of the screen that all layers of the rate map cover. They differ in width, but not in height.
    NYQCoordinate2D screen{INFINITY, 0};
    for (uint32_t layer = 0; layer < layerCount; ++layer) {
        // A layer can be narrower than the render target, and only the part inside both counts.
        // The smallest screen width wins, so corners at 1900 and 1800 give 1800.
        const uint32_t width = std::min(renderTargetRect.maxX, rateMapImpl->horizontal(layer).physicalSize);
        const NYQCoordinate2D corner = rateMapImpl->toScreen(size(width, renderTargetRect.maxY), layer);
        screen = {std::min(screen.x, corner.x), corner.y};
    }
    return screen;
}

ClipRect ClipRectContextGen3::toTarget(const ScreenRect& screen, uint32_t layer) const {
    if (!rateMapImpl) {
        return {screen.minX, screen.maxX, screen.minY, screen.maxY};
    }
    const auto map = [&](uint32_t x, uint32_t y) {
        return rateMapImpl->toPhysical({static_cast<float>(x), static_cast<float>(y)}, layer);
    };
    // 10.5 becomes 10 and 10.6 becomes 11. Minimum and maximum edges round alike, so rectangles
    // that meet on the screen also meet in the target.
    const auto nearestWithHalvesDown = [](float value) { return toPixel(std::ceil(double{value} - 0.5)); };
    const NYQCoordinate2D min = map(screen.minX, screen.minY);
    const NYQCoordinate2D max = map(screen.maxX, screen.maxY);
    return {nearestWithHalvesDown(min.x), nearestWithHalvesDown(max.x), nearestWithHalvesDown(min.y),
            nearestWithHalvesDown(max.y)};
}

void ClipRectContextGen3::setViewports(std::span<const NYQViewport> viewports, bool compatDepth) {
    std::ranges::transform(viewports, viewportRects_.begin(), [](const NYQViewport& view) { return rectOf(view); });
    viewportCount_ = static_cast<uint32_t>(viewports.size()) * layerCount;
    for (uint32_t entry = 0; entry < viewportCount_; ++entry) {
        const NYQViewport& viewport = viewports[entry / layerCount];
        // The near end moves back by the length of the range, so 0 to 1 becomes -1 to 1.
        const double nearDepth = compatDepth ? 2 * viewport.znear - viewport.zfar : viewport.znear;
        depthRanges_[entry] = {static_cast<float>(nearDepth), static_cast<float>(viewport.zfar)};
    }
    encodeViewportState(viewports);
}

void ClipRectContextGen3::encodeViewportState(std::span<const NYQViewport> viewports) {
    if (layerCount == 1) {
        return rasterToken.setViewports(viewports);
    }
    PerEntry<NYQViewport> repeated;
    for (uint32_t entry = 0; entry < viewportCount_; ++entry) {
        repeated[entry] = viewports[entry / layerCount];
    }
    rasterToken.setViewports({repeated.data(), viewportCount_});
}

void ClipRectContextGen3::setScissors(std::span<const NYQScissorRect> scissors) {
    std::ranges::transform(scissors, scissorRects_.begin(), [](const NYQScissorRect& rect) { return rectOf(rect); });
    scissorCount_ = static_cast<uint32_t>(scissors.size());
}

/// A single scissor applies to all viewports. With several scissors, a viewport without its own scissor draws nothing.
ScreenRect ClipRectContextGen3::scissorOf(uint32_t viewport) const {
    return viewport < scissorCount_ ? scissorRects_[viewport] : scissorCount_ == 1 ? scissorRects_[0] : ScreenRect{};
}

bool ClipRectContextGen3::updateClipRegions(uint64_t& renderStateBits) {
    // With a mutable map, positions in the render target are unknown here, so the flags take their
    // cautious values and updateScreenRegion() leaves them alone.
    allRegionsFullTarget_ = allRegionsTileAligned_ = !rateMapMutable;
    anyRegionPartial_ = rateMapMutable;
    // More viewports than at the last update need more scissor-table entries, even if no clip region has changed.
    bool changed = std::exchange(regionCount_, viewportCount_) < viewportCount_;
    for (uint32_t entry = 0; entry < viewportCount_; ++entry) {
        // `|=` runs the update for each entry even once `changed` is set. With `||`, later entries
        // would keep their old regions.
        changed |= rateMapMutable ? updateScreenRegion(entry, renderStateBits) : updateRegion(entry, renderStateBits);
        const DepthRange depth = effectiveDepthRange(entry);
        changed |= std::exchange(emittedDepthRanges_[entry], depth) != depth;
    }
    allRegionsTileAligned_ &= hasDefaultDepthRanges();
    return changed;
}

bool ClipRectContextGen3::updateRegion(uint32_t entry, uint64_t& renderStateBits) {
    const uint32_t viewport = entry / layerCount;
    const uint32_t layer = entry % layerCount;
    const ClipRect region = intersect(toTarget(viewportRects_[viewport], layer), toTarget(scissorOf(viewport), layer));
    const uint64_t words = TileClipWords::make(region);
    // The clip words can stay the same while the region moves. So the token becomes dirty only if
    // the words differ, whereas the result reports a change of the region itself.
    if (std::exchange(rasterToken.clipWords[entry], words) != words) {
        renderStateBits |= RenderStateBit::kRasterToken;
    }
    allRegionsTileAligned_ &= isTileAligned(region);
    allRegionsFullTarget_ &= region == renderTargetRect;
    // A region that extends beyond the target isn't partial. With a target width of 1000, a region
    // from 0 to 1200 is cut to 1000, so it counts neither as partial nor as full target.
    anyRegionPartial_ |= intersect(renderTargetRect, region) != renderTargetRect;
    return std::exchange(clipRegions_[entry], region) != region;
}

/// `rasterToken` holds the range of tiles that a clip region touches, so each change of the region makes `rasterToken`
/// dirty.
bool ClipRectContextGen3::updateScreenRegion(uint32_t entry, uint64_t& renderStateBits) {
    const uint32_t viewport = entry / layerCount;
    const ScreenRect region = intersect(viewportRects_[viewport], scissorOf(viewport));
    const bool moved = std::exchange(screenRegions_[entry], region) != region;
    renderStateBits |= moved ? RenderStateBit::kRasterToken : 0;
    return moved;
}

bool ClipRectContextGen3::hasDefaultDepthRanges() const {
    // Without depth clamping, the ranges don't matter. Entries from `viewportCount_` on may be
    // left over from earlier viewports and are not compared.
    return !depthClampEnabled || std::all_of(depthRanges_.begin(), depthRanges_.begin() + viewportCount_,
                                             [](DepthRange range) { return range == DepthRange{}; });
}

}  // namespace ZQV
