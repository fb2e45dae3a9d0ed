// Ending a hardware pass, and the copies and resolves that follow an encoder's last one.
#include "programs/driver/zqvs_driver_intersection_table.h"
#include "render/pass/zqvs_render_pass_context.h"
#include "render/pass/zqvs_render_trace.h"
#include "support/zqvs_diagnostics.h"

namespace ZQV {

void RenderPassContext::closeSequences() {
    finalizeVisibilityClear();
    indirectBatch_.patchVDMControlStreamAndReset();
}

void RenderPassContext::storeAsPartialRender() {
    ZQV3DCommandRec& render = pass_.record->render;
    render.common.endOfTile = render.partialEndOfTile;
    render.common.tileStore = render.partialTileStore;
}

void RenderPassContext::finishPass(bool stores, PassEnd end, const StageBindings& fragment) {
    if (stores) {
        finishStores();
    }
    writeLoadsAndStores(stores);
    if (end != PassEnd::Joined) {
        emitEndCommandStream(stores, fragment.depthAttachmentSampled);
    }
    encodeFences(stores);

    auto& [tiling, render] = *pass_.record;
    constexpr uint32_t kLightPassWork = 4;
    if (pass_.workEstimate <= kLightPassWork && pass_.mayBeLight) {
        render.common.passFlags |= PassFlagsWord::kLightPass;
    }
    if (fragment.hasLinearTextures && !fragment.hasTiledTextures) {
        std::ranges::fill(render.textureOrders, ZQV3DCommandRec::kLinearTexturesOnly);
    }
    finalizeScsParametersFrom(*this);
    if (finishRayTracing(*this, totals_.geometry.rayPayload, tiling.rayTracing, pass_.geometry.spill)) {
        pass_.writeSpill(pass_.geometry);
    }
    if (finishRayTracing(*this, totals_.fragment.rayPayload, render.common.rayTracing, pass_.fragment.spill)) {
        pass_.writeSpill(pass_.fragment);
    }

    render.common.splitControl = ZQV3DCommandCommonRec::kSplittable;
    if (totals_.hasVisibilityGroups) {
        render.common.splitControl = ZQV3DCommandCommonRec::kNotSplittable;
        tiling.cannotSplit = render.cannotSplit = 1;
    }
}

void RenderPassContext::finishStores() {
    if (!role.isParallelSubEncoder) {
        framebuffer.finalizeStoreActions();
        framebuffer.updateDepthStoreEnable(totals_.programFlag);
    }
    framebuffer.traceFramebufferEvents(commandBufferTraceID, encoderTraceID);
    telemetryUsage |= framebuffer.featureMask();
}

void RenderPassContext::writeLoadsAndStores(bool stores) {
    auto& [tiling, render] = *pass_.record;
    const bool loads = role.passLoads();
    const auto isCopyDue = [this] { return totals_.depthBounce.state == DepthReadWriteWAState::CopyDue; };
    const bool copyWasDue = isCopyDue();
    framebuffer.assignRenderRegisters(tiling, render, loads, stores, &totals_.depthBounce);
    framebuffer.assignCommandFields(*pass_.record, loads, stores, pass_.depthStencilUse, isCopyDue() && !copyWasDue);

    render.loadsAndStores = loads && stores;
    if (!loads || framebuffer.storesLoadedAttachment() || totals_.fragmentWritesResources) {
        render.common.memoryFlag = 1;
        traceEvent(kRenderTraceMemoryFlag);
    }
    loader_.emitDriverProgramArguments(*pass_.record, loads, totals_.hasVisibilityGroups,
                                       pass_.maxTileProgramRegisters);
}

/// Needs no reservation: the pool always keeps room for the stream's end.
void RenderPassContext::emitEndCommandStream(bool stores, bool samplesDepth) {
    if (pass_.stallBlock.finalLink && samplesDepth && !(stores && framebuffer.discardsDepth())) {
        stream().put(VDM::Link::to(pass_.stallBlock.start));
        storeUnaligned(pass_.stallBlock.finalLink, VDM::Link::to(stream().gpuAddress()));
    }
    stream().put(VDM::kEndWord);
}

/// The fence lists are kept, since later commands of the pass need them again.
void RenderPassContext::encodeFences(bool stores) {
    const bool resolveUpdatesFences = stores && framebuffer.needsSeparateResolve();
    telemetryUsage.set(Usage::Fences,
                       FenceEncoder::encode(sideband, FenceEncoder::AfterEncoding::Keep, command(),
                                            &totals_.geometry.waits, &totals_.geometry.updates, &totals_.fragment.waits,
                                            resolveUpdatesFences ? nullptr : &totals_.fragment.updates));
}

void RenderPassContext::finalizeScsParametersFrom(const RenderPassContext& head) {
    const auto finalize = [](const ScsParameters& parameters, const RayPayloadSizeAlignImpl& payload) {
        if (parameters) {
            finalizeScsParameters(*parameters.cpu, payload);
        }
    };
    finalize(pass_.geometry.scsParameters, head.totals_.geometry.rayPayload);
    finalize(pass_.fragment.scsParameters, head.totals_.fragment.rayPayload);
}

void RenderPassContext::writePassTail() {
    auto& [tiling, render] = *pass_.record;
    // Null also if only a later part of a joined pass has a visibility buffer.
    const NYQBuffer* results = totals_.usesVisibility ? framebuffer.visibilityBuffer : nullptr;
    if (!results) {
        render.visibilityBuffer = 0;
    } else if (visibilityResetAtPassStart_ && results->storageMode() == NYQStorageMode::Private &&
               (barriers.backFacing.source & (kStageDispatch | kStageBlit))) {
        // Such work reads the last results, as the CPU can't. An application lets the fragment stage wait for it. But
        // vertex programs clear the results first. Declared as fragment work, these wait, too.
        barriers.stages.work |= kStageFragment;
    }
    tiling.barrierCount = pass_.barrierCount;
    tiling.hasUntrackedAttachments = framebuffer.untrackedAttachments;
    tiling.counters = counterSampling_.takeVertex();
    render.common.counters = counterSampling_.takeFragment();
    if (totals_.geometry.hasTimestamps() || totals_.fragment.hasTimestamps()) {
        encodeTimestampLists(totals_.geometry.startTimestamps, totals_.geometry.endTimestamps,
                             totals_.fragment.startTimestamps, totals_.fragment.endTimestamps);
    }
    totals_.geometry.startTimestamps.clear();  // Only the first command takes start timestamps.
    totals_.fragment.startTimestamps.clear();
    render.trace = trace;
    tiling.fixed184 = ZQVTACommandRec::kFixed184;
    tiling.fixed192 = 1;
}

void RenderPassContext::commitCommon(bool copiesDepth) {
    const bool needsResolve = role.passStores() && framebuffer.needsSeparateResolve();
    const bool discardsDepth = role.passStores() && framebuffer.discardsDepth();
    if (copiesDepth && totals_.depthBounce.state == DepthReadWriteWAState::CopyDue && !discardsDepth) {
        encodeDepthCopy(false, !needsResolve);
    }
    totals_.depthBounce.buffer = nullptr;
    if (needsResolve) {
        encodeDepthCopy(true, true);
    }
    device.telemetry.merge(telemetryUsage);
    reportEnd();
}

void RenderPassContext::reportEnd() {
    if (const auto handler = std::exchange(endHandler_, nullptr)) {
        handler();
    }
}

void RenderPassContext::encodeDepthCopy(bool isResolve, bool withFragmentFenceUpdates) {
    auto& record = newCommand<ZQVFastRenderCommandRec>(SegmentKind::FastRender);
    if (withFragmentFenceUpdates) {
        telemetryUsage.set(Usage::Fences, FenceEncoder::encode(sideband, FenceEncoder::AfterEncoding::Keep, command(),
                                                               nullptr, nullptr, nullptr, &totals_.fragment.updates));
    }
    record.isDepthStencilCopy = 1;
    const ContextSwitcherGen3 switcher(device.coreConfig);
    const bool isSetUp = switcher.reserveRenderAreas(pools) &&
                         (record.common.contextSwitchArea = switcher.setupFastRenderCommand(pools)) != 0 &&
                         loader_.setupResolveCommand(record.common);

    SpillInfoGen3 spill(device.spillFigures);
    spill.checkSpillParamsForFragment(spill.getSpillParamsForFragment(loader_.fastRenderSpillBytes), tileSpillParams_);
    spill.allocateUSCSpillBuffer(record.common.spill, /*limit=*/false);

    record.target = framebuffer.renderTargetRec();
    record.trace = trace;
    record.common.counters = counterSampling_.takeFragment();
    if (counterSampling_.storage) {
        addResource(*counterSampling_.storage, kUsageCounterSamples);
    }

    if (isResolve) {
        framebuffer.assignResolveRenderRegisters(record.common);
    } else {
        framebuffer.assignDepthCopyRenderRegisters(record.common, *totals_.depthBounce.buffer);
        addDriverResource(*totals_.depthBounce.buffer, kUsageFragmentReadWrite);
    }
    framebuffer.addGPUResources(*this, Framebuffer::kAllAttachments);
    if (skipsRender()) {
        skipCommand();
    } else if (!isSetUp || resourceList.isFull()) {
        dropCommandWithoutRoom();
    }
    endCommand();
}

}  // namespace ZQV
