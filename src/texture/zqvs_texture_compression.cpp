// Whether a texture is compressed, and the layout of its macroblock headers.
#include "platform/paneo/paneo.h"
#include "texture/zqvs_texture_layout.h"

namespace ZQV {
namespace {

constexpr BlockSize kOneSampleMacroblock{16, 16};

/// The size in pixels of a multisample texture's macroblock, which has as many samples as `size` has pixels.
BlockSize forSamples(BlockSize size, uint32_t sampleCount) {
    switch (sampleCount) {
        case 2: return {size.width, size.height / 2};
        case 4: return {size.width / 2, size.height / 2};
        case 8: return {size.width / 2, size.height / 4};
        default: return size;
    }
}

NYQTextureType singleSampleType(NYQTextureType type) {
    if (!isMultisampleType(type)) {
        return type;
    }
    return isArrayType(type) ? NYQTextureType::Type2DArray : NYQTextureType::Type2D;
}

}  // namespace

NYQTextureCompressionFeedback TextureLayout::getCompressionFeedback() const {
    NYQTextureCompressionFeedback feedback = 0;
    const auto refuseIf = [&](bool condition, NYQTextureCompressionFeedback reason) {
        feedback |= condition ? NYQTextureFeedbackNotCompressed | reason : 0;
    };
    refuseIf(metadataType == eZQVTextureMetadataType::Compression || isMemoryless(), 0);
    refuseIf(settings.isDisabled(), NYQTextureFeedbackDisabled);
    refuseIf(hardware.isLinear(), NYQTextureFeedbackLinear);
    refuseIf(format->isBlockCompressed(), NYQTextureFeedbackBlockFormat);
    refuseIf(hardware.dimension == TextureDimension::One, NYQTextureFeedbackOneDimensional);
    const BlockSize smallest = forSamples(kOneSampleMacroblock, sampleCount);
    refuseIf(feedback == 0 && !hardware.isInterchange() && (width < smallest.width || height < smallest.height),
             NYQTextureFeedbackTooSmall);

    if (!ZQVTextureCompressionSettings::kRequested.get(settings.word)) {
        const bool writesCompressed = (usage & NYQTextureUsageCompressedWrite) != 0 && !heapOrBufferBacked &&
                                      format->readFormat != HardwareFormat::RGBA32;
        refuseIf(usage == NYQTextureUsageUnknown, NYQTextureFeedbackUsage | NYQTextureFeedbackPixelFormatView);
        refuseIf((usage & NYQTextureUsageShaderWrite) != 0 && !writesCompressed, NYQTextureFeedbackUsage);
        refuseIf((usage & NYQTextureUsageShaderAtomic) != 0, NYQTextureFeedbackAtomics);
        refuseIf((usage & NYQTextureUsagePixelFormatView) != 0, NYQTextureFeedbackPixelFormatView);
    }
    return feedback != 0 ? feedback : NYQTextureFeedbackCompressed;
}

bool TextureLayout::isCompressionAllowed() const {
    return getCompressionFeedback() == NYQTextureFeedbackCompressed;
}

BlockSize TextureLayout::macroblockSize(uint32_t plane) const {
    if (!hardware.isInterchange()) {
        return forSamples(kOneSampleMacroblock, sampleCount);
    }
    const auto tile = interchangeTile(plane);
    return forSamples({tile.width, tile.height}, sampleCount);
}

std::optional<FastClearPlan> TextureLayout::planFastClear(uint32_t level, uint32_t plane) const {
    // The programs take rows of tiles to be as long as the texture is wide. Those of a shared surface can be longer.
    const bool hasLongRows = hardware.isInterchange() &&
                             getStride(plane, View::GPU, Units::Hardware) !=
                                 divideRoundingUp(planeExtent(plane).width, uint32_t{interchangeTile(plane).width});
    if (isSparse() || !isLevelCompressed(level) || hasLongRows) {
        return std::nullopt;
    }
    return BlitDispatchParametersGen2_2::planFastClear({.pixelFormat = pixelFormat,
                                                        .bytesPerElement = format->bytesPerBlock[plane],
                                                        .sampleCount = sampleCount,
                                                        .levelWidth = levelWidth(level),
                                                        .order = hardware.order,
                                                        .rotation = rotation,
                                                        .footprint = settings.footprint(),
                                                        .hasLargeTiles = hasLargeTiles(plane)});
}

TextureParams TextureLayout::metadataParams(uint32_t plane) const {
    // Each pixel of the header texture holds a macroblock's headers, a byte for each subblock. Such a pixel has
    // 8 bytes or, if macroblocks have 32 x 32 pixels, four samples of 8 bytes.
    constexpr uint32_t kLargeTileSamples = 4;
    const BlockSize macroblock = macroblockSize(plane);
    const bool largeTiles = macroblock.width == InterchangeTiledMemory::kLargeTileExtent;
    const uint32_t across = divideRoundingUp(planeExtent(plane).width, macroblock.width);
    const uint32_t down = divideRoundingUp(planeExtent(plane).height, macroblock.height);

    uint32_t levels = 1;
    const uint32_t mostLevels = mipmapLevelCount >= 2 ? floorLog2(std::max(across, down)) + 1 : 1;
    while (levels < mostLevels && width >> levels >= macroblock.width && height >> levels >= macroblock.height) {
        ++levels;
    }
    return {.metadataType = eZQVTextureMetadataType::Compression,
            .requestedOrder = ZQVHardwareTextureMemoryOrder::Twiddled,
            .type = largeTiles ? NYQTextureType::Type2DMultisample : singleSampleType(type),
            .pixelFormat = NYQPixelFormat::RGBA16UI,
            .storageMode = storageMode,
            .cpuCacheMode = cpuCacheMode,
            .colorSpaceConversion = colorSpaceConversion,
            .rotation = rotation,
            .width = across,
            .height = down,
            .depth = depth,
            .mipmapLevelCount = levels,
            .sampleCount = largeTiles ? kLargeTileSamples : 1,
            .arrayLength = arrayLength,
            .viewBaseLevel = viewBaseLevel,
            .viewLevelCount = viewLevelCount,
            .heapOrBufferBacked = heapOrBufferBacked};
}

void TextureLayout::initCompression() {
    if (!isCompressionAllowed()) {
        return;
    }
    for (uint32_t plane = 0; plane < planeCount(); ++plane) {
        const TextureLayout headers(metadataParams(plane));
        metadataSizes_[plane] = headers.gpuSize;
        if (plane == 0) {
            compressedLevelCount = headers.mipmapLevelCount;
        }
    }
}

/// The distance from the texture's first pixel to where the surface places the macroblock headers of a plane.
uint64_t TextureLayout::surfaceHeaderOffset(uint32_t plane) const {
    return static_cast<uint64_t>(
        PaneoGetBaseAddressOfCompressedTileHeaderRegionOfSliceAndPlane(*surface, surfaceSlice, surfacePlane + plane) -
        PaneoGetBaseAddressOfCompressedTileDataRegionOfSliceAndPlane(*surface, surfaceSlice, surfacePlane));
}

bool TextureLayout::surfacePlacesHeaders() const {
    // With `packedNPOT`, the GPU's addresses include padding that the surface's header offsets leave out. So the offset
    // of the headers must come from the texture's own layout.
    return hasSurfaceSlices() || (surface && !packedNPOT);
}

uint64_t TextureLayout::metadataOffset(View view) const {
    return surfacePlacesHeaders() ? surfaceHeaderOffset(0) : getPlaneSize(0, false, view);
}

}  // namespace ZQV
