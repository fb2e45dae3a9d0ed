// The legacy blits that are drawn. Each opens a command of its own, draws once, and leaves the command for the next
// one to end.
#pragma once

#include "blit/legacy/zqvs_blit_dispatch_context.h"
#include "blit/operations/zqvs_blit_back_end.h"

namespace ZQV {

/// A draw that moves elements between plain memory and a view with several samples, or that fills a view. Linear views
/// have one sample, so each pixel's samples lie side by side in them.
struct Blit3DConfig {
    Blit3DMode mode = Blit3DMode::Fill;
    uint32_t viewSampleCount = 1;
    _ZQKBlitTextureFormat format = _ZQKBlitTextureFormat::None;
    Rect region{};  ///< In the texture.
    uint32_t pixelsPerRow = 0;
    BlockSize linearExtent{};
    uint32_t elementsPerRow = 0;
    Rect drawn{};  ///< In the render target.
    uint32_t destinationZ = 0;
    /// The linear view's rows are not the buffer's, so the program divides by this to find its place.
    std::optional<uint32_t> refoldingDivisor{};
};

/// Where render3D() takes its elements from.
struct Blit3DSource {
    const BlitImage* image = nullptr;
    BufferPosition memory{};
    const FillValue* value = nullptr;
};

// With a fast render command, which has only a fragment side.

/// Without a region, all of the source's image becomes all of the destination's.
void renderTexture(BlitDispatchContext& commands, const BlitImage& destination, uint32_t z, const BlitImage& source,
                   const BlitRegion* region, BlitFlags flags);
/// Draws nothing: the tiles are cleared, with the value in every channel, and stored.
void renderClear(BlitDispatchContext& commands, const BlitImage& destination, uint32_t z, uint32_t value,
                 BlitFlags flags = {});
void render3D(BlitDispatchContext& commands, const BlitImage& destination, const Blit3DSource& source,
              const Blit3DConfig& config, BlitFlags flags = {});
/// Makes the level after `sourceLevel`, and so many further ones, in every slice.
void renderMRCDownsample(BlitDispatchContext& commands, const BlitImage& texture, Blit3DMode mode, uint32_t sourceLevel,
                         uint32_t furtherLevels, uint32_t sliceCount);

// With a full render command, whose vertex program does the work.

void blitTextureToBufferWithTA(BlitDispatchContext& commands, const BufferImages& destination, const BlitImage& source,
                               const BlitRegion& region, _ZQKBlitTextureFormat format);
void blitICBWithTA(BlitDispatchContext& commands, const CommandBlit& blit);

}  // namespace ZQV
