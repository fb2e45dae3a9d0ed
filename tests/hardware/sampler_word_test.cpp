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
    constexpr auto kRepeat = NYQSamplerAddressMode::Repeat;
    NYQSamplerDescriptor d{Filter::Linear, Filter::Linear, NYQSamplerMipFilter::Linear, 16, kRepeat, kRepeat, kRepeat};
    d.lodMaxClamp = 1000;
    d.lodBias = 0.5f;
    EXPECT_EQ(wordOf(d), 0x0001078932CE0000u);

    d.normalizedCoordinates = false;
    d.magFilter = Filter::Bicubic;
    d.lodMinClamp = 5;
    d.lodMaxClamp = 2;
    d.lodBias = -20;
    d.compareFunction = NYQCompareFunction(8);
    EXPECT_EQ(wordOf(d), 0x0020034005020080u);
    EXPECT_EQ(Fields::withQosOverride(bit(54), 7), 0x0F80000000000000u);

    const SamplerDescriptor scaling = SamplerDescriptor::unnormalized(Filter::Linear);
    EXPECT_EQ(scaling.flags, 0x180);
    EXPECT_EQ(scaling.state, 0x50001u);
}

TEST(SamplerWord, KeysOrderTotallyEvenWithNaN) {
    const SamplerDescriptor zero, negativeZero{.lodBias = -0.0f}, nan{.lodBias = NAN},
        named{.lodBias = NAN, .label = "a"};
    EXPECT_FALSE(zero < negativeZero || negativeZero < zero);
    EXPECT_TRUE(zero < nan && nan < named);
    EXPECT_FALSE(nan < nan);
}

TEST(SamplerWord, CustomBorderColors) {
    const Words real = std::bit_cast<Words>(std::array{1.0f, 0.5f, -1.0f, 1.0f});
    const Words whole{300, uint32_t(-2), 5, 1};
    const std::tuple<NYQPixelFormat, Words, Words> cases[] = {
        {NYQPixelFormat::RGBA8, real, {255, 127, 0, 255}},
        {NYQPixelFormat::sBGRA8, real, {0, 2047, 4095, 255}},
        {NYQPixelFormat::RGBA16, real, {65535, 32767, 0, 65535}},
        {NYQPixelFormat::BGRA8, real, {0, 127, 255, 255}},
        {NYQPixelFormat::A8, real, {255, 0, 0, 0}},
        {NYQPixelFormat::BC5_RG_SNORM, real, {8128, 4064, 16384 - 8128, 8128}},
        {NYQPixelFormat::RGBA16F, real, {0x3C00, 0x3800, 0xBC00, 0x3C00}},
        {NYQPixelFormat::RGBA8I, whole, {44, 254, 5, 1}},
        {NYQPixelFormat::RGBA32I, whole, whole},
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
        const float unit = std::ldexp(1.0f, std::ilogb(value) - 10);
        ASSERT_EQ(halfToFloat(floatToHalf(value)), std::nearbyint(value / unit) * unit) << value;
    }
}

}  // namespace
}  // namespace ZQV
