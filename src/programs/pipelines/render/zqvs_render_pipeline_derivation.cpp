// Making a pipeline from a finished one, without compiling a stage again.

#include "device/zqvs_device.h"
#include "programs/pipelines/render/zqvs_render_pipeline.h"
#include "support/zqvs_diagnostics.h"

namespace ZQV {

// Copies the state that does not depend on how stages are linked. Objects that a pipeline must
// have for itself, the varying table and the auxiliary tessellation pipelines, are duplicated
// instead of shared.
void RenderPipeline::copyState(Device& device, const RenderPipeline& source) {
    // The cast limits the assignment to the base class, so members declared in RenderPipeline
    // itself, such as those the callers set up separately, are left alone.
    static_cast<RenderPipelineState&>(*this) = source;
    if (source.program_varying_table) {
        setVaryingTable(source.program_varying_table->clone());
    }
    // Each auxiliary is a whole pipeline and goes through clone, which calls copyState again for
    // it. An empty slot in the source leaves the slot here as it is.
    for (size_t i = 0; i < sw_tessellation_pipelines.size(); ++i) {
        if (const auto& auxiliary = source.sw_tessellation_pipelines[i]) {
            sw_tessellation_pipelines[i] = std::make_unique<RenderPipeline>();
            sw_tessellation_pipelines[i]->clone(device, *auxiliary);
        }
    }
}

// Takes over the source's links instead of making new ones, and uses the same function tables
// object as the source. Compare clone, which links again and copies the tables into its own.
void RenderPipeline::copyStateAndFunctionsFromOriginal(Device& device, const RenderPipeline& source) {
    for (const RenderStage which : kRenderStages) {
        if (source.variant(which)) {
            stages_[which].inheritFrom(source.stage(which));
        }
    }
    function_tables = source.function_tables;
    copyState(device, source);
}

// Links the added functions to one stage on top of what the source had linked there. A false
// result does not imply a message: the final stack check writes none.
bool RenderPipeline::incrementalLoad(Device& device, const RenderPipeline& source, const AddedFunctions& added,
                                     std::string* message) {
    LinkedStage& linked = stages_[added.stage];
    const LinkedStage& before = source.stage(added.stage);
    const StageLinkOptions options =
        linkOptions(added.stage, {.useIndirectHeaps = supports_indirect_command_buffers, .error = message});
    if (!linked.addFunctions(device, before, added.functions, added.resourceIndices, options)) {
        return false;
    }
    if (const std::optional<std::string> refusal = linked.refusalOfAdded(before)) {
        if (message) {
            *message = *refusal;
        }
        return false;
    }
    return !linked.exceedsStackLimit();
}

// The state and links are inherited first, then each addition is linked onto its stage. Additions
// for a stage without a program are skipped and do not count as failures. After a false result the
// pipeline is only partly derived.
bool RenderPipeline::deriveWithFunctions(Device& device, const RenderPipeline& source,
                                         std::span<const AddedFunctions> additions, std::string* message) {
    copyStateAndFunctionsFromOriginal(device, source);
    for (const AddedFunctions& added : additions) {
        if (variant(added.stage) && !incrementalLoad(device, source, added, message)) {
            return false;
        }
    }
    // Runs once, after the last addition, so it sees the final links of all stages.
    completeLinks(device);
    return takeResourceIndex(device, 0);
}

// Applies the descriptor to the copied state, then links the fragment stage again. The order
// matters: the sample count and the expected formats are read from specializableState after
// specialize has changed it.
bool RenderPipeline::deriveBySpecialization(Device& device, const RenderPipeline& source,
                                            const NYQ4DrawPipelineDescriptor& descriptor) {
    copyStateAndFunctionsFromOriginal(device, source);
    specializableState->specialize(descriptor);
    sample_count = specializableState->rasterSampleCount;
    linkSpecialization(device, true);
    if (rasterization_enabled && specializableState->mode == RenderTargetMode::Identity) {
        expectDrawnFormats(specializableState->formats);
    }
    applyVisibilityGroup();
    // Names a stage but no functions, so the fragment stage is linked again with nothing added.
    // There is no message to fill, which incrementalLoad allows.
    if (!incrementalLoad(device, source, {RenderStage::Fragment}, nullptr)) {
        return false;
    }
    completeLinks(device);
    return takeResourceIndex(device, 0);
}

// Makes an independent copy: the variants are shared, but every stage with a program is linked
// again. The variants must be set first, because the loop below decides by them which stages to
// link.
void RenderPipeline::clone(Device& device, const RenderPipeline& source) {
    setVertexVariant(source.variantOf<VertexProgramVariant>(RenderStage::Vertex), 1);
    setFragmentVariant(source.variantOf<FragmentProgramVariant>(RenderStage::Fragment), 1, false);
    setTileVariant(source.variantOf<TileProgramVariant>(RenderStage::Tile), 1);
    setObjectVariant(source.variantOf<ObjectProgramVariant>(RenderStage::Object), 1);
    setMeshVariant(source.variantOf<MeshProgramVariant>(RenderStage::Mesh), 1);
    copyState(device, source);

    for (const RenderStage which : kRenderStages) {
        // A stage without a program counts as done, so the assertion concerns only stages that had
        // something to link.
        const bool relinked =
            !variant(which) ||
            stages_[which].linkCopyOf(device, source.stage(which), linkOptions(which, {.useIndirectHeaps = true}));
        ZQV_ASSERT(relinked);
    }
    completeLinks(device);

    // Needs the stages linked above, since handles are copied between matching stages. The array's
    // order is vertex, fragment, tile, and the cloned visible tables are filled from these handles
    // instead of the source's.
    const auto handlesOf = [&](RenderStage which) { return stages_[which].copyHandlesOf(device, source.stage(which)); };
    const std::array handles{handlesOf(RenderStage::Vertex), handlesOf(RenderStage::Fragment),
                             handlesOf(RenderStage::Tile)};
    clone_visible_function_table_heap = function_tables->cloneVisibleTablesOf(device, *source.function_tables, handles);
}

}  // namespace ZQV
