/*
 * Orders work across hardware substreams with signals and waits, and gathers the launches of
 * virtual substreams into one schedule. openSection() jumps to the place where the schedule will
 * start; closeSection() writes it later, ending with a jump back. Signalling or waiting for
 * progress closes an open section first. Both parts share the counts in substreams_, whose epoch
 * tells whether a reset has made a recorded count obsolete.
 */
#include "compute/pass/zqvs_compute_pass_context.h"

namespace ZQV {

// Hardware substreams

void ComputePassContext::selectSubstream(uint32_t substream) {
    // Written while substreams_.current still names the old substream, because reserveStream()
    // uses that number in the link style for a new buffer.
    writeStreamWord(CDM::selectSubstreamWord(substream));
    // Work without a selected substream belongs to the first one, as it does when a pass begins.
    substreams_.current = substream < SubstreamProgress::kSubstreams ? substream : 0;
}

void ComputePassContext::setSubstream(uint32_t substream) {
    if (section_.isOpen()) {
        section_.setHardwareSubstream(substream);
    } else if (!laneInStream_) {
        finishIndirectBatch();  // Indirect commands are prepared on the substream that runs them.
        selectSubstream(substream);
    }
}

/// Every substream ends its work, and the counts start again. No substream is selected afterwards.
void ComputePassContext::joinSubstreams(DataBuffer& stream) {
    for (uint32_t substream = 0; substream < SubstreamProgress::kSubstreams; ++substream) {
        stream.put(CDM::selectSubstreamWord(substream));
        stream.put(CDM::BarrierWord::make(std::exchange(needsFlush_[substream], false)));
    }
    stream.advanceTo(substreams_.writeReset(stream.words()));
    indirectBatch_.forgetExecutions();
}

/// Returns how often the current substream had signalled before.
uint32_t ComputePassContext::encodeSignal() {
    // Kept in a local variable because writeReset() deselects the substream. After a reset the
    // same substream is selected again and its count restarts at 0.
    const uint32_t substream = substreams_.current;
    if (substreams_.signals[substream % SubstreamProgress::kSubstreams] >= SubstreamProgress::kMaxSignals) {
        endPreparations();
        DataBuffer& stream = reserveStream(3 * sizeof(uint32_t));
        stream.advanceTo(substreams_.writeReset(stream.words()));
        selectSubstream(substream);
    }
    const uint32_t count = substreams_.signals[substream % SubstreamProgress::kSubstreams]++;
    // Work that waits for the signal may read the textures.
    writeStreamWord(std::exchange(needsFlush(), false)
                        ? CDM::BarrierWord::withSignal(CDM::BarrierWord::make(true), count)
                        : CDM::BarrierWord::signal(count));
    return count;
}

void ComputePassContext::signalProgress(uint32_t value) {
    leaveSection();
    const uint32_t count = encodeSignal();
    // Read after encodeSignal(), which may have begun a new epoch. Signalling the same value again
    // replaces its point.
    progressPoints_[value] = {substreams_.current, count, substreams_.epoch};
}

void ComputePassContext::waitForProgress(uint32_t value) {
    leaveSection();
    const ProgressPoint point = progressPoints_[value];
    // A reset has cleared the counts since this point was recorded, so its count no longer
    // identifies the signal and no wait is written.
    if (point.epoch < substreams_.epoch) {
        return;
    }
    endPreparations();
    writeStreamWord(point.substream == substreams_.current ? CDM::BarrierWord::kFenceOnly
                                                           : CDM::BarrierWord::wait(point.substream, point.count));
}

// Virtual substreams

void ComputePassContext::reserveSchedule() {
    zqvaReserveCDMTokenSpace(Pool::SubstreamStream, pools, section_.reservationBytes());
}

// Must precede openSection(), which writes the join and the jump into the compute stream without
// reserving room for them.
void ComputePassContext::reserveSection() {
    constexpr size_t kPrologueBytes = SubstreamProgress::kJoinBytes + CDM::kJumpBytes;
    reserveStream(kPrologueBytes);
    pools.initialized(Pool::SubstreamStream);
    reserveSchedule();
}

void ComputePassContext::openSection() {
    endPreparations();
    // Saved before joinSubstreams(), which leaves no substream selected; closeSection() selects
    // this one again.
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
    reserveSchedule();
}

uint32_t ComputePassContext::nextLane() {
    if (laneInStream_) {
        return ++*laneInStream_;
    }
    if (!hasOpenSection()) {
        return 0;
    }
    section_.nextLane();
    reserveSchedule();
    return currentLane();
}

void ComputePassContext::waitForLane(uint32_t lane) {
    // Launches that went straight to the compute stream are not recorded by lane, so the wait has
    // to cover all work.
    if (laneInStream_) {
        waitForAllWork();
    } else if (hasOpenSection()) {
        section_.waitForLane(lane);
        reserveSchedule();
    }
}

void ComputePassContext::addBarrierToSection() {
    section_.addBarrier();
    reserveSchedule();
}

// The launch's words stay in CPU-only memory until closeSection() copies them. Room in the
// schedule is reserved here, before the launch is recorded.
void ComputePassContext::reserveLaunchInSection(CDM::LaunchForm form) {
    pools.initialized(Pool::CpuOnly);
    pools.reserve(Pool::CpuOnly, CDM::launchBytes(form));
    reserveSchedule();
}

void ComputePassContext::endVirtualSubstream() {
    closeSection();
    // True even for lane 0: the test is whether the optional holds a number, not what the number
    // is.
    if (std::exchange(laneInStream_, {})) {
        waitForAllWork();
    }
}

void ComputePassContext::closeSection() {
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

}  // namespace ZQV
