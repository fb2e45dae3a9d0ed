// The variants of an application's vertex, object and mesh functions.
#pragma once

#include "compiler/keys/zqvs_user_keys.h"
#include "programs/variants/zqvs_compute_variant.h"

namespace ZQV {

/// The outputs of a vertex or mesh function, in the form that the compile key of a fragment function holds.
VertexProgramVaryings readVertexProgramVaryings(const ZQKDeserializedReply& reply);

struct TessellationProperties {
    int32_t patchType = 0;  ///< 0 for triangles, 1 for quads.
    int32_t factorStepFunction = 0;
    int32_t postTessellation = 0;  ///< Not 0 for a function that runs after the tessellator.
    bool controlFlag = false;
};

/// The common properties of vertex and mesh functions, whose outputs go to the rasteriser.
struct GeometryOutputs {
    uint64_t output_state = 0;
    TessellationProperties tessellation;
    /// Only set in variants that are made just to find out the function's varyings.
    VertexProgramVaryings varyings;
    /// Whether a pipeline must patch its fragment program's varying table with `outputLocations`.
    bool patchFragmentVaryings = false;
    VaryingLocations outputLocations;
};

class MeshProgramVariant final : public LinkedProgramVariant, public GeometryOutputs, public ThreadgroupMemory {
public:
    MeshProgramVariant(Device& device, const ZQKDeserializedReply& reply, const VsStateConfig& config,
                       const VariantOptions& options = {});
    /// Makes a variant just to find out the function's varyings. It can't be bound.
    explicit MeshProgramVariant(const ZQKDeserializedReply& reply);

    std::shared_ptr<LinkedProgramVariant> newCopy() const override {
        return std::make_shared<MeshProgramVariant>(*this);
    }

    MeshStageWords mesh_load_record;
    uint32_t mesh_size_word = 0;

    std::array<uint32_t, 3> threadgroup_size{};
    uint32_t max_primitives = 0;
    uint32_t max_vertices = 0;
    /// An NYQPrimitiveType: points, lines or triangles.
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
    /// For a function that runs after the tessellator. It is compiled as a mesh program, which this variant owns.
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
    /// `passThrough` marks the driver's stand-in for a missing object function.
    ObjectProgramVariant(Device& device, const ZQKDeserializedReply& reply, const VariantOptions& options = {},
                         bool passThrough = false);

    std::shared_ptr<LinkedProgramVariant> newCopy() const override {
        return std::make_shared<ObjectProgramVariant>(*this);
    }

    /// The most threadgroup memory that an indirect command can give to the program.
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
