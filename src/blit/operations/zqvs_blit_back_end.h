// Every blit, written once. An operation chooses views, cuts the work into pieces and orders them; a back end turns
// each piece into GPU work. The destination always comes before the source.
#pragma once

#include "blit/zqvs_blit_types.h"
#include "hardware/blit/zqvs_blit_records.h"
#include "hardware/zqvs_extent.h"

#include <nyxel/blit_encoder.h>

namespace ZQV {

/// Copies commands between indirect command buffers, or resets them.
struct CommandBlit {
    BufferPosition destination;
    uint32_t destinationIndex;
    BufferPosition source;  ///< Nowhere for a reset.
    uint32_t sourceIndex;
    uint32_t count;
    bool isCompute;

    bool isCopy() const { return source.resource != nullptr; }
};

/// The whole macroblocks inside a fill of a compressed level.
struct FastClear {
    /// Calls `dispatch(keyWord, address, threadsAcross)` for each depth slice of the headers, then of the texels.
    template <class Dispatch>
    void forEachDispatch(Dispatch dispatch) const {
        for (uint32_t z = firstZ; z != endZ; ++z) {
            dispatch(headerKey, target.headerAddress(z), headerThreads);
        }
        for (uint32_t z = firstZ; z != endZ; ++z) {
            dispatch(texelKey, target.position(z).address, texelThreads);
        }
    }

    const Subresource& target;
    uint32_t firstZ;
    uint32_t endZ;
    uint32_t rows;
    uint32_t headerKey = 0;
    uint32_t headerThreads = 0;
    uint32_t texelKey = 0;
    uint32_t texelThreads = 0;
    FastClearArguments arguments{};
};

class BlitBackEnd {
public:
    BlitBackEnd() = default;
    BlitBackEnd(const BlitBackEnd&) = delete;

    // zqvs_buffer_blits.cpp

    /// The ranges may overlap.
    void copyBufferToBuffer(BufferPosition destination, BufferPosition source, uint64_t size);
    /// The pattern has 1, 2, 4, 8 or 16 bytes.
    void fillBuffer(BufferPosition destination, uint64_t size, std::span<const std::byte> pattern);

    // zqvs_texture_copies.cpp

    /// Each plane that the two formats have in common.
    void copyTextureRegion(const Subresource& destination, NYQOrigin destinationOrigin, const Subresource& source,
                           NYQOrigin sourceOrigin, NYQSize size);
    /// Whole subresources, which may overlap.
    void copyTextureToTexture(const Subresource& destination, const Subresource& source, uint32_t sliceCount,
                              uint32_t levelCount);

    // zqvs_buffer_texture_copies.cpp

    void copyBufferToTexture(const Subresource& destination, NYQOrigin origin, NYQSize size, const BufferImages& source,
                             NYQBlitOptions options);
    void copyTextureToBuffer(const BufferImages& destination, const Subresource& source, NYQOrigin origin, NYQSize size,
                             NYQBlitOptions options);

    // zqvs_texture_fill.cpp

    void fillTexture(const Subresource& target, NYQRegion region, const FillValue& value);

    // zqvs_texture_upkeep.cpp

    /// False, with a report, for a format of which the GPU makes none.
    bool generateMipmapsForTexture(const NYQTexture& texture);
    void optimizeContentsForCompressedAccess(const Subresource& subresource);
    void optimizeContentsForUncompressedAccess(const Subresource& subresource);
    void invalidateCompressedTexture(const Subresource& subresource);

    virtual void blitICBCommon(const CommandBlit& blit) = 0;
    /// Without a region, all of the source's image becomes all of the destination's.
    virtual void copyImage(const BlitImage& destination, uint32_t z, const BlitImage& source, const BlitRegion* region,
                           BlitFlags flags = {}) = 0;

protected:
    static constexpr uint64_t kBounceBytes = 32 * KiB;

    /// The strips in which a region goes through the bounce area. Unless its elements are very large, they hold whole
    /// macroblocks, since a lossy one would suffer from each strip that it is written in.
    struct BounceStrips {
        BounceStrips(uint64_t regionWidth, uint64_t elementBytes)
            : width(std::min(regionWidth, kBounceBytes / (kSide * elementBytes))),
              pitch(alignUp(width, ByteSplit::kWidestElement) * elementBytes),
              height(kBounceBytes / pitch < kSide ? kBounceBytes / pitch : alignDown(kBounceBytes / pitch, kSide)) {}

        static constexpr uint64_t kSide = InterchangeTiledMemory::kLargeTileExtent;

        uint64_t width;
        uint64_t pitch;
        uint64_t height;
    };

    enum class Direction : bool { ToTexture, ToBuffer };
    enum class FillPart : bool { PlainLevel, CompressedEdge };

    /// One image between a buffer and a view. The region's origin on the buffer's side is 0.
    struct RowCopy {
        Direction direction;
        const BlitImage& image;
        const BlitViewFormat& format;
        BufferImages rows;
        BlitRegion region;
        uint32_t destinationZ;
    };

    ~BlitBackEnd() = default;

    // What a back end supplies.

    virtual ContextCommon& context() const = 0;
    /// Whether it can draw, as it must for multisampled destinations.
    virtual bool canDraw() const = 0;
    /// For a back end that does not track which pieces of plain memory depend on one another.
    virtual void orderAfterEarlierPieces() {}

    /// The ranges do not overlap.
    virtual void copyBytes(BufferPosition destination, BufferPosition source, uint32_t length) = 0;
    virtual void fillBytes(BufferPosition destination, uint32_t length, std::span<const std::byte> pattern) = 0;
    /// For rows over which no plain linear texture can be laid.
    virtual void copyRows(const RowCopy& copy) = 0;
    virtual void blitCDMSparseMiptail(const MiptailLocation& destination, const MiptailLocation& source) = 0;

    virtual void fillImage(const BlitImage& image, uint32_t z, const BlitRegion& region, const BlitViewFormat& format,
                           const FillValue& value, FillPart part) = 0;
    virtual void barrierBeforeFastClear() = 0;
    virtual void fastClear(const FastClear& clear) = 0;
    virtual void markHeadersUncompressed(const BlitImage& headers, uint16_t marker) = 0;
    virtual void clearHeaders(const BlitImage& headers, uint32_t z) = 0;
    /// False to leave them to filtered copies.
    virtual bool drawMipmaps(const NYQTexture&) { return false; }

    /// Calls `copy(to, z, from)` for each image of each level but the first, with the level before it.
    void filterLevels(const NYQTexture& texture,
                      sys::FunctionRef<void(const BlitImage&, uint32_t, const BlitImage&)> copy);

    BufferPosition getBlitBounceBuffer();
    bool isBounceBuffer(BufferPosition position) const { return position.resource == bounceBuffer_.resource; }

private:
    struct MemRange {
        GpuAddress begin;
        GpuAddress end;
    };
    struct CopyRange {
        GpuAddress destination;
        GpuAddress source;
        uint64_t length;
    };

    void copyInPieces(BufferPosition destination, BufferPosition source, uint64_t size);
    void copyOverlapping(BufferPosition destination, BufferPosition source, const RunMove& move);

    void copyTextureToTextureImpl(const Subresource& destination, NYQOrigin destinationOrigin,
                                  const Subresource& source, NYQOrigin sourceOrigin, NYQSize size);
    /// In strips, through the bounce area.
    void copyThroughRows(const Subresource& destination, NYQOrigin to, const Subresource& source, NYQOrigin from,
                         NYQSize size);
    void copyWithoutViews(const Subresource& destination, NYQOrigin destinationOrigin, const Subresource& source,
                          NYQOrigin sourceOrigin, NYQSize size);
    void collectSourceRanges(const Subresource& source);
    bool overlapsSource(GpuAddress begin, uint64_t length) const;
    void copyOrDeferDepthSlices(const Subresource& destination, const Subresource& source);
    void copyDeferredRanges(const NYQTexture& destination, const NYQTexture& source);

    void copyBufferImages(Direction direction, const Subresource& subresource, NYQOrigin origin, NYQSize size,
                          const BufferImages& buffer);
    void copyOneBlockEach(Direction direction, const Subresource& subresource, uint64_t firstZ, uint64_t depth,
                          const BufferImages& buffer);
    void copyBufferImage(const RowCopy& copy, const Subresource& subresource);

    void fillCompressedLevel(const Subresource& target, const FastClearPlan& plan, const TextureRegion& box,
                             BlitViewFormat format, const FillValue& value);

    BufferPosition bounceBuffer_;
    // The lists of one copy of whole subresources. They are kept for their memory.
    std::vector<MemRange> sourceRanges_;
    std::vector<CopyRange> deferredRanges_;
};

/// Calls `visit(subresource)` for each level of each slice.
template <class Visit>
void forEachSubresource(const NYQTexture& object, Visit visit) {
    const Texture& texture = ZQVQ7TFamilyTexture::implOf(object);
    for (uint32_t slice = 0; slice < texture.sliceCount(); ++slice) {
        for (uint32_t level = 0; level < texture.viewLevelCount; ++level) {
            visit(Subresource(object, slice, level));
        }
    }
}

// Rules that several operations share.

BlitFormatAliasType aliasTypeOf(const Subresource& subresource);
BlitViewFormat viewFormatOf(const Subresource& subresource, BlitFormatAliasType alias, bool wide = false);
/// The same, except that 24-bit depth keeps its own code even where it is not compressed.
BlitViewFormat depthAwareViewFormatOf(const Subresource& subresource);
/// What a filter sees: the texture's own numbers, in a format that passes can store. The drawable R8 stands for A8.
NYQPixelFormat filteredFormatOf(const Texture& texture);
/// Without the extents that the type does not have.
NYQSize normalizedSize(const Texture& texture, NYQSize size);

/// Whether each element of one side has room for the other's, plane by plane. Copies convert nothing.
bool haveEqualElements(const Subresource& destination, const Subresource& source);
/// The plane that a copy between a buffer and a texture takes part in.
Subresource planeChosenBy(NYQBlitOptions options, const Subresource& subresource);
/// The region in blocks. Origins are rounded down and extents up.
BlitRegion regionInBlocks(BlockSize block, NYQOrigin destination, NYQOrigin source, NYQSize size);

}  // namespace ZQV
