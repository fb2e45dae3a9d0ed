/*
 * Encodes a sampler's descriptor into a state word and a border color, and writes both to the
 * sampler heap if a slot was obtained. The API object shares ownership of that encoded sampler and
 * takes its label and identifier from it.
 */
#include "device/objects/zqva_sampler.h"

namespace ZQV {

using SamplerStateEncoderGen4::SamplerStateFields;

SamplerGen3::SamplerGen3(Mempool& samplerHeap, const SamplerDescriptor& descriptor, uint32_t qosOverride,
                         uint32_t resourceIndex)
    : descriptor_(descriptor),
      word_(SamplerStateFields::withQosOverride(SamplerStateFields(descriptor).word, qosOverride)),
      borderColor_(SamplerStateEncoderGen4::encodeBorderColor(descriptor)),
      slot_(samplerHeap, 1, resourceIndex) {
    if (slot_) {
        slot_.write(SamplerEntry{word(), borderColor_});
    }
}

// Changes word_ only and does not write the heap's entry again.
void SamplerGen3::setQosOverride(uint32_t notification) {
    word_.store(SamplerStateFields::withQosOverride(word(), notification), std::memory_order_relaxed);
}

ZQVQ7TFamilySampler::ZQVQ7TFamilySampler(NYQDevice& device, std::shared_ptr<SamplerGen3> impl)
    : _impl(std::move(impl)) {
    setDevice(&device);
    if (const std::string& label = _impl->descriptor().label; !label.empty()) {
        setLabel(label);  // Avoided for empty labels, as it takes a lock that all threads share.
    }
}

uint64_t ZQVQ7TFamilySampler::uniqueIdentifier() const {
    // With index 0, the address of the shared implementation serves instead, which is unique while
    // that object lives.
    return _impl->index() != 0 ? _impl->index() : reinterpret_cast<uintptr_t>(_impl.get());
}

}  // namespace ZQV
