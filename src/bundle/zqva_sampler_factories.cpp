#include "bundle/zqva_device.h"

namespace ZQV {
namespace {

Usage usageOf(NYQSamplerAddressMode mode) {
    switch (mode) {
        case NYQSamplerAddressMode::ClampToEdge: return Usage::AddressModeClampToEdge;
        case NYQSamplerAddressMode::Repeat: return Usage::AddressModeRepeat;
        case NYQSamplerAddressMode::MirrorRepeat: return Usage::AddressMirroredRepeat;
        case NYQSamplerAddressMode::ClampToZero: return Usage::AddressClampToZero;
        default: return Usage::Unreported;
    }
}

UsageWords usageOf(const NYQSamplerDescriptor& sampler) {
    const auto when = [](bool used, Usage usage) { return used ? usage : Usage::Unreported; };
    return {when(sampler.lodAverage, Usage::LODAverage),
            when(sampler.lodMinClamp != 0 || sampler.lodMaxClamp != std::numeric_limits<float>::max(), Usage::LODClamp),
            when(sampler.maxAnisotropy != 1, Usage::SamplerAniso),
            sampler.normalizedCoordinates ? Usage::SamplerNormalized : Usage::SamplerNonNormalized,
            when(sampler.reductionMode != NYQSamplerReductionMode::WeightedAverage, Usage::SamplerReductionMode),
            when(sampler.lodBias != 0, Usage::LODBias),
            usageOf(sampler.sAddressMode),
            usageOf(sampler.tAddressMode),
            usageOf(sampler.rAddressMode)};
}

}  // namespace

Ref<NYQSamplerState> ZQVQ7TFamilyDevice::newSamplerStateWithDescriptor(const NYQSamplerDescriptor& descriptor) {
    if (_telemetry.isCapturing()) {
        _telemetry.merge(usageOf(descriptor));
    }
    return core().samplers.findOrCreateSampler(SamplerDescriptor::from(descriptor), descriptor.resourceIndex);
}

}  // namespace ZQV
