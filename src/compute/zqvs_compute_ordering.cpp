// What orders the dispatches of a pass: barriers, fences, substreams, and the seam between two encoders.
#include "compute/zqvs_compute_context.h"
#include "platform/travik/commands/sync.h"

namespace ZQV {

// Barriers and fences

uint32_t* ComputeContext::encodeBarrier(eZQVBarrierVisibility visibility, Pool stream) {
    if (stream == Pool::ComputeStream) {
        finishIndirectExecution();
    }
    if (section_.isOpen()) [[unlikely]] {
        section_.addBarrier(flushBeforeNextBarrier_);
        reserveSection();
        return nullptr;
    }
    if (stream != Pool::ComputeStream) {
        return nullptr;
    }
    const bool alias = encoding_ == CommandEncoding::Newer && visibility == eZQVBarrierVisibility::ResourceAlias;
    uint32_t* word = reserveStream(sizeof *word).take<uint32_t>().cpu;
    *word = CDM::BarrierWord::make(flushBeforeNextBarrier_, alias);
    endRunOfDispatches();
    return word;
}

void ComputeContext::encodeMemoryBarrier(eZQVBarrierVisibility visibility) {
    encodeBarrier(visibility);
    flushBeforeNextBarrier_ = false;
    if (isConcurrent() && !usesSubstreams()) {
        insertIndirectTGOptKernel();
    }
}

void ComputeContext::endRunOfDispatches() {
    pass_.longestRun = std::max(pass_.longestRun, std::exchange(pass_.dispatchesSinceBarrier, 0));
}

void ComputeContext::updateFence(const NYQFence& fence) {
    retainObject(&fence);
    updateFences_.insertFence(TravikFenceIndex(fence));
}

void ComputeContext::waitForFence(const NYQFence& fence) {
    retainObject(&fence);
    waitFences_.insertFence(TravikFenceIndex(fence));
}

// Hardware substreams

void ComputeContext::selectSubstream(uint32_t substream) {
    writeStreamWord(CDM::selectSubstreamWord(substream));
    substreams_.current = substream;
}

void ComputeContext::setSubstream(uint32_t substream) {
    section_.isOpen() ? section_.setHardwareSubstream(substream) : selectSubstream(substream);
}

/// Every substream ends its work, and the counts start again. No substream is selected afterwards.
void ComputeContext::joinSubstreams(DataBuffer& stream) {
    for (uint32_t substream = 0; substream < SubstreamProgress::kSubstreams; ++substream) {
        stream.put(CDM::selectSubstreamWord(substream));
        stream.put(CDM::BarrierWord::make(flushBeforeNextBarrier_));
    }
    stream.advanceTo(substreams_.writeReset(stream.words()));
}

void ComputeContext::signalProgress(uint32_t value) {
    const auto signals = [this]() -> uint32_t& {
        return substreams_.signals[substreams_.current % SubstreamProgress::kSubstreams];
    };
    if (signals() >= SubstreamProgress::kMaxSignals) {
        const uint32_t substream = substreams_.current;
        DataBuffer& stream = reserveStream(3 * sizeof(uint32_t));
        stream.advanceTo(substreams_.writeReset(stream.words()));
        setSubstream(substream);
        if (section_.isOpen()) {
            substreams_.current = 0;
        }
    }
    const uint32_t count = signals()++;
    progressPoints_[value] = {substreams_.current, count, substreams_.epoch};
    writeStreamWord(CDM::BarrierWord::signal(count));
}

void ComputeContext::waitForProgress(uint32_t value) {
    const ProgressPoint point = progressPoints_[value];
    if (point.epoch >= substreams_.epoch) {
        writeStreamWord(point.substream == substreams_.current ? CDM::BarrierWord::kFenceOnly
                                                               : CDM::BarrierWord::wait(point.substream, point.count));
    }
}

// Virtual substreams

void ComputeContext::reserveSection() {
    zqvaReserveCDMTokenSpace(Pool::SubstreamStream, pools, section_.reservationBytes());
}

void ComputeContext::beginVirtualSubstream() {
    constexpr size_t kPrologueBytes = kJoinBytes + CDM::kJumpBytes;
    if (section_.isOpen() || sectionInterrupted_) {
        return;
    }
    withRoomInList([&] {
        reserveStream(kPrologueBytes);
        pools.initialized(Pool::SubstreamStream);
        reserveSection();
    });
    // What the optimiser reads ahead of the section, the section may still write.
    retireThreadgroupOptimizer();
    finishIndirectExecution();

    savedSubstream_ = substreams_.current;
    DataBuffer& stream = pools[Pool::ComputeStream];
    if (usesSubstreams()) {
        joinSubstreams(stream);
    } else if (isConcurrent()) {
        stream.put(CDM::BarrierWord::make(flushBeforeNextBarrier_));
    }
    flushBeforeNextBarrier_ = false;

    stream.advanceTo(CDM::writeJump(stream.words(), pools[Pool::SubstreamStream].gpuAddress()));
    sectionReturnPoint_ = stream.gpuAddress();
    section_.begin();
    reserveSection();
}

uint32_t ComputeContext::nextVirtualSubstream() {
    if (!section_.isOpen()) {
        return sectionInterrupted_ ? section_.skipLane() : 0;
    }
    // A restart orders everything, so the lane that goes on behind it serves as the new one.
    if (!resourceList.isFull() || !tryRestart()) {
        section_.nextLane();
        reserveSection();
    }
    return section_.currentLane();
}

void ComputeContext::waitForVirtualSubstream(uint32_t index) {
    if (sectionInterrupted_) {
        settleOrder();
    } else if (section_.isOpen() && (!resourceList.isFull() || !tryRestart())) {
        section_.waitForLane(index);
        reserveSection();
    }
}

void ComputeContext::endVirtualSubstream() {
    if (std::exchange(sectionInterrupted_, false)) {
        section_.forgetLane();
        if (usesSubstreams()) {
            selectSubstream(savedSubstream_);
        }
    }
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

/// Closes the section for what has its place in the pass's own stream: jumps, and the commands of other buffers. Until
/// it is resumed, the current lane goes on there. False if no section is open.
bool ComputeContext::interruptSection() {
    if (!section_.isOpen()) {
        return false;
    }
    section_.keepLane();
    const uint32_t substream = section_.hardwareSubstream();
    endVirtualSubstream();
    if (usesSubstreams()) {
        selectSubstream(substream);
    }
    return sectionInterrupted_ = true;
}

void ComputeContext::resumeSection() {
    // The application may have ended it meanwhile.
    if (std::exchange(sectionInterrupted_, false)) {
        const uint32_t outer = savedSubstream_;
        beginVirtualSubstream();
        section_.setHardwareSubstream(std::exchange(savedSubstream_, outer));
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
    // Driver kernels outside a block do not see its iterations, and those inside may be jumped over.
    retireThreadgroupOptimizer();
    // Nor do later barriers and waits know which way the GPU has come.
    if (flushBeforeNextBarrier_ || indirectExecution_.isOpen() || std::ranges::max(substreams_.signals) != 0) {
        settleOrder();
    }
}

/// Leaves nothing to a later barrier or wait.
void ComputeContext::settleOrder() {
    if (usesSubstreams()) {
        finishIndirectExecution();
        const uint32_t substream = substreams_.current;
        joinSubstreams(reserveStream(kJoinBytes));
        selectSubstream(substream);
    } else {
        encodeBarrier();
    }
    flushBeforeNextBarrier_ = false;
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
}

bool ComputeContext::canBeContinued() const {
    // A command that will be skipped must not take the next encoder's work with it, and its kernels find one private
    // data.
    return !hasUpdatedFence() && !usesSubstreams() && !isPassDropped() && !controlFlow.hasOpenBlock() &&
           !section_.isOpen() && pass_.deviceTables->privateData == privateDataAddress() && hasCurrentProtection();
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
