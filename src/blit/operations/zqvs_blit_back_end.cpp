#include "blit/operations/zqvs_blit_back_end.h"

namespace ZQV {

BlitFormatAliasType aliasTypeOf(const Subresource& subresource) {
    const Texture& texture = subresource.texture;
    if (!texture.hasMetadata()) {
        return BlitFormatAliasType::Uncompressed;
    }
    const bool isLossy = subresource.isCompressed() && texture.settings.isLossy();
    return isLossy ? BlitFormatAliasType::Lossy : BlitFormatAliasType::Lossless;
}

BlitViewFormat viewFormatOf(const Subresource& subresource, BlitFormatAliasType alias, bool wide) {
    const Texture& texture = subresource.texture;
    const BlitViewFormat view = getTextureViewFormat(subresource.sampleBytes(), texture.sampleCount,
                                                     texture.pixelFormat, subresource.plane, alias, wide);
    if (!texture.hardware.isInterchange()) {
        return view;
    }
    // An uncompressed texture's view format is chosen by element size alone, and may have 32-bit channels. In
    // interchange order, the GPU knows no such formats, so the view gets 16-bit channels instead.
    const BlitViewFormat narrow = alias == BlitFormatAliasType::Uncompressed ? withNarrowChannels(view) : view;
    // Copies to buffers are cheaper with an integer format. But the GPU derives the texture's tile size from the view's
    // format, so replace an integer format that would give the wrong tile size.
    const uint32_t tileWidth = InterchangeTiledMemory::getPlaneInfo(0, narrow.pixelFormat, 0).macroblock.width;
    return tileWidth == texture.interchangeTile(subresource.plane).width ? narrow : tellingTileSize(narrow);
}

BlitViewFormat depthAwareViewFormatOf(const Subresource& subresource) {
    const bool isDepth24 = subresource.texture.pixelFormat == NYQPixelFormat::D24S8;
    const BlitFormatAliasType least = isDepth24 ? BlitFormatAliasType::Lossless : BlitFormatAliasType::Uncompressed;
    return viewFormatOf(subresource, std::max(aliasTypeOf(subresource), least));
}

NYQPixelFormat filteredFormatOf(const Texture& texture) {
    const NYQPixelFormat format = texture.pixelFormat == NYQPixelFormat::A8 ? NYQPixelFormat::R8 : texture.pixelFormat;
    return texture.hasMetadata() ? storableByPasses({format}).pixelFormat : format;
}

NYQSize normalizedSize(const Texture& texture, NYQSize size) {
    if (texture.hardware.is3D() || texture.isTextureBuffer()) {
        return size;
    }
    return {size.width, texture.hardware.dimension == TextureDimension::One ? 1 : size.height, 1};
}

BlitRegion regionInBlocks(BlockSize block, NYQOrigin destination, NYQOrigin source, NYQSize size) {
    const auto word = [](uint64_t value) { return narrow<uint32_t>(value); };
    return {.width = divideRoundingUp(word(size.width), block.width),
            .height = divideRoundingUp(word(size.height), block.height),
            .destinationX = word(destination.x) / block.width,
            .destinationY = word(destination.y) / block.height,
            .sourceX = word(source.x) / block.width,
            .sourceY = word(source.y) / block.height,
            .sourceZ = word(source.z)};
}

}  // namespace ZQV
