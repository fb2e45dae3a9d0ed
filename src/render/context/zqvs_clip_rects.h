// An encoder's viewports and scissors, and the clip regions that they make together. With a rate map they lie on its
// screen, and each viewport has one entry for each of the map's layers. A mutable map leaves it to the GPU to find the
// entries' regions on the target.
#pragma once

#include "device/objects/zqva_rasterization_rate_map.h"
#include "hardware/raster/zqvs_clip_records.h"
#include "hardware/raster/zqvs_ppp_records.h"
#include "hardware/raster/zqvs_raster_token.h"

namespace ZQV {

class ClipRectContextGen3 {
public:
    ClipRectContextGen3(uint32_t width, uint32_t height, NYQRasterizationRateMap* map);

    /// At least one. With `compatDepth`, depths run from -1 to 1.
    void setViewports(std::span<const NYQViewport> viewports, bool compatDepth);
    void setScissors(std::span<const NYQScissorRect> scissors);
    /// How many viewports or scissors there can be.
    uint32_t capacity() const { return kMaxViewports / layerCount; }

    /// True when a region or an effective depth range has changed. Marks the raster token if its clip words have.
    bool updateClipRegions(uint64_t& renderStateBits);

    // As of the last update.

    /// The raster token's tiles clip exactly, so no scissor test is needed.
    bool allRegionsTileAligned() const { return allRegionsTileAligned_; }
    bool canUseScissorConfigReg() const { return allRegionsFullTarget_ && hasDefaultDepthRanges(); }
    bool anyPartialScreenClip() const { return anyRegionPartial_ || !hasDefaultDepthRanges(); }
    /// All of the target under a mutable map, until the GPU cuts it down to the entry's screen region.
    ScissorBits scissorBits(uint32_t entry) const {
        return ScissorBits::make(clipRegions_[entry], effectiveDepthRange(entry));
    }
    const ScreenRect& screenRegion(uint32_t entry) const { return screenRegions_[entry]; }

    /// Of entries.
    uint32_t viewportCount() const { return viewportCount_; }
    DepthRange effectiveDepthRange(uint32_t entry) const {
        return depthClampEnabled ? depthRanges_[entry] : DepthRange{};
    }

    const ClipRect renderTargetRect;
    const Ref<ZQVQ7TFamilyRasterizationRateMap> rateMap;
    const WarpFunction* const rateMapImpl;
    const bool rateMapMutable;
    const uint32_t layerCount;  ///< Of the rate map, or 1.
    bool depthClampEnabled = false;
    PPPEncoderGen6::RasterToken rasterToken;

private:
    template <class T>
    using PerEntry = std::array<T, kMaxViewports>;

    NYQCoordinate2D screenSize() const;
    /// Not for a mutable map.
    ClipRect toTarget(const ScreenRect& screen, uint32_t layer) const;
    ScreenRect scissorOf(uint32_t viewport) const;
    void encodeViewportState(std::span<const NYQViewport> viewports);
    bool updateRegion(uint32_t entry, uint64_t& renderStateBits);
    bool updateScreenRegion(uint32_t entry, uint64_t& renderStateBits);
    bool hasDefaultDepthRanges() const;

    // By viewport. Without a rate map, the screen is the target.
    PerEntry<ScreenRect> viewportRects_;
    PerEntry<ScreenRect> scissorRects_;
    uint32_t scissorCount_ = 0;

    PerEntry<ClipRect> clipRegions_;
    PerEntry<ScreenRect> screenRegions_;  ///< Of a mutable map only.
    PerEntry<DepthRange> depthRanges_;
    PerEntry<DepthRange> emittedDepthRanges_;
    uint32_t viewportCount_ = 0;
    uint32_t regionCount_ = 1;  ///< At the last update.
    bool allRegionsFullTarget_ = true;
    bool anyRegionPartial_ = false;
    bool allRegionsTileAligned_ = true;
};

}  // namespace ZQV
