/*
 * Checks how a sampler description becomes a 64-bit hardware word, an ordered key and a custom
 * border color, and how floats are rounded to halves. Descriptions pass through SamplerDescriptor
 * first, so the word and the ordering are both tested on that key. Settings that do not reach the
 * word must still tell two keys apart.
 */
#include "hardware/texture/zqvs_sampler_descriptor.h"
#include "support/zqvs_half.h"

#include <gtest/gtest.h>

#include <cmath>

namespace ZQV {
namespace {

using Fields = SamplerStateEncoderGen4::SamplerStateFields;
using Filter = NYQSamplerMinMagFilter;
using Words = std::array<uint32_t, 4>;

uint64_t wordOf(const NYQSamplerDescriptor& descriptor) {
    return Fields(SamplerDescriptor::from(descriptor)).word;
}

TEST(SamplerWord, FieldsAndTheirLimits) {
    using enum NYQSamplerAddressMode;
    NYQSamplerDescriptor d{.magFilter = Filter::Linear,
                           .mipFilter = NYQSamplerMipFilter::Linear,
                           .maxAnisotropy = 16,
                           .sAddressMode = Repeat,
                           .tAddressMode = MirrorRepeat,
                           .rAddressMode = ClampToZero,
                           .lodMaxClamp = 1000,
                           .lodBias = 0.5f};
    EXPECT_EQ(wordOf(d), 0x0001079A30CE0000u);

    // Combines input beyond the usual limits: the minimum LOD exceeds the maximum, and a bias of
    // -20, or -1280 in steps of 1/64, does not fit the 11-bit field. A definite word must still
    // result.
    d.normalizedCoordinates = false;
    d.magFilter = Filter::Bicubic;
    d.lodMinClamp = 5;
    d.lodMaxClamp = 2;
    d.lodBias = -20;
    d.compareFunction = NYQCompareFunction(8);
    d.borderColor = NYQSamplerBorderColor::OpaqueWhite;
    d.forceSeamsOnCubemapFiltering = true;
    EXPECT_EQ(wordOf(d), 0xC020035805020080u);
    // The override replaces what it finds: bit 54 of the input is gone from the result, which has
    // bits 55 to 59 set.
    EXPECT_EQ(Fields::withQosOverride(bit(54), 7), 0x0F80000000000000u);

    const SamplerDescriptor scaling = SamplerDescriptor::unnormalized(Filter::Linear);
    EXPECT_EQ(scaling.flags, 0x180);
    EXPECT_EQ(scaling.state, 0x50001u);
}

// Each case changes one member of a default descriptor and names the bits that may change with it.
// LOD values count in steps of 1/64, so 1.5 gives 96; a negative bias is stored in two's
// complement of 11 bits, so -1 gives 2048 - 64.
TEST(SamplerWord, EachMemberChangesItsOwnField) {
    using D = NYQSamplerDescriptor;
    using Mode = NYQSamplerAddressMode;
    struct Case {
        void (*change)(D&);
        uint64_t field = 0;  ///< All its bits.
        uint64_t value = 0;
    };
    // Takes the whole mask of the field besides the shifted value, so that bits of the default
    // which should be cleared are checked as well.
    const auto sets = [](auto field, uint64_t value, void (*change)(D&)) {
        return Case{change, field.mask, field(value)};
    };
    const Case cases[] = {
        sets(Fields::kMinFilter, 1, [](D& d) { d.minFilter = Filter::Linear; }),
        sets(Fields::kMagFilter, 1, [](D& d) { d.magFilter = Filter::Linear; }),
        sets(Fields::kMipFilter, 1, [](D& d) { d.mipFilter = NYQSamplerMipFilter::Nearest; }),
        sets(Fields::kMipFilter, 2, [](D& d) { d.mipFilter = NYQSamplerMipFilter::Linear; }),
        sets(Fields::kAnisotropyLog2, 3, [](D& d) { d.maxAnisotropy = 8; }),
        sets(Fields::kAddressS, 1, [](D& d) { d.sAddressMode = Mode::Repeat; }),
        sets(Fields::kAddressT, 2, [](D& d) { d.tAddressMode = Mode::MirrorRepeat; }),
        sets(Fields::kAddressR, 3, [](D& d) { d.rAddressMode = Mode::ClampToZero; }),
        sets(Fields::kAddressR, 3, [](D& d) { d.rAddressMode = Mode::ClampToBorderColor; }),
        sets(Fields::kAddressS, 4, [](D& d) { d.sAddressMode = Mode::ClampToHalfBorder; }),
        sets(Fields::kAddressT, 5, [](D& d) { d.tAddressMode = Mode::MirrorClampToEdge; }),
        sets(Fields::kBorderColor, 2, [](D& d) { d.borderColor = NYQSamplerBorderColor::OpaqueWhite; }),
        sets(Fields::kUnnormalized, 1, [](D& d) { d.normalizedCoordinates = false; }),
        sets(Fields::kLodMin, 96, [](D& d) { d.lodMinClamp = 1.5f; }),
        sets(Fields::kLodMax, 160, [](D& d) { d.lodMaxClamp = 2.5f; }),
        sets(Fields::kLodBias, 2048 - 64, [](D& d) { d.lodBias = -1; }),
        sets(Fields::kCompare, 2, [](D& d) { d.compareFunction = NYQCompareFunction::Less; }),
        sets(Fields::kCompare, 1, [](D& d) { d.compareFunction = NYQCompareFunction::GreaterEqual; }),
        sets(Fields::kForceSeams, 1, [](D& d) { d.forceSeamsOnCubemapFiltering = true; }),
        // These only tell one sampler from another.
        {[](D& d) { d.lodAverage = true; }},
        {[](D& d) { d.supportArgumentBuffers = true; }},
        {[](D& d) { d.reductionMode = NYQSamplerReductionMode::Minimum; }},
        {[](D& d) { d.label = "named"; }},
    };
    const D plain;
    const SamplerDescriptor plainKey = SamplerDescriptor::from(plain);
    const auto withBorder = [](uint32_t red, NYQPixelFormat format) {
        return SamplerDescriptor::from(
            D{.borderColor = NYQSamplerBorderColor::Custom, .customBorderColorValue = {red}, .pixelFormat = format});
    };
    const SamplerDescriptor border = withBorder(1, NYQPixelFormat::R8UI);
    // Both the color and the pixel format must take part in the order, since the format decides
    // how the same color is encoded.
    EXPECT_TRUE(border < withBorder(2, NYQPixelFormat::R8UI) && border < withBorder(1, NYQPixelFormat::R16UI));
    for (const Case& c : cases) {
        D changed = plain;
        c.change(changed);
        // Where field and value are both 0, as in the last four cases, this requires the word to
        // stay exactly the default one.
        EXPECT_EQ(wordOf(changed), (wordOf(plain) & ~c.field) | c.value) << &c - cases;
        const SamplerDescriptor key = SamplerDescriptor::from(changed);
        // Exactly one of the two comparisons must hold. If both were false, an ordered container
        // would take the two samplers for the same one.
        EXPECT_NE(key < plainKey, plainKey < key);
    }
}

// A plain float comparison is false both ways for NaN, which would make NaN equivalent to each
// number and break the strict order that sorted containers need. Here NaN sorts after zero and
// equals itself, so that the label can decide between two such keys, while -0 and 0 stay equal.
TEST(SamplerWord, KeysOrderTotallyEvenWithNaN) {
    const SamplerDescriptor zero, negativeZero{.lodBias = -0.0f}, nan{.lodBias = NAN},
        named{.lodBias = NAN, .label = "a"};
    EXPECT_FALSE(zero < negativeZero || negativeZero < zero);
    EXPECT_TRUE(zero < nan && nan < named);
    EXPECT_FALSE(nan < nan);
}

// Normalized channels are cut, not rounded: 0.5 * 255 = 127.5 gives 127. The sRGB format uses 12
// bits for colors, 0.5 giving 2047, and 8 for alpha. The signed case is in 14-bit two's
// complement, so 1 is 8128 and -1 is 16384 - 8128. Integers keep their low bits: 300 becomes 44
// and -2 becomes 254. Results follow the channel order of the format, as ARGB8 and RGB5A1 show.
TEST(SamplerWord, CustomBorderColors) {
    const Words real = std::bit_cast<Words>(std::array{1.0f, 0.5f, -1.0f, 1.0f});
    const Words whole{300, uint32_t(-2), 5, 1};
    const std::tuple<NYQPixelFormat, Words, Words> cases[] = {
        {NYQPixelFormat::RGBA8, real, {255, 127, 0, 255}},
        {NYQPixelFormat::sBGRA8, real, {0, 2047, 4095, 255}},
        {NYQPixelFormat::RGBA16, real, {65535, 32767, 0, 65535}},
        {NYQPixelFormat::BGRA8, real, {0, 127, 255, 255}},
        {NYQPixelFormat::ARGB8, real, {255, 255, 127, 0}},
        {NYQPixelFormat::RGB5A1, real, {1, 0, 15, 31}},
        {NYQPixelFormat::A8, real, {255, 0, 0, 0}},
        {NYQPixelFormat::BC5_RG_SNORM, real, {8128, 4064, 16384 - 8128, 8128}},
        {NYQPixelFormat::RGBA16F, real, {0x3C00, 0x3800, 0xBC00, 0x3C00}},
        {NYQPixelFormat::RGBA8I, whole, {44, 254, 5, 1}},
        {NYQPixelFormat::RGBA32I, whole, whole},
        {NYQPixelFormat::RGBA32F, real, real},
        {NYQPixelFormat::RGBA16BF, real, {}},
    };
    for (const auto& [format, values, expected] : cases) {
        const NYQSamplerDescriptor d{
            .borderColor = NYQSamplerBorderColor::Custom, .customBorderColorValue = values, .pixelFormat = format};
        EXPECT_EQ(SamplerStateEncoderGen4::encodeBorderColor(SamplerDescriptor::from(d)), expected) << uint32_t(format);
    }
}

TEST(HalfFloat, RoundsToNearestEven) {
    const std::pair<float, uint16_t> cases[] = {{65519, 0x7BFF},      {65520, 0x7C00},      {-INFINITY, 0xFC00},
                                                {0x1p-25f, 0},        {0x1.1p-25f, 1},      {0x1.8p-24f, 2},
                                                {0x1.002p0f, 0x3C00}, {0x1.006p0f, 0x3C02}, {NAN, 0x7E00}};
    for (const auto& [value, half] : cases) {
        EXPECT_EQ(floatToHalf(value), half) << value;
    }

    // Over the normal range, against the C library's rounding of the value in units of its last place.
    for (float value = 0x1p-14f; value < 65520; value = std::bit_cast<float>(std::bit_cast<uint32_t>(value) + 0x400)) {
        // The unit is a power of two, so dividing by it is exact and nearbyint, in the default
        // rounding mode, does the only rounding, with ties to even.
        const float unit = std::ldexp(1.0f, std::ilogb(value) - 10);
        ASSERT_EQ(halfToFloat(floatToHalf(value)), std::nearbyint(value / unit) * unit) << value;
    }
}

}  // namespace
}  // namespace ZQV
