// SamplerDescriptor, the key of the driver's sampler caches, and its encoding for the hardware.
#pragma once

#include "support/zqvs_bits.h"

#include <nyxel/sampler.h>

namespace ZQV {

struct SamplerDescriptor {
    enum class Compare : uint8_t { None, Never, Less, LessEqual, Greater, GreaterEqual, Equal, NotEqual, Always };

    // Bit fields of SamplerDescriptor::flags.
    static constexpr BitField<0, 4> kCompare{};
    static constexpr BitField<5> kMipmapped{};
    static constexpr BitField<6> kMipLinear{};
    static constexpr BitField<7> kMinLinear{};
    static constexpr BitField<8> kMagLinear{};

    // Bit fields of SamplerDescriptor::state. Their values are those of NYQSamplerDescriptor.
    static constexpr BitField<0, 5> kMaxAnisotropy{};
    static constexpr BitField<5, 3> kAddressS{};
    static constexpr BitField<8, 3> kAddressT{};
    static constexpr BitField<11, 3> kAddressR{};
    static constexpr BitField<14> kNormalized{};
    static constexpr BitField<15> kLodAverage{};
    static constexpr BitField<16, 2> kMinFilter{};
    static constexpr BitField<18, 2> kMagFilter{};
    static constexpr BitField<20> kArgumentBuffers{};
    static constexpr BitField<21, 2> kBorderColor{};
    static constexpr BitField<24> kForceSeams{};
    static constexpr BitField<25, 2> kReductionMode{};

    uint16_t flags = 0;
    uint32_t state = 0;
    float lodMinClamp = 0;
    float lodMaxClamp = 0;
    float lodBias = 0;
    std::array<uint32_t, 4> borderColorValues{};  ///< This and `pixelFormat` are only set for a custom border colour.
    NYQPixelFormat pixelFormat = NYQPixelFormat::Invalid;
    std::string label{};

    static SamplerDescriptor from(const NYQSamplerDescriptor& descriptor);
    /// A sampler for the driver's own programs, with unnormalised coordinates, and without mipmaps or comparison.
    static SamplerDescriptor unnormalized(NYQSamplerMinMagFilter filter = NYQSamplerMinMagFilter::Nearest);
    static uint16_t filterFlags(NYQSamplerMinMagFilter min, NYQSamplerMinMagFilter mag, NYQSamplerMipFilter mip);

    bool hasCustomBorderColor() const { return kBorderColor.get(state) == toUnderlying(NYQSamplerBorderColor::Custom); }

    /// The order of keys in sampler caches. In float members, -0 equals 0, and NaN comes after all numbers.
    bool operator<(const SamplerDescriptor& other) const;
};

namespace SamplerStateEncoderGen4 {

/// Encodes a sampler as the 64-bit word that the hardware reads. Levels of detail are in steps of 1/64.
struct SamplerStateFields {
    static constexpr BitField<0, 10> kLodMin{};
    static constexpr BitField<10, 10> kLodMax{};
    static constexpr BitField<20, 3> kAnisotropyLog2{};
    static constexpr BitField<23, 2> kMagFilter{};
    static constexpr BitField<25, 2> kMinFilter{};
    static constexpr BitField<27, 2> kMipFilter{};
    static constexpr BitField<29, 3> kAddressS{};
    static constexpr BitField<32, 3> kAddressT{};
    static constexpr BitField<35, 3> kAddressR{};
    static constexpr BitField<38> kUnnormalized{};
    static constexpr BitField<39, 3> kCompare{};
    static constexpr BitField<42> kCompareEnabled{};
    static constexpr BitField<43, 11> kLodBias{};
    static constexpr BitField<54, 6> kQosOverride{};
    static constexpr BitField<61, 2> kBorderColor{};
    static constexpr BitField<63> kForceSeams{};

    explicit SamplerStateFields(const SamplerDescriptor& descriptor);

    /// Turns the sampler's quality-of-service override off if `notification` is 0, and otherwise on. The kernel-mode
    /// driver sends one `notification` for all samplers. What the override does is unknown.
    static constexpr uint64_t withQosOverride(uint64_t word, uint32_t notification) {
        constexpr uint32_t kOverridden = 0b111110;
        return kQosOverride.with(word, notification != 0 ? kOverridden : 0);
    }

    uint64_t word;
};

/// The sampler's custom border colour, encoded in its `pixelFormat`. All 0 if the border colour isn't custom.
std::array<uint32_t, 4> encodeBorderColor(const SamplerDescriptor& descriptor);

}  // namespace SamplerStateEncoderGen4
}  // namespace ZQV
