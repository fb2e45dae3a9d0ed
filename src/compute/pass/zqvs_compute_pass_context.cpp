/*
 * Builds the GPU command of a compute pass and the control stream that it runs. beginCommand()
 * opens the record, the methods between add barriers, signals and virtual substreams, and
 * finishCommand() closes the stream and fills in the rest of the record. Hardware substreams order
 * their work by counted signals, which are valid within one epoch, that is, one command. Virtual
 * substreams are lanes of a section, whose schedule is written to a stream of its own, entered by
 * a jump and left at a saved return point.
 */
#include "compute/pass/zqvs_compute_pass_context.h"

#include "platform/travik/commands/sync.h"
#include "programs/driver/zqvs_driver_intersection_table.h"

namespace ZQV {
namespace {

enum PassTraceCode : uint32_t { kTracePassBegin = 0x40, kTracePassEnd = 0x41 };

}  // namespace

ComputePassContext::ComputePassContext(const EncoderLinks& links, const DataBufferConfigs& poolConfigs,
                                       const ComputeContextConfig& config)
    : ContextCommon(links, poolConfigs),
      counterSampling(config.counterSampling),
      pass_(device.spillFigures),
      dispatchType_(config.dispatchType),
      encoding_(config.encoding),
      substreamCount_(config.substreamCount),
      waitFences_(device.fenceGroups),
      updateFences_(device.fenceGroups),
      capture_(config.captureProgramAddressTable ? std::make_unique<ProgramAddressCapture>(device) : nullptr) {
    pools.allowUnlistedMemory();
    telemetryUsage = {Usage::Compute, isConcurrent() ? Usage::ConcurrentCompute : Usage::SequentialCompute};
    if (capture_) {
        capture_->appendProfileControl();
    }
}

void ComputePassContext::beginCommand() {
    pass_ = {device.spillFigures};
    pass_.record = &newCommand<ZQVComputeCommandRec>(SegmentKind::Compute);
    pass_.record->controlStream = pools.getGPUAddress(Pool::ComputeStream);
    pass_.record->fixed164 = ZQVComputeCommandRec::kFixed164;
    if (usesSubstreams()) {
        pass_.record->usesSubstreams = 1;
        // Clears the signal counts and the selection but keeps the epoch. If it started again,
        // progress points of earlier commands would look current.
        substreams_ = {.epoch = substreams_.epoch};
    }

    pools.initialized(Pool::ComputeState);
    ContextSwitcherGen3(device.coreConfig).setupComputeCommand(*pass_.record, pools);
    for (GpuAddress& slot : pass_.record->contextSwitchSlots) {
        slot = pools.allocate<uint64_t>(Pool::ComputeState).gpu;
    }
    pass_.record->fixed144 = 1;
}

// The order matters: the open section and the preparations still write to the stream, so they are
// finished before the code decides whether the pass is empty and before the terminating word is
// put.
void ComputePassContext::finishCommand() {
    closeSection();
    endPreparations();
    indirectBatch_.forgetExecutions();

    const StageBarrier owed = barriers.foldAliasBarriers();
    const bool ordersOthers = !waitFences_.empty() || !updateFences_.empty() || !barriers.backFacing.empty() ||
                              !barriers.frontFacing.empty() || !owed.empty();
    // A pass without work must still run if others depend on its barriers or fences, or if it
    // takes counter samples. With a single fence to update and no dispatch, it gets a lasting
    // barrier instead of being skipped.
    const bool mustRun = ordersOthers || counterSampling.hasSamples();
    if (pass_.hasBrokenControlFlow) {
        sys::reportFailure("A compute pass has no effect: a control-flow block lacks its start, end or condition");
    }
    // The cases are tried in this order: work that did not fit in the resource list is dropped, a
    // pass that is not to run is skipped, and an empty one that must run gets its barrier.
    if (pass_.listOverflowed && !pass_.isEmpty) {
        dropCommandWithoutRoom();
    } else if (skipRender() || isPassDropped() || (pass_.isEmpty && !mustRun)) {
        skipCommand();
    } else if (pass_.isEmpty) {
        encodeLastingBarrier();
    }
    if (usesSubstreams()) {
        writeStreamWord(CDM::selectSubstreamWord(CDM::kNoSubstream));
    }
    // The word always fits, since every buffer of a control stream keeps some bytes free at its end.
    pass_.record->controlStreamEnd = pools[Pool::ComputeStream].put(CDM::kTerminateWord);

    encodeSideRecords();
    finalizeScsParameters(*pass_.scsParameters, rayPayload_);
    if (finishRayTracing(*this, rayPayload_, pass_.record->rayTracing, pass_.spill)) {
        // The spill buffer may be bound here for ray tracing and again below, if the check of the
        // compute parameters asks for it.
        bindComputeUSCSpillBuffer();
    }
    pass_.record->hasSparseWork = hasBuilderWork;
    if (isBuilderPass) {
        pass_.record->isBuilderPass = 1;
        barriers.stages.work |= kStageAccelerationStructure;  // Even if the pass has only barriers or fences.
    }
    if (pass_.spill.checkSpillParamsForCompute({}, {})) {
        bindComputeUSCSpillBuffer();
    }

    // The record is complete, so the pointer is cleared before the command ends.
    pass_.record = nullptr;
    endCommand();
    ++substreams_.epoch;  // So waitForProgress() skips waits for signals of the command that has just ended.
    resourceGroupUsage.reset();
    // The last run is ended before longestRun is read below.
    endRunOfDispatches();
    device.telemetry.raise(Peak::ConcurrentComputeDispatchCount, std::exchange(pass_.longestRun, 0));
}

void ComputePassContext::encodeSideRecords() {
    if (FenceEncoder::encode(sideband, FenceEncoder::AfterEncoding::Keep, command(), &waitFences_, &updateFences_)) {
        telemetryUsage.set(Usage::Fences);
    }
    pass_.record->trace = trace;
    pass_.record->counters = counterSampling.take();
    if (!startTimestamps.empty() || !endTimestamps.empty()) {
        encodeTimestampLists(startTimestamps, endTimestamps);
        // The lists are cleared once encoded, so a later command does not encode the same
        // timestamps again.
        startTimestamps.clear();
        endTimestamps.clear();
    }
}

void ComputePassContext::listCounterSampleBuffer() {
    if (counterSampling.storage) {
        addResource(*counterSampling.storage, kUsageCounterSamples);
    }
}

void ComputePassContext::bindComputeUSCSpillBuffer() {
    pass_.spill.allocateUSCSpillBuffer(pass_.record->spill, /*limit=*/false);
}

const TravikNyxelResource& ComputePassContext::getProxyResourceForRestart() {
    constexpr size_t kProxyBytes = 16;
    // Reserved on the first call. Later calls return the same resource.
    if (!proxy_) {
        pools.initialized(Pool::Proxy);
        proxy_ = pools.reserve(Pool::Proxy, kProxyBytes).resource;
    }
    return *proxy_;
}

// Barriers and fences

void ComputePassContext::updateFence(const NYQFence& fence) {
    // The set receives just an index, so the fence object itself has to be retained separately.
    retainObject(&fence);
    updateFences_.insertFence(TravikFenceIndex(fence));
}

void ComputePassContext::waitForFence(const NYQFence& fence) {
    retainObject(&fence);
    waitFences_.insertFence(TravikFenceIndex(fence));
}

void ComputePassContext::flushAndInvalidate() {
    // On a hardware substream, the word that flushes the caches is also a signal, which must be counted.
    if (usesSubstreams()) {
        leaveSection();
        endPreparations();
        encodeSignal();
    } else {
        writeWordInPlace(CDM::BarrierWord::kFlushInvalidate);
    }
}

void ComputePassContext::retireThreadgroupOptimizer() {
    // Takes the run out of optimizer_ first, so that its pointers into the stream are not used
    // again, whatever follows.
    const ThreadgroupOptimizer run = std::exchange(optimizer_, {});
    if (!run.isUnused()) {
        return;
    }
    // The launch is already in the stream, so its words are overwritten in place. The byte size is
    // divided by 4 to count words: a form of 48 bytes would take 12.
    std::fill_n(run.launch, CDM::launchBytes(CDM::LaunchForm::Direct) / sizeof(uint32_t), CDM::BarrierWord::kEmpty);
    if (run.barrier) {
        *run.barrier = CDM::BarrierWord::kEmpty;
    }
}

void ComputePassContext::waitForAllWork() {
    // Preparations come first, so that the wait covers them as well.
    endPreparations();
    if (!usesSubstreams()) {
        return encodeLastingBarrier();
    }
    const uint32_t substream = substreams_.current;
    joinSubstreams(reserveStream(SubstreamProgress::kJoinBytes));
    selectSubstream(substream);
}

void ComputePassContext::settle() {
    leaveSection();
    endPreparations();
    const bool hasSignals = usesSubstreams() && std::ranges::max(substreams_.signals) != 0;
    // The maximum over the flags is true if at least one substream still owes a flush. If nothing
    // is outstanding, no barrier is written.
    if (hasSignals || indirectBatch_.hasExecutions() || std::ranges::max(needsFlush_)) {
        waitForAllWork();
    }
}

// Hardware substreams

void ComputePassContext::selectSubstream(uint32_t substream) {
    writeStreamWord(CDM::selectSubstreamWord(substream));
    // Work without a selected substream belongs to the first one, as it does when a pass begins.
    substreams_.current = substream < SubstreamProgress::kSubstreams ? substream : 0;
}

// In an open section the choice is recorded in the section. While lanes are written straight into
// the stream it is ignored. Otherwise it takes effect at once.
void ComputePassContext::setSubstream(uint32_t substream) {
    if (hasOpenSection()) {
        section_.setHardwareSubstream(substream);
    } else if (!laneInStream_) {
        finishIndirectBatch();  // Each substream must itself prepare the indirect commands that it runs.
        selectSubstream(substream);
    }
}

/// Makes later work wait for both hardware substreams, and resets their signal counts. Leaves no substream selected.
void ComputePassContext::joinSubstreams(DataBuffer& stream) {
    for (uint32_t substream = 0; substream < SubstreamProgress::kSubstreams; ++substream) {
        stream.put(CDM::selectSubstreamWord(substream));
        // Each barrier flushes compressed textures just if its substream needs it, and clears the
        // flag.
        stream.put(CDM::BarrierWord::make(std::exchange(needsFlush_[substream], false)));
    }
    // The counts may be reset just after both substreams have their barriers, since no later wait
    // can then refer to an old count.
    stream.advanceTo(substreams_.writeReset(stream.words()));
    indirectBatch_.forgetExecutions();
}

/// Returns the number of earlier signals on the current substream since the last reset of the counts.
uint32_t ComputePassContext::encodeSignal() {
    const uint32_t substream = substreams_.current;
    // The count has reached its limit, so it is reset before another signal is encoded. The
    // substream is then selected again.
    if (substreams_.signals[substream % SubstreamProgress::kSubstreams] >= SubstreamProgress::kMaxSignals) {
        endPreparations();
        DataBuffer& stream = reserveStream(3 * sizeof(uint32_t));
        stream.advanceTo(substreams_.writeReset(stream.words()));
        selectSubstream(substream);
    }
    // Returns the count before the increment: the third signal since a reset yields 2.
    const uint32_t count = substreams_.signals[substream % SubstreamProgress::kSubstreams]++;
    // Compressed textures are flushed before the signal, as work that waits for it may read them.
    writeStreamWord(std::exchange(needsFlush(), false)
                        ? CDM::BarrierWord::withSignal(CDM::BarrierWord::make(true), count)
                        : CDM::BarrierWord::signal(count));
    return count;
}

void ComputePassContext::signalProgress(uint32_t value) {
    leaveSection();
    const uint32_t count = encodeSignal();
    // Recorded after the signal is encoded, since encodeSignal() may reset the counts and change
    // the number. Using a value again replaces its earlier point.
    progressPoints_[value] = {substreams_.current, count, substreams_.epoch};
}

void ComputePassContext::waitForProgress(uint32_t value) {
    leaveSection();
    const ProgressPoint point = progressPoints_[value];
    // The signal belongs to an earlier command. A point from epoch 4 is skipped once
    // finishCommand() has raised the epoch to 5.
    if (point.epoch < substreams_.epoch) {
        return;
    }
    endPreparations();
    // Within one substream a fence is enough. A wait on the other substream names it and the
    // signal's count.
    writeStreamWord(point.substream == substreams_.current ? CDM::BarrierWord::kFenceOnly
                                                           : CDM::BarrierWord::wait(point.substream, point.count));
}

// Virtual substreams

void ComputePassContext::reserveSchedule() {
    // The size depends on what the section holds, so this is called again after each lane, wait,
    // barrier or launch. closeSection() relies on that space.
    zqvaReserveCDMTokenSpace(Pool::SubstreamStream, pools, section_.reservationBytes());
}

void ComputePassContext::beginVirtualSubstream() {
    constexpr size_t kPrologueBytes = SubstreamProgress::kJoinBytes + CDM::kJumpBytes;
    // Sections do not nest: a second begin has no effect.
    if (isInSection()) {
        return;
    }
    // Reserves everything before a word is written, so that the prologue and its jump fit in one
    // piece of the stream.
    withRoomInList([&] {
        reserveStream(kPrologueBytes);
        pools.initialized(Pool::SubstreamStream);
        reserveSchedule();
    });
    endPreparations();

    // Saved before the join, which leaves no substream selected. closeSection() selects it again.
    savedSubstream_ = substreams_.current;
    DataBuffer& stream = pools[Pool::ComputeStream];
    if (usesSubstreams()) {
        joinSubstreams(stream);
    } else if (isConcurrent()) {
        stream.put(CDM::BarrierWord::make(std::exchange(needsFlush(), false)));
    }

    stream.advanceTo(CDM::writeJump(stream.words(), pools[Pool::SubstreamStream].gpuAddress()));
    // The address just behind the jump, where the pass goes on after the section's schedule.
    sectionReturnPoint_ = stream.gpuAddress();
    section_.begin();
    reserveSchedule();
}

/// If the resource list is full, tries to restart the pass. Returns whether the pass has been restarted. After a
/// restart, later work waits for all earlier work.
bool ComputePassContext::restartFullSection() {
    return resourceList.isFull() && tryRestart();
}

uint32_t ComputePassContext::nextVirtualSubstream() {
    if (laneInStream_) {
        // Lanes written straight into the stream are merely numbered: after lane 0 this returns 1.
        return ++*laneInStream_;
    }
    if (!hasOpenSection()) {
        return 0;
    }
    // A restart already makes later work wait for earlier work, so no new lane is needed then.
    if (!restartFullSection()) {
        section_.nextLane();
        reserveSchedule();
    }
    return section_.currentLane();
}

void ComputePassContext::waitForVirtualSubstream(uint32_t index) {
    if (laneInStream_) {
        // Without a section there is no schedule to order single lanes, so the wait covers all
        // earlier work, whatever the index.
        waitForAllWork();
    } else if (hasOpenSection() && !restartFullSection()) {
        section_.waitForLane(index);
        reserveSchedule();
    }
}

// Returns false if no section is open, which tells the caller that nothing was kept.
bool ComputePassContext::keepLane() {
    if (!hasOpenSection()) {
        return false;
    }
    section_.keepLane();
    return true;
}

void ComputePassContext::addBarrierToSection() {
    section_.addBarrier();
    reserveSchedule();
}

void ComputePassContext::reserveLaunchInSection(CDM::LaunchForm form) {
    // The launch gets its space from the pool for the CPU, and the schedule grows to match.
    pools.initialized(Pool::CpuOnly);
    pools.reserve(Pool::CpuOnly, CDM::launchBytes(form));
    reserveSchedule();
}

void ComputePassContext::endVirtualSubstream() {
    closeSection();
    // closeSection() does nothing if the lanes were written straight into the stream. That mode
    // ends here, and later work then waits for them.
    if (std::exchange(laneInStream_, {})) {
        waitForAllWork();
    }
}

void ComputePassContext::closeSection() {
    if (!hasOpenSection()) {
        return;
    }
    DataBuffer& schedule = pools[Pool::SubstreamStream];
    // close() writes the schedule with the return point, and advanceTo() moves the stream past
    // what was written.
    schedule.advanceTo(
        section_.close(schedule.words(), usesSubstreams() ? &substreams_ : nullptr, sectionReturnPoint_));
    if (usesSubstreams()) {
        selectSubstream(savedSubstream_);
    }
}

// For profilers

void ComputePassContext::traceBegin() const {
    traceEvent(kTracePassBegin);
}

void ComputePassContext::traceEnd() const {
    // Reports how many list entries are used and how many resources the list holds.
    traceEvent(kTracePassEnd, resourceList.capacity() - resourceList.remaining(), resourceList.all().size());
}

Ref<_NYQProgramAddressTable> ComputePassContext::newProgramAddressTable() const {
    if (!capture_) {
        // Without a capture the caller gets an empty table, not null.
        return makeRef<_NYQProgramAddressTable>();
    }
    // The driver's intersection table is added just if there are ray payloads, and before the
    // copy, so that the copy contains it.
    if (rayPayload_.hasPayloads()) {
        capture_->appendDriverIntersectionTable();
    }
    return capture_->copyProgramAddressTable();
}

}  // namespace ZQV
