/*
 * Opens, fills and closes the commands that carry a compute pass to the kernel-mode driver. A
 * command is first opened, which lists memory that kernels may use without binding it. It is then
 * prepared: it gets new driver tables, and what is still bound, held or declared is listed again.
 * At the start of a pass, an empty stage-in region is bound between these two steps. At the end, a
 * control-flow block that is still open marks the pass as broken before the command is finished.
 */
#include "compute/zqvs_compute_context.h"

namespace ZQV {

ComputeContext::ComputeContext(const EncoderLinks& links, const DataBufferConfigs& poolConfigs,
                               const ComputeContextConfig& config)
    : ComputePassContext(links, poolConfigs, config),
      clonesIntersectionTables_(config.cloneIntersectionFunctionTables),
      devicePools_(device) {
    bindings_.observer = tracksSeams() ? this : nullptr;
}

ComputeContext::~ComputeContext() = default;

void ComputeContext::beginComputePass() {
    openCommand();
    setStageInRegion({.size = {0, 0, 0}});
    prepareCommand();
}

void ComputeContext::endComputePass() {
    pass_.hasBrokenControlFlow |= controlFlow.hasOpenBlock();
    finishCommand();
}

void ComputeContext::openCommand() {
    beginCommand();
    devicePools_.forget();
    devicePools_.listIndirectHeaps(storage);
    pass_.listOverflowed = resourceList.isFull();
    if (device.nullTexture.buffer) {
        listWithoutHolding(*device.nullTexture.buffer, kUsageDriver);
    }
}

void ComputeContext::prepareCommand() {
    bindPassRecords();
    {
        // Don't restart again here: bound resources that don't fit in this new command's list won't fit in another list
        // either.
        const RestartsBlocked blocked(*this);
        // A pass can begin before any pipeline is set, and then there is nothing to bind again.
        if (pipeline_) {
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
        held.isTracked ? useResourceCommon(*held.resource, held.usage) : listWithoutHolding(*held.resource, held.usage);
    }
    relistDeclarations();
}

void ComputeContext::bindPassRecords() {
    const ScsParameters scs = createScsParameters(Pool::Arguments);
    pass_.scsParameters = scs.cpu;
    bindAddress(kComputeSlotScsParameters, scs.gpu, scs.resource);

    const auto tables = allocateDataBuffer<PassDeviceTables>();
    pass_.deviceTables = new (tables.cpu) PassDeviceTables{};
    bindAddress(kComputeSlotDeviceTables, tables.gpu, dataBufferResource());
    // canBeContinued() compares this copy with the command buffer's current address, and refuses
    // to continue the pass once they differ.
    pass_.deviceTables->privateData = storage.privateData.address();
    if (const NYQBuffer* privateData = storage.privateData.buffer) {
        listWithoutHolding(*privateData, kUsageDriver);
    }
}

}  // namespace ZQV
