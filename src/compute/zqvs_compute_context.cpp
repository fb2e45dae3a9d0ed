#include "compute/zqvs_compute_context.h"

#include "programs/driver/zqvs_driver_intersection_table.h"

namespace ZQV {
namespace {

constexpr uint32_t kTracePassRestart = 0x42;

}  // namespace

ComputeContext::ComputeContext(const EncoderLinks& links, const DataBufferConfigs& poolConfigs,
                               const ComputeContextConfig& config)
    : ComputePassContext(links, poolConfigs, config),
      usedForRaytracingEmulation_(config.usedForRaytracingEmulation),
      clonesIntersectionTables_(config.cloneIntersectionFunctionTables),
      devicePools_(device) {
    bindings_.observer = tracksSeams() ? this : nullptr;
}

ComputeContext::~ComputeContext() = default;

void ComputeContext::beginComputePass(bool restart) {
    if (restart) {
        traceEvent(kTracePassRestart);
        traceBegin();
        bindings_.restoreResourceGroups();
        // The signals of the last command have all happened, and this one will never repeat them.
        ++substreams_.epoch;
    }
    devicePools_.forget();

    beginCommand();
    devicePools_.listIndirectHeaps(storage);
    pass_.listOverflowed = resourceList.isFull();
    if (device.nullTexture.buffer) {
        listWithoutHolding(*device.nullTexture.buffer, kUsageDriver);
    }
    bindPassRecords(restart);

    // A command that cannot hold even this much gains nothing from another restart.
    {
        const RestartsBlocked blocked(*this);
        if (restart && pipeline_) {
            bindPipelineToCommand();
            checkSpill({arguments_.threadgroupMemoryBytes, arguments_.imageblockBytes});
            bindDirtyResources();
        }
        if (isConcurrent() && !usesSubstreams()) {
            insertIndirectTGOptKernel();
        }
    }

    listCounterSampleBuffer();
    for (const HeldResource& held : heldResources.all()) {
        listHeldResource(held);
    }
    relistDeclarations();
    if (usedForRaytracingEmulation_) {
        barriers.stages.work |= kStageAccelerationStructure;
    }
}

void ComputeContext::bindPassRecords(bool restart) {
    if (!restart) {
        setStageInRegion({.size = {0, 0, 0}});
    }

    const ScsParameters scs = createScsParameters(Pool::Arguments);
    pass_.scsParameters = scs.cpu;
    bindAddress(kComputeSlotScsParameters, scs.gpu, scs.resource);

    const auto tables = allocateDataBuffer<PassDeviceTables>();
    pass_.deviceTables = new (tables.cpu) PassDeviceTables{};
    bindAddress(kComputeSlotDeviceTables, tables.gpu, dataBufferResource());
    pass_.deviceTables->privateData = storage.privateData.address();
    if (const NYQBuffer* privateData = storage.privateData.buffer) {
        listWithoutHolding(*privateData, kUsageDriver);
    }
}

void ComputeContext::listHeldResource(const HeldResource& held) {
    held.isTracked ? useResourceCommon(*held.resource, held.usage, held.usage)
                   : listWithoutHolding(*held.resource, held.usage);
}

void ComputeContext::endComputePass(bool restart) {
    closeSection();
    endPreparations();
    indirectBatch_.forgetExecutions();
    if (restart) {
        traceEnd();
    }

    // Before a restart too, since the end of a command forgets what it was to wait for.
    const StageBarrier owed = barriers.foldAliasBarriers();
    const bool ordersOthers = !waitFences_.empty() || !updateFences_.empty() || !barriers.backFacing.empty() ||
                              !barriers.frontFacing.empty() || !owed.empty();
    const bool hasBrokenBlock = pass_.hasBrokenControlFlow || controlFlow.hasOpenBlock();
    if (hasBrokenBlock) {
        sys::reportFailure("A compute pass has no effect: a control-flow block lacks its start, end or condition");
    }
    if (pass_.listOverflowed && !pass_.isEmpty) {
        dropCommandWithoutRoom();
    } else if (skipRender() || pass_.listOverflowed || hasBrokenBlock || (pass_.isEmpty && !ordersOthers)) {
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
    resourceGroupUsage.reset();
    endRunOfDispatches();
    device.telemetry.raise(Peak::ConcurrentComputeDispatchCount, std::exchange(pass_.longestRun, 0));
}

}  // namespace ZQV
