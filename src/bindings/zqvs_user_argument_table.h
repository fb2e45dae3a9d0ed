// The table in which an encoder keeps what the application has bound to a stage, and the table's records.
#pragma once

#include "bindings/zqvs_argument_assembly.h"
#include "device/zqvs_device.h"
#include "hardware/shader/zqvs_argument_mask.h"
#include "hardware/shader/zqvs_buffer_slots.h"
#include "texture/zqvs_texture.h"

namespace ZQV {

struct TextureArgument {
    TextureBindState state;
    uint32_t heapSlot;
    uint32_t resourceID;  ///< The kernel-mode driver's ID of the texture's memory. 0 in an NYQ4ArgumentTable.
    uint64_t identifier;  ///< 0 for an empty slot.
    TextureWords readDescriptor;
    TextureWords writeDescriptor;

    static TextureArgument of(const Texture& texture) {
        return {texture.bindState,          texture.uniqueIdentifier(), texture.resourceID,
                texture.uniqueIdentifier(), texture.readDescriptor,     texture.writeDescriptor};
    }
    static TextureArgument none(const Device& device) {
        return {{}, 0, 0, 0, device.nullTexture.readDescriptor, device.nullTexture.writeDescriptor};
    }
};
static_assert(offsetof(TextureArgument, readDescriptor) == 64 && sizeof(TextureArgument) == 128);

struct SamplerArgument {
    uint64_t handle;
    uint64_t word;
    std::array<uint32_t, 4> borderColor;  ///< Only valid if `word` asks for a custom colour.

    /// Stores the sampler's state, or empties the slot if `sampler` is null.
    void set(const SamplerGen3* sampler) {
        word = sampler ? sampler->word() : 0;
        handle = sampler && sampler->index() != 0 ? sampler->index() : reinterpret_cast<uintptr_t>(sampler);
        using SamplerStateEncoderGen4::SamplerStateFields;
        if (SamplerStateFields::kBorderColor.get(word) == SamplerStateFields::kBorderColor.max) {
            borderColor = sampler->borderColor();
        }
    }
};
static_assert(sizeof(SamplerArgument) == 32);

struct FixedArgumentTable {
    static constexpr uint32_t kTextures = 128;
    static constexpr uint32_t kSamplers = 16;

    /// The bounds against which a program checks its accesses to a buffer.
    struct Bounds {
        uint32_t length;
        uint32_t baseDiv256;
    };

    FixedArgumentTable() {}

    void setBounds(uint32_t slot, GpuAddress base, uint64_t length) {
        lengths[slot] = saturate<uint32_t>(length);
        bounds[slot] = {lengths[slot], static_cast<uint32_t>(base / 256)};  // Programs compare only the low 32 bits.
    }

    std::array<GpuAddress, kUserTableBuffers> buffers{};
    std::array<uint64_t, kUserTableBuffers> reserved248{};
    union {
        TextureArgument textures[kTextures];  ///< Not initialised, as most slots are never read.
    };
    std::array<SamplerArgument, kSamplers> samplers{};
    std::array<uint32_t, kUserTableBuffers> attributeStrides{};
    std::array<uint32_t, kUserTableBuffers> lengths{};
    std::array<Bounds, kUserTableBuffers> bounds{};
};
static_assert(offsetof(FixedArgumentTable, textures) == 496 && offsetof(FixedArgumentTable, samplers) == 16880);
static_assert(offsetof(FixedArgumentTable, attributeStrides) == 17392 && offsetof(FixedArgumentTable, bounds) == 17640);
static_assert(sizeof(FixedArgumentTable) == FixedLayoutSections::kTableBytes);

}  // namespace ZQV
