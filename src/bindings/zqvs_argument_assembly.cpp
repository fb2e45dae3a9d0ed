#include "bindings/zqvs_argument_assembly.h"

#include "bindings/zqvs_user_argument_table.h"

namespace ZQV {
namespace {

/// Loads the state of a sampler that a shader declares. The load is atomic: when the kernel-mode driver changes a
/// sampler setting, another thread writes the new setting into the state.
uint64_t loadSamplerWord(const uint8_t& word) {
    return __atomic_load_n(reinterpret_cast<const uint64_t*>(&word), __ATOMIC_RELAXED);
}

}  // namespace

alignas(8) const uint8_t ArgumentSections::kZeros[] = {};

uint32_t ArgumentLayout::textureCount() const {
    constexpr auto kTextures = SectionType::Textures;
    const uint32_t reach = std::max(
        {argument_gatherer.reach(kTextures), buffer_gatherer.reach(kTextures), globalBindings.reach(kTextures)});
    return divideRoundingUp(reach, sizeof(TextureArgument));
}

void ArgumentLayout::assemble(void* block, GpuAddress address, const ArgumentSections& sections) const {
    if (size == 0) {
        return;
    }
    auto* const out = static_cast<uint8_t*>(block);

    for (const SelfAddress& self : selfAddresses) {
        sections.storeAddress(self.entry, address + self.offset);
    }

    argument_gatherer.gatherArguments(out, sections);
    for (const SlotBits& slot : binding_slot_map) {
        uint8_t* word = out + slot.word * sizeof(uint32_t);
        storeUnaligned(word, loadUnaligned<uint32_t>(word) | slot.bits);
    }

    uint8_t* const samplers = out + argument_gatherer.byteSize();
    for (size_t offset = 0; offset < constantSamplers.size(); offset += kConstantSamplerStride) {
        storeUnaligned(samplers + offset, loadSamplerWord(constantSamplers[offset]));
    }

    buffer_gatherer.gatherArguments(out + driverConstantsOffset, sections);
    globalBindings.gatherArguments(out + globalBindingsOffset, sections);
}

}  // namespace ZQV
