// An encoder's viewports and scissors, in screen pixels, and the clip regions that result: one for each viewport and
// layer of the rate map. If the map is mutable, the GPU converts the regions to pixels of the render target.
#pragma once

#include "device/objects/zqva_rasterization_rate_map.h"
#include "hardware/raster/zqvs_clip_records.h"
#include "hardware/raster/zqvs_ppp_records.h"
#include "hardware/raster/zqvs_raster_token.h"

namespace ZQV {

class ClipRectContextGen3 {
public:
    ClipRectContextGen3(uint32_t width, uint32_t height, NYQRasterizationRateMap* map);

    /// `viewports` must not be empty. With `compatDepth`, depths run from -1 to 1.
    void setViewports(std::span<const NYQViewport> viewports, bool compatDepth);
    void setScissors(std::span<const NYQScissorRect> scissors);
    /// The most viewports or scissors that can be set.
    uint32_t capacity() const { return kMaxViewports / layerCount; }

    /// Returns whether a clip region or depth range has changed. Sets RenderStateBit::kRasterToken if the next draw
    /// needs a new record of viewports and the tiles that they touch.
    bool updateClipRegions(uint64_t& renderStateBits);

    // Results of the last updateClipRegions().

    /// Whether all clip regions consist of whole tiles. `rasterToken` then clips exactly, without a scissor test.
    bool allRegionsTileAligned() const { return allRegionsTileAligned_; }
    bool canUseScissorConfigReg() const { return allRegionsFullTarget_ && hasDefaultDepthRanges(); }
    bool anyPartialScreenClip() const { return anyRegionPartial_ || !hasDefaultDepthRanges(); }
    /// With a mutable rate map, the scissor entry covers the whole target until the GPU replaces it.
    ScissorBits scissorBits(uint32_t entry) const {
        return ScissorBits::make(clipRegions_[entry], effectiveDepthRange(entry));
    }
    const ScreenRect& screenRegion(uint32_t entry) const { return screenRegions_[entry]; }

    /// The number of clip regions: viewports times layers of the rate map.
    uint32_t viewportCount() const { return viewportCount_; }
    DepthRange effectiveDepthRange(uint32_t entry) const {
        return depthClampEnabled ? depthRanges_[entry] : DepthRange{};
    }

    const ClipRect renderTargetRect;
    const Ref<ZQVQ7TFamilyRasterizationRateMap> rateMap;
    const WarpFunction* const rateMapImpl;
    const bool rateMapMutable;
    const uint32_t layerCount;  ///< 1 without a rate map.
    bool depthClampEnabled = false;
    PPPEncoderGen6::RasterToken rasterToken;

private:
    template <class T>
    using PerEntry = std::array<T, kMaxViewports>;

    NYQCoordinate2D screenSize() const;
    /// Not for mutable rate maps, whose contents only the GPU knows.
    ClipRect toTarget(const ScreenRect& screen, uint32_t layer) const;
    ScreenRect scissorOf(uint32_t viewport) const;
    void encodeViewportState(std::span<const NYQViewport> viewports);
    bool updateRegion(uint32_t entry, uint64_t& renderStateBits);
    bool updateScreenRegion(uint32_t entry, uint64_t& renderStateBits);
    bool hasDefaultDepthRanges() const;

    // Indexed by viewport, in screen pixels. Without a rate map, these are the render target's pixels.
    PerEntry<ScreenRect> viewportRects_;
    PerEntry<ScreenRect> scissorRects_;
    uint32_t scissorCount_ = 0;

    PerEntry<ClipRect> clipRegions_;
    PerEntry<ScreenRect> screenRegions_;  ///< Used only with a mutable rate map.
    PerEntry<DepthRange> depthRanges_;
    PerEntry<DepthRange> emittedDepthRanges_;
    uint32_t viewportCount_ = 0;
    uint32_t regionCount_ = 1;  ///< What viewportCount() was at the last updateClipRegions().
    bool allRegionsFullTarget_ = true;
    bool anyRegionPartial_ = false;
    bool allRegionsTileAligned_ = true;
};

}  // namespace ZQV
