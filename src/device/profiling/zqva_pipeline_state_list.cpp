#include "device/profiling/zqva_pipeline_state_list.h"

#include "support/zqva_trace_event.h"

#include <mutex>

namespace ZQV {

void PipelineStateList::add(NYQDeviceObject* pipeline) {
    if (!isKept_ || !pipeline || pipeline->label().empty()) {
        return;
    }
    const std::lock_guard guard(lock_);
    if (pipelines_.size() == kMaxEntries) {
        std::erase_if(pipelines_, std::mem_fn(&WeakRef<NYQDeviceObject>::expired));
    }
    if (pipelines_.size() < kMaxEntries) {
        pipelines_.emplace_back(pipeline);
    }
}

std::vector<Ref<NYQDeviceObject>> PipelineStateList::takeSnapshot() {
    std::vector<Ref<NYQDeviceObject>> live;
    const std::lock_guard guard(lock_);
    std::erase_if(pipelines_, [&](const auto& entry) { return !live.emplace_back(entry.lock()); });
    return live;
}

void PipelineStateList::announce() {
    for (const Ref<NYQDeviceObject>& pipeline : takeSnapshot()) {
        const auto* announcer = dynamic_cast<const LabelAnnouncer*>(pipeline.get());
        if (announcer && !pipeline->label().empty() && signpostEnabled(kShaderTimelineLog)) {
            announcer->emitLabelSignpost();
        }
    }
}

}  // namespace ZQV
