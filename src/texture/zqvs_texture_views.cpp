// Views of textures, for applications and for blits.
#include "texture/zqvs_plane_size.h"
#include "texture/zqvs_texture.h"

#include <nyxel/texture.h>

namespace ZQV {
namespace {

// The common start for application and blit views: the parent's parameters, minus those that must
// not carry over. The order set here is a default that paramsOfBlitView replaces with the parent's
// actual one, and viewParams replaces the resource index.
TextureParams inheritedParams(const Texture& parent) {
    TextureParams params = parent;
    params.metadataType = eZQVTextureMetadataType::None;
    params.requestedOrder =
        parent.isSparse() ? ZQVHardwareTextureMemoryOrder::Twiddled : ZQVHardwareTextureMemoryOrder::Tiled;
    params.allowNPOT = parent.packedNPOT;
    params.resourceIndex = 0;
    return params;
}

uint32_t viewedPlane(NYQPixelFormat view, NYQPixelFormat parent) {
    // Plane 1 is chosen only when a stencil view is taken of a parent that is not one itself. A
    // view of a stencil view gets 0, so that viewParams does not step to the next plane a second
    // time.
    return isStencilView(view) && !isStencilView(parent) ? 1 : 0;
}

/// The size of a view with a pixel for each block, chosen so that the view finds the given level where `parent` has it.
BlockSize blitViewExtent(const TextureLayout& parent, uint32_t level) {
    // In tiled order, each level halves the number of blocks and rounds up. In other orders, it halves the pixels.
    const bool halvesBlocks = parent.format->isBlockCompressed() && parent.isLevelTiled(level);
    // Scales the level's size back up to level 0, so that halving it again gives the wanted size.
    // 25 blocks at level 2 of a tiled texture make 7, and 7 << 2 = 28, which halves to 7 again,
    // whereas 25 would halve to 6. A size of 1 needs no scaling, because mip sizes never go below
    // 1.
    const auto extent = [=](uint32_t blocks, uint32_t addressed) {
        addressed = halvesBlocks ? divideRoundingUp(blocks, 1u << level) : addressed;
        return addressed == 1 ? blocks : std::max(addressed << level, blocks);
    };
    const BlockSize base = parent.levelSizeInBlocks(0);
    return {extent(base.width, parent.getAddressingBaseLevelWidthInBlocks(level)),
            extent(base.height, parent.getAddressingBaseLevelHeightInBlocks(level))};
}

TextureParams paramsOfBlitView(const Texture& parent, const BlitViewParams& wanted) {
    constexpr uint32_t kSamplesInAQuad = 4;
    const TextureParams& asked = wanted.texture;
    TextureParams view = inheritedParams(parent);
    // The view reads memory that already has a layout, so it must ask for the order the parent
    // really got, not the one it requested.
    view.requestedOrder = parent.hardware.order;
    view.twiddledOnly = true;
    view.interchangeTileFormat = parent.pixelFormat;
    view.type = asked.type;
    view.pixelFormat = asked.pixelFormat;
    view.usage = asked.usage;
    // Without metadata in the parent there are no headers for the view to read, whatever settings
    // were asked for.
    view.settings = parent.hasMetadata() ? asked.settings : ZQVTextureCompressionSettings::uncompressed();
    view.colorSpaceConversion = asked.colorSpaceConversion;
    view.rotation = eZQVTextureRotation::None;
    view.swizzle = {};
    view.sampleCount = wanted.samplesAsPixels ? 1 : asked.sampleCount;
    view.bytesPerRow = parent.planeCount() > 1 ? parent.getStride(wanted.plane) : asked.bytesPerRow;
    view.cpuCacheMode = asked.cpuCacheMode;
    view.surface = asked.surface;
    view.surfacePlane = asked.surfacePlane;
    view.surfaceSlice = asked.surfaceSlice;
    view.bufferSurface = asked.bufferSurface;
    // Levels count from the start of the storage, not of the parent's view. Level 1 of a parent
    // that begins at level 2 is level 3. With wholeArray, the view also takes the parent's
    // remaining levels and all its slices.
    view.viewBaseLevel = parent.viewBaseLevel + wanted.level;
    view.viewLevelCount = wanted.wholeArray ? parent.viewLevelCount - wanted.level : 1;
    view.arrayLength = wanted.wholeArray ? parent.sliceCount() : 1;

    const BlockSize extent =
        wanted.plane == 0 ? blitViewExtent(parent, view.viewBaseLevel) : planeSizeOf(parent, wanted.plane);
    // Each pixel with four samples becomes 2 by 2 pixels, so 100 by 50 turns into 200 by 100 with
    // one sample.
    const uint32_t scale = wanted.samplesAsPixels && asked.sampleCount == kSamplesInAQuad ? 2 : 1;
    view.width = scale * extent.width;
    view.height = scale * extent.height;
    // This has to precede the test for Type2D below, which must also see the views whose samples
    // became pixels.
    if (wanted.samplesAsPixels && view.type == NYQTextureType::Type2DMultisample) {
        view.type = NYQTextureType::Type2D;
    }
    const bool isOneRow = parent.hardware.dimension == TextureDimension::One || parent.isTextureBuffer();
    if (view.type == NYQTextureType::Type2D && parent.residencyTexture && isOneRow) {
        // The view needs its parent's sparse tier 1, which 2D textures always get if shaders may write to them.
        view.usage |= NYQTextureUsageShaderWrite;
    }
    return view;
}

/// Whether the view's tiles are as wide as those of the parent's plane. In interchange order, the width of tiles
/// depends on the pixel format.
bool hasTilesOf(const Texture& view, const Texture& parent, uint32_t plane) {
    return !parent.hardware.isInterchange() || TextureFormatTable::existsInBothInterchangeTiles(view.pixelFormat) ||
           InterchangeTiledMemory::getPlaneInfo(0, view.pixelFormat, 0).macroblock.width ==
               parent.interchangeTile(plane).width;
}

/// Whether the view shows each element of the plane in its place, and decodes it as it was written.
bool showsWhatIsWanted(const Texture& view, const Texture& parent, const BlitViewParams& wanted) {
    // Runs on a view that is built but not yet bound, since it compares layouts and not addresses.
    const uint32_t level = view.viewBaseLevel;
    const uint32_t samples = wanted.samplesAsPixels ? wanted.texture.sampleCount : view.sampleCount;
    // A compressed parent may be viewed without its headers if the caller disabled compression
    // explicitly. Only then may the two differ in whether the level is compressed.
    const bool ignoresHeaders = parent.hasMetadata() && !view.hasMetadata() && wanted.texture.settings.isDisabled();
    // Compares the bytes of a whole pixel, all samples included. A parent with 4 samples of 4
    // bytes matches a view with 4 samples of 4 bytes, or a single-sampled one with 16 bytes. The
    // next condition rejects a multisampled view of a single-sampled parent.
    return view.format->bytesPerBlock[0] * samples == planeSampleBytes(parent, wanted.plane) * parent.sampleCount &&
           (view.sampleCount == 1 || parent.sampleCount > 1) &&
           (ignoresHeaders || view.isLevelCompressed(level) == parent.isLevelCompressed(level)) &&
           view.storesPlaneLike(parent, wanted.plane, view.isLevelCompressed(level)) && view.fitsDescriptor() &&
           hasTilesOf(view, parent, wanted.plane);
}

// Reduces array and cube types to the type of one slice. Other types, such as 3D and multisampled
// ones, stay as they are.
NYQTextureType sliceType(NYQTextureType type) {
    if (type == NYQTextureType::Type1DArray) {
        return NYQTextureType::Type1D;
    }
    return type == NYQTextureType::Type2DArray || isCubeType(type) ? NYQTextureType::Type2D : type;
}

}  // namespace

TextureParams Texture::viewParams(const NYQTextureViewDescriptor& view) const {
    TextureParams params = inheritedParams(*this);
    params.type = view.textureType;
    params.pixelFormat = view.pixelFormat;
    params.swizzle = view.swizzle;
    // Added to the inherited base level, so that a view of a view still counts from the start of
    // the storage.
    params.viewBaseLevel += narrow<uint32_t>(view.levels.location);
    params.viewLevelCount = narrow<uint32_t>(view.levels.length);
    // The descriptor counts the faces of a cube as slices, while arrayLength counts whole cubes:
    // 12 slices of a cube array give 2.
    params.arrayLength = narrow<uint32_t>(view.slices.length / facesPerSlice(view.textureType));
    params.surfacePlane += surface ? viewedPlane(view.pixelFormat, pixelFormat) : 0;
    params.interchangeAllowed = hardware.isInterchange();
    params.resourceIndex = view.resourceIndex;
    ZQVTextureCompressionSettings::kWriteAccessPattern.set(params.settings.word, view.writeAccessPattern);
    return params;
}

// Describes one level as an uncompressed texture with one 16-byte pixel per block. Level 1 of a
// 256 by 128 texture with 4 by 4 blocks becomes 32 by 16. Since that level is now level 0 of its
// own texture, the base level is reset and the surfaces are dropped. findsBlocksOf tells whether
// the result addresses its elements as the parent's level does.
TextureParams Texture::blockViewParams(uint32_t level) const {
    TextureParams params = viewParams({.pixelFormat = NYQPixelFormat::RGBA32UI, .swizzle = swizzle});
    const BlockSize blocks = levelSizeInBlocks(viewBaseLevel + level);
    params.settings = ZQVTextureCompressionSettings::uncompressed();
    params.width = blocks.width;
    params.height = blocks.height;
    params.depth = params.mipmapLevelCount = 1;
    params.viewBaseLevel = 0;
    params.surface = params.bufferSurface = nullptr;
    return params;
}

bool Texture::findsBlocksOf(const Texture& parent, uint32_t level) const {
    // Both lookups are dereferenced unchecked, so the two textures must have twiddled addressing
    // for these levels.
    const TwiddledAddressing own = *levelAddressing(0);
    const TwiddledAddressing theirs = *parent.levelAddressing(parent.viewBaseLevel + level);
    // In both textures, each bit of x and y adds a fixed amount to an element's index. So compare these amounts.
    for (uint32_t step = 1; step < std::max(width, height); step *= 2) {
        if ((step < width && own.columnIndex(step) != theirs.columnIndex(step)) ||
            (step < height && own.rowIndex(step) != theirs.rowIndex(step))) {
            return false;
        }
    }
    return true;
}

// Points a view at the parent's memory from `firstSlice` on. Where the view has metadata or a
// residency texture, the parent must have its own, because it is used without a check.
void Texture::bindAsView(const Texture& parent, uint32_t firstSlice) {
    const uint32_t plane = viewedPlane(pixelFormat, parent.pixelFormat);
    // A view that keeps both planes finds the second by its distance from the first. The distances
    // are measured in the parent, whose layout decides them, and separately for GPU and CPU.
    if (planeCount() > 1) {
        for (const View view : {View::GPU, View::CPU}) {
            secondPlaneOffsets[toUnderlying(view)] =
                parent.getOffset(view, firstSlice, 0, 0, 1) - parent.getOffset(view, firstSlice, 0, 0, 0);
        }
        if (metadata) {
            headerDistance =
                parent.getMetadataGPUAddress(firstSlice, 0, 0, 1) - parent.getMetadataGPUAddress(firstSlice);
            cpuHeaderDistance = static_cast<uint64_t>(parent.getMetadataCPUPtr(firstSlice, 0, 1) -
                                                      parent.getMetadataCPUPtr(firstSlice));
        }
    }
    if (metadata) {
        bindMetadata(parent.getMetadataCPUPtr(firstSlice, 0, plane),
                     parent.getMetadataGPUAddress(firstSlice, 0, 0, plane));
    }
    if (residencyTexture) {
        residencyTexture->bind(nullptr, parent.residencyTexture->getGPUVirtualAddress(firstSlice));
    }
    bind(parent.getCPUPtr(firstSlice, 0, plane), parent.getGPUVirtualAddress(firstSlice, 0, 0, plane));
}

// Returns an invalid texture if the view cannot be built or would show the wrong data, so callers
// must check isValid. Textures, metadata and residency map are bound with a null CPU pointer,
// which makes this a view for the GPU only.
Texture Texture::createTextureViewForBlit(const BlitViewParams& params, MetadataStorage* metadataStorage) const {
    Texture view(device(), paramsOfBlitView(*this, params), SlotUse::None, metadataStorage);
    if (!view.isValid() || !showsWhatIsWanted(view, *this, params)) {
        view.invalidate();
        return view;
    }
    view.sparseHeap = sparseHeap;
    if (view.metadata) {
        view.bindMetadata(nullptr, getMetadataGPUAddress(params.slice, 0, 0, params.plane));
    }
    if (view.residencyTexture && residencyTexture) {
        view.residencyTexture->bind(nullptr, residencyTexture->getGPUVirtualAddress(params.slice));
    }
    if (view.hardware.is3D()) {
        // The view may compute a smaller distance between depth slices than the parent uses. If
        // the parent's is 0x5000 and the view's 0x4000, the extra pitch is 0x1000.
        const uint64_t pitch =
            getGPUVirtualAddress(0, 0, 1, params.plane) - getGPUVirtualAddress(0, 0, 0, params.plane);
        view.extraDepthSlicePitch = pitch - view.getOffset(View::GPU, 0, 0, 1, 0);
    }
    const uint32_t level = view.isSparse() ? 0 : view.viewBaseLevel;
    // The view adds its own level offset to the base, so that offset is taken off first. With the
    // level at 0x9000 in the parent and at offset 0x5000 in the view, the base is 0x4000, and both
    // reach the same address.
    view.bind(nullptr,
              getGPUVirtualAddress(params.slice, level, 0, params.plane) - view.getOffset(View::GPU, 0, level, 0, 0));
    return view;
}

bool Texture::blitTextureViewAllowed(uint32_t level) const {
    if (!format->isBlockCompressed() || layoutLevelCount < 2) {
        return true;
    }
    const BlockSize extent = blitViewExtent(*this, viewBaseLevel + level);
    // A view with a pixel per block has fewer levels than the parent. A tiled 16 by 16 texture
    // with 4 by 4 blocks has 5 levels, but its 4 by 4 view has 3, so level 2 is allowed and level
    // 3 is not.
    const uint32_t levels = floorLog2(std::max({extent.width, extent.height, depth})) + 1;
    return levels >= 2 && viewBaseLevel + level < levels;
}

// Describes the compression headers of one level as a texture with a pixel for each macroblock:
// 1024 pixels with macroblocks 16 wide give 64 at level 0. The result is not bound to memory here,
// which is left to the caller.
Texture CompressionMetadataGen2::getTextureViewForBlit(const Texture& texture, uint32_t level, uint32_t index) const {
    const Texture& headers = plane(index);
    const BlockSize macroblock = texture.macroblockSize(index);
    const BlockSize pixels = planeSizeOf(texture, index);
    return Texture(texture.device(),
                   {.requestedOrder = ZQVHardwareTextureMemoryOrder::Twiddled,
                    .type = sliceType(headers.type),
                    .pixelFormat = headers.pixelFormat,
                    .storageMode = headers.storageMode,
                    .cpuCacheMode = headers.cpuCacheMode,
                    .rotation = headers.rotation,
                    .width = levelExtentInBlocks(pixels.width, level, macroblock.width),
                    .height = levelExtentInBlocks(pixels.height, level, macroblock.height),
                    .depth = headers.levelDepth(level),
                    .sampleCount = headers.sampleCount},
                   Texture::SlotUse::None);
}

}  // namespace ZQV
