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

    // A pass consists of kernel commands. These functions open one, close it, or close it and go on in another.
    void beginComputePass();
    void endComputePass();
    bool tryRestart() override;
    /// Closes the kernel command until resumeComputePass() opens the next. Commands that are encoded in between must
    /// write the proxy resource, which orders them.
    void suspendComputePass();
    void resumeComputePass();

    // ---- Binding ----

    const ComputePipeline* pipeline() const { return pipeline_; }
    void setPipelineCommon(const ComputePipeline& pipeline);

    // Bindings that the driver makes. In the newer generation of the interface, an application's kernels read the
    // application's argument table, so only kernels in a DriverKernelScope see what the driver binds to its slots.

    /// Dispatches that use the slot list `resource`, which may be null.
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
    /// Binds a sampler that has no object.
    void setSamplerWord(uint32_t slot, uint64_t word) { bindings_.ownTable().samplers[slot].word = word; }

    void setThreadgroupMemoryLength(uint32_t length, uint32_t index) { arguments_.threadgroupLengths[index] = length; }
    /// A depth of 0 counts as 1.
    void setImageblockSize(uint32_t width, uint32_t height, uint32_t depth = 0);
    void setToolsDispatchBuffer(GpuAddress address, int32_t index);

    /// The application's bindings.
    StageBindings& bindings() { return bindings_; }
    void setBytes(std::span<const std::byte> bytes, uint32_t slot, uint32_t attributeStride = 0);
    void setStageInRegion(const NYQRegion& region);
    /// Binds a buffer from which the GPU reads a parameter of dispatches.
    void encodeIndirectComputeParameters(const NYQBuffer& buffer, uint64_t offset, uint32_t slot);
    void declareResource(const TravikNyxelResource& resource, NYQResourceUsage usage);
    void declareHeap(const NYQHeap& heap);

    // ---- The application's dispatches ----
    // Profiling tools can ask about these dispatches, and large grids may be cut into slices. The functions return
    // false if they drop the dispatch.

    bool dispatchThreadgroups(const NYQSize& threadgroups, const NYQSize& threadsPerThreadgroup);
    bool dispatchThreads(const NYQSize& threads, const NYQSize& threadsPerThreadgroup);
    bool dispatchThreadgroupsIndirect(BufferPosition threadgroups, const NYQSize& threadsPerThreadgroup);
    bool dispatchThreadsIndirect(BufferPosition threads);

    void executeCommandsInBuffer(const NYQIndirectCommandBuffer& buffer, const IndirectExecutionRange& range);

    // ---- Any dispatch of the bound pipeline ----
    // A dispatch is dropped without a report if the pipeline cannot run its threadgroups.

    /// Whether the pipeline can run the threadgroups. If not, tells the application why.
    bool canDispatch(const NYQSize& threadsPerThreadgroup) const;
    // Dispatches return the launch in the control stream, or null if they were dropped.
    uint32_t* executeKernelCommonImpl(const NYQSize& threadsPerThreadgroup, const NYQSize& threadgroups);
    uint32_t* executeKernelThreadsInternal(const NYQSize& threads, const NYQSize& threadsPerThreadgroup,
                                           Pool stream = Pool::ComputeStream);
    /// `sizes` holds six 32-bit words: the grid's threads, then a threadgroup's. Later work waits for the dispatch.
    void executeKernelThreadsIndirectWithPipelineInternal(const ComputePipeline& kernel, BufferPosition sizes,
                                                          Pool stream = Pool::ComputeStream);
    /// Encodes a kernel that marks progress, from which a failed command buffer tells its encoders' states.
    void issueProgressMarkerDispatch(uint64_t traceID, uint64_t markerID);

    /// A scope for the driver's own kernels. Its end binds the application's pipeline and local-memory sizes again.
    class DriverKernelScope;

    // ---- Ordering ----

    /// A barrier that indirect dispatches respect, too: the kernel that reads their sizes ahead of them runs again.
    void encodeMemoryBarrier(eZQVBarrierVisibility visibility = eZQVBarrierVisibility::Device) {
        encodeLastingBarrier(visibility);
        if (isConcurrent() && !usesSubstreams()) {
            insertIndirectTGOptKernel();
        }
    }

    ControlFlowContext controlFlow{*this};

    // ---- Encoders that share a pass ----

    bool canBeContinued() const;
    /// At the end of an encoder that has continued a pass: drops the barrier before its work if no resource needs it.
    void eraseSeamUnlessNeeded();
    /// Begins another encoder in the open pass.
    void continueWith(const ComputeContextConfig& next);

    uint32_t distribution = CDM::LaunchDistributionWord::make();

    /// Memory that the driver's kernels reach through records. Add to it within a HeldResources::Scope, which ends when
    /// the kernels are encoded.
    HeldResources heldResources;

private:
    friend class ControlFlowContext;

    struct Dispatch {
        CDM::DispatchKind kind;
        CDM::Extent threadsPerThreadgroup;
        CDM::Extent grid{};  ///< In threads or threadgroups, as `kind` says.
        BufferPosition indirect{};
    };

    /// A dispatch's share of a core's local memory.
    struct LocalMemory {
        uint32_t threadgroupBytes = 0;
        uint32_t threads = 0;
        CDM::Extent imageblock{};

        bool operator==(const LocalMemory& other) const {
            return threadgroupBytes == other.threadgroupBytes && threads == other.threads &&
                   sameExtent(imageblock, other.imageblock);
        }
    };

    /// Prevents restarts while it lives. Work that finds the resource list full is then dropped with its command.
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
    /// Binds the command's own records, and binds again what outlives a command.
    void prepareCommand();
    void bindPassRecords();
    void restartComputePass();
    void suspendBefore(const TravikNyxelResource& proxy);
    void resumeAfter(const TravikNyxelResource& proxy);

    // From the bound state to the command.

    void bindFastDivideBuffer();
    void bindEmulationTable(uint32_t groups);
    void prepareForEnqueue();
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
    /// Whether kernels may write a compressed texture through a handle in memory. In the classic interface,
    /// applications declare that.
    bool mayWriteCompressedHandles() const {
        return (encoding() == CommandEncoding::Newer && driverScopeDepth_ == 0) || declaresCompressedWrites;
    }
    bool writesCompressedTextures() const;

    // Dispatches.

    bool fitsPipeline(const NYQSize& threadsPerThreadgroup) const;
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

    // What ControlFlowContext calls when blocks begin and end.

    void handleControlFlowFailure() { pass_.hasBrokenControlFlow = true; }
    void handleFirstControlFlowPrologue();
    void handleLastControlFlowEpilogue();
    void handleControlFlowPrologue();
    void handleControlFlowEpilogue();

    // Encoders that share a pass.

    ComputeCoalescingResourceTracker& getComputeCoalescingResourceTrackerImpl();
    void insertBarrierForCoalescingImpl();

    const bool clonesIntersectionTables_;
    const Pool argumentPool_ = pools.protectionOptions() == 0 ? Pool::ComputeState : Pool::Arguments;

    // What outlives a restart of the pass.
    bool restartsBlocked_ = false;
    bool sectionSuspended_ = false;  ///< Whether a restart of the pass has suspended a section.
    const EmulationTable* emulationTable_ = nullptr;
    DevicePoolBindings devicePools_;

    // What is bound.
    const ComputePipeline* pipeline_ = nullptr;
    CDM::Extent imageblockSize_{};
    std::optional<LocalMemory> localMemory_;  ///< The sizes for which `transform_` was made.
    LdShdrTransform transform_;
    uint32_t driverScopeDepth_ = 0;
    ComputeDriverArgumentTable arguments_{};
    // Slots that the command must make resident. Arguments need no marks, since every dispatch gathers all of them.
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

}  // namespace ZQV
