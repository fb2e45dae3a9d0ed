/*
 * Routes each image blit to a compute kernel or a render pass, chiefly by how many samples the
 * image stores and how many its view shows. Rows of multisampled pixels go through a linear
 * texture laid over the buffer, refolded if its size does not fit, with other paths as a fallback.
 * Mipmaps are drawn slice by slice for 3D textures and several levels per pass for the rest. The
 * compute work ends up in blitCDM(), and the render paths share the configuration built by
 * configFor().
 */
#include "blit/legacy/zqvs_legacy_blit_context.h"

#include "blit/legacy/zqvs_render_blits.h"

namespace ZQV {
namespace {

// An element is one sample here. At 4096 bytes per row, 4-byte elements and 4 samples, a row has
// 1024 elements and 256 pixels. The linear extent starts out with the samples of a pixel side by
// side. Callers may change the mode, drawn area and folding afterwards.
Blit3DConfig configFor(Blit3DMode mode, const BlitImage& image, const BlitViewFormat& format, Rect region, uint32_t z,
                       uint64_t bytesPerRow) {
    const uint32_t samples = image.view.sampleCount;
    const auto elementsPerRow = narrow<uint32_t>(bytesPerRow / image.bytesPerElement());
    return {.mode = mode,
            .viewSampleCount = samples,
            .format = format.legacyCode,
            .region = region,
            .pixelsPerRow = elementsPerRow / samples,
            .linearExtent = {region.width * samples, region.height},
            .elementsPerRow = elementsPerRow,
            .drawn = region,
            .destinationZ = z};
}

Rect destinationRectOf(const BlitRegion& region) {
    return {region.destinationX, region.destinationY, region.width, region.height};
}

/// Cuts each row of the buffer's linear texture into 2, 4 or 8 rows, until `fits` accepts the texture's size. Returns
/// false if `fits` accepts none of the sizes.
bool foldRowsToFit(Blit3DConfig& config, auto fits) {
    if (fits(config.linearExtent, config.elementsPerRow)) {
        return true;
    }
    // With 4 samples this tries 2 and then 4 folds, so the least folding that fits wins. If none
    // fits, the configuration stays as it was.
    for (uint32_t folds = 2; folds <= config.viewSampleCount; folds *= 2) {
        // Folding divides the full row length, not the region's width, so the pieces follow each
        // other in memory without gaps. With 256 pixels per row, 4 samples and a height of 100,
        // two folds give 512 by 200.
        const BlockSize extent{config.pixelsPerRow * config.viewSampleCount / folds, config.region.height * folds};
        if (extent.width != 0 && fits(extent, extent.width)) {
            config.linearExtent = extent;
            config.elementsPerRow = extent.width;
            // For the same example, the divisor is 256 when writing to the linear view and 512
            // when reading from it.
            config.refoldingDivisor = config.mode == Blit3DMode::ToLinearView ? config.pixelsPerRow : extent.width;
            return true;
        }
    }
    return false;
}

}  // namespace

void LegacyBlitContext::blitICBCommon(const CommandBlit& blit) {
    blitICBWithTA(commands, blit);
}

// Goes by the samples stored in the destination, not those its view shows. A null region is passed
// on and means the whole image.
void LegacyBlitContext::copyImage(const BlitImage& destination, uint32_t z, const BlitImage& source,
                                  const BlitRegion* region, BlitFlags flags) {
    if (destination.storedSamples > 1) {
        renderTexture(commands, destination, z, source, region, flags);
    } else {
        blitCDM({.destination = &destination, .source = &source, .destinationZ = z, .region = region, .flags = flags});
    }
}

// The order of the tests matters. A view with one sample can still belong to an image that stores
// several, and writing to such an image takes the render path at the end.
void LegacyBlitContext::copyRows(const RowCopy& copy) {
    if (copy.format.sampleCount > 1) {
        copyMultisampledRows(copy);
    } else if (copy.direction == Direction::ToBuffer) {
        // The destination slice of 0 has no image to refer to. The slice to read comes from the
        // region.
        blitCDM({&copy.rows, &copy.image, 0, &copy.region, copy.format.legacyCode});
    } else if (copy.image.storedSamples == 1) {
        blitCDM({&copy.image, &copy.rows, copy.destinationZ, &copy.region, copy.format.legacyCode});
    } else {
        render3D(commands, copy.image, {.memory = copy.rows.first},
                 configFor(Blit3DMode::FromAddress, copy.image, copy.format, destinationRectOf(copy.region),
                           copy.destinationZ, copy.rows.bytesPerRow));
    }
}

void LegacyBlitContext::copyMultisampledRows(const RowCopy& copy) {
    const bool toTexture = copy.direction == Direction::ToTexture;
    const BlitRegion& region = copy.region;
    const uint32_t elementBytes = copy.image.bytesPerElement();
    const RowAccess access = toTexture ? RowAccess::Read : RowAccess::Write;
    // A width of 20000 with 4 samples makes 80000, which exceeds 65535, so it becomes two halves
    // of 40000. The recursion splits again if a half is still too wide.
    if (toTexture && region.width * copy.image.view.sampleCount > UINT16_MAX) {
        // Copies the region in two halves, since the blit programs take the width, in samples, as 16 bits.
        RowCopy half = copy;
        half.region.width = region.width / 2;
        copyMultisampledRows(half);
        // The second half starts further along the same rows, and the bytes per row stay
        // unchanged. This line and the next need the first half's width, so the width is replaced
        // last.
        half.rows.first = copy.rows.first + half.region.width * copy.image.view.sampleCount * elementBytes;
        half.region.destinationX += half.region.width;
        // Takes the remainder, so an odd width loses no pixel: 20001 splits into 10000 and 10001.
        half.region.width = region.width - half.region.width;
        return copyMultisampledRows(half);
    }
    Blit3DConfig config = configFor(
        toTexture ? Blit3DMode::FromLinearView : Blit3DMode::ToLinearView, copy.image, copy.format,
        toTexture ? destinationRectOf(region) : Rect{region.sourceX, region.sourceY, region.width, region.height}, 0,
        copy.rows.bytesPerRow);

    const bool fits = foldRowsToFit(config, [&](BlockSize extent, uint64_t elementsPerRow) {
        return fitsLinearTexture(extent, copy.rows.first.address, elementsPerRow * elementBytes, elementBytes, access);
    });
    if (!fits && toTexture) {
        // The failed folding left the configuration untouched, so only the mode has to change for
        // the program to read the buffer by address.
        config.mode = Blit3DMode::FromAddress;
        return render3D(commands, copy.image, {.memory = copy.rows.first}, config);
    }
    if (!fits) {
        return blitTextureToBufferWithTA(commands, copy.rows, copy.image, region, copy.format.legacyCode);
    }

    // Must use the extent and row length after folding, since those are the values that were found
    // to fit.
    const BlitImage linear(context().device, {copy.rows.first, config.elementsPerRow * elementBytes},
                           copy.format.pixelFormat, config.linearExtent, access);
    if (!toTexture) {
        // Each sample becomes a pixel of its own in the linear texture, so the draw covers its
        // full extent instead of the source region.
        config.drawn = {0, 0, config.linearExtent.width, config.linearExtent.height};
    }
    render3D(commands, toTexture ? copy.image : linear, {toTexture ? &linear : &copy.image}, config);
}

void LegacyBlitContext::fillImage(const BlitImage& image, uint32_t z, const BlitRegion& region,
                                  const BlitViewFormat& format, const FillValue& value, FillPart part) {
    const bool showsSamples = image.storedSamples == 4 && image.view.sampleCount == 1;
    // An image with 4 stored samples and a one-sample view uses the kernel for a compressed edge
    // and a draw for other parts. With one stored sample it is the reverse.
    if (part == FillPart::CompressedEdge ? showsSamples : image.storedSamples == 1) {
        blitCDM({&image, &value, z, &region, format.legacyCode});
    } else {
        render3D(commands, image, {.value = &value},
                 configFor(Blit3DMode::Fill, image, format, destinationRectOf(region), z, 0));
    }
}

void LegacyBlitContext::markHeadersUncompressed(const BlitImage& headers, uint16_t marker) {
    renderClear(commands, headers, 0, marker);
}

// Headers are treated as plain elements of their own size, so a single-sampled view can use the
// ordinary fill.
void LegacyBlitContext::clearHeaders(const BlitImage& headers, uint32_t z) {
    if (headers.view.sampleCount > 1) {
        return renderClear(commands, headers, z, 0);
    }
    const BlitViewFormat format =
        getTextureViewFormat(headers.bytesPerElement(), 1, {}, 0, BlitFormatAliasType::Uncompressed, false);
    fillImage(headers, z, BlitRegion::whole(headers.view, 0), format, FillValue({}), FillPart::PlainLevel);
}

// Returns false before encoding anything, so the caller can still make the mipmaps another way. A
// texture with a single level counts as done.
bool LegacyBlitContext::drawMipmaps(const NYQTexture& object) {
    const Texture& texture = ZQVQ7TFamilyTexture::implOf(object);
    if (texture.isSparse() && texture.sampleCount == 1) {
        return false;
    }
    if (texture.hardware.is3D()) {
        filterLevels(object, [this](const BlitImage& to, uint32_t z, const BlitImage& from) {
            renderTexture(commands, to, z, from, nullptr, {BlitFilter::Linear});
        });
    } else if (texture.viewLevelCount > 1) {
        downsampleLevels(object);
    }
    return true;
}

/// Makes several mipmap levels per render pass, by halving tiles in tile memory. This goes on for as long as the
/// extents are even and, in a compressed texture, a halved tile still fills a macroblock.
void LegacyBlitContext::downsampleLevels(const NYQTexture& object) {
    constexpr uint32_t kTileSide = 32;
    const Texture& texture = ZQVQ7TFamilyTexture::implOf(object);
    BlitViewParams params = texture.blitViewParams(0, 0);
    // One view spans all the slices, so a pass can cover the whole array.
    params.wholeArray = true;
    params.texture.type = texture.sliceCount() > 1 ? NYQTextureType::Type2DArray : NYQTextureType::Type2D;
    params.texture.pixelFormat = filteredFormatOf(texture);
    const BlitImage image(object, params);

    const BlockSize macroblock = texture.getMacroblockDimensions();
    // A 16 by 16 macroblock leaves 5 - 4 = 1 halving of the 32-pixel tile, while a 1 by 1 block
    // allows all 5.
    const uint32_t mostHalvings = floorLog2(kTileSide) - ceilLog2(std::max(macroblock.width, macroblock.height));
    const auto halvingsOf = [&](uint32_t extent) {
        // A power of two stays even until it reaches 1, so only the tile limits it. An extent of
        // 40 halves three times, to 5.
        return std::has_single_bit(extent) ? mostHalvings : static_cast<uint32_t>(std::countr_zero(extent));
    };
    const uint32_t lastLevel = texture.viewLevelCount - 1;
    // A pass writes one level plus the further ones, so the next pass reads the last level just
    // written.
    for (uint32_t level = 0, further; image && level < lastLevel; level += 1 + further) {
        const uint32_t width = texture.levelWidth(texture.viewBaseLevel + level + 1);
        const uint32_t height = texture.levelHeight(texture.viewBaseLevel + level + 1);
        further = lastLevel - level - 1;
        Blit3DMode mode = width == height ? Blit3DMode::DownsampleSquare : Blit3DMode::DownsampleOblong;
        // Once the first level written fits in a tile, all the remaining levels are made in this
        // pass.
        if (std::max(width, height) > kTileSide) {
            further = std::min({further, halvingsOf(width), halvingsOf(height), mostHalvings});
            const bool runsOut = width >> further == 0 || height >> halvingsOf(height) == 0;
            mode = runsOut ? Blit3DMode::DownsampleOblong : Blit3DMode::DownsampleSquare;
        } else if (!std::has_single_bit(width) || !std::has_single_bit(height)) {
            // A side such as 24 reaches an odd extent, 3, before it gets down to 1, so plain
            // halving does not suffice.
            mode = Blit3DMode::DownsampleUneven;
        }
        renderMRCDownsample(commands, image, mode, level, further, texture.sliceCount());
    }
}

}  // namespace ZQV
