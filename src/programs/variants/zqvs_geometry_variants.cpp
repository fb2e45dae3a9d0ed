/*
 * Builds the variants of mesh, vertex and object programs from the compiler's reply. Mesh and
 * vertex programs share setUpOutputs(), which fills their output state and tessellation
 * properties, places their varying record and, if amplification moves some outputs, notes where
 * these lie. Two constructors skip most of this: one keeps only a mesh program's varyings, and the
 * other makes a vertex variant that owns a mesh variant. Object programs have no such outputs, and
 * only record their sizes, payload and thread limits.
 */
#include "programs/variants/zqvs_geometry_variants.h"

#include "compiler/reply/zqvs_compiler_reply.h"
#include "hardware/zqvs_reply_metadata.h"

namespace ZQV {
namespace {

using metadata::orEmpty;

// A missing size is read from an empty table, so callers needn't check for null.
std::array<uint32_t, 3> sizeOf(const metadata::Size3* size) {
    return {orEmpty(size).x(), orEmpty(size).y(), orEmpty(size).z()};
}

// The values are matched by position, so their order must follow the fields of
// TessellationProperties.
TessellationProperties tessellationOf(const metadata::TessellationInfo& info) {
    return {info.patch_type(), info.factor_step_function(), info.post_tessellation(), info.control_flag()};
}

/// Whether the outputs lie elsewhere than fragment programs expect, because some of them differ between views.
bool movesVaryings(const metadata::VaryingCounts& amplified) {
    // One nonzero count is enough. `second_high` is left out here, because setUpOutputs() lets it
    // count for mesh programs only.
    return (amplified.second_low() | amplified.second_middle() | amplified.first_low() | amplified.first_middle() |
            amplified.first_high() | amplified.unpacked_low() | amplified.unpacked_high()) != 0;
}

/// `info` is the stage's VertexInfo or MeshInfo.
template <class Info>
void setUpOutputs(GeometryOutputs& outputs, ProgramVariantESLState& state, const ZQKDeserializedReply& reply,
                  const VsStateConfig& config, const Info& info) {
    outputs.output_state = OutputState::make(config);
    outputs.tessellation = tessellationOf(orEmpty(reply.linkerRoot().tessellation()));
    state.placeStateRecord(VaryingStateRecord::make(info.varyings(), info.amplified_varyings()));

    const metadata::VaryingCounts& amplified = orEmpty(info.amplified_varyings());
    // For a vertex program the second test is false at compile time, so a nonzero `second_high`
    // alone doesn't make it patch fragment varyings.
    outputs.patchFragmentVaryings =
        movesVaryings(amplified) || (std::is_same_v<Info, metadata::MeshInfo> && amplified.second_high() != 0);
    // Fragment programs find the outputs where they expect them, so `outputLocations` stays empty.
    if (!outputs.patchFragmentVaryings) {
        return;
    }
    const auto& list = metadata::items(info.outputs());
    // Skips the built-in outputs at the head of the list. A list no longer than that adds nothing.
    for (uint32_t index = kBuiltinVertexOutputs; index < list.size(); ++index) {
        // Outputs with an empty name are left out, since they couldn't be looked up by name.
        if (const char* name = metadata::cString(list[index]->name()); *name) {
            outputs.outputLocations[name] = list[index]->location_times_two();
        }
    }
}

uint32_t meshMemoryBytes(const ZQKDeserializedReply& reply) {
    const metadata::MeshInfo& mesh = orEmpty(reply.linkerRoot().mesh());
    // With 1024 bytes allocated by the program, first and third parts of 256 and 64 bytes, and 64
    // second parts of 32 bytes, the sum is 1024 + 256 + 64 + 2048 = 3392. Only the second part is
    // multiplied by a count.
    return ThreadgroupMemory::allocatedBy(reply) + mesh.first_memory_bytes() + mesh.third_memory_bytes() +
           mesh.second_memory_bytes() * mesh.second_memory_count();
}

}  // namespace

VertexProgramVaryings readVertexProgramVaryings(const ZQKDeserializedReply& reply) {
    const metadata::VaryingsInfo& info = orEmpty(reply.linkerRoot().varyings());
    // Without semantics the result is empty, even if the reply has types.
    if (!info.semantics()) {
        return {};
    }
    return {std::string(metadata::text(info.semantics())), std::string(metadata::text(info.types()))};
}

// The base class needs the memory size before any member exists, so meshMemoryBytes() computes it
// from the reply alone.
MeshProgramVariant::MeshProgramVariant(Device& device, const ZQKDeserializedReply& reply, const VsStateConfig& config,
                                       const VariantOptions& options)
    : LinkedProgramVariant(kMeshRow, device, reply, options, {.localMemoryBytes = meshMemoryBytes(reply)}),
      ThreadgroupMemory(reply) {
    constexpr uint32_t kLines = 1;
    constexpr uint32_t kTriangles = 3;
    const metadata::MeshInfo& mesh = orEmpty(reply.linkerRoot().mesh());
    threadgroup_size = sizeOf(mesh.threads_per_threadgroup());
    max_primitives = mesh.max_primitives();
    max_vertices = mesh.max_vertices();
    // Topologies 0 and 1 are kept, and anything higher becomes 3, so 2 also gives 3.
    isp_primitive_type = mesh.topology() <= kLines ? mesh.topology() : kTriangles;
    declared_max_threads = mesh.max_threads_per_threadgroup();
    max_threads = threadLimitOf(declared_max_threads);
    meshNeedsTGCounts = mesh.needs_threadgroup_counts();
    meshNeedsOSGridPosition = mesh.needs_object_grid_position();
    telemetry_flag = mesh.telemetry_flag();

    // Uses `max_primitives` and `threadgroup_size`, so both must be set before this.
    mesh_load_record = MeshStageWords::make(config, esl_state.invariantSizes(), max_primitives, threadgroup_size);
    mesh_size_word = MeshSizeWord::make(config);
    setUpOutputs(*this, esl_state, reply, config, mesh);
}

// Keeps just the varyings. The base class gets neither the device nor the reply, and no hardware
// words or limits are derived.
MeshProgramVariant::MeshProgramVariant(const ZQKDeserializedReply& reply) : LinkedProgramVariant(kMeshRow) {
    varyings = readVertexProgramVaryings(reply);
}

VertexProgramVariant::VertexProgramVariant(Device& device, const ZQKDeserializedReply& reply,
                                           const VsStateConfig& config, const VariantOptions& options)
    : LinkedProgramVariant(kVertexRow, device, reply, options),
      vertexShaderWords(makeVertexShaderWordSets(config, esl_state.invariantSizes())) {
    setUpOutputs(*this, esl_state, reply, config, orEmpty(reply.linkerRoot().vertex()));
}

// Takes ownership of `mesh`. Nothing is linked, and setUpOutputs() isn't called, so this variant
// places no varying record of its own.
VertexProgramVariant::VertexProgramVariant(Device& device, const ZQKDeserializedReply& reply,
                                           std::unique_ptr<MeshProgramVariant> mesh)
    : LinkedProgramVariant(kVertexRow, device, reply, {}, {}, Linking::None), tessellationMeshVariant(std::move(mesh)) {
    constexpr TessellationProperties kWithoutTable{.postTessellation = 2};
    const metadata::TessellationInfo* table = reply.linkerRoot().tessellation();
    // A missing table selects `kWithoutTable`, whereas setUpOutputs() would read the properties
    // from an empty table.
    tessellation = table ? tessellationOf(*table) : kWithoutTable;
}

// The memory size is passed to the first base class before ThreadgroupMemory is constructed, which
// works because allocatedBy() needs only the reply. A pass-through program isn't relocated.
ObjectProgramVariant::ObjectProgramVariant(Device& device, const ZQKDeserializedReply& reply,
                                           const VariantOptions& options, bool passThrough)
    : LinkedProgramVariant(kObjectRow, device, reply, options, {.localMemoryBytes = allocatedBy(reply)},
                           passThrough ? Linking::None : Linking::Relocate),
      ThreadgroupMemory(reply),
      stageWords(ObjectStageWords::make(esl_state.invariantSizes(),
                                        orEmpty(reply.programRoot().threadgroup()).object_stage_flag())),
      isPassThrough(passThrough) {
    const metadata::ObjectInfo& object = orEmpty(reply.linkerRoot().object());
    threadsPerThreadgroup = sizeOf(object.threads_per_threadgroup());
    meshGridSize = sizeOf(object.mesh_grid());
    payloadBytes = object.payload_bytes();
    declared_max_threads = object.max_threads_per_threadgroup();
    // Both numbers are kept: the one that the program declares, and the limit that threadLimitOf()
    // derives from it.
    max_threads = threadLimitOf(declared_max_threads);
    telemetry_flag = object.telemetry_flag();
}

}  // namespace ZQV
