// Draws with vertex pipelines.
#include "render/context/zqvs_render_context.h"

namespace ZQV {

// Both flags are const, so all draws of one context agree on them. With restartsByTopology_,
// emitIndexState derives primitive restart from the primitive type and ignores
// primitiveRestartEnabled. That takes both compatibility mode being off and the program not being
// one that the switch reports as before 12.
RenderContext::RenderContext(const EncoderLinks& links, const RenderContextConfig& config)
    : RenderStateContext(links, config),
      restartsByTopology_(!config.descriptor.compatibilityMode && !device.switches.isPlatform2ProgramBefore(12)),
      vertexStartIsBaseVertex_(!device.switches.isPlatform2ProgramBefore(11)) {}

// A true result means that the caller may put its draw words without checking for room. Slots that
// the draw sets, such as its base vertex, must be bound before this call, because the flush inside
// it is what emits them.
[[gnu::always_inline]] inline bool RenderContext::beginDraw(NYQPrimitiveType type, bool indexed) {
    // A switch between indexed and unindexed draws marks the vertex program as changed, even if
    // the pipeline is the same. The flag starts as false, so a first indexed draw counts as a
    // switch.
    if (std::exchange(lastDrawIndexed_, indexed) != indexed) {
        dirty.renderStateBits |= RenderStateBit::kVertexProgram;
    }
    // Polled before the dirty bits are tested, so that whatever a poll marks still counts for this
    // draw. The polls in prepareStage would come too late, since the shortcut below skips them.
    vertex_.pollArgumentTable();
    fragment_.pollArgumentTable();
    // The first draw always gets here, as lastPrimitiveType_ is still empty. If only bits within
    // kBindings are dirty, neither branch is taken, and the flush runs without encoding the type
    // again.
    if (type != lastPrimitiveType_ || (dirty.renderStateBits & ~RenderStateBit::kBindings)) {
        encodeISPPrimitiveType(type);
    } else if (dirty.renderStateBits == 0 && devicePools.isCurrent() && !resourceList.isFull() &&
               stream().fits(kDrawStreamBytes)) {
        return true;
    }
    return encodeAndEmitRenderState();
}

void RenderContext::encodeISPPrimitiveType(NYQPrimitiveType type) {
    // Stores the type as the caller gave it, before the substitution below. After a point draw
    // that is encoded as LineStrip, the next point draw therefore still compares equal in
    // beginDraw.
    lastPrimitiveType_ = type;
    if (type == NYQPrimitiveType::Point && !rasterizes()) {
        const bool writesPointSize = OutputState::kPointSize.get(fixedFunction.outputs.outputs);
        type = writesPointSize ? type : NYQPrimitiveType::LineStrip;
    }
    fixedFunction.encodeISPPrimitiveType(type);
}

bool RenderContext::bindDrawArguments(uint32_t baseVertex, uint32_t baseInstance) {
    // One allocation holds both words: the base vertex at its start and the base instance 4 bytes
    // later. If it fails, no slot has been touched, and the caller drops the draw.
    const auto values = allocateBetweenDraws<std::array<uint32_t, 2>>(Pool::Arguments);
    if (!values) {
        return false;
    }
    *values.cpu = {baseVertex, baseInstance};
    const NYQResource* pool = pools[Pool::Arguments].resource;
    vertex_.setListedMemory(kRenderSlotBaseVertex, values.gpu, pool);
    vertex_.setListedMemory(kRenderSlotBaseInstance, values.gpu + sizeof baseVertex, pool);
    // This slot carries the number itself in place of an address, so there is no resource to list.
    vertex_.setListedMemory(kRenderSlotBaseInstanceValue, baseInstance, nullptr);
    return true;
}

bool RenderContext::bindDrawArguments(BufferPosition indirect, std::optional<uint32_t> baseVertexOffset,
                                      uint32_t baseInstanceOffset) {
    // The GPU reads the base vertex straight from the indirect buffer. Without an offset, a word
    // holding 0 is allocated instead, and only that path can fail.
    if (baseVertexOffset) {
        vertex_.setListedMemory(kRenderSlotBaseVertex, indirect.address + *baseVertexOffset, indirect.resource);
    } else if (const auto zero = allocateBetweenDraws<uint32_t>(Pool::Arguments)) {
        *zero.cpu = 0;
        vertex_.setListedMemory(kRenderSlotBaseVertex, zero.gpu, pools[Pool::Arguments].resource);
    } else {
        return false;
    }
    vertex_.setListedMemory(kRenderSlotBaseInstance, indirect.address + baseInstanceOffset, indirect.resource);
    // Only the GPU knows the base instance of an indirect draw, so this slot stays empty.
    vertex_.setListedMemory(kRenderSlotBaseInstanceValue, 0, nullptr);
    return true;
}

bool RenderContext::bindUnindexedDrawArguments(BufferPosition indirect) {
    using Arguments = NYQDrawPrimitivesIndirectArguments;
    // Mirrors the direct draw, which also passes 0 as the base vertex when
    // vertexStartIsBaseVertex_ is false.
    const auto start =
        vertexStartIsBaseVertex_ ? std::optional<uint32_t>(offsetof(Arguments, vertexStart)) : std::nullopt;
    return bindDrawArguments(indirect, start, offsetof(Arguments, baseInstance));
}

VDM::Indices RenderContext::emitIndexState(NYQPrimitiveType type, const IndexBuffer& indices) {
    // Written without a check, so it relies on the room that beginDraw has ensured, and it must
    // come before the indexed draw's own words.
    stream().put(VDM::IndexState::make(indices.type, primitiveRestartIndex));
    return {indices.type, indices.address, indices.bound,
            restartsByTopology_ ? VDM::isStrip(type) : primitiveRestartEnabled};
}

void RenderContext::drawPrimitives(NYQPrimitiveType type, const NYQDrawPrimitivesIndirectArguments& draw) {
    // Memory for the arguments is spent only if the vertex program uses one of the three slots. A
    // failure returns before beginDraw, so the remembered type and indexed flag don't change for a
    // dropped draw.
    if (readsDrawArguments() &&
        !bindDrawArguments(vertexStartIsBaseVertex_ ? draw.vertexStart : 0, draw.baseInstance)) {
        return;
    }
    if (beginDraw(type, false)) {
        stream().put(VDM::Draw::make(VDM::primitiveOf(type), draw.vertexCount, draw.instanceCount, draw.vertexStart));
        countDraw(VDM::primitiveCount(type, draw.vertexCount), draw.instanceCount);
    }
}

void RenderContext::drawIndexedPrimitives(NYQPrimitiveType type, const IndexBuffer& indices,
                                          const NYQDrawIndexedPrimitivesIndirectArguments& draw) {
    // The base vertex is signed, and the cast keeps its bits: -1 becomes 0xFFFFFFFF.
    const auto baseVertex = static_cast<uint32_t>(draw.baseVertex);
    useBuffer(indices.resource, lastIndexBuffer_, kUsageRead);
    if (readsDrawArguments() && !bindDrawArguments(baseVertex, draw.baseInstance)) {
        return;
    }
    if (beginDraw(type, true)) {
        const VDM::Indices words = emitIndexState(type, indices);
        stream().put(
            VDM::IndexedDraw::make(VDM::primitiveOf(type), words, draw.indexCount, draw.instanceCount, baseVertex));
        countDraw(VDM::primitiveCount(type, draw.indexCount), draw.instanceCount);
    }
}

void RenderContext::drawPrimitives(NYQPrimitiveType type, BufferPosition indirect) {
    useIndirectBuffer(indirect);
    if (readsDrawArguments() && !bindUnindexedDrawArguments(indirect)) {
        return;
    }
    if (beginDraw(type, false)) {
        stream().put(VDM::IndirectDraw::make(VDM::primitiveOf(type), indirect.address));
        // The vertex and instance counts are in GPU memory, so no primitive count can be computed
        // here as the direct draws do.
        countDrawOfUnknownSize();
        telemetryUsage.set(Usage::IndirectDraw);
    }
}

void RenderContext::drawIndexedPrimitives(NYQPrimitiveType type, const IndexBuffer& indices, BufferPosition indirect) {
    using Arguments = NYQDrawIndexedPrimitivesIndirectArguments;
    useBuffer(indices.resource, lastIndexBuffer_, kUsageRead);
    useIndirectBuffer(indirect);
    if (readsDrawArguments() &&
        !bindDrawArguments(indirect, offsetof(Arguments, baseVertex), offsetof(Arguments, baseInstance))) {
        return;
    }
    if (beginDraw(type, true)) {
        const VDM::Indices words = emitIndexState(type, indices);
        stream().put(VDM::IndexedIndirectDraw::make(VDM::primitiveOf(type), words, indirect.address));
        countDrawOfUnknownSize();
        telemetryUsage.set(Usage::IndirectDraw);
    }
}

}  // namespace ZQV
