// Compiles a program variant for each stage of a render or mesh pipeline. A stage's compilation depends on the variant
// of the next stage, so the order is fragment, then vertex or mesh, then object.
#pragma once

#include "programs/factory/zqva_user_shader_factory.h"
#include "programs/variants/zqvs_fragment_variants.h"
#include "programs/variants/zqvs_geometry_variants.h"

namespace ZQV {

/// Makes the program variants for one pipeline descriptor, which must outlive this object.
class RenderPipelineDescriptorInfo {
public:
    using Completion = UserShaderFactory::ErrorHandler;

    struct Stage {
        DynamicLibraryList libraries;
        /// The variants of the application's function, which owns this cache. Null if the stage has no function.
        ProgramCache* program = nullptr;
        VariantResult compiled;
    };

    template <class Descriptor>
    RenderPipelineDescriptorInfo(const UserShaderFactory& factory, const Descriptor& descriptor,
                                 PipelineRequest request)
        : factory(factory), request(std::move(request)), descriptor_(&descriptor) {}
    RenderPipelineDescriptorInfo(const RenderPipelineDescriptorInfo&) = delete;

    /// Validates the descriptor, and finds the stages' libraries and programs. Empty on success.
    Ref<NYQError> populateRenderPipelineDescriptorInfo();
    /// Makes the program variants up to the first that fails. `done` is called once, and must keep this object alive.
    void createVariants(const Completion& done);

    /// Calls `visit` with the descriptor as its concrete type.
    decltype(auto) withDescriptor(auto visit) const {
        return std::visit([&](const auto* any) -> decltype(auto) { return visit(*any); }, descriptor_);
    }
    const NYQDrawPipelineDescriptor& descriptor() const {
        return withDescriptor([](const auto& any) -> const NYQDrawPipelineDescriptor& { return any; });
    }
    /// Null for a mesh descriptor.
    const NYQRenderPipelineDescriptor* classicDescriptor() const {
        const auto* classic = std::get_if<const NYQRenderPipelineDescriptor*>(&descriptor_);
        return classic ? *classic : nullptr;
    }

    // Null for a stage that the pipeline lacks. For tessellation, an object and a mesh variant replace the vertex one.
    const VertexProgramVariant* vertexVariant() const { return vertex.compiled.get<VertexProgramVariant>(); }
    const ObjectProgramVariant* objectVariant() const { return object.compiled.get<ObjectProgramVariant>(); }
    const MeshProgramVariant* meshVariant() const { return mesh.compiled.get<MeshProgramVariant>(); }
    const FragmentProgramVariant* fragmentVariant() const { return fragment.compiled.get<FragmentProgramVariant>(); }

    const UserShaderFactory& factory;
    const PipelineRequest request;
    Stage vertex, object, mesh, fragment;
    NYQData vertexData;

private:
    using Key = std::shared_ptr<StageProgramKey>;
    using Step = void (RenderPipelineDescriptorInfo::*)(const Completion&);

    void createVertexProgramAnalysis(const Completion& done);
    void createMeshProgramAnalysis(const Completion& done);
    void createFragmentProgramVariant(const Completion& done);
    void createGeometryStage(const Completion& done);
    void createVertexProgramVariant(const Completion& done);
    void createMeshProgramVariant(const Completion& done);
    void createUserOrPassthroughObjectProgramVariant(const Completion& done);
    void createObjectProgramVariant(const Completion& done);
    void createTessellationStages(const Completion& done);

    StageRequest stageRequest(const StageTraits& traits, const Stage& stage, NYQStageView view, Key key) const;
    /// Returns a handler that stores a variant in `result` and then calls `next`. On failure, or if `next` is null, the
    /// handler calls `done` instead.
    UserShaderFactory::VariantHandler continuation(VariantResult& result, Step next, const Completion& done);

    VsStateConfig stateConfig(const ZQKDeserializedReply& reply) const;
    BuiltVariant buildMeshVariant(const ZQKDeserializedReply& reply, const VariantOptions& options) const;
    BuiltVariant buildVertexVariant(const ZQKDeserializedReply& reply, const VariantOptions& options) const;
    BuiltVariant buildPostTessellationVariant(const ZQKDeserializedReply& reply, const VariantOptions& options) const;

    const std::variant<const NYQRenderPipelineDescriptor*, const NYQMeshRenderPipelineDescriptor*> descriptor_;
    VariantResult analysis_;
};

}  // namespace ZQV
