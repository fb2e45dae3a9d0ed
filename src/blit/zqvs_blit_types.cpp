/*
 * Turns the textures, buffers and compression headers that a blit reads or writes into bindable
 * views, and works out the byte ranges, scales and dispatch sizes that go with them. A BlitImage
 * is built from a texture subresource, from linear rows in a buffer, or from a level's compression
 * headers, and its later queries read the view made at construction. A view can come out invalid
 * without an exception here, so validity has to be checked before use. Dispatch sizes and miptail
 * locations are computed separately, from the texture itself.
 */
#include "blit/zqvs_blit_types.h"

#include "hardware/texture/zqvs_sampler_descriptor.h"
#include "platform/nyxel/report_names.h"
#include "support/zqvs_diagnostics.h"

namespace ZQV {
namespace {

BlitViewParams viewParamsOf(const Subresource& subresource, const BlitViewFormat& format, BlitImage::Options options) {
    const Texture& texture = subresource.texture;
    BlitViewParams params = texture.blitViewParams(subresource.slice, subresource.level, subresource.plane);
    params.wholeArray = texture.isSparse();
    params.samplesAsPixels = options.samplesAsPixels;
    // The 3D test comes first, so sampleCount affects the type only for textures that are not 3D.
    params.texture.type = texture.hardware.is3D()  ? NYQTextureType::Type3D
                          : format.sampleCount > 1 ? NYQTextureType::Type2DMultisample
                                                   : NYQTextureType::Type2D;
    params.texture.pixelFormat = format.pixelFormat;
    params.texture.sampleCount = format.sampleCount;
    // The plane is added to the surfacePlane already in the parameters, and only for
    // surface-backed textures. Others keep the value from blitViewParams.
    params.texture.surfacePlane += texture.surface ? subresource.plane : 0;
    if (options.colorSpaceOf) {
        params.texture.colorSpaceConversion = options.colorSpaceOf->colorSpaceConversion;
    }
    if (options.ignoreCompression) {
        params.texture.settings = ZQVTextureCompressionSettings::uncompressed();
    }
    return params;
}

// Rows that fail the linear texture check are reported through an Invalid pixel format rather than
// an error. The fit is tested on the raw extent, before zero sides are raised to 1.
TextureParams linearParams(const BufferImages& rows, NYQPixelFormat format, BlockSize extent, RowAccess access) {
    const uint32_t elementBytes = formatForPixelFormat(format).bytesPerBlock[0];
    const bool fits = fitsLinearTexture(extent, rows.first.address, rows.bytesPerRow, elementBytes, access);
    return {.requestedOrder = ZQVHardwareTextureMemoryOrder::Linear,
            .pixelFormat = fits ? format : NYQPixelFormat::Invalid,
            .storageMode = rows.first.resource->storageMode(),
            .cpuCacheMode = rows.first.resource->cpuCacheMode(),
            .width = std::max(extent.width, 1u),
            .height = std::max(extent.height, 1u),
            .bytesPerRow = rows.bytesPerRow};
}

// Sparse is tested first, so a sparse destination gets 16x16 whatever its compression state. A
// null or uncompressed destination needs no alignment. Otherwise each side is at least 16: a 32x8
// macroblock gives 32x16.
BlockSize dispatchAlignment(const Texture* texture) {
    constexpr uint32_t kLeast = 16;
    if (texture && texture->isSparse()) {
        return {kLeast, kLeast};
    }
    if (!texture || !texture->isLevelCompressed(texture->viewBaseLevel)) {
        return {1, 1};
    }
    const BlockSize macroblock = texture->getMacroblockDimensions();
    return {std::max(macroblock.width, kLeast), std::max(macroblock.height, kLeast)};
}

uint64_t samplerWordOf(NYQSamplerMinMagFilter filter) {
    return SamplerStateEncoderGen4::SamplerStateFields(SamplerDescriptor::unnormalized(filter)).word;
}

/// Indexed by BlitFilter.
const std::array kSamplerWords{samplerWordOf(NYQSamplerMinMagFilter::Nearest),
                               samplerWordOf(NYQSamplerMinMagFilter::Linear)};

}  // namespace

// The filter's numeric value is the index, so the enumerators and the table must keep the same
// order.
uint64_t blitSamplerWord(BlitFilter filter) {
    return kSamplerWords[toUnderlying(filter)];
}

BlitImage::BlitImage(const Subresource& subresource, const BlitViewFormat& format, Options options)
    : BlitImage(subresource.object, viewParamsOf(subresource, format, options), options.hasAlternative) {}

// With hasAlternative set, a failed view is left invalid silently so that the caller can try
// another way. storedSamples comes from the texture, not from the requested view format, so the
// two counts may differ.
BlitImage::BlitImage(const NYQTexture& texture, const BlitViewParams& params, bool hasAlternative)
    : resources(texture),
      object(&texture),
      storedSamples(ZQVQ7TFamilyTexture::implOf(texture).sampleCount),
      view(ZQVQ7TFamilyTexture::implOf(texture).createTextureViewForBlit(params, &metadata_)) {
    if (!view.isValid() && !hasAlternative) {
        ZQV_ERROR("Cannot blit a texture of pixel format %s", reportNameOf(texture.pixelFormat()).c_str());
    }
}

BlitImage::BlitImage(Device& device, const BufferImages& rows, NYQPixelFormat format, BlockSize extent,
                     RowAccess access)
    : resources(*rows.first.resource),
      view(device, linearParams(rows, format, extent, access), Texture::SlotUse::None) {
    // Rows that did not fit leave the view unbound, and callers can tell from its validity.
    if (view.isValid()) {
        view.bind(nullptr, rows.first.address);
    }
}

BlitImage::BlitImage(const Subresource& subresource, uint32_t firstDepthSlice)
    : resources(subresource.object),
      object(&subresource.object),
      view(subresource.texture.metadata->getTextureViewForBlit(subresource.texture, subresource.storageLevel(),
                                                               subresource.plane)) {
    // Each depth slice stores the compression headers of all levels. So from one depth slice to the next, the headers
    // of this level are farther apart than their size.
    view.extraDepthSlicePitch = subresource.headerAddress(1) - subresource.headerAddress(0) - view.getMipmapSize();
    // Binding at firstDepthSlice makes z in descriptorAt relative to that slice.
    view.bind(nullptr, subresource.headerAddress(firstDepthSlice));
}

// Gives this image's size over the other's, so 128 against 64 yields 2.0. The other view must have
// no zero dimension.
std::array<float, 3> BlitImage::scaleTo(const BlitImage& other) const {
    const TextureBindState& from = view.bindState;
    const TextureBindState& to = other.view.bindState;
    return {float(from.width) / float(to.width), float(from.height) / float(to.height),
            float(from.depth) / float(to.depth)};
}

// Adds only the extra pitch per slice. With headers 0x5000 apart and 0x1000 long, z = 2 moves the
// address by 0x8000, and the remaining 0x2000 must come from the depth coordinate. The shift drops
// low bits, so the address must be aligned to the descriptor's unit.
TextureWords BlitImage::descriptorAt(const TextureWords& words, uint32_t z) const {
    TextureWords moved = words;
    SurfaceWords::kAddress.set(moved[1],
                               (view.gpuAddress() + z * view.extraDepthSlicePitch) >> SurfaceWords::kAddressShift);
    return moved;
}

GPUVirtualAddressRange BlitImage::dataRange(uint32_t z) const {
    return {view.getGPUVirtualAddress(0, view.viewBaseLevel, z), levelByteSize(view, view.viewBaseLevel, 0)};
}

GPUVirtualAddressRange BlitImage::headerRange(uint32_t z) const {
    // This check must precede the metadata access below; an uncompressed level yields an empty
    // range.
    if (!view.isLevelCompressed(view.viewBaseLevel)) {
        return {};
    }
    return {view.getMetadataGPUAddress(0, view.viewBaseLevel, z),
            levelByteSize(view.metadata->plane(), view.viewBaseLevel, 0)};
}

// With a row stride, level is ignored and the whole layer or plane is counted. Otherwise the size
// is the distance to the next level's offset.
uint64_t levelByteSize(const TextureLayout& layout, uint32_t level, uint32_t plane) {
    if (layout.hardware.hasRowStride()) {
        const bool isLinearArray = layout.hardware.isLinear() && layout.hardware.isArray();
        return isLinearArray ? layout.getGPULayerSize(plane) : layout.getPlaneSize(plane, false);
    }
    const uint32_t next = level + 1;
    const uint32_t fullChain = floorLog2(std::max({layout.width, layout.height, layout.depth})) + 1;
    // A 256-wide chain is full at 9 levels, so level 8 ends at offset 9 even though no level 9
    // exists. If only 5 levels are stored, level 4 ends at the mipmap size instead.
    const bool endsAtNext = next < layout.mipmapLevelCount || next == fullChain;
    return (endsAtNext ? layout.getLevelOffset(next, plane) : layout.getMipmapSize(plane)) -
           layout.getLevelOffset(level, plane);
}

// Widens the region to whole alignment blocks. With alignment 16, destination x 20 and width 30,
// offset is 4 and grid is 48, covering pixels 16 to 63. Shader positions therefore start offset
// pixels before the region.
TextureDispatchSize::TextureDispatchSize(const Texture* destination, const BlitRegion& region)
    : alignment(dispatchAlignment(destination)) {
    offset = {region.destinationX % alignment.width, region.destinationY % alignment.height};
    grid = {alignUp(offset.width + region.width, alignment.width),
            alignUp(offset.height + region.height, alignment.height)};
    threadgroup = {std::min(grid.width, kThreadgroupSide), std::min(grid.height, kThreadgroupSide)};
    alignedThreadgroup = {alignUp(threadgroup.width, alignment.width), alignUp(threadgroup.height, alignment.height)};
}

// For a sparse texture the returned address is that of a page table word, not of the data, and the
// offset applies within the page it describes. Otherwise the address is the subresource's own.
MiptailLocation BlitUtil::CalcSparseBlockCompressedMiptailParams(const Subresource& subresource) {
    const Texture& texture = subresource.texture;
    if (!texture.isSparse()) {
        return {subresource.object, subresource.position(0).address};
    }
    SparseGeometry geometry = texture.sparseGeometry();
    geometry.paddedAddressing = true;  // Assumed for formats other than ASTC.
    ZQVSparseTextureConstInputs tail{};
    // The inputs are computed for the first tail level, whichever level was asked for. The
    // requested level enters through its offset within the tail.
    zqvCalcSparseInputs(geometry, subresource.slice, geometry.firstTailLevel, {}, tail, true);

    const auto offset = narrow<uint32_t>(get_level_offset_within_tail(geometry, subresource.storageLevel()));
    // With 0x4000-byte pages, a tail offset of 0x5200 selects the page after pageIndexBase and
    // leaves 0x1200 within it.
    const uint32_t word = SparsePageTable::wordIndex(tail.pageIndexBase + offset / geometry.pageSize);
    return {subresource.object, texture.gpuAddress() + word * sizeof(uint32_t), offset % geometry.pageSize, true};
}

}  // namespace ZQV
