/*
 * Draws random textures and buffers for blit tests and gives them bytes that follow from a seed. A
 * random descriptor is altered by the caller's callback, then redrawn until it validates and a
 * texture with a known codec comes out; that texture may be handed out as a view. Creation draws
 * from the shared dice, while filling starts its own dice from the stored seed. Creation also
 * records whether a lossy texture or one with padded words was made, and this shapes the bytes of
 * every resource, so filling belongs after the last creation. Resources stay resident until the
 * destructor.
 */
#include "tests/blit/random_resources.h"

#include "hardware/texture/zqvs_interchange.h"
#include "hardware/texture/zqvs_plane_scale.h"
#include "platform/system/host.h"
#include "platform/system/log.h"
#include "platform/travik/device.h"
#include "tests/support/stored_image.h"
#include "texture/compressed/zqvs_compressed_level.h"

#include <nyxel/buffer.h>

namespace ZQV {
namespace {

using enum NYQTextureType;
using test::Dice;

const Texture& impl(const NYQTexture& texture) {
    return ZQVQ7TFamilyTexture::implOf(texture);
}

/// Whether the low bits of each 16 mean nothing, and may be lost.
bool holdsPaddedWords(const TextureFormat& format) {
    using enum CodecClass;
    // The count serves as a membership test. Once newTexture() has met such a format, contents()
    // clears the low byte of every 16-bit word, for all resources.
    return std::ranges::count(std::array{R10, R12, RG10, RG12, RGBA10XR}, format.codecClass) != 0;
}

/// Whether only a surface can hold both planes.
bool isVideoOfTwoPlanes(const TextureFormat& format) {
    return format.planeCount > 1 && format.has(TextureFormat::kYUV);
}

// Decides whether fill() may repeat a write through replaceRegion(). Lossy textures are out
// because fill() expects exactly the same bytes back.
bool canWriteByCPU(const Texture& texture) {
    return texture.storageMode == NYQStorageMode::Shared && texture.sampleCount == 1 && texture.planeCount() == 1 &&
           (!texture.hasMetadata() ||
            (!texture.settings.isLossy() &&
             describeCompressedLevel(texture, 0, *texture.device().partialMacroblockAccessQueue).has_value()));
}

void writeByCPU(const NYQTexture& object, uint32_t level, uint32_t slice, uint32_t z, const StoredImage::Bytes& bytes) {
    const Texture& texture = impl(object);
    // The pitch counts blocks, whereas the region below counts texels; for formats of single
    // texels the two agree.
    const uint64_t pitch = uint64_t{texture.levelSizeInBlocks(level).width} * texture.elementBytes();
    const NYQRegion region{{0, 0, z}, {texture.levelWidth(level), texture.levelHeight(level), 1}};
    // fill() reaches its resources as const, but replaceRegion() changes the texture, hence the
    // cast. One z is written at a time, so the size of an image is the size of all the bytes.
    const_cast<NYQTexture&>(object).replaceRegion(region, level, slice, bytes.data(), pitch, bytes.size());
}

/// A pass cannot store integers of 10 bits in a surface that is compressed.
bool storesOtherChannels(const Texture& texture) {
    return texture.hasMetadata() && texture.format->drawBufferFormat == DrawBufferFormat::Uint1010102;
}

// Reads arrayLength to choose the type, so any change to the number of layers must come before
// this call. A 2D array of 3 slices becomes a multisampled array of 3; a cube or 3D texture, whose
// arrayLength is 1, becomes a single multisampled image.
void makeMultisampled(NYQTextureDescriptor& descriptor, uint64_t samples) {
    descriptor.textureType = descriptor.arrayLength > 1 ? Type2DMultisampleArray : Type2DMultisample;
    descriptor.sampleCount = samples;
    descriptor.mipmapLevelCount = descriptor.depth = 1;
}

// Leaves only the width as drawn. makeTexture() looks at the type set here to let such a texture
// lie over a buffer.
void makeTextureBuffer(NYQTextureDescriptor& descriptor) {
    descriptor.textureType = TextureBuffer;
    descriptor.height = descriptor.depth = descriptor.arrayLength = descriptor.mipmapLevelCount = 1;
}

}  // namespace

// Built once, on the first call, by asking about every value from 1 to 699 whether or not it names
// a format. Later calls return the same list, so references to it stay valid.
const std::vector<NYQPixelFormat>& wholeByteFormats() {
    static const std::vector<NYQPixelFormat> formats = [] {
        constexpr uint32_t kEnd = 700;
        std::vector<NYQPixelFormat> found;
        for (uint32_t value = 1; value < kEnd; ++value) {
            const auto candidate = NYQPixelFormat(value);
            const TextureFormat& format = formatForPixelFormat(candidate);
            // An element of zero bytes would make std::lcm() in makeOverBuffer() return zero as
            // the unit of a row.
            if (format.isSupported() && format.bytesPerBlock[0] != 0 && !format.has(TextureFormat::kPVRTC) &&
                candidate != NYQPixelFormat::D24S8 && !isStencilView(candidate)) {
                found.push_back(candidate);
            }
        }
        return found;
    }();
    return formats;
}

std::string describe(const NYQTexture& object) {
    const Texture& texture = impl(object);
    // The string made for a view is a temporary that lives until this whole return expression
    // ends, so its c_str() is still valid while the outer format reads it.
    return sys::format(
        "[format %u, type %u, %u x %u x %u, %u slices, levels %u to %u of %u, %u samples, order %u, %s %u%s%s%s]",
        toUnderlying(texture.pixelFormat), toUnderlying(texture.type), texture.width, texture.height, texture.depth,
        texture.sliceCount(), texture.viewBaseLevel, texture.viewBaseLevel + texture.viewLevelCount - 1,
        texture.mipmapLevelCount, texture.sampleCount, toUnderlying(texture.hardware.order),
        texture.hasMetadata() ? "compressed to" : "plain", toUnderlying(texture.settings.footprint()),
        texture.surface ? ", over a surface" : "", object.buffer() ? ", over a buffer" : "",
        object.parentTexture()
            ? sys::format(", a view of format %u from slice %lu", toUnderlying(object.parentTexture()->pixelFormat()),
                          object.parentRelativeSlice())
                  .c_str()
            : "");
}

// The members are destroyed after this body, so the references in kept_ still hold each resource
// while it leaves the residency set. The removals are committed once, at the end.
RandomResources::~RandomResources() {
    for (const Ref<NYQResource>& resource : kept_) {
        residency_.removeAllocation(resource.get());
    }
    residency_.commit();
}

// Each earlier buffer that is long enough gets one flip, oldest first. With two of them and even
// flips, the chances are 1/2, 1/4 and 1/4 for a new one. Two calls may therefore return the same
// buffer, and it may be longer than asked.
NYQBuffer* RandomResources::newBuffer(uint64_t length) {
    for (NYQBuffer* earlier : buffers_) {
        if (earlier->length() >= length && dice.flip()) {
            return earlier;
        }
    }
    buffers_.push_back(keep(device_.newBufferWithLength(
        length, dice.flip() ? NYQResourceStorageModePrivate : NYQResourceStorageModeShared)));
    return buffers_.back();
}

// Makes width * height elements in one of four styles: almost constant, a smooth slope, steps with
// slight noise, or pure noise. Once a lossy texture exists, only the first style is used, around
// 0x40. Sums past 255 wrap around in the cast to a byte.
RandomResources::Bytes RandomResources::contents(Dice& chance, uint64_t width, uint64_t height,
                                                 uint32_t elementBytes) const {
    constexpr uint32_t kPeriod = 16;
    const uint32_t style = isLossy_ ? 0 : chance.below(4);
    const uint32_t base = isLossy_ ? 0x40 : chance.below(250);
    const auto lowByte = static_cast<uint8_t>(hasPaddedWords_ ? 0 : 0xFF);
    Bytes bytes(width * height * elementBytes);
    uint64_t noise = chance.below(UINT32_MAX);  // Quicker than the dice.
    const auto anyBelow = [&](uint32_t count) {
        // A linear congruential step modulo 2^64. Only the upper 32 bits are used, as the lower
        // bits of such a generator repeat after short periods. Multiplying by count and shifting
        // scales them to 0 up to count - 1: an upper half of 0x80000000 with a count of 4 gives 2.
        noise = noise * 6364136223846793005 + 1442695040888963407;
        return static_cast<uint32_t>((noise >> 32) * count >> 32);
    };
    for (size_t i = 0; i < bytes.size(); ++i) {
        // Position of the element that holds byte i. A width of zero leaves the vector empty, so
        // the division is not reached.
        const size_t x = i / elementBytes % width, y = i / elementBytes / width;
        switch (style) {
            case 0: bytes[i] = static_cast<uint8_t>(base + (i % kPeriod == 0 ? anyBelow(2) : 0)); break;
            // With base 10 and 4-byte elements, byte 2 of the element at x = 5, y = 3 is 10 + 2 +
            // 8 / 4 = 14.
            case 1: bytes[i] = static_cast<uint8_t>(base + i % elementBytes + (x + y) / 4); break;
            // Cells of 8 x 4 elements share a level. With base 10, the element at x = 17, y = 9
            // gets 10 + 7 * (2 + 2) = 38, plus 0 to 3 of noise.
            case 2: bytes[i] = static_cast<uint8_t>(base + anyBelow(4) + 7 * (x / 8 + y / 4)); break;
            default: bytes[i] = static_cast<uint8_t>(anyBelow(256));
        }
        // Even offsets are the low bytes of little-endian 16-bit words.
        bytes[i] &= i % 2 == 0 ? lowByte : 0xFF;
    }
    return bytes;
}

// Walks kept_ in the order of creation with dice started anew from seed_, so the bytes depend on
// that order and on the two flags. Adding a resource, or a first lossy texture, changes what a
// later call writes.
void RandomResources::fill() {
    Dice chance(seed_);
    // Resolving the GPU address through the device's address space reaches private storage as well
    // as shared.
    const auto memory = [this](GpuAddress address, uint64_t size, bool) {
        return std::span(device_.deviceRef().addressSpace().resolve(address).value().bytes, size);
    };
    for (const Ref<NYQResource>& resource : kept_) {
        // Whatever is not a texture is filled as one row of single bytes.
        if (resource->res().kind != TravikResourceKind::Texture) {
            const uint64_t size = resource->res().length;
            std::ranges::copy(contents(chance, size, 1, 1),
                              memory(resource->res().hardwareAddress, size, true).begin());
            continue;
        }
        const auto& object = static_cast<const NYQTexture&>(*resource);
        const Texture& texture = impl(object);
        // Views are passed over: their memory belongs to a parent, and filling them would
        // overwrite what the parent has just received.
        for (uint32_t plane = 0; !object.parentTexture() && plane < texture.planeCount(); ++plane) {
            for (uint32_t slice = 0; slice < texture.sliceCount(); ++slice) {
                const StoredImage image(texture, slice, plane);
                for (uint32_t level = 0; level < texture.mipmapLevelCount; ++level) {
                    for (uint32_t z = 0; z < texture.levelDepth(level); ++z) {
                        const auto [width, height] = image.size(level);
                        const Bytes bytes = contents(chance, width, height, image.elementBytes());
                        image.writeAll(memory, level, z, bytes, chance.flip());
                        // The die is rolled before the texture is asked, so the sequence of draws
                        // doesn't depend on the answer. The CPU writes the same bytes once more,
                        // and reading them back from raw memory checks that both paths agree on
                        // the layout.
                        if (chance.oneIn(4) && canWriteByCPU(texture)) {
                            writeByCPU(object, level, slice, z, bytes);
                            EXPECT_TRUE(image.readAll(memory, level, z) == bytes)
                                << "The GPU finds something else than the CPU has written to " << describe(object);
                        }
                    }
                }
            }
        }
    }
}

// Depth exceeds 1 only for 3D and arrayLength only for array types; the helpers that change the
// type later rely on this. The result is merely a proposal, which newTexture() still validates.
NYQTextureDescriptor RandomResources::anyDescriptor() {
    const auto anySide = [&] { return dice.upTo(dice.oneIn(4) ? 260 : 70); };
    const NYQTextureType type = dice.pick({Type2D, Type2D, Type2D, Type2DArray, Cube, Type3D, Type1D, Type1DArray});
    NYQTextureDescriptor descriptor{.textureType = type,
                                    .pixelFormat = dice.pickFrom(wholeByteFormats()),
                                    .width = anySide(),
                                    .height = anySide(),
                                    .depth = type == Type3D ? dice.upTo(9) : 1,
                                    .arrayLength = isArrayType(type) ? dice.upTo(4) : 1};
    // One-dimensional textures have a single row, and the faces of a cube are square.
    descriptor.height = type == Type1D || type == Type1DArray ? 1 : type == Cube ? descriptor.width : descriptor.height;
    if (type == Type2D && dice.oneIn(32)) {  // Descriptors hold no more than 16,384.
        // Gives widths of 8,173 to 8,232 or of 16,325 to 16,384.
        descriptor.width = dice.pick({8'232, 16'384}) - dice.below(60);
        descriptor.height = dice.upTo(48);
    }
    if (dice.flip()) {
        // The bit width of the longest side is the length of the full mipmap chain: a side of 260
        // needs 9 bits and has 9 levels, from 260 down to 1. Array slices don't count, since they
        // don't shrink.
        descriptor.mipmapLevelCount =
            dice.between(1, std::bit_width(std::max({descriptor.width, descriptor.height, descriptor.depth})));
    }
    return descriptor;
}

// The callback runs once per attempt, each time on a fresh descriptor, so it must not rely on
// running only once. There is no limit to the attempts: a callback that never allows a valid
// descriptor makes this loop forever.
NYQTexture* RandomResources::newTexture(sys::FunctionRef<void(NYQTextureDescriptor&)> change) {
    for (;;) {
        NYQTextureDescriptor descriptor = anyDescriptor();
        descriptor.resourceOptions = dice.flip() ? NYQResourceStorageModePrivate : NYQResourceStorageModeShared;
        descriptor.allowGPUOptimizedContents = !dice.oneIn(3);
        descriptor.compressionType = dice.upToValue(NYQTextureCompressionType::Never);
        if (dice.oneIn(6)) {
            descriptor.compressionType = NYQTextureCompressionType::Always;
            descriptor.compressionFootprint = dice.upToValue(NYQTextureCompressionFootprint::Percent50);
        }
        // Comes after all random choices, so that the caller's demands win, and before validation.
        change(descriptor);
        const Ref<NYQTexture> texture = descriptor.validateWithDevice(device_) ? makeTexture(descriptor) : nullptr;
        if (!texture || !StoredImage(impl(*texture), 0, 0).hasCodec()) {
            continue;
        }
        // The buffer is kept ahead of its texture, so fill() writes the buffer first and the
        // texture's own bytes then land on top. The other order would destroy the texture's
        // contents.
        if (texture->buffer()) {
            keep(Ref(texture->buffer()));
        }
        keep(texture);
        // These flags are only ever set, since one such texture is enough to restrict the bytes of
        // all resources.
        isLossy_ |= impl(*texture).hasMetadata() && impl(*texture).settings.isLossy();
        hasPaddedWords_ |= holdsPaddedWords(*impl(*texture).format);
        // A view may differ from what the callback asked for, in format, type, levels or slices.
        // Callers that need an exact property must check the result, as newAttachment() does. The
        // whole texture stays kept either way.
        return descriptor.textureType != TextureBuffer && dice.oneIn(4) ? viewOf(*texture) : texture.get();
    }
}

// Picks what the texture lies on. Of 12 choices, a single 2D image gets 3 for a surface, 2 for a
// buffer, 1 for plain bytes and 6 for the device's own memory. A texture buffer gets 5 for a
// buffer, 1 for bytes and 6 for the device. Null makes newTexture() draw again.
Ref<NYQTexture> RandomResources::makeTexture(const NYQTextureDescriptor& descriptor) {
    const bool isOneImage = descriptor.textureType == Type2D && descriptor.mipmapLevelCount == 1;
    const uint32_t choice = dice.below(12);
    if (isVideoOfTwoPlanes(formatForPixelFormat(descriptor.pixelFormat)) || (isOneImage && choice < 3)) {
        return isOneImage ? makeOverSurface(descriptor) : nullptr;
    }
    if (choice < 5 && (isOneImage || descriptor.textureType == TextureBuffer)) {
        return makeOverBuffer(descriptor);
    }
    return choice == 5 ? makeOverBytes(descriptor) : device_.newTextureWithDescriptor(descriptor);
}

Ref<NYQTexture> RandomResources::makeOverBuffer(const NYQTextureDescriptor& descriptor) {
    const uint32_t elementBytes = formatForPixelFormat(descriptor.pixelFormat).bytesPerBlock[0];
    // The texture may start some units into the buffer, so that blits meet offsets other than
    // zero.
    const uint64_t offset = dice.below(4) * std::max<uint64_t>(elementBytes, kLinearStrideUnit);
    // A row must be a multiple of both the element and the stride unit. With 12-byte elements and
    // a unit of 16, say, the common multiple is 48, and 125 bytes become 144.
    const uint64_t bytesPerRow =
        roundUp(descriptor.width * elementBytes + dice.below(80), std::lcm(elementBytes, kLinearStrideUnit));
    const Ref<NYQBuffer> buffer = device_.newBufferWithLength(
        offset + bytesPerRow * descriptor.height + dice.below(100), descriptor.resourceOptions);
    // The local reference to the buffer ends here; newTexture() fetches the buffer from the
    // texture again to keep it.
    return buffer->newTextureWithDescriptor(descriptor, offset, bytesPerRow);
}

// Takes the descriptor by value because it adjusts the compression settings to match the surface
// it lays out, plane by plane.
Ref<NYQTexture> RandomResources::makeOverSurface(NYQTextureDescriptor descriptor) {
    constexpr uint64_t kAlignment = 128;
    const TextureFormat& format = formatForPixelFormat(descriptor.pixelFormat);
    const auto order = dice.pick({PaneoAddressFormat::Linear, PaneoAddressFormat::Interchange});
    const bool isLinear = order == PaneoAddressFormat::Linear;
    // Compression needs the interchange order and a format with a codec, and even then is left out
    // one time in four.
    const bool isCompressed = !isLinear && format.codecClass != CodecClass::None && !dice.oneIn(4);
    const uint32_t footprint = isCompressed ? toUnderlying(descriptor.compressionFootprint) : 0;
    descriptor.allowGPUOptimizedContents |= isCompressed;
    descriptor.compressionType = isCompressed ? NYQTextureCompressionType::Always : descriptor.compressionType;
    std::vector<PaneoPlaneDescriptor> planes;
    for (uint32_t plane = 0; plane < format.planeCount; ++plane) {
        const PlaneScale scale(format, plane);
        const bool isChroma = plane == 1 && isVideoOfTwoPlanes(format);
        // The second plane of video holds two chroma channels side by side, so its elements are
        // twice as large as those of the first plane. Other formats state the size for each plane.
        const uint64_t elementBytes = isChroma ? 2 * format.bytesPerBlock[0] : format.bytesPerBlock[plane];
        const auto info = InterchangeTiledMemory::getPlaneInfo(plane, descriptor.pixelFormat, elementBytes);
        PaneoPlaneDescriptor& image = planes.emplace_back();
        image.width = static_cast<uint32_t>(scale.width(descriptor.width));
        image.height = static_cast<uint32_t>(scale.height(descriptor.height));
        image.addressFormat = order;
        // Footprint 0 means lossless when the surface is compressed; any other footprint selects
        // the lossy type.
        image.compressionType = !isCompressed    ? PaneoCompressionType::None
                                : footprint == 0 ? PaneoCompressionType::Interchange
                                                 : PaneoCompressionType::InterchangeLossy;
        if (isLinear) {
            // A linear plane is described by its stride alone, with up to 79 spare bytes before
            // rounding, so the tile fields below are skipped.
            image.bytesPerRow = alignUp(image.width * elementBytes + dice.below(80), uint64_t{kLinearStrideUnit});
            continue;
        }
        image.compressionFootprint = footprint;
        image.tileWidth = info.macroblock.width;
        image.tileHeight = info.macroblock.height;
        image.bytesPerTileData = info.macroblockBytes[footprint];
        if (image.bytesPerTileData == 0) {  // The format has no such footprint.
            return nullptr;
        }
        // Sometimes adds a column of tiles beyond the image, so the stride in tiles can't be
        // derived from the width. A width of 70 with tiles of 32 gives 3 or 4.
        const uint64_t across = divideRoundingUp(image.width, image.tileWidth) + dice.below(2);
        const uint64_t down = divideRoundingUp(image.height, image.tileHeight);
        image.dataBytes = alignUp(across * down * image.bytesPerTileData, kAlignment);
        image.headerGap = dice.flip() ? 0 : kAlignment * dice.below(40);
        // Both counts are rounded up to powers of two: 3 across and 5 down become 4 and 8, hence 4
        // * 8 * 32 + 128 = 1,152 bytes.
        image.headerBytes = std::bit_ceil(across) * std::bit_ceil(down) * 32 + kAlignment;
    }
    const Ref<PaneoSurface> surface = PaneoCreate({std::move(planes)});
    return device_.newTextureWithDescriptor(descriptor, *surface, 0);
}

// First creates an ordinary texture from the same descriptor, only to learn how many bytes the
// layout takes.
Ref<NYQTexture> RandomResources::makeOverBytes(const NYQTextureDescriptor& descriptor) {
    const Ref<NYQTexture> like = device_.newTextureWithDescriptor(descriptor);
    if (!like) {
        return nullptr;
    }
    // Whole pages also satisfy std::aligned_alloc(), which wants a size that is a multiple of the
    // alignment.
    const uint64_t size = alignUp(impl(*like).cpuSize, sys::kPageSize);
    auto* bytes = static_cast<std::byte*>(std::aligned_alloc(sys::kPageSize, size));
    // The texture uses this memory without a copy, so it is released by the callback and must not
    // be freed here.
    return device_.newTextureWithBytesNoCopy({bytes, size}, descriptor,
                                             [](void* memory, uint64_t) { std::free(memory); });
}

// Falls back to the texture itself when the view is refused, so the result is never null.
NYQTexture* RandomResources::viewOf(NYQTexture& texture) {
    const NYQTextureDescriptor& whole = texture.descriptor();
    // An ASTC block has 16 bytes, just as a texel of RGBA32UI, so each block appears as one texel
    // of a single level and slice.
    if (formatForPixelFormat(whole.pixelFormat).has(TextureFormat::kASTC) && dice.flip()) {
        const Ref<NYQTexture> blocks = texture.newCompressedTextureViewWithPixelFormat(
            NYQPixelFormat::RGBA32UI, Type2D, dice.below(whole.mipmapLevelCount), dice.below(whole.sliceCount()));
        return blocks ? keep(blocks) : &texture;
    }
    // The first level is below the count, so at least one level remains: starting at 2 of 5 leaves
    // 1 to 3 levels.
    const uint64_t level = dice.below(whole.mipmapLevelCount), slice = dice.below(whole.sliceCount());
    NYQTextureViewDescriptor view{
        .pixelFormat = dice.flip() ? whole.pixelFormat : dice.pickFrom(wholeByteFormats()),
        .textureType = dice.flip() ? whole.textureType : dice.pick({Type2D, Type2DArray, Cube, CubeArray}),
        .levels = {level, dice.between(1, whole.mipmapLevelCount - level)}};
    const uint64_t faces = facesPerSlice(view.textureType), left = (whole.sliceCount() - slice) / faces;
    // Slices are taken in whole sets of faces. A 2D array view of a cube's six slices, starting at
    // 2, has left = 4 and takes 1 to 4. When no whole set is left, one is still requested, and
    // validateWithTexture() decides.
    view.slices = {slice, faces * (left > 1 && isArrayType(view.textureType) ? dice.between(1, left) : 1)};
    const Ref<NYQTexture> made =
        view.validateWithTexture(texture) ? texture.newTextureViewWithDescriptor(view) : nullptr;
    return made ? keep(made) : &texture;
}

// Finds a texture with the same number of planes and the same bytes per element to pair with the
// given one. One time in five it comes from the same memory, or is the very same texture, so
// callers must expect overlap.
NYQTexture* RandomResources::newPartnerOf(NYQTexture& texture) {
    const Texture& own = impl(texture);
    if (!own.isTextureBuffer() && dice.oneIn(5)) {
        NYQTexture& whole = texture.parentTexture() ? *texture.parentTexture() : texture;
        NYQTexture* view = viewOf(whole);
        const bool isAlike =
            impl(*view).planeCount() == own.planeCount() && impl(*view).elementBytes() == own.elementBytes();
        return isAlike ? view : &texture;
    }
    const bool isSameFormat = own.planeCount() > 1 || dice.flip();
    return newTexture([&](NYQTextureDescriptor& descriptor) {
        if (own.sampleCount > 1) {
            makeMultisampled(descriptor, own.sampleCount);
        }
        // With the same format the first pass succeeds. Otherwise formats are drawn until the
        // planes and the bytes of a block agree, though the format itself may differ.
        for (;;) {
            descriptor.pixelFormat = isSameFormat ? texture.pixelFormat() : dice.pickFrom(wholeByteFormats());
            const TextureFormat& format = formatForPixelFormat(descriptor.pixelFormat);
            if (format.planeCount == own.planeCount() && format.bytesPerBlock[0] == own.format->bytesPerBlock[0]) {
                break;
            }
        }
        if (own.sampleCount == 1 && dice.oneIn(8)) {
            makeTextureBuffer(descriptor);
        }
        // makeTexture() accepts such video only as a single 2D image. This stands last because it
        // must also undo the texture buffer that may have been chosen above.
        if (isVideoOfTwoPlanes(*own.format)) {
            descriptor.textureType = Type2D;
            descriptor.depth = descriptor.arrayLength = descriptor.mipmapLevelCount = 1;
        }
    });
}

// A rejected candidate remains among the kept resources and is filled like the others. At least
// one of the formats must be usable as a render target with these samples, or the loop doesn't
// end.
NYQTexture* RandomResources::newAttachment(std::span<const NYQPixelFormat> formats, uint64_t samples, bool hasLayers) {
    NYQTexture* texture = nullptr;
    do {  // A view may have another format.
        texture = newTexture([&](NYQTextureDescriptor& descriptor) {
            // One-dimensional types become 2D images of one row before layers are considered, so
            // they can gain layers too.
            const bool isLine = descriptor.textureType == Type1D || descriptor.textureType == Type1DArray;
            descriptor.textureType = isLine ? Type2D : descriptor.textureType;
            descriptor.arrayLength = isLine ? 1 : descriptor.arrayLength;
            if (hasLayers && descriptor.textureType == Type2D) {
                descriptor.textureType = Type2DArray;
                descriptor.arrayLength = dice.between(2, 5);
            }
            descriptor.pixelFormat = dice.pickFrom(formats);
            descriptor.usage |= NYQTextureUsageRenderTarget;
            // Must follow the choice of layers, because makeMultisampled() reads arrayLength.
            if (samples > 1) {
                makeMultisampled(descriptor, samples);
            }
        });
    } while (std::ranges::count(formats, texture->pixelFormat()) == 0 || storesOtherChannels(impl(*texture)));
    return texture;
}

// The target has the size of the given level of the attachment and one slice for each of its
// slices. A width of 100 at level 3 gives 12; at level 7 the shift gives 0, which is raised to 1.
NYQTexture* RandomResources::newResolveTarget(const NYQTexture& attachment, uint64_t level) {
    const bool isDepth = impl(attachment).format->isDepthOrStencil();
    NYQTexture* texture = nullptr;
    do {  // The unit that stores depth knows only the device's own orders.
        texture = newTexture([&](NYQTextureDescriptor& descriptor) {
            descriptor.pixelFormat = attachment.pixelFormat();
            descriptor.width = std::max<uint64_t>(attachment.width() >> level, 1);
            descriptor.height = std::max<uint64_t>(attachment.height() >> level, 1);
            descriptor.arrayLength = impl(attachment).sliceCount();
            descriptor.textureType = descriptor.arrayLength > 1 ? Type2DArray : Type2D;
            descriptor.depth = descriptor.mipmapLevelCount = 1;
            descriptor.usage |= NYQTextureUsageRenderTarget;
        });
    } while (texture->pixelFormat() != attachment.pixelFormat() || storesOtherChannels(impl(*texture)) ||
             (isDepth && impl(*texture).hardware.hasRowStride()));
    return texture;
}

// About half of the calls return a texture made by an earlier call, so the same one can turn up
// twice in a test.
NYQTexture* RandomResources::newTextureOfAnyType() {
    if (!textures_.empty() && dice.flip()) {
        return dice.pickFrom(textures_);
    }
    // Drawn outside the callback so that all attempts aim for the same kind. Of 8 choices, one
    // each gives 2 samples, 4 samples and a texture buffer; the other 5 leave the descriptor as
    // drawn.
    const uint32_t choice = dice.below(8);
    textures_.push_back(newTexture([&](NYQTextureDescriptor& descriptor) {
        if (choice < 2) {
            makeMultisampled(descriptor, choice == 0 ? 2 : 4);
        } else if (choice == 2) {
            makeTextureBuffer(descriptor);
        }
    }));
    return textures_.back();
}

}  // namespace ZQV
