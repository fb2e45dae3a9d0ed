/*
 * Turns a sampler's custom border colour into four words in the form that one pixel format gives
 * its texels. Each channel is first converted, in RGBA order, to the format's component type and
 * width. The results then move to the places where the format stores those channels.
 */
#include "hardware/texture/zqvs_sampler_descriptor.h"
#include "hardware/texture/zqvs_texture_format.h"
#include "support/zqvs_half.h"

#include <cmath>

namespace ZQV::SamplerStateEncoderGen4 {
namespace {

using Words = std::array<uint32_t, 4>;

struct ChannelWidths {
    Words bits{};
    uint32_t fraction = 0;  ///< Normalised channels have this many bits more than `bits`, for precision.
};

ChannelWidths channelWidths(const TextureFormat& format) {
    switch (format.readFormat) {
        using enum HardwareFormat;
        case R8:
        case R8Narrow:
        case RG8:
        case RGBA8:
        case BC1:
        case BC2:
        case BC3:
            // `convert` scales linearly and applies no gamma curve, so the colour channels of a
            // gamma-encoded format get 12 bits to keep dark shades apart. Alpha stays at 8.
            return {format.gammaEncoding == eZQVTextureFormatGammaEncoding::Linear ? Words{8, 8, 8, 8}
                                                                                   : Words{12, 12, 12, 8}};
        case R16:
        case R16Narrow:
        case RG16:
        case R11G11B10:
        case RGB9E5:
        case RGBA16: return {{16, 16, 16, 16}};
        case RGB565: return {{5, 6, 5, 0}};
        case RGBA4: return {{4, 4, 4, 4}};
        case RGB5A1:
        case A1RGB5: return {{5, 5, 5, 1}};
        case R32:
        case RG32:
        case RGBA32: return {{32, 32, 32, 32}};
        case RGB10A2: return {{10, 10, 10, 2}};
        case BC4:
        case BC5: return {{8, 8, 8, 8}, 6};
        default: return {};
    }
}

int64_t scale(float value, float lowest, uint64_t highest) {
    // NaN would pass through std::clamp, and converting it to an integer is undefined, so it
    // becomes 0 here.
    return std::isnan(value) ? 0 : static_cast<int64_t>(static_cast<float>(highest) * std::clamp(value, lowest, 1.0f));
}

uint32_t storeUnsigned(uint64_t value, uint32_t bits) {
    return static_cast<uint32_t>(value & lowBits(bits));
}

// Keeps the sign of a value that is too wide: in 8 bits, 200 gives 0x48 (72) and -200 gives 0xB8
// (-72).
uint32_t storeSigned(int64_t value, uint32_t bits) {
    return storeUnsigned(static_cast<uint64_t>(value), bits - 1) | uint32_t{value < 0} << (bits - 1);
}

uint32_t convert(uint32_t value, eZQVTextureFormatComponentType type, uint32_t bits, uint32_t fraction) {
    using enum eZQVTextureFormatComponentType;
    const float real = std::bit_cast<float>(value);
    if (type == Float) {
        return bits == 32 ? value : floatToHalf(real);
    }
    // The signed cases compute `bits - 1`, which would wrap for a width of 0.
    if (bits == 0) {
        return 0;
    }
    switch (type) {
        case Unorm:
            // With 8 bits and a fraction of 6, the highest value is 255 << 6 = 16320, so 0.5
            // becomes 8160.
            return storeUnsigned(static_cast<uint64_t>(scale(real, 0, lowBits(bits) << fraction)), bits + fraction);
        case Snorm: return storeSigned(scale(real, -1, lowBits(bits - 1) << fraction), bits + fraction);
        case Uint: return storeUnsigned(value, bits);
        case Sint: return storeSigned(static_cast<int32_t>(value), bits);
        default: return 0;
    }
}

// Inverts the read swizzle. With kGBAR, alpha is read from the first stored component and red from
// the second, so the result starts with alpha, then red.
Words inStoredOrder(const Words& x, eZQVTextureFormatSwizzle readSwizzle) {
    using S = FormatSwizzle;
    switch (readSwizzle) {
        case S::k0001:
        case S::kR001:
        case S::kRG01:
        case S::kRRR1:
        case S::kRGB1:
        case S::kRRRR:
        case S::kRGRR:
        case S::kRGBR:
        case S::kRGBG:
        case S::kRGBA: return x;
        case S::kBGR1:
        case S::kBGRR:
        case S::kBGRA: return {x[2], x[1], x[0], x[3]};
        case S::kABGR: return {x[3], x[2], x[1], x[0]};
        case S::kARGB: return {x[1], x[2], x[3], x[0]};
        case S::kGBAR: return {x[3], x[0], x[1], x[2]};
        case S::k000R: return {x[3], 0, 0, 0};
        case S::kRRRG: return {x[0], x[3], 0, 0};
        default: return {};
    }
}

}  // namespace

Words encodeBorderColor(const SamplerDescriptor& descriptor) {
    if (!descriptor.hasCustomBorderColor()) {
        return {};
    }
    const TextureFormat& format = formatForPixelFormat(descriptor.pixelFormat);
    const ChannelWidths widths = channelWidths(format);
    Words values = descriptor.borderColorValues;
    for (size_t channel = 0; channel < values.size(); ++channel) {
        // Must precede the reordering, because the widths are in RGBA order and not in stored
        // order.
        values[channel] = convert(values[channel], format.readComponentType, widths.bits[channel], widths.fraction);
    }
    return inStoredOrder(values, format.readSwizzle);
}

}  // namespace ZQV::SamplerStateEncoderGen4
