// The flush, which turns changed state into records and control-stream words before a draw. Its first half reserves
// room, and clears no dirty bits, so that it can be repeated after a split of the pass. The second half only writes.
#include "programs/pipelines/zqvs_indirect_needs.h"
#include "render/context/zqvs_render_context.h"

namespace ZQV {
namespace {

// What every flush reserves in Pool::RenderState, however little of it is dirty. The second half
// writes without checks, so a new record written to that pool there has to fit in this size as
// well.
constexpr size_t kDrawStateBytes = 636;
constexpr size_t kSmallRecordAlignment = 16;

/// Not inlined, as the flush would run out of registers.
[[gnu::noinline, gnu::flatten]] void makeMarkedBuffersResident(StageBindings& bindings) {
    bindings.makeMarkedBuffersResident();
}

}  // namespace

/// Flattened, so that the stage is a constant in the functions that vertex and mesh draws share.
[[gnu::flatten]] bool RenderContext::encodeAndEmitRenderState(FlushKind kind) {
    const VertexProgramVariant* vertex = vertexVariant();
    // Keep the dirty bits: without any, the next draw would skip the flush, and run without a vertex program.
    if (!vertex && kind == FlushKind::Draw) [[unlikely]] {
        sys::reportFailure("A draw without a pipeline for it has no effect");
        return false;
    }
    // Flushes for indirect commands may go on without a vertex variant. The null view then makes
    // the first half reserve nothing for a vertex program, and the second half emit none.
    const ProgramView* view = vertex ? &vertex->view() : nullptr;
    PendingDraw draw{kind};
    totals_.hasWork = true;
    barriers.stages.work |= kStageVertex;
    // The callback may run more than once, so it fills in draw's fragment and groups afresh each
    // time.
    if (!withRoom([&] { return prepareVertexDraw(draw, view); })) {
        return false;
    }

    // No step can fail after this point, which is why the dirty bits may be cleared here.
    const uint64_t changed = consumeDirtyState(draw, {RenderStage::Vertex, RenderStage::Fragment});
    // CommandsOfPipeline never takes this branch, as its emitsPrograms() is false. If the vertex
    // program has changed, it takes the second one, which puts only the address of the variant's
    // state record.
    if (vertex && draw.emitsPrograms() && (changed & RenderStateBit::kEmitVertex)) {
        loader_.emitVertexProgramVariantAndArguments(
            *vertex, *view, vertex_.sections(),
            {rasterizes(), fixedFunction.provokingVertexCode(), vertexTable_.amplificationCount,
             (changed & RenderStateBit::kVertexProgram) != 0});
    } else if (vertex && (changed & RenderStateBit::kVertexProgram)) {
        stream().put(vertex->esl_state.state_record_address());
    }
    emitFragmentProgram(changed, draw);
    if (changed & RenderStateBit::kAllFixedFunction) {
        emitFixedFunctionState(changed, draw, vertexRasterTokenPool());
    }
    return true;
}

// The first half of a flush: making resources resident and reserving room

bool RenderContext::prepareVertexDraw(PendingDraw& draw, const ProgramView* vertex) {
    // Shared arguments come first because they set slots in the stages' bindings: device pools,
    // pipeline metadata and depth ranges.
    if (!prepareSharedArguments(draw) || !prepareStage(RenderStage::Vertex, draw) ||
        !prepareStage(RenderStage::Fragment, draw)) {
        return false;
    }
    acquireDepthBounceBuffer();
    // Extracted only after the steps above, since those can still change program arguments. The
    // second half uses this same result through draw.groups, so both halves decide alike whether a
    // program is emitted.
    draw.groups = loader_.extractProgramVariantArgumentDirtyBits(vertexVariant(), fragmentVariant(), dirty);
    const bool emitsVertex = vertex && ((dirty.renderStateBits | draw.groups) & RenderStateBit::kEmitVertex);
    // The raster token is reserved at its largest size, for kMaxViewports, whether or not it is
    // dirty. The pool must be the one that the second half passes to emitFixedFunctionState.
    return (!emitsVertex || loader_.reserveProgram(*vertex, kGeometryProgramPools)) &&
           pools.tryReserve(vertexRasterTokenPool(), PPPEncoderGen6::RasterToken::byteSizeFor(kMaxViewports)) &&
           reserveSharedSpace(draw);
}

bool RenderContext::prepareSharedArguments(PendingDraw& draw) {
    // Comes before bindDevicePools, which dereferences the pass's indirection table.
    if (!pass_.isSetUp) [[unlikely]] {
        return false;
    }
    if (!devicePools.isCurrent()) [[unlikely]] {
        bindDevicePools();
    }
    // The flag is cleared only once the record has its memory, so a failed attempt is made again
    // when the first half is repeated.
    if (metadataPending_) [[unlikely]] {
        if (!emitSmallRecord(fragment_, kRenderSlotPipelineMetadata, std::as_bytes(std::span(&*metadata_, 1)))) {
            return false;
        }
        metadataPending_ = false;
    }

    const FragmentProgramVariant* fragment = fragmentVariant();
    // Null stands for no fragment program from here on, and later steps test this pointer before
    // they use the variant.
    draw.fragment = fragment ? &fragment->view() : nullptr;
    if (fragment) {
        allowForFragments(*fragment, *draw.fragment);
    }
    // This bit stays set until consumeDirtyState, so a repeated first half drops the record of the
    // attempt before and emits a new one.
    if (dirty.renderStateBits & RenderStateBit::kDepthRanges) {
        hasDepthRanges_ = false;
    }
    // Indirect commands get the record whatever the bound pipeline uses, while a direct draw gets
    // it only if its fragment program does. Once emitted, it is kept until the ranges change. As
    // for the patches, 2 viewports with a mutable rate map reserve 4.
    const bool needsDepthRanges = draw.isIndirect() || (fragment && fragment->usesDepthRanges);
    // With a mutable rate map, the GPU may have to patch two records for each viewport: its scissor and its tile range.
    return (!needsDepthRanges || hasDepthRanges_ || emitDepthRanges()) &&
           (!clipRects_.rateMapMutable || reserveRatePatches(2 * clipRects_.viewportCount()));
}

void RenderContext::bindDevicePools() {
    devicePools.update(storage, *pass_.indirectionTable.cpu, pass_.executesIndirectCommands,
                       [this](const DevicePoolSlots& slots, const Mempool::ChunkInfo& chunk) {
                           // The same chunk goes into the same slot of each stage that exists.
                           // Entries of stages_ can be null.
                           for (StageBindings* bindings : stages_) {
                               if (bindings) {
                                   bindings->setMemoryToList(slots.render, chunk.gpuAddress, chunk.resource);
                               }
                           }
                       });
    // Read after the update, so that the heap's address and sampler count are the current ones.
    setSamplerHeap(devicePools.addressOf(DevicePool::Samplers), devicePools.samplerCount());
    devicePools.listIndirectHeaps(storage);
}

bool RenderContext::emitSmallRecord(StageBindings& bindings, RenderSlot index, std::span<const std::byte> bytes) {
    const auto record = pools.tryAllocate<std::byte>(bindings.recordPool(), bytes.size(), kSmallRecordAlignment);
    // The slot changes only on success. After a failure it keeps its earlier binding, and the
    // false result makes the first half fail.
    if (record) {
        std::ranges::copy(bytes, record.cpu);
        bindings.setListedMemory(index, record.gpu, pools[bindings.recordPool()].resource);
    }
    return bool(record);
}

bool RenderContext::emitDepthRanges() {
    DepthRangesRecord record{clipRects_.viewportCount(), {}};
    // Fills all kMaxViewports entries, not just those in use; the record's first field holds the
    // count in use.
    for (uint32_t entry = 0; entry < kMaxViewports; ++entry) {
        const auto [first, second] = clipRects_.effectiveDepthRange(entry);
        // In Clip mode an all-ones pattern replaces the range. Otherwise the ends are sorted, so a
        // reversed range of 1 to 0 is stored as 0 to 1.
        record.ranges[entry] = fixedFunction.depthClipMode() == NYQDepthClipMode::Clip
                                   ? std::bit_cast<DepthRange>(UINT64_MAX)
                                   : DepthRange{std::min(first, second), std::max(first, second)};
    }
    // The flag takes the result of the allocation, so after a failure the next attempt emits the
    // record again.
    return hasDepthRanges_ = emitSmallRecord(fragment_, kRenderSlotDepthRanges, std::as_bytes(std::span(&record, 1)));
}

bool RenderContext::prepareStage(RenderStage which, const PendingDraw& draw) {
    StageBindings& bindings = *stages_[which];
    bindings.pollArgumentTable();
    // A stage without a program is no failure: it has nothing to make resident, and the flush goes
    // on.
    if (!variants_[which]) {
        return true;
    }
    // Skipped for indirect commands, with the flag left set, so a later direct draw still emits
    // the record. Only the first of the four addresses is filled in and the rest are zero. Object
    // and mesh stages get all four, the others two.
    if (toolsRecordPending_[which] && !draw.isIndirect() && bindings.usesBuffer(kRenderSlotToolsRecord)) [[unlikely]] {
        const std::array<GpuAddress, 4> record{bindings.driverBuffer(kRenderSlotToolsDispatch)};
        const size_t words = which == RenderStage::Object || which == RenderStage::Mesh ? 4 : 2;
        if (!emitSmallRecord(bindings, kRenderSlotToolsRecord, std::as_bytes(std::span(record).first(words)))) {
            return false;
        }
        toolsRecordPending_[which] = false;
    }

    const StageDirtyBits bits = dirtyBitsOf(which);
    // Must match consumeDirtyState, which keeps the buffer marks after a flush for indirect
    // commands because this step was skipped.
    if ((dirty.renderStateBits & bits.buffersNeedResidency()) && !draw.isIndirect()) {
        makeMarkedBuffersResident(bindings);
    }
    // Textures are handled for every kind of flush, which lets consumeDirtyState clear their marks
    // unconditionally.
    if (dirty.renderStateBits & bits.texturesNeedResidency()) {
        bindings.makeMarkedTexturesResident();
        allowForCompressedWrites(which, bindings.writesCompressedTexture());
    }
    // Goes by what the pipeline's stage declares, not by the textures that are bound, and so runs
    // even when no texture is dirty.
    if (declaresCompressedWrites) [[unlikely]] {
        allowForCompressedWrites(which, pipeline_->stage(which).loader_runtime_state.has_texture_stores);
    }
    return true;
}

void RenderContext::acquireDepthBounceBuffer() {
    auto& [buffer, state] = totals_.depthBounce;
    // The state leaves Possible on the first success, so a repeated first half or a later draw
    // doesn't fetch a second buffer.
    if (state == DepthReadWriteWAState::Possible && fragment_.depthAttachmentSampled && framebuffer.canStoreDepth())
        [[unlikely]] {
        buffer = device.depthBounceBuffer.getBufferInfo(framebuffer.getDepthRWBounceBufferSize());
        if (!buffer) {
            // The pass's draws sample its depth attachment, so new depth must go to this buffer instead.
            ZQV_FATAL("Failed to allocate the depth bounce buffer");
        }
        addDriverResource(*buffer, kUsageFragmentReadWrite);
        state = DepthReadWriteWAState::Acquired;
    }
}

bool RenderContext::reserveSharedSpace(const PendingDraw& draw) {
    // The dirty bits are still intact here, so this agrees with the test in emitFragmentProgram,
    // which sees the same bits after they have been consumed.
    const bool emitsFragment = draw.fragment && ((dirty.renderStateBits | draw.groups) & RenderStateBit::kEmitFragment);
    // The chain stops at the first failure, and a false result leads to a split of the pass. The
    // stream bytes cover the draw's own words as well as the flush, so beginDraw's callers need no
    // check. Scissor space is reserved for every viewport, even if the scissor turns out not to
    // need entries.
    return reserveDrawStream(pools, Pool::DrawStream, kDrawStreamBytes) &&
           pools.tryReserve(Pool::RenderState, kDrawStateBytes) &&
           (!emitsFragment || loader_.reserveProgram(*draw.fragment, loader_.fragmentPools())) &&
           tables_.reserveIndexRecord() && tables_.reserveScissorSpace(clipRects_.viewportCount()) &&
           tables_.reserveDepthBiasSpace() && !resourceList.isFull();
}

// The second half of a flush: writing records and the control stream

uint64_t RenderContext::consumeDirtyState(const PendingDraw& draw, std::initializer_list<RenderStage> stages) {
    // Acquired becomes InUse only in the second half, once the flush is certain to succeed.
    if (totals_.depthBounce.state == DepthReadWriteWAState::Acquired) [[unlikely]] {
        totals_.depthBounce.state = DepthReadWriteWAState::InUse;
    }
    // The bit outlives flushes that don't rasterize or have no fragment program.
    if (rasterizes() && fragmentVariant()) {
        dirty.renderPassBits &= ~RenderPassBit::kPassType;
    }

    // Collects the bits that stay dirty after this flush.
    uint64_t pending = 0;
    // These handlers add kTableIndices to the dirty bits, so they must run before the exchange at
    // the end. Otherwise the new indices would be left for a later flush. If there are reasons to
    // split the pass, kFullFlush stays set, and the next draw can't take beginDraw's shortcut.
    if (dirty.renderStateBits & (RenderStateBit::kScissor | RenderStateBit::kDepthBias)) {
        handleScissorUpdates();
        handleDepthBiasUpdates();
        pending |= pendingSplitReasons() ? RenderStateBit::kFullFlush : 0;
    }
#pragma GCC unroll 3
    for (const RenderStage which : stages) {
        StageDirtyState& marks = dirty[which];
        marks.arguments = {};
        marks.residencyTextures = {};
        // A flush for indirect commands doesn't make newly bound buffers resident: the next direct draw does.
        if (!draw.isIndirect()) {
            marks.residencyBuffers = {};
        } else if (marks.residencyBuffers.any()) {
            // With this bit kept, the next direct draw finds a nonzero dirty mask, flushes, and
            // has prepareStage handle the buffers.
            pending |= dirtyBitsOf(which).buffersNeedResidency();
        }
    }
    // Returns the old bits, including those that the handlers above have added, and leaves only
    // the pending ones behind.
    return std::exchange(dirty.renderStateBits, pending) | draw.groups;
}

void RenderContext::handleScissorUpdates() {
    uint64_t& bits = dirty.renderStateBits;
    if (!(bits & RenderStateBit::kScissor)) {
        return;
    }
    const bool changed = clipRects_.updateClipRegions(bits);
    // Returns before any entry is selected, so the table and its current index stay as they are.
    if (clipRects_.allRegionsTileAligned()) {
        return fixedFunction.setScissorTest(false);
    }
    // With a mutable rate map, the GPU updates the scissor entries itself, so only a new hardware pass needs new ones.
    const bool stale =
        clipRects_.rateMapMutable ? !pass_.hasOwnScissorEntries : (bits & RenderStateBit::kScissorEntries) != 0;
    // If neither holds, the entries chosen by an earlier flush remain in use, and
    // scissorTableEnabled_ still tells whether they apply.
    if (changed || stale) {
        selectScissorEntries();
    }
    fixedFunction.setScissorTest(scissorTableEnabled_);
}

void RenderContext::selectScissorEntries() {
    constexpr uint16_t kDefaultScissorIndex = 0;
    // There are three outcomes: the register replaces the table, the viewports get entries of
    // their own, or the default entry is used.
    if (clipRects_.canUseScissorConfigReg()) {
        scissorTableEnabled_ = false;
    } else if (clipRects_.anyPartialScreenClip() || clipRects_.viewportCount() > 1) {
        scissorTableEnabled_ = pass_.hasOwnScissorEntries = true;
        // Taken before anything is appended, so it is the index of the first new entry. With 5
        // entries in the table and 3 viewports, the index is 5 and the viewports use 5, 6 and 7.
        pass_.tableIndices.scissor = narrow<uint16_t>(tables_.scissorCount());
        for (uint32_t entry = 0; entry < clipRects_.viewportCount(); ++entry) {
            const uint16_t index = tables_.appendScissor(clipRects_.scissorBits(entry));
            // The entry is written now, but the GPU may have to rewrite it when the rate map
            // changes, so its address is recorded in a patch.
            if (clipRects_.rateMapMutable) {
                tables_.trackScissorPatch(
                    addRectanglePatch(VRRPatchRecord::Kind::Scissor, tables_.scissorAddress(index), entry));
            }
        }
    } else {
        pass_.tableIndices.scissor = kDefaultScissorIndex;
    }
    if (scissorTableEnabled_) {
        // Set while the flush is still consuming state, so this same flush emits the index record.
        dirty.renderStateBits |= RenderStateBit::kTableIndices;
    }
}

VRRPatchRecord& RenderContext::addRectanglePatch(VRRPatchRecord::Kind kind, GpuAddress target, uint32_t entry) {
    // Relies on the room from prepareSharedArguments, which reserves two patches for each
    // viewport: one of Kind::Scissor and one of Kind::Viewport.
    return addRatePatch(
        VRRPatchRecord::forRectangle(kind, clipRects_.layerCount, target, clipRects_.screenRegion(entry), entry));
}

void RenderContext::handleDepthBiasUpdates() {
    if (dirty.renderStateBits & RenderStateBit::kDepthBias) {
        const DepthBiasBits& bias = fixedFunction.depthBias();
        // The bias is converted here because it depends on the framebuffer's depth format; the
        // state in fixedFunction keeps the unconverted values.
        pass_.tableIndices.depthBias =
            tables_.appendDepthBias(framebuffer.depthIsUnorm16() ? bias.forUnorm16Depth() : bias);
        dirty.renderStateBits |= RenderStateBit::kTableIndices;
    }
}

void RenderContext::emitFragmentProgram(uint64_t changed, const PendingDraw& draw) {
    // The order matters little, but the null test must hold before the variant is dereferenced
    // below. Commands that inherit the bound pipeline stop at the second test.
    if (!draw.fragment || !draw.emitsPrograms() || !(changed & RenderStateBit::kEmitFragment)) {
        return;
    }
    const FragmentProgramVariant& fragment = *fragmentVariant();
    loader_.emitFragmentProgramVariantAndArguments(
        fragment, *draw.fragment, fragment.fragmentStateWords,
        pipeline_->varyingTable().blockAddress(fixedFunction.provokingVertexCode()), fragment_.sections(),
        loader_.fragmentLoadTransform(allocationOf(RenderStage::Fragment)));
}

void RenderContext::emitFixedFunctionState(uint64_t changed, PendingDraw draw, Pool rasterTokenPool) {
    if (changed & RenderStateBit::kVertexOutput) {
        emitStateRecord(pools, fixedFunction.outputs);
    }
    if (changed & RenderStateBit::kISPState) {
        // Indirect commands can bring pipelines of their own, so the bound fragment program can't
        // answer for them, and a value kept for the whole device is read instead. For a direct
        // draw, the null test guards the variant.
        const bool hasFeedback = draw.isIndirect() ? IndirectPipelineNeeds::of(device).hasDepthFeedback.load()
                                                   : draw.fragment && fragmentVariant()->hasDepthFeedback;
        if (hasFeedback && fixedFunction.neverPassesDepth()) {
            allowForDepthFeedback();
        }
        emitStateRecord(pools, fixedFunction.mainRecord(draw.isIndirect()));
        emitStateRecord(pools, fixedFunction.fragmentRecord());
    }
    if (changed & RenderStateBit::kRasterToken) {
        // The viewports' clip words start 4 bytes into the token and take 8 bytes each. Entry 2 is
        // therefore at byte 4 + 16 = 20, to which the patch's target adds kProgramAddressBias.
        const GpuAddress clipWords = emitRasterToken(clipRects_.rasterToken, rasterTokenPool) + sizeof(uint32_t);
        // The rate map is tested in the loop condition, so without a mutable one no patch is
        // added.
        for (uint32_t entry = 0; clipRects_.rateMapMutable && entry < clipRects_.viewportCount(); ++entry) {
            addRectanglePatch(VRRPatchRecord::Kind::Viewport,
                              clipWords + entry * sizeof(uint64_t) + VDM::kProgramAddressBias, entry);
        }
    }
    if (changed & RenderStateBit::kCullState) {
        // Without a pipeline, as can happen for indirect commands, a default record is emitted, so
        // this state is still defined.
        emitStateRecord(pools, pipeline_ ? pipeline_->cull_state : PipelineRasterRecord{});
        emitStateRecord(pools, fixedFunction.windingRecord());
    }
    // Writes the scissor and depth bias indices together, so a change to either one emits both.
    // They were settled by the handlers in consumeDirtyState.
    if (changed & RenderStateBit::kTableIndices) {
        tables_.emitIndexRecord(pass_.tableIndices);
    }
}

}  // namespace ZQV
