// Copies between a buffer and a texture. The buffer is treated as a linear texture where the GPU allows that.
#include "blit/operations/zqvs_blit_back_end.h"
#include "support/zqvs_diagnostics.h"

namespace ZQV {

// A request for stencil counts only if the format has a stencil plane. Otherwise the option is
// ignored and plane 0 is copied.
Subresource planeChosenBy(NYQBlitOptions options, const Subresource& subresource) {
    const bool wantsStencil = (options & NYQBlitOptionStencilFromDepthStencil) != 0;
    return subresource.inPlane(wantsStencil && subresource.texture.format->hasStencilPlane() ? 1 : 0);
}

void BlitBackEnd::copyBufferToTexture(const Subresource& destination, NYQOrigin origin, NYQSize size,
                                      const BufferImages& source, NYQBlitOptions options) {
    copyBufferImages(Direction::ToTexture, planeChosenBy(options, destination), origin, size, source);
}

void BlitBackEnd::copyTextureToBuffer(const BufferImages& destination, const Subresource& source, NYQOrigin origin,
                                      NYQSize size, NYQBlitOptions options) {
    copyBufferImages(Direction::ToBuffer, planeChosenBy(options, source), origin, size, destination);
}

// The plane is already chosen here, so texture copies that go through a buffer call this directly.
// Texture buffers are copied as bytes, levels without a view block by block, and others as one
// image per depth slice.
void BlitBackEnd::copyBufferImages(Direction direction, const Subresource& subresource, NYQOrigin origin, NYQSize size,
                                   const BufferImages& buffer) {
    const Texture& texture = subresource.texture;
    const bool toTexture = direction == Direction::ToTexture;
    if (texture.isTextureBuffer()) {
        // Only the x origin and the width count here. With 4-byte elements, x = 10 and a width of
        // 100 give offset 40 and 400 bytes.
        const BufferPosition texels = subresource.position(0) + origin.x * texture.elementBytes();
        return copyBufferToBuffer(toTexture ? texels : buffer.first, toTexture ? buffer.first : texels,
                                  size.width * texture.elementBytes());
    }
    // This must precede the check for emptiness: a 2D size with depth 0 becomes depth 1 and is
    // still copied.
    size = normalizedSize(texture, size);
    if (isEmpty(size)) {
        return;
    }
    if (!subresource.allowsView()) {
        return copyOneBlockEach(direction, subresource, origin.z, size.depth, buffer);
    }

    const BlitViewFormat format = depthAwareViewFormatOf(subresource);
    if (format.sampleCount > 1 && !canDraw()) {
        return printNotice(toTexture ? "ZQV: copyBufferToTexture: blit format is multi sampled\n"
                                     : "ZQV: copyTextureToBuffer: blit format is multi sampled\n");
    }
    const BlitImage image(subresource, format);
    // If the view could not be made, the loop ends before its first pass and nothing is copied.
    for (uint64_t i = 0; image && i < size.depth; ++i) {
        const NYQOrigin inTexture{origin.x, origin.y, origin.z + i};
        // The buffer's side begins at zero, since buffer.from(i) already points at the image for
        // this slice. With 4x4 blocks, x = 8 and a width of 10 become block column 2 and 3 blocks.
        const NYQOrigin to = toTexture ? inTexture : NYQOrigin{};
        const BlitRegion region = regionInBlocks(texture.block, to, toTexture ? NYQOrigin{} : inTexture, size);
        copyBufferImage({direction, image, format, buffer.from(i), region, narrow<uint32_t>(to.z)}, subresource);
    }
}

void BlitBackEnd::copyOneBlockEach(Direction direction, const Subresource& subresource, uint64_t firstZ, uint64_t depth,
                                   const BufferImages& buffer) {
    const bool toTexture = direction == Direction::ToTexture;
    if (subresource.texture.isSparse()) {
        const MiptailLocation tail = BlitUtil::CalcSparseBlockCompressedMiptailParams(subresource);
        // The program for sparse mip tails always moves 16 bytes, so smaller blocks go through a temporary buffer.
        const uint64_t bytes = subresource.elementBytes();
        // copyWithoutViews() may pass the temporary buffer itself, which needs no second detour.
        const bool bounces = bytes != ByteSplit::kWidestElement && !isBounceBuffer(buffer.first.resource);
        const BufferPosition bounce = bounces ? getBlitBounceBuffer() : buffer.first;
        const MiptailLocation plain{*bounce.resource, bounce.address};
        // The block must have arrived in the temporary buffer before the sparse program reads it.
        if (toTexture && bounces) {
            copyBufferToBuffer(bounce, buffer.first, bytes);
            orderAfterEarlierPieces();
        }
        blitCDMSparseMiptail(toTexture ? tail : plain, toTexture ? plain : tail);
        // Only the block's own bytes go on to the caller's buffer. For an 8-byte block, the other
        // 8 that the program wrote stay behind in the temporary buffer.
        if (!toTexture && bounces) {
            orderAfterEarlierPieces();
            copyBufferToBuffer(buffer.first, bounce, bytes);
        }
        return;
    }
    for (uint64_t i = 0; i < depth; ++i) {
        const BufferPosition block = subresource.position(firstZ + i);
        const BufferPosition plain = buffer.from(i).first;
        copyBufferToBuffer(toTexture ? block : plain, toTexture ? plain : block, subresource.elementBytes());
    }
}

void BlitBackEnd::copyBufferImage(const RowCopy& copy, const Subresource& subresource) {
    const bool toTexture = copy.direction == Direction::ToTexture;
    const BlitRegion& region = copy.region;
    // No linear texture can hold 24-bit depth, so copyRows() copies it.
    if (copy.format.sampleCount == 1 && subresource.texture.pixelFormat != NYQPixelFormat::D24S8) {
        const BlitImage rows(context().device, copy.rows, copy.format.pixelFormat, {region.width, region.height},
                             toTexture ? RowAccess::Read : RowAccess::Write);
        // If no linear texture can be made for these rows, control falls through to copyRows()
        // below.
        if (rows) {
            return copyImage(toTexture ? copy.image : rows, copy.destinationZ, toTexture ? rows : copy.image, &region);
        }
    }

    // The rows are copied in parts, since the blit programs calculate offsets in the buffer with 32 bits.
    const uint64_t bytesPerRow = copy.rows.bytesPerRow;
    // With 65536 bytes per row, a part has at most 65535 rows. The lower bound of 1 keeps the loop
    // advancing when a single row exceeds 32 bits, and the inner maximum avoids a division by
    // zero.
    const auto rowsAtOnce = narrow<uint32_t>(
        std::clamp<uint64_t>(UINT32_MAX / std::max<uint64_t>(bytesPerRow, 1), 1, std::max(region.height, 1u)));
    for (uint32_t row = 0; row < region.height; row += rowsAtOnce) {
        BlitRegion part = region;
        // The last part takes what is left: 100000 rows at 65535 per part give 65535 and then
        // 34465. The texture's origin and the buffer's address both advance by `row`.
        part.height = std::min(rowsAtOnce, region.height - row);
        (toTexture ? part.destinationY : part.sourceY) += row;
        // Such a part has just one row, so its pitch never leads to another row. The packed row
        // length can stand in for it, while the part's address still uses the real 64-bit pitch.
        const bool isFarFromNext = bytesPerRow > UINT32_MAX;
        copyRows({copy.direction,
                  copy.image,
                  copy.format,
                  {copy.rows.first + row * bytesPerRow,
                   isFarFromNext ? region.width * subresource.elementBytes() : bytesPerRow},
                  part,
                  copy.destinationZ});
    }
}

}  // namespace ZQV
