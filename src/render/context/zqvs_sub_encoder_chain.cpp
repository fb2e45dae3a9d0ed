#include "render/context/zqvs_sub_encoder_chain.h"

namespace ZQV {

void SubEncoderChainingContext::join(std::span<RenderContext* const> parts, JoinedPass& pass, bool endsPass,
                                     DidJoin didJoin) {
    for (RenderContext* part : parts) {
        part->addDecisionsTo(pass);
    }
    if (endsPass && !parts.empty()) {
        settleStores(parts, pass.decisions);
    }
    for (size_t head = 0; head < parts.size();) {
        FenceList& updates = parts[head]->totals_.fragment.updates;
        std::ranges::for_each(pass.fragmentUpdates, [&](uint16_t fence) { updates.insertFence(fence); });
        SubEncoderChainingContext joined(*parts[head]);
        size_t next = head + 1;
        while (next < parts.size() && joined.appendSubEncoderToChain(*parts[next])) {
            ++next;
        }
        joined.end(parts.subspan(head + 1, next - head - 1), endsPass && next == parts.size());
        pass.fragmentUpdates.resize(updates.count());
        updates.copyFences(pass.fragmentUpdates.data());
        didJoin(head, next - head);
        head = next;
    }
}

/// Applies `decisions` to the framebuffers of `parts`, and makes attachments resident for the command that stores them.
void SubEncoderChainingContext::settleStores(std::span<RenderContext* const> parts, const PassDecisions& decisions) {
    const Framebuffer* settled = nullptr;
    for (RenderContext* part : parts) {
        if (&part->framebuffer != settled) {
            settled = &part->framebuffer;
            std::ranges::for_each(decisions, [&](const auto& decision) { part->framebuffer.apply(decision); });
            part->framebuffer.applyLateDiscards();
        }
    }
    // The command that stores the attachments always includes the last part, even if the parts need several commands.
    RenderContext& last = *parts.back();
    last.framebuffer.updateResourceGroupUsage(last.resourceGroupUsage);
    last.framebuffer.addGPUResources(last, Framebuffer::kAllAttachments);
    if (last.resourceList.isFull() && !last.command().skip) {
        last.splitForRoom();
    }
    last.emitSWEndOfTileIfNeeded();
}

bool SubEncoderChainingContext::appendSubEncoderToChain(RenderContext& part) {
    if (!head_.makeRoomFor(part)) {
        return false;
    }
    // Needs no reservation: the stream's pool always keeps room for a link.
    last_->stream().put(VDM::Link::to(part.pass_.record->tiling.controlStream));
    last_ = &part;
    head_.join(part);
    return true;
}

void SubEncoderChainingContext::end(std::span<RenderContext* const> appended, bool endsPass) {
    for (RenderContext* part : appended) {
        part->finalizeScsParametersFrom(head_);
    }
    last_->role.forceStoreActions = head_.role.forceStoreActions = endsPass;
    if (head_.role.passStores()) {
        head_.framebuffer.finalizeStoreActions();
        head_.framebuffer.updateDepthStoreEnable(head_.totals_.programFlag);
    } else {
        head_.storeAsPartialRender();
    }
    last_->emitEndCommandStream(last_->role.passStores(), head_.fragment_.depthAttachmentSampled);
    head_.endRenderPassCommon(RenderContext::PassEnd::Joined);
    // If depth was written to a temporary buffer, copies it back now: the next hardware pass does not know the buffer.
    head_.commitCommon(true);
    for (RenderContext* part : appended) {
        part->reportEnd();
    }
}

}  // namespace ZQV
