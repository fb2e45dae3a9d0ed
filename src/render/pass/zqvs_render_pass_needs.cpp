// What programs need of the command that they run in: resources, spill memory and flags. Added when a pipeline is
// bound, and again to each new hardware pass.
#include "programs/driver/zqvs_emulation_table.h"
#include "programs/pipelines/render/zqvs_render_pipeline.h"
#include "programs/pipelines/zqvs_indirect_needs.h"
#include "render/pass/zqvs_render_pass_context.h"

namespace ZQV {

void RenderPassContext::allowFor(const RenderPipeline& pipeline, RenderStage which) {
    const ProgramVariant& variant = *pipeline.variant(which);
    for (const unsigned entry : SetBits(pipeline.resourceMask(which))) {
        listWithoutHolding(pipeline.resource_info[entry], kUsageDriver);
    }

    auto& [tiling, render] = *pass_.record;
    if (isFragmentSide(which)) {
        totals_.programFlag |= variant.secondCommandFlag;
    } else {
        tiling.firstProgramFlag |= variant.firstCommandFlag;
        tiling.secondProgramFlag |= variant.secondCommandFlag;
    }
    if (which == RenderStage::Fragment) {
        render.common.firstProgramFlag |= variant.firstCommandFlag;
        render.common.fragmentFlag |= pipeline.fragment_variant()->setsFragmentFlag;
        totals_.fragmentWritesResources |= (variant.writtenBuffers | variant.view().needs.writtenTextures).any();
    } else if (which == RenderStage::Object) {
        tiling.usesObjectPayload |= pipeline.geometry_pipeline_state.payload_size != 0;
    } else if (which == RenderStage::Tile) {
        pass_.maxTileProgramRegisters = std::max(
            pass_.maxTileProgramRegisters, pipeline.stage(which).loader_runtime_state.max_temporary_register_count);
    }
    growSpillFor(pipeline, which);
}

void RenderPassContext::growSpillFor(const RenderPipeline& pipeline, RenderStage which) {
    HardwarePass::Side& side = pass_.sideOf(which);
    bool grew = false;
    if (which == RenderStage::Vertex) {
        grew = side.spill.checkSpillParamsForVertex(pipeline.vertex_spill_params);
    } else if (which == RenderStage::Fragment || which == RenderStage::Tile) {
        grew = side.spill.checkSpillParamsForFragment(pipeline.fragment_tile_spill_params, tileSpillParams_);
    }
    if (const std::optional<SpillConfig>& intersections = pipeline.stage(which).intersectionSpill) {
        grew |= side.spill.config.mergeFrom(*intersections);
    }
    if (const EmulationTable* table = emulationTables_[which]) [[unlikely]] {
        grew |= side.spill.config.mergeFrom(table->spill);
    }
    if (grew) {
        pass_.writeSpill(side);
        telemetryUsage.set(Usage::VertexSpill, which == RenderStage::Vertex);
        telemetryUsage.set(Usage::FragmentSpill, which == RenderStage::Fragment);
    }
}

void RenderPassContext::allowForEmulation(const EmulationTable* table, RenderStage which) {
    emulationTables_[which] = table;
    HardwarePass::Side& side = pass_.sideOf(which);
    if (table && side.spill.config.mergeFrom(table->spill)) {
        pass_.writeSpill(side);
    }
}

void RenderPassContext::growSpillFor(const MeshDrawSizes& sizes) {
    pass_.spilledMeshDraw = sizes;
    const RenderPipeline& pipeline = *sizes.pipeline;
    SpillInfoGen3& spill = pass_.geometry.spill;
    bool grew = spill.checkSpillParamsForObject(pipeline.stage(RenderStage::Object).spillBytes(),
                                                {.memoryBytes = sizes.objectBytes, .threads = sizes.objectThreads});
    grew |= spill.checkSpillParamsForMesh(
        pipeline.stage(RenderStage::Mesh).spillBytes(),
        {.memoryBytes = pipeline.mesh_variant()->esl_state.localMemoryBytes(), .threads = sizes.meshThreads});
    if (grew) {
        pass_.writeSpill(pass_.geometry);
    }
}

void RenderPassContext::allowForEveryPipeline(bool hasVertexDraws, bool hasMeshDraws) {
    IndirectPipelineNeeds& needs = IndirectPipelineNeeds::of(device);
    auto& [tiling, render] = *pass_.record;
    totals_.programFlag |= needs.secondCommandFlag;
    totals_.fragmentWritesResources |= needs.writesResources;
    tiling.firstProgramFlag |= needs.firstGeometryFlag;
    tiling.secondProgramFlag = 1;
    tiling.writesTextures |= declaresCompressedWrites;
    render.common.firstProgramFlag |= needs.firstCommandFlag;
    render.common.writesTextures |= declaresCompressedWrites;
    render.common.fragmentFlag |= needs.setsFragmentFlag;
    if (needs.accessesMemory) {
        render.common.fragmentFeature = std::max(render.common.fragmentFeature, FragmentFeature::MemoryAccess);
    }
    if (hasMeshDraws) {
        tiling.usesObjectPayload |= needs.hasObjectPayload;
        barriers.stages.work |= kStageObject | kStageMesh;
    }

    const auto raise = [this](HardwarePass::Side& side, const SpillInfoGen3& largest) {
        if (side.spill.config.mergeFrom(largest.config)) {
            pass_.writeSpill(side);
        }
    };
    needs.with([&](const IndirectPipelineNeeds::Figures& figures) {
        if (hasVertexDraws || !hasMeshDraws) {
            raise(pass_.geometry, figures.vertex);
        }
        if (hasMeshDraws) {
            raise(pass_.geometry, figures.objectAndMesh);
        }
        if (pass_.fragment.spill.checkSpillParamsForFragment(figures.fragmentPrograms, tileSpillParams_)) {
            pass_.writeSpill(pass_.fragment);
        }
        raise(pass_.fragment, figures.fragment);
    });
}

}  // namespace ZQV
