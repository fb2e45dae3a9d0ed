/*
 * Packs an API sampler descriptor into a compact key, orders such keys for the caches, and encodes
 * a key as the hardware's sampler word. The key keeps the API's values for filters and address
 * modes, and the encoder translates them through small tables. Comparison functions are translated
 * twice: to Compare when the key is made, and to the hardware's code when it is encoded.
 */
#include "hardware/texture/zqvs_sampler_descriptor.h"

#include "support/zqvs_math.h"

#include <algorithm>
#include <cmath>
#include <tuple>

namespace ZQV {
namespace {

using Compare = SamplerDescriptor::Compare;
using Filter = NYQSamplerMinMagFilter;

/// Indexed by NYQCompareFunction.
constexpr std::array kCompareCodes{Compare::Never,   Compare::Less,     Compare::Equal,        Compare::LessEqual,
                                   Compare::Greater, Compare::NotEqual, Compare::GreaterEqual, Compare::Always};

// A value beyond the table becomes None, which is encoded with the comparison disabled.
Compare compareCode(NYQCompareFunction function) {
    return toUnderlying(function) < kCompareCodes.size() ? kCompareCodes[toUnderlying(function)] : Compare::None;
}

// Recovers the mip filter from the two bits that filterFlags sets. kMipLinear counts only if
// kMipmapped is set.
NYQSamplerMipFilter mipFilter(uint16_t flags) {
    if (!SamplerDescriptor::kMipmapped.get(flags)) {
        return NYQSamplerMipFilter::NotMipmapped;
    }
    return SamplerDescriptor::kMipLinear.get(flags) ? NYQSamplerMipFilter::Linear : NYQSamplerMipFilter::Nearest;
}

// Makes a float usable in an ordering. A raw NaN compares false with every number, so it would
// seem equivalent to all of them and break the strict weak ordering that sorted containers need.
// Here all NaNs become {true, 0}, which are equal to each other.
std::pair<bool, float> ordered(float value) {
    return {std::isnan(value), std::isnan(value) ? 0.0f : value};
}

// Clamps before the cast, because converting a float that is out of range to an integer is
// undefined. With limits of 0 and 896, a level of 2.5 gives 160, and infinity gives 896.
int32_t lodSteps(float lod, float lowest, float highest) {
    constexpr float kStepsPerLevel = 64;
    return std::isnan(lod) ? 0 : static_cast<int32_t>(std::clamp(lod * kStepsPerLevel, lowest, highest));
}

uint32_t hardwareFilter(Filter filter) {
    return filter <= Filter::Bicubic ? toUnderlying(filter) : 0;
}

// `mode` indexes the table unchecked, so it must be below 8, which the 3-bit address fields
// ensure. With unnormalised coordinates, both repeating modes fall back to kEdge.
uint32_t hardwareAddressMode(uint32_t mode, bool normalized) {
    enum Mode : uint8_t { kEdge, kRepeat, kMirrorRepeat, kBorder, kHalfBorder, kMirrorEdge };
    constexpr Mode kModes[] = {kEdge, kMirrorEdge, kRepeat, kMirrorRepeat, kBorder, kBorder, kHalfBorder, kHalfBorder};
    const bool repeats = kModes[mode] == kRepeat || kModes[mode] == kMirrorRepeat;
    return repeats && !normalized ? kEdge : kModes[mode];
}

// Indexed by SamplerDescriptor::Compare, so the order of this table must follow that enum. None
// gives kAlways.
uint32_t hardwareCompare(uint32_t code) {
    enum Test : uint8_t { kLessEqual, kGreaterEqual, kLess, kGreater, kEqual, kNotEqual, kAlways, kNever };
    constexpr Test kTests[] = {kAlways,       kNever, kLess,     kLessEqual, kGreater,
                               kGreaterEqual, kEqual, kNotEqual, kAlways,    kNever};
    return code < std::size(kTests) ? kTests[code] : kAlways;
}

}  // namespace

// Bicubic sets neither linear bit. The exact filters are kept in `state`, from which the encoder
// reads them.
uint16_t SamplerDescriptor::filterFlags(Filter min, Filter mag, NYQSamplerMipFilter mip) {
    return static_cast<uint16_t>(kMipmapped(mip != NYQSamplerMipFilter::NotMipmapped) |
                                 kMipLinear(mip == NYQSamplerMipFilter::Linear) | kMinLinear(min == Filter::Linear) |
                                 kMagLinear(mag == Filter::Linear));
}

SamplerDescriptor SamplerDescriptor::from(const NYQSamplerDescriptor& d) {
    SamplerDescriptor key{
        .lodMinClamp = d.lodMinClamp, .lodMaxClamp = d.lodMaxClamp, .lodBias = d.lodBias, .label = d.label};
    key.flags = kCompare.with(filterFlags(d.minFilter, d.magFilter, d.mipFilter), compareCode(d.compareFunction));
    // Some of these fields, such as kLodAverage and kReductionMode, don't reach the hardware word
    // but still keep otherwise equal samplers apart as keys.
    key.state = kMaxAnisotropy(std::min(d.maxAnisotropy, kMaxAnisotropy.max)) | kAddressS(d.sAddressMode) |
                kAddressT(d.tAddressMode) | kAddressR(d.rAddressMode) | kNormalized(d.normalizedCoordinates) |
                kLodAverage(d.lodAverage) | kMinFilter(d.minFilter) | kMagFilter(d.magFilter) |
                kArgumentBuffers(d.supportArgumentBuffers) | kBorderColor(d.borderColor) |
                kForceSeams(d.forceSeamsOnCubemapFiltering) | kReductionMode(d.reductionMode);
    // Needs `state` to be set already. Copying these only for a custom colour keeps unused values
    // in the descriptor from making equal samplers differ.
    if (key.hasCustomBorderColor()) {
        key.borderColorValues = d.customBorderColorValue;
        key.pixelFormat = d.pixelFormat;
    }
    return key;
}

SamplerDescriptor SamplerDescriptor::unnormalized(Filter filter) {
    return {.flags = filterFlags(filter, filter, NYQSamplerMipFilter::NotMipmapped),
            .state = kMaxAnisotropy(1) | kMinFilter(filter) | kMagFilter(filter),
            .lodMaxClamp = std::numeric_limits<float>::max()};
}

// The tuples hold a view of each label, which stays valid because both descriptors outlive the
// comparison.
bool SamplerDescriptor::operator<(const SamplerDescriptor& other) const {
    const auto fields = [](const SamplerDescriptor& d) {
        return std::tuple(d.flags, d.state, ordered(d.lodMinClamp), ordered(d.lodMaxClamp), ordered(d.lodBias),
                          d.borderColorValues, d.pixelFormat, std::string_view(d.label));
    };
    return fields(*this) < fields(other);
}

SamplerStateEncoderGen4::SamplerStateFields::SamplerStateFields(const SamplerDescriptor& d) {
    using D = SamplerDescriptor;
    constexpr float kHighestLod = 14 * 64;
    constexpr float kBiasLimit = 16 * 64;
    const bool normalized = D::kNormalized.get<bool>(d.state);
    Filter min = D::kMinFilter.get<Filter>(d.state);
    Filter mag = D::kMagFilter.get<Filter>(d.state);
    // If either filter is bicubic, both are encoded as bicubic.
    if (min == Filter::Bicubic || mag == Filter::Bicubic) {
        min = mag = Filter::Bicubic;
    }

    // The lower LOD limit is never encoded above the upper one: limits of 5 and 2 both become 2 *
    // 64 = 128.
    word = kLodMin(lodSteps(std::min(d.lodMinClamp, d.lodMaxClamp), 0, kHighestLod)) |
           kLodMax(lodSteps(d.lodMaxClamp, 0, kHighestLod)) |
           kLodBias(lodSteps(d.lodBias, -kBiasLimit, kBiasLimit - 1)) | kMagFilter(hardwareFilter(mag)) |
           kMinFilter(hardwareFilter(min)) | kAddressS(hardwareAddressMode(D::kAddressS.get(d.state), normalized)) |
           kAddressT(hardwareAddressMode(D::kAddressT.get(d.state), normalized)) |
           kAddressR(hardwareAddressMode(D::kAddressR.get(d.state), normalized)) | kUnnormalized(!normalized) |
           kCompare(hardwareCompare(D::kCompare.get(d.flags))) | kCompareEnabled(D::kCompare.get<bool>(d.flags)) |
           kBorderColor(D::kBorderColor.get(d.state)) | kForceSeams(D::kForceSeams.get(d.state));
    // Without normalised coordinates, the anisotropy and mip filter fields stay 0. An anisotropy
    // of 16 is encoded as 4, and 3 is rounded up to 2.
    if (normalized) {
        word |= kAnisotropyLog2(ceilLog2(D::kMaxAnisotropy.get(d.state))) | kMipFilter(mipFilter(d.flags));
    }
}

}  // namespace ZQV
