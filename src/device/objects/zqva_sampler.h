// A sampler: its hardware word, its border colour, and its slot in the device's sampler heap.
#pragma once

#include "hardware/texture/zqvs_sampler_descriptor.h"
#include "memory/zqva_mempool.h"

namespace ZQV {

struct SamplerEntry {
    uint64_t word;
    std::array<uint32_t, 4> borderColor;
};

class SamplerGen3 {
public:
    /// A `resourceIndex` of 0 takes any free slot.
    SamplerGen3(Mempool& samplerHeap, const SamplerDescriptor& descriptor, uint32_t qosOverride,
                uint32_t resourceIndex = 0);

    const SamplerDescriptor& descriptor() const { return descriptor_; }
    uint64_t word() const { return word_.load(std::memory_order_relaxed); }
    const std::array<uint32_t, 4>& borderColor() const { return borderColor_; }
    /// The slot in the sampler heap, or 0 if the heap was full.
    uint32_t index() const { return slot_.first(); }

    /// Sets the quality-of-service override in word(): off if the kernel-mode driver's `notification` is 0, otherwise
    /// on. What the override does is unknown. The copy of the word in the sampler heap does not change.
    void setQosOverride(uint32_t notification);

private:
    const SamplerDescriptor descriptor_;
    std::atomic<uint64_t> word_;
    const std::array<uint32_t, 4> borderColor_;
    const Mempool::RangeAllocation slot_;
};

class ZQVQ7TFamilySampler final : public NYQSamplerState {
public:
    ZQVQ7TFamilySampler(NYQDevice& device, std::shared_ptr<SamplerGen3> impl);

    static const SamplerGen3& implOf(const NYQSamplerState& sampler) {
        return *static_cast<const ZQVQ7TFamilySampler&>(sampler)._impl;
    }

    uint64_t gpuResourceID() const override { return _impl->index(); }
    uint64_t resourceIndex() const override { return _impl->index(); }
    uint64_t uniqueIdentifier() const override;

private:
    const std::shared_ptr<SamplerGen3> _impl;
};

}  // namespace ZQV
