#include "render/encoder/zqvs_sampled_render_context.h"

#include "programs/driver/zqvs_driver_intersection_table.h"

namespace ZQV {

SampledRenderContext::SampledRenderContext(RenderContext& context, ProgramInfoRing ring, bool clonesIntersectionTables)
    : context_(context), ring_(ring), clonesIntersectionTables_(clonesIntersectionTables) {
    context.takeSamplingIdentifier();
    const Framebuffer& framebuffer = context.framebuffer;
    recordPassProgram(Tag::Background, framebuffer.getBGOProgramVariant(Framebuffer::PassProgram::Main), "bgo");
    recordPassProgram(Tag::EndOfTile, framebuffer.getEOTProgramVariant(Framebuffer::PassProgram::Main), "eot");
    if (StateLoaderProgramsTracker* tracker = context.tracker()) {
        tracker->appendProgramAddressTables(table_->encoderMappings, table_->internalMappings);
        context.device.profileControl().appendProgramAddressTables(table_->encoderMappings, table_->internalMappings);
    }
}

void SampledRenderContext::beforeInvocation() {
    if (pipeline) {
        duplicateShaderAddresses();
    }
    ++invocation_;
}

void SampledRenderContext::afterInvocation() {
    // The invocation may have split the pass, and then lies in another command than the one that lists its clones.
    if (const Ref<ClonedFunctionTables> clones = std::exchange(clones_, nullptr)) {
        clones->bindResources(nullptr, &context_.resourceList);
    }
    if (StateLoaderProgramsTracker* tracker = context_.tracker()) {
        NYQMappedBinaries& mappings = table_->perInvocationMappings.emplace_back();
        if (pipeline) {
            pipeline->appendProgramAddressTables(mappings);
        }
        tracker->appendProgramAddressTables(mappings, table_->internalMappings);
    }
}

/// Each invocation gets state-load programs of its own, so that their addresses tell it from the others.
void SampledRenderContext::duplicateShaderAddresses() {
    constexpr std::pair<RenderStage, Tag> kTags[] = {{RenderStage::Tile, Tag::Kernel},
                                                     {RenderStage::Vertex, Tag::Vertex},
                                                     {RenderStage::Object, Tag::Object},
                                                     {RenderStage::Mesh, Tag::Mesh},
                                                     {RenderStage::Fragment, Tag::Fragment}};
    if (clonesIntersectionTables_) {
        clones_ = pipeline->function_tables->cloneIFTs(context_.device, context_.tracker(),
                                                       &context_.storage.objectList, &context_.resourceList);
        context_.devicePools.substituteIntersectionTables(clones_->heap());
    }
    for (const auto& [which, tag] : kTags) {
        if (const ProgramVariant* program = pipeline->variant(which)) {
            context_.dirty.renderStateBits |= RenderStateBit::programOf(which);
            writeRecord(tag, *program, invocation_);
        }
    }
}

void SampledRenderContext::finish() {
    StateLoaderProgramsTracker* tracker = context_.tracker();
    if (!tracker) {
        return;
    }
    for (const ProgramVariant* program : context_.fastClearPrograms()) {
        recordPassProgram(Tag::FastClear, *program, "blit-vertex-fast-clear");
    }
    if (context_.tracesRays()) {
        setupDriverIntersectionTableIfNeeded(context_.device)
            .appendProgramAddressTables(table_->encoderMappings, table_->internalMappings);
    }
    tracker->appendProgramAddressTables(table_->encoderMappings, table_->internalMappings);
}

void SampledRenderContext::recordPassProgram(Tag tag, const ProgramVariant& program, std::string_view type) {
    writeRecord(tag, program, ProgramInfoRecord::kWholePass);
    if (context_.tracker()) {
        table_->internalMappings[std::string(type)].push_back(binaryWithCodeOf(program));
        table_->encoderMappings.push_back(mappingOf(program, type));
    }
}

void SampledRenderContext::writeRecord(Tag tag, const ProgramVariant& program, uint32_t invocation) {
    ring_.write(context_.device, tag, program, context_.encoderIdentifier, invocation);
}

}  // namespace ZQV
