/*
 * Labels the programs of a render pass for a profiler, in two outputs: ring records, and entries
 * in a program address table if the render context has a capture. The constructor records the
 * background and end-of-tile programs. beforeInvocation() and afterInvocation() then bracket a
 * draw and share clones_, so they must be called in that order. finish() adds what is known only
 * when the pass has ended, such as the fast-clear programs.
 */
#include "render/encoder/zqvs_sampled_render_context.h"

namespace ZQV {

SampledRenderContext::SampledRenderContext(RenderContext& context, ProgramInfoRing ring, bool clonesIntersectionTables)
    : context_(context),
      ring_(ring),
      clonesIntersectionTables_(clonesIntersectionTables),
      table_(context.capture() ? context.capture()->programAddressTable() : makeRef<_NYQProgramAddressTable>()) {
    context.takeSamplingIdentifier();
    const Framebuffer& framebuffer = context.framebuffer;
    recordPassProgram(Tag::Background, framebuffer.getBGOProgramVariant(Framebuffer::PassProgram::Main), "bgo");
    recordPassProgram(Tag::EndOfTile, framebuffer.getEOTProgramVariant(Framebuffer::PassProgram::Main), "eot");
    if (ProgramAddressCapture* capture = context.capture()) {
        capture->appendStateLoads();
        capture->appendProfileControl();
    }
}

// The number goes up after the records are written, so the first draw is 0. A call without a
// pipeline writes no records but still uses up a number, which keeps the count in step with the
// calls.
void SampledRenderContext::beforeInvocation(const RenderPipeline* pipeline) {
    if (pipeline) {
        duplicateShaderAddresses(*pipeline);
    }
    ++invocation_;
}

void SampledRenderContext::afterInvocation(const RenderPipeline* pipeline) {
    // If the draw has split the pass, the new command's resource list lacks the cloned function tables.
    if (const Ref<ClonedFunctionTables> clones = std::exchange(clones_, nullptr)) {
        // The exchange has already emptied clones_, so a later call without a pipeline cannot bind
        // these tables a second time.
        clones->bindResources(nullptr, &context_.resourceList);
    }
    if (ProgramAddressCapture* capture = context_.capture()) {
        const UserCommandScope scope(capture);
        if (pipeline) {
            capture->appendProgramAddressTables(*pipeline);
        }
        capture->appendStateLoads();
    }
}

/// Has the next draw emit its programs at addresses of its own, so that a sampled program counter identifies the draw.
void SampledRenderContext::duplicateShaderAddresses(const RenderPipeline& pipeline) {
    constexpr std::pair<RenderStage, Tag> kTags[] = {{RenderStage::Tile, Tag::Kernel},
                                                     {RenderStage::Vertex, Tag::Vertex},
                                                     {RenderStage::Object, Tag::Object},
                                                     {RenderStage::Mesh, Tag::Mesh},
                                                     {RenderStage::Fragment, Tag::Fragment}};
    // This comes before the dirty bits are set, so that the programs emitted for the draw can
    // refer to the cloned tables. Without a capture there is no tracker to pass on.
    if (clonesIntersectionTables_) {
        ProgramAddressCapture* capture = context_.capture();
        clones_ = pipeline.function_tables->cloneIFTs(context_.device, capture ? &capture->tracker : nullptr,
                                                      &context_.storage.driverObjects, &context_.resourceList);
        context_.devicePools.substituteIntersectionTables(clones_->heap());
    }
    for (const auto& [which, tag] : kTags) {
        if (const ProgramVariant* program = pipeline.variant(which)) {
            // The dirty bit makes the draw emit this stage again even if the pipeline is the same
            // as before. Stages that the pipeline lacks are skipped, so a pipeline with vertex and
            // fragment programs gives two records with the same number.
            context_.dirty.renderStateBits |= RenderStateBit::programOf(which);
            writeRecord(tag, *program, invocation_);
        }
    }
}

void SampledRenderContext::finish() {
    ProgramAddressCapture* capture = context_.capture();
    if (!capture) {
        return;
    }
    for (const ProgramVariant* program : context_.fastClearPrograms()) {
        recordPassProgram(Tag::FastClear, *program, "blit-vertex-fast-clear");
    }
    if (context_.tracesRays()) {
        capture->appendDriverIntersectionTable();
    }
    capture->appendStateLoads();
}

// kWholePass takes the place of a draw number, since these programs belong to no single draw.
void SampledRenderContext::recordPassProgram(Tag tag, const ProgramVariant& program, std::string_view type) {
    writeRecord(tag, program, ProgramInfoRecord::kWholePass);
    if (ProgramAddressCapture* capture = context_.capture()) {
        capture->appendProgram(program, type);
    }
}

void SampledRenderContext::writeRecord(Tag tag, const ProgramVariant& program, uint32_t invocation) {
    ring_.write(context_.device, tag, program, context_.trace.encoderTraceId, invocation);
}

}  // namespace ZQV
