// A render context's creation, the ends and splits of its passes, and the state that is not fixed-function alone.
#include "render/context/zqvs_render_context.h"

#include "render/context/zqvs_geometry_context.h"
#include "render/context/zqvs_tessellation_context.h"
#include "render/pass/zqvs_render_trace.h"
#include "support/zqvs_diagnostics.h"
#include "texture/zqva_family_texture.h"

namespace ZQV {

RenderContext::RenderContext(const EncoderLinks& links, const RenderContextConfig& config)
    : RenderPassContext(links, config),
      devicePools(device),
      fixedFunction(dirty.renderStateBits, config.descriptor.compatibilityMode),
      restartsByTopology_(!config.descriptor.compatibilityMode && !device.switches.isPlatform2ProgramBefore(12)),
      vertexStartIsBaseVertex_(!device.switches.isPlatform2ProgramBefore(11)),
      clipRects_(framebuffer.width, framebuffer.height, config.descriptor.rasterizationRateMap.get()) {
    // The newer generation's applications do not declare what programs write through handles.
    writesCompressedTexture = encoding == CommandEncoding::Newer;
    // Must come before beginRenderPass(), which walks stages_ to bind each pass's arguments and
    // would find no stages.
    describeFramebufferToStages();
    retainObject(clipRects_.rateMap.get());

    beginRenderPass();
    // Sub-encoders of a parallel encoder share the first one's framebuffer.
    const bool ownsFramebufferData = encoding == CommandEncoding::Newer || role.passLoads();
    if (ownsFramebufferData && !framebuffer.allocateDatabufferResources(pools)) {
        dropCommandWithoutRoom();
    }
}

RenderContext::~RenderContext() = default;

void RenderContext::describeFramebufferToStages() {
    // The positions must match the values of RenderStage, since stages_ is indexed by stage
    // everywhere else. The object and mesh entries stay null until geometry() is first called.
    stages_ = {{&vertex_, &fragment_, &tile_}};
    vertexTable_.isLayered = framebuffer.layerCount > 1;
    fragmentTable_.head.spill = tileTable_.head.spill = framebuffer.spillArguments();
    fragmentTable_.imageBlockBytes = tileTable_.imageBlockBytes = framebuffer.bytesPerPixel;
    fragmentTable_.samplePositions = framebuffer.samplePositionsInPixels();
    if (const NYQResource* depth = framebuffer.attachment(kDepthAttachment).image.resource) {
        fragment_.depthAttachmentID = depth->res().info.resourceID;
    }
}

// Sub-contexts

HWGeometryPipelineContext& RenderContext::geometry() {
    // The context is made on first use, so passes without mesh draws do not pay for it. What the
    // encoder has set up by then must be handed over below.
    if (!geometry_) {
        geometry_ = device.blocks.geometryContexts.make<HWGeometryPipelineContext>(*this);
        ZQV_ASSERT(geometry_);
        // beginRenderPass() skipped these two stages while their entries were null, so the current
        // pass's arguments are bound here. Later passes find the entries filled in.
        for (const RenderStage which : {RenderStage::Object, RenderStage::Mesh}) {
            stages_[which] = &geometry_->bindings(which);
            bindPassArguments(which);
        }
        // Makes the next flush treat the pools as new, so that the stages just added get them too.
        devicePools.forgetPools();
        // The amplification may have been set before this context existed, so the current count
        // and view mappings are passed on.
        geometry_->setAmplificationCount(vertexTable_.amplificationCount, viewMappings_.data());
    }
    return *geometry_;
}

StageBindings& RenderContext::createStage(RenderStage which) {
    return geometry().bindings(which);
}

HWTessellationContext& RenderContext::tessellation() {
    if (!tessellation_) {
        tessellation_ = device.blocks.tessellationContexts.make<HWTessellationContext>(*this);
        ZQV_ASSERT(tessellation_);
    }
    return *tessellation_;
}

// Hardware passes

void RenderContext::beginRenderPass() {
    beginHardwarePass();
    // Starts from what the bound depth-stencil state needs. The application does not bind that
    // state again after a split, and setDepthStencilState() only adds to the value.
    pass_.depthStencilUse = boundDepthStencilUse_;
    fragment_.noteTextureOrders();
    devicePools.forget();
    if (encoding == CommandEncoding::Classic || pipeline_) {
        devicePools.listIndirectHeaps(storage);
    }
    for (const RenderStage which : kRenderStages) {
        // Stages that do not exist yet are skipped. Without a set-up pass there is no memory to
        // bind, and the command is dropped below.
        if (stages_[which] && pass_.isSetUp) {
            bindPassArguments(which);
        }
    }
    if (!pass_.isSetUp || resourceList.isFull()) {
        dropCommandWithoutRoom();
    }
}

// This memory belongs to a single hardware pass, so the slots must be set anew for each pass and
// for stages that are created during one.
void RenderContext::bindPassArguments(RenderStage which) {
    const ScsParameters& scs = pass_.sideOf(which).scsParameters;
    stages_[which]->setListedMemory(kRenderSlotScsParameters, scs.gpu, scs.resource);
    stages_[which]->setListedMemory(kRenderSlotIndirectionTable, pass_.indirectionTable.gpu, nullptr);
}

void RenderContext::endRenderPass() {
    endRenderPassCommon(PassEnd::Last);
    commitCommon(role.passStores());
}

// Ends one hardware pass, whether it is the encoder's last or the first part of a split. The steps
// may skip the command or split the pass in turn, so their order matters and the skip flag is read
// more than once.
void RenderContext::endRenderPassCommon(PassEnd end) {
    closeSequences();
    // A suspended pass does not store here, even if the encoder's role is to store. The part that
    // follows it does so.
    const bool stores = end != PassEnd::Suspended && role.passStores();
    const bool isWholePass = stores && role.passLoads();
    if (!isWholePass && framebuffer.anyMemoryless()) {
        // What its tiles hold cannot reach another command.
        ZQV_ERROR("A render pass with memoryless attachments cannot be cut in two, and will not run");
        skipCommand();
    }
    // Computed after the memoryless check, which may have skipped the command. A skipped command
    // gets no late discards and no final work.
    const bool storesAlone = stores && end == PassEnd::Last && !command().skip;
    if (storesAlone) {
        framebuffer.applyLateDiscards();
    }
    // A pass that loads, stores and draws nothing has only its clears to perform. If the
    // framebuffer allows it, these are made as a fast clear instead of a render.
    const bool onlyClears =
        storesAlone && !totals_.hasWork && role.passLoads() && framebuffer.isFastClearConversionAllowedForEmptyRender();
    if (storesAlone && !onlyClears) {
        // It may split the pass, and a first half must not store depth into the resolve target. So it comes before the
        // store actions are made final, which changes nothing more of colour.
        emitSWEndOfTileIfNeeded();
    }
    // Tested again, because the end-of-tile work above may have led to a skip.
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
    // Kept when the pass is only suspended, so that the usage of all its parts is gathered until
    // the one that stores.
    if (stores) {
        resourceGroupUsage.reset();
    }
}

// Decides how to give up when work did not fit. Inside a split handler, only that handler's draw
// is lost, because the pass is about to end in any case.
void RenderContext::dropPass() {
    if (callsSplitHandlers_) {
        ZQV_ERROR("A split handler's draw finds no room in the pass that is about to end, and is left out");
        return;
    }
    // Work that fills the list of each pass it is tried in leaves a new one behind, where nothing is missing.
    const NYQRenderSplitReasons missing = pendingSplitReasons();
    // With no reason pending, or with a full resource list, the general path for lack of room
    // applies. Only a full scissor or depth-bias table gets the message below, which names the
    // scissor table if both are full.
    if (command().skip || missing == 0 || (missing & NYQRenderSplitResourceListFull)) {
        return dropCommandWithoutRoom();
    }
    ZQV_ERROR("A render pass that cannot be split has filled its %s table, and will not run",
              missing & NYQRenderSplitScissorTableFull ? "scissor" : "depth-bias");
    skipCommand();
}

// Works out afresh which limits stand in the way of one more draw. Zero means that nothing is
// missing.
NYQRenderSplitReasons RenderContext::pendingSplitReasons() const {
    return (resourceList.isFull() ? NYQRenderSplitResourceListFull : 0) |
           (tables_.canHoldScissors(std::max(clipRects_.viewportCount(), 1u)) ? 0 : NYQRenderSplitScissorTableFull) |
           (tables_.canHoldDepthBiases(1) ? 0 : NYQRenderSplitDepthBiasTableFull);
}

// Ends the hardware pass and begins another that continues it. After true, the caller must list
// and reserve everything again, because the new pass has only what is rebound here. After false,
// nothing has changed.
bool RenderContext::splitIfPossible(NYQRenderSplitReasons reasons, NullResources nulls) {
    if (!canSplit()) {
        return false;
    }
    reasons |= pendingSplitReasons();
    // While this is set, dropPass() leaves out a handler's draw instead of dropping the command.
    callsSplitHandlers_ = true;
    // Runs the handlers from the last added to the first: three are visited as 2, 1, 0. The index
    // only falls, so a handler added during the loop is not called in this split.
    for (size_t handler = splitHandlers_.size(); handler-- > 0;) {
        const SplitHandler copy = splitHandlers_[handler];  // It may add another.
        copy(reasons);
    }
    callsSplitHandlers_ = false;

    // Comes before the end of the pass, while work can still be added to it.
    storeAsPartialRender();
    // Taken once, so that both passes list the same memory. The pass that ends may read and write
    // it, and the one that begins only reads it.
    const TravikResourceInfo arguments = pools[Pool::Arguments].resource->res().info;
    listWithoutHolding(arguments, kUsageReadWrite | kUsageFragmentReadWrite);
    std::ignore = barriers.foldAliasBarriers();  // It stays owed until the encoder ends.
    endRenderPassCommon(PassEnd::Suspended);
    // Set between the two passes. The first ends in its own role, and beginRenderPass() then
    // already sees that it resumes.
    role.resumesPass = true;
    // Code that was preparing work when the split came compares this count to find out that its
    // listing is lost.
    ++hardwarePassCount_;
    traceEvent(kRenderTraceSplit, reasons);

    beginRenderPass();
    listWithoutHolding(arguments, kUsageRead | kUsageFragmentRead);
    rebindResources(nulls);
    relistDeclarations();
    markAllStateDirty();
    dirty.renderStateBits |= RenderStateBit::kDepthRanges;
    return true;
}

// Lists again whatever the encoder still has bound, since the new pass's resource list does not
// contain it. Stages without a program are passed over. A stage has a program only while a
// pipeline is set, so pipeline_ is dereferenced without a test.
void RenderContext::rebindResources(NullResources nulls) {
    for (const RenderStage which : kRenderStages) {
        if (variants_[which]) {
            allowFor(*pipeline_, which);
            stages_[which]->makeAllResident(nulls);
        }
    }
    if (pipeline_) {
        listPipelineResources();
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

// Marks state for the next flush without emitting any. The tile stage is left out of the loop, and
// stages without a program have no bits to add.
void RenderContext::markAllStateDirty() {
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

// Binding

void RenderContext::setBytes(RenderStage which, std::span<const std::byte> bytes, uint32_t index, uint32_t stride) {
    constexpr size_t kAlignment = 16;
    StageBindings& bindings = stage(which);
    // The allocation is rounded up to 16 bytes, while the view keeps the real size: 20 bytes take
    // 32, but are bound as 20.
    const auto copy =
        allocateBetweenDraws<std::byte>(bindings.recordPool(), alignUp(bytes.size(), kAlignment), kAlignment);
    // If there was no room, the index keeps its earlier binding.
    if (copy) {
        std::ranges::copy(bytes, copy.cpu);
        bindings.setBufferView(copy.gpu, bytes.size(), pools[bindings.recordPool()].resource, index, stride);
    }
}

void RenderContext::setThreadgroupMemoryOffset(uint32_t offset, uint32_t index) {
    const uint32_t word = offset + kThreadgroupOffsetFlag;
    tileTable_.threadgroupOffsets[index] = word;
    // exchange() stands first, so the fragment table is updated even if no fragment program is
    // set. A program is marked only if the word really changed.
    if (std::exchange(fragmentTable_.threadgroupOffsets[index], word) != word && fragmentVariant()) {
        dirty.renderStateBits |= RenderStateBit::kFragmentProgram;
    }
}

void RenderContext::setToolsDispatchBuffer(GpuAddress address, uint32_t which, NYQRenderStages stages) {
    // A tool reaches the application's indices with a negative number.
    const uint32_t index = kRenderSlotToolsDispatch + which;
    for (const RenderStage target : kRenderStages) {
        if (testBit(stages, target)) {
            stage(target).setAddress(index, address);
            // Set for indices from kUserTableBuffers up, and never cleared here, so a mark from an
            // earlier call stays.
            toolsRecordPending_[target] |= index >= kUserTableBuffers;
        }
    }
    // A negative number arrives as a very large unsigned one, so it fails the size test and does
    // not index this table.
    if ((stages & NYQRenderStageTile) && which < tileTable_.toolsDispatchBuffers.size()) {
        tileTable_.toolsDispatchBuffers[which] = address;
    }
    dirty.renderStateBits |= RenderStateBit::kFullFlush;
}

void RenderContext::useResources(std::span<NYQResource* const> resources, ResourceUsage listFlags, ResourceUsage use) {
    // Declaring a resource may set the flag. Comparing it with its earlier value limits the full
    // flush to the call that changes it.
    const bool wroteCompressedTexture = writesCompressedTexture;
    for (const NYQResource* resource : resources) {
        if (resource) {
            declareResource(*resource, listFlags, use);
        }
    }
    if (writesCompressedTexture != wroteCompressedTexture) {
        dirty.renderStateBits |= RenderStateBit::kFullFlush;
    }
}

// State

void RenderContext::setViewports(std::span<const NYQViewport> viewports) {
    // An empty list, or one beyond the capacity, is reported and leaves the earlier viewports in
    // force.
    if (viewports.empty()) {
        return sys::reportFailure("%s without a viewport has no effect", __func__);
    }
    if (!checkRange(0, viewports.size(), clipRects_.capacity(), "viewports")) {
        return;
    }
    clipRects_.setViewports(viewports, framebuffer.nativeSamplePositions);
    dirty.renderStateBits |= RenderStateBit::kScissor | RenderStateBit::kRasterToken | RenderStateBit::kDepthRanges;
    telemetryUsage.set(Usage::MultiViewport, viewports.size() > 1);
}

// Unlike setViewports(), this has no test of its own for an empty list. Too many rectangles leave
// the earlier ones in force.
void RenderContext::setScissorRects(std::span<const NYQScissorRect> rects) {
    if (!checkRange(0, rects.size(), clipRects_.capacity(), "scissors")) {
        return;
    }
    clipRects_.setScissors(rects);
    dirty.renderStateBits |= RenderStateBit::kScissor;
}

void RenderContext::setDepthClipMode(NYQDepthClipMode mode) {
    fixedFunction.setDepthClipMode(mode);
    const bool clamps = mode == NYQDepthClipMode::Clamp;
    // Scissors and depth ranges depend only on whether depth is clamped, so they are marked just
    // when that changes. Setting the same mode twice costs no new entries.
    if (std::exchange(clipRects_.depthClampEnabled, clamps) != clamps) {
        dirty.renderStateBits |=
            RenderStateBit::kScissor | RenderStateBit::kScissorEntries | RenderStateBit::kDepthRanges;
    }
    telemetryUsage.set(clamps ? Usage::DepthClipClamp : Usage::Unreported);
}

void RenderContext::setProvokingVertexMode(NYQProvokingVertexMode mode) {
    fixedFunction.setProvokingVertexMode(mode);
    // Stored even if no fragment program is set, so that one set later finds the value. The marks
    // below matter only to a program that is already bound.
    fragmentTable_.lastVertexProvokes = mode == NYQProvokingVertexMode::Last;
    if (fragmentVariant()) {
        dirty.renderStateBits |= RenderStateBit::kFragmentProgram;
        dirty.markValue(RenderStage::Fragment, RenderStateValue::ProvokingVertex);
    }
}

void RenderContext::setDepthStencilState(const DepthStencilState& state) {
    fixedFunction.setDepthStencilState(state);
    updateDepthDirection();
    // Kept for the next hardware pass, which starts from it. The current pass gathers the needs of
    // every state bound so far: if the first state loads depth and the second needs nothing, the
    // load remains.
    boundDepthStencilUse_ = state.load_store_needs;
    pass_.depthStencilUse |= state.load_store_needs;
}

void RenderContext::setBlendColor(const std::array<float, 4>& color) {
    fragmentTable_.blendColor = color;
    dirty.markValue(RenderStage::Fragment, RenderStateValue::BlendColor);
    bindStatelessPsoMetadataArgumentBuffer(false);
}

void RenderContext::setAlphaTestReferenceValue(float value) {
    fragmentTable_.alphaTestReference = value;
    dirty.markValue(RenderStage::Fragment, RenderStateValue::AlphaTestReference);
}

// Checks everything before it changes anything, so a refused call leaves the earlier mode and
// offset. Disabling needs no buffer and skips the checks.
void RenderContext::setVisibilityResultMode(NYQVisibilityResultMode mode, uint64_t offset) {
    if (mode != NYQVisibilityResultMode::Disabled) {
        const NYQBuffer* results = framebuffer.passResource;
        // The greatest offset must still have room for a whole result, so the end of the permitted
        // range lies eight bytes beyond it.
        const uint64_t limit = device.object.maxVisibilityQueryOffset() + sizeof(uint64_t);
        if (!checkObject(results, "visibility buffer") ||
            !checkRange(offset, sizeof(uint64_t), std::min(limit, results->length()), "bytes of visibility results")) {
            return;
        }
    }
    // Counted in results, not bytes: offset 24 becomes 3. The 16-bit field reaches 65535, which is
    // byte offset 524280.
    visibilityOffset_ = mode == NYQVisibilityResultMode::Disabled ? 0 : narrow<uint16_t>(offset / sizeof(uint64_t));
    fixedFunction.setVisibilityResultMode(mode, visibilityOffset_);
    if (mode == NYQVisibilityResultMode::Disabled) {
        return;
    }
    if (visibilityResetAtPassStart_) {
        telemetryUsage.set(Usage::OcclusionQuery);
        // Each result is cleared once, before its first use. Room is secured first, because
        // clearVisibility() relies on the reservation.
        if (framebuffer.passResource && !hasClearedVisibility(visibilityOffset_) &&
            withRoom([this] { return reserveVisibilityClear(); })) {
            clearVisibility(visibilityOffset_);
        }
    }
    // Must be set before the call below, which does nothing unless the pass uses visibility.
    totals_.usesVisibility = true;
    listVisibilityBufferIfUsed();
}

// Clearing the bit keeps the buffer from being listed again until the bit is next set, so callers
// may call this as often as they like.
void RenderContext::listVisibilityBufferIfUsed() {
    if (totals_.usesVisibility && (dirty.renderPassBits & RenderPassBit::kVisibilityBuffer)) {
        framebuffer.addGPUResources(*this, Framebuffer::kPassResource);
        dirty.renderPassBits &= ~RenderPassBit::kVisibilityBuffer;
    }
}

void RenderContext::decide(const PassDecision& decision) {
    if (const auto* target = std::get_if<PassDecision::ResolveTarget>(&decision.what)) {
        retainResource(target->image.resource);  // It may be the end of the pass that uses it.
    }
    // A sub-encoder does not end the whole pass, so its decisions wait until joinTo() passes them
    // on. Otherwise they apply to the framebuffer at once.
    if (role.isParallelSubEncoder) {
        decisions_.push_back(decision);
    } else {
        framebuffer.apply(decision);
    }
}

// Only depth and stencil are reported. Depth counts with either of two actions, stencil with a
// plain store alone, and a colour attachment gives Unreported.
Usage usageOfStoreAction(uint32_t attachment, NYQStoreAction action) {
    const bool stores = action == NYQStoreAction::Store;
    if (attachment == kDepthAttachment && (stores || action == NYQStoreAction::CustomSampleDepthStore)) {
        return Usage::DepthStore;
    }
    return attachment == kStencilAttachment && stores ? Usage::StencilStore : Usage::Unreported;
}

void RenderContext::setStoreAction(uint32_t attachment, NYQStoreAction action) {
    decide({attachment, action});
    telemetryUsage.set(usageOfStoreAction(attachment, action));
}

void RenderContext::setResolveTarget(uint32_t attachment, const PassDecision::ResolveTarget& target) {
    // Comes first, because decide() retains the resource before it is tracked and listed.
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

void RenderContext::setCleared(uint32_t attachment) {
    // Ignored if the pass already loads the attachment, since earlier work then depends on what it
    // held.
    if (!(pass_.depthStencilUse & DepthStencilTransfer::load(attachment))) {
        decide({attachment, PassDecision::Cleared{}});
    }
}

void RenderContext::joinTo(JoinedPass& pass) {
    closeSequences();
    linkPatchCount_ += totals_.visibility.keepResults(pass.countedVisibility);
    // Taking the decisions out leaves the list empty, so a second call would not pass them on
    // again.
    for (const PassDecision& decision : std::exchange(decisions_, {})) {
        // An earlier part may need what the attachment held.
        if (!std::holds_alternative<PassDecision::Cleared>(decision.what) ||
            !(pass.usedTransfers & DepthStencilTransfer::load(decision.attachment))) {
            pass.decisions.push_back(decision);
        }
    }
    // Done after the loop, so that the decisions are tested against earlier parts only. After a
    // split, depthStencilUse tells of the last hardware pass alone, so both depth and stencil are
    // assumed to have been loaded.
    pass.usedTransfers |= hardwarePassCount_ > 1 ? DepthStencilTransfer::kLoads : pass_.depthStencilUse;
}

}  // namespace ZQV
