/*
 * Finds a driver constant in a program's row and turns its description into one table offset for
 * each word. findConstant() makes the choice, and offsetForConstantType() applies slot, step and
 * sample count to the result.
 */
#include "programs/arguments/zqvs_program_row.h"

#include "compiler/remap/zqvs_binding_remap.h"

namespace ZQV {
namespace {

/// No indirect command has this many argument slots. Only a damaged program names a higher slot, which is ignored.
constexpr uint32_t kMostSlots = 4096;

}  // namespace

ProgramType ProgramRow::remapType() const {
    switch (type) {
        case ProgramVariantType::Fragment: return ProgramType::Fragment;
        case ProgramVariantType::Object: return ProgramType::Object;
        case ProgramVariantType::Mesh: return ProgramType::Mesh;
        case ProgramVariantType::Compute: return ProgramType::Compute;
        case ProgramVariantType::Intersection: return ProgramType::Intersection;
        default: return ProgramType::Vertex;
    }
}

// The program's own list is searched first, which is what gives it precedence. The result points
// into the row's tables and is null if neither list has the kind.
const DriverConstant* ProgramRow::findConstant(ConstantKind kind) const {
    for (const std::span<const DriverConstant> list : {constants, sharedConstants}) {
        for (const DriverConstant& constant : list) {
            if (constant.kind == kind || mapsOnlyFirstConstant) {
                return &constant;
            }
        }
    }
    return nullptr;
}

void ProgramRow::offsetForConstantType(std::span<uint32_t> words, uint32_t index, ConstantKind kind, uint32_t slot,
                                       ConstantMapping mapping, uint32_t sampleCount) const {
    const DriverConstant* constant = findConstant(kind);
    if (!constant) {
        return;
    }
    const bool describesBinding = constant->slotIsBindingWord && (isTextureConstant(kind) || isSamplerConstant(kind));
    if (describesBinding && BindingWord::isInArgumentBuffer(slot)) {
        return;
    }

    const bool direct = mapping == ConstantMapping::Direct;
    const uint32_t offsetMask = direct ? DriverArgumentOffset::kOffset.max : DriverEIOffset::kWord.max;
    // Without an offset of its own, indirect execution takes just the offset field of `first`,
    // without the bits above it.
    uint32_t first =
        direct ? constant->first : constant->indirectFirst.value_or(DriverArgumentOffset::kOffset.get(constant->first));
    const uint32_t place = constant->slotIsBindingWord ? BindingWord::kIndex.get(slot) : slot;
    uint32_t distance = constant->slotFactor * place;
    if (const std::optional<uint32_t> replaced = constant->special ? constant->special(slot, mapping) : std::nullopt) {
        first = *replaced;
        // The special offset already accounts for the slot, so the slot's distance must not be
        // added again.
        distance = 0;
    } else if (!direct && constant->slotFactor != 0 && place >= kMostSlots) {
        return;
    }

    const uint32_t count = constant->count == DriverConstant::kPerSample ? 2 * sampleCount : constant->count;
    for (size_t word = index; word < words.size() && word - index < count; ++word) {
        // The bits outside the mask come from `first` unchanged, and the sum stays within the
        // offset field. With `first` at offset 10, a slot factor of 4, slot 3 and a step of 2, the
        // words get offsets 22, 24 and so on.
        words[word] = (first & ~offsetMask) | ((first + distance) & offsetMask);
        distance += constant->step;
    }
}

}  // namespace ZQV
