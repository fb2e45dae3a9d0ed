// The hardware back end: a small program for each kind of blit, run as a kernel where that is possible, and drawn where
// the destination has several samples or a filter needs the tile's memory.
#pragma once

#include "blit/legacy/zqvs_blit_dispatch_context.h"
#include "blit/operations/zqvs_blit_back_end.h"

namespace ZQV {

class LegacyBlitContext final : public BlitBackEnd {
public:
    LegacyBlitContext(ContextCommon& context, const BlitCounterSamplingContextGen1& samples)
        : BlitBackEnd(context), commands(context, samples, kStageBlit) {}

    void blitICBCommon(const CommandBlit& blit) override;

    BlitDispatchContext commands;

private:
    /// One side of a kernel blit that involves a texture.
    struct KernelSide {
        const BlitImage* image = nullptr;
        const BufferImages* rows = nullptr;  ///< A source with neither is the fill value.

        BlitResources resources() const;
    };
    struct KernelBlit {
        KernelSide destination;
        KernelSide source;
        uint32_t destinationZ = 0;
        const BlitRegion* region = nullptr;
        _ZQKBlitTextureFormat format = _ZQKBlitTextureFormat::None;
        BlitFlags flags{};
        const FillValue* value = nullptr;
        bool isTracked = true;

        /// The side that is a texture, or the destination if both are.
        const BlitImage& image() const { return destination.image ? *destination.image : *source.image; }
    };

    // zqvs_legacy_blit_context.cpp: the choice between a kernel and a draw.

    bool canDraw() const override { return true; }
    void copyImage(const BlitImage& destination, uint32_t z, const BlitImage& source, const BlitRegion* region,
                   BlitFlags flags) override;
    void copyRows(const RowCopy& copy) override;
    void copyMultisampledRows(const RowCopy& copy);
    void fillImage(const BlitImage& image, uint32_t z, const BlitRegion& region, const BlitViewFormat& format,
                   const FillValue& value, FillPart part) override;
    void markHeadersUncompressed(const BlitImage& headers, uint16_t marker) override;
    void clearHeaders(const BlitImage& headers, uint32_t z) override;
    bool drawMipmaps(const NYQTexture& texture) override;
    void downsampleLevels(const NYQTexture& texture);

    // zqvs_kernel_blits.cpp

    void copyBytes(BufferPosition destination, BufferPosition source, uint32_t length) override;
    void fillBytes(BufferPosition destination, uint32_t length, std::span<const std::byte> pattern) override;
    void blitCDMBuffer(BufferPosition destination, BufferPosition source, uint32_t length,
                       std::span<const std::byte> pattern);
    void blitCDM(const KernelBlit& blit);
    BlitKernelLaunch launchOf(const KernelBlit& blit, const BlitRegion& region, const TextureDispatchSize& size);
    void blitCDMSparseMiptail(const MiptailLocation& destination, const MiptailLocation& source) override;
    void barrierBeforeFastClear() override { commands.waitForTrackedBlits(); }
    void fastClear(const FastClear& clear) override;
};

/// The read descriptor of a depth slice, as the hardware blit programs want it.
TextureWords sourceDescriptorOf(const BlitImage& image, uint32_t z);

}  // namespace ZQV
