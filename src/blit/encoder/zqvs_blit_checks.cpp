/*
 * Decides whether the arguments of a blit stay inside their buffers and textures, before a back
 * end sees them. Each check first refuses null, then compares ranges, and on failure reports the
 * call, the argument's role and the numbers involved. checkBlitTexture() builds on
 * checkBlitSubresources() and so inherits its null and memoryless tests. Extents are compared in
 * blocks, and byte counts use overflow-checked arithmetic.
 */
#include "blit/encoder/zqvs_blit_checks.h"

#include "blit/operations/zqvs_blit_back_end.h"
#include "platform/nyxel/report_names.h"
#include "platform/system/log.h"

#include <cinttypes>

namespace ZQV {
namespace {

// The refuse functions return false, so a check can end in `fits || refuse(...)` and build its
// report only on failure.
[[gnu::cold]] bool refuseBufferRange(const BlitArgument& argument, uint64_t offset, uint64_t size, uint64_t length) {
    sys::reportFailure("%s outside its %s has no effect: %" PRIu64 " bytes from offset %" PRIu64 " of %" PRIu64,
                       argument.call, argument.role, size, offset, length);
    return false;
}

[[gnu::cold]] bool refuseSubresources(const BlitArgument& argument, const Texture& texture, NYQRange slices,
                                      NYQRange levels) {
    // The last index of a range, for the report. An empty range counts as one entry, which keeps
    // the subtraction from wrapping at location 0: {3, 2} gives 4, and {3, 0} gives 3.
    const auto lastOf = [](NYQRange range) { return range.location + std::max<uint64_t>(range.length, 1) - 1; };
    sys::reportFailure(
        "%s outside its %s has no effect: up to slice %" PRIu64 " and level %" PRIu64 ", but there are %u and %u",
        argument.call, argument.role, lastOf(slices), lastOf(levels), texture.sliceCount(), texture.viewLevelCount);
    return false;
}

[[gnu::cold]] bool refuseBox(const BlitArgument& argument, const BlitBox& box, NYQSize levelSize) {
    const auto& [x, y, z] = box.origin;
    const auto& [width, height, depth] = box.size;
    sys::reportFailure("%s outside its %s has no effect: %" PRIu64 " x %" PRIu64 " x %" PRIu64 " at (%" PRIu64
                       ", %" PRIu64 ", %" PRIu64 ") of %" PRIu64 " x %" PRIu64 " x %" PRIu64,
                       argument.call, argument.role, width, height, depth, x, y, z, levelSize.width, levelSize.height,
                       levelSize.depth);
    return false;
}

[[gnu::cold]] bool refusePitch(const BlitArgument& argument, uint64_t bytesPerRow, uint64_t elements,
                               uint32_t elementBytes, bool areBlocks) {
    // A pitch that is long enough can only have been refused for not being a multiple of the
    // element size. For 10 elements of 4 bytes, a pitch of 42 is reported here, while 36 is
    // reported below as too short.
    if (bytesPerRow >= elements * elementBytes) {
        sys::reportFailure("%s has no effect: bytesPerRow is %" PRIu64 ", but rows are whole %s of %u bytes",
                           argument.call, bytesPerRow, areBlocks ? "blocks" : "pixels", elementBytes);
        return false;
    }
    sys::reportFailure("%s has no effect: bytesPerRow is %" PRIu64 " for rows of %" PRIu64 " x %u bytes", argument.call,
                       bytesPerRow, elements, elementBytes);
    return false;
}

/// Whether `length` pixels from `origin` on fit in a level with blocks of `block` pixels. `unit` is the block size of
/// the texture whose pixels `origin` and `length` count. In a copy between textures, that is always the destination.
bool fitsInBlocks(uint64_t origin, uint64_t length, uint32_t unit, uint64_t levelLength, uint32_t block) {
    // Converts everything to blocks before comparing. Say the destination has 4-pixel blocks and
    // the source has single pixels: origin 8 and length 10 become block 2 and 3 blocks, which just
    // fit in a source level 5 pixels wide.
    return rangeFits(origin / unit, divideRoundingUp(length, unit), divideRoundingUp(levelLength, block));
}

}  // namespace

bool checkBlitBuffer(const BlitArgument& argument, const NYQBuffer* buffer, uint64_t offset, uint64_t size) {
    return checkObject(buffer, argument.role, argument.call) &&
           (rangeFits(offset, size, buffer->length()) || refuseBufferRange(argument, offset, size, buffer->length()));
}

bool checkBlitSubresources(const BlitArgument& argument, const NYQTexture* texture, NYQRange slices, NYQRange levels) {
    if (!checkObject(texture, argument.role, argument.call)) {
        return false;
    }
    const Texture& impl = ZQVQ7TFamilyTexture::implOf(*texture);
    if (impl.isMemoryless()) {
        sys::reportFailure("%s with a memoryless %s has no effect", argument.call, argument.role);
        return false;
    }
    // Levels count from the first level of the texture view, not of the underlying texture, so the
    // limit is viewLevelCount.
    return (rangeFits(slices.location, slices.length, impl.sliceCount()) &&
            rangeFits(levels.location, levels.length, impl.viewLevelCount)) ||
           refuseSubresources(argument, impl, slices, levels);
}

bool checkBlitTexture(const BlitArgument& argument, const NYQTexture* texture, const BlitBox& box,
                      const NYQTexture* unit) {
    if (!checkBlitSubresources(argument, texture, {box.slice, 1}, {box.level, 1})) {
        return false;
    }
    const Texture& impl = ZQVQ7TFamilyTexture::implOf(*texture);
    // In a copy between textures, `unit` is the destination, and the box of the source is measured
    // in the destination's blocks.
    const BlockSize unitBlock = ZQVQ7TFamilyTexture::implOf(unit ? *unit : *texture).block;
    // Turns the view's level into the underlying texture's level: level 1 of a view that starts at
    // level 2 is level 3. The subresource check above has already bounded box.level, so narrowing
    // it is harmless.
    const uint32_t level = impl.viewBaseLevel + narrow<uint32_t>(box.level);
    const NYQSize levelSize{impl.levelWidth(level), impl.levelHeight(level), impl.levelDepth(level)};
    const NYQSize size = normalizedSize(impl, box.size);
    if (impl.isTextureBuffer()) {
        // A texture buffer has a single row, in which the rows of the box follow one another.
        const CheckedSize elements = CheckedSize(divideRoundingUp(size.width, unitBlock.width)) *
                                         std::max<uint64_t>(divideRoundingUp(size.height, unitBlock.height), 1) *
                                         std::max<uint64_t>(size.depth, 1) +
                                     box.origin.x / unitBlock.width;
        return elements.fitsIn(levelSize.width) || refuseBox(argument, box, levelSize);
    }
    // Depth is compared directly, without a conversion to blocks, because blocks here span only
    // width and height.
    return (fitsInBlocks(box.origin.x, size.width, unitBlock.width, levelSize.width, impl.block.width) &&
            fitsInBlocks(box.origin.y, size.height, unitBlock.height, levelSize.height, impl.block.height) &&
            rangeFits(box.origin.z, size.depth, levelSize.depth)) ||
           refuseBox(argument, box, levelSize);
}

// Returns true if the elements turn out to be equal, and otherwise reports both formats and
// returns false. Slice 0 and level 0 stand for the whole of each texture.
bool checkDifferentElements(const NYQTexture& destination, const NYQTexture& source, const char* call) {
    const Subresource to(destination, 0, 0), from(source, 0, 0);
    if (haveEqualElements(to, from)) {
        return true;
    }
    const auto nameOf = [](const NYQTexture& texture) {
        // The sample count is added to the name only above 1, so that two textures of the same
        // format can be told apart in the report.
        const std::string samples =
            texture.sampleCount() > 1 ? sys::format(" with %" PRIu64 " samples", texture.sampleCount()) : "";
        return reportNameOf(texture.pixelFormat()) + samples;
    };
    sys::reportFailure("%s has no effect: pixel format %s has other elements than %s", call, nameOf(source).c_str(),
                       nameOf(destination).c_str());
    return false;
}

bool checkBlitImages(const BlitArgument& argument, const NYQBuffer* buffer, uint64_t offset, uint64_t bytesPerRow,
                     uint64_t bytesPerImage, const NYQTexture& texture, NYQSize size, NYQBlitOptions options) {
    if (!checkObject(buffer, argument.role, argument.call)) {
        return false;
    }
    // The options can select one plane of the texture, and the element size used below is that
    // plane's.
    const Subresource subresource = planeChosenBy(options, {texture, 0, 0});
    const Texture& impl = subresource.texture;
    size = normalizedSize(impl, size);
    // An empty copy touches no bytes and is accepted with any pitch or offset. Returning here also
    // keeps `images - 1` and `rows - 1` below from wrapping around. For texture buffers only the
    // width counts, as rows and images are fixed at 1.
    if (size.width == 0 || (!impl.isTextureBuffer() && (size.height == 0 || size.depth == 0))) {
        return true;
    }
    const uint64_t rows = impl.isTextureBuffer() ? 1 : divideRoundingUp(size.height, impl.block.height);
    const uint64_t images = impl.isTextureBuffer() ? 1 : size.depth;
    const uint64_t rowElements = divideRoundingUp(size.width, impl.block.width);
    const uint32_t elementBytes = impl.elementBytes(subresource.plane);
    const uint64_t rowBytes = rowElements * elementBytes;
    // No pitch is checked for PVRTC data, which has no rows, nor for packed elements that are not whole bytes.
    if (rows > 1 && elementBytes != 0 && !impl.format->has(TextureFormat::kPVRTC) &&
        (bytesPerRow < rowBytes || bytesPerRow % elementBytes != 0)) {
        return refusePitch(argument, bytesPerRow, rowElements, elementBytes, impl.format->isBlockCompressed());
    }
    // For several rows, a zero pitch gets this far only where the pitch check doesn't apply. It
    // then means rows that follow one another without gaps.
    if (bytesPerRow == 0) {
        bytesPerRow = rowBytes;
    }
    // The last image and the last row count only the bytes they use, so a buffer may end without
    // padding. With 2 images of 1024 bytes, 4 rows, a pitch of 256 and 64 bytes per row, that is
    // 1024 + 3 * 256 + 64 = 1856 bytes, not 2048.
    const CheckedSize bytes = CheckedSize(images - 1) * bytesPerImage + CheckedSize(rows - 1) * bytesPerRow + rowBytes;
    // If the sum overflowed, it has no value and can't fit; the report then shows UINT64_MAX as
    // the size.
    return (bytes + offset).fitsIn(buffer->length()) ||
           refuseBufferRange(argument, offset, bytes.value().value_or(UINT64_MAX), buffer->length());
}

}  // namespace ZQV
