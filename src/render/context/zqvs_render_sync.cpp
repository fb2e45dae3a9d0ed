// Barriers, fences, timestamps and counter samples.
#include "device/zqvs_process_settings.h"
#include "platform/travik/commands/sync.h"
#include "render/context/zqvs_render_context.h"

namespace ZQV {

void RenderContext::emitBarrierWord(uint32_t word) {
    // Commands that are executed later may have been written by the draws in front of the barrier.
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

template <class Visit>
void RenderContext::forEachSideOf(NYQRenderStages stages, Visit visit) {
    if (stages & kGeometrySideStages) {
        visit(totals_.geometry);
    }
    if (stages & kFragmentSideStages) {
        visit(totals_.fragment);
    }
}

void RenderContext::addFence(const NYQFence& fence, NYQRenderStages stages, FenceList PassTotals::Side::* list) {
    forEachSideOf(stages, [&](PassTotals::Side& side) {
        retainObject(&fence);
        (side.*list).insertFence(TravikFenceIndex(fence));
    });
}

void RenderContext::writeTimestamp(NYQRenderStages after, ZQVTimestampEntry entry) {
    retainObject(entry.buffer);
    forEachSideOf(after, [&](PassTotals::Side& side) {
        (totals_.hasWork ? side.endTimestamps : side.startTimestamps).push_back(entry);
    });
}

bool RenderContext::setCounterSampleLocation(const NYQCounterSampleBuffer* buffer,
                                             const std::array<uint64_t, 4>& indices) {
    if (!counterSampling_.setLocation(buffer, indices)) {
        return false;
    }
    addResource(*counterSampling_.storage, kUsageCounterSamples);
    return true;
}

}  // namespace ZQV
