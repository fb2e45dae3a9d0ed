// Begins, splits and ends render passes. After a split, the new hardware pass takes over all bound state.
#include "render/context/zqvs_tessellation_context.h"
#include "render/pass/zqvs_render_trace.h"
#include "support/zqvs_diagnostics.h"

namespace ZQV {

void RenderStateContext::beginRenderPass() {
    beginHardwarePass();
    pass_.depthStencilUse = boundDepthStencilUse_;
    fragment_.noteTextureOrders();
    devicePools.forget();
    if (encoding == CommandEncoding::Classic || pipeline_) {
        devicePools.listIndirectHeaps(storage);
    }
    for (const RenderStage which : kRenderStages) {
        if (stages_[which] && pass_.isSetUp) {
            bindPassArguments(which);
        }
    }
    if (!pass_.isSetUp || resourceList.isFull()) {
        dropCommandWithoutRoom();
    }
}

void RenderStateContext::bindPassArguments(RenderStage which) {
    const ScsParameters& scs = pass_.sideOf(which).scsParameters;
    stages_[which]->setListedMemory(kRenderSlotScsParameters, scs.gpu, scs.resource);
    stages_[which]->setListedMemory(kRenderSlotIndirectionTable, pass_.indirectionTable.gpu, nullptr);
}

void RenderStateContext::endRenderPass() {
    endRenderPassCommon(PassEnd::Last);
    commitCommon(role.passStores());
}

void RenderStateContext::join(RenderStateContext& part) {
    fragment_.depthAttachmentSampled |= part.fragment_.depthAttachmentSampled;
    fragment_.hasLinearTextures |= part.fragment_.hasLinearTextures;
    fragment_.hasTiledTextures |= part.fragment_.hasTiledTextures;
    RenderPassContext::join(part);
}

void RenderStateContext::endRenderPassCommon(PassEnd end) {
    closeSequences();
    const bool stores = end != PassEnd::Suspended && role.passStores();
    const bool isWholePass = stores && role.passLoads();
    if (!isWholePass && framebuffer.anyMemoryless()) {
        // A following hardware pass could not load what this one has drawn to a memoryless attachment.
        ZQV_ERROR("A render pass with memoryless attachments cannot be cut in two, and will not run");
        skipCommand();
    }
    const bool storesAlone = stores && end == PassEnd::Last && !command().skip;
    if (storesAlone) {
        framebuffer.applyLateDiscards();
    }
    const bool onlyClears = storesAlone && !totals_.hasWork && role.passLoads() && !samplesFragmentPhase() &&
                            framebuffer.isFastClearConversionAllowedForEmptyRender();
    if (storesAlone && !onlyClears) {
        // This must come before finishPass(), which directs depth stores to the resolve target. If this call splits the
        // pass, the first half must still store depth in the attachment, from which the second half loads it.
        emitSWEndOfTileIfNeeded();
    }
    if (!command().skip) {
        if (onlyClears) {
            convertToFastClear();
        } else {
            finishPass(stores, end, fragment_);
        }
        writePassTail();
    }

    traceEvent(kRenderTraceEnd, resourceList.current().size(), resourceList.capacity());
    endCommand();
    if (stores) {
        resourceGroupUsage.reset();
    }
}

void RenderStateContext::emitSWEndOfTileIfNeeded() {
    if (const SWEndOfTileProgramVariant* variant = framebuffer.neededSoftwareEndOfTile()) {
        withRoom([&] {
            const auto draw = pass_.isSetUp ? tileDispatch_.dispatchSoftwareEndOfTile(*variant) : std::nullopt;
            if (draw && draw->primitives != 0) {
                countDraw(draw->primitives);
            }
            return draw.has_value();
        });
        // withRoom() may have split the pass. The new hardware pass may begin with another draw that clears visibility
        // results, which closeSequences() completes.
        closeSequences();
    }
}

bool RenderStateContext::splitIfPossible(NYQRenderSplitReasons reasons, NullResources nulls) {
    if (callsSplitHandlers_ || !canSplit()) {
        return false;
    }
    reasons |= pendingSplitReasons();
    callsSplitHandlers_ = true;
    for (size_t handler = splitHandlers_.size(); handler-- > 0;) {
        const SplitHandler copy = splitHandlers_[handler];  // A copy, since the handler may add to the list.
        copy(reasons);
    }
    callsSplitHandlers_ = false;

    storeAsPartialRender();
    const TravikResourceInfo arguments = pools[Pool::Arguments].resource->res().info;
    listWithoutHolding(arguments, kUsageOrdersAll);
    std::ignore = barriers.foldAliasBarriers();  // Only the encoder's end needs the result.
    endRenderPassCommon(PassEnd::Suspended);
    role.resumesPass = true;
    traceEvent(kRenderTraceSplit, reasons);

    beginRenderPass();
    listWithoutHolding(arguments, kUsageRead | kUsageFragmentRead);
    rebindResources(nulls);
    relistDeclarations();
    markAllStateDirty();
    dirty.renderStateBits |= RenderStateBit::kDepthRanges;
    return true;
}

void RenderStateContext::dropPass() {
    if (callsSplitHandlers_) {
        ZQV_ERROR("A split handler's draw finds no room in the pass that is about to end, and is left out");
        return;
    }
    // If `missing` is 0, the pass has just been split, and the work needs more room than even an empty resource list
    // has.
    const NYQRenderSplitReasons missing = pendingSplitReasons();
    if (command().skip || missing == 0 || (missing & NYQRenderSplitResourceListFull)) {
        return dropCommandWithoutRoom();
    }
    ZQV_ERROR("A render pass that cannot be split has filled its %s table, and will not run",
              missing & NYQRenderSplitScissorTableFull ? "scissor" : "depth-bias");
    skipCommand();
}

NYQRenderSplitReasons RenderStateContext::pendingSplitReasons() const {
    return (resourceList.isFull() ? NYQRenderSplitResourceListFull : 0) |
           (tables_.canHoldScissors(std::max(clipRects_.viewportCount(), 1u)) ? 0 : NYQRenderSplitScissorTableFull) |
           (tables_.canHoldDepthBiases(1) ? 0 : NYQRenderSplitDepthBiasTableFull);
}

void RenderStateContext::rebindResources(NullResources nulls) {
    for (const RenderStage which : kRenderStages) {
        if (variants_[which]) {
            allowFor(*pipelineOf(which), which);
            stages_[which]->makeAllResident(nulls);
        }
    }
    if (pipeline_) {
        listPipelineResources(*pipeline_);
    }
    if (tilePipeline_ && tilePipeline_ != pipeline_) {
        listPipelineResources(*tilePipeline_);
    }
    listBuffer(lastIndexBuffer_, kUsageRead);
    listBuffer(lastIndirectBuffer_, kUsageIndirectArguments);
    if (tessellation_) {
        tessellation_->bindAllResources();
    }
    listVisibilityBufferIfUsed();
    if (const Ref<ZQVBuffer>& bounce = totals_.depthBounce.buffer) {
        addDriverResource(*bounce, kUsageFragmentReadWrite);
    }
}

void RenderStateContext::markAllStateDirty() {
    dirty.renderStateBits |= RenderStateBit::kAfterTileDispatch;
    for (const RenderStage which : kRenderStages) {
        if (variants_[which] && which != RenderStage::Tile) {
            const StageDirtyBits bits = dirtyBitsOf(which);
            dirty.renderStateBits |= RenderStateBit::programOf(which) | bits.argumentsChanged() |
                                     bits.buffersNeedResidency() | bits.texturesNeedResidency() |
                                     variants_[which]->esl_state.potentialDirtyBits();
        }
    }
}

}  // namespace ZQV
