/*
 * Converts clear colours between four doubles and the four 32-bit words of a draw buffer format.
 * It also sorts colours into classes by their stored channels, and encodes depths. `clearColorOf`
 * undoes `makeClearWords` only if both get the same format, since the words don't record it.
 */
#include "hardware/texture/zqvs_clear_color.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

namespace ZQV {
namespace {

constexpr bool isSignedInteger(DrawBufferFormat format) {
    using enum DrawBufferFormat;
    return format == Sint8 || format == Sint16 || format == Sint32;
}

template <class Integer>
Integer truncateSaturating(double value) {
    using Limits = std::numeric_limits<Integer>;
    // Must come first: NaN fails both comparisons below, and casting it to an integer is
    // undefined.
    if (std::isnan(value)) {
        return 0;
    }
    // For int64_t, the maximum rounds up to 2^63 as a double, so `>=` is needed to catch a value
    // that no longer fits.
    return value >= static_cast<double>(Limits::max())   ? Limits::max()
           : value <= static_cast<double>(Limits::min()) ? Limits::min()
                                                         : static_cast<Integer>(value);
}

}  // namespace

ClearWords makeClearWords(const ClearColor& color, DrawBufferFormat format) {
    ClearWords words;
    std::ranges::transform(color, words.begin(), [format](double value) {
        // Unsigned formats go through int64_t because int32_t would cap 4294967295 at 2147483647.
        return isSignedInteger(format) ? static_cast<uint32_t>(truncateSaturating<int32_t>(value))
               : isInteger(format)     ? static_cast<uint32_t>(truncateSaturating<int64_t>(value))
                                       : std::bit_cast<uint32_t>(static_cast<float>(value));
    });
    return words;
}

ClearColor clearColorOf(const ClearWords& words, DrawBufferFormat format) {
    ClearColor color;
    std::ranges::transform(words, color.begin(), [format](uint32_t word) {
        return isSignedInteger(format) ? static_cast<double>(static_cast<int32_t>(word))
               : isInteger(format)     ? static_cast<double>(word)
                                       : static_cast<double>(std::bit_cast<float>(word));
    });
    return color;
}

ClearColorClass classifyClearColor(const ClearColor& color, const TextureFormat& format) {
    const auto matches = [&](Channel channel, double wanted) {
        constexpr double kTolerance = 1e-6;
        const bool isStored = selectChannel(format.readSwizzle, channel) >= Channel::R;
        // A channel that isn't stored matches whatever is wanted, while NaN in a stored channel
        // matches nothing.
        return !isStored || std::abs(color[size_t(channel) - size_t(Channel::R)] - wanted) <= kTolerance;
    };
    const auto is = [&](double rgb, double alpha) {
        return matches(Channel::R, rgb) && matches(Channel::G, rgb) && matches(Channel::B, rgb) &&
               matches(Channel::A, alpha);
    };
    using enum ClearColorClass;
    // The first match wins: if alpha isn't stored, black is AllZerosTranslucent and never
    // AllZerosOpaque.
    return is(0, 0)   ? AllZerosTranslucent
           : is(1, 0) ? AllOnesTranslucent
           : is(0, 1) ? AllZerosOpaque
           : is(1, 1) ? AllOnesOpaque
                      : Other;
}

uint32_t depthWordOf(float depth, bool isUnorm16) {
    // The 16-bit form is truncated, so 0.5 gives 32767, and NaN gives 0.
    return isUnorm16 ? truncateSaturating<uint16_t>(depth * float{UINT16_MAX}) : std::bit_cast<uint32_t>(depth);
}

}  // namespace ZQV
