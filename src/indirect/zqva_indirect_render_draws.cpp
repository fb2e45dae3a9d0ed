// Encodes the draws of an indirect render command, and decodes them again for debuggers and profilers.
#include "indirect/zqva_indirect_render_command.h"
#include "support/zqvs_half.h"
#include "support/zqvs_math.h"

namespace ZQV {
namespace {

// The hardware state knows just three object types here, so strips, fans and quads count as
// triangles. The default covers points and any value that isn't listed.
ISPObjectType objectTypeOfDraw(NYQPrimitiveType type) {
    switch (type) {
        using enum NYQPrimitiveType;
        case Triangle:
        case TriangleStrip:
        case TriangleFan:
        case Quad:
        case QuadStrip: return ISPObjectType::Triangle;
        case Line:
        case LineStrip:
        case LineLoop: return ISPObjectType::Line;
        default: return ISPObjectType::Point;
    }
}

/// The primitive type in the first word of an encoded draw. Returns Point for quads, which applications can't draw.
NYQPrimitiveType primitiveTypeOfDraw(uint32_t header) {
    using enum NYQPrimitiveType;
    for (const NYQPrimitiveType type : {Line, LineStrip, Triangle, TriangleStrip, LineLoop, TriangleFan}) {
        // Compares through the same mapping that encoded the draw, so there is no reverse table to
        // keep in step with it.
        if (VDM::primitiveOf(type) == VDM::DrawWord::kPrimitive.get<VDM::Primitive>(header)) {
            return type;
        }
    }
    return Point;
}

/// Converts to a half float. A subnormal result is first rounded to 11 significant bits, like a normal one. Then it is
/// cut down to a multiple of 2^-24, the smallest half float. A scale above 2^-25 becomes at least 2^-24, never 0.
uint16_t tessellationScaleToHalf(float scale) {
    constexpr float kSmallestNormal = 0x1p-14f, kSubnormalUnit = 0x1p-24f;
    // A magnitude above 2^-25 times 2^12 is above 2^-13, and so is a normal half float. One below
    // 2^-14 stays below 2^-2, far from overflow.
    constexpr float kIntoNormalRange = 0x1p12f;
    const float magnitude = std::abs(scale);
    // The condition is negated so that NaN, for which both comparisons are false, takes this path,
    // too. Zero, infinity and normal results also go through the plain conversion.
    if (!(magnitude > kSubnormalUnit / 2 && magnitude < kSmallestNormal)) {
        return floatToHalf(scale);
    }
    // Scaling up, rounding and scaling down again gives the rounding of a normal half float, which
    // a subnormal one would not get. Powers of two change just the exponent, so they add no error.
    const float rounded = halfToFloat(floatToHalf(magnitude * kIntoNormalRange)) / kIntoNormalRange;
    // The cast drops the fraction: 1.5 * 2^-24 gives 1 unit, and 0.75 * 2^-24 gives 0, which max
    // raises to 1. A value that was rounded up to 2^-14 gives 1024 units, or 0x400, which is the
    // correct encoding of the smallest normal half float.
    const uint32_t units = std::max(static_cast<uint32_t>(rounded / kSubnormalUnit), 1u);
    return static_cast<uint16_t>(HalfBits::kSign(std::signbit(scale)) | units);
}

// A missing buffer becomes the marker kNoBuffer and not 0. getCommandType relies on the
// difference: 0 means that no patch draw was encoded, the marker that one was encoded without
// control point indices.
GpuAddress patchBufferAddress(const NYQBuffer* buffer, uint32_t offset) {
    return buffer ? buffer->res().programAddress + offset : IndirectStageArguments::kNoBuffer;
}

// Rounds up, so 10 bytes count as 3 words. Buffers of 16 GiB or more have too many words for 32
// bits and give UINT32_MAX instead of wrapping around.
uint32_t wordsOfBuffer(const NYQBuffer& buffer) {
    return saturate<uint32_t>(divideRoundingUp(buffer.res().length, sizeof(uint32_t)));
}

}  // namespace

// Completes a draw: pads the rest of the state block, stores the draw's words and pads the rest of
// the draw block. Without the padding, words of a longer draw encoded here earlier would remain in
// the stream. `stateEnd` must not lie beyond the draw block, since the fill runs up to its start.
template <class Draw>
void ZQVQ7TFamilyIndirectRenderCommand::finishDraw(uint32_t* stateEnd, const Draw& draw) {
    uint32_t* const drawBlock = entryAt(layout_.drawBlockOffset);
    std::fill(stateEnd, drawBlock, kIndirectPaddingWord);
    // put returns the end of the draw, where the padding starts: a draw of 4 words in a block of 6
    // leaves 2 padding words.
    std::fill(put(drawBlock, draw), entryAt(layout_.drawBlockEnd), kIndirectPaddingWord);
}

// An inherited pipeline isn't known at this point, so the command supplies just what depends on
// itself: the address of its own fragment program and the object type for both faces.
void ZQVQ7TFamilyIndirectRenderCommand::encodeCommonDrawInherited(ISPObjectType objectType) {
    const uint32_t face = ISPFaceWord::Objtype(objectType);
    const IndirectInheritedPipelineState state{
        {.program = StageProgramWords{}.withAddress(command_.addressIn(layout_.fragmentPrograms))},
        {.frontFace = face, .backFace = face}};
    put(&command_.at(layout_.pipelineState), state);
    // The state has to be reached by pointers in the entry. The faces are the second record, so
    // their offset within the structure is passed along with the size of the first.
    pointAtStateRecords(sizeof state.fragment, offsetof(IndirectInheritedPipelineState, faces));
}

// Edits the pipeline's state in place and leaves its other fields alone, so a command can be given
// another draw without setting its pipeline again.
void ZQVQ7TFamilyIndirectRenderCommand::setObjectType(ISPObjectType type) const {
    RenderExecuteIndirectRecord::PppState& ppp = ownState().ppp;
    IndirectRenderIdentity& identity = command_.at(layout_.pipelineIdentities);
    const bool isTriangle = type == ISPObjectType::Triangle;
    // The bit may have been set by the pipeline or by an earlier draw of points or lines, and
    // drawForbidsMerging records the latter. If the pipeline allows merging, a line draw sets both
    // bit and record. A triangle draw after it finds the record, concludes that the pipeline
    // doesn't forbid merging, and clears both. If the pipeline forbids it, the record stays false
    // and the bit stays set. Read this before the next statement changes the record.
    const bool pipelineForbidsMerging =
        ISPControlWord::TriMergeDisable.get(ppp.ispControl) && !identity.drawForbidsMerging;
    identity.drawForbidsMerging = !isTriangle && !pipelineForbidsMerging;
    ISPControlWord::MidRenderCompute.set(ppp.ispControl, 0);
    ISPControlWord::TriMergeDisable.set(ppp.ispControl, !isTriangle || pipelineForbidsMerging);
    for (uint32_t* face : {&ppp.frontFace, &ppp.backFace}) {
        ISPFaceWord::Objtype.set(*face, type);
        if (isTriangle) {
            ISPFaceWord::FillModeOverride.set(*face, 0);
        }
    }
}

/// Writes a draw's base vertex, base instance and vertex-stage state. Returns where the caller can write further state.
uint32_t* ZQVQ7TFamilyIndirectRenderCommand::beginVertexDraw(NYQPrimitiveType type, uint32_t baseVertex,
                                                             uint32_t baseInstance) {
    // The base values are stored in the command's memory because the vertex stage gets their
    // addresses, which are set below.
    command_.at(layout_.drawArguments) = {baseVertex, baseInstance};
    IndirectStageArguments& arguments = command_.at(layout_.vertexArguments);
    arguments.baseVertexAddress = command_.addressIn(layout_.drawArguments);
    arguments.baseInstanceAddress = arguments.baseVertexAddress + offsetof(IndirectDrawArguments, baseInstance);
    // Kept as a value as well: drawArguments and drawIndexedArguments read it from here.
    arguments.baseInstance = baseInstance;

    const ISPObjectType objectType = objectTypeOfDraw(type);
    // With an inherited pipeline the state block begins with the address of the command's own
    // vertex program, and further state follows directly.
    if (layout_.flags.inheritsPipeline()) {
        encodeCommonDrawInherited(objectType);
        const GpuAddress program = command_.addressIn(layout_.vertexPrograms);
        return put(stateBlock(), VDM::VertexProgramAddressState{.program = StageProgramWords{}.withAddress(program)});
    }

    setObjectType(objectType);
    // The block begins with the pipeline's vertex state. Skip it unchanged and let the draw's
    // state follow.
    return stateBlock() + sizeof(RenderExecuteIndirectRecord::VertexState) / sizeof(uint32_t);
}

void ZQVQ7TFamilyIndirectRenderCommand::drawPrimitives(NYQPrimitiveType type, uint32_t vertexStart,
                                                       uint32_t vertexCount, uint32_t instanceCount,
                                                       uint32_t baseInstance) {
    // The start vertex goes to two places: to the vertex stage as its base vertex, and into the
    // words of the draw, from which drawArguments reads it.
    if (checkAllowed(layout_.hasVertexDraws(), kOtherTypes)) {
        finishDraw(beginVertexDraw(type, vertexStart, baseInstance),
                   VDM::Draw::make(VDM::primitiveOf(type), vertexCount, instanceCount, vertexStart));
    }
}

void ZQVQ7TFamilyIndirectRenderCommand::drawIndexedPrimitives(NYQPrimitiveType type, uint32_t indexCount,
                                                              NYQIndexType indexType, const NYQBuffer& indexBuffer,
                                                              uint32_t indexBufferOffset, uint32_t instanceCount,
                                                              int32_t baseVertex, uint32_t baseInstance) {
    // Indirect command buffers that were made for patch draws take indexed draws, too.
    if (!checkAllowed(buffer_->commandTypes() & (NYQIndirectCommandTypeDrawIndexed | NYQIndirectCommandTypesOfPatches),
                      kOtherTypes)) {
        return;
    }
    // The conversion keeps the bits, so -1 becomes 0xFFFFFFFF, and drawIndexedArguments turns it
    // back into -1.
    const auto firstVertex = static_cast<uint32_t>(baseVertex);
    // The address already includes the offset, so drawIndexedArguments returns the two as one.
    // Restart is enabled for line and triangle strips and disabled for the other types.
    const VDM::Indices indices{
        .type = indexType,
        .address = indexBuffer.res().programAddress + indexBufferOffset,
        .bound = wordsOfBuffer(indexBuffer) - 1,
        .restartEnabled = type == NYQPrimitiveType::LineStrip || type == NYQPrimitiveType::TriangleStrip};
    uint32_t* state = beginVertexDraw(type, firstVertex, baseInstance);
    // The index state comes directly behind the vertex state, so beginVertexDraw has to run first
    // to give the position.
    state = put(state, VDM::IndexState::make(indexType, UINT32_MAX));
    finishDraw(state, VDM::IndexedDraw::make(VDM::primitiveOf(type), indices, indexCount, instanceCount, firstVertex));
}

// Draws patches with or without control point indices, as a null `controlPointIndexBuffer` is
// allowed. The buffers' addresses go to the vertex stage's arguments, while the scale and the
// factors go into the stream. The checks come first, so a refused draw leaves the previous one
// intact.
void ZQVQ7TFamilyIndirectRenderCommand::drawIndexedPatches(const NYQIndirectPatches& patches,
                                                           const NYQBuffer* controlPointIndexBuffer,
                                                           uint32_t controlPointIndexBufferOffset) {
    if (!checkAllowed(layout_.hasPatchDraws(), kOtherTypes, "An indirect patch draw") ||
        !checkByteCount(patches.tessellationFactorBufferInstanceStride, VDM::Factors::kMaxInstanceStride)) {
        return;
    }
    IndirectStageArguments& arguments = command_.at(layout_.vertexArguments);
    arguments.controlPointIndexBuffer = patchBufferAddress(controlPointIndexBuffer, controlPointIndexBufferOffset);
    arguments.patchIndexBuffer = patchBufferAddress(patches.patchIndexBuffer, patches.patchIndexBufferOffset);
    // The stored address of a missing buffer is a marker and not 0, so the vertex stage gets this
    // flag besides it.
    arguments.hasPatchIndexBuffer = patches.patchIndexBuffer != nullptr;
    arguments.patchControlPoints = patches.numberOfPatchControlPoints;

    // Patches are rasterized as triangles and have no base vertex, hence the fixed arguments.
    uint32_t* state = beginVertexDraw(NYQPrimitiveType::Triangle, 0, patches.baseInstance);
    if (!layout_.flags.inheritsPipeline()) {
        // A command with its own pipeline has tessellation state behind the vertex state. Step
        // over it so that the scale doesn't overwrite it.
        state += sizeof(VDM::TessellationState) / sizeof *state;
    }
    const uint16_t scale = tessellationScaleToHalf(patches.tessellationFactorBufferScale);
    // The scale is stored twice: here for getTessellationFactorArguments, and below as a state
    // item in the stream.
    command_.at(layout_.tessellation).scale = scale;
    state = put(state, std::array<uint32_t, 2>{VDM::stateHeader(VDM::kTessellationScale), scale});

    // Unlike the two index buffers, the factor buffer is required: it must not be null.
    const NYQBuffer& factorBuffer = *patches.tessellationFactorBuffer;
    const VDM::Factors factors{factorBuffer.res().programAddress + patches.tessellationFactorBufferOffset,
                               wordsOfBuffer(factorBuffer), patches.tessellationFactorBufferInstanceStride};
    finishDraw(state, VDM::PatchDraw::make(factors, {patches.patchCount, patches.instanceCount, patches.patchStart,
                                                     patches.baseInstance}));
}

// Encodes both kinds of mesh draws. They differ in the unit of `grid`, and are brought to a common
// form by treating a draw by threads as one with object threadgroups of a single thread.
void ZQVQ7TFamilyIndirectRenderCommand::drawMesh(NYQSize grid, NYQSize objectGroupSize, NYQSize meshGroupSize,
                                                 bool byThreads) {
    constexpr const char* kCall = "An indirect mesh draw";
    if (!checkAllowed(layout_.hasMeshDraws(), kOtherTypes, kCall) || !checkThreadgroup(objectGroupSize, kCall) ||
        !checkThreadgroup(meshGroupSize, kCall) ||
        !checkGrid(grid, byThreads ? NYQSize{1, 1, 1} : objectGroupSize, kCall)) {
        return;
    }
    uint32_t* state = stateBlock();
    if (layout_.flags.inheritsPipeline()) {
        encodeCommonDrawInherited(ISPObjectType::Triangle);
        state = put(state, VDM::MeshProgramAddressState{
                               VDM::stateHeader(VDM::kMeshProgramAddresses | VDM::kMeshOutputs),
                               StageProgramWords{}.withAddress(command_.addressIn(layout_.objectPrograms)),
                               StageProgramWords{}.withAddress(command_.addressIn(layout_.meshPrograms))});
        // The header above announces mesh outputs, so their words have to follow even though they
        // are zero here. The table is indexed by bit number, which the logarithm yields: a flag of
        // 1 << 5 would select entry 5.
        state = std::fill_n(state, VDM::kStateItemWords[floorLog2(VDM::kMeshOutputs)], 0);
    } else {
        // The pipeline's mesh state is already here, so leave it and continue behind it.
        state += sizeof(RenderExecuteIndirectRecord::mesh) / sizeof *state;
    }

    IndirectMeshDispatch& dispatch = command_.at(layout_.meshDispatches);
    dispatch.drawsThreads = byThreads;
    dispatch.grid = toExtent(grid);
    // The size of 1x1x1 makes the product for the draw below equal to the grid in threads.
    dispatch.threadsPerObjectThreadgroup = byThreads ? CDM::Extent{1, 1, 1} : toExtentOrZeros(objectGroupSize);
    dispatch.threadsPerMeshThreadgroup = toExtent(meshGroupSize);
    // The mesh stage needs a number of threadgroups: 64x1x1 threads in mesh threadgroups of 32x1x1
    // make 2x1x1. A draw by threadgroups already has that number as its grid.
    dispatch.meshThreadgroups = byThreads ? groupsOf(dispatch.grid, dispatch.threadsPerMeshThreadgroup) : dispatch.grid;

    IndirectStageArguments& arguments = command_.at(layout_.objectArguments);
    // The object stage reads the sizes from the record through these addresses, so the record has
    // to stay in the command's memory and isn't copied into the arguments.
    arguments.gridAddress = command_.addressIn(layout_.meshDispatches);
    arguments.threadsPerThreadgroupAddress =
        arguments.gridAddress + offsetof(IndirectMeshDispatch, threadsPerObjectThreadgroup);
    // The draw takes its grid in threads: 4x1x1 threadgroups of 32x1x1 threads become 128x1x1. Its
    // last member is the real object threadgroup size, also for draws by threads.
    finishDraw(state,
               VDM::MeshDraw{VDM::MeshDraw::kForm, threadsOf(dispatch.grid, dispatch.threadsPerObjectThreadgroup),
                             toExtentOrZeros(objectGroupSize)});
}

// Recognizes the draw by the first word of the draw block, with help from the records where that
// word isn't enough. Any other word gives 0, for no draw.
NYQIndirectCommandType ZQVQ7TFamilyIndirectRenderCommand::getCommandType() const {
    const uint32_t header = *entryAt(layout_.drawBlockOffset);
    // Not every layout has vertex arguments, so this can be null and is tested before use.
    const IndirectStageArguments* vertex = command_.find(layout_.vertexArguments);
    const auto block = VDM::kBlock.get<VDM::Block>(header);
    // Mesh draws share their block type with vertex draws, so they must be ruled out before the
    // test below.
    if (block == VDM::Block::Draw && VDM::DrawWord::kMesh.get(header)) {
        return command_.at(layout_.meshDispatches).drawsThreads ? NYQIndirectCommandTypeDrawMeshThreads
                                                                : NYQIndirectCommandTypeDrawMeshThreadgroups;
    }
    if (block == VDM::Block::Draw) {
        return VDM::DrawWord::kHasIndices.get(header) ? NYQIndirectCommandTypeDrawIndexed : NYQIndirectCommandTypeDraw;
    }
    if (block == VDM::Block::PatchDraw && vertex && vertex->controlPointIndexBuffer != 0) {
        return vertex->controlPointIndexBuffer == vertex->kNoBuffer ? NYQIndirectCommandTypeDrawPatches
                                                                    : NYQIndirectCommandTypeDrawIndexedPatches;
    }
    return 0;
}

// Copies the draw's words out of the stream if the command's type is among `types`. `Draw` must be
// the structure that these types are encoded with, since the words are not checked against it.
template <class Draw>
std::optional<Draw> ZQVQ7TFamilyIndirectRenderCommand::drawOf(NYQIndirectCommandType types) const {
    return getCommandType() & types ? std::optional(loadUnaligned<Draw>(entryAt(layout_.drawBlockOffset)))
                                    : std::nullopt;
}

NYQIndirectDrawArguments ZQVQ7TFamilyIndirectRenderCommand::drawArguments() const {
    const auto draw = drawOf<VDM::Draw>(NYQIndirectCommandTypeDraw);
    if (!draw) {
        return {};
    }
    return {primitiveTypeOfDraw(draw->header), draw->vertexStart, draw->vertexCount, draw->instanceCount,
            static_cast<uint32_t>(command_.at(layout_.vertexArguments).baseInstance)};
}

NYQIndirectDrawIndexedArguments ZQVQ7TFamilyIndirectRenderCommand::drawIndexedArguments() const {
    const auto draw = drawOf<VDM::IndexedDraw>(NYQIndirectCommandTypeDrawIndexed);
    if (!draw) {
        return {};
    }
    return {primitiveTypeOfDraw(draw->header),
            draw->indexCount,
            static_cast<NYQIndexType>(VDM::DrawWord::kIndexSize.get(draw->header) - 1),
            VDM::addressInDraw(draw->header, draw->indicesLow, draw->indicesHigh),
            draw->instanceCount,
            static_cast<int32_t>(draw->baseVertex),
            static_cast<uint32_t>(command_.at(layout_.vertexArguments).baseInstance)};
}

NYQIndirectDrawIndexedPatchesArguments ZQVQ7TFamilyIndirectRenderCommand::drawIndexedPatchesArguments() const {
    const auto draw = drawOf<VDM::PatchDraw>(NYQIndirectCommandTypesOfPatches);
    if (!draw) {
        return {};
    }
    // The draw words lack the control points and the index buffers, so these come from the vertex
    // arguments. A buffer that was missing in the draw appears as kNoBuffer, not as 0.
    const IndirectStageArguments& vertex = command_.at(layout_.vertexArguments);
    return {{vertex.patchControlPoints, draw->patchStart, draw->patchCount, vertex.patchIndexBuffer,
             draw->instanceCount, draw->baseInstance},
            vertex.controlPointIndexBuffer};
}

NYQIndirectTessellationFactorArguments ZQVQ7TFamilyIndirectRenderCommand::getTessellationFactorArguments() const {
    const auto draw = drawOf<VDM::PatchDraw>(NYQIndirectCommandTypesOfPatches);
    if (!draw) {
        return {};
    }
    // The stride is encoded in words, so 3 is returned as 12 bytes. The scale is the one after
    // conversion to a half float, which can differ slightly from the value the application passed.
    return {VDM::addressInDraw(draw->header, draw->factorsLow, draw->factorsHigh), draw->instanceStride * 4,
            halfToFloat(command_.at(layout_.tessellation).scale)};
}

NYQIndirectDrawMeshArguments ZQVQ7TFamilyIndirectRenderCommand::drawMeshThreadgroupsArguments() const {
    // Accepts both kinds of mesh draws. For one by threads, the grid is in threads and the object
    // threadgroup is 1x1x1, as drawMesh stored them.
    if (!(getCommandType() & NYQIndirectCommandTypesOfMeshes)) {
        return {};
    }
    const IndirectMeshDispatch& dispatch = command_.at(layout_.meshDispatches);
    return {sizeOf(dispatch.grid), sizeOf(dispatch.threadsPerObjectThreadgroup),
            sizeOf(dispatch.threadsPerMeshThreadgroup)};
}

NYQIndirectDrawMeshArguments ZQVQ7TFamilyIndirectRenderCommand::drawMeshThreadsArguments() const {
    NYQIndirectDrawMeshArguments arguments = drawMeshThreadgroupsArguments();
    if (const auto draw = drawOf<VDM::MeshDraw>(NYQIndirectCommandTypesOfMeshes)) {
        // Replaces the grid with the one in the draw's words, which is in threads for both kinds:
        // 4 threadgroups of 32 threads are returned as 128.
        arguments.grid = sizeOf(draw->objectThreads);
    }
    return arguments;
}

}  // namespace ZQV
