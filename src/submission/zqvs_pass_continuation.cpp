/*
 * Walks a buffer of kernel commands once, front to back, and links neighbouring render passes by a
 * pair of flags: continuedByNext in the earlier record and continuesPrevious in the later one.
 * gtpContinuePreParse reads each header and hands render records to a PassSequence, which
 * remembers the last pass that may chain and asks canFollow about the pair. Commands for which
 * endsSequence holds make it forget that pass, so no link crosses them. The records are changed in
 * place.
 */
#include "submission/zqvs_pass_continuation.h"

#include "hardware/commands/zqvs_kernel_command.h"
#include "hardware/commands/zqvs_render_command.h"

namespace ZQV {
namespace {

/// The next pass must clear nothing. It must store what the previous pass stores, and resolve what that pass resolves.
bool canFollow(const ZQVRenderCommandRec& previousPass, const ZQVRenderCommandRec& nextPass) {
    using Word = AttachmentActionsWord;
    const uint64_t previous = previousPass.render.common.attachmentActions;
    const uint64_t next = nextPass.render.common.attachmentActions;
    const auto attachmentsOf = [](uint64_t word) {
        return Word::kStored.get(word) | Word::kDiscarded.get(word) | Word::kResolved.get(word);
    };
    // `previous & ~next` keeps what the previous pass does and the next does not. If the previous
    // pass stores attachments 0 and 1 (0b11) and the next only 0 (0b01), 0b10 remains and the
    // passes stay apart. Only conflicts on color attachments count in the end.
    const AttachmentMask conflicts =
        Word::kStored.get(previous & ~next) | Word::kResolved.get(previous & ~next) | Word::kCleared.get(next);
    return previousPass.tiling.attachmentSignature == nextPass.tiling.attachmentSignature &&
           attachmentsOf(previous) == attachmentsOf(next) &&
           (conflicts & attachmentsOf(next) & kColorAttachmentMask) == 0;
}

class PassSequence {
public:
    void add(ZQVRenderCommandRec& pass) {
        // Both flags restart at 0, so old values in the record do not survive. The following call
        // may still set continuedByNext through `last_`.
        pass.tiling.continuesPrevious = pass.tiling.continuedByNext = 0;
        if (pass.tiling.mayChain && last_ && canFollow(*last_, pass)) {
            last_->tiling.continuedByNext = pass.tiling.continuesPrevious = 1;
        }
        // A pass that may not chain also separates its neighbours: with such a B between A and C,
        // none of the three are linked.
        last_ = pass.tiling.mayChain ? &pass : nullptr;
    }
    void end() { last_ = nullptr; }

private:
    // Points into the command buffer and owns nothing. Null means that the next pass has nothing
    // to continue.
    ZQVRenderCommandRec* last_ = nullptr;
};

bool endsSequence(KernelCommandType type) {
    return isPlatformSynchronisation(type) || type == KernelCommandType::DropResourceGroup ||
           type == KernelCommandType::FinalizeDashboard || type == KernelCommandType::WaitLateEvalEvent;
}

// Depends on the order of the enumerators: only kinds strictly between Render and MachineLearning
// end a sequence.
bool endsSequence(SegmentKind kind) {
    return kind > SegmentKind::Render && kind < SegmentKind::MachineLearning;
}

}  // namespace

void gtpContinuePreParse(std::span<uint8_t> kernelCommands) {
    PassSequence sequence;
    for (size_t offset = 0; offset < kernelCommands.size();) {
        const auto header = loadUnaligned<KernelCommandHeader>(&kernelCommands[offset]);
        if (header.type == KernelCommandType::Segment) {
            ZQVStreamHardwareCommandRec& command = reinterpret_cast<SegmentHead*>(&kernelCommands[offset])->command;
            if (command.kind == SegmentKind::Render) {
                sequence.add(*command.record<ZQVRenderCommandRec>());
            } else if (endsSequence(command.kind)) {
                sequence.end();
            }
        } else if (endsSequence(header.type)) {
            sequence.end();
        }
        // Without this, a command with a size of 0 would make the loop endless. The kernel refuses such a command.
        offset += header.size != 0 ? header.size : kernelCommands.size();
    }
}

}  // namespace ZQV
