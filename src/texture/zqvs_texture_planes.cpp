// Strides, the sizes of whole planes, and the offsets of slices.
#include "platform/paneo/paneo.h"
#include "texture/zqvs_plane_size.h"

namespace ZQV {

BlockSize TextureLayout::planeExtent(uint32_t plane) const {
    return planeSizeOf(*this, plane);
}

InterchangeTiledMemory::MacroblockInfo TextureLayout::interchangeTile(uint32_t plane) const {
    auto tile = interchangePlane(plane).macroblock;
    // A surface dictates its own tile size, which replaces the one derived from the format. Its
    // planes are numbered from `surfacePlane`, as this texture may start at a later plane of the
    // surface.
    if (surface) {
        tile.width = narrow<uint8_t>(PaneoGetCompressedTileWidthOfPlane(*surface, surfacePlane + plane));
        tile.height = narrow<uint8_t>(PaneoGetCompressedTileHeightOfPlane(*surface, surfacePlane + plane));
    }
    return tile;
}

bool TextureLayout::hasSurfaceSlices() const {
    return surface && PaneoGetSliceCount(*surface) > 1;
}

// Counts the tiles in a row and, for a stride in bytes, multiplies by the bytes of one tile. A
// surface supplies both numbers itself.
uint64_t TextureLayout::interchangeStride(uint32_t plane, Units units) const {
    if (surface) {
        const uint64_t tiles = PaneoGetWidthInCompressedTilesOfPlane(*surface, surfacePlane + plane);
        return units == Units::Hardware ? tiles
                                        : tiles * PaneoGetBytesPerTileDataOfPlane(*surface, surfacePlane + plane);
    }
    const auto info = interchangePlane(plane);
    // A partly covered tile at the right edge still takes a whole tile: 100 elements in tiles 16
    // wide need 7.
    const uint64_t tiles = divideRoundingUp(planeExtent(plane).width, info.macroblock.width);
    // Tiles without metadata are uncompressed, even if `settings` ask for lossy compression.
    const ZQVTextureFootprint footprint = hasMetadata() ? settings.footprint(plane) : ZQVTextureFootprint::Lossless;
    return units == Units::Hardware ? tiles : tiles * info.macroblockBytes[toUnderlying(footprint)];
}

uint64_t TextureLayout::linearStride(uint32_t plane, View view) const {
    if (surface) {
        return PaneoGetBytesPerRowOfPlane(*surface, surfacePlane + plane);
    }
    // With a separate alpha plane, each plane's stride follows from the width and its own element
    // size, and `bytesPerRow` is not used.
    if (format->has(TextureFormat::kAlphaPlane)) {
        return alignUp(uint64_t{width} * format->bytesPerBlock[plane], kLinearStrideUnit);
    }
    // The GPU sees a long texture buffer as several rows of at most kTextureBufferWidth pixels,
    // while the CPU sees one unbroken row. This is the only case where the stride depends on the
    // view.
    const bool isFolded = isTextureBuffer() && view == View::GPU;
    return isFolded ? std::min(bytesPerRow, uint64_t{format->bytesPerPixel} * kTextureBufferWidth) : bytesPerRow;
}

uint64_t TextureLayout::getStride(uint32_t plane, View view, Units units) const {
    if (hardware.isLinear()) {
        // In hardware units, a linear stride of 256 bytes is 16.
        return linearStride(plane, view) / (units == Units::Hardware ? kLinearStrideUnit : 1);
    }
    return hardware.isInterchange() ? interchangeStride(plane, units) : 0;
}

/// The distance from one face of a cube, or one element of an array, to the next.
uint64_t TextureLayout::slicePitch(uint32_t plane, View view) const {
    const uint64_t mipChain = getMipmapSize(plane, view);
    if (sparseTier == NYQTextureSparseTier::Tier2) {
        // In its own memory, a tier-2 sparse texture has page-table entries instead of pixels.
        const uint64_t pages = divideRoundingUp(mipChain, sparsePageSize);
        return alignUp(pages, SparsePageTable::kGroupEntries) * SparsePageTable::kBytesPerEntry;
    }
    // The mip chain size is 0 in linear order, so the pitch must come from the rows there.
    return hardware.isLinear() && !hardware.isCube() ? alignUp(height * getStride(plane, view), kLevelAlignment)
                                                     : roundToPage(mipChain);
}

// For tier 2 this is the size of the pixels once mapped, not of the page table that slicePitch()
// measures. dataSize() handles tier 2 before it would call this.
uint64_t TextureLayout::layerSize(uint32_t plane, View view) const {
    const bool isPageTable = sparseTier == NYQTextureSparseTier::Tier2;
    return facesPerSlice(type) * (isPageTable ? roundToPage(getMipmapSize(plane, view)) : slicePitch(plane, view));
}

uint64_t TextureLayout::dataSize(uint32_t plane, View view) const {
    if (sparseTier == NYQTextureSparseTier::Tier2) {
        // The table has one part for each slice or depth slice. Its size is the same for every
        // plane and view asked for.
        return (hardware.is3D() ? depth : sliceCount()) * slicePitch(0, View::GPU);
    }
    // Must come before the test for linear order, so that linear arrays are measured by slice
    // pitch and not as a single image.
    if (hardware.isArray() || hardware.isCube()) {
        return arrayLength * layerSize(plane, view);
    }
    const uint64_t stride = getStride(plane, view);
    if (hardware.isLinear()) {
        const uint64_t rows = surface ? PaneoGetHeightOfPlane(*surface, surfacePlane + plane) : height;
        const bool isLast = plane + 1 == planeCount();
        // The last row of the last plane needs no padding after its pixels, so memory may end
        // there. With 10 rows, a stride of 256 and 50 pixels of 4 bytes, that is 9 * 256 + 200 =
        // 2504 bytes. Earlier planes keep full rows, since another plane follows.
        return isLast ? (rows - 1) * stride + uint64_t{width} * format->bytesPerBlock[plane] : rows * stride;
    }
    if (hardware.isInterchange()) {
        return stride * (surface ? PaneoGetHeightInCompressedTilesOfPlane(*surface, surfacePlane + plane)
                                 : divideRoundingUp(planeExtent(plane).height, interchangeTile(plane).height));
    }
    // Each depth slice holds a full mip chain, so the depth of level 0 multiplies all levels, even
    // those with fewer depth slices.
    return hardware.is3D() ? depth * slicePitch(plane, view) : getMipmapSize(plane, view);
}

uint64_t TextureLayout::getPlaneSize(uint32_t plane, bool includeMetadata, View view) const {
    uint64_t size = dataSize(plane, view);
    if (hasMetadata()) {
        // The macroblock headers follow the pixels at this alignment. Without metadata, the result
        // is thus the distance from the plane's start to its headers.
        size = alignUp(size, kLevelAlignment);
        if (!includeMetadata) {
            return size;
        }
        size += metadataSizes_[plane];
    }
    // Pads every plane but the last, so that the next one starts at an aligned offset.
    return plane + 1 == planeCount() ? size : alignUp(size, surfaceOffsetAlignment());
}

// The order of the tests matters: headers need only the level alignment whatever their size, and
// page alignment takes precedence over tile alignment.
uint64_t TextureLayout::getBaseAlignment() const {
    if (metadataType == eZQVTextureMetadataType::Compression) {
        return kLevelAlignment;
    }
    if (packedNPOT || isSparse()) {
        return packedNPOT ? surfaceOffsetAlignment() : sparsePageSize;
    }
    if (hardware.hasSlices() && getMipmapSize() >= kTileBytes) {
        return kTileBytes;
    }
    // A linear 2D array needs more than the stride unit because its slices are spaced by the level
    // alignment.
    return !hardware.isLinear() || type == NYQTextureType::Type2DArray ? kLevelAlignment : kLinearStrideUnit;
}

uint64_t TextureLayout::getOffset(View view, uint32_t slice, uint32_t level, uint32_t depthSlice,
                                  uint32_t plane) const {
    // The surface decides where its planes and slices lie, so the offset is the difference between
    // two addresses it reports. `level` and `depthSlice` play no part here, and both views get the
    // same result.
    if (surface && hardware.hasRowStride()) {
        const auto address = [&](uint32_t relativeSlice, uint32_t relativePlane) {
            return hasSurfaceSlices() ? PaneoGetBaseAddressOfCompressedTileDataRegionOfSliceAndPlane(
                                            *surface, surfaceSlice + relativeSlice, surfacePlane + relativePlane)
                                      : PaneoGetBaseAddressOfPlane(*surface, surfacePlane + relativePlane);
        };
        return static_cast<uint64_t>(address(slice, plane) - address(0, 0));
    }
    uint64_t offset = plane == 0 ? 0 : secondPlaneOffsets[toUnderlying(view)];
    if (slice != 0 && (hardware.isArray() || hardware.isCube())) {
        // A cube that is not an array has only its own faces to step over, so the slice number
        // wraps: with 6 faces, slice 7 counts as face 1.
        offset += (hardware.isArray() ? slice : slice % facesPerSlice(type)) * slicePitch(plane, view);
    } else if (depthSlice != 0 && hardware.is3D()) {
        const bool isPageTable = sparseTier == NYQTextureSparseTier::Tier2;
        // Depth slices of a page table are spaced by their entries. Otherwise the extra pitch of a
        // blit's view is added after rounding to pages, as it is already a distance in the
        // parent's memory.
        const uint64_t pitch =
            isPageTable ? slicePitch(plane, view) : roundToPage(getMipmapSize(plane, view)) + extraDepthSlicePitch;
        offset += depthSlice * pitch;
    }
    // Levels lie inside a slice, so their offset is added last. `level` counts from the first
    // level in memory, not from the view's.
    return level != 0 ? offset + getLevelOffset(level, plane, view) : offset;
}

}  // namespace ZQV
