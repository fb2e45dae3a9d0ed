// Blits that the legacy back end draws. Each blit begins a command of its own, which stays open until the next command.
#pragma once

#include "blit/legacy/zqvs_blit_dispatch_context.h"
#include "blit/operations/zqvs_blit_back_end.h"

namespace ZQV {

/// A draw that copies between a buffer and a multisampled texture, or fills a texture. The GPU sees the buffer as a
/// linear texture. Each of its texels holds one sample, and the samples of a pixel lie side by side.
struct Blit3DConfig {
    Blit3DMode mode = Blit3DMode::Fill;
    uint32_t viewSampleCount = 1;
    _ZQKBlitTextureFormat format = _ZQKBlitTextureFormat::None;
    Rect region{};  ///< The pixels to copy or fill.
    uint32_t pixelsPerRow = 0;
    BlockSize linearExtent{};
    uint32_t elementsPerRow = 0;
    Rect drawn{};  ///< The part of the render target to draw: `region`, or all of a destination buffer.
    uint32_t destinationZ = 0;
    /// Only set if the buffer's rows are too long for a linear texture, which then has several rows per buffer row.
    /// The program divides a position in the buffer by this number, to find the row of the source. If the buffer is the
    /// destination, the number is the length of a buffer row in pixels. If the buffer is the source, the number is the
    /// width of the linear texture.
    std::optional<uint32_t> refoldingDivisor{};
};

struct Blit3DSource {
    const BlitImage* image = nullptr;
    BufferPosition memory{};
    const FillValue* value = nullptr;
};

// The following blits are drawn in a fast render command, which has only a fragment stage.

/// Copies `region` of an image. If `region` is null, scales the whole source to the whole destination.
void renderTexture(BlitDispatchContext& commands, const BlitImage& destination, uint32_t z, const BlitImage& source,
                   const BlitRegion* region, BlitFlags flags);
/// Sets every channel to `value` by clearing and storing the tiles. No primitive is drawn.
void renderClear(BlitDispatchContext& commands, const BlitImage& destination, uint32_t z, uint32_t value,
                 BlitFlags flags = {});
void render3D(BlitDispatchContext& commands, const BlitImage& destination, const Blit3DSource& source,
              const Blit3DConfig& config, BlitFlags flags = {});
/// Makes the mipmap level after `sourceLevel`, and `furtherLevels` more, in every slice.
void renderMRCDownsample(BlitDispatchContext& commands, const BlitImage& texture, Blit3DMode mode, uint32_t sourceLevel,
                         uint32_t furtherLevels, uint32_t sliceCount);

// The following blits are drawn in a full render command, whose vertex program does the copy.

void blitTextureToBufferWithTA(BlitDispatchContext& commands, const BufferImages& destination, const BlitImage& source,
                               const BlitRegion& region, _ZQKBlitTextureFormat format);
void blitICBWithTA(BlitDispatchContext& commands, const CommandBlit& blit);

}  // namespace ZQV
