// One draw of an indirect command buffer. Its entry in the control stream has room for a barrier, pointers to fragment
// and primitive state, vertex or mesh state, and the draw itself. Padding words fill what a command doesn't use.
#pragma once

#include "hardware/indirect/zqvs_indirect_render_state.h"
#include "indirect/zqva_indirect_command.h"

namespace ZQV {

// The entry is divided at byte offsets from layout_: the barrier word at 0, the state block at
// stateBlockOffset, and the draw from drawBlockOffset to drawBlockEnd. A draw call adds its own
// state behind the pipeline's, then writes the draw and pads both blocks. What doesn't fit the
// stream, such as base instance, mesh grid and tessellation scale for the getters, goes into
// records beside the entry.
class ZQVQ7TFamilyIndirectRenderCommand final
    : public IndirectCommandBase<NYQIndirectRenderCommand, RenderIndirectLayout> {
public:
    using IndirectCommandBase::IndirectCommandBase;

    void setRenderPipelineState(const NYQRenderPipelineState& pipeline) override;
    // Resets the slot's stride to kStaticAttributeStride, so a stride from an earlier call doesn't
    // apply to the new buffer.
    void setVertexBuffer(const NYQBuffer* buffer, uint64_t offset, uint32_t index) override {
        setVertexBuffer(buffer, offset, kStaticAttributeStride, index);
    }
    void setVertexBuffer(const NYQBuffer* buffer, uint64_t offset, uint32_t attributeStride, uint32_t index) override;
    void setFragmentBuffer(const NYQBuffer* buffer, uint64_t offset, uint32_t index) override {
        bindBuffer(layout_.fragmentBuffers, buffer, offset, index);
    }
    void setObjectBuffer(const NYQBuffer* buffer, uint64_t offset, uint32_t index) override {
        bindBuffer(layout_.objectBuffers, buffer, offset, index);
    }
    void setMeshBuffer(const NYQBuffer* buffer, uint64_t offset, uint32_t index) override {
        bindBuffer(layout_.meshBuffers, buffer, offset, index);
    }
    void setObjectThreadgroupMemoryLength(uint32_t length, uint32_t index) override;
    void setBarrier() override { *entryAt(0) = VDM::BarrierWord::kAfterRanges; }
    // The word keeps its place in the stream, so clearing overwrites it with padding, which also
    // makes hasBarrier false.
    void clearBarrier() override { *entryAt(0) = kIndirectPaddingWord; }
    void reset() override;

    // These do nothing, since indirect commands cannot run tile shaders.
    void setTileArguments(const NYQBuffer*, uint64_t, uint32_t) override {}
    void setThreadgroupMemoryLength(uint32_t, uint32_t, uint32_t) override {}

    void drawPrimitives(NYQPrimitiveType type, uint32_t vertexStart, uint32_t vertexCount, uint32_t instanceCount,
                        uint32_t baseInstance) override;
    void drawIndexedPrimitives(NYQPrimitiveType type, uint32_t indexCount, NYQIndexType indexType,
                               const NYQBuffer& indexBuffer, uint32_t indexBufferOffset, uint32_t instanceCount,
                               int32_t baseVertex, uint32_t baseInstance) override;
    void drawIndexedPatches(const NYQIndirectPatches& patches, const NYQBuffer* controlPointIndexBuffer,
                            uint32_t controlPointIndexBufferOffset) override;
    // `threadgroupsPerGrid` counts object threadgroups, while the grid of drawMeshThreads counts
    // threads. The last argument of drawMesh tells the two apart, and is stored so that
    // getCommandType can do so later.
    void drawMeshThreadgroups(NYQSize threadgroupsPerGrid, NYQSize threadsPerObjectThreadgroup,
                              NYQSize threadsPerMeshThreadgroup) override {
        drawMesh(threadgroupsPerGrid, threadsPerObjectThreadgroup, threadsPerMeshThreadgroup, false);
    }
    void drawMeshThreads(NYQSize threadsPerGrid, NYQSize threadsPerObjectThreadgroup,
                         NYQSize threadsPerMeshThreadgroup) override {
        drawMesh(threadsPerGrid, threadsPerObjectThreadgroup, threadsPerMeshThreadgroup, true);
    }

    void setToolsDispatchBufferSPI(uint64_t value, uint32_t index, NYQRenderStages stages) override;
    bool hasBarrier() const override { return *entryAt(0) == VDM::BarrierWord::kAfterRanges; }
    NYQIndirectCommandType getCommandType() const override;
    uint64_t getPipelineStateUniqueIdentifier() const override {
        return command_.at(layout_.pipelineIdentities).pipeline;
    }
    // Callers have to identify the pipeline by getPipelineStateUniqueIdentifier, because the class
    // keeps no reference to the pipeline object.
    NYQRenderPipelineState* getPipelineState() const override { return nullptr; }
    uint64_t getVertexBufferAddressAtIndex(uint32_t index) const override {
        return command_.slot(layout_.vertexBuffers, index);
    }
    uint64_t getFragmentBufferAddressAtIndex(uint32_t index) const override {
        return command_.slot(layout_.fragmentBuffers, index);
    }
    uint64_t getObjectBufferAddressAtIndex(uint32_t index) const override {
        return command_.slot(layout_.objectBuffers, index);
    }
    uint64_t getMeshBufferAddressAtIndex(uint32_t index) const override {
        return command_.slot(layout_.meshBuffers, index);
    }
    int64_t getVertexAttributeStrideAtIndex(uint32_t index) const override { return attributeStrideAt(index); }
    uint32_t getObjectThreadgroupMemoryLengthAtIndex(uint32_t index) const override;
    // This getter and the five below return an empty structure if the command holds a draw of
    // another kind, so check getCommandType to tell that from a draw with zeros.
    NYQIndirectDrawArguments drawArguments() const override;
    NYQIndirectDrawIndexedArguments drawIndexedArguments() const override;
    NYQIndirectDrawIndexedPatchesArguments drawIndexedPatchesArguments() const override;
    NYQIndirectTessellationFactorArguments getTessellationFactorArguments() const override;
    NYQIndirectDrawMeshArguments drawMeshThreadgroupsArguments() const override;
    NYQIndirectDrawMeshArguments drawMeshThreadsArguments() const override;

private:
    // `offset` is in bytes and must be a multiple of 4: an offset of 16 gives the fifth word, and
    // 18 would give the same one.
    uint32_t* entryAt(uint32_t offset) const { return &command_.at(layout_.entries) + offset / sizeof(uint32_t); }
    uint32_t* stateBlock() const { return entryAt(layout_.stateBlockOffset); }
    template <class Words>
    static uint32_t* put(uint32_t* out, const Words& words) {
        // `out` is aligned for 32-bit words, which may be less than the type of `words` needs.
        storeUnaligned(out, words);
        return out + sizeof words / sizeof *out;
    }
    // The same memory holds an IndirectInheritedPipelineState if the command inherits its
    // pipeline, so check the layout's flags before using this view.
    IndirectOwnPipelineState& ownState() const {
        return reinterpret_cast<IndirectOwnPipelineState&>(command_.at(layout_.pipelineState));
    }
    /// Sets whether the command draws points, lines or triangles. Only for commands that don't inherit their pipeline.
    void setObjectType(ISPObjectType type) const;
    /// Writes the command's pointers to its state. The fragment state has `fragmentBytes` bytes, and gets no pointer if
    /// that is 0. The primitive state begins `secondOffset` bytes after the start of the fragment state.
    void pointAtStateRecords(size_t fragmentBytes, size_t secondOffset) const;

    void encodeVertexStage(const RenderExecuteIndirectRecord& pipeline);
    void encodeMeshStages(const RenderExecuteIndirectRecord& pipeline);
    void encodeStateRecords(const RenderExecuteIndirectRecord& pipeline);
    void branchToPipeline(IndirectStage stage, const RenderExecuteIndirectRecord::Branch& branch);
    void recalculateObjectThreadgroupMemory();

    // The result has to reach finishDraw, directly or after more state has been put there, as
    // finishDraw pads from that position on.
    uint32_t* beginVertexDraw(NYQPrimitiveType type, uint32_t baseVertex, uint32_t baseInstance);
    // The counterpart of setObjectType for commands that inherit their pipeline. These have no
    // pipeline state to edit, so it writes a small one of their own.
    void encodeCommonDrawInherited(ISPObjectType objectType);
    // `grid` counts threads if `byThreads` is set, and object threadgroups otherwise.
    void drawMesh(NYQSize grid, NYQSize objectGroupSize, NYQSize meshGroupSize, bool byThreads);
    template <class Draw>
    void finishDraw(uint32_t* stateEnd, const Draw& draw);
    /// The control-stream words of the command's draw, if it is of one of these types.
    template <class Draw>
    std::optional<Draw> drawOf(NYQIndirectCommandType types) const;
};

// Gives access to the commands of a buffer by index. It has no encoding state, since each command
// object writes to the buffer's memory itself.
class ZQVQ7TFamilyIndirectRenderCommandEncoder final : public NYQIndirectRenderCommandEncoder {
public:
    explicit ZQVQ7TFamilyIndirectRenderCommandEncoder(NYQIndirectCommandBuffer& buffer) : buffer_(&buffer) {}

    Ref<NYQIndirectRenderCommand> objectAtIndexedSubscript(uint32_t index) override {
        return buffer_->indirectRenderCommandAtIndex(index);
    }

private:
    // A strong reference, so the buffer lives at least as long as this encoder.
    const Ref<NYQIndirectCommandBuffer> buffer_;
};

}  // namespace ZQV
