#include "programs/factory/render/zqvs_mesh_limits.h"

#include "device/zqvs_device.h"
#include "programs/factory/render/zqvs_render_stages.h"
#include "programs/pipelines/render/zqvs_render_pipeline.h"
#include "support/zqvs_diagnostics.h"

namespace ZQV {
namespace {

using GridSize = GeometryPipelineState::Size;

constexpr GridSize kMaxMeshTgsTier1{1024, 1, 1};
constexpr uint32_t kMaxPayloadBytes = 16384;
constexpr uint32_t kMaxMeshVertices = 256;

constexpr char kObjectThreads[] = "maxTotalThreadsPerObjectThreadgroup";
constexpr char kMeshThreads[] = "maxTotalThreadsPerMeshThreadgroup";

bool isGiven(uint32_t count) {
    return count != 0;
}

bool isGiven(const GridSize& size) {
    return std::ranges::count(size, 0u) == 0;
}

/// Chooses the size that the descriptor or the function gives, or else `fallback`. Refuses two different sizes.
template <class Size>
NYQRefusal agreeOn(const char* name, Size descriptor, Size function, Size fallback, Size& chosen) {
    if (isGiven(descriptor) && isGiven(function) && descriptor != function) {
        return sys::format("%s mismatch between shader and descriptor", name);
    }
    chosen = isGiven(descriptor) ? descriptor : isGiven(function) ? function : fallback;
    return std::nullopt;
}

/// Returns `required` if it is given, or else `declared`. A size beyond 32 bits becomes UINT32_MAX, so that every draw
/// with this size is refused.
GridSize threadgroupSizeOf(NYQSize required, const GridSize& declared) {
    const GridSize size{saturate<uint32_t>(required.width), saturate<uint32_t>(required.height),
                        saturate<uint32_t>(required.depth)};
    return isGiven(size) ? size : declared;
}

NYQRefusal refuseAbove(const char* name, uint32_t value, uint32_t limit) {
    return value > limit ? NYQRefusal(sys::format("%s > %u", name, limit)) : std::nullopt;
}

}  // namespace

NYQRefusal validateMeshState(const RenderPipelineDescriptorInfo& info, GeometryPipelineState& state) {
    const NYQDrawPipelineDescriptor& descriptor = info.descriptor();
    const NYQRenderPipelineDescriptor* classic = info.classicDescriptor();
    const ObjectProgramVariant& object = *info.objectVariant();
    const MeshProgramVariant& mesh = *info.meshVariant();
    const auto maxThreads = narrow<uint32_t>(info.factory.device.object.maxTotalComputeThreadsPerThreadgroup());

    NYQRefusal refusal;
    const auto fails = [&](NYQRefusal outcome) { return (refusal = std::move(outcome)).has_value(); };
    const auto threadsFail = [&](const char* name, uint32_t wanted, uint32_t declared, uint32_t& chosen) {
        return fails(agreeOn(name, wanted, declared, maxThreads, chosen)) ||
               fails(refuseAbove(name, chosen, maxThreads));
    };

    // Ignore the descriptor's size if the application has no object function, and the driver supplies one.
    state.object_tg_dims =
        threadgroupSizeOf(descriptor.objectFunction ? descriptor.requiredThreadsPerObjectThreadgroup : NYQSize{},
                          object.threadsPerThreadgroup);
    state.mesh_tg_dims = threadgroupSizeOf(descriptor.requiredThreadsPerMeshThreadgroup, mesh.threadgroup_size);

    const uint32_t payloadLength = classic ? classic->pipelineMemoryLength : descriptor.payloadLength();
    state.payload_size = payloadLength != 0 ? payloadLength : object.payloadBytes;
    // Report a mismatch of the grid size under the name of the thread limit: applications recognise that message.
    const bool refused = fails(agreeOn(kObjectThreads, descriptor.maxThreadgroupsPerMeshGrid, object.meshGridSize,
                                       kMaxMeshTgsTier1, state.max_mesh_tgs)) ||
                         fails(refuseAbove("Payload size", state.payload_size, kMaxPayloadBytes)) ||
                         fails(refuseAbove("max_primitives", mesh.max_primitives, MeshStageWords::kMaxPrimitives)) ||
                         fails(refuseAbove("max_vertices", mesh.max_vertices, kMaxMeshVertices)) ||
                         threadsFail(kObjectThreads, descriptor.maxTotalThreadsPerObjectThreadgroup,
                                     object.declared_max_threads, state.object_max_threads_per_tg) ||
                         threadsFail(kMeshThreads, descriptor.maxTotalThreadsPerMeshThreadgroup,
                                     mesh.declared_max_threads, state.mesh_max_threads_per_tg);
    return refused ? refusal : std::nullopt;
}

}  // namespace ZQV
