#include "render/context/zqvs_sub_encoder_chain.h"

namespace ZQV {

void SubEncoderChainingContext::chain(std::span<RenderContext* const> members, bool endsPass, DidEndChain didEndChain) {
    if (endsPass && !members.empty()) {
        // First, since it may split the member or add to its list.
        members.back()->closeSequences();
        members.back()->emitSWEndOfTileIfNeeded();
    }
    for (size_t head = 0; head < members.size();) {
        SubEncoderChainingContext chain(*members[head]);
        size_t next = head + 1;
        while (next < members.size() && chain.appendSubEncoderToChain(*members[next])) {
            ++next;
        }
        chain.end(endsPass && next == members.size());
        didEndChain(head, next - head);
        head = next;
    }
}

SubEncoderChainingContext::SubEncoderChainingContext(RenderContext& head) : head_(head) {
    head.closeSequences();
}

bool SubEncoderChainingContext::appendSubEncoderToChain(RenderContext& member) {
    member.closeSequences();
    if (!makeRoomFor(member)) {
        return false;
    }
    // The link fits the room that the stream's pool keeps behind its limit.
    RenderContext& last = members_.empty() ? head_ : *members_.back();
    last.stream().put(VDM::Link::to(member.renderCommandRec_->tiling.controlStream));
    members_.push_back(&member);

    head_.tables_.absorb(member.tables_);
    foldState(member);
    foldSide(head_.geometrySide_, member.geometrySide_);
    foldSide(head_.fragmentSide_, member.fragmentSide_);
    foldRecord(*member.renderCommandRec_);
    if (member.command().skip) {
        head_.skipCommand();
    }
    return true;
}

bool SubEncoderChainingContext::makeRoomFor(RenderContext& member) {
    // Of a member's command buffer only the open pass is taken, so it must hold nothing else.
    return member.storage.segments().size() == 1 && head_.tables_.reserveScissorSpace(member.tables_.scissorCount()) &&
           head_.tables_.reserveDepthBiasSpace(member.tables_.depthBiasCount()) &&
           TravikResourceListMergeLists(head_.resourceList, member.resourceList) &&
           TravikNyxelCommandBufferStorageMergeResidencySetList(member.storage, head_.storage.residencySets);
}

void SubEncoderChainingContext::foldState(RenderContext& member) {
    RenderContext& head = head_;
    head.passHasWork_ |= member.passHasWork_;
    head.depthStencilUse_ |= member.depthStencilUse_;
    head.boundDepthStencilUse_ = member.boundDepthStencilUse_;
    head.visibilityUsed_ |= member.visibilityUsed_;
    head.passProgramFlag_ |= member.passProgramFlag_;
    head.fragmentWritesResources_ |= member.fragmentWritesResources_;
    head.hasVisibilityGroups_ |= member.hasVisibilityGroups_;
    member.fragment_.depthAttachmentSampled = head.fragment_.depthAttachmentSampled |=
        member.fragment_.depthAttachmentSampled;
    if (!head.depthReadWriteWAState_.buffer && member.depthReadWriteWAState_.buffer) {
        head.depthReadWriteWAState_ = member.depthReadWriteWAState_;
    }
    if (head.dirty.renderPassBits & RenderPassBit::kPassType) {
        head.loader_.backgroundWordIndex = member.loader_.backgroundWordIndex;
        head.dirty.renderPassBits &= member.dirty.renderPassBits | ~RenderPassBit::kPassType;
    }

    head.barrierCount_ += member.barrierCount_;
    head.workEstimate_ += member.workEstimate_;
    head.lightPassCandidate_ &= member.lightPassCandidate_;
    head.loader_.maxTileProgramRegisters =
        std::max(head.loader_.maxTileProgramRegisters, member.loader_.maxTileProgramRegisters);
    head.usage |= member.usage;

    head.barriers.backFacing |= member.barriers.backFacing;
    head.barriers.frontFacing |= member.barriers.frontFacing;
    head.barriers.stages.work |= member.barriers.stages.work;
    head.barriers.stages.pass |= member.barriers.stages.pass;
}

void SubEncoderChainingContext::foldSide(PassSide& into, const PassSide& from) {
    if (into.spill.config.mergeFrom(from.spill.config)) {
        head_.bindUSCSpillBuffer(into);
    }
    if (from.rayPayload.hasPayloads()) {
        into.rayPayload.merge(from.rayPayload);
    }
    into.waits.merge(from.waits);
    into.updates.merge(from.updates);
    // The pass has begun before any of a member's work does.
    for (const auto* timestamps : {&from.startTimestamps, &from.endTimestamps}) {
        for (const ZQVTimestampEntry& entry : *timestamps) {
            if (std::ranges::count(into.endTimestamps, entry) == 0) {
                into.endTimestamps.push_back(entry);
            }
        }
    }
}

void SubEncoderChainingContext::foldRecord(const ZQVRenderCommandRec& from) {
    using Tiling = ZQVTACommandRec;
    using Common = ZQV3DCommandCommonRec;
    Tiling& tiling = head_.renderCommandRec_->tiling;
    Common& common = head_.renderCommandRec_->render.common;
    for (const auto flag : {&Tiling::firstProgramFlag, &Tiling::secondProgramFlag, &Tiling::writesTextures,
                            &Tiling::hasFlaggedTextureBlit, &Tiling::usesObjectPayload}) {
        tiling.*flag |= from.tiling.*flag;
    }
    for (const auto flag :
         {&Common::firstProgramFlag, &Common::writesTextures, &Common::hasFlaggedTextureBlit, &Common::fragmentFlag}) {
        common.*flag |= from.render.common.*flag;
    }
    tiling.memoryUse = std::max(tiling.memoryUse, from.tiling.memoryUse);
    common.memoryUse = std::max(common.memoryUse, from.render.common.memoryUse);
    common.passFlags |= from.render.common.passFlags & PassFlagsWord::kHasFeedback;
    if (common.samplerHeap == 0 || from.render.common.samplerCount > common.samplerCount) {
        common.samplerHeap = from.render.common.samplerHeap;
        common.samplerCount = from.render.common.samplerCount;
    }
}

void SubEncoderChainingContext::end(bool endsPass) {
    RenderContext& last = members_.empty() ? head_ : *members_.back();
    for (RenderContext* member : members_) {
        member->finalizeScsParametersFrom(head_);
    }
    // Memoryless attachments cannot be stored for the next chain anyway.
    last.role.forceStoreActions = head_.role.forceStoreActions = endsPass || head_.framebuffer.anyMemoryless();
    if (head_.role.passStores()) {
        head_.framebuffer.finalizeStoreActions();
        head_.framebuffer.updateDepthStoreEnable(head_.passProgramFlag_);
    } else {
        head_.storeAsPartialRender();
    }
    last.emitEndCommandStream();
    head_.endRenderPassCommon(false, RenderContext::PassEnd::AsChainHead);
    // The next chain's head knows no bounce buffer, so a depth copy cannot wait for it.
    head_.commitCommon(true);
}

}  // namespace ZQV
