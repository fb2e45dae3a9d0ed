#include "compute/zqvs_indirect_execution.h"

#include "compute/zqvs_compute_context.h"
#include "hardware/isa/zqvs_abi_state_load.h"
#include "indirect/zqva_indirect_command_buffer.h"
#include "programs/driver/zqvs_divide_table.h"
#include "programs/driver/zqvs_driver_pipelines.h"
#include "programs/driver/zqvs_emulation_table.h"
#include "programs/pipelines/zqvs_indirect_needs.h"

namespace ZQV {
namespace {

constexpr size_t kInheritedRecordAlignment = 32;
constexpr size_t kInheritedStateLoadBytes = 112;

/// Every slot that the application can bind.
using InheritedBuffers = std::array<GpuAddress, kComputeSlotGrid>;
static_assert(sizeof(InheritedBuffers) == 280);

struct InheritedDriverArguments {
    std::array<GpuAddress, kComputeSlotCount - kComputeSlotGrid> buffers;
    ComputeDriverArgumentTable table;
};
static_assert(sizeof(InheritedDriverArguments) == 2448);

}  // namespace

bool PreparedCommands::excludes(const PreparedCommands& other) const {
    if (commands != other.commands || *this == other) {
        return false;
    }
    const auto* own = std::get_if<CommandIndexRange>(&range);
    const auto* others = std::get_if<CommandIndexRange>(&other.range);
    return !own || !others || (own->first <= others->last && others->first <= own->last);
}

// The side streams

void ComputeIndirectExecutionContextGen4::openRangeStream() {
    if (isOpen()) {
        return;
    }
    DataBuffer& stream =
        zqvaReserveCDMTokenSpace(Pool::ComputeStream, pools_, CDM::kJumpWithCpuTargetBytes, {.withCpuPointer = true});
    placeholder_ = stream.words();
    stream.advanceTo(CDM::writeJumpWithCpuTarget(placeholder_, 0, nullptr));
    returnPoint_ = positionOf(Pool::ComputeStream);
    rangeEntry_ = positionOf(Pool::IndirectRangeStream);
}

void ComputeIndirectExecutionContextGen4::openPatchStream() {
    if (!patchEntry_) {
        patchEntry_ = positionOf(Pool::IndirectPatchStream);
    }
}

void ComputeIndirectExecutionContextGen4::closeSideStream(Pool pool, uint32_t barrier, PoolRecord<> next) {
    DataBuffer& stream =
        zqvaReserveCDMTokenSpace(pool, pools_, sizeof barrier + CDM::kJumpWithCpuTargetBytes, {.withCpuPointer = true});
    stream.put(barrier);
    stream.advanceTo(CDM::writeJumpWithCpuTarget(stream.words(), next.gpu, next.cpu));
}

[[gnu::noinline]] void ComputeIndirectExecutionContextGen4::patchCDMControlStreamAndReset() {
    const PoolRecord<> entry = patchEntry_ ? patchEntry_ : rangeEntry_;
    CDM::writeJumpWithCpuTarget(placeholder_, entry.gpu, entry.cpu);
    if (patchEntry_) {
        closeSideStream(Pool::IndirectPatchStream, CDM::BarrierWord::kPlain, rangeEntry_);
    }
    closeSideStream(Pool::IndirectRangeStream, CDM::BarrierWord::kAfterCommandListWrites, returnPoint_);
    rangeEntry_ = patchEntry_ = {};
    executionCount_ = 0;
}

// The context's part

void ComputeContext::executeCommandsInBuffer(const NYQIndirectCommandBuffer& buffer, NYQRange range) {
    const auto first = narrow<uint32_t>(range.location);
    const auto count = narrow<uint32_t>(range.length);
    drawTokens.beginUserCommand();
    barriers.stages.work |= kStageDispatch;
    if (count != 0) {
        executeCommandsInBufferCommon(ZQVQ7TFamilyIndirectCommandBuffer::of(buffer),
                                      CommandIndexRange{first, first + count - 1}, nullptr);
    }
    drawTokens.endUserCommand();
}

void ComputeContext::executeCommandsInBuffer(const NYQIndirectCommandBuffer& buffer, BufferPosition range) {
    drawTokens.beginUserCommand();
    barriers.stages.work |= kStageDispatch;
    executeCommandsInBufferCommon(ZQVQ7TFamilyIndirectCommandBuffer::of(buffer), range.address, range.resource);
    drawTokens.endUserCommand();
}

void ComputeContext::executeCommandsInBufferCommon(const ZQVQ7TFamilyIndirectCommandBuffer& buffer,
                                                   const ExecutionRange& range,
                                                   const TravikNyxelResource* rangeResource) {
    const bool inheritsPipeline = buffer.flags().inheritsPipeline();
    if (!checkCommandType(buffer, ZQVQ7TFamilyIndirectCommandBuffer::Type::Compute, "executeCommandsInBuffer") ||
        !buffer.isInAperture()) {
        return;
    }
    if (inheritsPipeline && !pipeline_) {
        return sys::reportFailure("Commands that inherit their pipeline have no effect without one");
    }

    leaveSection();
    if (indirectExecution_.excludes({&buffer, range, inheritsPipeline ? pipeline_ : nullptr})) {
        waitForAllWork();  // The GPU must have read the commands as they are.
    }

    // The kernels and the call belong in one command, so all that they need is listed before the first is encoded.
    const auto* commands = std::get_if<CommandIndexRange>(&range);
    withRoomInList([&] {
        prepareForIndirectCommands(buffer);
        listIndirectArguments(rangeResource);
        getComputeRangeExecutionShader(device).bindResources(resourceList);
        if (!commands) {
            getComputePatchExecutionShader(device).bindResources(resourceList);
        }
    });
    const GpuAddress callee = [&] {
        const RestartsBlocked blocked(*this);
        return encodeExecutionKernels(buffer, range);
    }();

    if (!inheritsPipeline && buffer.supportsRayTracing()) {
        bindEmulationTableOfEveryKernel();
    }
    const GpuAddress stateLoad = emitInheritedState(buffer);
    DataBuffer& stream = reserveStream(CDM::kStateLoadLaunchBytes + CDM::kJumpBytes);
    stream.advanceTo(CDM::writeCall(CDM::writeStateLoadLaunch(stream.words(), stateLoad), callee));
    ++drawTokens.running;

    if (mayWriteCompressedHandles() && (!inheritsPipeline || pipeline_->loader_runtime_state.has_texture_stores)) {
        requireFlush();
    }
    if (!isConcurrent()) {
        encodeLastingBarrier();
    }
}

/// The driver does not know what the commands use, so it provides for all that they may.
void ComputeContext::prepareForIndirectCommands(const ZQVQ7TFamilyIndirectCommandBuffer& buffer) {
    if (!std::exchange(pass_.listsDevicePools, true)) {
        devicePools_.forgetPools();
    }
    devicePools_.restoreIntersectionTables();
    addResource(buffer, kUsageReadWrite);
    trackForSeam(buffer, kUsageReadWrite);

    const bool inheritsPipeline = buffer.flags().inheritsPipeline();
    if (inheritsPipeline) {
        pipeline_->bindResources(resourceList);
        checkSpill(pipeline_->indirectThreadgroupBound());
    } else {
        allowForEveryIndirectPipeline(buffer.supportsRayTracing());
    }
    if (buffer.flags().inheritsBuffers() && encoding_ == CommandEncoding::Classic) {
        listInheritedBuffers(inheritsPipeline ? pipeline_->variant().writtenBuffers
                                              : IndirectPipelineNeeds::of(device).with([](const auto& figures) {
                                                    return figures.buffersWrittenByKernels;
                                                }));
    }
    if (const ZQVBuffer* divideBuffer = fastIntegerDivideBuffer(device);
        divideBuffer && (!inheritsPipeline || pipeline_->variant().usesFastIntegerDivide())) {
        bindFastDivideBuffer();
        listWithoutHolding(*divideBuffer, kUsageDriver);
    }
    listDriverIntersectionTable();
    prepareForEnqueue(/*force=*/true);
}

void ComputeContext::allowForEveryIndirectPipeline(bool tracesRays) {
    const bool grew = IndirectPipelineNeeds::of(device).with([&](const IndirectPipelineNeeds::Figures& figures) {
        if (tracesRays) {
            rayPayload_.merge(figures.computePayload);
        }
        return pass_.spill.config.mergeFrom(figures.compute.config);
    });
    if (grew) {
        bindComputeUSCSpillBuffer();
        telemetryUsage.set(Usage::ComputeSpill);
    }
}

/// Comes after the driver's own kernels, behind which the encoder's pipeline has bound the table that serves it.
void ComputeContext::bindEmulationTableOfEveryKernel() {
    if (rayPayload_.hasPayloads() && IndirectPipelineNeeds::of(device).ifbEmulationInUse) {
        bindEmulationTable(RaytracingConstantsCommon::kAllEmulatedGroups);
    }
}

void ComputeContext::listInheritedBuffers(const ArgumentMask& written) {
    for (uint32_t slot = 0; slot < std::tuple_size_v<InheritedBuffers>; ++slot) {
        bindings_.bindBufferResource(slot, written.test(slot), NullResources::Skip);
    }
}

/// Returns the list that the pass must call.
GpuAddress ComputeContext::encodeExecutionKernels(const ZQVQ7TFamilyIndirectCommandBuffer& buffer,
                                                  const ExecutionRange& range) {
    const ComputePipeline& rangeKernel = getComputeRangeExecutionShader(device);
    const uint32_t maxThreads = rangeKernel.variant().max_total_threads_per_threadgroup;
    const bool inheritsPipeline = buffer.flags().inheritsPipeline();
    indirectExecution_.openRangeStream();
    indirectExecution_.addExecution({&buffer, range, inheritsPipeline ? pipeline_ : nullptr});

    const auto record = pools.allocate<ComputeExecutionRecord>(Pool::Arguments, sizeof(ComputeExecutionRecord),
                                                               ComputeExecutionRecord::kAlignment);
    *record.cpu = {};
    record->inheritsPipeline = inheritsPipeline;
    record->pipelineState = inheritsPipeline ? pipeline_->pipeline_state_gpu_address : 0;
    record->maxRangeKernelThreads = narrow<uint16_t>(maxThreads);
    bindAddress(kComputeSlotExecutionRecord, record.gpu, dataBufferResource());
    bindAddress(kComputeSlotIndirectCommands, buffer.programAddress(), &buffer);

    const auto run = [this](const ComputePipeline& kernel, uint32_t threads, uint32_t width, Pool stream) {
        const DriverKernelScope scope(*this, kernel);
        executeKernelThreadsInternal({threads, 1, 1}, {width, 1, 1}, stream);
    };
    if (const auto* commands = std::get_if<CommandIndexRange>(&range)) {
        record->commands = *commands;
        const uint32_t count = commands->last - commands->first + 1;
        run(rangeKernel, count, std::min({count, maxThreads, kSimdWidth}), Pool::IndirectRangeStream);
        return buffer.buffer().gpuAddress() + buffer.computeLayout().entries.offsetOf(commands->first);
    }

    std::array<uint32_t, 3> stub;
    *CDM::writeCall(stub.data(), 0) = CDM::kReturnWord;
    record->range = std::get<GpuAddress>(range);
    const GpuAddress callStub = record->callStub = pools.put(Pool::ComputeState, stub, alignof(uint32_t));
    const GpuAddress sizes = record->rangeKernelSizes =
        pools.put(Pool::ComputeState, std::array<CDM::Extent, 2>{{{0, 1, 1}, {0, 1, 1}}}, kInheritedRecordAlignment);
    const BufferPosition rangeKernelSizes{sizes, dataBufferResource(/*alternatePool=*/true)};

    indirectExecution_.openPatchStream();
    run(getComputePatchExecutionShader(device), 1, 1, Pool::IndirectPatchStream);
    executeKernelThreadsIndirectWithPipelineInternal(rangeKernel, rangeKernelSizes, Pool::IndirectRangeStream);
    return callStub;
}

/// Returns the program that shows the commands what the encoder has bound.
GpuAddress ComputeContext::emitInheritedState(const ZQVQ7TFamilyIndirectCommandBuffer& buffer) {
    const auto put = [this](const auto& value) { return pools.put(Pool::Arguments, value, kInheritedRecordAlignment); };
    const auto driverBuffers = bindings_.driverBuffers();
    constexpr size_t kInheritedDriverSlots = kComputeSlotGrid - kComputeSlotFirstDriver;

    ABIBufferAddresses addresses;
    if (buffer.flags().inheritsBuffers() && bindings_.hasUserTable()) {
        const std::span<const GpuAddress> bound = bindings_.userBuffers();
        const std::span<const uint32_t> strides = bindings_.attributeStrides();
        // What an argument table lacks reads as 0.
        InheritedBuffers buffers{};
        std::copy_n(bound.begin(), std::min<size_t>(bound.size(), kComputeSlotFirstDriver), buffers.begin());
        std::copy_n(driverBuffers.begin(), kInheritedDriverSlots, buffers.begin() + kComputeSlotFirstDriver);
        addresses.bufferTable = put(buffers);
        if (!strides.empty()) {
            std::array<uint32_t, kComputeSlotFirstDriver> inherited{};
            std::copy_n(strides.begin(), std::min(strides.size(), inherited.size()), inherited.begin());
            addresses.attributeStrides = put(inherited);
        }
    }

    GpuAddress continuation = kNoContinuation;
    if (buffer.flags().inheritsPipeline()) {
        continuation = pipeline_->variant().esl_state.indirectProgramAddress();
        addresses.pipelineResources = put(IndirectPipelineResources{
            arguments_.buffers.gpu(kComputeSlotGlobalOffsetTable), arguments_.buffers.gpu(kComputeSlotConstructorTable),
            arguments_.buffers.gpu(kComputeSlotScsConfigTable)});
    }

    const auto snapshot = pools.allocate<InheritedDriverArguments>(Pool::Arguments, sizeof(InheritedDriverArguments),
                                                                   kInheritedRecordAlignment);
    std::ranges::copy(driverBuffers.subspan(kInheritedDriverSlots), snapshot->buffers.begin());
    snapshot->table = arguments_;
    addresses.inheritedArguments = snapshot.gpu;

    const auto program = pools.allocate(Pool::StateLoad, kInheritedStateLoadBytes, kStateLoadAlignment);
    IndirectExecutionCommonGen4::emitABIStateLoadProgram(IndirectExecutionCommonGen4::ABI::Plain, program.cpu,
                                                         addresses, nullptr, continuation);
    return program.gpu;
}

void ComputeContext::finishIndirectExecution() {
    if (indirectExecution_.isOpen()) [[unlikely]] {
        indirectExecution_.patchCDMControlStreamAndReset();
        endRunOfDispatches();
    }
}

}  // namespace ZQV
