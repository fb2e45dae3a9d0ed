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
        chain.end(endsPass && next == members.size());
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
    const bool samplesOnItsOwn = !head_.counterSampling_.covers(member.counterSampling_) && head_.canSplit();
    if (samplesOnItsOwn || !makeRoomFor(member)) {
        return false;
    }
    // The link fits the room that the stream's pool keeps behind its limit.
    RenderContext& last = members_.empty() ? head_ : *members_.back();
    last.stream().put(VDM::Link::to(member.pass_.record->tiling.controlStream));
    members_.push_back(&member);

    head_.tables_.absorb(member.tables_);
    head_.pass_.merge(member.pass_);
    head_.totals_.merge(member.totals_);
    foldState(member);
    if (member.command().skip) {
        head_.skipCommand();
    }
    return true;
}

bool SubEncoderChainingContext::makeRoomFor(RenderContext& member) {
    // Of a member's command buffer only the open pass is taken, so it must hold nothing else. The lists come last: what
    // is merged lets go of its objects when the head has run.
    return member.storage.segments().size() == 1 && head_.tables_.reserveScissorSpace(member.tables_.scissorCount()) &&
           head_.tables_.reserveDepthBiasSpace(member.tables_.depthBiasCount()) &&
           TravikNyxelCommandBufferStorageMergeResidencySetList(member.storage, head_.storage.residencySets) &&
           TravikResourceListMergeLists(head_.resourceList, member.resourceList);
}

void SubEncoderChainingContext::foldState(RenderContext& member) {
    RenderContext& head = head_;
    member.fragment_.depthAttachmentSampled = head.fragment_.depthAttachmentSampled |=
        member.fragment_.depthAttachmentSampled;
    if (head.dirty.renderPassBits & RenderPassBit::kPassType) {
        head.loader_.backgroundWordIndex = member.loader_.backgroundWordIndex;
        head.dirty.renderPassBits &= member.dirty.renderPassBits | ~RenderPassBit::kPassType;
    }
    head.fragment_.hasLinearTextures |= member.fragment_.hasLinearTextures;
    head.fragment_.hasTiledTextures |= member.fragment_.hasTiledTextures;
    head.resourceGroupUsage.merge(member.resourceGroupUsage);
    head.counterSampling_.continueWith(member.counterSampling_);
    head.telemetryUsage |= member.telemetryUsage;
    head.barriers.merge(member.barriers);
}

void SubEncoderChainingContext::end(bool endsPass) {
    RenderContext& last = members_.empty() ? head_ : *members_.back();
    for (RenderContext* member : members_) {
        member->finalizeScsParametersFrom(head_);
    }
    last.role.forceStoreActions = head_.role.forceStoreActions = endsPass;
    if (head_.role.passStores()) {
        head_.framebuffer.finalizeStoreActions();
        head_.framebuffer.updateDepthStoreEnable(head_.totals_.programFlag);
    } else {
        head_.storeAsPartialRender();
    }
    last.emitEndCommandStream(last.role.passStores(), last.fragment_.depthAttachmentSampled);
    head_.endRenderPassCommon(RenderContext::PassEnd::ChainHead);
    // The next chain's head knows no bounce buffer, so a depth copy cannot wait for it.
    head_.commitCommon(true);
    for (RenderContext* member : members_) {
        member->reportEnd();
    }
}

}  // namespace ZQV
