// Makes a texture's mipmaps, and changes whether its levels are compressed.
#include "blit/operations/zqvs_blit_back_end.h"
#include "platform/nyxel/report_names.h"
#include "platform/system/log.h"
#include "support/zqvs_misuse.h"

namespace ZQV {
namespace {

bool isLosslesslyCompressed(const Subresource& subresource) {
    return subresource.isCompressed() && !subresource.texture.settings.isLossy();
}

}  // namespace

// Returns true when nothing is left to do, which includes a view with one level and a format with
// kAlphaPlane, and false when the texture is refused. Refusal comes before any work is encoded, so
// the levels are then unchanged.
bool BlitBackEnd::generateMipmapsForTexture(const NYQTexture& object) {
    const Texture& texture = ZQVQ7TFamilyTexture::implOf(object);
    if (texture.viewLevelCount == 1 || texture.format->has(TextureFormat::kAlphaPlane)) {
        return true;
    }
    if (!checkAllowed(!texture.surface, "the texture lies in a shared surface")) {
        return false;
    }
    // The GPU can sample block-compressed formats but cannot write them.
    if (!texture.format->hasMipmapClass() || texture.format->isBlockCompressed()) {
        sys::reportFailure("generateMipmapsForTexture has no effect: the GPU makes none of pixel format %s",
                           reportNameOf(object.pixelFormat()).c_str());
        return false;
    }
    // Drawing is tried first. If drawMipmaps returns false, the levels are filtered by copyImage
    // with a linear sampler instead.
    if (!drawMipmaps(object)) {
        filterLevels(object, [this](const BlitImage& to, uint32_t z, const BlitImage& from) {
            copyImage(to, z, from, nullptr, {BlitFilter::Linear});
        });
    }
    return true;
}

// Makes each level from the one before it, so the levels must go upwards: level 2 reads what was
// just written to level 1. Level 0 is only read.
void BlitBackEnd::filterLevels(const NYQTexture& object,
                               sys::FunctionRef<void(const BlitImage&, uint32_t, const BlitImage&)> copy) {
    const Texture& texture = ZQVQ7TFamilyTexture::implOf(object);
    const BlitViewFormat format{filteredFormatOf(texture)};
    context().traceEvent(toUnderlying(BlitTrace::Mipmaps));
    for (uint32_t level = 1; level < texture.viewLevelCount; ++level) {
        for (uint32_t slice = 0; slice < texture.sliceCount(); ++slice) {
            const Subresource larger(object, slice, level - 1);
            const Subresource smaller(object, slice, level);
            const BlitImage from(larger, format);
            const BlitImage to(smaller, format);
            // Counts the slices of the smaller level: if level 0 of a 3D texture is 8 deep, level
            // 1 gets 4 calls. If either image could not be made, the slice is skipped without a
            // report.
            for (uint32_t z = 0; from && to && z < smaller.extent().depth; ++z) {
                copy(to, z, from);
            }
        }
    }
}

/// Copies the level onto itself, since the GPU compresses what is written through a compressed view.
void BlitBackEnd::optimizeContentsForCompressedAccess(const Subresource& subresource) {
    const Texture& texture = subresource.texture;
    const bool mayHoldRawBlocks =
        texture.storageMode == NYQStorageMode::Shared || (texture.usage & NYQTextureUsageShaderWrite) != 0;
    if (mayHoldRawBlocks && isLosslesslyCompressed(subresource)) {
        copyTextureRegion(subresource, {}, subresource, {}, subresource.extent());
    }
}

// Decompresses the level in place, plane by plane. Both images show the same memory: one reads
// through the compression headers, and the other writes bare texels.
void BlitBackEnd::optimizeContentsForUncompressedAccess(const Subresource& subresource) {
    const Texture& texture = subresource.texture;
    if (texture.storageMode != NYQStorageMode::Shared || !isLosslesslyCompressed(subresource)) {
        return;
    }
    for (uint32_t index = 0; index < texture.planeCount(); ++index) {
        const Subresource plane = subresource.inPlane(index);
        const BlitViewFormat format = viewFormatOf(plane, BlitFormatAliasType::Lossless);
        const BlitImage compressed(plane, format);
        const BlitImage plain(plane, format, {.ignoreCompression = true});
        for (uint32_t z = 0; compressed && plain && z < plane.extent().depth; ++z) {
            copyImage(plain, z, compressed, nullptr);
            // Must follow the copy of the slice. Once the headers say that it is uncompressed, the
            // compressed view would take texels that are still compressed for plain ones.
            markHeadersUncompressed(BlitImage(plane, z), texture.metadata->getMetadataUncompressedValue(index));
        }
    }
}

// Sets the headers of each plane and depth slice to zero and leaves the texels alone. For a level
// that is not compressed, the loop condition fails at once and nothing is written.
void BlitBackEnd::invalidateCompressedTexture(const Subresource& subresource) {
    for (uint32_t plane = 0; subresource.isCompressed() && plane < subresource.texture.planeCount(); ++plane) {
        const BlitImage headers(subresource.inPlane(plane), 0);
        for (uint32_t z = 0; z < subresource.extent().depth; ++z) {
            clearHeaders(headers, z);
        }
    }
}

}  // namespace ZQV
