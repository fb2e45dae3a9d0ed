// The samplers that a program declares in its source, as keys of the device's sampler caches.
#pragma once

#include "hardware/texture/zqvs_sampler_descriptor.h"

namespace ZQV {

namespace metadata {
struct ConstantSampler;
}

/// Whether a descriptor has room for all that the reply says.
bool fitsSamplerDescriptor(const metadata::ConstantSampler& sampler);
SamplerDescriptor samplerDescriptorFrom(const metadata::ConstantSampler& sampler);

}  // namespace ZQV
