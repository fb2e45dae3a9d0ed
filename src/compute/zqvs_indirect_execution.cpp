// Running a range of an indirect command buffer.
#include "compute/zqvs_compute_context.h"
#include "hardware/isa/zqvs_abi_state_load.h"
#include "indirect/zqva_indirect_command_buffer.h"
#include "programs/driver/zqvs_divide_table.h"
#include "programs/driver/zqvs_driver_intersection_table.h"
#include "programs/driver/zqvs_driver_pipelines.h"
#include "programs/driver/zqvs_emulation_table.h"
#include "programs/pipelines/zqvs_indirect_needs.h"

namespace ZQV {
namespace {

constexpr size_t kRangeKernelSizesAlignment = 32;
constexpr size_t kInheritedStateLoadBytes = 112;

}  // namespace

void ComputeContext::executeCommandsInBuffer(const NYQIndirectCommandBuffer& buffer,
                                             const IndirectExecutionRange& range) {
    const auto& commands = ZQVQ7TFamilyIndirectCommandBuffer::of(buffer);
    commandTokens.beginUserCommand();
    // Stays empty without a pipeline, which lets checkExecution() tell a missing pipeline from one
    // that lacks support.
    const auto support = pipeline_ ? std::optional(pipeline_->supports_indirect_command_buffers) : std::nullopt;
    if (checkExecution(commands, ZQVQ7TFamilyIndirectCommandBuffer::Type::Compute, support)) {
        barriers.stages.work |= kStageDispatch;
        // An empty range still counts as dispatch work for barriers, and its command tokens are
        // still closed below.
        if (!range.empty()) {
            executeCommandsInBufferCommon(commands, range);
        }
    }
    commandTokens.endUserCommand();
}

// Works in a fixed order: wait if this execution conflicts with an earlier one, list all
// resources, encode the kernels that prepare the commands, then write a state load and a call into
// the pass's stream. The kernels go to streams of their own, so the pass's stream receives only
// the state load and the call.
void ComputeContext::executeCommandsInBufferCommon(const ZQVQ7TFamilyIndirectCommandBuffer& buffer,
                                                   const IndirectExecutionRange& range) {
    const bool inheritsPipeline = buffer.flags().inheritsPipeline();
    const PreparedKernelCommands prepared(buffer, range, {inheritsPipeline ? pipeline_ : nullptr, range.first});
    leaveSection();
    if (indirectBatch_.excludes(prepared)) {
        waitForAllWork();  // This execution rewrites indirect commands that an earlier one may still read.
    }

    // Makes room in the resource list first, as the pass must not restart between preparing commands and running them.
    withRoomInList([&] {
        prepareForIndirectCommands(buffer);
        getComputeRangeExecutionShader(device).bindResources(resourceList);
        // A range that lies in GPU memory needs its buffer resident, and also the patch kernel
        // that reads it.
        if (range.inBuffer) {
            listIndirectArguments(range.inBuffer->resource);
            getComputePatchExecutionShader(device).bindResources(resourceList);
        }
    });
    // The execution must be registered and its kernels encoded in the same pass, so restarts stay
    // blocked until the callee's address is known.
    const GpuAddress callee = [&] {
        const RestartsBlocked blocked(*this);
        indirectBatch_.addExecution(prepared);
        return encodeExecutionKernels(buffer, range);
    }();

    if (!inheritsPipeline && buffer.supportsRayTracing()) {
        bindEmulationTableOfEveryKernel();
    }
    // Copies the arguments as they are bound now, so it must follow every bind above, including
    // the emulation table's.
    const GpuAddress stateLoad = emitInheritedState(buffer);
    // Room for both parts is reserved at once. The state load is written first, because the called
    // commands depend on what it sets up.
    DataBuffer& stream = reserveStream(CDM::kStateLoadLaunchBytes + CDM::kJumpBytes);
    stream.advanceTo(CDM::writeCall(CDM::writeStateLoadLaunch(stream.words(), stateLoad), callee));
    ++commandTokens.running;

    // Commands that set their own pipelines might store to textures, so only an inherited pipeline
    // without texture stores avoids the flush.
    if (mayWriteCompressedHandles() && (!inheritsPipeline || pipeline_->loader_runtime_state.has_texture_stores)) {
        requireFlush();
    }
    // In a serial pass, later work must wait for these commands. A concurrent pass gets no barrier
    // here.
    if (!isConcurrent()) {
        encodeLastingBarrier();
    }
}

/// Makes resident and binds all that the commands may use, since the driver does not know what they do.
void ComputeContext::prepareForIndirectCommands(const ZQVQ7TFamilyIndirectCommandBuffer& buffer) {
    // The exchange sets the flag and returns its old value, so the pools are forgotten only by the
    // first execution that finds it unset.
    if (!std::exchange(pass_.listsDevicePools, true)) {
        devicePools_.forgetPools();
    }
    devicePools_.restoreIntersectionTables();
    // Written as well as read, because the range kernel rewrites commands in the buffer before the
    // pass runs them.
    addResource(buffer, kUsageReadWrite);
    trackForSeam(buffer, kUsageReadWrite);

    const bool inheritsPipeline = buffer.flags().inheritsPipeline();
    // An inherited pipeline is known, so its own resources and spill needs suffice. Otherwise the
    // needs of all indirect pipelines on the device must be covered.
    if (inheritsPipeline) {
        pipeline_->bindResources(resourceList);
        checkSpill(pipeline_->indirectThreadgroupBound());
    } else {
        allowForEveryIndirectPipeline(buffer.supportsRayTracing());
    }
    if (buffer.flags().inheritsBuffers() && encoding() == CommandEncoding::Classic) {
        // The written slots come from the inherited pipeline, or else from the figures gathered
        // for all kernels that indirect commands may use.
        listInheritedBuffers(inheritsPipeline ? pipeline_->variant().writtenBuffers
                                              : IndirectPipelineNeeds::of(device).with([](const auto& figures) {
                                                    return figures.buffersWrittenByKernels;
                                                }));
    }
    // Skipped if the device has no such buffer, or if an inherited pipeline is known not to use
    // it.
    if (const ZQVBuffer* divideBuffer = fastIntegerDivideBuffer(device);
        divideBuffer && (!inheritsPipeline || pipeline_->variant().usesFastIntegerDivide())) {
        bindFastDivideBuffer();
        listWithoutHolding(*divideBuffer, kUsageDriver);
    }
    if (rayPayload_.hasPayloads()) {
        listDriverIntersectionTable(*this);
    }
    prepareForEnqueue();
}

void ComputeContext::allowForEveryIndirectPipeline(bool tracesRays) {
    // Merges the device-wide figures into the pass inside with(), and carries out only whether the
    // spill configuration grew.
    const bool grew = IndirectPipelineNeeds::of(device).with([&](const IndirectPipelineNeeds::Figures& figures) {
        if (tracesRays) {
            rayPayload_.merge(figures.computePayload);
        }
        return pass_.spill.config.mergeFrom(figures.compute.config);
    });
    // If nothing grew, the spill buffer bound earlier is still large enough.
    if (grew) {
        bindComputeUSCSpillBuffer();
        telemetryUsage.set(Usage::ComputeSpill);
    }
}

/// Binds all programs that emulate intersection function buffers, since indirect commands may set any compute pipeline.
/// Encode the driver's own kernels before this call, since encoding them undoes the binding.
void ComputeContext::bindEmulationTableOfEveryKernel() {
    // The payloads include those merged by allowForEveryIndirectPipeline(), so that call has to
    // come first.
    if (rayPayload_.hasPayloads() && IndirectPipelineNeeds::of(device).ifbEmulationInUse) {
        bindEmulationTable(RaytracingConstantsCommon::kAllEmulatedGroups);
    }
}

// Covers only the slots below the driver's own bind points, and skips empty ones. With buffers in
// slots 0 and 2 and only bit 2 set in `written`, slot 0 is listed as read and slot 2 as written.
void ComputeContext::listInheritedBuffers(const ArgumentMask& written) {
    for (uint32_t slot = 0; slot < kFirstDriverBindPoint; ++slot) {
        bindings_.bindBufferResource(slot, written.test(slot), NullResources::Skip);
    }
}

/// Encodes the kernels that prepare the indirect commands. Returns the address that the pass must call to run the
/// indirect commands.
GpuAddress ComputeContext::encodeExecutionKernels(const ZQVQ7TFamilyIndirectCommandBuffer& buffer,
                                                  const IndirectExecutionRange& range) {
    // A range known to the CPU needs one kernel, and the pass can call the commands directly. A
    // range in GPU memory needs a patch kernel first, which supplies the range kernel's sizes and
    // the target of a small call stub.
    const ComputePipeline& rangeKernel = getComputeRangeExecutionShader(device);
    const uint32_t maxThreads = rangeKernel.variant().max_total_threads_per_threadgroup;
    const bool inheritsPipeline = buffer.flags().inheritsPipeline();
    indirectBatch_.openRangeStream();

    const auto record = pools.allocate<ComputeExecutionRecord>(Pool::Arguments, sizeof(ComputeExecutionRecord),
                                                               ComputeExecutionRecord::kAlignment);
    *record.cpu = {};
    // The record starts zeroed, so fields that only the other kind of range uses stay 0.
    record->inheritsPipeline = inheritsPipeline;
    record->pipelineState = inheritsPipeline ? pipeline_->pipeline_state_gpu_address : 0;
    record->maxRangeKernelThreads = narrow<uint16_t>(maxThreads);
    // Bound once for both kernels, since each finds the record and the commands through these
    // slots.
    bindAddress(kComputeSlotExecutionRecord, record.gpu, dataBufferResource());
    bindAddress(kComputeSlotIndirectCommands, buffer.programAddress(), &buffer);

    const auto run = [this](const ComputePipeline& kernel, uint32_t threads, uint32_t width, Pool stream) {
        const DriverKernelScope scope(*this, kernel);
        executeKernelThreadsInternal({threads, 1, 1}, {width, 1, 1}, stream);
    };
    if (!range.inBuffer) {
        record->firstCommand = range.first;
        record->lastCommand = range.last();
        // Runs one thread per command. The threadgroup width is the smallest of the three limits:
        // if kSimdWidth is 32 and the kernel allows more, 10 commands give a width of 10, and 100
        // commands give 32.
        run(rangeKernel, range.count, std::min({range.count, maxThreads, kSimdWidth}), Pool::IndirectRangeStream);
        // Skips the entries before the range, so the call enters at its first command.
        return buffer.programAddress() + buffer.computeLayout().entries.offsetOf(range.first);
    }

    // The stub is a call without a target yet, followed by a return word that leads back to the
    // pass.
    std::array<uint32_t, 3> stub;
    *CDM::writeCall(stub.data(), 0) = CDM::kReturnWord;
    record->range = range.inBuffer->address;
    const GpuAddress callStub = record->callStub = pools.put(Pool::ComputeState, stub, alignof(uint32_t));
    // Both extents start with a width of 0. The record passes their address on, so that the real
    // sizes can be written before the range kernel's launch reads them.
    const GpuAddress sizes = record->rangeKernelSizes =
        pools.put(Pool::ComputeState, std::array<CDM::Extent, 2>{{{0, 1, 1}, {0, 1, 1}}}, kRangeKernelSizesAlignment);
    // Built before anything else is allocated from this pool, so that the resource is the one that
    // holds `sizes`.
    const BufferPosition rangeKernelSizes{sizes, dataBufferResource(Pool::ComputeState)};

    indirectBatch_.openPatchStream();
    // A single thread handles the whole range. It must finish before the range kernel below, whose
    // launch takes its sizes from memory.
    run(getComputePatchExecutionShader(device), 1, 1, Pool::IndirectPatchStream);
    executeKernelThreadsIndirectWithPipelineInternal(rangeKernel, rangeKernelSizes, Pool::IndirectRangeStream);
    // The CPU doesn't know the first command, so the pass calls the stub, which leads there.
    return callStub;
}

/// Returns a state-load program that gives indirect commands what the encoder has bound.
GpuAddress ComputeContext::emitInheritedState(const ZQVQ7TFamilyIndirectCommandBuffer& buffer) {
    // Stays in place if the commands set their own pipelines. An inherited pipeline instead
    // continues with its own indirect state program, and needs the driver buffers that belong to
    // it.
    GpuAddress continuation = kNoContinuation;
    InheritedParts parts{.buffers = buffer.flags().inheritsBuffers(), .attributeStrides = true};
    if (buffer.flags().inheritsPipeline()) {
        continuation = pipeline_->variant().esl_state.indirectProgramAddress();
        parts.pipelineResources = {bindings_.driverBuffer(kComputeSlotGlobalOffsetTable),
                                   bindings_.driverBuffer(kComputeSlotConstructorTable),
                                   bindings_.driverBuffer(kComputeSlotScsConfigTable)};
    }
    // The commands get a copy of the arguments, so binds made later in the encoder don't change
    // what they see. The space is reserved by a size computed from the whole argument block.
    const ABIBufferAddresses addresses =
        copyInheritedArguments(bindings_, std::as_bytes(std::span(&arguments_, 1)), parts,
                               pools.reserve(Pool::Arguments, inheritedArgumentBytes(sizeof arguments_)));
    const auto program = pools.allocate(Pool::StateLoad, kInheritedStateLoadBytes, kStateLoadAlignment);
    // Ties the parts together: the program loads the copied arguments, and then goes on to the
    // continuation if there is one.
    IndirectExecutionCommonGen4::emitABIStateLoadProgram(IndirectExecutionCommonGen4::ABI::Plain, program.cpu,
                                                         addresses, nullptr, continuation);
    return program.gpu;
}

}  // namespace ZQV
