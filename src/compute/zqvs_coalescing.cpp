// How encoders share a pass.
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
    indirectBatch_.forgetExecutions();  // If both encoders run the same indirect commands, their barrier stays.
}

bool ComputeContext::canBeContinued() const {
    // A command that will be skipped must not take the next encoder's work along. A command can also name only one
    // block of private data, and the command buffer may have another by now.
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

    // Indirect arguments of the next encoder may be results of this one, so they need a new run of the threadgroup
    // optimiser. Unbinding everything lets the coalescing tracker see all resources that the next encoder uses.
    retireThreadgroupOptimizer();
    pass_.enqueuedPipeline = nullptr;
    unbindAll();
    forgetDeclarations();
    heldResources.clear();
    listCounterSampleBuffer();
    devicePools_.listIndirectHeaps(storage);
}

/// Removes all bindings, except the pass's own records.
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
