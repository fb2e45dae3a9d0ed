/*
 * Opens a hardware pass and writes what must stand in it before the application's first draw. A
 * fresh command record is created first, and the later steps fill it through pass_.record while
 * they take space from the pools. The steps run in a fixed order, and the first one without room
 * ends the setup. That failure is not returned to the caller but kept in pass_.isSetUp, which must
 * be tested before the pass is used. State that outlives a hardware pass is in totals_, whereas
 * pass_ starts anew.
 */
#include "programs/driver/zqvs_driver_shaders.h"
#include "render/pass/zqvs_render_pass_context.h"
#include "render/pass/zqvs_render_trace.h"

namespace ZQV {
namespace {

constexpr uint32_t kClusteredAnisotropyControl = 3;
constexpr uint32_t kKickSlotFlags = BitField<2>{}(1) | BitField<3, 2>{}(kClusteredAnisotropyControl);

}  // namespace

void RenderPassContext::beginHardwarePass() {
    // Discards all state of the previous hardware pass, including its pointers to driver draws,
    // whose counts must therefore be final by now.
    pass_ = {device.spillFigures};
    ++hardwarePassCount_;
    barriers.stages.pass |= kStageFragment;
    traceEvent(kRenderTraceBegin, framebuffer.anyMemoryless());

    // Must come before the steps below, which write through this pointer.
    pass_.record = &newCommand<ZQVRenderCommandRec>(SegmentKind::Render);
    tables_.beginPass(pass_.record->render.common);
    // The scissor of an earlier hardware pass does not carry over to the new tables, so the next
    // draw has to write it again.
    dirty.renderStateBits |= RenderStateBit::kScissor | RenderStateBit::kScissorEntries;
    if (framebuffer.visibilityBuffer) {
        dirty.renderPassBits |= RenderPassBit::kVisibilityBuffer;
    }

    // The resources are listed even if the setup fails.
    pass_.isSetUp = setupPass();
    listPassResources();
}

// Returns false at the first step that finds no room, leaving the record partly filled.
bool RenderPassContext::setupPass() {
    constexpr size_t kFixedBlockBytes = 32;
    constexpr size_t kFirstStreamBytes = 48;
    constexpr size_t kFirstStateBytes = 1060;

    const PoolRecord<> fixedBlock = pools.tryAllocate(Pool::GeometryState, kFixedBlockBytes, kFixedBlockBytes);
    // The stall block is written before the start of the control stream is taken below, so the
    // pass does not begin with it.
    if (!fixedBlock || (forceStallZStoreWA_ && !emitStallBlock()) ||
        !reserveDrawStream(pools, Pool::DrawStream, kFirstStreamBytes) ||
        !pools.tryReserve(Pool::RenderState, kFirstStateBytes)) {
        return false;
    }
    ZQVTACommandRec& tiling = pass_.record->tiling;
    // Taken after the reservations, because a reservation can move a pool to a new buffer.
    tiling.controlStream = stream().gpuAddress();
    tiling.fixedBlock = fixedBlock.gpu;
    tiling.fixed560 = 1;
    writePassRecord();
    if (!setupContextSwitchAreas() || !loader_.setupRenderCommand(*pass_.record, role.passLoads())) {
        return false;
    }
    allowForDriverPrograms();

    if (!tables_.reserveScissorSpace(1)) {
        return false;
    }
    // The pass's first scissor covers the whole target. The rectangle lists both x bounds before
    // both y bounds.
    tables_.appendScissor(ScissorBits::make(ClipRect{0, framebuffer.width, 0, framebuffer.height}));

    // If no clear is emitted here, pass_.visibilityClear.start stays null and
    // reserveVisibilityClear() returns false for the rest of the pass. Both driver draws begin
    // with a count of 0, which grows as the application's draws need them.
    const bool clearsVisibility = visibilityResetAtPassStart_ && framebuffer.visibilityBuffer;
    return (!clearsVisibility || emitVisibilityClear()) && (!framebuffer.hasMutableRateMap() || emitVRRPatchDraw()) &&
           setupPassArguments();
}

void RenderPassContext::writePassRecord() {
    auto& [tiling, render] = *pass_.record;
    framebuffer.assignSampleConfiguration(render);
    if (framebuffer.visibilityBuffer) {
        render.visibilityBuffer = framebuffer.visibilityBuffer->gpuAddress() & ZQV3DCommandRec::kVisibilityAddressMask;
    }
    // Memoryless attachments have no memory to store to and reload from, so the pass must run in
    // one piece. canSplit() applies the same rule.
    tiling.cannotSplit = render.cannotSplit = framebuffer.anyMemoryless();
    tiling.skipRender = render.common.skipRender = skipsRender();
    tiling.kickSlotFlags = render.kickSlotFlags = kKickSlotFlags;

    render.common.passFlags =
        PassFlagsWord::kAlwaysSet | (framebuffer.depthIsUnorm16() ? PassFlagsWord::kDepthIsUnorm16 : 0);
    // With a mutable rate map, the record carries neither the render area nor its flag.
    if (!framebuffer.hasMutableRateMap()) {
        render.common.passFlags |= PassFlagsWord::kHasRenderArea;
        render.common.renderArea = RenderAreaWord::kMaxX(framebuffer.width) | RenderAreaWord::kMaxY(framebuffer.height);
    }
}

bool RenderPassContext::setupContextSwitchAreas() {
    const ContextSwitcherGen3 switcher(device.coreConfig);
    // The areas are reserved first, as setupRenderCommand() has no way to report a lack of room
    // here.
    if (!switcher.reserveRenderAreas(pools)) {
        return false;
    }
    const ContextSwitcherGen3::RenderAreas areas = switcher.setupRenderCommand(pools);
    pass_.record->tiling.contextSwitchUpperArea = areas.geometryUpper;
    pass_.record->tiling.contextSwitchArea = areas.geometry;
    pass_.record->render.common.contextSwitchArea = areas.fragment;
    return true;
}

// Sets a base level of spill memory for both sides, before any application pipeline is known. Both
// sides are written to the record without a condition, so it holds valid figures even if no later
// program raises them.
void RenderPassContext::allowForDriverPrograms() {
    SpillInfoGen3& geometry = pass_.geometry.spill;
    SpillInfoGen3& fragment = pass_.fragment.spill;
    geometry.checkSpillParamsForVertex(geometry.getSpillParamsForVertex({}));
    fragment.checkSpillParamsForFragment(fragment.getSpillParamsForFragment(framebuffer.programSpillBytes()),
                                         tileSpillParams_);
    pass_.writeSpill(pass_.geometry);
    pass_.writeSpill(pass_.fragment);
    if (pass_.record->render.tracesSpill) {
        traceEvent(kRenderTraceSpill);
    }
}

// Writes a small draw sequence that the normal flow jumps over. A link in front leads past the
// block, while its start and its last link are kept in pass_.stallBlock, so that the stream can be
// routed through it later.
bool RenderPassContext::emitStallBlock() {
    const auto& programs = device.slots.get<DeviceUSCStateLoader>();
    // Has to cover all that follows, including both links, because the writes below are not
    // checked for room.
    if (!loader_.reserveStallZStoreWA(*programs.passthroughVertex, *programs.dummyFeedbackFragment)) {
        return false;
    }
    // Space for the link is taken now and filled at the end, when the address behind the block is
    // known.
    const PoolRecord<> jumpOver = stream().take(sizeof(VDM::Link));
    pass_.stallBlock.start = stream().gpuAddress();
    loader_.setupForceStallZStoreWAShaders(*programs.passthroughVertex, *programs.dummyFeedbackFragment);

    ISPFragmentRecord feedback;
    feedback.setProgram(DummyFeedbackFragmentProgramVariant::isp_control_bits);
    emitRasterToken(PPPEncoderGen6::RasterToken::wholeTarget(framebuffer.width, framebuffer.height), Pool::RenderState);
    emitStateRecord(pools, WindingRecord{});
    emitStateRecord(pools, feedback);
    emitStateRecord(pools, ISPMainRecord{});
    // Three vertices of a strip form a single triangle.
    stream().put(VDM::Draw::make(VDM::Primitive::TriangleStrip, 3));
    // Left unwritten here. Whoever routes the stream into the block must fill in where it
    // continues.
    pass_.stallBlock.finalLink = stream().take(sizeof(VDM::Link)).cpu;
    storeUnaligned(jumpOver.cpu, VDM::Link::to(stream().gpuAddress()));
    return true;
}

// Reserves everything up front, so the allocations below need no tests of their own.
bool RenderPassContext::setupPassArguments() {
    // Adding the alignment to the size leaves room for the worst padding. With an alignment of 16,
    // an offset of 40 is padded by 8 bytes to 48.
    constexpr size_t kScsBytes = sizeof(ScsPerKickParameters) + alignof(ScsPerKickParameters);
    constexpr size_t kTableAlignment = 16;
    if (!pools.tryReserve(Pool::FragmentArguments, kScsBytes) ||
        !pools.tryReserve(Pool::Arguments, kScsBytes + sizeof(PassDeviceTables) + kTableAlignment)) {
        return false;
    }
    pass_.geometry.scsParameters = createScsParameters(Pool::Arguments);
    pass_.fragment.scsParameters = createScsParameters(Pool::FragmentArguments);
    pass_.indirectionTable =
        pools.allocate<PassDeviceTables>(Pool::Arguments, sizeof(PassDeviceTables), kTableAlignment);
    *pass_.indirectionTable.cpu = {.samplePositions = framebuffer.samplePositionsInPixels()};
    // Must follow the assignment above, which overwrites the whole table.
    pass_.indirectionTable->privateData = storage.privateData.address();
    return true;
}

// Repeated for each hardware pass. Of the driver's resources, null ones are passed over by
// listDriverResource().
void RenderPassContext::listPassResources() {
    framebuffer.addGPUResources(*this, Framebuffer::kAllAttachments);
    listDriverResource(device.nullTexture.buffer.get());
    listDriverResource(storage.privateData.buffer);
    if (counterSampling_.storage) {
        addResource(*counterSampling_.storage, kUsageCounterSamples);
    }
}

}  // namespace ZQV
