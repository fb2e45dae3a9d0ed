// The variants of an application's vertex, object and mesh functions. Their stage words serve direct draws and
// indirect execution alike.
#pragma once

#include "compiler/keys/zqvs_user_keys.h"
#include "programs/variants/zqvs_compute_variant.h"

namespace ZQV {

/// What a vertex or mesh function tells the fragment stage about its outputs.
VertexProgramVaryings readVertexProgramVaryings(const ZQKDeserializedReply& reply);

struct TessellationProperties {
    int32_t patchType = 0;  ///< 0 for triangles, 1 for quads.
    int32_t factorStepFunction = 0;
    int32_t postTessellation = 0;  ///< Not 0 for a function that runs after the tessellator.
    bool controlFlag = false;
};

/// What the two stages in front of the rasteriser have in common.
struct GeometryOutputs {
    uint64_t output_state = 0;
    TessellationProperties tessellation;
    /// Only the variants made for analysis have them.
    VertexProgramVaryings varyings;
    /// A pipeline must patch its fragment program's varying table with `outputLocations`. Where the fragment program
    /// was compiled for these very places, that changes nothing.
    bool patchFragmentVaryings = false;
    VaryingLocations outputLocations;
};

class MeshProgramVariant final : public LinkedProgramVariant, public GeometryOutputs, public ThreadgroupMemory {
public:
    MeshProgramVariant(Device& device, const ZQKDeserializedReply& reply, const VsStateConfig& config,
                       const VariantOptions& options = {});
    /// For analysis: it has nothing but the varyings, and cannot be bound.
    explicit MeshProgramVariant(const ZQKDeserializedReply& reply);

    std::shared_ptr<LinkedProgramVariant> newCopy() const override {
        return std::make_shared<MeshProgramVariant>(*this);
    }

    MeshStageWords mesh_load_record;
    uint32_t mesh_size_word = 0;

    std::array<uint32_t, 3> threadgroup_size{};
    uint32_t max_primitives = 0;
    uint32_t max_vertices = 0;
    /// The number of an interface primitive type: points, lines or triangles.
    uint32_t isp_primitive_type = 0;
    uint32_t declared_max_threads = 0;  ///< 0 when the function sets no limit.
    uint32_t max_threads = 0;
    bool meshNeedsTGCounts = false;
    bool meshNeedsOSGridPosition = false;
};

class VertexProgramVariant final : public LinkedProgramVariant, public GeometryOutputs {
public:
    VertexProgramVariant(Device& device, const ZQKDeserializedReply& reply, const VsStateConfig& config,
                         const VariantOptions& options = {});
    /// The stand-in for a function that runs after the tessellator, and so as a mesh program.
    VertexProgramVariant(Device& device, const ZQKDeserializedReply& reply, std::unique_ptr<MeshProgramVariant> mesh);

    std::shared_ptr<LinkedProgramVariant> newCopy() const override {
        return std::make_shared<VertexProgramVariant>(*this);
    }

    const VertexShaderWords& shaderWords(bool rasterizes, uint32_t mode = 0) const {
        return vertexShaderWords[2 * mode + rasterizes];
    }

    VertexShaderWordSets vertexShaderWords{};
    std::shared_ptr<const MeshProgramVariant> tessellationMeshVariant;
};

class ObjectProgramVariant final : public LinkedProgramVariant, public ThreadgroupMemory {
public:
    /// The pass-through program is never linked, and draws take their threadgroup size from it.
    ObjectProgramVariant(Device& device, const ZQKDeserializedReply& reply, const VariantOptions& options = {},
                         bool passThrough = false);

    std::shared_ptr<LinkedProgramVariant> newCopy() const override {
        return std::make_shared<ObjectProgramVariant>(*this);
    }

    /// The most that an indirect command can give it.
    uint32_t indirectThreadgroupBytes() const {
        return view().threadgroupBuffers.empty() ? esl_state.localMemoryBytes() : kMaxThreadgroupMemory;
    }

    ObjectStageWords stageWords;
    bool isPassThrough;

    std::array<uint32_t, 3> threadsPerThreadgroup{};
    std::array<uint32_t, 3> meshGridSize{};
    uint32_t payloadBytes = 0;
    uint32_t declared_max_threads = 0;  ///< 0 when the function sets no limit.
    uint32_t max_threads = 0;
};

}  // namespace ZQV
