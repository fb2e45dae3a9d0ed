/*
 * Sorts what a program uses into groups of argument masks, from the metadata in the compiler's
 * reply and from the binding remap. Plain bindings go to `direct`, and most driver constants that
 * describe a binding go to `loaded`. Whatever enters either group as a buffer, texture or sampler
 * also enters `used`. What the remap adds for its own needs stays in separate groups.
 */
#include "programs/arguments/zqvs_argument_groups.h"

#include "compiler/remap/zqvs_binding_remap.h"
#include "hardware/zqvs_reply_metadata.h"
#include "programs/arguments/zqvs_program_row.h"

namespace ZQV {
namespace {

using metadata::items;
using MaskOfSet = ArgumentMask ArgumentSet::*;

class GroupCollector {
public:
    explicit GroupCollector(const ProgramRow& row) : row_(row) {}

    void addBindings(const metadata::ProgramInfo& program) {
        for (const metadata::Binding* texture : items(program.textures())) {
            add(groups.direct, &ArgumentSet::textures, texture->slot(), row_.impliedByTextures);
        }
        for (const metadata::Binding* sampler : items(program.samplers())) {
            add(groups.direct, &ArgumentSet::samplers, sampler->slot(), row_.impliedBySamplers);
        }
        for (const metadata::Binding* buffer : items(program.buffers())) {
            const uint32_t word = buffer->slot();
            // Slots at which the driver binds its own parts of the argument block are left out.
            // The test looks at plain slots only, because the index of an argument buffer's member
            // is no bind point.
            if (BindingWord::isInArgumentBuffer(word) || !row_.isUntracked(BindingWord::kIndex.get(word))) {
                add(groups.direct, &ArgumentSet::buffers, word);
            }
        }
    }

    void addDriverConstant(const metadata::Binding& constant) {
        const uint32_t word = constant.slot();
        const auto kind = static_cast<ConstantKind>(constant.kind());
        const DriverConstant* supplied = row_.findConstant(kind);
        // Such a constant depends on render state and not on a binding, so it sets a render-state
        // bit and leaves the `used` masks alone.
        if (supplied && supplied->changedBy) {
            groups.loaded.renderState.set(toUnderlying(*supplied->changedBy));
        } else if (kind == ConstantKind::BufferSizeLow || kind == ConstantKind::BufferSizeHigh) {
            add(groups.loaded, &ArgumentSet::buffers, BindingWord::kIndex.get(word));
        } else if (kind == ConstantKind::BufferUse) {
            add(groups.direct, &ArgumentSet::buffers, BindingWord::kIndex.get(word));
        } else if (isTextureConstant(kind) && !BindingWord::isConstant(word)) {
            // A word that isConstant() accepts names no argument slot, so it is skipped. A texture
            // in an argument buffer ends up as that buffer in `used`.
            add(groups.loaded, &ArgumentSet::textures, word);
        } else if (isSamplerConstant(kind) && !BindingWord::isConstant(word)) {
            add(groups.loaded, &ArgumentSet::samplers, word);
        }
    }

    ArgumentGroups groups;

private:
    /// Adds the binding that `word` encodes. For a member of an argument buffer, adds that buffer instead, and also
    /// `impliedBuffers`: the driver's buffers, such as texture tables, that a program needs to use the member.
    void add(ArgumentSet& group, MaskOfSet kind, uint32_t word, uint64_t impliedBuffers = 0) {
        if (BindingWord::isInArgumentBuffer(word)) {
            // For a member, the word's class field holds the slot of the argument buffer. The
            // member's own index must not reach the masks, where it would mark an unrelated slot.
            groups.used.buffers.set(BindingWord::kClass.get(word));
            groups.used.buffers.low |= impliedBuffers;
            return;
        }
        (group.*kind).set(BindingWord::kIndex.get(word));
        (groups.used.*kind).set(BindingWord::kIndex.get(word));
    }

    const ProgramRow& row_;
};

}  // namespace

ArgumentGroups argumentGroupsOf(const ProgramRow& row, const ZQKDeserializedReply& reply,
                                const ProgramBindingRemap& remap) {
    const metadata::ProgramInfo& program = reply.programInfo();
    GroupCollector collector(row);
    collector.addBindings(program);
    for (const metadata::Binding* constant : items(program.driver_constants())) {
        collector.addDriverConstant(*constant);
    }

    ArgumentGroups& groups = collector.groups;
    // Buffers whose data the program loads count as used, but join neither `direct` nor `loaded`.
    for (const metadata::LoadRecord* load : items(program.loads())) {
        if (load->kind() == toUnderlying(LoadKind::BufferData)) {
            groups.used.buffers.set(load->buffer());
        }
    }
    // Textures and samplers that are indexed at run time may have no binding of their own in the
    // metadata. Adding them to both masks keeps `direct` a subset of `used`.
    for (ArgumentSet* group : {&groups.direct, &groups.used}) {
        group->textures |= remap.gatheredTextures;
        group->samplers |= remap.gatheredSamplers;
    }
    groups.remapDirect.buffers = remap.extraDirectBuffers;
    groups.remapLoaded.buffers = remap.extraLoadedBuffers;
    return groups;
}

}  // namespace ZQV
