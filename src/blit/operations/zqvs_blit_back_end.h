// The part of each blit that the legacy and the shader back end share. It chooses views, cuts the work into pieces and
// orders them, and the back end turns each piece into GPU work. Parameters name the destination before the source.
#pragma once

#include "blit/zqvs_blit_types.h"
#include "hardware/blit/zqvs_blit_records.h"
#include "hardware/zqvs_extent.h"

#include <nyxel/blit_encoder.h>

namespace ZQV {

/// Copies commands from one indirect command buffer to another, or resets them.
struct CommandBlit {
    BufferPosition destination;
    uint32_t destinationIndex;
    BufferPosition source;  ///< Has no resource if the commands are reset.
    uint32_t sourceIndex;
    uint32_t count;
    bool isCompute;

    bool isCopy() const { return source.resource != nullptr; }
};

/// The part of a fill that covers whole macroblocks of a compressed level. Special programs write it.
struct FastClear {
    /// Calls `dispatch(programKey, address, threadsAcross)` for the compression headers of each depth slice, and then
    /// for the pixels of each depth slice.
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

    /// Source and destination may overlap.
    void copyBufferToBuffer(BufferPosition destination, BufferPosition source, uint64_t size);
    /// `pattern` has 1, 2, 4, 8 or 16 bytes.
    void fillBuffer(BufferPosition destination, uint64_t size, std::span<const std::byte> pattern);

    /// Copies a box, in each plane that the two formats have in common.
    void copyTextureRegion(const Subresource& destination, NYQOrigin destinationOrigin, const Subresource& source,
                           NYQOrigin sourceOrigin, NYQSize size);
    /// Copies whole levels and slices. Source and destination may overlap.
    void copyTextureToTexture(const Subresource& destination, const Subresource& source, uint32_t sliceCount,
                              uint32_t levelCount);

    void copyBufferToTexture(const Subresource& destination, NYQOrigin origin, NYQSize size, const BufferImages& source,
                             NYQBlitOptions options);
    void copyTextureToBuffer(const BufferImages& destination, const Subresource& source, NYQOrigin origin, NYQSize size,
                             NYQBlitOptions options);

    void fillTexture(const Subresource& target, NYQRegion region, const FillValue& value);

    /// Returns false, with a report, if the GPU cannot make mipmaps of the format.
    bool generateMipmapsForTexture(const NYQTexture& texture);
    void optimizeContentsForCompressedAccess(const Subresource& subresource);
    void optimizeContentsForUncompressedAccess(const Subresource& subresource);
    void invalidateCompressedTexture(const Subresource& subresource);

    virtual void blitICBCommon(const CommandBlit& blit) = 0;
    /// Copies `region` of an image. If `region` is null, scales the whole source to the whole destination.
    virtual void copyImage(const BlitImage& destination, uint32_t z, const BlitImage& source, const BlitRegion* region,
                           BlitFlags flags = {}) = 0;

protected:
    static constexpr uint64_t kBounceBytes = 32 * KiB;

    /// The size of the strips in which a region is copied through a temporary buffer. Strips hold whole macroblocks
    /// where possible, since a lossily compressed macroblock loses quality each time that it is written in part.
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

    /// A copy between a region of one texture slice and `rows` of a buffer, which begin with the region's first row.
    struct RowCopy {
        Direction direction;
        const BlitImage& image;
        const BlitViewFormat& format;
        BufferImages rows;
        BlitRegion region;
        uint32_t destinationZ;
    };

    ~BlitBackEnd() = default;

    virtual ContextCommon& context() const = 0;
    /// Whether the back end can draw. Only draws can write multisampled textures.
    virtual bool canDraw() const = 0;
    /// Makes later pieces of a blit wait for earlier ones. Does nothing in a back end that orders them by itself.
    virtual void orderAfterEarlierPieces() {}

    /// Source and destination don't overlap.
    virtual void copyBytes(BufferPosition destination, BufferPosition source, uint32_t length) = 0;
    virtual void fillBytes(BufferPosition destination, uint32_t length, std::span<const std::byte> pattern) = 0;
    /// Copies rows that the GPU cannot address as a linear texture.
    virtual void copyRows(const RowCopy& copy) = 0;
    virtual void blitCDMSparseMiptail(const MiptailLocation& destination, const MiptailLocation& source) = 0;

    virtual void fillImage(const BlitImage& image, uint32_t z, const BlitRegion& region, const BlitViewFormat& format,
                           const FillValue& value, FillPart part) = 0;
    virtual void barrierBeforeFastClear() = 0;
    virtual void fastClear(const FastClear& clear) = 0;
    virtual void markHeadersUncompressed(const BlitImage& headers, uint16_t marker) = 0;
    virtual void clearHeaders(const BlitImage& headers, uint32_t z) = 0;
    /// Returns false if the mipmaps must be made by filtered copies instead.
    virtual bool drawMipmaps(const NYQTexture&) { return false; }

    /// Calls `copy(to, z, from)` for each depth slice of each level after the first. `from` is the level before `to`.
    void filterLevels(const NYQTexture& texture,
                      sys::FunctionRef<void(const BlitImage&, uint32_t, const BlitImage&)> copy);

    BufferPosition getBlitBounceBuffer();
    bool isBounceBuffer(const NYQResource* resource) const { return resource == bounceBuffer_.resource; }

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
    /// Copies through a temporary buffer, for two textures that can't be viewed in the same format.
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
    // The lists that copyTextureToTexture() builds. They are members only so that each call reuses their memory.
    std::vector<MemRange> sourceRanges_;
    std::vector<CopyRange> deferredRanges_;
};

template <class Visit>
void forEachSubresource(const NYQTexture& object, Visit visit) {
    const Texture& texture = ZQVQ7TFamilyTexture::implOf(object);
    for (uint32_t slice = 0; slice < texture.sliceCount(); ++slice) {
        for (uint32_t level = 0; level < texture.viewLevelCount; ++level) {
            visit(Subresource(object, slice, level));
        }
    }
}

BlitFormatAliasType aliasTypeOf(const Subresource& subresource);
BlitViewFormat viewFormatOf(const Subresource& subresource, BlitFormatAliasType alias, bool wide = false);
/// The format in which a copy from or to a buffer views the texture.
BlitViewFormat depthAwareViewFormatOf(const Subresource& subresource);
/// The format for making mipmaps: the texture's own, or a similar one that render passes can store (R8 instead of A8).
NYQPixelFormat filteredFormatOf(const Texture& texture);
/// Returns `size` with a 1 for each dimension that a texture of this type lacks.
NYQSize normalizedSize(const Texture& texture, NYQSize size);

/// Whether the elements have the same size in every plane. Copies need equal sizes, since they convert nothing.
bool haveEqualElements(const Subresource& destination, const Subresource& source);
/// The plane that a copy between a buffer and this texture reads or writes.
Subresource planeChosenBy(NYQBlitOptions options, const Subresource& subresource);
/// Converts pixels to blocks. Origins are rounded down, and sizes up.
BlitRegion regionInBlocks(BlockSize block, NYQOrigin destination, NYQOrigin source, NYQSize size);

}  // namespace ZQV
