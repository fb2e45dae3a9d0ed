// An encoder's viewports and scissors, and the clip regions that they make together. With a rate map, each viewport has
// one entry for each of the map's layers, in physical pixels; a mutable map leaves that mapping to the GPU.
#pragma once

#include "device/objects/zqva_rasterization_rate_map.h"
#include "hardware/raster/zqvs_clip_records.h"
#include "hardware/raster/zqvs_ppp_records.h"
#include "hardware/raster/zqvs_raster_token.h"

namespace ZQV {

class ClipRectContextGen3 {
public:
    ClipRectContextGen3(uint32_t width, uint32_t height, NYQRasterizationRateMap* map);

    /// With `compatDepth`, depths run from -1 to 1.
    void setViewports(std::span<const NYQViewport> viewports, bool compatDepth);
    void setScissors(std::span<const NYQScissorRect> scissors);

    /// True when a region or an effective depth range has changed. Marks the raster token if its clip words have.
    bool updateClipRegions(uint64_t& renderStateBits);

    // As of the last update.

    /// The raster token's tiles clip exactly, so no scissor test is needed.
    bool allRegionsTileAligned() const { return allRegionsTileAligned_; }
    bool canUseScissorConfigReg() const { return !rateMapMutable && allRegionsFullTarget_ && hasDefaultDepthRanges(); }
    bool anyPartialScreenClip() const { return rateMapMutable || anyRegionPartial_ || !hasDefaultDepthRanges(); }
    const ClipRect& clipRegion(uint32_t entry) const { return clipRegions_[entry]; }
    ScissorBits scissorBits(uint32_t entry) const {
        return ScissorBits::make(clipRegions_[entry], effectiveDepthRange(entry));
    }

    uint32_t viewportCount() const { return viewportCount_; }
    DepthRange effectiveDepthRange(uint32_t entry) const {
        return depthClampEnabled ? depthRanges_[entry] : DepthRange{};
    }
    uint32_t layerCount() const { return rateMapImpl ? rateMapImpl->layerCount() : 1; }

    const ClipRect renderTargetRect;
    const Ref<ZQVQ7TFamilyRasterizationRateMap> rateMap;
    const WarpFunction* const rateMapImpl;
    const bool rateMapMutable;
    bool depthClampEnabled = false;
    PPPEncoderGen6::RasterToken rasterToken;

private:
    template <class T>
    using PerEntry = std::array<T, kMaxViewports>;

    NYQCoordinate2D screenSize() const;
    ClipRect toPhysical(const ClipRect& screen, uint32_t layer) const;
    /// How many entries that many viewports or scissors make. What does not fit is dropped.
    uint32_t entriesFor(size_t count) const {
        return static_cast<uint32_t>(std::min<size_t>(count, kMaxViewports / layerCount())) * layerCount();
    }
    ClipRect scissorOf(uint32_t entry) const;
    void encodeViewportState(std::span<const NYQViewport> viewports);
    bool hasDefaultDepthRanges() const;

    PerEntry<ClipRect> viewportRects_;
    PerEntry<ClipRect> scissorRects_;
    PerEntry<ClipRect> clipRegions_;
    PerEntry<DepthRange> depthRanges_;
    PerEntry<DepthRange> emittedDepthRanges_;
    ClipRect firstScissor_;  ///< The last scissor that was set alone, on the screen.
    uint32_t viewportCount_ = 0;
    uint32_t scissorCount_ = 0;
    uint32_t regionCount_ = 1;  ///< At the last update.
    bool allRegionsFullTarget_ = true;
    bool anyRegionPartial_ = false;
    bool allRegionsTileAligned_ = true;
};

}  // namespace ZQV
