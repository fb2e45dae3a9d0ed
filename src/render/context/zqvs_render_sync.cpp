// Barriers within a pass.
#include "device/zqvs_process_settings.h"
#include "render/context/zqvs_render_context.h"

namespace ZQV {

void RenderContext::emitBarrierWord(uint32_t word) {
    // Draws before the barrier may write indirect commands that run after the barrier. So the driver must also prepare
    // these commands after the barrier.
    indirectBatch_.patchVDMControlStreamAndReset();
    if (withRoom([this] { return loader_.reserveVertexBarrier(); })) {
        stream().put(word);
        ++pass_.barrierCount;
    }
}

void RenderContext::memoryBarrier(NYQRenderStages after, NYQRenderStages before, NYQ4VisibilityOptions options) {
    if (!(after & kAllRenderStages) || !(before & kAllRenderStages)) {
        return;
    }
    const bool afterFragment = after & kFragmentSideStages;
    if (options & NYQ4VisibilityOptionResourceAlias) {
        emitBarrierWord(VDM::BarrierWord::kAliasedEncoderStages);
    } else if (!afterFragment && (before & kGeometrySideStages)) {
        emitBarrierWord(VDM::BarrierWord::kBetweenGeometryStages);
    }
    if (afterFragment && (device.object.supportsRenderMemoryBarrier() || isAfterFragmentMemoryBarrierSupported())) {
        splitIfPossible(NYQRenderSplitMemoryBarrier, NullResources::Skip);
    }
}

void RenderContext::barrierAfterQueueStages(NYQStages after, NYQStages before, NYQ4VisibilityOptions options) {
    if (barriers.addBackFacingBarrier(after, before, options)) {
        emitBarrierWord(VDM::BarrierWord::kQueueStages);
    }
}

}  // namespace ZQV
