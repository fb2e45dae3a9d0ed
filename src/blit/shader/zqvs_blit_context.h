// The shader back end. It has one uber program for each family of blits, which runs on the encoder's compute context
// like any kernel. The context's own pipeline and bindings are restored afterwards.
#pragma once

#include "blit/operations/zqvs_blit_back_end.h"
#include "compute/zqvs_compute_context.h"

namespace ZQV {

class BlitContext final : public BlitBackEnd {
public:
    /// With CommandEncoding::Newer, the application keeps resources resident, and encodes the barriers between blits of
    /// the same buffer. This class then only encodes those between blits of the same texture.
    BlitContext(ComputeContext& compute, CommandEncoding encoding)
        : compute_(compute), isClassic_(encoding == CommandEncoding::Classic) {}

    void blitICBCommon(const CommandBlit& blit) override;
    /// Returns false, with a report, for slices that no program can copy.
    bool copyTensor(const NYQTensor& destination, const NYQTensorSlice& destinationSlice, const NYQTensor& source,
                    const NYQTensorSlice& sourceSlice);

    /// The memory that blits have touched. The encoder clears this when the pass ends, and at barriers of its own.
    BlitUtil::ResourceOverlappingTracker tracker;

private:
    struct Footprint : BlitFootprint {
        bool isSparse = false;
    };

    ContextCommon& context() const override { return compute_; }
    bool canDraw() const override { return false; }
    void orderAfterEarlierPieces() override;
    void copyBytes(BufferPosition destination, BufferPosition source, uint32_t length) override;
    void fillBytes(BufferPosition destination, uint32_t length, std::span<const std::byte> pattern) override;
    void copyImage(const BlitImage& destination, uint32_t z, const BlitImage& source, const BlitRegion* region,
                   BlitFlags flags) override;
    void copyRows(const RowCopy& copy) override;
    void blitCDMSparseMiptail(const MiptailLocation& destination, const MiptailLocation& source) override;
    void fillImage(const BlitImage& image, uint32_t z, const BlitRegion& region, const BlitViewFormat& format,
                   const FillValue& value, FillPart part) override;
    void barrierBeforeFastClear() override { barrier(); }
    void fastClear(const FastClear& clear) override;
    void markHeadersUncompressed(const BlitImage& headers, uint16_t marker) override;
    void clearHeaders(const BlitImage& headers, uint32_t z) override;

    bool copyTensorInHalves(const NYQTensor& destination, const NYQTensorSlice& destinationSlice,
                            const NYQTensor& source, const NYQTensorSlice& sourceSlice, uint64_t unitElements);
    void blitCDMBuffer(BufferPosition destination, BufferPosition source, uint32_t length, uint32_t patternBytes);
    void blitCDMTextureToBuffer(const RowCopy& copy);
    void copyNormalizedRows(const RowCopy& copy);
    /// If `rows.bytesPerRow` and `bytesPerTexel` are 0, every texel gets the one element at the rows' start.
    void blitCDMBufferToTexture(const BlitImage& image, uint32_t z, const BlitRegion& region, _BlitTextureFormat code,
                                const BufferImages& rows, uint32_t bytesPerTexel, BlitFlags flags = {});
    void fillHeaders(const BlitImage& headers, uint32_t z, uint32_t word);
    /// Launches the program that writes the region. The source must be bound, and described in `record`.
    void dispatchToTexture(UberBlitKind kind, const BlitImage& image, const BlitRegion& region,
                           TextureBlitRecord record, const Footprint& source, bool isFlagged);

    Footprint footprintOf(const BlitImage& image, uint32_t z) const;
    Footprint footprintOf(GPUVirtualAddressRange memory) const;
    /// Encodes a barrier if a blit needs one before it. Returns whether the blit needs another after it.
    bool checkBarrierRequirement(const Footprint& source, const Footprint& destination);
    void barrier(eZQVBarrierVisibility visibility = eZQVBarrierVisibility::Device);
    /// Encodes a barrier if blits have written memory since the last barrier. Call this before work whose accesses
    /// aren't tracked.
    void waitForTrackedBlits();
    void barrierIfConcurrent();

    const ComputePipeline& uberPipeline(UberBlitKind kind) const;
    /// Keeps the resource alive. Returns it if the dispatches that use it must also list it, else null.
    const NYQResource* retain(const NYQResource* resource);
    /// Binding and dispatching need an open DriverKernelScope.
    void bindMemory(uint32_t slot, BufferPosition position);
    void bindImage(uint32_t slot, const BlitImage& image, uint32_t z);
    void dispatch(BlockSize grid, BlockSize largestThreadgroup);
    void dispatchRow(uint32_t threads) { dispatch({threads, 1}, {maxThreads(), 1}); }
    uint32_t maxThreads() const;
    BufferPosition placeValue(const FillValue& value, size_t bytes);

    ComputeContext& compute_;
    const bool isClassic_;
};

}  // namespace ZQV
