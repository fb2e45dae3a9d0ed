#include "render/context/zqvs_clip_rects.h"

#include "render/pass/zqvs_render_dirty_bits.h"

#include <cmath>

namespace ZQV {
namespace {

uint32_t toPixel(double coordinate) {
    return coordinate > 0 ? static_cast<uint32_t>(std::min<double>(coordinate, UINT32_MAX)) : 0;
}

ClipRect rectOf(const NYQViewport& viewport) {
    const double right = viewport.originX + viewport.width;
    const double bottom = viewport.originY + viewport.height;
    if (std::isnan(right) || std::isnan(bottom)) {
        return {};
    }
    return {toPixel(std::min(viewport.originX, right)), toPixel(std::ceil(std::max(viewport.originX, right))),
            toPixel(std::min(viewport.originY, bottom)), toPixel(std::ceil(std::max(viewport.originY, bottom)))};
}

ClipRect rectOf(const NYQScissorRect& scissor) {
    return {static_cast<uint32_t>(scissor.x), static_cast<uint32_t>(scissor.x + scissor.width),
            static_cast<uint32_t>(scissor.y), static_cast<uint32_t>(scissor.y + scissor.height)};
}

/// An empty result still lies inside the viewport.
ClipRect intersect(const ClipRect& viewport, const ClipRect& scissor) {
    const auto confine = [](uint32_t value, uint32_t min, uint32_t max) {
        return value < min ? min : std::min(value, max);
    };
    const uint32_t minX = confine(scissor.minX, viewport.minX, viewport.maxX);
    const uint32_t minY = confine(scissor.minY, viewport.minY, viewport.maxY);
    return {minX, confine(scissor.maxX, minX, viewport.maxX), minY, confine(scissor.maxY, minY, viewport.maxY)};
}

bool isTileAligned(const ClipRect& rect) {
    return !rect.empty() && (rect.minX | rect.maxX | rect.minY | rect.maxY) % TileClipWords::kTilePixels == 0;
}

}  // namespace

ClipRectContextGen3::ClipRectContextGen3(uint32_t width, uint32_t height, NYQRasterizationRateMap* map)
    : renderTargetRect{0, width, 0, height},
      rateMap(static_cast<ZQVQ7TFamilyRasterizationRateMap*>(map)),
      rateMapImpl(rateMap ? &rateMap->getImpl() : nullptr),
      rateMapMutable(rateMapImpl && rateMapImpl->isMutable()) {
    const auto [screenWidth, screenHeight] = screenSize();
    const NYQViewport viewport{0, 0, screenWidth, screenHeight, 0, 1};
    const NYQScissorRect scissor{0, 0, toPixel(screenWidth), toPixel(screenHeight)};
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
    // As much of the screen as every layer has pixels for.
    NYQCoordinate2D screen{INFINITY, 0};
    for (uint32_t layer = 0; layer < layerCount(); ++layer) {
        const uint32_t width = std::min(renderTargetRect.maxX, rateMapImpl->horizontal(layer).physicalSize);
        const NYQCoordinate2D corner = rateMapImpl->toScreen(size(width, renderTargetRect.maxY), layer);
        screen = {std::min(screen.x, corner.x), corner.y};
    }
    return screen;
}

ClipRect ClipRectContextGen3::toPhysical(const ClipRect& screen, uint32_t layer) const {
    if (!rateMapImpl || rateMapMutable) {
        return screen;
    }
    const auto map = [&](uint32_t x, uint32_t y) {
        return rateMapImpl->toPhysical({static_cast<float>(x), static_cast<float>(y)}, layer);
    };
    const auto nearestWithHalvesDown = [](float value) { return toPixel(std::ceil(double{value} - 0.5)); };
    const NYQCoordinate2D min = map(screen.minX, screen.minY);
    const NYQCoordinate2D max = map(screen.maxX, screen.maxY);
    return {nearestWithHalvesDown(min.x), nearestWithHalvesDown(max.x), nearestWithHalvesDown(min.y),
            nearestWithHalvesDown(max.y)};
}

void ClipRectContextGen3::setViewports(std::span<const NYQViewport> viewports, bool compatDepth) {
    viewportCount_ = entriesFor(viewports.size());
    for (uint32_t entry = 0; entry < viewportCount_; ++entry) {
        const NYQViewport& viewport = viewports[entry / layerCount()];
        const double nearDepth = compatDepth ? 2 * viewport.znear - viewport.zfar : viewport.znear;
        viewportRects_[entry] = toPhysical(rectOf(viewport), entry % layerCount());
        depthRanges_[entry] = {static_cast<float>(nearDepth), static_cast<float>(viewport.zfar)};
    }
    encodeViewportState(viewports);
}

void ClipRectContextGen3::encodeViewportState(std::span<const NYQViewport> viewports) {
    if (layerCount() == 1) {
        return rasterToken.setViewports(viewports.first(viewportCount_));
    }
    PerEntry<NYQViewport> repeated;
    for (uint32_t entry = 0; entry < viewportCount_; ++entry) {
        repeated[entry] = viewports[entry / layerCount()];
    }
    rasterToken.setViewports({repeated.data(), viewportCount_});
}

void ClipRectContextGen3::setScissors(std::span<const NYQScissorRect> scissors) {
    if (scissors.size() == 1) {
        firstScissor_ = rectOf(scissors[0]);
    }
    scissorCount_ = entriesFor(scissors.size());
    for (uint32_t entry = 0; entry < scissorCount_; ++entry) {
        scissorRects_[entry] = toPhysical(rectOf(scissors[entry / layerCount()]), entry % layerCount());
    }
}

/// A scissor that was set alone also serves the viewports that have none. Otherwise those draw nothing.
ClipRect ClipRectContextGen3::scissorOf(uint32_t entry) const {
    if (entry < scissorCount_) {
        return scissorRects_[entry];
    }
    return scissorCount_ == layerCount() ? toPhysical(firstScissor_, entry % layerCount()) : ClipRect{};
}

bool ClipRectContextGen3::updateClipRegions(uint64_t& renderStateBits) {
    allRegionsFullTarget_ = true;
    anyRegionPartial_ = false;
    allRegionsTileAligned_ = !rateMapMutable && hasDefaultDepthRanges();
    // The table has no entry for a further viewport, even if its region is what it once was.
    bool changed = std::exchange(regionCount_, viewportCount_) < viewportCount_;
    for (uint32_t entry = 0; entry < viewportCount_; ++entry) {
        const ClipRect region = intersect(viewportRects_[entry], scissorOf(entry));
        const uint64_t words = TileClipWords::make(region);
        if (std::exchange(rasterToken.clipWords[entry], words) != words) {
            renderStateBits |= RenderStateBit::kRasterToken;
        }
        allRegionsTileAligned_ &= isTileAligned(region);
        allRegionsFullTarget_ &= region == renderTargetRect;
        anyRegionPartial_ |= intersect(renderTargetRect, region) != renderTargetRect;

        const DepthRange depth = effectiveDepthRange(entry);
        changed |= std::exchange(clipRegions_[entry], region) != region;
        changed |= std::exchange(emittedDepthRanges_[entry], depth) != depth;
    }
    return changed;
}

bool ClipRectContextGen3::hasDefaultDepthRanges() const {
    return !depthClampEnabled || std::all_of(depthRanges_.begin(), depthRanges_.begin() + viewportCount_,
                                             [](DepthRange range) { return range == DepthRange{}; });
}

}  // namespace ZQV
