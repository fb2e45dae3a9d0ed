#include "render/context/zqvs_sub_encoder_chain.h"

namespace ZQV {

void SubEncoderChainingContext::chain(std::span<RenderContext* const> members, JoinedPass& pass, bool endsPass,
                                      DidEndChain didEndChain) {
    for (RenderContext* member : members) {
        member->joinTo(pass);
    }
    if (endsPass && !members.empty()) {
        settleStores(members, pass.decisions);
    }
    for (size_t head = 0; head < members.size();) {
        FenceList& updates = members[head]->totals_.fragment.updates;
        std::ranges::for_each(pass.fragmentUpdates, [&](uint16_t fence) { updates.insertFence(fence); });
        SubEncoderChainingContext chain(*members[head]);
        size_t next = head + 1;
        while (next < members.size() && chain.appendSubEncoderToChain(*members[next])) {
            ++next;
        }
        chain.end(members.subspan(head + 1, next - head - 1), endsPass && next == members.size());
        pass.fragmentUpdates.resize(updates.count());
        updates.copyFences(pass.fragmentUpdates.data());
        didEndChain(head, next - head);
        head = next;
    }
}

/// Any member may come to store, but the last one's list always goes to the command that does.
void SubEncoderChainingContext::settleStores(std::span<RenderContext* const> members, const PassDecisions& decisions) {
    const Framebuffer* settled = nullptr;
    for (RenderContext* member : members) {
        if (&member->framebuffer != settled) {
            settled = &member->framebuffer;
            std::ranges::for_each(decisions, [&](const auto& decision) { member->framebuffer.apply(decision); });
            member->framebuffer.applyLateDiscards();
        }
    }
    RenderContext& last = *members.back();
    last.framebuffer.updateResourceGroupUsage(last.resourceGroupUsage);
    last.framebuffer.addGPUResources(last, Framebuffer::kAllAttachments);
    if (last.resourceList.isFull() && !last.command().skip) {
        last.splitForRoom();
    }
    last.emitSWEndOfTileIfNeeded();
}

bool SubEncoderChainingContext::appendSubEncoderToChain(RenderContext& member) {
    if (!head_.makeRoomFor(member)) {
        return false;
    }
    // The link fits the room that the stream's pool keeps behind its limit.
    last_->stream().put(VDM::Link::to(member.pass_.record->tiling.controlStream));
    last_ = &member;
    head_.join(member);
    return true;
}

void SubEncoderChainingContext::end(std::span<RenderContext* const> appended, bool endsPass) {
    for (RenderContext* member : appended) {
        member->finalizeScsParametersFrom(head_);
    }
    last_->role.forceStoreActions = head_.role.forceStoreActions = endsPass;
    if (head_.role.passStores()) {
        head_.framebuffer.finalizeStoreActions();
        head_.framebuffer.updateDepthStoreEnable(head_.totals_.programFlag);
    } else {
        head_.storeAsPartialRender();
    }
    last_->emitEndCommandStream(last_->role.passStores(), head_.fragment_.depthAttachmentSampled);
    head_.endRenderPassCommon(RenderContext::PassEnd::ChainHead);
    // The next chain's head knows no bounce buffer, so a depth copy cannot wait for it.
    head_.commitCommon(true);
    for (RenderContext* member : appended) {
        member->reportEnd();
    }
}

}  // namespace ZQV
