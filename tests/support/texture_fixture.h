// Descriptors, surfaces and pixel data for the tests that need textures.
#pragma once

#include "platform/paneo/paneo.h"
#include "tests/support/device_fixture.h"
#include "tests/support/dice.h"
#include "texture/zqva_family_texture.h"

#include <random>

namespace ZQV {

using PixelBytes = std::vector<std::byte>;

// The same count and seed give the same bytes on every platform, as the standard fixes the
// sequence of minstd_rand. Each byte is bits 8 to 15 of one number.
inline PixelBytes randomPixelBytes(size_t count, uint32_t seed = 1) {
    std::minstd_rand random(seed);
    PixelBytes bytes(count);
    for (std::byte& byte : bytes) {
        byte = std::byte(random() >> 8);
    }
    return bytes;
}

/// Describes an uncompressed 2D texture.
inline NYQTextureDescriptor plainTexture(NYQPixelFormat format, uint64_t width, uint64_t height,
                                         bool mipmapped = false) {
    auto descriptor = NYQTextureDescriptor::texture2DDescriptorWithPixelFormat(format, width, height, mipmapped);
    descriptor.allowGPUOptimizedContents = false;
    return descriptor;
}

// Mixes colour, depth, stencil and block formats, so that random textures reach different layouts.
constexpr NYQPixelFormat kRandomTextureFormats[] = {NYQPixelFormat::RGBA8,          NYQPixelFormat::sRGBA8,
                                                    NYQPixelFormat::BGRA8,          NYQPixelFormat::RG8,
                                                    NYQPixelFormat::R32F,           NYQPixelFormat::RG32F,
                                                    NYQPixelFormat::RGBA16F,        NYQPixelFormat::D32,
                                                    NYQPixelFormat::D32FS8_2PLANE,  NYQPixelFormat::S8OfD32FS8,
                                                    NYQPixelFormat::BC1_RGBA_UNORM, NYQPixelFormat::ASTC8x5RGBA,
                                                    NYQPixelFormat::ASTC8x5RGBA_LP};

/// Describes a small random texture of any type. A few are invalid, such as a 1D texture with a block format.
inline NYQTextureDescriptor randomTexture(test::Dice& dice) {
    using Type = NYQTextureType;
    const auto channel = [&] { return dice.upToValue(NYQTextureSwizzle::Alpha); };
    // Braced initializers are evaluated in the order written, so each roll belongs to a fixed
    // field. Reordering or adding rolls changes which texture a given sequence of dice produces.
    NYQTextureDescriptor d{.textureType = dice.upToValue(Type::TextureBuffer),
                           .pixelFormat = dice.pickFrom(kRandomTextureFormats),
                           .width = dice.upTo(200),
                           .height = dice.upTo(200),
                           .usage = dice.below(8),
                           .allowGPUOptimizedContents = dice.flip(),
                           .writeAccessPattern = dice.below(4)};
    if (dice.flip()) {
        d.swizzle = {channel(), channel(), channel(), channel()};
    }
    // The comparison relies on the 1D types coming first in the enumeration.
    const bool isLine = d.textureType <= Type::Type1DArray || d.textureType == Type::TextureBuffer;
    // Overrides the rolled height where the type dictates it: 1 for lines and buffers, and the
    // width for cubes, whose faces are square.
    d.height = isLine ? 1 : isCubeType(d.textureType) ? d.width : d.height;
    d.depth = d.textureType == Type::Type3D ? dice.upTo(5) : 1;
    // Makes some 3D textures narrow but deep, so that the depth can decide the number of levels.
    // The flip is rolled only for 3D textures.
    if (d.textureType == Type::Type3D && dice.flip()) {
        d.width = dice.upTo(8);
        d.height = dice.upTo(8);
        d.depth = dice.upTo(60);
    }
    d.arrayLength = isArrayType(d.textureType) ? dice.upTo(9) : 1;
    d.sampleCount = isMultisampleType(d.textureType) ? dice.pick({2, 4}) : 1;
    // Must follow all changes of size, as the largest side limits the levels. For 8x8x60,
    // bit_width(60) is 6, which fits depths 60, 30, 15, 7, 3 and 1. Multisample textures and
    // buffers keep the descriptor's default.
    if (!isMultisampleType(d.textureType) && d.textureType != Type::TextureBuffer) {
        d.mipmapLevelCount = dice.upTo(std::bit_width(std::max({d.width, d.height, d.depth})));
    }
    return d;
}

// Gives tests access to a texture's internals, the heap of descriptor slots and the pixels of
// single levels.
class TextureTest : public DeviceTest {
protected:
    static const Texture& impl(const Ref<NYQTexture>& texture) { return ZQVQ7TFamilyTexture::implOf(*texture); }

    // The descriptor words that the texture object holds, in the same form as slot() returns those
    // in the heap, so that tests can compare the two.
    static TextureSlotContents wordsOf(const Ref<NYQTexture>& texture) {
        return {impl(texture).readDescriptor, impl(texture).writeDescriptor, impl(texture).extraWord};
    }
    TextureSlotContents slot(uint64_t index) {
        return TextureSlotContents::load(core.textureHeap.entries(), static_cast<uint32_t>(index));
    }
    // Counts what is not free: with a capacity of 100 and free intervals of 60 and 15 slots, 25
    // are in use.
    uint32_t slotsInUse() {
        uint32_t used = core.textureHeap.capacity();
        for (const auto& interval : core.textureHeap.freeIntervals()) {
            used -= interval.count;
        }
        return used;
    }

    // Returns the pixels of one level and slice without padding between rows, so they can be
    // compared directly with what fillLevel() returned.
    static PixelBytes readLevel(const Ref<NYQTexture>& texture, uint32_t level = 0, uint32_t slice = 0) {
        const auto [region, pitch, bytes] = shapeOf(texture, level);
        PixelBytes pixels(bytes);
        texture->getBytes(pixels.data(), pitch, 0, region, level, slice);
        return pixels;
    }
    /// Writes random pixels, and returns them.
    static PixelBytes fillLevel(const Ref<NYQTexture>& texture, uint32_t level = 0, uint32_t slice = 0) {
        const auto [region, pitch, bytes] = shapeOf(texture, level);
        // The seed differs for each level and slice as long as levels stay below 16, so data that
        // lands in the wrong place doesn't match. Level 2 of slice 3 uses seed 51.
        PixelBytes pixels = randomPixelBytes(bytes, 1 + level + 16 * slice);
        texture->replaceRegion(region, level, slice, pixels.data(), pitch, 0);
        return pixels;
    }

private:
    // Returns the region in pixels, the bytes per row of blocks and the bytes of the level, in the
    // order in which the callers unpack them.
    static std::tuple<NYQRegion, uint64_t, uint64_t> shapeOf(const Ref<NYQTexture>& texture, uint32_t level) {
        const Texture& t = impl(texture);
        // The size functions count levels from the underlying texture, while callers count from
        // the view's first level. Only this local copy is shifted; getBytes() and replaceRegion()
        // receive the view's own level.
        level += t.viewBaseLevel;
        // Rows are counted in blocks, not pixels. A 10x10 level in ASTC 8x5 has 2x2 blocks of 16
        // bytes, which gives a pitch of 32 and 64 bytes in total.
        const uint64_t pitch = uint64_t{t.levelSizeInBlocks(level).width} * t.elementBytes();
        return {{{}, {t.levelWidth(level), t.levelHeight(level), 1}}, pitch, pitch * t.levelSizeInBlocks(level).height};
    }
};

}  // namespace ZQV
