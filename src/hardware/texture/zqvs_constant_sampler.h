// Conversion of the samplers that a program declares in its source to the keys of the device's sampler caches.
#pragma once

#include "hardware/texture/zqvs_sampler_descriptor.h"

namespace ZQV {

namespace metadata {
struct ConstantSampler;
}

bool fitsSamplerDescriptor(const metadata::ConstantSampler& sampler);
SamplerDescriptor samplerDescriptorFrom(const metadata::ConstantSampler& sampler);

}  // namespace ZQV
