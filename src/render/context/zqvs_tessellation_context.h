// What a render context needs to draw patches: the factors, and the tessellator's settings, which are sent only when
// they have changed.
#pragma once

#include "render/context/zqvs_render_context.h"

namespace ZQV {

/// What both kinds of patch draw take. Either buffer may be null.
struct PatchSource {
    uint32_t controlPoints;
    const NYQBuffer* patchIndexBuffer;
    uint64_t patchIndexOffset;
    const NYQBuffer* controlPointIndexBuffer;
    uint64_t controlPointIndexOffset;
};

class HWTessellationContext {
public:
    explicit HWTessellationContext(RenderContext& context) : context_(context) {}

    void setTessellationFactorBuffer(const NYQBuffer* buffer, uint64_t offset, uint32_t instanceStride);
    void setTessellationFactorScale(float scale) { wordsAreStale_ |= std::exchange(factorScale_, scale) != scale; }
    void setRenderPipelineState(const RenderPipeline& pipeline);

    void drawPatches(const PatchSource& source, const NYQDrawPatchIndirectArguments& patches);
    void drawPatches(const PatchSource& source, BufferPosition indirect);

    /// For a new hardware pass.
    void bindAllResources();
    /// Something else has set the tessellator up.
    void forgetWords() { wordsAreStale_ = true; }

private:
    /// The base instance is 0 where only the GPU will know it.
    void bindSource(const PatchSource& source, uint32_t baseInstance);
    /// False when the draw must be dropped.
    bool beginDraw();

    RenderContext& context_;
    const VertexProgramVariant* variant_ = nullptr;
    VDM::TessellationSettings settings_;
    bool scaleEnabled_ = false;
    float factorScale_ = 0;
    VDM::Factors factors_;
    const NYQBuffer* factorBuffer_ = nullptr;
    const NYQResource* listedFactorBuffer_ = nullptr;
    bool wordsAreStale_ = false;
};

}  // namespace ZQV
