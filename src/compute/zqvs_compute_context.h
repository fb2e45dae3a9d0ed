// What is bound for kernels, and their dispatches. Every encoder that runs kernels has such a context: the compute
// encoders of both generations, shader blits and the acceleration-structure builder.
#pragma once

#include "bindings/zqvs_device_pool_bindings.h"
#include "bindings/zqvs_stage_bindings.h"
#include "compute/pass/zqvs_compute_pass_context.h"
#include "compute/zqvs_coalescing_tracker.h"
#include "compute/zqvs_compute_arguments.h"
#include "compute/zqvs_control_flow.h"
#include "compute/zqvs_held_resources.h"
#include "hardware/zqvs_extent.h"
#include "programs/pipelines/zqvs_compute_pipeline.h"
#include "submission/zqvs_buffer_position.h"

namespace ZQV {

class ZQVQ7TFamilyIndirectCommandBuffer;
struct EmulationTable;

class ComputeContext final : public ComputePassContext, private ResidencyObserver {
public:
    ComputeContext(const EncoderLinks& links, const DataBufferConfigs& poolConfigs, const ComputeContextConfig& config);
    ~ComputeContext();

    // ---- The pass ----

    void beginComputePass();
    void endComputePass();
    /// Goes on in a new command, which the kernel runs after this one. All that is bound stays.
    void restartComputePass();
    /// Before work that takes pool memory: what a pool grows by while the list is full costs the pass its command.
    void restartIfListIsNearlyFull() {
        if (isListNearlyFull()) [[unlikely]] {
            tryRestart();
        }
    }
    /// False, with nothing done, inside a control-flow block.
    bool tryRestart();
    /// A restart around commands of another kind, which order themselves by writing to the proxy resource.
    void suspendComputePass();
    void resumeComputePass();

    // ---- Binding ----

    /// Null until one is bound.
    const ComputePipeline* pipeline() const { return pipeline_; }
    void setPipelineCommon(const ComputePipeline& pipeline);

    // The next four serve both generations. In the newer one the application's slots lie in its argument table, and
    // what these calls put into them is seen only by the kernels of a DriverKernelScope.

    /// The resource, if there is one, is listed by the dispatches that use the slot.
    void bindAddress(uint32_t slot, GpuAddress address, const TravikNyxelResource* resource) {
        if (slot < kUserTableBuffers) {
            bindings_.ownTable();
        }
        bindings_.placeMemory(slot, address, resource);
        dirtySlots_.residencyBuffers.set(slot);
    }
    /// Copies the value into the pool of arguments, and binds the copy.
    template <class T>
    void bindRecord(uint32_t slot, const T& value, size_t alignment = 16) {
        const GpuAddress address = pools.put(Pool::Arguments, value, alignment);
        bindAddress(slot, address, dataBufferResource());
    }
    /// `resource` may be null.
    void setTextureInternal(uint32_t slot, const TextureArgument& argument, const TravikNyxelResource* resource,
                            bool isCompressed) {
        bindings_.ownTable();
        bindings_.setTextureArgument(slot, argument, resource, isCompressed);
    }
    /// For a sampler of the driver's that has no object.
    void setSamplerWord(uint32_t slot, uint64_t word) { bindings_.ownTable().samplers[slot].word = word; }

    void setThreadgroupMemoryLength(uint32_t length, uint32_t index) { arguments_.threadgroupLengths[index] = length; }
    /// A depth of 0 counts as 1.
    void setImageblockSize(uint32_t width, uint32_t height, uint32_t depth = 0);
    void setToolsDispatchBuffer(GpuAddress address, int32_t index);

    /// What the application binds. Null empties a slot.
    StageBindings& bindings() { return bindings_; }
    void setBytes(std::span<const std::byte> bytes, uint32_t slot, uint32_t attributeStride = 0);
    void setStageInRegion(const NYQRegion& region);
    /// Binds memory that the GPU itself reads on behalf of a dispatch.
    void encodeIndirectComputeParameters(const NYQBuffer& buffer, uint64_t offset, uint32_t slot);
    void declareResource(const TravikNyxelResource& resource, NYQResourceUsage usage);
    void declareHeap(const NYQHeap& heap);

    // ---- The application's dispatches ----
    // They keep the draw tokens and cut grids into slices. Each is false when it dropped the dispatch.

    bool dispatchThreadgroups(const NYQSize& threadgroups, const NYQSize& threadsPerThreadgroup);
    bool dispatchThreads(const NYQSize& threads, const NYQSize& threadsPerThreadgroup);
    bool dispatchThreadgroupsIndirect(BufferPosition threadgroups, const NYQSize& threadsPerThreadgroup);
    bool dispatchThreadsIndirect(BufferPosition threads);

    void executeCommandsInBuffer(const NYQIndirectCommandBuffer& buffer, const IndirectExecutionRange& range);

    // ---- Any dispatch of the bound pipeline ----
    // A threadgroup that the pipeline cannot run drops it, silently.

    bool fitsPipeline(const NYQSize& threadsPerThreadgroup) const;
    /// The same for a dispatch of the application's. It is told when there is no pipeline.
    bool canDispatch(const NYQSize& threadsPerThreadgroup) const;
    /// Each returns the launch's words, or null.
    uint32_t* executeKernelCommonImpl(const NYQSize& threadsPerThreadgroup, const NYQSize& threadgroups);
    uint32_t* executeKernelThreadsInternal(const NYQSize& threads, const NYQSize& threadsPerThreadgroup,
                                           Pool stream = Pool::ComputeStream);
    /// `sizes` holds six 32-bit words: the threads of the grid, then of a threadgroup. Later work waits for it.
    void executeKernelThreadsIndirectWithPipelineInternal(const ComputePipeline& kernel, BufferPosition sizes,
                                                          Pool stream = Pool::ComputeStream);
    /// Lets the GPU mark that it has got this far.
    void issueProgressMarkerDispatch(uint64_t traceID, uint64_t markerID);

    /// Restores the pipeline and the local-memory sizes that the driver's kernels displace.
    class DriverKernelScope;

    // ---- Ordering ----

    /// A barrier after which indirect dispatches see what was written before it, too.
    void encodeMemoryBarrier(eZQVBarrierVisibility visibility = eZQVBarrierVisibility::Device) {
        encodeLastingBarrier(visibility);
        if (isConcurrent() && !usesSubstreams()) {
            insertIndirectTGOptKernel();
        }
    }

    void beginVirtualSubstream();
    uint32_t nextVirtualSubstream();
    void waitForVirtualSubstream(uint32_t index);

    ControlFlowContext controlFlow{*this};

    // ---- Encoders that share a pass ----

    bool canBeContinued() const;
    /// The end of an encoder whose pass stays open.
    void eraseSeamUnlessNeeded();
    /// The beginning of the one that continues it.
    void continueWith(const ComputeContextConfig& next);

    uint32_t distribution = CDM::LaunchDistributionWord::make();

    /// Whoever adds to them lets go of them once the kernels are encoded.
    HeldResources heldResources;

private:
    friend class ControlFlowContext;

    struct Dispatch {
        CDM::DispatchKind kind;
        CDM::Extent threadsPerThreadgroup;
        CDM::Extent grid{};  ///< In the kind's unit.
        BufferPosition indirect{};
    };

    /// What a dispatch needs of a core's own memory.
    struct LocalMemory {
        uint32_t threadgroupBytes = 0;
        uint32_t threads = 0;
        CDM::Extent imageblock{};

        bool operator==(const LocalMemory& other) const {
            return threadgroupBytes == other.threadgroupBytes && threads == other.threads &&
                   sameExtent(imageblock, other.imageblock);
        }
    };

    /// While it lives, work that finds the resource list full is dropped with its command.
    class RestartsBlocked {
    public:
        explicit RestartsBlocked(ComputeContext& context)
            : context_(context), wasBlocked_(std::exchange(context.restartsBlocked_, true)) {}
        RestartsBlocked(const RestartsBlocked&) = delete;
        ~RestartsBlocked() { context_.restartsBlocked_ = wasBlocked_; }

    private:
        ComputeContext& context_;
        const bool wasBlocked_;
    };

    // The command.

    /// Opens a command, and lists what any kernel may reach.
    void openCommand();
    /// Binds the command's own records, and again what outlives a command.
    void prepareCommand();
    void bindPassRecords();
    void suspendBefore(const TravikNyxelResource& proxy);
    void resumeAfter(const TravikNyxelResource& proxy);
    bool restartFullSection();
    template <class Prepare>
    void withRoomInList(Prepare prepare);
    bool isListNearlyFull() const { return resourceList.remaining() < entriesForPools_; }

    // From the bound state to the command.

    void bindFastDivideBuffer();
    void bindEmulationTable(uint32_t groups);
    void prepareForEnqueue(bool force);
    void bindPipelineToCommand();
    void bindDirtyResources();
    void trackForSeam(const TravikNyxelResource& resource, ResourceUsage usage) {
        if (tracksSeams()) {
            noteResident(resource, usage);
        }
    }
    bool tracksSeams() const { return isConcurrent() && encoding() == CommandEncoding::Classic; }
    void noteResident(const TravikNyxelResource& resource, ResourceUsage usage) override;
    void unbindAll();
    /// Of textures that a kernel names by a handle in memory. Only the classic generation's applications declare them.
    bool mayWriteCompressedHandles() const {
        return (encoding() == CommandEncoding::Newer && driverScopeDepth_ == 0) || declaresCompressedWrites;
    }
    bool writesCompressedTextures() const;

    // Dispatches.

    bool beginUserDispatch(const NYQSize& threadsPerThreadgroup);
    bool endUserDispatch(bool encoded);
    bool dispatchSlices(const NYQSize& threadgroups, const NYQSize& threadsPerThreadgroup);
    CDM::Launch planLaunch(const Dispatch& dispatch, const ProgramView& view) const;
    bool cutsGridIntoSlices() const;
    bool canResizeThreadgroup(const ProgramView& view) const;
    uint32_t* performEnqueueKernel(Pool stream, const Dispatch& dispatch);
    void bindDispatchSizes(const Dispatch& dispatch, const CDM::Launch& launch);
    void sizeLocalMemory(const ProgramView& view, const CDM::Launch& launch);
    void resizeLocalMemory(uint32_t bytes, uint32_t threads);
    void checkSpill(const SpillThreadgroup& group);
    void reserveEnqueueDatabufferSpace(Pool stream, const ProgramView& view, CDM::LaunchForm form);
    GpuAddress emitStateLoad(const ProgramVariant& variant, const ProgramView& view, const ArgumentSections& sections,
                             const LdShdrTransform& transform);
    void duplicateShaderAddresses();

    // Dispatches whose sizes lie in GPU memory.

    bool canUseThreadgroupOptimizer() const;
    void executeIndirectKernelWithThreadgroupOptimization(BufferPosition arguments, bool isThreadsDispatch,
                                                          const NYQSize& threadsPerThreadgroup);
    void executeKernelWithImprovedIndirectCommon(BufferPosition sizes, Pool stream = Pool::ComputeStream);
    void insertIndirectTGOptKernel();
    OptimizerTables optimizerTables();
    void listIndirectArguments(const NYQResource* resource);

    // Executions of indirect command buffers.

    void executeCommandsInBufferCommon(const ZQVQ7TFamilyIndirectCommandBuffer& buffer,
                                       const IndirectExecutionRange& range);
    void prepareForIndirectCommands(const ZQVQ7TFamilyIndirectCommandBuffer& buffer);
    void allowForEveryIndirectPipeline(bool tracesRays);
    void bindEmulationTableOfEveryKernel();
    void listInheritedBuffers(const ArgumentMask& written);
    GpuAddress encodeExecutionKernels(const ZQVQ7TFamilyIndirectCommandBuffer& buffer,
                                      const IndirectExecutionRange& range);
    GpuAddress emitInheritedState(const ZQVQ7TFamilyIndirectCommandBuffer& buffer);

    // What blocks of control flow need of the pass.

    void handleControlFlowFailure() { pass_.hasBrokenControlFlow = true; }
    void handleFirstControlFlowPrologue();
    void handleLastControlFlowEpilogue();
    void handleControlFlowPrologue();
    void handleControlFlowEpilogue();

    // Encoders that share a pass.

    ComputeCoalescingResourceTracker& getComputeCoalescingResourceTrackerImpl();
    void insertBarrierForCoalescingImpl();

    const bool clonesIntersectionTables_;
    /// What a dispatch leaves of the resource list for the pools to grow by, until the next one looks again.
    const uint32_t entriesForPools_ = std::clamp(resourceList.capacity() / 8, 6u, 16u);
    const Pool argumentPool_ = pools.protectionOptions() == 0 ? Pool::ComputeState : Pool::Arguments;

    // What outlives a restart of the pass.
    bool restartsBlocked_ = false;
    bool sectionSuspended_ = false;  ///< By a restart of the pass.
    /// The last that a kernel has needed.
    const EmulationTable* emulationTable_ = nullptr;
    DevicePoolBindings devicePools_;

    // What is bound.
    const ComputePipeline* pipeline_ = nullptr;
    CDM::Extent imageblockSize_{};
    std::optional<LocalMemory> localMemory_;  ///< What `transform_` and the spill needs were last worked out for.
    LdShdrTransform transform_;
    uint32_t driverScopeDepth_ = 0;
    ComputeDriverArgumentTable arguments_{};
    // Every dispatch gathers all of its arguments, so that only what needs residency counts.
    StageDirtyState dirtySlots_;
    uint64_t dirtyBits_ = 0;
    StageBindings bindings_{*this,
                            encoding(),
                            StageBindingRules::ofCompute(encoding()),
                            {.slots = dirtySlots_, .summary = dirtyBits_, .texturesNeedResidency = 1},
                            arguments_,
                            arguments_.buffers};

    std::optional<ComputeCoalescingResourceTracker> coalescingTracker_;
    NYQDispatchType previousDispatchType_ = NYQDispatchType::Serial;
    StageMask previousStages_ = 0;
};

class ComputeContext::DriverKernelScope {
public:
    explicit DriverKernelScope(ComputeContext& context);
    DriverKernelScope(ComputeContext& context, const ComputePipeline& kernel) : DriverKernelScope(context) {
        context.setPipelineCommon(kernel);
    }
    DriverKernelScope(const DriverKernelScope&) = delete;
    ~DriverKernelScope();

private:
    ComputeContext& context_;
    const ComputePipeline* const pipeline_;
    const CDM::Extent imageblockSize_;
    const std::array<uint32_t, kMaxThreadgroupBuffers> threadgroupLengths_;
};

/// `prepare` lists resources, and does so again in a new command if that leaves too little room in the list.
template <class Prepare>
void ComputeContext::withRoomInList(Prepare prepare) {
    prepare();
    if (isListNearlyFull()) [[unlikely]] {
        if (tryRestart()) {
            prepare();
        }
        pass_.listOverflowed |= resourceList.isFull();
    }
}

}  // namespace ZQV
