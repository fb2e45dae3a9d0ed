/*
 * Packs the codes of a sampler from a program's metadata into the flag and state words of a
 * descriptor; the packing itself checks no range, so `fitsSamplerDescriptor` must return true
 * first.
 */
#include "hardware/texture/zqvs_constant_sampler.h"

#include "hardware/zqvs_reply_metadata.h"

namespace ZQV {

// One code that is too large for its field is enough for a false result.
bool fitsSamplerDescriptor(const metadata::ConstantSampler& sampler) {
    using D = SamplerDescriptor;
    return D::kCompare.fits(sampler.compare_code()) && D::kMaxAnisotropy.fits(sampler.max_anisotropy()) &&
           D::kAddressS.fits(sampler.s_address_mode()) && D::kAddressT.fits(sampler.t_address_mode()) &&
           D::kAddressR.fits(sampler.r_address_mode()) && D::kMinFilter.fits(sampler.min_filter()) &&
           D::kMagFilter.fits(sampler.mag_filter()) && D::kBorderColor.fits(sampler.border_color()) &&
           D::kReductionMode.fits(sampler.reduction_mode());
}

SamplerDescriptor samplerDescriptorFrom(const metadata::ConstantSampler& sampler) {
    using D = SamplerDescriptor;
    D descriptor;
    // The min and mag filters go into both words: through `filterFlags` into `flags`, and as
    // fields of their own into `state`.
    descriptor.flags =
        D::kCompare(sampler.compare_code()) |
        D::filterFlags(NYQSamplerMinMagFilter(sampler.min_filter()), NYQSamplerMinMagFilter(sampler.mag_filter()),
                       NYQSamplerMipFilter(sampler.mip_filter()));
    descriptor.state = D::kMaxAnisotropy(sampler.max_anisotropy()) | D::kAddressS(sampler.s_address_mode()) |
                       D::kAddressT(sampler.t_address_mode()) | D::kAddressR(sampler.r_address_mode()) |
                       D::kNormalized(sampler.normalized_coordinates()) | D::kMinFilter(sampler.min_filter()) |
                       D::kMagFilter(sampler.mag_filter()) | D::kBorderColor(sampler.border_color()) |
                       D::kReductionMode(sampler.reduction_mode());
    // The LOD values are copied as they are, and `fitsSamplerDescriptor` doesn't look at them.
    descriptor.lodMinClamp = sampler.lod_min_clamp();
    descriptor.lodMaxClamp = sampler.lod_max_clamp();
    descriptor.lodBias = sampler.lod_bias();
    return descriptor;
}

}  // namespace ZQV
