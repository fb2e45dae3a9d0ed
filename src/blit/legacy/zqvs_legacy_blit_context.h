// The legacy back end, which has a small program for each kind of blit. Most blits run as kernels. Those whose
// destination has several samples, or whose filter needs the tile's memory, are drawn.
#pragma once

#include "blit/legacy/zqvs_blit_dispatch_context.h"
#include "blit/operations/zqvs_blit_back_end.h"

#include <variant>

namespace ZQV {

class LegacyBlitContext final : public BlitBackEnd {
public:
    LegacyBlitContext(ContextCommon& context, const BlitCounterSamplingContextGen1& samples)
        : commands(context, samples, kStageBlit) {}

    void blitICBCommon(const CommandBlit& blit) override;

    BlitDispatchContext commands;

private:
    /// A blit that runs as a compute kernel. Its source, its destination or both are images.
    struct KernelBlit {
        std::variant<const BlitImage*, const BufferImages*> destination;
        std::variant<const BlitImage*, const BufferImages*, const FillValue*> source;
        uint32_t destinationZ = 0;
        const BlitRegion* region = nullptr;
        _ZQKBlitTextureFormat format = _ZQKBlitTextureFormat::None;
        BlitFlags flags{};

        // Null if the destination or source is not an image.
        const BlitImage* destinationImage() const;
        const BlitImage* sourceImage() const;
        const BlitImage& image() const { return destinationImage() ? *destinationImage() : *sourceImage(); }
    };

    ContextCommon& context() const override { return commands.context; }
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

/// The descriptor with which the legacy blit programs read a depth slice.
TextureWords sourceDescriptorOf(const BlitImage& image, uint32_t z);

}  // namespace ZQV
