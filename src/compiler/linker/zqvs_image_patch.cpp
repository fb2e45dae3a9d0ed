/*
 * Works out the value that a reference to a symbol must hold, and compares it with what a placed
 * image holds there or writes it. patchImage() picks a helper by the kind of place; a range
 * outside its section reaches the helper as a null pointer and counts as no difference. The
 * helpers compare before they write, so Patch::Test tells whether Patch::Write would change the
 * image.
 */
#include "compiler/linker/zqvs_image_patch.h"

#include "hardware/isa/zqvs_flow_instructions.h"
#include "hardware/isa/zqvs_move_instructions.h"

namespace ZQV::DynamicLoader {
namespace {

bool patchLoad(uint8_t* load, uint32_t immediate, Patch patch) {
    if (!load || readImmediate(load) == immediate) {
        return false;
    }
    if (patch == Patch::Write) {
        patchImmediate(load, immediate);
    }
    return true;
}

bool patchCall(uint8_t* bytes, GpuAddress target, Patch patch) {
    using BL = ZQVUvraInstruction_BL_0;
    std::optional<BL> call = bytes ? BL::decode(bytes, BL::kSize) : std::nullopt;
    // A relative call counts as different even if it already reaches the target, because the
    // written form is absolute.
    if (!call || (call->absolute && call->target == target)) {
        return false;
    }
    if (patch == Patch::Write) {
        call->target = target;
        call->absolute = true;
        call->emit(bytes);
    }
    return true;
}

bool patchWord(uint8_t* word, uint64_t value, Patch patch) {
    if (!word || loadUnaligned<uint64_t>(word) == value) {
        return false;
    }
    if (patch == Patch::Write) {
        storeUnaligned(word, value);
    }
    return true;
}

}  // namespace

uint64_t referenceTo(const RelocationRule& rule, uint64_t value, GpuAddress address) {
    const uint64_t whole = rule.source == RelocationRule::Source::SymbolValue ? value : address;
    // The high part of 0x1234567890 is 0x12. Otherwise all 64 bits are returned, and patchImage()
    // cuts them to 32 for an immediate.
    return rule.part == RelocationRule::Part::High ? whole >> 32 : whole;
}

bool patchImage(const ImageSections& sections, RelocationRule::Place place, uint32_t offset, uint64_t value,
                Patch patch) {
    using LDIMM = ZQVUvraInstruction_LDIMM;
    using BL = ZQVUvraInstruction_BL_0;
    switch (place) {
        case RelocationRule::Place::Immediate:
            return patchLoad(sections.code.at(offset, LDIMM::kPatchableSize), static_cast<uint32_t>(value), patch);
        case RelocationRule::Place::Call: return patchCall(sections.code.at(offset, BL::kSize), value, patch);
        case RelocationRule::Place::DataWord: return patchWord(sections.data.at(offset, sizeof value), value, patch);
        default: return false;
    }
}

}  // namespace ZQV::DynamicLoader
