/*
 * Collects the draws that prepare indirect commands in side streams, and connects these to the
 * main control stream when the batch ends. `placeLinkSlot()` leaves a link in the main stream,
 * `reserve()` makes room, and the append methods add draws. `patchVDMControlStreamAndReset()` then
 * ends the side streams and redirects the link. The GPU follows it to the range stream, if there
 * is one, then to the patch-up stream, and returns to just behind the link.
 */
#include "render/pass/zqvs_indirect_batch.h"

#include "programs/pipelines/render/zqvs_render_pipeline.h"
#include "render/pass/zqvs_render_pass_context.h"

namespace ZQV {
namespace {

constexpr Pool kPatchUpStream = Pool::IndirectDrawStream;
constexpr Pool kRangeStream = Pool::IndirectDrawSideStream;
constexpr Pool kRangeRecords = Pool::IndirectRender;
constexpr Pool kPatchUpDrawArguments = Pool::ComputeState;
constexpr Pool kCallSlots = Pool::GeometryState;

}  // namespace

RenderIndirectExecutionContextGen4::RenderIndirectExecutionContextGen4(RenderPassContext& context, HardwarePass& pass,
                                                                       RenderUSCStateLoader& loader)
    : context_(context),
      pass_(pass),
      loader_(loader),
      patchUpPipeline_(getVDMPatchUpVariant(context.device, context.encoding == CommandEncoding::Newer)),
      rangePipeline_(getRangeExecutionVariant(context.device, context.encoding == CommandEncoding::Newer)) {}

bool RenderIndirectExecutionContextGen4::placeLinkSlot() {
    // A batch counts as open once emitPatchUpProgram() has set this address, not when its link is
    // placed.
    if (batch_.patchUpStreamStart != 0) {
        return true;
    }
    if (!reserveDrawStream(context_.pools, Pool::DrawStream, sizeof(VDM::Link))) {
        return false;
    }
    batch_.linkSlot = context_.pools[Pool::DrawStream].take(sizeof(VDM::Link)).cpu;
    // Read after the link is taken, so this is the address right behind it.
    batch_.returnAddress = context_.pools[Pool::DrawStream].gpuAddress();
    // Until the batch closes, the link only leads to the next word of the main stream. If nothing
    // is appended, the GPU simply continues there.
    storeUnaligned(batch_.linkSlot, VDM::Link::to(batch_.returnAddress));
    return true;
}

void RenderIndirectExecutionContextGen4::setUpRangeRecords() {
    if (!context_.pools[kRangeRecords].cursor) {
        context_.pools.reserve(kRangeRecords, sizeof(RenderRangeRecord));
    }
}

bool RenderIndirectExecutionContextGen4::reserve(bool rangeIsInBuffer) {
    DataBufferAllocator& pools = context_.pools;
    if (!reserveDriverDraw(patchUpPipeline_, kPatchUpStream)) {
        return false;
    }
    // The range record must be reserved before needsRangeDraw() is asked. If the reservation moves
    // the pool to another buffer, the next record no longer adjoins the previous one, and a new
    // draw is needed.
    return !rangeIsInBuffer || (pools.tryReserve(kRangeRecords, sizeof(RenderRangeRecord)) &&
                                pools.tryReserve(kPatchUpDrawArguments, sizeof(NYQDrawPrimitivesIndirectArguments)) &&
                                pools.tryReserve(kCallSlots, sizeof(RenderCallSlot)) &&
                                (!needsRangeDraw() || reserveDriverDraw(rangePipeline_, kRangeStream)));
}

bool RenderIndirectExecutionContextGen4::needsRangeDraw() const {
    // In a new batch `nextRangeRecord` is 0, so the first range gets a draw. Later ranges share it
    // while their records follow each other without a gap.
    return context_.pools[kRangeRecords].gpuAddress() != batch_.nextRangeRecord;
}

// Each reservation includes room for the end of the stream, which is why endStream() can write
// without reserving. Spill memory is raised here too, before the draw that needs it is emitted.
bool RenderIndirectExecutionContextGen4::reserveDriverDraw(const RenderPipeline& pipeline, Pool stream) {
    // One draw, and the barrier and the link that end the control stream.
    constexpr size_t kStreamBytes = 208;
    const VertexProgramVariant& program = *pipeline.vertex_variant();
    loader_.addProgramResources(program);
    if (pass_.geometry.spill.checkSpillParamsForVertex(pipeline.vertex_spill_params)) {
        pass_.writeSpill(pass_.geometry);
    }
    return reserveDrawStream(context_.pools, stream, kStreamBytes) &&
           context_.pools.tryReserveMore(Pool::RenderState, sizeof(DriverDrawRecords)) &&
           loader_.reserveProgram(program.view(), kGeometryProgramPools, kReserveExtend);
}

// Emits the program and its arguments, but no draw. The caller must put the draw into the same
// stream right afterwards.
void RenderIndirectExecutionContextGen4::emitDriverDraw(const RenderPipeline& pipeline,
                                                        std::array<GpuAddress, 2> arguments, Pool stream) {
    const VertexProgramVariant& program = *pipeline.vertex_variant();
    loader_.emitPatchingProgram(program, program.view(), arguments, stream);
    ++context_.commandTokens.running;
}

void RenderIndirectExecutionContextGen4::emitPatchUpProgram(GpuAddress commands, GpuAddress parameters) {
    // Must come before the program is emitted, so that the stream's start includes the state of
    // its first draw.
    if (batch_.patchUpStreamStart == 0) {
        batch_.patchUpStreamStart = context_.pools[kPatchUpStream].gpuAddress();
    }
    emitDriverDraw(patchUpPipeline_, {commands, parameters}, kPatchUpStream);
}

void RenderIndirectExecutionContextGen4::appendDirectRange(GpuAddress commands, GpuAddress parameters,
                                                           uint32_t commandCount) {
    emitPatchUpProgram(commands, parameters);
    // Draws one point for each command, so 12 commands give 12 vertices.
    context_.pools[kPatchUpStream].put(VDM::Draw::make(VDM::Primitive::Point, commandCount));
}

GpuAddress RenderIndirectExecutionContextGen4::appendRangeInBuffer(GpuAddress commands, GpuAddress parameters,
                                                                   GpuAddress range) {
    DataBufferAllocator& pools = context_.pools;
    if (needsRangeDraw()) {
        if (batch_.rangeStreamStart == 0) {
            batch_.rangeStreamStart = pools[kRangeStream].gpuAddress();
        }
        // The draw gets the address of the record that is written further below. The records of
        // later ranges follow it in memory.
        emitDriverDraw(rangePipeline_, {pools[kRangeRecords].gpuAddress()}, kRangeStream);
        const auto draw = pools[kRangeStream].take<VDM::Draw>();
        *draw.cpu = VDM::Draw::make(VDM::Primitive::Point, 0);
        // The vertex count stays reachable because it grows with each range that shares the draw.
        // Three adjacent ranges end up as one draw with 3 vertices.
        batch_.rangeCount = &draw->vertexCount;
    }

    // For now, the call slot only returns, and `drawArguments` describe a draw without vertices. Before they are used,
    // a GPU program reads the range of commands at address `range`, and completes the call slot and `drawArguments`.
    const auto callSlot = pools[kCallSlots].take<RenderCallSlot>();
    callSlot->returnWord = VDM::kReturnWord;
    const GpuAddress drawArguments = pools[kPatchUpDrawArguments].put(NYQDrawPrimitivesIndirectArguments{0, 1, 0, 0});

    pools[kRangeRecords].put(
        RenderRangeRecord{commands, range, drawArguments, callSlot.gpu + VDM::kProgramAddressBias});
    // Must be read after the record is written, as needsRangeDraw() compares it with the place of
    // the next record.
    batch_.nextRangeRecord = pools[kRangeRecords].gpuAddress();
    ++*batch_.rangeCount;

    emitPatchUpProgram(commands, parameters);
    // The CPU doesn't know how many commands the range holds, so this draw takes its vertex count
    // from `drawArguments`. The barrier at the end of the range stream makes it wait until they
    // are complete.
    pools[kPatchUpStream].put(VDM::IndirectDraw::make(VDM::Primitive::Point, drawArguments));
    return callSlot.gpu;
}

// The barrier has to precede the link, because nothing behind the link is executed.
void RenderIndirectExecutionContextGen4::endStream(Pool stream, uint32_t barrier, GpuAddress next) {
    context_.pools[stream].put(barrier);
    context_.pools[stream].put(VDM::Link::to(next));
    ++pass_.barrierCount;
}

void RenderIndirectExecutionContextGen4::patchVDMControlStreamAndReset() {
    // Resetting the batch first means that the next placeLinkSlot() places a new link, even if
    // this call returns early.
    const Batch batch = std::exchange(batch_, {});
    prepared_.clear();
    if (batch.patchUpStreamStart == 0) {
        return;
    }
    if (batch.rangeStreamStart != 0) {
        // Ranges must be read before the commands are patched, so this stream leads into the
        // patch-up stream and not back to the main one.
        endStream(kRangeStream, VDM::BarrierWord::kAfterRanges, batch.patchUpStreamStart);
    }
    endStream(kPatchUpStream, VDM::BarrierWord::kBetweenGeometryStages, batch.returnAddress);
    // The main stream is redirected last, when both side streams have their ends. With ranges, the
    // path is link, range stream, patch-up stream, `returnAddress`; without them, the range stream
    // is left out.
    storeUnaligned(batch.linkSlot,
                   VDM::Link::to(batch.rangeStreamStart != 0 ? batch.rangeStreamStart : batch.patchUpStreamStart));
}

}  // namespace ZQV
