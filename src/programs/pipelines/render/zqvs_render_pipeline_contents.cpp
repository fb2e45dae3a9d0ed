// Enumerates a pipeline's programs and memory, for commands, residency sets and tools.

#include "platform/travik/memory/resource_list.h"
#include "programs/pipelines/render/zqvs_render_pipeline.h"
#include "submission/zqvs_resource_usage.h"
#include "support/zqva_trace_event.h"

namespace ZQV {
namespace {

/// The stages' names in reports to tools, in the order of the reports.
constexpr std::pair<RenderStage, const char*> kStageNames[] = {{RenderStage::Fragment, "fragment"},
                                                               {RenderStage::Vertex, "vertex"},
                                                               {RenderStage::Tile, "tile"},
                                                               {RenderStage::Object, "object"},
                                                               {RenderStage::Mesh, "mesh"}};

// Flattens a variant into three values that can be printed without a null check. A missing stage
// gives UINT32_MAX for both ids and an empty hash, so emitLabelUpdateSignpost can build one for
// each stage, present or not.
struct ProgramIdentity {
    explicit ProgramIdentity(const ProgramVariant* variant)
        : id(variant ? variant->function_id : UINT32_MAX),
          uniqueId(variant ? variant->unique_id : UINT32_MAX),
          requestHash(variant ? variant->request_hash.c_str() : "") {}

    uint32_t id;
    // Declared as unsigned long long because the signpost prints it with %llu. A missing stage
    // gives 4294967295 here as well, not the largest 64-bit value.
    unsigned long long uniqueId;
    // Points into the variant's own string, so an identity must not outlive the variant it was
    // made from.
    const char* requestHash;
};

}  // namespace

// Adds the resources of linked stages to the list, marked as used by the driver. Stages that have
// not been linked add nothing. This covers less than enumResources, which also walks the programs'
// state, the varying table and the indirect record.
void RenderPipeline::bindResources(TravikResourceList& list) const {
    for (const LinkedStage& linked : stages_) {
        if (linked.isLinked()) {
            linked.forEachLinkedResource(
                [&](TravikNyxelResource& resource) { TravikResourceListAddResource(&list, &resource, kUsageDriver); });
        }
    }
}

// Visits the pipeline's memory in a fixed order: varying table, each program with its libraries,
// intersection resources, indirect record, then function tables. Nothing here removes duplicates,
// so a library used by two stages is visited once for each of them.
void RenderPipeline::enumResources(ResourceVisitor visit) const {
    // The visitor takes a reference, so memory that may be absent goes through this check first.
    const auto report = [&](TravikNyxelResource* resource) {
        if (resource) {
            visit(*resource);
        }
    };
    // A use can be empty, and only the others are followed into their library.
    const auto reportLibraries = [&](std::span<const DynamicLibrary::Use> libraries) {
        for (const DynamicLibrary::Use& library : libraries) {
            if (library) {
                library->enumResources(visit);
            }
        }
    };

    report(program_varying_table ? program_varying_table->resource() : nullptr);
    for (const RenderStage which : kRenderStages) {
        if (const ProgramVariant* program = variant(which)) {
            program->esl_state.forEachResource(report);
            report(program->esl_state.state_record_resource());
            reportLibraries(stage(which).dylib_resources);
            program->esl_state.forEachIndirectResource(report);
        }
        // Stands outside the test for a variant, so these libraries are reported whenever the
        // linker state exists, even if the fragment stage has no program.
        if (which == RenderStage::Fragment && specializableLinkerState) {
            reportLibraries(specializableLinkerState->libraries);
        }
    }
    for (const LinkedStage& linked : stages_) {
        linked.enumIntersectionResources(visit);
    }
    report(ei_state.resource());
    for (const LinkedStage& linked : stages_) {
        linked.forEachTable(visit);
    }
}

// Collects the binaries of the stages that have a program, under the names in kStageNames.
NYQPipelineBinaries RenderPipeline::pipelineBinaries() const {
    NYQPipelineBinaries binaries;
    for (const auto& [which, name] : kStageNames) {
        if (variant(which)) {
            stage(which).addPipelineBinaries(binaries, name);
        }
    }
    // Removes an intersection entry only if it is empty. An empty entry
    // "fragment-intersection-functions" goes, while an empty entry "fragment" stays, so a reader
    // still finds the stage itself.
    std::erase_if(binaries, [](const auto& entry) {
        return entry.second.empty() && entry.first.ends_with("-intersection-functions");
    });
    return binaries;
}

// Passes two names for each stage with a program: its own, such as "mesh", and one for its
// libraries, here "mesh-dylib-resource".
void RenderPipeline::appendProgramAddressTables(NYQMappedBinaries& tables) const {
    for (const auto& [which, name] : kStageNames) {
        if (variant(which)) {
            stage(which).appendProgramAddressTables(tables, name, std::string(name) + "-dylib-resource");
        }
    }
}

// Returns before gathering anything if there is no label or nobody listens to the log, so an
// ordinary label change costs little.
void RenderPipeline::emitLabelUpdateSignpost(const std::string& label) const {
    if (label.empty() || !signpostEnabled(kShaderTimelineLog)) {
        return;
    }
    // The pipeline keeps its variants during the call, so the hash pointers held by these
    // identities stay valid until the signpost has been emitted.
    const ProgramIdentity vertex(vertex_variant()), fragment(fragment_variant()), tile(tile_variant()),
        mesh(mesh_variant()), object(object_variant());
    // The arguments must match the format by position and type: the label, then five ids, five
    // unique ids and five hashes, each group in the order vertex, fragment, tile, mesh, object. A
    // new field has to be added to both lists at the same place.
    sys::emitSignpost(kShaderTimelineLog, "RenderPipelineLabel",
                      "Label=%{public,signpost.description:attribute}s \t\t\t\t\t\t\t\t  "
                      "VertexID=%{public,signpost.description:attribute}u \t\t\t\t\t\t\t\t  "
                      "FragmentID=%{public,signpost.description:attribute}u \t\t\t\t\t\t\t\t  "
                      "TileID=%{public,signpost.description:attribute}u \t\t\t\t\t\t\t\t  "
                      "MeshID=%{public,signpost.description:attribute}u \t\t\t\t\t\t\t\t  "
                      "ObjectID=%{public,signpost.description:attribute}u \t\t\t\t\t\t\t\t  "
                      "VertexUniqueID=%{public,signpost.description:attribute}llu \t\t\t\t\t\t\t\t  "
                      "FragmentUniqueID=%{public,signpost.description:attribute}llu \t\t\t\t\t\t\t\t  "
                      "TileUniqueID=%{public,signpost.description:attribute}llu \t\t\t\t\t\t\t\t  "
                      "MeshUniqueID=%{public,signpost.description:attribute}llu \t\t\t\t\t\t\t\t  "
                      "ObjectUniqueID=%{public,signpost.description:attribute}llu \t\t\t\t\t\t\t\t  "
                      "VertexRequestHash=%{public,signpost.description:attribute}s \t\t\t\t\t\t\t\t  "
                      "FragmentRequestHash=%{public,signpost.description:attribute}s \t\t\t\t\t\t\t\t  "
                      "TileRequestHash=%{public,signpost.description:attribute}s \t\t\t\t\t\t\t\t  "
                      "MeshRequestHash=%{public,signpost.description:attribute}s \t\t\t\t\t\t\t\t  "
                      "ObjectRequestHash=%{public,signpost.description:attribute}s ",
                      label.c_str(), vertex.id, fragment.id, tile.id, mesh.id, object.id, vertex.uniqueId,
                      fragment.uniqueId, tile.uniqueId, mesh.uniqueId, object.uniqueId, vertex.requestHash,
                      fragment.requestHash, tile.requestHash, mesh.requestHash, object.requestHash);
}

}  // namespace ZQV
