// The bindings behind an argument table of the newer interface: one block with as many buffer addresses, texture
// records, sampler records and attribute strides as the application asked for. Encoders only read it.
#pragma once

#include "bindings/zqvs_user_argument_table.h"

#include <atomic>
#include <memory>

namespace ZQV {

class ConfigurableLayoutUserArgumentTable {
public:
    /// The version of a table that must be taken as changed every time, and what an encoder records when it binds one.
    static constexpr uint64_t kAlwaysChanged = UINT64_MAX;

    // Each is empty for a table without such slots.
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

    uint64_t version() const { return version_.load(std::memory_order_relaxed); }
    /// Takes the contents as they are and returns their version, which the next setter raises.
    uint64_t capture() const {
        captured_.store(true, std::memory_order_relaxed);
        return version();
    }
    /// True, having captured the contents and updated `recorded`, unless they are still those of that version.
    bool captureIfChanged(uint64_t& recorded) const {
        if (recorded == version() && recorded != kAlwaysChanged) {
            return false;
        }
        recorded = capture();
        return true;
    }

private:
    friend class ZQVQ7TFamilyArgumentTable_nyqnext;

    static constexpr SectionSizes kFullLength = [] {
        SectionSizes sizes;
        sizes.fill(UINT32_MAX);
        return sizes;
    }();

    void noteChange() {
        if (captured_.load(std::memory_order_relaxed)) {
            version_.fetch_add(version() != kAlwaysChanged, std::memory_order_relaxed);
            captured_.store(false, std::memory_order_relaxed);
        }
    }

    std::span<GpuAddress> buffers_;
    std::span<TextureArgument> textures_;
    std::span<SamplerArgument> samplers_;
    std::span<uint32_t> attributeStrides_;
    std::unique_ptr<std::byte[]> storage_;
    /// A program may name any slot of its stage, whatever the table holds. A section that is missing altogether is
    /// replaced by one of full length.
    SectionSizes sectionSizes_ = kFullLength;
    ArgumentMask boundTextures_;
    ArgumentMask compressedTextures_;
    std::atomic<uint64_t> version_ = 0;
    mutable std::atomic<bool> captured_ = false;
};

}  // namespace ZQV
