/*
 * Checks the words built for rasterization and the values made from clear colors. The first tests
 * cover viewports, their overlap and their transforms; the middle ones cover how a primitive block
 * is laid out in memory and located by the words that emit returns. The last ones follow a color
 * into clear words, a color class or a packed pixel. Most expectations are literal, so a change in
 * field order, rounding or clamping shows up as a changed word.
 */
#include "hardware/blit/zqvs_blit_primitive.h"
#include "hardware/raster/zqvs_primitive_block.h"
#include "hardware/raster/zqvs_raster_token.h"
#include "hardware/texture/zqvs_clear_color.h"

#include <nyxel/render_pass.h>

#include <gmock/gmock.h>

namespace ZQV {
namespace {

using PPPEncoderGen6::RasterToken;
using testing::ElementsAre;

// Touching edges do not count as overlap. A negative size runs back from the origin: x 15 with
// width -6 covers 9 to 15 and overlaps, while -5 stops at 10. The distant viewport in the middle
// separates the pair under test, so comparing neighbors alone would miss it.
TEST(RasterToken, OnlyViewportsThatShareAnAreaOverlap) {
    const NYQViewport first{0, 0, 10, 10};
    const std::pair<NYQViewport, bool> cases[] = {
        {{10, 0, 10, 10}, false}, {{9.5, 0, 10, 10}, true}, {{5, 10, 10, 10}, false},
        {{15, 0, -6, 10}, true},  {{15, 0, -5, 10}, false}, {{0, 15, 10, -6}, true},
    };
    // One token serves all cases, so setViewports must also clear a flag left by the case before.
    RasterToken token;
    for (const auto& [other, overlaps] : cases) {
        token.setViewports(std::array{first, NYQViewport{100, 100, 1, 1}, other});
        EXPECT_EQ(token.flags, overlaps) << other.originX << " " << other.width;
    }
}

// Six words are followed by six floats per viewport: center and half width, center and negated
// half height, near depth and depth range. The first viewport gives 10 + 100 / 2 = 60 and 20 + 50
// / 2 = 45. The second exceeds the range of float, and its values stop at half the largest float
// instead of turning infinite.
TEST(RasterToken, EmitsClipWordsThenTransforms) {
    RasterToken token = RasterToken::wholeTarget(100, 50);
    token.setViewports(std::array{NYQViewport{10, 20, 100, 50, 0.25, 1}, NYQViewport{-1e39, 0, 1e39, -1e39}});
    std::array<uint32_t, 18> words;
    EXPECT_EQ(token.emit(words.data()), words.data() + words.size());
    EXPECT_THAT(std::span(words).first(6), ElementsAre(0x1C00, 0x80000003, 1, 0, 0, 0));
    EXPECT_THAT(
        (loadUnaligned<std::array<float, 12>>(&words[6])),
        ElementsAre(60, 50, 45, -25, 0.25, 0.75, -1.7014117e38f, 1.7014117e38f, -1.7014117e38f, 1.7014117e38f, 0, 1));
}

// The 0xCD fill tells written words from those left alone. Three words stay free for the varyings,
// so the block starts 12 bytes in and its location is 0x12340000C / 4. Three zeroed words lie
// between the corners at byte 64 and the vertices at 76. Neither 99 appears in memory: with this
// control value the back face and the table indices are left out.
TEST(PrimitiveBlock, FollowsItsVaryingsAndNamesASecondPage) {
    const ISPPFEncoderGen2::PrimitiveBlock block{.fragmentWords = {1, 2, 3, 4, 5},
                                                 .control = 0x40200,
                                                 .frontFace = 6,
                                                 .frontStencil = 7,
                                                 .backFace = 99,
                                                 .tableIndices = 99,
                                                 .passMask = 8,
                                                 .layout = 0x00200004,
                                                 .format = uint64_t{0x4288} << 32 | 9,
                                                 .triangleCount = 3};
    std::vector<uint32_t> memory(20, 0xCD);
    auto* bytes = reinterpret_cast<uint8_t*>(memory.data());
    ISPPFEncoderGen2::VertexEncoder rest;
    const auto inside = block.emit(bytes, 0x123400000, rest);
    EXPECT_EQ(inside.control, 0x82202Eu);
    EXPECT_EQ(inside.location, 0x12340000Cu / 4);
    EXPECT_THAT(memory, ElementsAre(0xCD, 0xCD, 0xCD, 0x88888888, 1, 2, 3, 4, 5, 0x40200, 6, 7, 8, 0x00200004, 9,
                                    0x4288, 0, 0, 0, 0xCD));
    EXPECT_EQ(std::tuple(rest.varyingStride, rest.corners - bytes, rest.vertices - bytes), std::tuple(1, 64, 76));

    // From 0x123407FE0 the block runs past 0x123408000, so the location also names a second 32 KiB
    // page: 0x123408000 / 0x8000 is 0x24681, whose low bits, 0x681, go in from bit 51. Only the
    // returned words matter here, hence the null destination.
    const auto across = block.emit(nullptr, 0x123407FE0, rest);
    EXPECT_EQ(across.control, 0x82232Eu);
    EXPECT_EQ(across.location, uint64_t{0x681} << 51 | 0x123407FEC / 4);
}

// The state words start at word 28 for the rectangle but at word 9 for the triangle, as less
// precedes them. The fourth is the pass mask, cut to 17 bits, so UINT64_MAX leaves 0x1FFFF.
TEST(PrimitiveBlock, BlitsHaveLiteralStateWords) {
    std::array<uint32_t, 47> words;
    auto* bytes = reinterpret_cast<uint8_t*>(words.data());
    // The state words follow the varyings, the padding and the five words of the fragment program.
    BlitPrimitive::rectangle({}, {}).emit(bytes, 0, {}, 0, false);
    EXPECT_THAT(std::span(words).subspan(28, 7),
                ElementsAre(0x00040200, 0x07200F00, 0x0E000000, 0, 0x00600014, 0x88888888, 0x4388));
    BlitPrimitive::coveringTriangle(64, 32).emit(bytes, 0, {}, UINT64_MAX, true);
    EXPECT_THAT(std::span(words).subspan(9, 7),
                ElementsAre(0xE6E40200, 0x07200F00, 0x0E000000, 0x1FFFF, 0x00200004, 0x88888888, 0x14288));
}

// Signed values stop at the 32-bit ends even for Sint16, as the words are not narrowed to the
// format. Unsigned results match the low 32 bits of a signed 64-bit value: -1.5 truncates to -1
// and gives 0xFFFFFFFF, and 5e9 - 2^32 leaves 705032704. NAN becomes 0.
TEST(ClearColor, IntegersTruncateAndSaturate) {
    const ClearColor color{-1.5, 5e9, NAN, 1e30};
    EXPECT_THAT(makeClearWords(color, DrawBufferFormat::Sint16), ElementsAre(0xFFFFFFFF, 0x7FFFFFFF, 0, 0x7FFFFFFF));
    EXPECT_THAT(makeClearWords(color, DrawBufferFormat::Uint32), ElementsAre(0xFFFFFFFF, 705032704, 0, 0xFFFFFFFF));

    // What fits comes back.
    using enum DrawBufferFormat;
    for (const DrawBufferFormat format : {Sint8, Sint16, Sint32}) {
        const ClearColor ends{INT32_MIN, INT32_MAX, -1, 1};
        EXPECT_EQ(clearColorOf(makeClearWords(ends, format), format), ends) << toUnderlying(format);
    }
    for (const DrawBufferFormat format : {Uint8, Uint16, Uint32, Uint1010102}) {
        const ClearColor ends{UINT32_MAX, 0, 1, 1u << 31};
        EXPECT_EQ(clearColorOf(makeClearWords(ends, format), format), ends) << toUnderlying(format);
    }
}

// R8 stores no alpha and so counts as translucent even when alpha is 1; A8 stores no colors, which
// then count as zeros. There is a small tolerance: 1e-7 passes for zero, 1e-5 does not.
TEST(ClearColor, OnlyStoredChannelsDecideTheClass) {
    using enum ClearColorClass;
    using enum NYQPixelFormat;
    const std::tuple<NYQPixelFormat, ClearColor, ClearColorClass> cases[] = {
        {RGBA8, {0, 1e-7, 0, 1}, AllZerosOpaque},    {RGBA8, {1, 1, 1, 1}, AllOnesOpaque},
        {RGBA8, {1, 1, 1, 0}, AllOnesTranslucent},   {RGBA8, {0, 1e-5, 0, 1}, Other},
        {R8, {0, 0.5, 0.5, 1}, AllZerosTranslucent}, {A8, {0.5, 0.5, 0.5, 1}, AllZerosOpaque},
    };
    for (const auto& [format, color, expected] : cases) {
        EXPECT_EQ(classifyClearColor(color, formatForPixelFormat(format)), expected) << toUnderlying(format);
    }
}

// Normalized channels clamp and round, so 0.5 * 255 = 127.5 gives 0x80. sBGRA8 sends colors
// through the sRGB curve, 0.5 becoming 0xBC, but keeps alpha linear. Integer formats truncate and
// saturate: 3.9 gives 3, -200 gives 0x80. The XR10 values fit v * 510 + 384 in the upper ten bits
// of 16: 1 becomes 894, or 0xDF80, and -1 ends at 0.
TEST(PackColor, RoundsAndEncodesAsTheFormatSays) {
    using enum NYQPixelFormat;
    const std::tuple<NYQPixelFormat, NYQClearColor, size_t, uint64_t> cases[] = {
        {RGBA8, {1, 0.5, -3, 0.25}, 4, 0x400080FF},
        {sBGRA8, {1, 0.5, 0, 0.5}, 4, 0x80FFBC00},
        {A8, {0, 0, 0, 1}, 1, 0xFF},
        {RGBA8_SNORM, {-2, 1, 0.5, NAN}, 4, 0x00407F81},
        {RGBA8I, {-200, 3.9, 200, -1}, 4, 0xFF7F0380},
        {RGB565, {1, 0, 0.5, 0}, 2, 0xF810},
        {RGB5A1, {1, 0, 0, 1}, 2, 0xF801},
        {RGB10_A2UI, {1, 2, 3, 9}, 4, 0xC0300801},
        {RGBA16F, {1, -2, 0.5, 0}, 8, 0x00003800C0003C00},
        {R11FG11FB10F, {1, -1, 1e9, 0}, 4, 0xF7C003C0},
        {RGB9_E5, {1, 0.5, 0, 0}, 4, 0x80010100},
        {ARGBV16_XR10, {1, 0, -1, 1}, 8, 0xDF80DF8060000000},
        {ETC2RGBA8, {}, 0, 0},
        {YCBCR8A8_444_1PLANE, {}, 0, 0},
    };
    for (const auto& [format, color, size, expected] : cases) {
        // Zeroed because eight bytes are compared even for a one-byte pixel, and a refused format
        // must leave them as they were.
        std::array<uint8_t, 16> bytes{};
        EXPECT_EQ(NYQPackColor(format, color, bytes), size) << toUnderlying(format);
        EXPECT_EQ(loadUnaligned<uint64_t>(bytes.data()), expected) << toUnderlying(format);
    }
}

// Formats with an invalid draw buffer format, several planes or a video trait are passed over. For
// the rest, the returned size must agree with the format table.
TEST(PackColor, OnlyVideoAndPixelsWithoutBytesOfTheirOwnAreRefused) {
    for (uint32_t value = 1; value <= 645; ++value) {
        const TextureFormat& format = formatForPixelFormat(NYQPixelFormat{value});
        const bool isVideo = format.traits & (TextureFormat::kYUV | TextureFormat::kPQ | TextureFormat::kHLG);
        if (format.drawBufferFormat != DrawBufferFormat::Invalid && format.planeCount == 1 && !isVideo) {
            std::array<uint8_t, 16> bytes;
            EXPECT_EQ(NYQPackColor(NYQPixelFormat{value}, {}, bytes), format.bytesPerPixel) << value;
        }
    }
}

}  // namespace
}  // namespace ZQV
