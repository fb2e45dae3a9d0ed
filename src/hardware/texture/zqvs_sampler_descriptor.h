// The driver's packed description of a sampler, which is the key of the sampler caches, and the hardware word and
// border colour that follow from it.
#pragma once

#include "support/zqvs_bits.h"

#include <nyxel/sampler.h>

namespace ZQV {

struct SamplerDescriptor {
    enum class Compare : uint8_t { None, Never, Less, LessEqual, Greater, GreaterEqual, Equal, NotEqual, Always };

    // The fields of `flags`.
    static constexpr BitField<0, 4> kCompare{};
    static constexpr BitField<5> kMipmapped{};
    static constexpr BitField<6> kMipLinear{};
    static constexpr BitField<7> kMinLinear{};
    static constexpr BitField<8> kMagLinear{};

    // The fields of `state`, which hold the interface's values.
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
    /// A sampler for the driver's own programs: one filter, unnormalised coordinates, no comparison.
    static SamplerDescriptor unnormalized(NYQSamplerMinMagFilter filter = NYQSamplerMinMagFilter::Nearest);
    /// The filter bits of `flags`.
    static uint16_t filterFlags(NYQSamplerMinMagFilter min, NYQSamplerMinMagFilter mag, NYQSamplerMipFilter mip);

    bool hasCustomBorderColor() const { return kBorderColor.get(state) == toUnderlying(NYQSamplerBorderColor::Custom); }

    /// Compares field by field. Floats are compared as numbers, and NaN comes last.
    bool operator<(const SamplerDescriptor& other) const;
};

namespace SamplerStateEncoderGen4 {

/// The hardware sampler word. Levels of detail are stored in steps of 1/64.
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

    /// The sampler word with the quality override that the kernel's notification asks for. 0 asks for none.
    static constexpr uint64_t withQosOverride(uint64_t word, uint32_t notification) {
        constexpr uint32_t kOverridden = 0b111110;
        return kQosOverride.with(word, notification != 0 ? kOverridden : 0);
    }

    uint64_t word;
};

/// A custom border colour as its pixel format stores it; 0 for other border colours.
std::array<uint32_t, 4> encodeBorderColor(const SamplerDescriptor& descriptor);

}  // namespace SamplerStateEncoderGen4
}  // namespace ZQV
