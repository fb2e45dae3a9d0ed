// Converts a colour to a pixel of any single-plane format to which a pass can render.
#include "hardware/texture/zqvs_texture_format.h"
#include "support/zqvs_half.h"

#include <nyxel/render_pass.h>

#include <optional>

namespace nyxel {
namespace {

using ZQV::Channel;
using ZQV::HardwareFormat;
using ZQV::TextureFormat;
using ComponentType = ZQV::eZQVTextureFormatComponentType;
using StoredChannels = std::array<double, 4>;

/// The widths of the stored channels in bits, from the lowest channel on. Below each are `padding` unused bits.
struct ChannelWidths {
    std::array<uint8_t, 4> bits;
    uint8_t padding = 0;
};

std::optional<ChannelWidths> channelWidthsOf(HardwareFormat format) {
    switch (format) {
        using enum HardwareFormat;
        case R8: return ChannelWidths{{8}};
        case RG8: return ChannelWidths{{8, 8}};
        case RGBA8: return ChannelWidths{{8, 8, 8, 8}};
        case R16: return ChannelWidths{{16}};
        case RG16: return ChannelWidths{{16, 16}};
        case RGBA16: return ChannelWidths{{16, 16, 16, 16}};
        case R32: return ChannelWidths{{32}};
        case RG32: return ChannelWidths{{32, 32}};
        case RGBA32: return ChannelWidths{{32, 32, 32, 32}};
        case RGB565: return ChannelWidths{{5, 6, 5}};
        case RGBA4: return ChannelWidths{{4, 4, 4, 4}};
        case RGB5A1: return ChannelWidths{{1, 5, 5, 5}};
        case A1RGB5: return ChannelWidths{{5, 5, 5, 1}};
        case RGB10A2: return ChannelWidths{{10, 10, 10, 2}};
        case R11G11B10: return ChannelWidths{{11, 11, 10}};
        case RGBA10: return ChannelWidths{{10, 10, 10, 10}, 6};
        case R10: return ChannelWidths{{10}, 6};
        case RG10: return ChannelWidths{{10, 10}, 6};
        case R12: return ChannelWidths{{12}, 4};
        case RG12: return ChannelWidths{{12, 12}, 4};
        default: return std::nullopt;
    }
}

/// Like std::clamp(), but returns 0 for NaN.
double clampNumber(double value, double low, double high) {
    return std::isnan(value) ? 0 : std::clamp(value, low, high);
}

/// The sRGB transfer function, mirrored for the negative values of the extended range.
double encodeSRGB(double linear) {
    const double magnitude = std::abs(linear);
    return std::copysign(magnitude <= 0.0031308 ? 12.92 * magnitude : 1.055 * std::pow(magnitude, 1 / 2.4) - 0.055,
                         linear);
}

/// Packs a float with a 5-bit exponent and no sign. Rounds to nearest, but never rounds a finite value to infinity.
uint64_t packSmallFloat(double value, unsigned bits) {
    constexpr int kSmallestExponent = -14;
    const int fractionBits = static_cast<int>(bits) - 5;
    const uint64_t infinity = uint64_t{31} << fractionBits;
    if (std::isnan(value) || value <= 0 || std::isinf(value)) {
        return std::isnan(value) ? infinity | 1 : value > 0 ? infinity : 0;
    }
    const int exponent = std::max(std::ilogb(value), kSmallestExponent);
    const auto significand = static_cast<uint64_t>(std::nearbyint(std::ldexp(value, fractionBits - exponent)));
    return std::min((static_cast<uint64_t>(exponent - kSmallestExponent) << fractionBits) + significand, infinity - 1);
}

uint64_t packBrainFloat(double value) {
    const auto bits = std::bit_cast<uint32_t>(static_cast<float>(value));
    return std::isnan(value) ? 0x7FC0 : (bits + 0x7FFF + (bits >> 16 & 1)) >> 16;
}

uint64_t packChannel(double value, ComponentType type, unsigned bits) {
    constexpr double kExtendedUnit = 510;
    constexpr double kExtendedZero = 384;
    const auto unsignedMax = static_cast<double>(ZQV::lowBits(bits));
    const auto signedMax = static_cast<double>(ZQV::lowBits(bits - 1));
    const auto rounded = [](double number) { return static_cast<uint64_t>(std::llround(number)); };
    switch (type) {
        using enum ComponentType;
        case Unorm: return rounded(clampNumber(value, 0, 1) * unsignedMax);
        case Snorm: return rounded(clampNumber(value, -1, 1) * signedMax);
        case Uint: return rounded(std::trunc(clampNumber(value, 0, unsignedMax)));
        case Sint: return rounded(std::trunc(clampNumber(value, -signedMax - 1, signedMax)));
        case ExtendedRange: return rounded(clampNumber(value * kExtendedUnit + kExtendedZero, 0, unsignedMax));
        case BrainFloat: return packBrainFloat(value);
        case Float: break;
    }
    return bits == 32   ? std::bit_cast<uint32_t>(static_cast<float>(value))
           : bits == 16 ? ZQV::floatToHalf(static_cast<float>(value))
                        : packSmallFloat(value, bits);
}

/// Packs three 9-bit fractions with a common exponent.
uint32_t packSharedExponent(StoredChannels channels) {
    constexpr int kFractionBits = 9;
    constexpr int kBias = 15;
    constexpr double kLargest = 65408;
    for (double& value : channels) {
        value = clampNumber(value, 0, kLargest);
    }
    const double largest = std::max({channels[0], channels[1], channels[2], std::ldexp(1.0, -kBias - 1)});
    int exponent = std::ilogb(largest) + 1;
    const auto fraction = [&](double value) {
        return static_cast<uint32_t>(std::lround(std::ldexp(value, kFractionBits - exponent)));
    };
    exponent += fraction(largest) >> kFractionBits;
    return fraction(channels[0]) | fraction(channels[1]) << kFractionBits | fraction(channels[2]) << 2 * kFractionBits |
           static_cast<uint32_t>(exponent + kBias) << 3 * kFractionBits;
}

/// Arranges the colour as the format stores it. Stored channels that shaders don't see are set to 1.
StoredChannels storedChannelsOf(const TextureFormat& format, const NYQClearColor& color) {
    const bool isSRGB = format.gammaEncoding != ZQV::eZQVTextureFormatGammaEncoding::Linear;
    const std::pair<Channel, double> outputs[] = {
        {Channel::A, color.alpha}, {Channel::B, color.blue}, {Channel::G, color.green}, {Channel::R, color.red}};
    StoredChannels stored{1, 1, 1, 1};
    for (const auto& [output, value] : outputs) {
        if (const Channel source = ZQV::selectChannel(format.readSwizzle, output); source >= Channel::R) {
            stored[size_t(source) - size_t(Channel::R)] = isSRGB && output != Channel::A ? encodeSRGB(value) : value;
        }
    }
    return stored;
}

}  // namespace

size_t NYQPackColor(NYQPixelFormat pixelFormat, const NYQClearColor& color, std::span<uint8_t, 16> bytes) {
    const TextureFormat& format = ZQV::formatForPixelFormat(pixelFormat);
    // These are not supported: YUV would need a colour matrix, and PQ and HLG the luminance of white.
    constexpr uint32_t kUnpackable = TextureFormat::kYUV | TextureFormat::kPQ | TextureFormat::kHLG;
    if (!format.isSupported() || format.planeCount != 1 || (format.traits & kUnpackable)) {
        return 0;
    }

    const StoredChannels channels = storedChannelsOf(format, color);
    std::array<uint64_t, 2> pixel{};
    if (format.writeFormat == HardwareFormat::RGB9E5) {
        pixel[0] = packSharedExponent(channels);
    } else if (const std::optional<ChannelWidths> widths = channelWidthsOf(format.writeFormat)) {
        unsigned position = 0;
        for (size_t channel = 0; channel < channels.size() && widths->bits[channel] != 0; ++channel) {
            const unsigned bits = widths->bits[channel];
            const uint64_t value = packChannel(channels[channel], format.writeComponentType, bits);
            position += widths->padding;
            pixel[position / 64] |= (value & ZQV::lowBits(bits)) << position % 64;
            position += bits;
        }
    } else {
        return 0;
    }
    std::memcpy(bytes.data(), pixel.data(), format.bytesPerPixel);
    return format.bytesPerPixel;
}

}  // namespace nyxel
