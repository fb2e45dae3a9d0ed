// The contents of an NYQ4ArgumentTable. Several encoders can read them at a time.
#pragma once

#include "bindings/zqvs_user_argument_table.h"

#include <atomic>
#include <memory>

namespace ZQV {

/// When each buffer, texture or sampler slot of an argument table last changed, as the table's version at that time.
struct SlotVersions {
    void note(uint32_t slot, uint64_t version) {
        ofSlots[slot] = version;
        latest.store(version, std::memory_order_relaxed);
    }
    bool anySince(uint64_t version) const { return latest.load(std::memory_order_relaxed) > version; }
    /// Reads only the versions of `slots`, as another thread may be setting other slots.
    ArgumentMask changedSince(uint64_t version, const ArgumentMask& slots) const {
        ArgumentMask changed;
        for (const uint32_t slot : slots) {
            if (slot < ofSlots.size() && ofSlots[slot] > version) {
                changed.set(slot);
            }
        }
        return changed;
    }

    std::span<uint64_t> ofSlots;
    std::atomic<uint64_t> latest = 0;
};

class ConfigurableLayoutUserArgumentTable {
public:
    std::span<const GpuAddress> buffers() const { return buffers_; }
    std::span<const TextureArgument> textures() const { return textures_; }
    std::span<const SamplerArgument> samplers() const { return samplers_; }
    std::span<const uint32_t> attributeStrides() const { return attributeStrides_; }
    size_t storageBytes() const {
        return buffers_.size_bytes() + textures_.size_bytes() + samplers_.size_bytes() + attributeStrides_.size_bytes();
    }

    ArgumentMask boundTextures() const { return boundTextures_; }
    ArgumentMask compressedTextures() const { return compressedTextures_; }

    ArgumentSections sections(void* driverTable) const {
        return ArgumentSections::configurableLayout(driverTable, buffers_.data(), textures_.data(), samplers_.data(),
                                                    attributeStrides_.data(), &sectionSizes_);
    }

    /// Rises whenever one of the argument table's slots changes.
    uint64_t version() const { return version_.load(std::memory_order_relaxed); }
    /// A new attribute stride counts as a change of its buffer slot.
    const SlotVersions& bufferVersions() const { return bufferVersions_; }
    const SlotVersions& textureVersions() const { return textureVersions_; }
    const SlotVersions& samplerVersions() const { return samplerVersions_; }

private:
    friend class ZQVQ7TFamilyArgumentTable_nyqnext;

    static constexpr SectionSizes kFullLength = [] {
        SectionSizes sizes;
        sizes.fill(UINT32_MAX);
        return sizes;
    }();

    void noteChange(SlotVersions& section, uint32_t slot) {
        const uint64_t version = this->version() + 1;
        section.note(slot, version);
        version_.store(version, std::memory_order_relaxed);
    }

    std::span<GpuAddress> buffers_;
    std::span<TextureArgument> textures_;
    std::span<SamplerArgument> samplers_;
    std::span<uint32_t> attributeStrides_;
    std::unique_ptr<std::byte[]> storage_;
    /// The size of each section in bytes, indexed by SectionType. A section without slots keeps UINT32_MAX: in its
    /// place, programs read a block of zeros that is long enough for all slots.
    SectionSizes sectionSizes_ = kFullLength;
    ArgumentMask boundTextures_;
    ArgumentMask compressedTextures_;
    std::atomic<uint64_t> version_ = 0;
    SlotVersions bufferVersions_;
    SlotVersions textureVersions_;
    SlotVersions samplerVersions_;
};

}  // namespace ZQV
