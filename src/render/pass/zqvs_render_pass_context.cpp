// Fences, timestamps and attachment actions of a render encoder, and joining sub-encoders in one hardware pass.
#include "render/pass/zqvs_render_pass_context.h"

#include "platform/travik/commands/sync.h"

namespace ZQV {

// Members are initialized in the order of their declaration, not of this list. loader_ takes a
// pointer into capture_ and a reference to framebuffer, so both must stay declared before it.
RenderPassContext::RenderPassContext(const EncoderLinks& links, const RenderContextConfig& config)
    : ContextCommon(links, renderDataBufferConfigs(links.device.coreConfig)),
      encoding(config.encoding),
      framebuffer(config.framebuffer),
      role(config.role),
      forceStallZStoreWA_(device.options.has(DeviceOption::enableZLSStall)),
      capture_(config.captureProgramAddressTable ? std::make_unique<ProgramAddressCapture>(device) : nullptr),
      visibilityResetAtPassStart_(config.descriptor.visibilityResultType == NYQVisibilityResultType::Reset),
      loader_(framebuffer, pools, resourceList, capture_ ? &capture_->tracker : nullptr) {
    // Computed once and applied again by allowForDriverPrograms() in each hardware pass.
    tileSpillParams_ = framebuffer.tileSpillParams(pass_.fragment.spill);
    if (encoding == CommandEncoding::Classic) {
        counterSampling_ = RenderCounterSamplingContextGen1(config.descriptor.sampleBufferAttachments);
        // A context that resumes a pass, or a sub-encoder other than the first, does not begin the
        // render pass, so it must not take the start sample.
        if (!role.passLoads()) {
            counterSampling_.forgetStart();
        }
    }
    if (!device.options.has(DeviceOption::depthSnapshot)) {
        totals_.depthBounce.state = DepthReadWriteWAState::NotApplicable;
    }
    framebuffer.updateResourceGroupUsage(resourceGroupUsage);
    commandTokens.running = 1;
}

template <class Visit>
void RenderPassContext::forEachSideOf(NYQRenderStages stages, Visit visit) {
    // Stages are grouped by side: vertex and mesh together visit the geometry side once, whereas
    // vertex and fragment visit both sides. Without any stage, nothing is visited.
    if (stages & kGeometrySideStages) {
        visit(totals_.geometry);
    }
    if (stages & kFragmentSideStages) {
        visit(totals_.fragment);
    }
}

// `list` selects the waits or the updates of a side, so that both kinds of fence share this code.
void RenderPassContext::addFence(const NYQFence& fence, NYQRenderStages stages, FenceList PassTotals::Side::* list) {
    forEachSideOf(stages, [&](PassTotals::Side& side) {
        // The list stores just an index made from the fence, so the object itself has to be
        // retained separately.
        retainObject(&fence);
        (side.*list).insertFence(TravikFenceIndex(fence));
    });
}

// An entry counts as a start timestamp until the encoder has work, and as an end timestamp after
// that. The test uses totals_, so work in an earlier hardware pass counts too.
void RenderPassContext::writeTimestamp(NYQRenderStages after, ZQVTimestampEntry entry) {
    retainObject(entry.buffer);
    forEachSideOf(after, [&](PassTotals::Side& side) {
        (totals_.hasWork ? side.endTimestamps : side.startTimestamps).push_back(entry);
    });
}

bool RenderPassContext::setCounterSampleLocation(const NYQCounterSampleBuffer* buffer,
                                                 const std::array<uint64_t, 4>& indices) {
    // On failure nothing is listed. On success the storage must exist, since it is dereferenced
    // below.
    if (!counterSampling_.setLocation(buffer, indices)) {
        return false;
    }
    // listPassResources() has already run for the open pass, so the storage is added here. Later
    // hardware passes list it when they begin.
    addResource(*counterSampling_.storage, kUsageCounterSamples);
    return true;
}

// Attachments

void RenderPassContext::decide(const PassDecision& decision) {
    if (const auto* target = std::get_if<PassDecision::ResolveTarget>(&decision.what)) {
        retainResource(target->image.resource);  // Another command buffer may continue the pass and write the target.
    }
    if (role.isParallelSubEncoder) {
        decisions_.push_back(decision);
    } else {
        framebuffer.apply(decision);
    }
}

// Reports plain stores of depth and stencil, and custom sample stores of depth alone. Custom
// sample stores of stencil, and all actions on other attachments, give Unreported.
Usage usageOfStoreAction(uint32_t attachment, NYQStoreAction action) {
    const bool stores = action == NYQStoreAction::Store;
    if (attachment == kDepthAttachment && (stores || action == NYQStoreAction::CustomSampleDepthStore)) {
        return Usage::DepthStore;
    }
    return attachment == kStencilAttachment && stores ? Usage::StencilStore : Usage::Unreported;
}

void RenderPassContext::setStoreAction(uint32_t attachment, NYQStoreAction action) {
    decide({attachment, action});
    telemetryUsage.set(usageOfStoreAction(attachment, action));
}

// The resources go into this context's own list even in a sub-encoder, where the decision itself
// is deferred. makeRoomFor() merges that list later.
void RenderPassContext::setResolveTarget(uint32_t attachment, const PassDecision::ResolveTarget& target) {
    decide({attachment, target});
    const AttachmentImage& image = target.image;
    image.track(resourceGroupUsage);
    addResource(*image.resource, kUsageFragmentReadWrite);
    for (const NYQResource* companion : image.texture->companionResources()) {
        if (companion) {
            addResource(*companion, kUsageFragmentRead);
        }
    }
}

void RenderPassContext::setCleared(uint32_t attachment) {
    // If earlier work in this hardware pass already depends on the loaded contents, the load has
    // to stay, so the clear is not recorded.
    if (!(pass_.depthStencilUse & DepthStencilTransfer::load(attachment))) {
        decide({attachment, PassDecision::Cleared{}});
    }
}

void RenderPassContext::addDecisionsTo(JoinedPass& pass) {
    // Must come first: it completes the visibility clear and adds it to totals_, which the next
    // line reads.
    closeSequences();
    linkPatchCount_ += totals_.visibility.keepResults(pass.countedVisibility);
    // The exchange leaves decisions_ empty, so none is handed over twice.
    for (const PassDecision& decision : std::exchange(decisions_, {})) {
        // An attachment that this sub-encoder clears need not be loaded, unless an earlier sub-encoder uses it.
        if (!std::holds_alternative<PassDecision::Cleared>(decision.what) ||
            !(pass.usedTransfers & DepthStencilTransfer::load(decision.attachment))) {
            pass.decisions.push_back(decision);
        }
    }
    // Updated after the loop, so that the sub-encoder's own use does not cancel its own clears.
    // pass_ describes just the latest hardware pass. If there were several, the use in earlier
    // ones is no longer known, and all loads count as used.
    pass.usedTransfers |= hardwarePassCount_ > 1 ? DepthStencilTransfer::kLoads : pass_.depthStencilUse;
}

bool RenderPassContext::makeRoomFor(RenderPassContext& part) {
    // Different counter samples call for a separate hardware pass, but only where the render pass
    // can be split. With memoryless attachments, for example, the part may join in spite of them.
    const bool samplesOnItsOwn = !counterSampling_.covers(part.counterSampling_) && canSplit();
    // Merge the resources last, since that cannot be undone: if `part` needs its own hardware pass, `part` must keep
    // its resources.
    return !samplesOnItsOwn && part.storage.segments().size() == 1 &&
           tables_.reserveScissorSpace(part.tables_.scissorCount()) &&
           tables_.reserveDepthBiasSpace(part.tables_.depthBiasCount()) &&
           TravikNyxelCommandBufferStorageMergeResidencySetList(part.storage, storage.residencySets) &&
           TravikResourceListMergeLists(resourceList, part.resourceList);
}

// Requires that makeRoomFor() has returned true for `part`, which reserved the table space and
// merged the resources that this relies on.
void RenderPassContext::join(RenderPassContext& part) {
    tables_.join(part.tables_);
    pass_.join(part.pass_);
    totals_.join(part.totals_);
    // The bit is still set if this context has not yet written its pass type. It then takes over
    // the part's word index, and the bit is cleared unless the part has it set as well. The other
    // dirty bits are unchanged.
    if (dirty.renderPassBits & RenderPassBit::kPassType) {
        loader_.backgroundWordIndex = part.loader_.backgroundWordIndex;
        dirty.renderPassBits &= part.dirty.renderPassBits | ~RenderPassBit::kPassType;
    }
    resourceGroupUsage.join(part.resourceGroupUsage);
    counterSampling_.continueWith(part.counterSampling_);
    telemetryUsage |= part.telemetryUsage;
    barriers.join(part.barriers);
    // Both now run as one command, so a part that must be skipped takes the whole command with it.
    if (part.command().skip) {
        skipCommand();
    }
}

}  // namespace ZQV
