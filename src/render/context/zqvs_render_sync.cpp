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
    const bool isAliased = options & NYQ4VisibilityOptionResourceAlias;
    if (isAliased) {
        emitBarrierWord(VDM::BarrierWord::kAliasedEncoderStages);
    }
    const bool isSplit = (after & kFragmentSideStages) &&
                         (device.object.supportsRenderMemoryBarrier() || isAfterFragmentMemoryBarrierSupported()) &&
                         splitIfPossible(NYQRenderSplitMemoryBarrier, NullResources::Skip);
    // In a pass that cannot be split, only geometry stages can wait for each other.
    if (!isAliased && !isSplit && (after & kGeometrySideStages) && (before & kGeometrySideStages)) {
        emitBarrierWord(VDM::BarrierWord::kBetweenGeometryStages);
    }
}

void RenderContext::barrierAfterQueueStages(NYQStages after, NYQStages before, NYQ4VisibilityOptions options) {
    if (barriers.addBackFacingBarrier(after, before, options)) {
        emitBarrierWord(VDM::BarrierWord::kQueueStages);
    }
}

}  // namespace ZQV
