/*
 * Brings a compute pass to a point where earlier work is flushed or waited for, or an unused
 * launch is withdrawn. settle() waits just if signals, indirect executions or flushes are
 * outstanding, and leaves the wait itself to waitForAllWork(). That writes a lasting barrier or,
 * with hardware substreams, joins them.
 */
#include "compute/pass/zqvs_compute_pass_context.h"

namespace ZQV {

void ComputePassContext::flushAndInvalidate() {
    // On a substream the same word is a signal, which has to be counted.
    if (usesSubstreams()) {
        leaveSection();
        endPreparations();
        encodeSignal();
    } else {
        writeWordInPlace(CDM::BarrierWord::kFlushInvalidate);
    }
}

void ComputePassContext::retireThreadgroupOptimizer() {
    const ThreadgroupOptimizer run = std::exchange(optimizer_, {});
    if (!run.isUnused()) {
        return;
    }
    std::fill_n(run.launch, CDM::launchBytes(CDM::LaunchForm::Direct) / sizeof(uint32_t), CDM::BarrierWord::kEmpty);
    if (run.barrier) {
        *run.barrier = CDM::BarrierWord::kEmpty;
    }
}

void ComputePassContext::waitForAllWork() {
    endPreparations();
    if (!usesSubstreams()) {
        return encodeLastingBarrier();
    }
    const uint32_t substream = substreams_.current;
    // The join leaves no substream selected, so the one saved above is selected again for later
    // work.
    joinSubstreams(reserveStream(SubstreamProgress::kJoinBytes));
    selectSubstream(substream);
}

void ComputePassContext::settle() {
    leaveSection();
    endPreparations();
    const bool hasSignals = usesSubstreams() && std::ranges::max(substreams_.signals) != 0;
    if (hasSignals || indirectBatch_.hasExecutions() || std::ranges::max(needsFlush_)) {
        waitForAllWork();
    }
}

}  // namespace ZQV
