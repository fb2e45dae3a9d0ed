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
      usedForRaytracingEmulation_(config.usedForRaytracingEmulation),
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
        substreams_ = {.epoch = substreams_.epoch};
    }

    pools.initialized(Pool::ComputeState);
    ContextSwitcherGen3(device.coreConfig).setupComputeCommand(*pass_.record, pools);
    for (GpuAddress& slot : pass_.record->contextSwitchSlots) {
        slot = pools.allocate<uint64_t>(Pool::ComputeState).gpu;
    }
    pass_.record->fixed144 = 1;
    if (usedForRaytracingEmulation_) {
        barriers.stages.work |= kStageAccelerationStructure;
    }
}

void ComputePassContext::finishCommand() {
    closeSection();
    endPreparations();
    indirectBatch_.forgetExecutions();

    // Due for each command of an encoder, since the end of a command forgets its barriers.
    const StageBarrier owed = barriers.foldAliasBarriers();
    const bool ordersOthers = !waitFences_.empty() || !updateFences_.empty() || !barriers.backFacing.empty() ||
                              !barriers.frontFacing.empty() || !owed.empty();
    if (pass_.hasBrokenControlFlow) {
        sys::reportFailure("A compute pass has no effect: a control-flow block lacks its start, end or condition");
    }
    if (pass_.listOverflowed && !pass_.isEmpty) {
        dropCommandWithoutRoom();
    } else if (skipRender() || isPassDropped() || (pass_.isEmpty && !ordersOthers)) {
        skipCommand();
    } else if (pass_.isEmpty) {
        encodeLastingBarrier();
    }
    if (usesSubstreams()) {
        writeStreamWord(CDM::selectSubstreamWord(CDM::kNoSubstream));
    }
    // Every buffer of the stream keeps room for this word behind its limit.
    pass_.record->controlStreamEnd = pools[Pool::ComputeStream].put(CDM::kTerminateWord);

    encodeSideRecords();
    finalizeScsParameters(*pass_.scsParameters, rayPayload_);
    if (finishRayTracing(*this, rayPayload_, pass_.record->rayTracing, pass_.spill)) {
        bindComputeUSCSpillBuffer();
    }
    pass_.record->hasSparseWork = hasBuilderWork;
    pass_.record->isBuilderPass = isBuilderPass;
    if (pass_.spill.checkSpillParamsForCompute({}, {})) {
        bindComputeUSCSpillBuffer();
    }

    pass_.record = nullptr;
    endCommand();
    ++substreams_.epoch;  // All signals have happened, and no later command repeats them.
    resourceGroupUsage.reset();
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
    if (!proxy_) {
        pools.initialized(Pool::Proxy);
        proxy_ = pools.reserve(Pool::Proxy, kProxyBytes).resource;
    }
    return *proxy_;
}

void ComputePassContext::updateFence(const NYQFence& fence) {
    retainObject(&fence);
    updateFences_.insertFence(TravikFenceIndex(fence));
}

void ComputePassContext::waitForFence(const NYQFence& fence) {
    retainObject(&fence);
    waitFences_.insertFence(TravikFenceIndex(fence));
}

// Tools

void ComputePassContext::traceBegin() const {
    traceEvent(kTracePassBegin);
}

void ComputePassContext::traceEnd() const {
    traceEvent(kTracePassEnd, resourceList.capacity() - resourceList.remaining(), resourceList.all().size());
}

Ref<_NYQProgramAddressTable> ComputePassContext::newProgramAddressTable() const {
    if (!capture_) {
        return makeRef<_NYQProgramAddressTable>();
    }
    if (rayPayload_.hasPayloads()) {
        capture_->appendDriverIntersectionTable();
    }
    return capture_->copyProgramAddressTable();
}

}  // namespace ZQV
