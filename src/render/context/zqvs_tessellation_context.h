// Patch draws of a render context. The tessellator's settings are sent only when they have changed.
#pragma once

#include "render/context/zqvs_render_context.h"

namespace ZQV {

/// The inputs of direct and indirect patch draws. Both buffers may be null.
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

    /// Makes the factor buffer resident in a new hardware pass, and makes the next draw send the tessellator's
    /// settings.
    void bindAllResources();
    /// Call this after other work has changed the tessellator's settings.
    void forgetWords() { wordsAreStale_ = true; }

private:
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
