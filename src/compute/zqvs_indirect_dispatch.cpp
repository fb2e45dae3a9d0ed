// Dispatches whose sizes lie in GPU memory. If a kernel does not depend on its threadgroup's size, the driver first
// runs a kernel of its own: the threadgroup optimiser reads the dispatch's sizes, and writes the sizes of a better
// launch. In a concurrent pass, one run of the optimiser after each barrier serves all dispatches up to the next
// barrier.
#include "compute/zqvs_compute_context.h"
#include "programs/driver/zqvs_driver_pipelines.h"

namespace ZQV {

bool ComputeContext::canUseThreadgroupOptimizer() const {
    return !(isConcurrent() && usesSubstreams()) && !hasOpenSection() &&
           canResizeThreadgroup(pipeline_->variant().view());
}

bool ComputeContext::dispatchThreadgroupsIndirect(BufferPosition threadgroups, const NYQSize& threadsPerThreadgroup) {
    if (!beginUserDispatch(threadsPerThreadgroup)) {
        return false;
    }
    if (canUseThreadgroupOptimizer()) {
        executeIndirectKernelWithThreadgroupOptimization(threadgroups, false, threadsPerThreadgroup);
        return endUserDispatch(true);
    }
    const Dispatch dispatch{CDM::DispatchKind::IndirectThreadgroups, toExtent(threadsPerThreadgroup), {}, threadgroups};
    return endUserDispatch(performEnqueueKernel(Pool::ComputeStream, dispatch) != nullptr);
}

bool ComputeContext::dispatchThreadsIndirect(BufferPosition threads) {
    if (!beginUserDispatch({1, 1, 1})) {
        return false;
    }
    if (canUseThreadgroupOptimizer()) {
        executeIndirectKernelWithThreadgroupOptimization(threads, true, {});
    } else {
        executeKernelWithImprovedIndirectCommon(threads);
    }
    return endUserDispatch(true);
}

void ComputeContext::executeKernelWithImprovedIndirectCommon(BufferPosition sizes, Pool stream) {
    performEnqueueKernel(stream, {CDM::DispatchKind::IndirectThreads, {1, 1, 1}, {}, sizes});
}

void ComputeContext::executeKernelThreadsIndirectWithPipelineInternal(const ComputePipeline& kernel,
                                                                      BufferPosition sizes, Pool stream) {
    const DriverKernelScope scope(*this, kernel);
    executeKernelWithImprovedIndirectCommon(sizes, stream);
    if (isConcurrent() && stream == Pool::ComputeStream) {
        encodeMemoryBarrier();
    }
}

void ComputeContext::listIndirectArguments(const NYQResource* resource) {
    if (resource) {
        resourceGroupUsage.setAndBindResource(*resource, kUsageRead);
        addResource(*resource, kUsageRead);
        trackForSeam(*resource, kUsageRead);
    }
}

void ComputeContext::executeIndirectKernelWithThreadgroupOptimization(BufferPosition arguments, bool isThreadsDispatch,
                                                                      const NYQSize& threadsPerThreadgroup) {
    PoolRecord<> output;
    // The driver's kernel that reads `arguments` must run in the command that makes them resident.
    withRoomInList([&] {
        if (!isConcurrent() || !optimizer_.tables.count) {
            insertIndirectTGOptKernel();
        } else if (*optimizer_.tables.count.cpu == indirectTGOptParams::kMaxEntries) {
            encodeMemoryBarrier();
        }
        listIndirectArguments(arguments.resource);
        output = allocateDataBuffer(indirectTGOptParams::kOutputBytes, Pool::ComputeState);
    });

    indirectTGOptParams& entry = optimizer_.tables.entries.cpu[(*optimizer_.tables.count.cpu)++];
    entry.arguments = arguments.address;
    entry.output = output.gpu;
    std::ranges::copy(toExtentOrZeros(threadsPerThreadgroup), entry.threadsPerThreadgroup.begin());
    entry.maxThreadsPerThreadgroup = narrow<uint16_t>(pipeline_->max_wg_size);
    entry.threadsPerCore = ComputeProgramVariant::group_memory_reservation;
    entry.simdGroupsPerCore = indirectTGOptParams::kSimdGroupsPerCore;
    entry.simdGroups = narrow<uint16_t>(device.spillFigures.enabledCoreCount * entry.simdGroupsPerCore);
    entry.isThreadsDispatch = isThreadsDispatch;

    executeKernelWithImprovedIndirectCommon({output.gpu, dataBufferResource(Pool::ComputeState)});
}

/// Returns empty tables for a run of the threadgroup optimiser. Later indirect dispatches add entries to the tables. In
/// a concurrent pass, returns the latest tables again if they are still empty.
ComputeContext::OptimizerTables ComputeContext::optimizerTables() {
    if (isConcurrent() && optimizer_.isUnused()) {
        return optimizer_.tables;
    }
    const size_t capacity = isConcurrent() ? indirectTGOptParams::kMaxEntries : 1;
    OptimizerTables tables;
    tables.entries = allocateDataBuffer<indirectTGOptParams>(capacity * sizeof(indirectTGOptParams));
    tables.entriesResource = dataBufferResource();
    tables.count = allocateDataBuffer<uint16_t>();
    tables.countResource = dataBufferResource();
    *tables.count.cpu = 0;
    return tables;
}

void ComputeContext::insertIndirectTGOptKernel() {
    if (hasOpenSection()) {
        return;
    }
    const DriverKernelScope scope(*this, createTGOptimizationDriverShaderAndBufferIfNeeded(device));
    const std::string_view label = capture() ? std::exchange(capture()->label, "driver-tg-opt") : std::string_view();

    // If the resource list is full, the launch below restarts the pass, and the restart calls this function again. The
    // inner call must not change the bindings of the outer call. So each call saves the bindings and restores them.
    const BufferPosition outerEntries{arguments_.buffers.gpu(kComputeSlotOptimizerEntries),
                                      bindings_.resourceAt(kComputeSlotOptimizerEntries)};
    const BufferPosition outerCount{arguments_.buffers.gpu(kComputeSlotOptimizerCount),
                                    bindings_.resourceAt(kComputeSlotOptimizerCount)};

    const OptimizerTables tables = optimizerTables();
    bindAddress(kComputeSlotOptimizerEntries, tables.entries.gpu, tables.entriesResource);
    bindAddress(kComputeSlotOptimizerCount, tables.count.gpu, tables.countResource);

    uint32_t* launch = executeKernelThreadsInternal({indirectTGOptParams::kMaxEntries, 1, 1}, {kSimdWidth, 1, 1});
    retireThreadgroupOptimizer();
    optimizer_ = {tables, launch, isConcurrent() ? encodeBarrier() : nullptr};

    bindAddress(kComputeSlotOptimizerEntries, outerEntries.address, outerEntries.resource);
    bindAddress(kComputeSlotOptimizerCount, outerCount.address, outerCount.resource);
    if (capture()) {
        capture()->label = label;
    }
}

}  // namespace ZQV
