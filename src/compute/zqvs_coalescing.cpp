// Lets a compute encoder continue the pass of the encoder before it, in place of opening one of its own.
#include "compute/zqvs_compute_context.h"

namespace ZQV {

[[gnu::noinline]] ComputeCoalescingResourceTracker& ComputeContext::getComputeCoalescingResourceTrackerImpl() {
    return coalescingTracker_ ? *coalescingTracker_ : coalescingTracker_.emplace();
}

void ComputeContext::noteResident(const TravikNyxelResource& resource, ResourceUsage usage) {
    getComputeCoalescingResourceTrackerImpl().addResource(resource.res().info.resourceID, usage);
}

void ComputeContext::insertBarrierForCoalescingImpl() {
    getComputeCoalescingResourceTrackerImpl().seamBarrier = encodeBarrier();
    // The barrier between this encoder and the next makes later work wait for all indirect commands so far. It is only
    // removed if the two encoders have no indirect command buffer in common.
    indirectBatch_.forgetExecutions();
}

bool ComputeContext::canBeContinued() const {
    // The GPU skips a dropped pass, and would skip the next encoder's work with it. A pass also keeps the private data
    // that the command buffer had when the pass began, but the next encoder needs the current data.
    return !hasUpdatedFence() && !filtersCounters() && !usesSubstreams() && !isPassDropped() &&
           !controlFlow.hasOpenBlock() && !isInSection() &&
           pass_.deviceTables->privateData == storage.privateData.address() && hasCurrentProtection();
}

void ComputeContext::continueWith(const ComputeContextConfig& next) {
    if (isConcurrent()) {
        insertBarrierForCoalescingImpl();
    }
    if (next.dispatchType == NYQDispatchType::Concurrent || next.substreamCount >= 2) {
        getComputeCoalescingResourceTrackerImpl().merge();
    }
    distribution = CDM::LaunchDistributionWord::make();
    previousStages_ = barriers.stages.work;
    previousDispatchType_ = std::exchange(dispatchType_, next.dispatchType);
    bindings_.observer = tracksSeams() ? this : nullptr;

    // This encoder's work may write the indirect arguments of the next encoder's dispatches. So a new run of the
    // threadgroup optimiser must read these arguments after this encoder's work.
    retireThreadgroupOptimizer();
    pass_.enqueuedPipeline = nullptr;
    // The next encoder must bind all that it uses, so that the coalescing tracker sees these resources.
    unbindAll();
    forgetDeclarations();
    heldResources.clear();
    listCounterSampleBuffer();
    devicePools_.listIndirectHeaps(storage);
}

/// Removes all bindings, except those that the driver makes for the whole pass.
void ComputeContext::unbindAll() {
    pipeline_ = nullptr;
    bindings_.unbindAll();
    arguments_.threadgroupLengths = {};
    imageblockSize_ = {};
    setStageInRegion({.size = {0, 0, 0}});
}

void ComputeContext::eraseSeamUnlessNeeded() {
    if (isConcurrent() && previousDispatchType_ == NYQDispatchType::Concurrent &&
        (previousStages_ & barriers.backFacing.source) == 0) {
        getComputeCoalescingResourceTrackerImpl().eraseSeamUnlessNeeded();
    }
}

}  // namespace ZQV
