/*
 * Encodes draws of tessellated patches into the vertex control stream of a RenderContext. The
 * setters keep the factor buffer and the pipeline's tessellation settings until a draw needs them.
 * Each draw first binds its patch source, then the draw arguments if the program reads them, then
 * emits render state, and puts the draw command last. If a step finds no room, the draw command is
 * left out.
 */
#include "render/context/zqvs_tessellation_context.h"

#include "support/zqvs_half.h"

namespace ZQV {

void HWTessellationContext::setTessellationFactorBuffer(const NYQBuffer* buffer, uint64_t offset,
                                                        uint32_t instanceStride) {
    // The size is in 32-bit words, rounded up: 10 bytes give 3 words. Without a buffer, address
    // and size are 0. Each draw command carries these values, so a change does not make the state
    // words stale.
    const VDM::Factors factors{buffer ? buffer->res().programAddress + offset : 0,
                               buffer ? saturate<uint32_t>((buffer->res().length + 3) / 4) : 0, instanceStride};
    if (factorBuffer_ == buffer && factors == factors_) {
        return;
    }
    factors_ = factors;
    factorBuffer_ = buffer;
    context_.vertex_.setBuffer(buffer, offset, kRenderSlotTessellationFactors);
}

void HWTessellationContext::setRenderPipelineState(const RenderPipeline& pipeline) {
    const VDM::TessellationSettings settings = pipeline.tessellationSettings();
    const bool scaleEnabled = pipeline.tessellation_factor_scale_enabled;
    // Adds to the flag instead of assigning it. Otherwise, binding the same pipeline twice before
    // a draw would clear the mark that the first call set.
    wordsAreStale_ |= variant_ != pipeline.vertex_variant() || settings_ != settings || scaleEnabled_ != scaleEnabled;
    variant_ = pipeline.vertex_variant();
    settings_ = settings;
    scaleEnabled_ = scaleEnabled;
}

void HWTessellationContext::bindAllResources() {
    // Calls listBuffer() directly because useBuffer() would skip a buffer that it has already
    // listed.
    context_.listBuffer(listedFactorBuffer_, kUsageRead);
    forgetWords();
}

void HWTessellationContext::bindSource(const PatchSource& source, uint32_t baseInstance) {
    VertexDriverArgumentTable& table = context_.vertexTable_;
    context_.telemetryUsage.set(Usage::Tessellation);
    table.controlPointsPerPatch = source.controlPoints;
    table.patchBaseInstance = baseInstance;
    table.hasPatchIndexBuffer = source.patchIndexBuffer != nullptr;
    // The table is written directly, so the change must be marked for beginDraw() to pass on the
    // new values.
    context_.dirty.markValue(RenderStage::Vertex, RenderStateValue::DrawValues);

    context_.vertex_.setBuffer(source.controlPointIndexBuffer, source.controlPointIndexOffset,
                               kRenderSlotControlPointIndices);
    // Without patch indices, bind other memory: the program may read an index before it tests whether there are any.
    context_.vertex_.setBuffer(source.patchIndexBuffer ? source.patchIndexBuffer : factorBuffer_,
                               source.patchIndexBuffer ? source.patchIndexOffset : 0, kRenderSlotPatchIndices);

    enum StepFunction { kConstant, kPerPatch, kPerInstance, kPerPatchAndInstance };
    const int32_t step = variant_ ? variant_->tessellation.factorStepFunction : kConstant;
    const uint32_t recordBytes = settings_.factorRecordBytes();
    if (step >= kConstant && step <= kPerPatchAndInstance) {
        // Instance steps need the number of patches in one instance's factors: a stride of 96 with
        // 12-byte records gives 8. Other steps get 0, as does a record size of 0, which could not
        // be a divisor.
        table.patchesPerInstance = step >= kPerInstance && recordBytes != 0 ? factors_.instanceStride / recordBytes : 0;
    }
    context_.useBuffer(factorBuffer_, listedFactorBuffer_, kUsageRead);
}

bool HWTessellationContext::beginDraw() {
    context_.encodeISPPrimitiveType(NYQPrimitiveType::Triangle);
    if (!context_.encodeAndEmitRenderState()) {
        return false;
    }
    // The flag is cleared only once the render state is out, so a draw that fails above leaves it
    // set for the next one.
    if (std::exchange(wordsAreStale_, false)) {
        const uint16_t scale = scaleEnabled_ ? floatToHalf(factorScale_) : VDM::TessellationState::kUnitScale;
        context_.stream().put(VDM::TessellationState::make(settings_, scale));
    }
    // The GPU reads the factors that decide how many triangles a patch becomes, so the size is not
    // known here.
    context_.countDrawOfUnknownSize();
    return true;
}

void HWTessellationContext::drawPatches(const PatchSource& source, const NYQDrawPatchIndirectArguments& patches) {
    bindSource(source, patches.baseInstance);
    if ((!context_.readsDrawArguments() || context_.bindDrawArguments(0, patches.baseInstance)) && beginDraw()) {
        context_.stream().put(VDM::PatchDraw::make(factors_, patches));
    }
}

void HWTessellationContext::drawPatches(const PatchSource& source, BufferPosition indirect) {
    // The real base instance is in the indirect buffer, which the CPU does not read here, so the
    // table gets 0.
    bindSource(source, 0);
    context_.useIndirectBuffer(indirect);
    if ((!context_.readsDrawArguments() || context_.bindUnindexedDrawArguments(indirect)) && beginDraw()) {
        context_.stream().put(VDM::IndirectPatchDraw::make(factors_, indirect.address));
    }
}

}  // namespace ZQV
