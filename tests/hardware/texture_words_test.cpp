/*
 * Checks the four 64-bit words that describe a texture to the hardware, once for reading through
 * ImageReadState and once for writing through PBE. Both start from the same SurfaceFields, which
 * surfaceOf fills from the format record and each test then changes before encoding. Sizes,
 * strides and counts are stored less one, and addresses in units of 16 bytes. The last two words
 * are an extension, and bit 63 of the second word is set when it is in use.
 */
#include "hardware/texture/zqvs_texture_words.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace ZQV {
namespace {

using Order = ZQVHardwareTextureMemoryOrder;
using Layout = ZQVHardwareTextureLayout;
using PBE = PBEStateEncoderGen9::StateFields;

// Gives a small surface of 256 by 128 at 0x12340, an address that appears as 0x1234 in the
// expected words. Strides, further planes and metadata stay at their defaults, so a test sets only
// what it wants to see.
SurfaceFields surfaceOf(NYQPixelFormat pixelFormat, Layout layout) {
    const TextureFormat& f = formatForPixelFormat(pixelFormat);
    return {.pixelFormat = pixelFormat,
            .hardwareFormat = f.readFormat,
            .componentType = f.readComponentType,
            .gammaEncoding = f.gammaEncoding,
            .yuvType = f.yuvType,
            .layout = layout,
            .address = 0x12340,
            .width = 256,
            .height = 128};
}

TEST(TextureWords, RenderTargetsOfEveryShape) {
    using enum TextureDimension;
    // The words of a plain twiddled 1920 by 1080 target. In the first one, 1919 starts at bit 24
    // and 1079 at bit 38, with the swizzle byte 0xE4 just below.
    constexpr TextureWords kPlain{0x10DC77FE40A12, 0x12340000, 0, 0};
    // A field that changes value shows up as the exclusive or of the old and new codes, here 2
    // becoming 3.
    constexpr uint64_t kLayered = 0x2 ^ 0x3;
    struct Case {
        Layout layout;
        PBE::Inputs inputs;
        void (*change)(SurfaceFields&);
        // Only the bits that differ from kPlain, so each row shows what its change does and
        // nothing else. For layered targets the field at bit 44 holds what is left after the first
        // layer: 6 - 2 - 1 = 3 for the array, 6 - 1 = 5 for the cube, and 8 - 2 - 1 = 5 for the
        // depth planes.
        TextureWords difference;
    };
    const auto same = [](SurfaceFields&) {};
    const Case cases[] = {
        {{Order::Twiddled}, {}, same, {}},
        {{Order::Twiddled}, {.swizzle = FormatSwizzle::kBGRA}, same, {(0xE4 ^ 0xC6) << 16}},
        {{Order::Linear}, {.flipY = true}, [](auto& s) { s.rowStride = 480; }, {bit(53) | 0x10, 479ull << 44}},
        {{Order::Twiddled, Two, Layout::kArray}, {.slice = 2}, [](auto& s) { s.arrayLength = 6; }, {0, bit(60)}},
        {{Order::Twiddled, Two, Layout::kArray},
         {.slice = 2, .renderTargetArrayLength = 2},
         [](auto& s) { s.arrayLength = 6; },
         {kLayered, bit(60) | 3ull << 44}},
        {{Order::Twiddled, Cube}, {.renderTargetArrayLength = 6}, same, {kLayered, bit(60) | 5ull << 44}},
        {{Order::Twiddled, Three}, {.depthPlane = 2}, [](auto& s) { s.depth = 8; }, {0x2 ^ 0x5, bit(60) | 5ull << 44}},
        {{Order::Twiddled, Two, Layout::kMultisample}, {}, [](auto& s) { s.sampleCount = 4; }, {bit(56) | (0x2 ^ 0x4)}},
        {{Order::Twiddled}, {.dithers = true}, same, {bit(52)}},
        {{Order::Twiddled}, {}, [](auto& s) { s.mipmapLevelCount = 11; }, {bit(58), bit(63), 10ull << 48}},
        {{Order::Twiddled}, {}, [](auto& s) { s.sparsePageSize = 256 * KiB; }, {7ull << 60}},
        {{Order::Twiddled}, {}, [](auto& s) { s.metadataAddress = 0x60000; }, {bit(59), bit(63), 0x6000}},
        {{Order::Twiddled, Two, Layout::kYUV},
         {},
         [](auto& s) { s.secondPlaneAddress = 0x50000, s.secondPlaneStride = 4; },
         {0, bit(63), 3ull << 44 | 0x5000, bit(10)}},
    };
    for (const Case& c : cases) {
        SurfaceFields s = surfaceOf(NYQPixelFormat::RGBA8, c.layout);
        s.address = 0x123400000;
        s.width = 1920;
        s.height = 1080;
        s.mipChainSize = 8 * MiB;
        // Runs after the common fields are set, so a row can replace them, and before the encoder
        // reads the surface.
        c.change(s);
        TextureWords difference;
        std::ranges::transform(PBE(s, c.inputs).words, kPlain, difference.begin(), std::bit_xor());
        EXPECT_EQ(difference, c.difference) << &c - cases;
    }
}

TEST(TextureWords, PlainSurfaceLeavesTheExtensionEmpty) {
    const SurfaceFields s = surfaceOf(NYQPixelFormat::BGRA8, {Order::Tiled});
    EXPECT_EQ(ImageReadState(s, {FormatSwizzle::kBGRA}).words, (TextureWords{0x0001FC0FF60A0A22, 0x1234, 0, 0}));
    // flipY is set but bit 53 stays clear, unlike in the linear row above.
    EXPECT_EQ(PBE(s, {.swizzle = FormatSwizzle::kBGRA, .flipY = true}).words,
              (TextureWords{0x00001FC0FFC60A22, 0x1234, 0, 0}));

    SurfaceFields large = surfaceOf(NYQPixelFormat::RGBA16F, {Order::Twiddled, TextureDimension::Two, Layout::kArray});
    large.arrayLength = 6;
    large.mipChainSize = 8 * MiB;
    // The array length less one, 5, sits at bit 46 when reading, while the write words keep their
    // layer field at bit 44.
    EXPECT_EQ(ImageReadState(large, {}).words, (TextureWords{0x0001FC0FF6888C93, 0x4001400000001234, 0, 0}));
}

TEST(TextureWords, LinearArrayCarriesItsLayerStride) {
    SurfaceFields s = surfaceOf(NYQPixelFormat::R8, {Order::Linear, TextureDimension::Two, Layout::kArray});
    s.height = 16;
    s.rowStride = 64;
    s.arrayLength = 6;
    const TextureWords read = ImageReadState(s, {}).words;
    EXPECT_EQ(read[1], bit(63) | 63ull << 46 | 0x1234);
    // The low bits hold the 6 layers less one. A layer has 64 * 16 = 1024 stride units, and an
    // eighth of that, 128, is stored less one from bit 11.
    EXPECT_EQ(read[2], 5u | 127u << 11);
    EXPECT_EQ(PBE(s, {.renderTargetArrayLength = 6}).words[2], read[2]);
    // Without a layered target the write words need no layer stride, so the extension stays empty.
    EXPECT_EQ(PBE(s, {}).words[2], 0u);
}

TEST(TextureWords, VideoSurfaceWithMetadata) {
    SurfaceFields s = surfaceOf(NYQPixelFormat::pqYCBCR10_420_2PLANE,
                                {Order::Interchange, TextureDimension::Two, Layout::kYUV, {0x020100}});
    s.colorSpaceConversion = eZQVColorSpaceConversion::HighDefinitionVideoRange;
    s.chromaLocation = eZQVTextureChromaLocation::Left;
    s.rowStride = 8;
    s.secondPlaneAddress = 0x50000;
    s.secondPlaneStride = 4;
    s.metadataAddress = 0x60000;
    const TextureWords read = ImageReadState(s, {}).words;
    EXPECT_EQ(read[1], 0x8001F00000001234u);
    EXPECT_EQ(read[2], 0x1000300000005000u);
    // Bits 8 and 9 carry the chroma location. They vanish once the type is YUV444 below, where
    // chroma has full resolution and no position to choose.
    EXPECT_EQ(read[3], 0x31Au);
    EXPECT_EQ(PBE(s, {}).words[1], 0xE000700000001234u);

    s.yuvType = eZQVTextureFormatYUVType::YUV444;
    EXPECT_EQ(ImageReadState(s, {}).words[3], 0x01Au);
    EXPECT_EQ(PBE(s, {}).words[3], 0x41Au);

    using enum eZQVColorSpaceConversion;
    // The surface is still YUV444 here, so only the conversion changes. It moves the word in steps
    // of 8, with 0x01A from above falling between 0x012 and 0x022, while the low three bits stay
    // 2.
    for (const auto& [conversion, word] : {std::pair(StandardVideoRange, 0x00A),
                                           {StandardFullRange, 0x012},
                                           {HighDefinitionFullRange, 0x022},
                                           {WideGamutVideoRange, 0x02A}}) {
        s.colorSpaceConversion = conversion;
        EXPECT_EQ(ImageReadState(s, {}).words[3], word);
    }
}

// Combines rotation, sparse pages, a level, a view swizzle and cube layers in one surface, to show
// that their fields don't disturb each other.
TEST(TextureWords, SparseRotatedViewOfACubeArray) {
    SurfaceFields s = surfaceOf(NYQPixelFormat::sRG8, {Order::Twiddled, TextureDimension::Cube, Layout::kArray});
    s.rotation = NYQTextureRotation::Rotate90Mirrored;
    s.sparsePageSize = 64 * KiB;
    s.arrayLength = 3;
    s.level = 2;
    s.mipmapLevelCount = 9;
    const NYQTextureSwizzleChannels swizzle{NYQTextureSwizzle::Green, NYQTextureSwizzle::Zero, NYQTextureSwizzle::Blue};
    EXPECT_EQ(ImageReadState(s, {FormatSwizzle::kRG01, swizzle, 3, 1}).words,
              (TextureWords{0xD403FC07F9690297, 0x8000B00000001234, 0x42ull << 44, 0}));
    // Three cubes have 18 layers, and 18 - 4 - 1 = 13 is the 0xD at bit 44 of the second word. In
    // the third word, 0x82 is level 2 with the 9 levels less one above it.
    EXPECT_EQ(PBE(s, {.slice = 4, .renderTargetArrayLength = 2}).words,
              (TextureWords{0x54401FC0FFE40293, 0xA000D00000001234, 0x82ull << 44, 0}));
    EXPECT_EQ(PBEStateEncoderGen9::writeChannelMap(FormatSwizzle::kRGRR, swizzle), FormatSwizzle::kRRRR);
}

}  // namespace
}  // namespace ZQV
