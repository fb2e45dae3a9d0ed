// The state record with the viewports, and with the tiles that each viewport may touch.
#pragma once

#include "hardware/raster/zqvs_clip_records.h"
#include "hardware/raster/zqvs_stage_words.h"

#include <nyxel/render_types.h>

#include <array>
#include <span>

namespace ZQV::PPPEncoderGen6 {

struct ViewportTransform {
    float centerX = 0;
    float halfWidth = 0;
    float centerY = 0;
    float negatedHalfHeight = 0;
    float nearDepth = 0;
    float depthRange = 0;
};

struct RasterToken {
    static constexpr uint32_t kHeader = StateRecordHeader::PresRegionClip(1) | StateRecordHeader::PresViewport(1);
    static constexpr BitField<0> kViewportsOverlap{};  ///< A field of `flags`.

    static constexpr size_t byteSizeFor(uint32_t count) {
        return 2 * sizeof(uint32_t) + count * (sizeof(uint64_t) + sizeof(ViewportTransform));
    }
    /// One viewport over a whole render target, for the driver's own draws.
    static RasterToken wholeTarget(uint32_t width, uint32_t height);

    /// Sets up to kMaxViewports viewports. The caller sets `clipWords`.
    void setViewports(std::span<const NYQViewport> viewports);
    uint32_t viewportCount() const { return StateRecordHeader::ViewportCount.get(header) + 1; }
    size_t byteSize() const { return byteSizeFor(viewportCount()); }
    uint32_t* emit(uint32_t* out) const;

    uint32_t header = kHeader;
    std::array<uint64_t, kMaxViewports> clipWords{};  ///< The TileClipWords of each viewport.
    uint32_t flags = 0;
    std::array<ViewportTransform, kMaxViewports> transforms{};
};

}  // namespace ZQV::PPPEncoderGen6
