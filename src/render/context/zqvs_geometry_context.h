// The object and mesh stages of a render context: bindings, draws and flush. Created on first use.
#pragma once

#include "render/context/zqvs_render_context.h"

namespace ZQV {

/// What the execution of indirect commands needs of the object and mesh stages.
class GeometryPipelineContext {
public:
    virtual const ObjectDriverArgumentTable& getObjectDriverArguments() const;
    virtual const MeshDriverArgumentTable& getMeshDriverArguments() const;
    virtual const StageBindings& getObjectArguments() const;
    virtual const StageBindings& getMeshArguments() const;
    /// Flushes all state except programs. False when the pass has no room for it.
    virtual bool emitICBRenderState();
    /// Reserves spill memory for the largest threadgroups that the bound pipeline allows.
    virtual void checkSpill();

protected:
    ~GeometryPipelineContext() = default;
};

class HWGeometryPipelineContext final : public GeometryPipelineContext {
public:
    using Extent = VDM::Extent;

    explicit HWGeometryPipelineContext(RenderContext& context);

    StageBindings& bindings(RenderStage which) { return which == RenderStage::Object ? object_ : mesh_; }
    void setAmplificationCount(uint32_t count, const NYQVertexAmplificationViewMapping* mappings);
    void setObjectThreadgroupMemoryLength(uint32_t length, uint32_t index) {
        if (std::exchange(objectTable_.threadgroupLengths[index], length) != length) {
            context_.dirty.renderStateBits |= RenderStateBit::kObjectProgram;
        }
    }
    /// False if the pipeline has no object function. The driver then runs an object program of its own.
    bool hasObjectStage() const { return objectVariant() && !objectVariant()->isPassThrough; }

    void drawMeshThreadgroups(NYQSize grid);
    void drawMeshThreadgroups(NYQSize grid, NYQSize objectGroup, NYQSize meshGroup);
    void drawMeshThreads(NYQSize grid, NYQSize objectGroup, NYQSize meshGroup);
    void drawMeshThreadgroupsWithIndirectBuffer(BufferPosition indirect, NYQSize objectGroup, NYQSize meshGroup);

    const ObjectDriverArgumentTable& getObjectDriverArguments() const override { return objectTable_; }
    const MeshDriverArgumentTable& getMeshDriverArguments() const override { return meshTable_; }
    const StageBindings& getObjectArguments() const override { return object_; }
    const StageBindings& getMeshArguments() const override { return mesh_; }
    bool emitICBRenderState() override {
        return encodeAndEmitMeshRenderState({}, {}, RenderContext::FlushKind::CommandsOfPipeline);
    }
    void checkSpill() override;

private:
    const ObjectProgramVariant* objectVariant() const {
        return context_.variantOf<ObjectProgramVariant>(RenderStage::Object);
    }
    const MeshProgramVariant* meshVariant() const { return context_.variantOf<MeshProgramVariant>(RenderStage::Mesh); }
    NYQPrimitiveType topology() const { return NYQPrimitiveType{meshVariant()->isp_primitive_type}; }

    bool accepts(NYQSize objectGroup, NYQSize meshGroup) const;
    bool bindExtent(RenderSlot index, const Extent& extent);
    /// `threads` and `objectGroup` have no effect without an object stage.
    void drawDirect(const Extent& threads, Extent objectGroup, const Extent& meshGroup);
    bool beginDraw(const Extent& objectGroup, const Extent& meshGroup);

    bool encodeAndEmitMeshRenderState(const Extent& objectGroup, const Extent& meshGroup,
                                      RenderContext::FlushKind kind);
    bool prepareMeshDraw(RenderContext::PendingDraw& draw, const ProgramView& object, const ProgramView& mesh);
    void layOutThreadgroupMemory(const ProgramView& object);
    void emitGeometryState(const ProgramView& object, const ProgramView& mesh);

    RenderContext& context_;
    Extent meshThreadgroupSize_{};  ///< The size that the GPU was told last.
    ObjectDriverArgumentTable objectTable_;
    MeshDriverArgumentTable meshTable_;
    StageBindings object_;
    StageBindings mesh_;
};

}  // namespace ZQV
