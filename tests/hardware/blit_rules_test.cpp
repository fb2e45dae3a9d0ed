/*
 * Checks how blits view texture memory and how fast clears are set up. The first tests hold
 * getTextureViewFormat() against the format table: a view may regroup bytes and samples, but
 * compression limits what it may reinterpret. The others take a FastClearTarget through
 * setupFastClearArguments() and planFastClear(), and look at the packed value, the compression
 * code, the tile geometry and the number of threads per texel.
 */
#include "hardware/blit/zqvs_blit_format.h"
#include "hardware/texture/zqvs_fast_clear.h"

#include <gtest/gtest.h>

namespace ZQV {
namespace {

using enum NYQPixelFormat;
using Alias = BlitFormatAliasType;

TEST(BlitViewFormat, ShowsEachFormatsElementsAsTheTableSaysThatTheyAreStored) {
    using Type = eZQVTextureFormatComponentType;
    // Bytes by code.
    constexpr uint8_t kBytes[] = {0, 1, 2, 4, 1,  2,  0, 2, 4, 2, 4, 8, 2, 4, 0, 4, 8, 4,
                                  8, 4, 8, 8, 16, 16, 0, 4, 2, 2, 2, 2, 2, 4, 4, 4, 8};
    // Both code numberings are held against the same shown format, so a change to one has to keep
    // the other in step.
    constexpr uint8_t kLegacyBytes[] = {0, 1, 2, 4, 2, 4, 2, 4, 8, 4, 8, 4, 8, 8, 16, 16, 4, 2, 2, 2, 2, 2, 4, 4, 4, 8};
    const auto isSigned = [](const TextureFormat& format) {
        return format.compressionComponentType == Type::Snorm || format.compressionComponentType == Type::Sint;
    };
    const auto isFloat = [](const TextureFormat& format) { return format.compressionComponentType == Type::Float; };
    for (uint32_t value = 0; value <= 700; ++value) {
        const TextureFormat& format = formatForPixelFormat(NYQPixelFormat(value));
        // Compressed views exist just for formats with plain elements: no blocks, no video layout,
        // no second colour plane and a known element size.
        const bool hasElements = format.isSupported() && !format.isBlockCompressed() &&
                                 !format.has(TextureFormat::kYUV) && !format.hasSecondColorPlane() &&
                                 format.bytesPerBlock[0] != 0;
        for (uint32_t plane = 0; plane < format.planeCount; ++plane) {
            // Plane 1 holds stencil, so it is compared with the record of S8 and not with that of
            // the combined format.
            const TextureFormat& stored = plane == 1 ? formatForPixelFormat(S8) : format;
            const uint32_t bytes = format.bytesPerBlock[plane];
            for (const Alias alias : {Alias::Uncompressed, Alias::Lossless, Alias::Lossy}) {
                for (const uint32_t samples : {1, 2, 4, 8}) {
                    SCOPED_TRACE(testing::Message() << "format " << value << ", plane " << plane << ", alias "
                                                    << int(alias) << ", samples " << samples);
                    const auto view = getTextureViewFormat(bytes, samples, NYQPixelFormat(value), plane, alias, false);
                    const TextureFormat& shown = formatForPixelFormat(view.pixelFormat);
                    // Uncompressed memory needs nothing but an element size that is a power of
                    // two, whatever the format. A size of 0 has no bit set and so gets no view.
                    ASSERT_EQ(bool(view), alias == Alias::Uncompressed ? std::has_single_bit(bytes) : hasElements);
                    if (!view) {
                        // A refused view has to equal the default in its other fields as well.
                        ASSERT_EQ(view, BlitViewFormat{});
                        continue;
                    }
                    // The bytes of a pixel are kept, though they may be divided differently: two
                    // samples of 16 bytes can be shown as four of 8.
                    ASSERT_EQ(shown.bytesPerBlock[0] * view.sampleCount, bytes * samples);
                    ASSERT_EQ(kBytes[toUnderlying(view.code)], shown.bytesPerBlock[0]);
                    ASSERT_EQ(kLegacyBytes[toUnderlying(view.legacyCode)], shown.bytesPerBlock[0]);
                    if (alias != Alias::Uncompressed) {
                        // Compressed data can be decoded just as it was encoded, so the view keeps
                        // the read format, and the codec class too where the stored format has
                        // one.
                        ASSERT_EQ(shown.readFormat, stored.readFormat);
                        ASSERT_TRUE(shown.codecClass == stored.codecClass || stored.codecClass == CodecClass::None);
                    }
                    // 24-bit depth has the record of 32-bit depth.
                    if (alias == Alias::Lossy && value != toUnderlying(D24S8)) {
                        // Lossy data must also keep its sign and its floating point. Lossless data
                        // need not: RGBA16F is shown as RGBA16UI when lossless, but stays RGBA16F
                        // when lossy.
                        ASSERT_EQ(isSigned(shown), isSigned(stored));
                        ASSERT_EQ(isFloat(shown), isFloat(stored));
                    }
                }
            }
        }
    }
}

TEST(BlitViewFormat, ReinterpretsNoMoreThanTheCompressionAllows) {
    const auto row = [](uint64_t bytes, uint32_t samples, NYQPixelFormat format, Alias alias, bool wide = false) {
        const BlitViewFormat view = getTextureViewFormat(bytes, samples, format, 0, alias, wide);
        return std::tuple(view.pixelFormat, int(view.code), int(view.legacyCode), int(view.sampleCount));
    };
    // Four samples of 4 bytes are gathered into one 16-byte element. When lossy, the same texture
    // keeps its four samples and becomes RGBA8UI.
    EXPECT_EQ(row(4, 4, RGBA8, Alias::Uncompressed), std::tuple(RGBA32UI, 23, 15, 1));
    // Without the wide flag, 32 bytes a pixel are shown as four samples of 8 bytes; with it, as
    // two of 16.
    EXPECT_EQ(row(16, 2, RGBA32F, Alias::Uncompressed), std::tuple(RGBA16UI, 18, 12, 4));
    EXPECT_EQ(row(16, 2, RGBA32F, Alias::Uncompressed, true), std::tuple(RGBA32UI, 23, 15, 2));
    EXPECT_EQ(row(4, 4, RGBA8, Alias::Lossy), std::tuple(RGBA8UI, 17, 11, 4));
    EXPECT_EQ(row(8, 1, RGBA16F, Alias::Lossy), std::tuple(RGBA16F, 21, 13, 1));
    EXPECT_EQ(row(8, 1, RGBA16F, Alias::Lossless), std::tuple(RGBA16UI, 18, 12, 1));
    EXPECT_EQ(row(4, 1, D24S8, Alias::Lossless), std::tuple(R32UI, 33, 24, 1));
}

TEST(FastClearArguments, PacksTheValueForTheProgramsTexelSize) {
    const std::array<uint8_t, 16> value{0xC0, 0xFF, 0x40, 0, 0, 0x80, 0, 0, 8, 9, 10, 11, 12, 13, 14, 15};
    // An element smaller than 4 bytes is repeated to fill them, so R8 gives 0xC0 four times. For
    // ARGBV16_XR10 the 16-bit channels 0xFFC0, 0x0040, 0x8000 and 0 lose their low six bits and
    // become 0x3FF, 1, 0x200 and 0. Packed at ten bits each they make the five bytes FF 07 00 20
    // 00, which are written twice.
    const struct {
        FastClearTarget target;
        std::array<uint8_t, 16> packed;
        uint32_t codes;
        uint32_t threads;
    } cases[] = {
        {{RGBA8, 4}, {0xC0, 0xFF, 0x40, 0}, 0x03030303, 2},
        {{R8, 1}, {0xC0, 0xC0, 0xC0, 0xC0}, 0x60606060, 1},
        {{RGBA32F, 16}, value, 0x07070707, 8},
        {{ARGBV16_XR10, 8}, {0xFF, 0x07, 0, 0x20, 0, 0xFF, 0x07, 0, 0x20, 0}, 0x04040404, 3},
        {{.pixelFormat = R8, .bytesPerElement = 1, .hasLargeTiles = true}, {0xC0, 0xC0, 0xC0, 0xC0}, 0x60606060, 2},
    };
    for (const auto& [target, packed, codes, threads] : cases) {
        FastClearArguments out;
        BlitDispatchParametersGen2_2::setupFastClearArguments(out, &value, target, 0, 0, 1, 1);
        EXPECT_EQ(BlitDispatchParametersGen2_2::planFastClear(target).value().texelThreads, threads);
        // The array's tail is zero, so bytes beyond the packed texel must be zero too.
        EXPECT_EQ((std::bit_cast<std::array<uint8_t, 16>>(out.value)), packed);
        EXPECT_EQ(out.componentSizeCodes, codes);
        EXPECT_EQ(uint8_t(out.compression), 8);
    }
    // Four of its pixels are more than any program's texel.
    EXPECT_FALSE(BlitDispatchParametersGen2_2::planFastClear(
        {.pixelFormat = RGBA16F, .bytesPerElement = 8, .hasLargeTiles = true}));
}

TEST(FastClearArguments, NameTenBitColourApartWhereTheCodecKnowsIt) {
    using Footprint = ZQVTextureFootprint;
    // Ten-bit colour has its own code at Percent75 alone: 7 against 6 for RGBA8. The HLG format
    // counts as 6 although it has ten bits, and at Percent62 or Lossless RGB10_A2 gets the code of
    // the footprint.
    for (const auto& [format, footprint, code] : {std::tuple(RGB10_A2, Footprint::Percent75, 7),
                                                  {XRSRGB10, Footprint::Percent75, 7},
                                                  {hlgRGB10_A2, Footprint::Percent75, 6},
                                                  {RGBA8, Footprint::Percent75, 6},
                                                  {RGB10_A2, Footprint::Percent62, 5},
                                                  {RGB10_A2, Footprint::Lossless, 8}}) {
        FastClearArguments out;
        // The clear value is read as raw bytes, so the string must be at least as long as the
        // 4-byte element.
        BlitDispatchParametersGen2_2::setupFastClearArguments(
            out, "1234", {.pixelFormat = format, .bytesPerElement = 4, .footprint = footprint}, 0, 0, 1, 1);
        EXPECT_EQ(int(out.compression), code) << toUnderlying(format);
    }
}

TEST(FastClearArguments, FollowsTheMemoryOrder) {
    using Order = ZQVHardwareTextureMemoryOrder;
    const auto setUp = [](const FastClearTarget& target) {
        FastClearArguments out;
        BlitDispatchParametersGen2_2::setupFastClearArguments(out, "12345678", target, 1, 2, 30, 40);
        return out;
    };
    // The count is tile height times padded row width. Tiles of 4-byte elements are 64 by 64, so a
    // width of 100 pads to 128 and gives 64 * 128.
    EXPECT_EQ(setUp({RGBA8, 4, 1, 100, Order::Tiled}).elementsPerTileRow, 64 * 128);
    EXPECT_EQ(setUp({RGBA8, 4, 2, 100, Order::Tiled}).elementsPerTileRow, 32 * 2 * 128);
    // A lossy one-byte format takes tiles 256 wide and 128 high, so the width of 100 pads to 256.
    EXPECT_EQ(setUp({R8, 1, 1, 100, Order::Tiled, {}, ZQVTextureFootprint::Percent50}).elementsPerTileRow, 128 * 256);
    // All lossy textures have the tiles of elements of half the size.
    for (const auto footprint : {ZQVTextureFootprint::Percent62, ZQVTextureFootprint::Percent75}) {
        // The width of 60 tells the two tile shapes apart: a tile 64 wide would give 64 * 64, but
        // the lossy one is 128 wide.
        EXPECT_EQ(setUp({RGBA8, 4, 1, 60, Order::Tiled, {}, footprint}).elementsPerTileRow, 64 * 128);
    }
    // The quarter turn swaps both pairs: origin (1, 2) becomes (2, 1) and size 30 by 40 becomes 40
    // by 30.
    const FastClearArguments turned = setUp({BGR10_A2, 4, 1, 100, Order::Interchange,
                                             eZQVTextureRotation::Rotate90Mirrored, ZQVTextureFootprint::Percent75});
    EXPECT_EQ(
        std::tuple(turned.levelWidth, turned.levelHeight, turned.originX, turned.originY, int(turned.compression)),
        std::tuple(40, 30, 2, 1, 7));
}

}  // namespace
}  // namespace ZQV
