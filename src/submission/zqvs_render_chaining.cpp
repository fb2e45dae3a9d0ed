/*
 * Rewrites the chaining flags of the render passes in a stream of kernel commands, in stream
 * order. gtpContinuePreParse steps from header to header, and passes each render record to a
 * Chain, which compares it with the pass before it by signature and by
 * ChainAttachmentWord::canFollow. A synchronizing command or another kind that endsChain names
 * resets the Chain, so the next pass starts afresh.
 */
#include "submission/zqvs_render_chaining.h"

#include "hardware/zqvs_kernel_command.h"

namespace ZQV {
namespace {

class Chain {
public:
    void add(RenderChainingFields& pass) {
        pass.continuesPrevious = pass.continuedByNext = 0;
        // The order matters: `last_` is null at the start and after end(), so it is tested before
        // it is read.
        if (pass.mayChain && last_ && pass.attachmentSignature == last_->attachmentSignature &&
            ChainAttachmentWord::canFollow(last_->attachmentWord, pass.attachmentWord)) {
            last_->continuedByNext = pass.continuesPrevious = 1;
        }
        // Replaced even when no link was made, so each pass is compared with its direct
        // predecessor and a new chain can start here.
        last_ = pass.mayChain ? &pass : nullptr;
    }
    void end() { last_ = nullptr; }

private:
    RenderChainingFields* last_ = nullptr;
};

bool endsChain(KernelCommandType type) {
    return isPlatformSynchronisation(type) || type == KernelCommandType::DropResourceGroup ||
           type == KernelCommandType::FinalizeDashboard || type == KernelCommandType::WaitLateEvalEvent;
}

// Both bounds are exclusive, so a MachineLearning segment leaves the chain open. New enumerators
// placed between the two will end it.
bool endsChain(SegmentKind kind) {
    return kind > SegmentKind::Render && kind < SegmentKind::MachineLearning;
}

}  // namespace

bool ChainAttachmentWord::canFollow(uint64_t previous, uint64_t next) {
    constexpr uint32_t kColorAttachments = 0xFF;
    const auto attachmentsOf = [](uint64_t word) { return kRead.get(word) | kPresent.get(word) | kWritten.get(word); };
    // A bit survives here if only the previous pass reads or writes that attachment, or if the
    // next clears it. With written masks 0b11 and then 0b01, bit 1 is a conflict even if kPresent
    // makes the attachment sets equal. Bits above 7 count for that equality, but not as conflicts.
    const uint32_t conflicts =
        (kRead.get(previous) & ~kRead.get(next)) | (kWritten.get(previous) & ~kWritten.get(next)) | kCleared.get(next);
    return attachmentsOf(previous) == attachmentsOf(next) && (conflicts & attachmentsOf(next) & kColorAttachments) == 0;
}

void gtpContinuePreParse(std::span<uint8_t> kernelCommands) {
    Chain chain;
    for (size_t offset = 0; offset < kernelCommands.size();) {
        const auto header = loadUnaligned<KernelCommandHeader>(&kernelCommands[offset]);
        if (header.type == KernelCommandType::Segment) {
            ZQVStreamHardwareCommandRec& command = reinterpret_cast<SegmentHead*>(&kernelCommands[offset])->command;
            if (command.kind == SegmentKind::Render) {
                chain.add(*command.record<RenderChainingFields>());
            } else if (endsChain(command.kind)) {
                chain.end();
            }
        } else if (endsChain(header.type)) {
            chain.end();
        }
        // The kernel refuses a size of 0; the walk need only end.
        offset += header.size != 0 ? header.size : kernelCommands.size();
    }
}

}  // namespace ZQV
