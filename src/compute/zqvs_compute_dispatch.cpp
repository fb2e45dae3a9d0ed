// Encodes dispatches: for each, an argument block, a state-load program and the words that launch it.
#include "compute/zqvs_compute_context.h"
#include "compute/zqvs_threadgroup_size.h"
#include "hardware/shader/zqvs_dispatch_checks.h"
#include "programs/driver/zqvs_driver_pipelines.h"
#include "programs/driver/zqvs_emulation_table.h"
#include "programs/function_tables/zqvs_function_table_set.h"

#include <cinttypes>

namespace ZQV {
namespace {

using CDM::DispatchKind;

// Codes for traceEvent(): the first goes with the low words of a kernel's buffer masks, the second
// with its stack size in bytes.
enum DispatchTraceCode : uint32_t { kTraceDispatchArguments = 0x102, kTraceDispatchSpill = 0x103 };

// Slices are cut along the second axis only; the first and third axes stay whole in each slice.
constexpr uint32_t kRowsPerSlice = 64;
constexpr CDM::Extent kOneThread{1, 1, 1};

// The products are 32 bits wide and unchecked, so the grid has to pass canCount() before a user's
// dispatch gets here.
constexpr CDM::Extent threadsOf(const CDM::Extent& threadgroups, const CDM::Extent& threadgroup) {
    return {threadgroups[0] * threadgroup[0], threadgroups[1] * threadgroup[1], threadgroups[2] * threadgroup[2]};
}

/// Whether the number of threads along each axis fits in 32 bits. If not, reports an error. Call canDispatch() first.
bool canCount(const NYQSize& grid, const NYQSize& threadgroup) {
    // Because the limit is a power of two, the OR of the extents is below it exactly when each
    // extent is. One comparison thus settles ordinary grids, and checkGrid() runs only for those
    // with an axis of 1048576 or more.
    constexpr uint64_t kSmall = 1 << 20;
    return (grid.width | grid.height | grid.depth) < kSmall || checkGrid(grid, threadgroup, "A dispatch");
}

/// Copies word by word: a wider load would stall if the extent's words have only just been stored.
GpuAddress putExtent(DataBuffer& records, CDM::Extent extent) {
    // Takes space without reserving it, so the caller must have reserved room for each extent it
    // puts, as bindDispatchSizes() does for two.
    const PoolRecord<> record = records.take(sizeof extent);
#pragma GCC unroll 3
    for (size_t axis = 0; axis < extent.size(); ++axis) {
        storeUnaligned(record.cpu + axis * sizeof(uint32_t), uint32_t{extent[axis]});
    }
    return record.gpu;
}

// Without `any_threadgroup_size`, a threadgroup must fill whole SIMD groups. If kSimdWidth were
// 32, 8 x 8 x 1 = 64 threads would pass and 5 x 5 x 1 = 25 would not. IndirectThreads is let
// through, since the GPU chooses that threadgroup's size.
bool canRun(const ComputeProgramVariant& variant, const CDM::Launch& launch) {
    return variant.any_threadgroup_size || launch.kind == DispatchKind::IndirectThreads ||
           volumeOf(launch.threadsPerThreadgroup) % kSimdWidth == 0;
}

}  // namespace

// Without a pipeline the limit is 0, and no unsigned value is below 0, so each size fails. A
// result of true therefore also proves that `pipeline_` can be dereferenced.
bool ComputeContext::fitsPipeline(const NYQSize& size) const {
    const uint64_t limit = pipeline_ ? pipeline_->max_wg_size : 0;
    // Subtracting 1 makes an extent of 0 fail the test, too. The product cannot overflow, since no extent exceeds
    // `limit`.
    return size.width - 1 < limit && size.height - 1 < limit && size.depth - 1 < limit &&
           size.width * size.height * size.depth <= limit;
}

// Needs a pipeline, so call it only after canDispatch() has succeeded. Kernels that use the
// dispatch information are left whole: that record points at the grid bound for the launch, which
// in a slice would be the slice's extent and not the whole grid's.
bool ComputeContext::cutsGridIntoSlices() const {
    return device.options.has(DeviceOption::computeSplitDispatch) &&
           !pipeline_->variant().esl_state.bufferUnion().test(kComputeSlotDispatchInformation);
}

// Unlike fitsPipeline(), which the internal entry points use to fail silently, this tells the user
// why the dispatch is dropped.
bool ComputeContext::canDispatch(const NYQSize& threadsPerThreadgroup) const {
    if (fitsPipeline(threadsPerThreadgroup)) [[likely]] {
        return true;
    }
    if (pipeline_) {
        sys::reportFailure("A dispatch with threadgroups of %" PRIu64 " x %" PRIu64 " x %" PRIu64
                           " threads has no effect: the pipeline allows 1 to %u",
                           threadsPerThreadgroup.width, threadsPerThreadgroup.height, threadsPerThreadgroup.depth,
                           pipeline_->max_wg_size);
    } else {
        sys::reportFailure("A dispatch without a pipeline has no effect");
    }
    return false;
}

bool ComputeContext::beginUserDispatch(const NYQSize& threadsPerThreadgroup) {
    commandTokens.beginUserCommand();
    if (!canDispatch(threadsPerThreadgroup)) [[unlikely]] {
        return false;
    }
    // Binds a default origin for dispatches that stay in one piece, such as those of
    // dispatchThreads(). dispatchSlices() replaces it before each slice.
    if (cutsGridIntoSlices()) [[unlikely]] {
        bindRecord(kComputeSlotDispatchOrigin, DispatchOriginRecord{}, alignof(DispatchOriginRecord));
    }
    // Noted only for dispatches that passed the check. When another encoder continues the pass,
    // continueWith() saves these stages, and eraseSeamUnlessNeeded() compares them with what the
    // next encoder's barriers wait for.
    barriers.stages.work |= kStageDispatch;
    return true;
}

// Hands the result through, so that callers can return it directly; the command is ended only if
// its launch was encoded.
bool ComputeContext::endUserDispatch(bool encoded) {
    if (encoded) {
        commandTokens.endUserCommand();
    }
    return encoded;
}

/// Flattened, so that the compiler can treat the dispatch's kind and stream as constants.
[[gnu::flatten]] bool ComputeContext::dispatchThreadgroups(const NYQSize& threadgroups,
                                                           const NYQSize& threadsPerThreadgroup) {
    // The order matters: canCount() expects a threadgroup that canDispatch(), called by
    // beginUserDispatch(), has already accepted.
    if (!beginUserDispatch(threadsPerThreadgroup) || !canCount(threadgroups, threadsPerThreadgroup)) {
        return false;
    }
    if (cutsGridIntoSlices()) [[unlikely]] {
        return endUserDispatch(dispatchSlices(threadgroups, threadsPerThreadgroup));
    }
    const Dispatch dispatch{DispatchKind::Threadgroups, toExtent(threadsPerThreadgroup), toExtent(threadgroups)};
    return endUserDispatch(performEnqueueKernel(Pool::ComputeStream, dispatch) != nullptr);
}

// Encodes one launch per 64 rows of threadgroups. A grid of 10 x 150 x 1 becomes slices that start
// at rows 0, 64 and 128 and are 64, 64 and 22 rows high. A grid without rows encodes nothing and
// succeeds. If a slice fails, the rest are skipped, but the earlier ones stay encoded.
[[gnu::noinline]] bool ComputeContext::dispatchSlices(const NYQSize& threadgroups,
                                                      const NYQSize& threadsPerThreadgroup) {
    const CDM::Extent grid = toExtent(threadgroups);
    const CDM::Extent group = toExtent(threadsPerThreadgroup);
    // The counter has 64 bits because adding 64 could wrap a 32-bit one when the grid has close to
    // 2^32 rows, and the loop would not end.
    for (uint64_t row = 0; row < grid[1]; row += kRowsPerSlice) {
        const CDM::Extent first{0, narrow<uint32_t>(row), 0};
        // Each launch knows only its slice, so this record supplies the position in the whole
        // grid, in threadgroups and in threads. With threadgroups of 8 x 8 x 1, the slice at row
        // 64 starts at thread {0, 512, 0}.
        bindRecord(kComputeSlotDispatchOrigin,
                   DispatchOriginRecord{first, grid, threadsOf(first, group), threadsOf(grid, group), 1},
                   alignof(DispatchOriginRecord));
        const NYQSize slice{grid[0], std::min<uint64_t>(grid[1] - row, kRowsPerSlice), grid[2]};
        if (!executeKernelCommonImpl(threadsPerThreadgroup, slice)) {
            return false;
        }
    }
    return true;
}

// The grid already counts threads, so canCount() gets a threadgroup of one thread to multiply by.
[[gnu::flatten]] bool ComputeContext::dispatchThreads(const NYQSize& threads, const NYQSize& threadsPerThreadgroup) {
    return beginUserDispatch(threadsPerThreadgroup) && canCount(threads, {1, 1, 1}) &&
           endUserDispatch(executeKernelThreadsInternal(threads, threadsPerThreadgroup) != nullptr);
}

// Returns null if the threadgroup does not fit or the launch is dropped, otherwise the launch's
// words.
uint32_t* ComputeContext::executeKernelCommonImpl(const NYQSize& threadsPerThreadgroup, const NYQSize& threadgroups) {
    if (!fitsPipeline(threadsPerThreadgroup)) {
        return nullptr;
    }
    return performEnqueueKernel(Pool::ComputeStream,
                                {DispatchKind::Threadgroups, toExtent(threadsPerThreadgroup), toExtent(threadgroups)});
}

// The caller picks the stream. performEnqueueKernel() adds the barrier of a serial pass only in
// Pool::ComputeStream, so work in another stream has to be ordered by other means.
uint32_t* ComputeContext::executeKernelThreadsInternal(const NYQSize& threads, const NYQSize& threadsPerThreadgroup,
                                                       Pool stream) {
    if (!fitsPipeline(threadsPerThreadgroup)) {
        return nullptr;
    }
    return performEnqueueKernel(stream, {DispatchKind::Threads, toExtent(threadsPerThreadgroup), toExtent(threads)});
}

void ComputeContext::issueProgressMarkerDispatch(uint64_t traceID, uint64_t markerID) {
    pools.initialized(Pool::ProgressMarkers);
    const auto marker = pools.allocate<uint8_t>(Pool::ProgressMarkers);
    *marker.cpu = 0;
    commandBuffer.progressMarkers.push_back({marker.cpu, markerID, traceID});

    // Closes an open section first. Otherwise encodeBarrier() would only add a barrier to the
    // section's schedule instead of writing its word into the pass's own stream.
    leaveSection();
    const DriverKernelScope scope(*this, createComputeProgressMarkerDriverShaderIfNeeded(device));
    bindAddress(kComputeSlotProgressMarker, marker.gpu, pools[Pool::ProgressMarkers].resource);
    // The barriers on both sides keep the marker from being written before earlier work ends or
    // after later work starts. A serial pass needs neither, since performEnqueueKernel() puts a
    // barrier behind each launch in the compute stream.
    if (isConcurrent()) {
        encodeBarrier();
    }
    executeKernelCommonImpl({1, 1, 1}, {1, 1, 1});
    if (isConcurrent()) {
        encodeBarrier();
    }
}

/// Flattened into one body, so that the launch stays in registers. Rare steps are `noinline`.
[[gnu::flatten]] uint32_t* ComputeContext::performEnqueueKernel(Pool stream, const Dispatch& dispatch) {
    const ComputeProgramVariant& variant = pipeline_->variant();
    const ProgramView& view = variant.view();
    CDM::Launch launch = planLaunch(dispatch, view);
    // Tests the planned threadgroup, which planLaunch() may have changed, and not the one that was
    // asked for. A refusal here comes before anything is bound or reserved for the launch.
    if (!canRun(variant, launch)) [[unlikely]] {
        sys::reportFailure(
            "A dispatch of this kernel has no effect unless its threadgroups are multiples of %u threads", kSimdWidth);
        return nullptr;
    }

    // The order counts. sizeLocalMemory() reads the thread count in `arguments_.dispatch`, which
    // bindDispatchSizes() brings up to date, and it may bind a larger spill buffer.
    // bindDirtyResources() therefore comes last.
    withRoomInList([&] {
        if (capture()) [[unlikely]] {
            duplicateShaderAddresses();
        }
        bindDispatchSizes(dispatch, launch);
        prepareForEnqueue();
        // The hooks of control flow and continueWith() set `enqueuedPipeline` to null, which
        // forces a new binding here even if the pipeline is the same.
        if (pass_.enqueuedPipeline != pipeline_) {
            bindPipelineToCommand();
        }
        sizeLocalMemory(view, launch);
        bindDirtyResources();
    });
    // resizeLocalMemory() gives up on such a size and leaves `transform_` as an earlier launch set
    // it, so nothing may be emitted from here on. The oversized value stays in `localMemory_`; a
    // later dispatch that fits differs from it and computes `transform_` anew.
    if (localMemory_->threadgroupBytes > SpecLM::kMaxLocalMemory) [[unlikely]] {
        sys::reportFailure("A dispatch with %u bytes of threadgroup memory has no effect: there are %u",
                           localMemory_->threadgroupBytes, SpecLM::kMaxLocalMemory);
        return nullptr;
    }
    // emitStateLoad() takes its records without reserving them, so this has to come first.
    reserveEnqueueDatabufferSpace(stream, view,
                                  isIndirect(launch.kind) ? CDM::LaunchForm::IndirectGrid : CDM::LaunchForm::Direct);
    if (writesCompressedTextures()) {
        requireFlush();
    }
    pass_.record->indirectExecutionCount = indirectBatch_.executionCount();
    pass_.record->indirectExecutionAddress = indirectBatch_.rangeEntry();

    // The launch needs the program's GPU address, which exists only once the program has its place
    // in the pool.
    launch.stateLoadProgram = emitStateLoad(variant, view, bindings_.sections(), transform_);
    uint32_t* words = emitLaunch(stream, variant.launchTemplate, launch);
    if (TravikTraceEnabled() && variant.report_compiled_event) [[unlikely]] {
        traceEvent(kTraceDispatchArguments, variant.esl_state.bufferUnion().low, variant.writtenBuffers.low);
    }
    // This barrier is what makes a serial pass run its dispatches in order. In a concurrent pass,
    // order comes only from barriers that are encoded explicitly.
    if (!isConcurrent() && stream == Pool::ComputeStream) {
        encodeLastingBarrier();
    }
    if (capture()) [[unlikely]] {
        capture()->appendProgramAddressTables(*pipeline_);
    }
    return words;
}

/// Gives this dispatch intersection programs at addresses of its own, by which a profiler tells dispatches apart.
[[gnu::noinline]] void ComputeContext::duplicateShaderAddresses() {
    // Kernels that run inside a driver scope keep the shared tables. The code below dereferences
    // capture(), so call this only while a capture is active.
    if (!clonesIntersectionTables_ || driverScopeDepth_ != 0) {
        return;
    }
    const Ref<ClonedFunctionTables> clones =
        pipeline_->function_tables->cloneIFTs(device, &capture()->tracker, &storage.driverObjects, &resourceList);
    devicePools_.substituteIntersectionTables(clones->heap());
}

// Threadgroup memory, whether the kernel's own or bound as a buffer, is shared by the threads of
// one threadgroup. Regrouping the threads would change who shares it, so a kernel with any such
// memory keeps its size.
bool ComputeContext::canResizeThreadgroup(const ProgramView& view) const {
    const ComputeProgramVariant& variant = pipeline_->variant();
    return variant.allows_direct_threadgroup_size_optimization && !pipeline_->loader_runtime_state.reads_tgsrs &&
           variant.threadgroupBytes() == 0 && view.threadgroupBuffers.empty();
}

// The grid is turned into threads only for a dispatch in threadgroups: 4 x 2 x 1 threadgroups of 8
// x 8 x 1 give 32 x 16 x 1 threads.
CDM::Launch ComputeContext::planLaunch(const Dispatch& dispatch, const ProgramView& view) const {
    CDM::Launch launch{.kind = dispatch.kind,
                       .distribution = distribution,
                       .threadsPerGrid = dispatch.kind == DispatchKind::Threadgroups
                                             ? threadsOf(dispatch.grid, dispatch.threadsPerThreadgroup)
                                             : dispatch.grid,
                       .indirectAddress = dispatch.indirect.address,
                       .threadsPerThreadgroup = dispatch.threadsPerThreadgroup};
    // The kind becomes Threads because the grid need not be a whole number of the new
    // threadgroups; the number of threads stays the same. Indirect launches are left alone, as
    // their grid is not known here.
    if (!isIndirect(launch.kind) && canResizeThreadgroup(view)) {
        const ThreadgroupLimits limits{narrow<uint16_t>(pipeline_->max_wg_size),
                                       ComputeProgramVariant::group_memory_reservation};
        launch.kind = DispatchKind::Threads;
        launch.threadsPerThreadgroup =
            directTGSizeOptimization(launch.threadsPerThreadgroup, launch.threadsPerGrid, limits);
    }
    return launch;
}

// The bound buffers describe the dispatch as it was asked for, while `arguments_.dispatch` takes
// its thread counts from the planned launch, whose threadgroup may differ.
void ComputeContext::bindDispatchSizes(const Dispatch& dispatch, const CDM::Launch& launch) {
    const bool inThreadgroups =
        dispatch.kind == DispatchKind::Threadgroups || dispatch.kind == DispatchKind::IndirectThreadgroups;
    // Reserves both extents at once, the most that one dispatch puts here.
    DataBuffer& records = pools.reserve(Pool::Arguments, 2 * sizeof(CDM::Extent));
    if (isIndirect(dispatch.kind)) {
        bindAddress(kComputeSlotGrid, dispatch.indirect.address, dispatch.indirect.resource);
        listIndirectArguments(dispatch.indirect.resource);
    } else {
        bindAddress(kComputeSlotGrid, putExtent(records, dispatch.grid), records.resource);
    }
    // For a grid in threads this slot holds 1 x 1 x 1, so that the grid times this size is the
    // number of threads in both cases: {4, 2, 1} times {8, 8, 1}, or {32, 16, 1} times {1, 1, 1}.
    const GpuAddress threadgroup =
        inThreadgroups ? putExtent(records, dispatch.threadsPerThreadgroup) : putExtent(records, kOneThread);
    bindAddress(kComputeSlotThreadgroupSize, threadgroup, records.resource);

    arguments_.dispatch.threadgroupsPerGrid = inThreadgroups ? dispatch.grid : CDM::Extent{};
    arguments_.dispatch.threadsPerGrid = launch.threadsPerGrid;
    if (!sameExtent(arguments_.dispatch.threadsPerThreadgroup, launch.threadsPerThreadgroup)) {
        arguments_.dispatch.setThreadgroup(launch.threadsPerThreadgroup);
    }
    // Has to follow the bindings above, because the record copies the addresses that the slots
    // hold at this moment.
    if (pipeline_->variant().esl_state.bufferUnion().test(kComputeSlotDispatchInformation)) [[unlikely]] {
        bindRecord(kComputeSlotDispatchInformation,
                   DispatchInformationRecord{arguments_.buffers.gpu(kComputeSlotIndirectCommand),
                                             arguments_.buffers.gpu(kComputeSlotGrid),
                                             arguments_.buffers.gpu(kComputeSlotThreadgroupSize),
                                             arguments_.buffers.gpu(kComputeSlotStageInRegion)});
    }
}

// Lays out the kernel's own threadgroup memory first, then the bound buffers in the view's order,
// then the spill. With 256 bytes of its own and buffers of 64 and 32 bytes, the offsets are 256
// and 320, each combined with the flag, and the spill starts from 352.
void ComputeContext::sizeLocalMemory(const ProgramView& view, const CDM::Launch& launch) {
    const ComputeProgramVariant& variant = pipeline_->variant();
    uint32_t bytes = variant.threadgroupBytes();
    for (const uint32_t index : view.threadgroupBuffers) {
        arguments_.threadgroupOffsets[index] = bytes | kThreadgroupOffsetFlag;
        bytes += arguments_.threadgroupLengths[index];
    }
    // The limit caps only the spill's share. If M is kMaxLocalMemory, M - 100 bytes with a spill
    // of 300 give M, but M + 50 bytes stay M + 50, so that performEnqueueKernel() still drops the
    // dispatch.
    if (launch.kind == DispatchKind::IndirectThreads) [[unlikely]] {
        // The GPU chooses the threadgroup's size, so this reserves memory for the largest that the kernel supports.
        bytes = std::max(bytes,
                         std::min(bytes + pipeline_->localSpillBytes(pipeline_->max_wg_size), SpecLM::kMaxLocalMemory));
    } else {
        bytes += pipeline_->localSpillBytes(arguments_.dispatch.totalThreads);
    }

    // An empty grid in a direct dispatch also counts as 0 threads.
    const uint32_t threads = isEmpty(launch.threadsPerGrid) ? 0 : arguments_.dispatch.totalThreads;
    if (localMemory_ != LocalMemory{bytes, threads, imageblockSize_}) [[unlikely]] {
        resizeLocalMemory(bytes, threads);
    }
}

/// `threads` is 0 when only the GPU knows the grid.
[[gnu::noinline]] void ComputeContext::resizeLocalMemory(uint32_t bytes, uint32_t threads) {
    // Stored before the size is checked, because the caller reads the size from here to decide
    // whether to drop the dispatch.
    localMemory_ = {bytes, threads, imageblockSize_};
    if (bytes > SpecLM::kMaxLocalMemory) {
        return;  // The caller drops the dispatch and reports an error.
    }

    const ComputeProgramVariant& variant = pipeline_->variant();
    const auto [width, height, depth] = imageblockSize_;
    arguments_.threadgroupMemoryBytes = bytes;
    // A depth of 0 counts as one layer.
    arguments_.imageblockBytes = narrow<uint32_t>(pipeline_->imageblockBytes(width, height) * std::max(depth, 1u));
    checkSpill({bytes, arguments_.imageblockBytes, threads});

    SpecLM memory;
    memory.setLocalMemory(bytes);
    // The size per thread is passed in units of 4 bytes, rounded up: 10 bytes become 3 units.
    memory.setImageBlock(divideRoundingUp(variant.imageblock_bytes_per_thread, 4), depth, width, height);
    transform_ = {
        ShaderAllocation::fromBytes(pipeline_->stackBytes(), pipeline_->loader_runtime_state.total_ipr_buffer_bytes),
        memory.encode()};
}

// The spill configuration belongs to the pass and gathers the needs of all its dispatches, so the
// buffer is bound again only when one of them raises it. The results are joined with `|=`, which
// lets each merge run even if an earlier one has already grown the configuration.
void ComputeContext::checkSpill(const SpillThreadgroup& group) {
    bool grew = pass_.spill.checkSpillParamsForCompute(pipeline_->spillBytes(), group);
    if (pipeline_->intersectionSpill) {
        grew |= pass_.spill.config.mergeFrom(*pipeline_->intersectionSpill);
    }
    if (emulationTable_) [[unlikely]] {
        grew |= pass_.spill.config.mergeFrom(emulationTable_->spill);
    }
    if (grew) {
        bindComputeUSCSpillBuffer();
        telemetryUsage.set(Usage::ComputeSpill);
    }
    if (const uint32_t stackBytes = pipeline_->stackBytes()) {
        traceEvent(kTraceDispatchSpill, stackBytes);
    }
}

void ComputeContext::reserveEnqueueDatabufferSpace(Pool stream, const ProgramView& view, CDM::LaunchForm form) {
    // Aligning a block can skip up to the alignment less 1 byte, so that much is added. With an
    // alignment of 64, a block of 100 bytes would reserve 163.
    pools.reserve(argumentPool_, view.argumentBytes() + ArgumentLayout::kAlignment - 1);
    pools.reserve(Pool::StateLoad, view.programBytes() + kStateLoadAlignment - 1);
    reserveLaunch(stream, form);
}

// Writes the argument block before the program, since the program is given the block's GPU
// address. Both are filled through their CPU addresses, and only the program's GPU address is
// returned, for the launch to refer to.
GpuAddress ComputeContext::emitStateLoad(const ProgramVariant& variant, const ProgramView& view,
                                         const ArgumentSections& sections, const LdShdrTransform& transform) {
    const PoolRecord<> block = pools[argumentPool_].take(view.argumentBytes(), ArgumentLayout::kAlignment);
    view.arguments.assemble(block.cpu, block.gpu, sections);

    const PoolRecord<> program = pools[Pool::StateLoad].take(view.programBytes(), kStateLoadAlignment);
    view.emitStateLoad(program.cpu, block.gpu, sections, transform);
    if (capture()) [[unlikely]] {
        capture()->tracker.record(
            {ProgramVariantType::Compute, program.gpu, {program.cpu, view.programBytes()}, variant.function_id});
    }
    return program.gpu;
}

}  // namespace ZQV
