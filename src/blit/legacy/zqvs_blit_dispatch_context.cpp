/*
 * Collects blits into one open command at a time and completes that command's record when the next
 * one begins or the encoder commits. A compute blit first goes through beginComputePassIfNeeded(),
 * which lists its resources, then emitComputeProgramVariantArguments(), which puts its tables into
 * pool memory and appends a launch to the control stream. Blits that draw enter through
 * beginCommand() and leave a pointer for their counter samples. computeRecord_ is set just while a
 * compute pass is open, and spill checks write through it. Fences gather in two lists until a
 * command ends, so commit() has to come last.
 */
#include "blit/legacy/zqvs_blit_dispatch_context.h"

#include "bindings/zqvs_driver_table_sizes.h"
#include "device/zqvs_device.h"
#include "hardware/zqvs_extent.h"
#include "platform/travik/commands/sync.h"
#include "programs/variants/zqvs_compute_variant.h"

namespace ZQV {
namespace {

// Launches hand these structs on as bare pointers without a size, so each must be at least as
// large as the table that the programs declare.
static_assert(sizeof(BlitComputeDriverTable) >= kBlitComputeTables.driverTableBytes);
static_assert(sizeof(BlitComputeArgumentTable) >= kBlitComputeTables.programTableBytes);

/// An upper bound for the resource-list entries that a blit and the end of its command need.
constexpr uint32_t kMostEntriesOfABlit = 40;

/// Encodes how much threadgroup memory and image block the launch needs, and sets `launch.driver.imageblockBytes`.
LdShdrTransform localMemoryOf(const BlitComputeProgramVariant& variant, BlitKernelLaunch& launch) {
    // Rounds up to whole words: 6 bytes per thread take 2 words.
    const uint32_t words = divideRoundingUp(variant.imageblock_bytes_per_thread, 4u);
    // Both sides of the image block become powers of two. A block of 3 x 5 counts as 4 x 8, so
    // with 2 words per thread it takes 4 * 2 * 4 * 8 = 256 bytes.
    const uint32_t width = std::bit_ceil(launch.imageblock.width);
    const uint32_t height = std::bit_ceil(launch.imageblock.height);
    launch.driver.imageblockBytes = 4 * words * width * height;

    SpecLM memory;
    memory.setLocalMemory(launch.driver.threadgroupMemoryBytes);
    // A program without an image block has 0 words. Its imageblockBytes is then 0 as well, and
    // only threadgroup memory is encoded.
    if (words != 0) {
        memory.setImageBlock(SpecLM::encodeImageBlockData(words, 1, width, height));
    }
    return {.specLM = memory.encode()};
}

}  // namespace

// Clamps each axis separately: 100 x 3 x 1 threads with a largest threadgroup of 32 x 32 x 1 give
// threadgroups of 32 x 3 x 1. An axis of 0 threads makes the threadgroup empty, and
// emitComputeProgramVariantArguments() then launches nothing.
void BlitKernelLaunch::setGrid(CDM::Extent threads, CDM::Extent largestThreadgroup) {
    driver.threadsPerGrid = threads;
    std::ranges::transform(threads, largestThreadgroup, driver.threadsPerThreadgroup.begin(), std::ranges::min);
}

BlitDispatchContext::BlitDispatchContext(ContextCommon& common, const BlitCounterSamplingContextGen1& samples,
                                         Stage commandStage)
    : context(common),
      stage(commandStage),
      contextSwitcher(common.device.coreConfig),
      counterSampling(samples),
      spill_(common.device.spillFigures),
      waitFences_(common.device.fenceGroups),
      updateFences_(common.device.fenceGroups) {}

void BlitDispatchContext::didBeginCommand() {
    if (context.skipRender()) {
        context.skipCommand();
    }
    // The exchange makes sure that just one command lists this buffer. Later commands are ordered
    // behind that one by `proxy_`.
    if (const TravikNyxelResource* proxy = std::exchange(proxyOfEarlierWork, nullptr)) {
        context.listWithoutHolding(*proxy, kUsageOrdersAll);
    }
    if (counterSampling.storage) {
        context.addResource(*counterSampling.storage, kUsageCounterSamples);
    }
}

// Does nothing if no command is open, so beginCommand() and commit() can call it unconditionally.
// The compute pass must end first, because its last stream word and its spill check still belong
// to the open command.
void BlitDispatchContext::endPreviousBlitCommand(bool final) {
    if (computeRecord_) {
        endComputePass();
    }
    // The pointer leads into the open command's record, so it is used and cleared before that
    // command ends.
    if (samplesOfDraw) {
        *std::exchange(samplesOfDraw, nullptr) = counterSampling.take();
    }
    if (context.isCommandOpen()) {
        encodeFences(final);
        context.endCommand();
        context.resourceGroupUsage.reset();
    }
}

/// Makes the first stage of the open command wait for `waitFences_`. If the command is the encoder's `final` one, its
/// last stage updates `updateFences_`.
void BlitDispatchContext::encodeFences(bool final) {
    ZQVStreamHardwareCommandRec& command = context.command();
    // A null list tells the encoder that this position has nothing to wait for or to update. A
    // final fast render command passes both lists in the fragment positions, a final compute
    // command both in the others, and a command of another kind waits in the first position and
    // updates in the last.
    const auto listIf = [](bool condition, FenceList& list) { return condition ? &list : nullptr; };
    const bool startsWithFragments = command.kind == SegmentKind::FastRender;
    const bool endsWithFragments = command.kind != SegmentKind::Compute;
    if (FenceEncoder::encode(
            context.sideband, FenceEncoder::AfterEncoding::Clear, command, listIf(!startsWithFragments, waitFences_),
            listIf(final && !endsWithFragments, updateFences_), listIf(startsWithFragments, waitFences_),
            listIf(final && endsWithFragments, updateFences_))) {
        telemetryUsage.set(Usage::Fences);
    }
}

void BlitDispatchContext::commit() {
    // This must be read before the open command ends. An open command takes the samples itself,
    // and afterwards it could no longer be told apart from an encoder without commands.
    const bool hasSamplesLeft = counterSampling.storage && !context.isCommandOpen();
    endPreviousBlitCommand(true);
    // Fences are left over here if no command was open to carry them, for example when the encoder
    // did nothing but wait for a fence. A compute pass that holds just a barrier then carries
    // them.
    if (hasSamplesLeft || !waitFences_.empty() || !updateFences_.empty()) {
        beginComputePass();
        encodeBarrier();
        endPreviousBlitCommand(true);
    }
    proxy_ = nullptr;
}

bool BlitDispatchContext::willRun() {
    // Dropping affects the whole command, including blits that were encoded into it earlier.
    // beginComputePassIfNeeded() therefore changes to a new pass while there is still room.
    if (context.resourceList.isFull()) {
        context.dropCommandWithoutRoom();
    }
    return !context.command().skip;
}

void BlitDispatchContext::bindResources(const BlitResources& destination, const BlitResources& source,
                                        const BlitUsages& usages) {
    // A blit within one resource lists it once, with the destination's usage.
    if (source.main && source.main != destination.main) {
        if (isResolvingCounters) {
            context.addResource(*source.main, kUsageCounterResolve);
        } else {
            bindSide(source, usages.read, usages.read);
        }
    }
    if (destination.main) {
        bindSide(destination, usages.written, usages.destinationCompanions);
    }
    bindTrackedProxyResource(usages.written);
}

// `side.main` must not be null, which bindResources() checks. Companions enter just the resource
// list, while the main resource also counts for the resource group's usage.
void BlitDispatchContext::bindSide(const BlitResources& side, ResourceUsage usage, ResourceUsage companionUsage) {
    for (const NYQResource* companion : side.companions) {
        if (companion) {
            context.addResource(*companion, companionUsage);
        }
    }
    context.resourceGroupUsage.setAndBindResource(*side.main, usage);
    context.addResource(*side.main, usage);
}

/// Declares that the open command writes `proxy_`, so that the kernel-mode driver runs the encoder's commands in order.
void BlitDispatchContext::bindTrackedProxyResource(ResourceUsage usage) {
    constexpr size_t kProxyBytes = 16;
    if (!proxy_) {
        // A buffer that the pool already has will do, since only its entry in the resource list
        // matters. If none can be allocated, the command goes without the entry and the next blit
        // tries again.
        if (!context.pools[Pool::Proxy].resource && !context.pools.tryAllocate(Pool::Proxy, kProxyBytes)) {
            return;
        }
        proxy_ = context.pools[Pool::Proxy].resource;
    }
    context.listWithoutHolding(*proxy_, usage);
}

void BlitDispatchContext::bindProgramResources(const ProgramVariant& variant) {
    if (capture) {
        capture->appendProgram(variant, capture->label);
    }
    variant.esl_state.forEachResource(
        [this](const NYQResource* resource) { context.listWithoutHolding(*resource, kUsageDriver); });
}

void BlitDispatchContext::beginComputePass() {
    constexpr size_t kScratchBytes = 4;
    // beginCommand() ends the previous pass through `computeRecord_`, so the member may point to
    // the new record only afterwards.
    ZQVComputeCommandRec& record = beginCommand<ZQVComputeCommandRec>(SegmentKind::Compute);
    computeRecord_ = &record;
    // The new record has no spill buffer yet, so what the previous pass needed must not count for
    // this one.
    spill_.config = {};
    context.barriers.stages.work |= stage;
    record.isBlitPass = 1;
    // Taken before any token is written, so that the address is where this pass's stream starts.
    record.controlStream = context.pools.getGPUAddress(Pool::ComputeStream);
    record.rayTracing.traversalDepth = ZQVRayTracingStackRec::kIdleTraversalDepth;
    context.pools.allocate(Pool::FragmentState, kScratchBytes, 16);
    contextSwitcher.setupComputeCommand(record, context.pools);
}

bool BlitDispatchContext::beginComputePassIfNeeded(sys::FunctionRef<void()> bind, bool keepSparseBatch) {
    if (!keepSparseBatch) {
        sparse.dispatchCoalescedSparseTextureShaderBatch();
    }
    // With 39 entries left a new pass begins, with 40 the open one goes on.
    if (!computeRecord_ || context.resourceList.remaining() < kMostEntriesOfABlit) [[unlikely]] {
        beginComputePass();
    }
    // Resources are listed after the pass is settled, because the entries belong to the command
    // that is open at this moment.
    bind();
    // Called for its effect, which is to drop the command if `bind` has overflowed the list.
    willRun();
    return !context.resourceList.isFull();
}

void BlitDispatchContext::endComputePass() {
    sparse.willEndPass();
    tracker.clear();
    // Needs `computeRecord_`, so it comes before the exchange below.
    checkSpill({}, {});
    ZQVComputeCommandRec& record = *std::exchange(computeRecord_, nullptr);
    // A skipped command gets no terminating word and doesn't take the counter samples.
    if (context.command().skip) {
        return;
    }
    record.controlStreamEnd = context.pools[Pool::ComputeStream].put(CDM::kTerminateWord);
    record.trace = context.trace;
    record.counters = counterSampling.take();
    record.hasSparseWork = sparse.hasDispatched();
}

void BlitDispatchContext::checkSpill(const SpillBytes& bytes, const SpillThreadgroup& group) {
    if (spill_.checkSpillParamsForCompute(bytes, group)) {
        spill_.allocateUSCSpillBuffer(computeRecord_->spill, false);
    }
}

void BlitDispatchContext::emitComputeProgramVariantArguments(const BlitComputeProgramVariant& variant,
                                                             BlitKernelLaunch& launch) {
    const CDM::Extent& group = launch.driver.threadsPerThreadgroup;
    // The volume is 0 if any axis is 0, and such a blit leaves no trace in the stream.
    const uint32_t threads = volumeOf(group);
    if (threads == 0) {
        return;
    }
    // The larger of the launch's and the program's threadgroup memory counts. Image block memory
    // is counted for the whole threadgroup: 8 bytes per thread in a group of 32 x 32 make 8192.
    checkSpill(variant.spillBytes(), {std::max(launch.driver.threadgroupMemoryBytes, variant.threadgroupBytes()),
                                      variant.imageblock_bytes_per_thread * threads, threads});
    // Has to run before the tables are assembled, because it also fills in `imageblockBytes` in
    // the driver table.
    const LdShdrTransform transform = localMemoryOf(variant, launch);

    const ProgramView& view = variant.view();
    DataBufferAllocator& pools = context.pools;
    const PoolRecord<> program = pools.allocate(Pool::StateLoad, view.programBytes(), kStateLoadAlignment);
    const PoolRecord<> block = pools.allocate(Pool::Arguments, view.argumentBytes(), ArgumentLayout::kAlignment);
    DataBuffer& stream =
        zqvaReserveCDMTokenSpace(Pool::ComputeStream, pools, CDM::launchBytes(CDM::LaunchForm::Direct));

    const auto sections = ArgumentSections::twoTables(&launch.driver, &launch.arguments);
    view.arguments.assemble(block.cpu, block.gpu, sections);
    // The state-load program refers to the arguments by their GPU address, so their block is
    // allocated before this.
    view.emitStateLoad(program.cpu, block.gpu, sections, transform);
    if (capture) {
        capture->tracker.record(
            {ProgramVariantType::BlitCompute, program.gpu, {program.cpu, view.programBytes()}, variant.function_id});
    }
    ++context.commandTokens.running;
    stream.advanceTo(CDM::writeLaunch(stream.words(), variant.launchTemplate,
                                      {.kind = CDM::DispatchKind::Threads,
                                       .stateLoadProgram = program.gpu,
                                       .threadsPerGrid = launch.driver.threadsPerGrid,
                                       .threadsPerThreadgroup = group}));
}

// If blits have only read, no barrier is encoded and the tracker keeps its entries. After a
// barrier, earlier writes can't conflict with later work, so tracking starts afresh.
void BlitDispatchContext::waitForTrackedBlits() {
    if (tracker.hasWrites()) {
        encodeBarrier();
        tracker.clear();
    }
}

// The fence stays in the list until the encoder's final command, however many commands come
// between.
void BlitDispatchContext::updateFence(const NYQFence& fence) {
    updateFences_.insertFence(TravikFenceIndex(fence));
}

// Waits are encoded when a command ends, so a fence that is added while one is open holds up that
// whole command, including its earlier blits.
void BlitDispatchContext::waitForFence(const NYQFence& fence) {
    waitFences_.insertFence(TravikFenceIndex(fence));
}

}  // namespace ZQV
