// Copies between textures: of a box, and of whole subresources.
#include "blit/operations/zqvs_blit_back_end.h"
#include "support/zqvs_diagnostics.h"

namespace ZQV {
namespace {

/// The first plane of `texture` to copy: the stencil plane if `other` is a stencil view and `texture` also has depth.
uint32_t firstPairedPlane(const Texture& texture, const Texture& other) {
    const bool isCombined =
        texture.pixelFormat == NYQPixelFormat::D24S8 || texture.pixelFormat == NYQPixelFormat::D32FS8_2PLANE;
    return isCombined && isStencilView(other.pixelFormat) ? 1 : 0;
}

/// Calls `visit(destination, source)` for each plane, slice and level, the levels innermost.
void forEachPair(const Subresource& to, const Subresource& from, uint32_t sliceCount, uint32_t levelCount, auto visit) {
    const uint32_t toPlane = firstPairedPlane(to.texture, from.texture);
    const uint32_t fromPlane = firstPairedPlane(from.texture, to.texture);
    for (uint32_t plane = 0; plane < std::min(to.texture.planeCount(), from.texture.planeCount()); ++plane) {
        for (uint32_t slice = 0; slice < sliceCount; ++slice) {
            for (uint32_t level = 0; level < levelCount; ++level) {
                visit(Subresource(to.object, to.slice + slice, to.level + level, toPlane + plane),
                      Subresource(from.object, from.slice + slice, from.level + level, fromPlane + plane));
            }
        }
    }
}

NYQOrigin originInPlane(const Subresource& subresource, NYQOrigin origin) {
    const PlaneScale scale(*subresource.texture.format, subresource.plane);
    return {scale.column(origin.x), scale.row(origin.y), origin.z};
}

NYQSize sizeInPlane(const Subresource& subresource, NYQSize size) {
    const PlaneScale scale(*subresource.texture.format, subresource.plane);
    return {scale.width(size.width), scale.height(size.height), size.depth};
}

NYQSize commonSize(NYQSize a, NYQSize b) {
    return {std::min(a.width, b.width), std::min(a.height, b.height), std::min(a.depth, b.depth)};
}

/// The largest size that can be copied between the levels, in pixels of the destination.
NYQSize commonExtent(const Subresource& destination, const Subresource& source) {
    const BlockSize from = source.texture.block, to = destination.texture.block;
    const NYQSize extent = source.extent();
    return commonSize(destination.extent(),
                      {divideRoundingUp<uint64_t>(extent.width, from.width) * to.width,
                       divideRoundingUp<uint64_t>(extent.height, from.height) * to.height, extent.depth});
}

bool shareStorage(const NYQTexture& a, const NYQTexture& b) {
    const auto storageOf = [](const NYQTexture& texture) {
        return texture.res().parent ? texture.res().parent : &texture.res();
    };
    return storageOf(a) == storageOf(b);
}

bool haveEqualExtents(const Subresource& first, const Subresource& second) {
    const NYQSize a = first.extent(), b = second.extent();
    return a.width == b.width && a.height == b.height && a.depth == b.depth;
}

/// The higher the result, the fewer view formats can show the texture. In a copy, the texture with the higher result
/// decides on the view format.
uint32_t strictnessOf(const Subresource& subresource) {
    const Texture& texture = subresource.texture;
    return subresource.isCompressed() ? 3 : texture.hasMetadata() ? 2 : texture.hardware.isInterchange();
}

uint64_t dataBytesOf(const Subresource& subresource) {
    return levelByteSize(subresource.texture, subresource.storageLevel(), subresource.plane);
}

uint64_t headerBytesOf(const Subresource& subresource) {
    return levelByteSize(subresource.texture.metadata->plane(subresource.plane), subresource.storageLevel(), 0);
}

/// Sorts the ranges by `key` and joins neighbours: `extend(kept, next)` adds `next` to `kept`, or returns false.
template <class Range>
void sortAndJoin(std::vector<Range>& ranges, GpuAddress Range::* key, auto extend) {
    std::ranges::sort(ranges, {}, key);
    size_t count = 0;
    for (const Range& range : ranges) {
        if (count == 0 || !extend(ranges[count - 1], range)) {
            ranges[count++] = range;
        }
    }
    ranges.resize(count);
}

/// Converts a block's origin, in pixels, from a texture with blocks of size `other` to one with blocks of size `own`.
NYQOrigin originFrom(BlockSize other, NYQOrigin origin, BlockSize own) {
    return {origin.x / other.width * own.width, origin.y / other.height * own.height, origin.z};
}

/// A texture buffer's elements from `first` on as images of this size. Their rows follow one another without padding.
BufferImages elementsOfTextureBuffer(const Subresource& subresource, uint64_t first, uint64_t width, uint64_t height) {
    const uint64_t elementBytes = subresource.elementBytes();
    const uint64_t bytesPerRow = width * elementBytes;
    return {subresource.position(0) + first * elementBytes, bytesPerRow, height * bytesPerRow};
}

/// The memory of a level that has a single block in each depth slice, from slice `firstZ` on.
BufferImages onlyBlocksOf(const Subresource& subresource, uint64_t firstZ) {
    const BufferPosition first = subresource.position(firstZ);
    return {first, subresource.elementBytes(), subresource.position(firstZ + 1).address - first.address};
}

/// Whether a copy needs a texture view to find the block at `origin`. An uncompressed level's first block needs none.
bool needsView(const Subresource& subresource, NYQOrigin origin) {
    const BlockSize block = subresource.texture.block;
    return subresource.allowsView() &&
           (subresource.isCompressed() || origin.x >= block.width || origin.y >= block.height);
}

}  // namespace

bool haveEqualElements(const Subresource& destination, const Subresource& source) {
    bool areEqual = true;
    forEachPair(destination, source, 1, 1, [&](const Subresource& to, const Subresource& from) {
        areEqual = areEqual && to.elementBytes() == from.elementBytes();
    });
    return areEqual;
}

void BlitBackEnd::copyTextureRegion(const Subresource& destination, NYQOrigin destinationOrigin,
                                    const Subresource& source, NYQOrigin sourceOrigin, NYQSize size) {
    forEachPair(destination, source, 1, 1, [&](const Subresource& to, const Subresource& from) {
        copyTextureToTextureImpl(to, originInPlane(to, destinationOrigin), from, originInPlane(from, sourceOrigin),
                                 commonSize(sizeInPlane(to, size), sizeInPlane(from, size)));
    });
}

void BlitBackEnd::copyTextureToTextureImpl(const Subresource& destination, NYQOrigin destinationOrigin,
                                           const Subresource& source, NYQOrigin sourceOrigin, NYQSize size) {
    const BlockSize to = destination.texture.block, from = source.texture.block;
    if (source.texture.isTextureBuffer()) {
        if (destination.texture.isTextureBuffer()) {
            size = {size.width * std::max<uint64_t>(size.height, 1) * std::max<uint64_t>(size.depth, 1), 1, 1};
        }
        const BlitRegion elements = regionInBlocks(to, {}, sourceOrigin, size);
        return copyBufferImages(Direction::ToTexture, destination, destinationOrigin, size,
                                elementsOfTextureBuffer(source, elements.sourceX, elements.width, elements.height));
    }
    size = normalizedSize(destination.texture, normalizedSize(source.texture, size));
    if (isEmpty(size)) {
        return;
    }
    if (destination.texture.isTextureBuffer()) {
        return copyBufferImages(Direction::ToBuffer, source, originFrom(to, sourceOrigin, from),
                                {size.width * from.width, size.height * from.height, size.depth},
                                elementsOfTextureBuffer(destination, destinationOrigin.x, size.width, size.height));
    }
    if (!source.allowsView() || !destination.allowsView()) {
        return copyWithoutViews(destination, destinationOrigin, source, originFrom(to, sourceOrigin, from), size);
    }

    BlitViewFormat format = viewFormatOf(strictnessOf(source) > strictnessOf(destination) ? source : destination,
                                         std::max(aliasTypeOf(source), aliasTypeOf(destination)));
    if (source.texture.hardware.isInterchange() || destination.texture.hardware.isInterchange()) {
        format = tellingTileSize(format);
    }
    // If one of the textures can't be viewed in `format`, the copy can go through a buffer, with a view format for each
    // texture. But if `format` is invalid, there is no such way: one of the textures has no view format at all.
    const bool hasAlternative = bool(format);
    const BlitImage read(source, format, {.hasAlternative = hasAlternative});
    const BlitImage written(destination, format, {.colorSpaceOf = &source.texture, .hasAlternative = hasAlternative});
    if (!read || !written) {
        return hasAlternative ? copyThroughRows(destination, destinationOrigin, source, sourceOrigin, size) : void();
    }
    BlitRegion region = regionInBlocks(to, destinationOrigin, sourceOrigin, size);
    for (uint32_t i = 0; i < size.depth; ++i, ++region.sourceZ) {
        if (written.storedSamples > 1 && !canDraw()) {
            printNotice("ZQV: blitCDM copy texture requirements not met\n");
        } else {
            copyImage(written, narrow<uint32_t>(destinationOrigin.z) + i, read, &region);
        }
    }
}

void BlitBackEnd::copyThroughRows(const Subresource& destination, NYQOrigin to, const Subresource& source,
                                  NYQOrigin from, NYQSize size) {
    const BounceStrips strips(size.width, source.elementBytes());
    const BlockSize macroblock = destination.texture.macroblockSize(destination.plane);
    // Strips end at the borders of the destination's macroblocks, wherever the box begins.
    const auto lengthOfStrip = [](uint64_t start, uint64_t end, uint64_t most, uint64_t unit) {
        return (end - start <= most ? end : alignDown(start + most, unit)) - start;
    };
    for (uint64_t z = 0; z < size.depth; ++z) {
        for (uint64_t y = 0, height = 0; y < size.height; y += height) {
            height = lengthOfStrip(to.y + y, to.y + size.height, strips.height, macroblock.height);
            for (uint64_t x = 0, width = 0; x < size.width; x += width) {
                width = lengthOfStrip(to.x + x, to.x + size.width, strips.width, macroblock.width);
                const NYQSize part{width, height, 1};
                const BufferImages rows{getBlitBounceBuffer(), strips.pitch, 0};
                orderAfterEarlierPieces();
                copyBufferImages(Direction::ToBuffer, source, {from.x + x, from.y + y, from.z + z}, part, rows);
                orderAfterEarlierPieces();
                copyBufferImages(Direction::ToTexture, destination, {to.x + x, to.y + y, to.z + z}, part, rows);
            }
        }
    }
}

void BlitBackEnd::copyWithoutViews(const Subresource& destination, NYQOrigin destinationOrigin,
                                   const Subresource& source, NYQOrigin sourceOrigin, NYQSize size) {
    const uint64_t bytes = source.elementBytes();
    const bool isOnePlace = destination.texture.isSparse() != source.texture.isSparse() && !destination.allowsView() &&
                            !source.allowsView();
    if (isOnePlace && bytes == ByteSplit::kWidestElement) {
        blitCDMSparseMiptail(BlitUtil::CalcSparseBlockCompressedMiptailParams(destination),
                             BlitUtil::CalcSparseBlockCompressedMiptailParams(source));
    } else if (destination.texture.isSparse() || source.texture.isSparse()) {
        // Only 16-byte blocks move directly between a sparse mip tail and plain memory. Others take a temporary buffer.
        const BufferImages block{getBlitBounceBuffer(), bytes, bytes};
        orderAfterEarlierPieces();
        copyBufferImages(Direction::ToBuffer, source, sourceOrigin, {1, 1, 1}, block);
        orderAfterEarlierPieces();
        copyBufferImages(Direction::ToTexture, destination, destinationOrigin, {1, 1, 1}, block);
    } else if (needsView(destination, destinationOrigin)) {
        copyBufferImages(Direction::ToTexture, destination, destinationOrigin, {1, 1, size.depth},
                         onlyBlocksOf(source, sourceOrigin.z));
    } else if (needsView(source, sourceOrigin)) {
        copyBufferImages(Direction::ToBuffer, source, sourceOrigin, {1, 1, size.depth},
                         onlyBlocksOf(destination, destinationOrigin.z));
    } else {
        copyOneBlockEach(Direction::ToBuffer, source, sourceOrigin.z, size.depth,
                         onlyBlocksOf(destination, destinationOrigin.z));
    }
}

/// First copies the depth slices that overwrite no source memory, and then moves the others as plain memory.
void BlitBackEnd::copyTextureToTexture(const Subresource& destination, const Subresource& source, uint32_t sliceCount,
                                       uint32_t levelCount) {
    if (levelCount > 1 && destination.storageLevel() != source.storageLevel() &&
        shareStorage(destination.object, source.object)) {
        const RunMove move{source.storageLevel(), destination.storageLevel(), levelCount};
        return move.forEachPiece(1, [&](uint64_t level, uint64_t) {
            orderAfterEarlierPieces();
            copyTextureToTexture({destination.object, destination.slice, destination.level + level},
                                 {source.object, source.slice, source.level + level}, sliceCount, 1);
        });
    }
    const auto forEach = [&](auto visit) { forEachPair(destination, source, sliceCount, levelCount, visit); };
    if (destination.texture.isSparse() || source.texture.isSparse() ||
        destination.texture.hardware.order != source.texture.hardware.order) {
        return forEach([&](const Subresource& to, const Subresource& from) {
            copyTextureToTextureImpl(to, {}, from, {}, commonExtent(to, from));
        });
    }
    sourceRanges_.clear();
    deferredRanges_.clear();
    forEach([&](const Subresource&, const Subresource& from) { collectSourceRanges(from); });
    sortAndJoin(sourceRanges_, &MemRange::begin, [](MemRange& kept, const MemRange& next) {
        const bool touches = kept.end == next.begin;
        kept.end = touches ? next.end : kept.end;
        return touches;
    });
    forEach([&](const Subresource& to, const Subresource& from) { copyOrDeferDepthSlices(to, from); });
    copyDeferredRanges(destination.object, source.object);
}

void BlitBackEnd::collectSourceRanges(const Subresource& source) {
    const auto add = [this](GpuAddress begin, uint64_t length) { sourceRanges_.push_back({begin, begin + length}); };
    for (uint64_t z = 0; z < source.extent().depth; ++z) {
        add(source.position(z).address, dataBytesOf(source));
        if (source.isCompressed()) {
            add(source.headerAddress(z), headerBytesOf(source));
        }
    }
}

bool BlitBackEnd::overlapsSource(GpuAddress begin, uint64_t length) const {
    const auto range = std::ranges::upper_bound(sourceRanges_, begin, {}, &MemRange::end);
    return range != sourceRanges_.end() && range->begin < begin + length;
}

void BlitBackEnd::copyOrDeferDepthSlices(const Subresource& destination, const Subresource& source) {
    const NYQSize extent = commonExtent(destination, source);
    const uint64_t dataBytes = dataBytesOf(source);
    const uint64_t headerBytes = destination.isCompressed() ? headerBytesOf(destination) : 0;
    // Compressed data can't be copied as bytes to an uncompressed level, nor the other way round.
    const bool movesAsBytes =
        destination.isCompressed() == source.isCompressed() && haveEqualExtents(destination, source);
    for (uint64_t z = 0; z < extent.depth; ++z) {
        const GpuAddress data = destination.position(z).address;
        const GpuAddress headers = headerBytes != 0 ? destination.headerAddress(z) : 0;
        if (!movesAsBytes || !(overlapsSource(data, dataBytes) || overlapsSource(headers, headerBytes))) {
            copyTextureToTextureImpl(destination, {0, 0, z}, source, {0, 0, z}, {extent.width, extent.height, 1});
            continue;
        }
        deferredRanges_.push_back({data, source.position(z).address, dataBytes});
        if (headerBytes != 0) {
            deferredRanges_.push_back({headers, source.headerAddress(z), headerBytes});
        }
    }
}

void BlitBackEnd::copyDeferredRanges(const NYQTexture& destination, const NYQTexture& source) {
    sortAndJoin(deferredRanges_, &CopyRange::destination, [](CopyRange& kept, const CopyRange& next) {
        const bool continues =
            next.destination == kept.destination + kept.length && next.source == kept.source + kept.length;
        kept.length += continues ? next.length : 0;
        return continues;
    });
    if (deferredRanges_.empty()) {
        return;
    }
    // All ranges move up in memory, or all move down. So the first one tells in which order they can be copied.
    const RunMove move{deferredRanges_[0].source, deferredRanges_[0].destination, deferredRanges_.size()};
    move.forEachPiece(1, [&](uint64_t index, uint64_t) {
        const CopyRange& range = deferredRanges_[index];
        if (range.destination != range.source) {
            orderAfterEarlierPieces();
            copyBufferToBuffer({range.destination, &destination}, {range.source, &source}, range.length);
        }
    });
}

}  // namespace ZQV
