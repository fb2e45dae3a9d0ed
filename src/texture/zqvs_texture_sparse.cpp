// The mip tail of a sparse texture, and the residency map of tier 1.
#include "texture/zqvs_texture_layout.h"

namespace ZQV {
namespace {

/// The first of `count` levels for which `isSmall` is true, or `otherwise`.
uint32_t firstLevelThat(uint32_t count, uint32_t otherwise, auto isSmall) {
    // Levels are tried from the largest down, so the result is the lowest match. `otherwise` is
    // also the answer for a count of zero.
    for (uint32_t level = 0; level < count; ++level) {
        if (isSmall(level)) {
            return level;
        }
    }
    return otherwise;
}

uint64_t paddedLevelBytes(const TextureLayout& layout, uint32_t level) {
    return layout.paddedShape().atLevel(level).elements() * layout.elementBytes();
}

// The comparison is strict. With pages of 16384 bytes and levels of 65536, 16384 and 4096 bytes,
// the answer is 2, because level 1 still fills a page. A texture with fewer than two levels gets 1
// whatever `otherwise` is, which leaves the packing loop in tailSize empty.
uint32_t firstLevelBelowPage(const TextureLayout& layout, uint32_t otherwise) {
    if (layout.layoutLevelCount < 2) {
        return 1;
    }
    return firstLevelThat(layout.layoutLevelCount, otherwise,
                          [&](uint32_t level) { return paddedLevelBytes(layout, level) < layout.sparsePageSize; });
}

/// The size in pixels of level 0 for the residency map. The GPU sees a texture buffer as rows of kTextureBufferWidth.
BlockSize mappedExtent(const TextureLayout& layout) {
    // If a row held 8192 elements, a buffer of 20000 would map as 8192 by 3. A shorter buffer
    // keeps its own width and one row.
    if (layout.isTextureBuffer()) {
        return {std::min(layout.width, kTextureBufferWidth), divideRoundingUp(layout.width, kTextureBufferWidth)};
    }
    return {layout.width, layout.height};
}

}  // namespace

// Without `requested`, the tail starts where a level's bytes drop below a hardware page. With it,
// the tail starts at the first level that cannot contain a whole tile of the application's page
// size. Both fall back to 1 if no level qualifies.
uint32_t TextureLayout::firstMipInTail(bool requested) const {
    if (!requested) {
        return firstLevelBelowPage(*this, 1);
    }
    // A page that cannot hold one element has no usable tile, so this comes before sparseTile and
    // puts the whole texture in the tail.
    if (elementBytes() == 0 || requestedSparsePageSize < elementBytes()) {
        return 0;
    }
    const TileShape tile = sparseTile(requestedSparsePageSize, elementBytes());
    return firstLevelThat(layoutLevelCount, 1,
                          [&](uint32_t level) { return !paddedShape().atLevel(level).contains(tile); });
}

uint64_t TextureLayout::tailSize(bool requested) const {
    if (!isSparse()) {
        return 0;
    }
    const uint32_t pageSize = requested ? requestedSparsePageSize : sparsePageSize;
    // The packed levels are found with the hardware's page size even if `requested` is set. If
    // none is below a page, this is one past the last level and `packed` stays 0.
    const uint32_t firstPacked = firstLevelBelowPage(*this, layoutLevelCount);
    uint64_t packed = 0;
    for (uint32_t level = firstPacked; level < layoutLevelCount; ++level) {
        packed += alignUp(paddedLevelBytes(*this, level), kLevelAlignment);
    }
    // The packed levels share pages, so their sum is rounded up once: 4096 + 1024 bytes take one
    // page of 16384 per depth slice, not two.
    uint64_t total = alignUp(packed, pageSize) * levelDepth(firstPacked);
    // Adds the levels of the tail that fill whole hardware pages. There can be some if the application's pages are
    // larger than the hardware's.
    for (uint32_t level = firstMipInTail(requested); level < firstPacked; ++level) {
        total += alignUp(paddedLevelBytes(*this, level), pageSize) * levelDepth(level);
    }
    return total;
}

SparseGeometry TextureLayout::sparseGeometry() const {
    return {.pageSize = sparsePageSize,
            .width = width,
            .height = height,
            .blockWidth = block.width,
            .blockHeight = block.height,
            .bytesPerPixel = elementBytes(),
            .levelCount = layoutLevelCount,
            .firstTailLevel = firstMipInTail(false),
            .firstTailLevelAlt = firstMipInTail(true),
            .paddedAddressing = format->has(TextureFormat::kASTC)};
}

TextureParams TextureLayout::residencyParams() const {
    const bool overBuffer = bytesPerRow != 0;
    const NYQPixelFormat element = overBuffer ? NYQPixelFormat::RGBA32UI : NYQPixelFormat::R8UI;
    // The map has one element per sparse tile. A 1000 by 600 texture with 256 by 256 tiles gets 4
    // by 3 elements and, if mipmapped with a depth of 1, floorLog2(4) + 1 = 3 levels.
    const uint32_t columns = divideRoundingUp(mappedExtent(*this).width, sparseTileSize.width);
    const uint32_t rows = divideRoundingUp(mappedExtent(*this).height, sparseTileSize.height);
    const uint32_t levels = mipmapLevelCount >= 2 ? floorLog2(std::max({columns, rows, depth})) + 1 : 1;
    return {
        .metadataType = eZQVTextureMetadataType::Residency,
        .requestedOrder = overBuffer ? ZQVHardwareTextureMemoryOrder::Linear : ZQVHardwareTextureMemoryOrder::Twiddled,
        .type = type,
        .pixelFormat = element,
        .usage = NYQTextureUsageShaderRead,
        .storageMode = NYQStorageMode::Private,
        .cpuCacheMode = cpuCacheMode,
        .width = columns,
        .height = rows,
        .depth = depth,
        .mipmapLevelCount = levels,
        .arrayLength = arrayLength,
        .viewLevelCount = levels,
        .bytesPerRow = overBuffer ? uint64_t{columns} * formatForPixelFormat(element).bytesPerPixel : 0,
        .heapOrBufferBacked = heapOrBufferBacked};
}

// Partial tiles count as whole ones in the map, so the texture covers only part of it: 1000 / 1024
// of the width and 600 / 768 of the height for tiles of 256.
std::array<float, 2> TextureLayout::residencyScale() const {
    const auto usedShare = [](uint32_t extent, uint32_t tile) {
        return static_cast<float>(extent) / static_cast<float>(alignUp(extent, tile));
    };
    const BlockSize extent = mappedExtent(*this);
    return {usedShare(extent.width, sparseTileSize.width), usedShare(extent.height, sparseTileSize.height)};
}

}  // namespace ZQV
