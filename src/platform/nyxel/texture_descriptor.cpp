// The framework's checks of texture, view and heap descriptors.
#include "hardware/texture/zqvs_texture_format.h"
#include "platform/nyxel/report_names.h"
#include "platform/nyxel/texture_images.h"
#include "platform/system/log.h"
#include "support/zqvs_math.h"

#include <nyxel/device.h>
#include <nyxel/heap.h>
#include <nyxel/texture.h>

#include <algorithm>
#include <cinttypes>

namespace nyxel {
namespace {

using enum NYQTextureType;
using ZQV::TextureFormat;

// In a cube array this counts faces, as wrongMemberOf divides it by facesPerSlice. It also limits
// each side of a volume.
constexpr uint64_t kMaxSlices = 2048;

// Gives the limits for hasValidExtents. A limit of 1 pins that side to 1, as isWithin also refuses
// 0. formatSuitsType reads the height limit too, so changing a height here can change which
// formats a type accepts.
NYQSize largestSize(NYQTextureType type) {
    switch (type) {
        case Type1D:
        case Type1DArray: return {kMaxTextureExtent, 1, 1};
        // A buffer is a single row that may hold as many pixels as the largest 2D image.
        case TextureBuffer: return {kMaxTextureExtent * kMaxTextureExtent, 1, 1};
        case Type3D: return {kMaxSlices, kMaxSlices, kMaxSlices};
        default: return {kMaxTextureExtent, kMaxTextureExtent, 1};
    }
}

bool isWithin(uint64_t value, uint64_t highest) {
    return value >= 1 && value <= highest;
}

// Refuses an empty range wherever it lies. Of 6 slices, location 4 with length 2 fits, but length
// 3 does not.
bool isWithin(NYQRange range, uint64_t count) {
    return range.length != 0 && ZQV::rangeFits(range.location, range.length, count);
}

// Counts the levels until the longest side has shrunk to 1 pixel. For 256 x 64 x 1, bit_width(256)
// gives 9 levels, from 256 down to 1. If all sides were 0 the result would be 0, so the size must
// be checked before the level count.
uint64_t fullChainLength(const NYQTextureDescriptor& d) {
    return std::bit_width(std::max({d.width, d.height, d.depth}));
}

bool hasValidExtents(const NYQTextureDescriptor& d) {
    const NYQSize largest = largestSize(d.textureType);
    return isWithin(d.width, largest.width) && isWithin(d.height, largest.height) && isWithin(d.depth, largest.depth) &&
           (!isCubeType(d.textureType) || d.width == d.height);
}

/// False if the GPU must convert the colours. Its descriptors of array textures can't say how.
bool formatSuitsArrays(const TextureFormat& format) {
    return !format.has(TextureFormat::kYUV) || format.has(TextureFormat::kNoMatrix);
}

bool formatSuitsType(const NYQTextureDescriptor& d) {
    const TextureFormat& format = ZQV::formatForPixelFormat(d.pixelFormat);
    // These formats allow a single mip level and no 1D, cube, volume, multisample or buffer type.
    // One with an alpha plane but no YUV flag passes formatSuitsArrays, so it may also be a 2D
    // array.
    if (format.has(TextureFormat::kYUV) || format.has(TextureFormat::kAlphaPlane)) {
        return (d.textureType == Type2D || (d.textureType == Type2DArray && formatSuitsArrays(format))) &&
               d.mipmapLevelCount == 1;
    }
    // The height limit is 1 for 1D types and buffers, so they refuse block-compressed formats, as
    // multisample types do.
    const bool isImage = largestSize(d.textureType).height > 1 && !isMultisampleType(d.textureType);
    return (!format.isBlockCompressed() || isImage) && (format.planeCount == 1 || d.textureType != TextureBuffer);
}

/// The name of the member that is invalid or does not suit the others, or null if the descriptor is valid.
const char* wrongMemberOf(const NYQTextureDescriptor& d, const NYQDevice& device) {
    // Comes first, as the later checks choose their limits by type.
    if (d.textureType > TextureBuffer) {
        return "textureType";
    }
    if (d.storageMode() > NYQStorageMode::Memoryless) {
        return "storage mode";
    }
    if (!hasValidExtents(d)) {
        return "size";
    }
    // Types that are not arrays need exactly 1. If a slice has 6 faces, the limit is 2048 / 6,
    // rounded down to 341.
    if (!isWithin(d.arrayLength, isArrayType(d.textureType) ? kMaxSlices / facesPerSlice(d.textureType) : 1)) {
        return "arrayLength";
    }
    const bool multisample = isMultisampleType(d.textureType);
    if (!isWithin(d.mipmapLevelCount, multisample || d.textureType == TextureBuffer ? 1 : fullChainLength(d))) {
        return "mipmapLevelCount";
    }
    if (multisample ? !device.supportsSampleCount(d.sampleCount) : d.sampleCount != 1) {
        return "sampleCount";
    }
    return ZQV::formatForPixelFormat(d.pixelFormat).isSupported() && formatSuitsType(d) ? nullptr : "pixelFormat";
}

/// Replaces array and cube types by the type of one slice. The result must be the same for a view and its parent.
NYQTextureType familyOf(NYQTextureType type) {
    // Type3D and TextureBuffer stay as they are and so can be viewed only as themselves, while a
    // cube can be viewed as a 2D array and the reverse.
    switch (type) {
        case Type1DArray: return Type1D;
        case Type2DArray:
        case Cube:
        case CubeArray: return Type2D;
        case Type2DMultisampleArray: return Type2DMultisample;
        default: return type;
    }
}

bool formatCanView(NYQPixelFormat viewFormat, NYQPixelFormat parentFormat) {
    const TextureFormat& view = ZQV::formatForPixelFormat(viewFormat);
    const TextureFormat& parent = ZQV::formatForPixelFormat(parentFormat);
    // A stencil view skips the size comparisons below. Its parent needs a stencil plane, or must
    // be a stencil view itself.
    if (ZQV::isStencilView(viewFormat)) {
        return parent.hasStencilPlane() || ZQV::isStencilView(parentFormat);
    }
    // Equal pixel and block sizes let the view use the parent's memory layout unchanged. A view
    // with one plane may read the bits as another format, but one with several planes needs the
    // parent's readFormat.
    return view.bytesPerPixel == parent.bytesPerPixel && view.blockSize() == parent.blockSize() &&
           (view.planeCount == 1 || view.readFormat == parent.readFormat) && view.planeCount <= parent.planeCount;
}

}  // namespace

// Checks nothing, so the result can still fail validateWithDevice. The size is set before the
// level count because fullChainLength reads it from the descriptor.
NYQTextureDescriptor NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(NYQPixelFormat pixelFormat,
                                                                              uint64_t width, uint64_t height,
                                                                              bool mipmapped) {
    NYQTextureDescriptor descriptor{.pixelFormat = pixelFormat, .width = width, .height = height};
    descriptor.mipmapLevelCount = mipmapped ? fullChainLength(descriptor) : 1;
    return descriptor;
}

bool NYQTextureDescriptor::validateWithDevice(const NYQDevice& device) const {
    return !wrongMemberOf(*this, device);
}

bool checkTextureDescriptor(const NYQTextureDescriptor& d, const NYQDevice& device) {
    static constexpr const char* kTypeNames[] = {"Type1D",
                                                 "Type1DArray",
                                                 "Type2D",
                                                 "Type2DArray",
                                                 "Type2DMultisample",
                                                 "Cube",
                                                 "CubeArray",
                                                 "Type3D",
                                                 "Type2DMultisampleArray",
                                                 "TextureBuffer"};
    // The enum value is the index, so the names must keep the enum's order. Only their number is
    // checked here.
    static_assert(std::size(kTypeNames) == static_cast<size_t>(TextureBuffer) + 1);
    const char* const member = wrongMemberOf(d, device);
    if (member) {
        // The type may itself be the wrong member, so it is compared with the last name's index
        // before it is used, and prints as "?" if it is beyond that.
        sys::printSparingly(
            "ZQV: No texture is made, as its %s does not suit the rest: %s, %" PRIu64 " x %" PRIu64 " x %" PRIu64
            " %s pixels, arrayLength %" PRIu64 ", mipmapLevelCount %" PRIu64 ", sampleCount %" PRIu64 "\n",
            member, d.textureType <= TextureBuffer ? kTypeNames[static_cast<size_t>(d.textureType)] : "?", d.width,
            d.height, d.depth, reportNameOf(d.pixelFormat).c_str(), d.arrayLength, d.mipmapLevelCount, d.sampleCount);
    }
    return !member;
}

bool NYQTextureViewDescriptor::validateWithTexture(const NYQTexture& parent) const {
    const NYQTextureDescriptor& whole = parent.descriptor();
    const uint32_t faces = facesPerSlice(textureType);
    // An array view takes a multiple of `faces`, any other view exactly that many. With 6 faces, a
    // Cube view covers 6 slices and a CubeArray view 6, 12 and so on. The last condition limits
    // formats that need colour conversion to Type2D views.
    return isWithin(levels, whole.mipmapLevelCount) && isWithin(slices, whole.sliceCount()) &&
           (isArrayType(textureType) ? slices.length % faces == 0 : slices.length == faces) &&
           (faces == 1 || whole.width == whole.height) && familyOf(textureType) == familyOf(whole.textureType) &&
           formatCanView(pixelFormat, whole.pixelFormat) &&
           (textureType == Type2D || formatSuitsArrays(ZQV::formatForPixelFormat(pixelFormat)));
}

bool checkPassImages(const NYQTexture& texture, uint64_t level, uint64_t slice, uint64_t depthPlane,
                     uint32_t layerCount) {
    const NYQTextureDescriptor& whole = texture.descriptor();
    // In a volume, the pass's layers are depth planes, not slices.
    const bool isVolume = whole.textureType == Type3D;
    // The level is tested first, so the shift only sees a level that exists. A volume 8 deep has 8
    // >> 2 = 2 planes at level 2, so depthPlane 1 fits with one layer but not with two.
    if (level < whole.mipmapLevelCount && ZQV::rangeFits(slice, isVolume ? 1 : layerCount, whole.sliceCount()) &&
        ZQV::rangeFits(depthPlane, isVolume ? layerCount : 1, std::max<uint64_t>(whole.depth >> level, 1))) [[likely]] {
        return true;
    }
    sys::reportFailure("A render pass cannot use %s: it lacks level %" PRIu64 ", slice %" PRIu64
                       ", depth plane %" PRIu64 ", or one of the %u layers from there",
                       reportNameOf(texture).c_str(), level, slice, depthPlane, layerCount);
    return false;
}

// Sides halve with each level, rounded down but never below 1. A width of 100 is 12 at level 3, so
// a pass 13 wide is refused, while a smaller pass is accepted.
bool checkResolveSize(const NYQTexture& texture, uint64_t level, uint64_t passWidth, uint64_t passHeight) {
    const uint64_t width = std::max<uint64_t>(texture.width() >> level, 1);
    const uint64_t height = std::max<uint64_t>(texture.height() >> level, 1);
    if (passWidth <= width && passHeight <= height) [[likely]] {
        return true;
    }
    sys::reportFailure("A render pass of %" PRIu64 " x %" PRIu64 " cannot resolve to %s: its level %" PRIu64
                       " is %" PRIu64 " x %" PRIu64,
                       passWidth, passHeight, reportNameOf(texture).c_str(), level, width, height);
    return false;
}

// The device plays no part. A sparse heap must use Private storage.
bool NYQHeapDescriptor::validateWithDevice(const NYQDevice&) const {
    const NYQStorageMode storage = NYQStorageModeOf(resourceOptions);
    return size != 0 && type <= NYQHeapType::Sparse && storage <= NYQStorageMode::Memoryless &&
           (type != NYQHeapType::Sparse || storage == NYQStorageMode::Private);
}

}  // namespace nyxel
