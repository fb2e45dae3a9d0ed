// Sets the pipeline and the bindings of an indirect render command. The pipeline's state is copied from its
// RenderExecuteIndirectRecord, but points to the command's own short programs, which branch to the pipeline's shaders.
#include "hardware/isa/zqvs_state_instructions.h"
#include "indirect/zqva_indirect_render_command.h"
#include "programs/pipelines/render/zqva_render_pipeline.h"

namespace ZQV {

// Makes its checks before the first write, so a refused pipeline leaves the command as it was. An
// accepted one passes through encodeMeshStages() or encodeVertexStage(), then encodeStateRecords()
// for the state that both kinds share.
void ZQVQ7TFamilyIndirectRenderCommand::setRenderPipelineState(const NYQRenderPipelineState& pipeline) {
    using Record = RenderExecuteIndirectRecord;
    if (!checkAllowed(!layout_.flags.inheritsPipeline(), kInheritsPipeline) || !checkIndirectSupport(pipeline)) {
        return;
    }
    const ZQVQ7TFamilyRenderPipeline& object = ZQVQ7TFamilyRenderPipeline::of(pipeline);
    const Record& record = object._impl.executeIndirectRecord();
    const bool isMesh = record.flags & Record::kHasMesh;
    // Tests for a mesh pipeline first, then for tessellation; plain vertex draws are what remains.
    // The layout must have the matching draw type, because the encoders below write to its parts
    // of the command.
    const bool hasItsStages = isMesh                                ? layout_.hasMeshDraws()
                              : record.flags & Record::kTessellates ? layout_.hasPatchDraws()
                                                                    : layout_.hasVertexDraws();
    if (!checkAllowed(hasItsStages, kOtherTypes)) {
        return;
    }

    command_.at(layout_.pipelineIdentities).pipeline = reinterpret_cast<uintptr_t>(&object.root()._impl);
    if (isMesh) {
        encodeMeshStages(record);
    } else {
        encodeVertexStage(record);
    }
    encodeStateRecords(record);
    // Written even if the record lacks kHasFragment; it is encodeStateRecords() that skips the
    // fragment program then.
    command_.at(layout_.fragmentResources) = {record.got.fragment, record.global_constructors.fragment,
                                              record.fragmentScsTable};
}

void ZQVQ7TFamilyIndirectRenderCommand::encodeVertexStage(const RenderExecuteIndirectRecord& pipeline) {
    RenderExecuteIndirectRecord::VertexState state = pipeline.vertex;
    state.program = state.program.withAddress(command_.addressIn(layout_.vertexPrograms));
    // put() returns the place after what it wrote, so the tessellation state follows the vertex
    // state without a gap.
    uint32_t* end = put(stateBlock(), state);
    if (pipeline.flags & pipeline.kTessellates) {
        constexpr BitField<0, 4> kFactorLayout{};
        kFactorLayout.set(command_.at(layout_.tessellation).factorLayout, pipeline.tessellationFactorLayout);
        put(end, pipeline.tessellation);
    }
    branchToPipeline(IndirectStage::Vertex, pipeline.vertexBranch);
    command_.at(layout_.vertexResources) = {pipeline.got.vertex, pipeline.global_constructors.vertex,
                                            pipeline.vertexScsTable};
}

void ZQVQ7TFamilyIndirectRenderCommand::encodeMeshStages(const RenderExecuteIndirectRecord& pipeline) {
    IndirectMeshDispatch& dispatch = command_.at(layout_.meshDispatches);
    dispatch.primitiveType = pipeline.meshPrimitiveType;
    dispatch.objectType = pipeline.meshObjectType;
    dispatch.objectIsPassThrough = pipeline.objectIsPassThrough;
    command_.at(layout_.meshArguments).staticThreadgroupBytes = pipeline.meshThreadgroupBytes;
    command_.at(layout_.objectThreadgroupMemory).staticBytes = pipeline.objectThreadgroupBytes;
    // Must follow the assignment of staticBytes, where the slot offsets start. Lengths set before
    // the pipeline are kept and laid out again behind its static memory.
    recalculateObjectThreadgroupMemory();

    auto state = pipeline.mesh;
    state.objectProgram = state.objectProgram.withAddress(command_.addressIn(layout_.objectPrograms));
    state.meshProgram = state.meshProgram.withAddress(command_.addressIn(layout_.meshPrograms));
    put(stateBlock(), state);

    branchToPipeline(IndirectStage::Object, pipeline.objectBranch);
    branchToPipeline(IndirectStage::Mesh, pipeline.meshBranch);
    command_.at(layout_.objectResources) = {pipeline.got.object, pipeline.global_constructors.object,
                                            pipeline.objectScsTable};
    command_.at(layout_.meshResources) = {pipeline.got.mesh, pipeline.global_constructors.mesh, pipeline.meshScsTable};
}

// Fills the command's own state records, then points the command at them. Without a fragment
// shader, state.fragment keeps its former contents and no pointer leads to it.
void ZQVQ7TFamilyIndirectRenderCommand::encodeStateRecords(const RenderExecuteIndirectRecord& pipeline) {
    IndirectOwnPipelineState& state = ownState();
    const bool hasFragment = pipeline.flags & pipeline.kHasFragment;
    if (hasFragment) {
        state.fragment = pipeline.fragment;
        state.fragment.program = pipeline.fragment.program.withAddress(command_.addressIn(layout_.fragmentPrograms));
        branchToPipeline(IndirectStage::Fragment, pipeline.fragmentBranch);
    }

    // Must be read before the next line replaces all of ppp with the pipeline's version. Otherwise
    // the object type of a draw encoded before the pipeline was set would be lost.
    const auto drawnObjects = ISPFaceWord::Objtype.get<ISPObjectType>(state.ppp.frontFace);
    state.ppp = pipeline.ppp;
    command_.at(layout_.pipelineIdentities).drawForbidsMerging = false;
    // Unless there is a mesh shader, the command's draw, not its pipeline, decides between points, lines and triangles.
    if (!(pipeline.flags & pipeline.kHasMesh)) {
        setObjectType(drawnObjects);
    }
    pointAtStateRecords(hasFragment ? sizeof state.fragment : 0, offsetof(IndirectOwnPipelineState, ppp));
}

// Writes two pointers in a row: one to the fragment record at the start of
// IndirectOwnPipelineState, one to everything from `secondOffset` on. If the stride were 96 and
// the second offset 32, the second pointer would cover the last 64 bytes.
void ZQVQ7TFamilyIndirectRenderCommand::pointAtStateRecords(size_t fragmentBytes, size_t secondOffset) const {
    const GpuAddress records = command_.addressIn(layout_.pipelineState) - VDM::kProgramAddressBias;
    uint32_t* out = entryAt(layout_.statePointersOffset);
    // Padding in place of a missing fragment pointer keeps the second pointer at its position and
    // overwrites a pointer left by an earlier pipeline.
    out = fragmentBytes != 0 ? put(out, StateRecordPointer::make(records, fragmentBytes))
                             : std::fill_n(out, 2, kIndirectPaddingWord);
    put(out, StateRecordPointer::make(records + secondOffset, layout_.pipelineState.stride - secondOffset));
}

void ZQVQ7TFamilyIndirectRenderCommand::branchToPipeline(IndirectStage stage,
                                                         const RenderExecuteIndirectRecord::Branch& branch) {
    const IndirectStageSections sections = layout_.stage(stage);
    const std::span<uint8_t> tail = command_.table(sections.programs).subspan(sections.branchOffset);
    // The copy returns where it stopped, and zeros fill the tail from there, so nothing older
    // remains behind the branch. With a tail of 16 bytes and a branch of 10, the last 6 become 0.
    // The branch must fit, as the copy does not check the tail's size.
    std::fill(std::ranges::copy(branch, tail.begin()).out, tail.end(), 0);
}

void ZQVQ7TFamilyIndirectRenderCommand::setVertexBuffer(const NYQBuffer* buffer, uint64_t offset,
                                                        uint32_t attributeStride, uint32_t index) {
    if (layout_.hasVertexDraws()) {
        bindBuffer(layout_.vertexBuffers, buffer, offset, index);
        command_.setSlot(layout_.attributeStrides, index, attributeStride);
    }
}

// Has no effect if the layout lacks object threadgroup memory, and a refused index or length
// leaves the old values. A new length moves all later slots, hence the full recalculation.
void ZQVQ7TFamilyIndirectRenderCommand::setObjectThreadgroupMemoryLength(uint32_t length, uint32_t index) {
    IndirectObjectThreadgroupMemory* memory = command_.find(layout_.objectThreadgroupMemory);
    if (memory && checkIndex(index, memory->lengths.size(), "threadgroup memory slots") &&
        checkByteCount(length, SpecLM::kMaxLocalMemory)) {
        memory->lengths[index] = length;
        recalculateObjectThreadgroupMemory();
    }
}

// Returns 0 both for a layout without this memory and for an index out of range.
uint32_t ZQVQ7TFamilyIndirectRenderCommand::getObjectThreadgroupMemoryLengthAtIndex(uint32_t index) const {
    const IndirectObjectThreadgroupMemory* memory = command_.find(layout_.objectThreadgroupMemory);
    return memory && index < memory->lengths.size() ? memory->lengths[index] : 0;
}

// Packs the slots one after another behind the static bytes, then stores the total in the object
// program. With 256 static bytes and lengths of 32 and 64, the first two offsets are 256 and 288,
// and the third slot would start at 352. Call it after any change to staticBytes or a length.
void ZQVQ7TFamilyIndirectRenderCommand::recalculateObjectThreadgroupMemory() {
    const IndirectObjectThreadgroupMemory& memory = command_.at(layout_.objectThreadgroupMemory);
    const std::span<uint32_t> offsets = command_.table(layout_.objectThreadgroupOffsets);
    uint32_t bytes = memory.staticBytes;
    // Assumed: the offsets have kThreadgroupOffsetFlag, as in direct draws.
    for (size_t slot = 0; slot < memory.lengths.size(); ++slot) {
        offsets[slot] = bytes | kThreadgroupOffsetFlag;
        bytes += memory.lengths[slot];
    }

    // If an object shader needs exactly 64 KiB of threadgroup memory, an indirect draw provides none, but a direct draw
    // provides the 64 KiB.
    uint32_t total = alignUp(bytes, SpecLM::kGranuleBytes);
    if (total == SpecLM::kMaxLocalMemory) {
        total = 0;
    } else if (total > SpecLM::kMaxLocalMemory) {
        // Stays one granule below the maximum, because the maximum itself is encoded as 0 above.
        total = SpecLM::kMaxLocalMemory - SpecLM::kGranuleBytes;
        sys::reportFailure("An indirect mesh draw with %u bytes of threadgroup memory has only %u", bytes, total);
    }
    uint8_t* program = &command_.at(layout_.objectPrograms);
    // Replaces only the local memory size in the instruction at the start of the object program,
    // so a SpecLM instruction must already be there.
    SpecLM::decode(loadUnaligned<uint64_t>(program)).setLocalMemory(total).emit(program);
}

// `stages` can name several stages at once; each gets the same value at the same index of its own
// driver arguments.
void ZQVQ7TFamilyIndirectRenderCommand::setToolsDispatchBufferSPI(uint64_t value, uint32_t index,
                                                                  NYQRenderStages stages) {
    // Indexed by IndirectStage.
    constexpr NYQRenderStages kStageBits[] = {NYQRenderStageVertex, NYQRenderStageObject, NYQRenderStageMesh,
                                              NYQRenderStageFragment};
    for (const IndirectStage stage : kIndirectStages) {
        if (stages & kStageBits[toUnderlying(stage)]) {
            setDriverArgument(layout_.stage(stage).driverArguments, index, value);
        }
    }
}

void ZQVQ7TFamilyIndirectRenderCommand::reset() {
    command_.at(layout_.pipelineIdentities).pipeline = 0;
    for (const IndirectStage stage : kIndirectStages) {
        command_.clear(layout_.stage(stage).buffers);
    }
    command_.clear(layout_.attributeStrides);
    // Uses the padding word, not 0, just as pointAtStateRecords() does for an absent pointer.
    std::ranges::fill(command_.table(layout_.entries), kIndirectPaddingWord);
}

}  // namespace ZQV
