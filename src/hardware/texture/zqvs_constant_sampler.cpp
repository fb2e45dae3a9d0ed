#include "hardware/texture/zqvs_constant_sampler.h"

#include "hardware/zqvs_reply_metadata.h"

namespace ZQV {

SamplerDescriptor samplerDescriptorFrom(const metadata::ConstantSampler& sampler) {
    using D = SamplerDescriptor;
    D descriptor;
    descriptor.flags =
        D::kCompare.low(sampler.compare_code()) |
        D::filterFlags(NYQSamplerMinMagFilter(sampler.min_filter()), NYQSamplerMinMagFilter(sampler.mag_filter()),
                       NYQSamplerMipFilter(sampler.mip_filter()));
    descriptor.state = D::kMaxAnisotropy.low(sampler.max_anisotropy()) | D::kAddressS.low(sampler.s_address_mode()) |
                       D::kAddressT.low(sampler.t_address_mode()) | D::kAddressR.low(sampler.r_address_mode()) |
                       D::kNormalized(sampler.normalized_coordinates()) | D::kMinFilter(sampler.min_filter()) |
                       D::kMagFilter(sampler.mag_filter()) | D::kBorderColor(sampler.border_color()) |
                       D::kReductionMode(sampler.reduction_mode());
    descriptor.lodMinClamp = sampler.lod_min_clamp();
    descriptor.lodMaxClamp = sampler.lod_max_clamp();
    descriptor.lodBias = sampler.lod_bias();
    return descriptor;
}

}  // namespace ZQV
