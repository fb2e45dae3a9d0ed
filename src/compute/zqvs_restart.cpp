// How a compute pass ends its command to the kernel-mode driver, and continues in a new one.
#include "compute/zqvs_compute_context.h"

namespace ZQV {
namespace {

constexpr uint32_t kTracePassRestart = 0x42;

}  // namespace

void ComputeContext::suspendBefore(const TravikNyxelResource& proxy) {
    sectionSuspended_ = keepLane();
    if (coalescingTracker_) {
        // The tracker can only remove the barrier between two encoders while the command that contains it is open.
        coalescingTracker_->seamBarrier = nullptr;
    }
    listWithoutHolding(proxy, kUsageReadWrite);
    traceEnd();
    endComputePass();
}

void ComputeContext::resumeAfter(const TravikNyxelResource& proxy) {
    const uint32_t substream = currentSubstream();
    traceEvent(kTracePassRestart);
    traceBegin();
    bindings_.restoreResourceGroups();
    openCommand();
    prepareCommand();
    listWithoutHolding(proxy, kUsageRead);
    if (substream != 0) {
        selectSubstream(substream);  // A new command begins with no substream selected.
    }
    if (sectionSuspended_) {
        const RestartsBlocked blocked(*this);
        beginVirtualSubstream();
    }
}

void ComputeContext::restartComputePass() {
    const TravikNyxelResource& proxy = *pools[Pool::ComputeStream].resource;
    suspendBefore(proxy);
    resumeAfter(proxy);
}

void ComputeContext::suspendComputePass() {
    suspendBefore(getProxyResourceForRestart());
}

void ComputeContext::resumeComputePass() {
    resumeAfter(getProxyResourceForRestart());
}

[[gnu::noinline]] bool ComputeContext::tryRestart() {
    // An open if-block or loop must end in the same command, as no jump can lead from one command into the next.
    if (restartsBlocked_ || controlFlow.hasOpenBlock()) {
        return false;
    }
    restartComputePass();
    return true;
}

}  // namespace ZQV
