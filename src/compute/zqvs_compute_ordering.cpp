// What orders the dispatches of a pass: barriers, fences, substreams, and the seam between two encoders.
#include "compute/zqvs_compute_context.h"

namespace ZQV {

// Barriers

uint32_t* ComputeContext::encodeBarrier(eZQVBarrierVisibility visibility) {
    finishIndirectExecution();
    if (section_.isOpen()) [[unlikely]] {
        section_.addBarrier();
        reserveSection();
        return nullptr;
    }
    const bool alias = encoding() == CommandEncoding::Newer && visibility == eZQVBarrierVisibility::ResourceAlias;
    uint32_t* word = reserveStream(sizeof *word).take<uint32_t>().cpu;
    *word = CDM::BarrierWord::make(needsFlush(), alias);
    endRunOfDispatches();
    return word;
}

void ComputeContext::encodeMemoryBarrier(eZQVBarrierVisibility visibility) {
    encodeLastingBarrier(visibility);
    if (isConcurrent() && !usesSubstreams()) {
        insertIndirectTGOptKernel();
    }
}

/// The driver's kernels that run ahead of indirect work serve no more of it. They would read too early what the work
/// behind a wait may read.
void ComputeContext::endPreparations() {
    retireThreadgroupOptimizer();
    finishIndirectExecution();
}

void ComputeContext::endRunOfDispatches() {
    pass_.longestRun = std::max(pass_.longestRun, std::exchange(pass_.dispatchesSinceBarrier, 0));
}

// Hardware substreams

void ComputeContext::selectSubstream(uint32_t substream) {
    writeStreamWord(CDM::selectSubstreamWord(substream));
    // As at a pass's start, work without a selected substream is the first one's.
    substreams_.current = substream < SubstreamProgress::kSubstreams ? substream : 0;
}

void ComputeContext::setSubstream(uint32_t substream) {
    if (section_.isOpen()) {
        section_.setHardwareSubstream(substream);
    } else if (!laneInStream_) {
        finishIndirectExecution();  // Commands are made ready on the substream that runs them.
        selectSubstream(substream);
    }
}

/// Every substream ends its work, and the counts start again. No substream is selected afterwards.
void ComputeContext::joinSubstreams(DataBuffer& stream) {
    for (uint32_t substream = 0; substream < SubstreamProgress::kSubstreams; ++substream) {
        stream.put(CDM::selectSubstreamWord(substream));
        stream.put(CDM::BarrierWord::make(std::exchange(needsFlush_[substream], false)));
    }
    stream.advanceTo(substreams_.writeReset(stream.words()));
    indirectBatch_.forgetExecutions();
}

/// Returns how often the current substream had signalled before.
uint32_t ComputeContext::encodeSignal() {
    const uint32_t substream = substreams_.current;
    if (substreams_.signals[substream % SubstreamProgress::kSubstreams] >= SubstreamProgress::kMaxSignals) {
        endPreparations();
        DataBuffer& stream = reserveStream(3 * sizeof(uint32_t));
        stream.advanceTo(substreams_.writeReset(stream.words()));
        selectSubstream(substream);
    }
    const uint32_t count = substreams_.signals[substream % SubstreamProgress::kSubstreams]++;
    // Whoever waits for the signal may read the textures.
    writeStreamWord(std::exchange(needsFlush(), false)
                        ? CDM::BarrierWord::withSignal(CDM::BarrierWord::make(true), count)
                        : CDM::BarrierWord::signal(count));
    return count;
}

void ComputeContext::signalProgress(uint32_t value) {
    leaveSection();
    const uint32_t count = encodeSignal();
    progressPoints_[value] = {substreams_.current, count, substreams_.epoch};
}

void ComputeContext::waitForProgress(uint32_t value) {
    leaveSection();
    const ProgressPoint point = progressPoints_[value];
    if (point.epoch < substreams_.epoch) {
        return;
    }
    endPreparations();
    writeStreamWord(point.substream == substreams_.current ? CDM::BarrierWord::kFenceOnly
                                                           : CDM::BarrierWord::wait(point.substream, point.count));
}

void ComputeContext::flushAndInvalidate() {
    // The word is also a substream's first signal, so that it has to be counted.
    if (usesSubstreams()) {
        leaveSection();
        endPreparations();
        encodeSignal();
    } else {
        writeWordInPlace(CDM::BarrierWord::kFlushInvalidate);
    }
}

// Virtual substreams

void ComputeContext::reserveSection() {
    zqvaReserveCDMTokenSpace(Pool::SubstreamStream, pools, section_.reservationBytes());
}

void ComputeContext::beginVirtualSubstream() {
    constexpr size_t kPrologueBytes = SubstreamProgress::kJoinBytes + CDM::kJumpBytes;
    if (section_.isOpen() || laneInStream_) {
        return;
    }
    withRoomInList([&] {
        reserveStream(kPrologueBytes);
        pools.initialized(Pool::SubstreamStream);
        reserveSection();
    });
    endPreparations();

    savedSubstream_ = substreams_.current;
    DataBuffer& stream = pools[Pool::ComputeStream];
    if (usesSubstreams()) {
        joinSubstreams(stream);
    } else if (isConcurrent()) {
        stream.put(CDM::BarrierWord::make(std::exchange(needsFlush(), false)));
    }

    stream.advanceTo(CDM::writeJump(stream.words(), pools[Pool::SubstreamStream].gpuAddress()));
    sectionReturnPoint_ = stream.gpuAddress();
    section_.begin();
    reserveSection();
}

uint32_t ComputeContext::nextVirtualSubstream() {
    if (laneInStream_) {
        return ++*laneInStream_;
    }
    if (!section_.isOpen()) {
        return 0;
    }
    // A restart orders everything, so the lane that goes on behind it serves as the new one.
    if (!resourceList.isFull() || !tryRestart()) {
        section_.nextLane();
        reserveSection();
    }
    return section_.currentLane();
}

void ComputeContext::waitForVirtualSubstream(uint32_t index) {
    if (laneInStream_) {
        waitForAllWork();
    } else if (section_.isOpen() && (!resourceList.isFull() || !tryRestart())) {
        section_.waitForLane(index);
        reserveSection();
    }
}

void ComputeContext::endVirtualSubstream() {
    closeSection();
    if (std::exchange(laneInStream_, {})) {
        waitForAllWork();
    }
}

/// For what has its place between the launches, in the pass's own stream: jumps, signals, the commands of other
/// buffers. The lanes go on there, one behind the other, and one that waits for another waits for all.
void ComputeContext::leaveSection() {
    if (section_.isOpen()) [[unlikely]] {
        laneInStream_ = section_.currentLane();
        closeSection();
    }
}

void ComputeContext::closeSection() {
    if (!section_.isOpen()) {
        return;
    }
    DataBuffer& schedule = pools[Pool::SubstreamStream];
    schedule.advanceTo(
        section_.close(schedule.words(), usesSubstreams() ? &substreams_ : nullptr, sectionReturnPoint_));
    if (usesSubstreams()) {
        selectSubstream(savedSubstream_);
    }
}

// The hooks of control flow

void ComputeContext::handleFirstControlFlowPrologue() {
    if (!pass_.isEmpty) {
        restartComputePass();
    }
}

void ComputeContext::handleLastControlFlowEpilogue() {
    if (isPassDropped()) {
        restartComputePass();
    }
}

void ComputeContext::handleControlFlowPrologue() {
    pass_.enqueuedPipeline = nullptr;
    settle();
}

/// Leaves nothing to a later call. The GPU may jump over what that call writes, or come by it again, so this runs
/// wherever its ways part or meet, and before each jump back. Whatever the context puts off has to be settled here.
void ComputeContext::settle() {
    leaveSection();
    endPreparations();
    const bool hasSignals = usesSubstreams() && std::ranges::max(substreams_.signals) != 0;
    if (hasSignals || indirectBatch_.hasExecutions() || std::ranges::max(needsFlush_)) {
        waitForAllWork();
    }
}

void ComputeContext::waitForAllWork() {
    endPreparations();
    if (!usesSubstreams()) {
        return encodeLastingBarrier();
    }
    const uint32_t substream = substreams_.current;
    joinSubstreams(reserveStream(SubstreamProgress::kJoinBytes));
    selectSubstream(substream);
}

void ComputeContext::handleControlFlowEpilogue() {
    pass_.listOverflowed |= resourceList.isFull();
    handleControlFlowPrologue();
}

// Encoders that share a pass

[[gnu::noinline]] ComputeCoalescingResourceTracker& ComputeContext::getComputeCoalescingResourceTrackerImpl() {
    return coalescingTracker_ ? *coalescingTracker_ : coalescingTracker_.emplace();
}

void ComputeContext::insertBarrierForCoalescingImpl() {
    getComputeCoalescingResourceTrackerImpl().seamBarrier = encodeBarrier();
    indirectBatch_.forgetExecutions();  // Encoders that share commands keep the barrier.
}

bool ComputeContext::canBeContinued() const {
    // A command that will be skipped must not take the next encoder's work with it, and its kernels find one private
    // data.
    return !hasUpdatedFence() && !filtersCounters() && !usesSubstreams() && !isPassDropped() &&
           !controlFlow.hasOpenBlock() && !section_.isOpen() && !laneInStream_ &&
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

    // The next encoder's indirect arguments may be this one's results, and the tracker must see all that it uses.
    retireThreadgroupOptimizer();
    pass_.enqueuedPipeline = nullptr;
    unbindAll();
    forgetDeclarations();
    heldResources.clear();
    listCounterSampleBuffer();
    devicePools_.listIndirectHeaps(storage);
}

void ComputeContext::eraseSeamUnlessNeeded() {
    if (isConcurrent() && previousDispatchType_ == NYQDispatchType::Concurrent &&
        (previousStages_ & barriers.backFacing.source) == 0) {
        getComputeCoalescingResourceTrackerImpl().eraseSeamUnlessNeeded();
    }
}

}  // namespace ZQV
